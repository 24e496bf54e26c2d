// ROI pooling: reduces a region of a map to a fixed grid of bins. Each region of the list writes the same
// output, so the last one stays.
#include <algorithm>
#include <cmath>

#include "nn/layer.h"
#include "platform/numeric.h"

namespace {

// For each region, two Bins objects turn its edges into cell ranges, one for columns and one for
// rows, and reduceBin reduces every pair of ranges to one output value, channel by channel.
// Reading the record makes sure that input and output have equally many channels, and checkOutput
// that a region row holds the four values that are indexed. With an empty region list the output
// is left untouched.
struct RoiPoolLayer final : McnnLayerUnit {
    uint32_t enPoolMethod;  // 0: maximum, else average
    float fSpatialScale;    // from region coordinates to the map's

    void read(DescriptionReader& words) override {
        enPoolMethod = words.code();
        fSpatialScale = words.real();
        pstInpTens = words.tensors(2);
        pstOutTens = {words.tensor()};
        const int32_t in = input().iImgChnl, out = output().iImgChnl;
        if (in != out) refuse(MCNN_BAD_DESCRIPTION, "iInpImgC: %d, iOutImgC: %d \n", in, out);
    }

    void checkOutput() override {
        if (input(1).iImgWth < 4) refuse(MCNN_BAD_DESCRIPTION, "RoiPool: a region has four values\n");
    }

    uint32_t forward(int threads) override;
};

// The bins of one axis, clamped to the map.
struct Bins {
    // Kept in 64 bits so that differences and sums of saturated 32-bit values cannot overflow.
    int64_t start;
    float size;
    int32_t most;

    Bins(float from, float to, float scale, int32_t count, int32_t most) : most(most) {
        start = saturateToInt<int32_t>(from * scale + 0.5f);
        // Both edge cells belong to the region, hence the + 1 below. Edges 24 and 104 at scale
        // 0.0625 become cells 2 and 7; the length 5 covers 6 cells, and four bins are 1.5 cells
        // each. A reversed or single-cell region counts as one cell.
        const int64_t length = saturateToInt<int32_t>(to * scale + 0.5f) - start;
        size = (length > 0 ? float(length + 1) : 1.f) / float(count);
    }
    int32_t first(int32_t bin) const { return clamped(saturateToInt<int32_t>(float(bin) * size)); }
    // Rounding up includes a cell that the bin covers only in part. With size 1.5, bin 0 ends at
    // offset 2 and bin 1 at 3; with size 0.25, bin 0 still gets one cell.
    int32_t end(int32_t bin) const { return clamped(saturateToInt<int32_t>(std::ceil(float(bin + 1) * size))); }
    // A bin wholly outside the map gets equal ends here, and so becomes empty.
    int32_t clamped(int64_t offset) const { return int32_t(std::clamp<int64_t>(start + offset, 0, most)); }
};

float reduceBin(const float* plane, int32_t width, int32_t top, int32_t bottom, int32_t left, int32_t right,
                bool maximum) {
    // An empty bin yields 0, which also avoids reading outside the plane and dividing by zero.
    if (bottom <= top || right <= left) return 0.f;
    // The maximum starts from a real value, not 0, so a bin of negative values keeps its own
    // maximum.
    float result = maximum ? plane[top * width + left] : 0.f;
    for (int32_t y = top; y < bottom; ++y)
        for (int32_t x = left; x < right; ++x) {
            const float value = plane[y * width + x];
            result = !maximum ? result + value : result > value ? result : value;
        }
    // Divides by the cells left after clamping, not by the nominal bin size.
    return maximum ? result : result / float((right - left) * (bottom - top));
}

uint32_t mcRoiPoolLayer(const McnnTensorSlot& map, const McnnTensorSlot& regions, const RoiPoolLayer& record,
                        const McnnTensorSlot& output) {
    for (int32_t r = 0; r < regions.iImgHgt; ++r) {
        const float* region = regions.pfImgData + size_t(r) * regions.iImgWth;
        // Values 0 and 2 bound the region across, 1 and 3 bound it down. Further values in the row
        // are skipped by the row step.
        const Bins columns(region[0], region[2], record.fSpatialScale, output.iImgWth, map.iImgWth);
        const Bins rows(region[1], region[3], record.fSpatialScale, output.iImgHgt, map.iImgHgt);
        for (int32_t c = 0; c < output.iImgChnl; ++c) {
            // Set anew for each channel, since planes need not follow each other without a gap.
            float* to = output.plane(c);
            for (int32_t y = 0; y < output.iImgHgt; ++y)
                for (int32_t x = 0; x < output.iImgWth; ++x)
                    *to++ = reduceBin(map.plane(c), map.iImgWth, rows.first(y), rows.end(y), columns.first(x),
                                      columns.end(x), record.enPoolMethod == 0);
        }
    }
    return MCNN_OK;
}

uint32_t RoiPoolLayer::forward(int) { return mcRoiPoolLayer(input(0), input(1), *this, output()); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newRoiPool() { return std::make_unique<RoiPoolLayer>(); }
