// Shuffle channel: deals the channels out over their groups. Channel j of group i becomes i of group j.
#include "nn/layers/optional/shuffle_channel.h"

#include <algorithm>

namespace {

struct ShuffleChannelLayer final : ShuffleChannelRecord {
    uint32_t forward(int threads) override;
};

uint32_t mcShuffleChannelLayer(const McnnTensorSlot& input, int32_t iGroupNum, const McnnTensorSlot& output) {
    if (iGroupNum < 1 || input.iImgChnl % iGroupNum != 0) {
        mcnnLog("group number error  \n");
        return 100;
    }
    const int32_t members = input.iImgChnl / iGroupNum;
    for (int32_t i = 0; i < iGroupNum; ++i)
        for (int32_t j = 0; j < members; ++j)
            std::copy_n(input.plane(i * members + j), input.planeSize(), output.plane(j * iGroupNum + i));
    return MCNN_OK;
}

uint32_t ShuffleChannelLayer::forward(int) { return mcShuffleChannelLayer(input(), iGroupNum, output()); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newShuffleChannel() { return std::make_unique<ShuffleChannelLayer>(); }
