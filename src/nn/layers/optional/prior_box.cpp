// Prior boxes: reads their record, and computes them on the CPU.
#include "nn/layers/optional/prior_box.h"

#include <algorithm>
#include <cmath>

namespace {

// For every place of the first input, boxes are written one after another as left, top, right,
// bottom, divided by the image size; a second pass may clip them, and the variances follow. The
// record is read first, then its three vectors, and checkOutput ties the counts to the output's
// size, which the writing loops rely on. sizes() settles image size and steps on each run.
constexpr int32_t kFromInput = -123;  // a size or step that follows from the inputs

struct PriorBoxLayer final : PriorBoxRecord {
    uint32_t forward(int) override {
        mcPriorBoxLayerForward(*this, output());
        return MCNN_OK;
    }
};

}  // namespace

void mcPriorBoxLayerForward(const PriorBoxRecord& record, const McnnTensorSlot& output) {
    const McnnTensorSlot& map = record.input();
    const auto [width, height, sw, sh] = record.sizes();
    float* to = output.pfImgData;
    for (int32_t y = 0; y < map.iImgHgt; ++y) {
        const float cy = sh * record.fOffset + sh * float(y);
        // The centre of the first cell lies at step * fOffset: step 16 and offset 0.5 give 8, then
        // 24, and so on.
        float cx = sw * record.fOffset;
        for (int32_t x = 0; x < map.iImgWth; ++x, cx += sw) {
            // Width and height are captured by name because C++17 does not let a lambda capture
            // structured bindings directly. The pointer is captured by reference, so each call
            // moves it on by four.
            const auto write = [&, width = width, height = height](float boxWidth, float boxHeight) {
                const float hw = boxWidth * 0.5f, hh = boxHeight * 0.5f;
                for (const float edge : {(cx - hw) / width, (cy - hh) / height, (cx + hw) / width, (cy + hh) / height})
                    *to++ = edge;
            };
            for (int32_t k = 0; k < record.minSizes; ++k) {
                const float size = record.stMinSizesVec.pfVectData[k];
                write(size, size);
                if (record.maxSizes > 0) {
                    // The second square has the geometric mean of the two sizes as its side: 30
                    // and 120 give 60.
                    const float between = std::sqrt(size * record.stMaxSizesVec.pfVectData[k]);
                    write(between, between);
                }
                for (int32_t r = 0; r < record.aspectRatios; ++r) {
                    // The ratio is width to height and the area stays that of the square. Size 30
                    // and ratio 4 give 60 x 15, and the flipped box is 15 x 60.
                    const double root = std::sqrt(double(record.stAspectRatiosVec.pfVectData[r]));
                    const float wide = float(size * root), high = float(size / root);
                    write(wide, high);
                    if (record.iFlip) write(high, wide);
                }
            }
        }
    }
    const int32_t count = output.iImgWth;
    // Only the coordinates are clipped, as count ends before the variances. A NaN fails the
    // comparison and becomes 0.
    if (record.iClip)
        for (int32_t i = 0; i < count; ++i) {
            float& v = output.pfImgData[i];
            v = v > 0.f ? std::min(v, 1.f) : 0.f;
        }
    // One set of four for each box: 2400 coordinates are 600 boxes, whose variances fill floats
    // 2400 to 4799.
    for (int32_t i = 0; i < count / 4; ++i) std::copy_n(record.afVariance, 4, output.pfImgData + count + 4 * i);
}

void PriorBoxRecord::read(DescriptionReader& words) {
    for (int32_t* field : {&minSizes, &maxSizes, &aspectRatios, &iFlip, &iClip}) *field = words.integer();
    for (float& variance : afVariance) variance = words.real();
    // Both the image size and the steps come height first.
    iImgHeight = words.integer();
    iImgWidth = words.integer();
    for (float* field : {&fStepHgt, &fStepWth, &fOffset}) *field = words.real();
    pstInpTens = words.tensors(2);
    pstOutTens = {words.tensor()};
}

void PriorBoxRecord::readWeights(WeightReader& weights) {
    const auto read = [&](int32_t expected, const char* message) {
        return weights.vector(expected, [=](int n) { mcnnLog(message, n, expected); });
    };
    stMinSizesVec = read(minSizes, "iMinSizeSize: %d, stMinSizesVec.iVectLenth: %d \n");
    stMaxSizesVec = read(maxSizes, "iMaxSizeSize: %d, stMaxSizesVec.iVectLenth: %d \n");
    stAspectRatiosVec = read(aspectRatios, "iAspectRateNum: %d, stAspectRatiosVec.iVectLenth: %d \n");
}

// The output's width counts the coordinates; its buffer also holds as many variances.
void PriorBoxRecord::checkOutput() {
    // Maximum sizes are indexed together with the minimum sizes, so there must be none or equally
    // many.
    const bool counts = minSizes >= 0 && aspectRatios >= 0 && (maxSizes == 0 || maxSizes == minSizes);
    // Computed in double so that large counts cannot overflow. One minimum, one maximum and two
    // flipped ratios make 1 + 1 + 4 = 6 boxes, or 24 floats for each place.
    const double boxes = double(minSizes) * (1 + (maxSizes > 0) + double(aspectRatios) * (iFlip ? 2 : 1));
    if (!counts || boxes * 4 * input().planeSize() != output().iImgWth ||
        output().capacity() < size_t(2) * output().iImgWth)
        refuse(MCNN_BAD_DESCRIPTION, "PriorBox Feature-Map Size Err!\n");
}

PriorBoxRecord::Sizes PriorBoxRecord::sizes() const {
    Sizes s;
    s.width = float(iImgWidth == kFromInput ? input(1).iImgWth : iImgWidth);
    s.height = float(iImgHeight == kFromInput ? input(1).iImgHgt : iImgHeight);
    // Uses the size settled above, so the order matters: an image 300 wide over a map 10 wide
    // gives a step of 30.
    s.stepWth = fStepWth == kFromInput ? s.width / float(input().iImgWth) : fStepWth;
    s.stepHgt = fStepHgt == kFromInput ? s.height / float(input().iImgHgt) : fStepHgt;
    return s;
}

std::unique_ptr<McnnLayerUnit> newPriorBox() { return std::make_unique<PriorBoxLayer>(); }
