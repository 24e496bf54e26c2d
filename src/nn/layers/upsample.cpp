// Upsample: repeats every value in a square of the factor's size, times the channel's scale.
#include "nn/layers/upsample.h"

#include <algorithm>

#include "nn/parallel.h"

namespace {

// Enlarges each channel by a whole factor, multiplying the values by a scale as they are copied.
// mcUpSampleLayer first makes sure that the output is exactly factor times as wide and high and
// that the scale vector has a usable length. The loops then write without further bounds tests.
constexpr uint32_t kRefused = 100;

struct UpSampleLayer final : UpSampleRecord {
    uint32_t forward(int threads) override;
};

uint32_t mcUpSampleLayer(const McnnTensorSlot& input, int32_t factor, const McnnVector& scale,
                         const McnnTensorSlot& output, int threads) {
    // Multiplied in 64 bits so that a large factor can't overflow and match the output size by
    // accident.
    if (factor < 1 || int64_t(input.iImgWth) * factor != output.iImgWth ||
        int64_t(input.iImgHgt) * factor != output.iImgHgt || input.iImgChnl != output.iImgChnl) {
        mcnnLog(" In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d \n",
                input.iImgWth, output.iImgWth, input.iImgHgt, output.iImgHgt);
        return kRefused;
    }
    if (scale.iVectLenth != 1 && scale.iVectLenth != input.iImgChnl) {
        mcnnLog(" scale vector lenth error iScaleLth: %d, ImgChl: %d \n", scale.iVectLenth, input.iImgChnl);
        return kRefused;
    }
    forChannels(threads, output, 1, [&](int32_t c, int) {
        // A scale of length 1 serves all channels.
        const float s = scale.pfVectData[scale.iVectLenth == 1 ? 0 : c];
        const float* from = input.plane(c);
        float* to = output.plane(c);
        for (int32_t y = 0; y < input.iImgHgt; ++y, from += input.iImgWth) {
            // Remembers the start of the row being widened, since to moves on before the row is
            // copied.
            const float* row = to;
            if (factor == 2) {
                for (int32_t x = 0; x < input.iImgWth; ++x) to[2 * x] = to[2 * x + 1] = s * from[x];
            } else {
                for (int32_t x = 0; x < input.iImgWth; ++x) std::fill_n(to + size_t(x) * factor, factor, s * from[x]);
            }
            to += output.iImgWth;
            // The row is scaled once and then duplicated factor - 1 times. With factor 3 that
            // makes two copies, and to ends three rows further on, where the next input row
            // begins.
            for (int32_t copy = 1; copy < factor; ++copy, to += output.iImgWth) std::copy_n(row, output.iImgWth, to);
        }
    });
    return MCNN_OK;
}

uint32_t UpSampleLayer::forward(int threads) {
    return mcUpSampleLayer(input(), iUpSampleFactor, scale, output(), threads);
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newUpSample() { return std::make_unique<UpSampleLayer>(); }
