// Proposal: lays anchor boxes over every place of a map, moves them by the offsets that the network found,
// and writes the best ones as rows of x1, y1, x2, y2 in image pixels. Rows without a box are cleared.
#include <algorithm>
#include <cmath>

#include "nn/layer.h"
#include "nn/layers/optional/boxes.h"

namespace {

// Turns scores, offsets and image information into a short list of boxes. forward() checks the
// channel counts against the anchors, then each anchor is slid over the map, shifted and resized
// by its offsets, clipped to the image and dropped if too small. The survivors are sorted by
// score, cut to a first limit, thinned by overlap and cut to a second limit. The order of the
// anchors is part of the contract, since it selects the channels that belong to each one.
constexpr uint32_t kRefused = 0x374;

struct ProposalLayer final : McnnLayerUnit {
    int32_t iFeatStride, iBaseSize, iPreNmsTopN, iPostNmsTopN, iMinSize;
    float fNmsThreshold;
    int32_t ratios, scales;  // how many
    McnnVector stRatiosVec, stScalesVec;

    void read(DescriptionReader& words) override;
    void readWeights(WeightReader& weights) override;
    void checkOutput() override;
    uint32_t forward(int threads) override;
};

// Around the middle of the base square, one for each ratio (height / width) and scale.
std::vector<ScoredBox> makeAnchors(const ProposalLayer& record) {
    std::vector<ScoredBox> anchors;
    const float centre = float(record.iBaseSize) * 0.5f;
    for (int32_t i = 0; i < record.ratios; ++i) {
        const float ratio = record.stRatiosVec.pfVectData[i];
        // Base 16 and ratio 0.5 give a width of round(22.63) = 23 and a height of round(11.5) =
        // 12. With scale 8 around the centre 8, the anchor runs from -84 to 100 across and from
        // -40 to 56 down.
        const float ws = float(std::round(double(record.iBaseSize) / std::sqrt(double(ratio))));
        const float hs = std::round(ratio * ws);
        // Scales vary fastest, so anchor number i * scales + j must match the network's channel
        // order.
        for (int32_t j = 0; j < record.scales; ++j) {
            const float scale = record.stScalesVec.pfVectData[j];
            const float hw = scale * ws * 0.5f, hh = scale * hs * 0.5f;
            anchors.push_back({centre - hw, centre - hh, centre + hw, centre + hh, 0.f, 0});
        }
    }
    return anchors;
}

uint32_t mcProposalLayerForward(const McnnTensorSlot& scores, const McnnTensorSlot& offsets, const float* pstImgInfo,
                                const ProposalLayer& record, const McnnTensorSlot& output) {
    const std::vector<ScoredBox> anchors = makeAnchors(record);
    const int32_t count = int32_t(anchors.size());
    // The information holds height, width and a factor for the minimum size, in that order.
    const float height = pstImgInfo[0], width = pstImgInfo[1];
    const float least = pstImgInfo[2] * float(record.iMinSize), stride = float(record.iFeatStride);
    // Limits a coordinate to 0 .. size - 1. A NaN fails both comparisons and comes out as 0.
    const auto clip = [](float at, float size) {
        const float inside = at > size - 1.f ? size - 1.f : at;
        return inside > 0.f ? inside : 0.f;
    };
    std::vector<ScoredBox> boxes;
    for (int32_t a = 0; a < count; ++a) {
        const float aw = anchors[a].xmax - anchors[a].xmin, ah = anchors[a].ymax - anchors[a].ymin;
        // Each anchor has four consecutive offset channels. Its score lies in the second half of
        // the score channels; the first half is not read.
        const float *dx = offsets.plane(4 * a), *dy = offsets.plane(4 * a + 1), *dw = offsets.plane(4 * a + 2),
                    *dh = offsets.plane(4 * a + 3), *score = scores.plane(count + a);
        int32_t i = 0;
        float ey = anchors[a].ymin;
        for (int32_t y = 0; y < scores.iImgHgt; ++y, ey += stride) {
            float ex = anchors[a].xmin;
            for (int32_t x = 0; x < scores.iImgWth; ++x, ex += stride, ++i) {
                // Offsets move the centre in units of the anchor's size, and the exponential
                // scales that size. An anchor from -84 to 100 with dx = 0.5 and dw = 0 has its
                // centre at 8 + 92 = 100 and so covers 8 to 192 before clipping.
                const float cx = aw * 0.5f + ex + aw * dx[i], cy = ah * 0.5f + ey + ah * dy[i];
                const float hw = float(std::exp(double(dw[i])) * aw) * 0.5f;
                const float hh = float(std::exp(double(dh[i])) * ah) * 0.5f;
                const float left = clip(cx - hw, width), right = clip(cx + hw, width);
                const float top = clip(cy - hh, height), bottom = clip(cy + hh, height);
                // Sizes count both edge pixels, so 0 to 15 is 16 wide. The test follows the
                // clipping, so a box mostly outside the image can fail it.
                if (right - left + 1.f >= least && bottom - top + 1.f >= least)
                    boxes.push_back({left, top, right, bottom, score[i], 0});
            }
        }
    }
    int32_t best = int32_t(boxes.size());
    // Takes the index of the last box, not a count. Sorting must come before the cut below, which
    // would otherwise drop boxes regardless of score.
    mcSortByScoreDesc(boxes.data(), 0, best - 1);
    // A limit of 0 or less keeps all boxes.
    if (record.iPreNmsTopN > 0) best = std::min(best, record.iPreNmsTopN);
    const std::vector<ScoredBox> kept = suppressOverlaps(boxes.data(), best, record.fNmsThreshold, 1.f);
    const int32_t rows = std::min(record.iPostNmsTopN, int32_t(kept.size()));
    float* to = output.pfImgData;
    for (int32_t i = 0; i < rows; ++i)
        for (const float edge : {kept[i].xmin, kept[i].ymin, kept[i].xmax, kept[i].ymax}) *to++ = edge;
    // Clears up to the full capacity, so no rows of an earlier run remain when fewer boxes are
    // found.
    std::fill(to, output.pfImgData + output.capacity(), 0.f);
    return MCNN_OK;
}

void ProposalLayer::read(DescriptionReader& words) {
    for (int32_t* field : {&iFeatStride, &iBaseSize, &iPreNmsTopN, &iPostNmsTopN}) *field = words.integer();
    // The threshold sits between the integers in the description, which is why they are read in
    // two groups.
    fNmsThreshold = words.real();
    for (int32_t* field : {&iMinSize, &ratios, &scales}) *field = words.integer();
    pstInpTens = words.tensors(3);
    pstOutTens = {words.tensor()};
}

void ProposalLayer::readWeights(WeightReader& weights) {
    stRatiosVec = weights.vector(ratios, [](int) { refuse(kRefused, "Error: RatiosNum != 3\n"); });
    stScalesVec = weights.vector(scales, [](int) { refuse(kRefused, "Error: ScaleNum != 3\n"); });
}

void ProposalLayer::checkOutput() {
    const McnnTensorSlot &scores = input(0), &offsets = input(1);
    // Scores and offsets are read with the same running index, so their planes must have the same
    // height and width.
    const bool fits = scores.iImgHgt == offsets.iImgHgt && scores.iImgWth == offsets.iImgWth &&
                      input(2).capacity() >= 3 && output().capacity() >= 4.0 * std::max(iPostNmsTopN, 0);
    if (!fits) refuse(MCNN_BAD_DESCRIPTION, "Proposal Feature-Map Size Err!\n");
}

uint32_t ProposalLayer::forward(int) {
    // Three ratios and three scales make 9 anchors, which need 36 offset channels and 18 score
    // channels. Without this check the plane numbers used later could run past the inputs.
    const int64_t anchors = int64_t(ratios) * scales;
    if (input(1).iImgChnl != 4 * anchors || input(0).iImgChnl != 2 * anchors) {
        mcnnLog("Error: The channel of BBox(%d), Score(%d), AnchorNum(%d).\n", input(1).iImgChnl, input(0).iImgChnl,
                int(anchors));
        return kRefused;
    }
    return mcProposalLayerForward(input(0), input(1), input(2).pfImgData, *this, output());
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newProposal() { return std::make_unique<ProposalLayer>(); }
