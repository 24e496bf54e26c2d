// What each level searches, unless told otherwise.
#include "stereo/level_params.h"

#include "quorvex_velantra.h"
#include "stereo/search_range.h"

// Checks the pointer and the level before it writes the whole record from small tables indexed by
// level - 1.
uint32_t stereoInitLevelParams(StereoLevelParams* p, int32_t level) {
    if (!p) return QVX_BAD_ARGUMENT;
    if (level < 1 || level > 5) return QVX_UNSUPPORTED;
    // Level 3 reads entry 2: cost mode 1, every second row, every column.
    static constexpr int32_t costMode[] = {3, 1, 1, 1, 1}, yDiv[] = {1, 2, 2, 2, 2}, xDiv[] = {1, 2, 1, 1, 1};
    *p = {level, costMode[level - 1], 0, kMostDisparities, yDiv[level - 1], 1, xDiv[level - 1], 1};
    return QVX_OK;
}
