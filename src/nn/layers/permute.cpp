// Permute: reorders the axes of a map.
#include "nn/layer.h"
#include "nn/parallel.h"

namespace {

// Reorders the three axes of a map by walking the input with exchanged strides while the output is
// written value after value. checkOutput and mcPermuteLayer look up the same row of kOrders, so
// the sizes that were checked are the ones that bound the reads.
constexpr uint32_t kUnknownOrder = 772;

// For each order, the input's axes (channels, height, width) that the output takes.
constexpr int kOrders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};

struct PermuteLayer final : McnnLayerUnit {
    int32_t enPermuteOrder;

    void read(DescriptionReader& words) override {
        enPermuteOrder = words.integer();
        readInOut(words);
    }

    void checkOutput() override {
        if (enPermuteOrder < 0 || enPermuteOrder > 5) return;  // every run will refuse it
        // Order 3 has the axes {1, 2, 0}: an input of 8 channels, 4 rows and 5 columns needs an
        // output of 4, 5 and 8.
        const int* axes = kOrders[enPermuteOrder];
        const int32_t sizes[3] = {input().iImgChnl, input().iImgHgt, input().iImgWth};
        const McnnTensorSlot& out = output();
        const bool fits =
            out.iImgChnl == sizes[axes[0]] && out.iImgHgt == sizes[axes[1]] && out.iImgWth == sizes[axes[2]];
        if (!fits) refuse(MCNN_BAD_DESCRIPTION, "Permute Feature-Map Size Err!\n");
    }

    uint32_t forward(int threads) override;
};

uint32_t mcPermuteLayer(const McnnTensorSlot& input, int32_t enPermuteOrder, const McnnTensorSlot& output,
                        int threads) {
    // checkOutput lets unknown orders pass, so this test must stay ahead of the lookup in kOrders.
    if (enPermuteOrder < 0 || enPermuteOrder > 5) {
        mcnnLog("premute op not supported \n");
        return kUnknownOrder;
    }
    const int* axes = kOrders[enPermuteOrder];
    // How far apart neighbours along each input axis lie. For order 3, output channels step by the
    // input's width, rows by 1 and columns by iImgPitch.
    const size_t strides[3] = {size_t(input.iImgPitch), size_t(input.iImgWth), 1};
    const size_t rowStep = strides[axes[1]], columnStep = strides[axes[2]];
    forChannels(threads, output, 2, [&](int32_t c, int) {
        float* to = output.plane(c);
        for (int32_t y = 0; y < output.iImgHgt; ++y) {
            const float* from = input.pfImgData + c * strides[axes[0]] + y * rowStep;
            for (int32_t x = 0; x < output.iImgWth; ++x) *to++ = from[x * columnStep];
        }
    });
    return MCNN_OK;
}

uint32_t PermuteLayer::forward(int threads) { return mcPermuteLayer(input(), enPermuteOrder, output(), threads); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newPermute() { return std::make_unique<PermuteLayer>(); }
