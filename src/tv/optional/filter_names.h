// A further name for the enlarging filter of guided_filter.h.
#pragma once

#include "tv/guided_filter.h"

namespace tv_test {
inline constexpr auto& createFastGuidedFilter = tv::createEnlargingFilter;
}
