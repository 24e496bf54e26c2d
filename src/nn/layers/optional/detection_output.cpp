// Detection output: decodes the boxes that a network found and keeps the best ones of every class.
#include "nn/layers/optional/detection_output.h"

#include <algorithm>
#include <cmath>

#include "nn/layers/optional/boxes.h"

namespace {

struct DetectionOutputLayer final : DetectionOutputRecord {
    uint32_t forward(int) override {
        return mcDetectionOutputLayerForward(input(1).pfImgData, input(0).pfImgData, input(2), *this, 0, output());
    }
};

// Four values each: a prior box, its variances, and the offsets found for it.
ScoredBox decode(const float* prior, const float* variance, const float* offset) {
    const float width = prior[2] - prior[0], height = prior[3] - prior[1];
    const float cx = (prior[2] + prior[0]) * 0.5f + width * (variance[0] * offset[0]);
    const float cy = (prior[3] + prior[1]) * 0.5f + height * (variance[1] * offset[1]);
    const float hw = float(std::exp(double(variance[2] * offset[2])) * width) * 0.5f;
    const float hh = float(std::exp(double(variance[3] * offset[3])) * height) * 0.5f;
    return {cx - hw, cy - hh, cx + hw, cy + hh, 0.f, 0};
}

}  // namespace

void DetectionOutputRecord::read(DescriptionReader& words) {
    iNumClasses = words.integer();
    iBackgroundLabelId = words.integer();
    fNmsThreshold = words.real();
    iNmsTopK = words.integer();
    iKeepTopK = words.integer();
    fConfidenceThreshold = words.real();
    pstInpTens = words.tensors(3);
    pstOutTens = {words.tensor()};
}

void DetectionOutputRecord::checkOutput() {
    const double priors = input(2).iImgWth / 4;
    const bool fits = priors >= 1 && input(2).capacity() >= priors * 8 && input(0).capacity() >= priors * 4 &&
                      input(1).capacity() >= priors * std::max(iNumClasses, 0) &&
                      output().capacity() >= 6.0 * std::max(iKeepTopK, 0);
    if (!fits) refuse(MCNN_BAD_DESCRIPTION, "DetectionOutput Feature-Map Size Err!\n");
}

uint32_t mcDetectionOutputLayerForward(const float* confidences, const float* offsets, const McnnTensorSlot& priors,
                                       const DetectionOutputRecord& record, int32_t firstClass,
                                       const McnnTensorSlot& output) {
    const auto isShare = [](float threshold) { return threshold > 0.f && threshold < 1.f; };
    if (!isShare(record.fConfidenceThreshold) || !isShare(record.fNmsThreshold)) {
        mcnnLog("Error: fNmsThreshold:%f and fConfidenceThreshold:%f.\n", double(record.fNmsThreshold),
                double(record.fConfidenceThreshold));
        return 0x343;
    }
    const int32_t count = priors.iImgWth / 4;
    const float *prior = priors.pfImgData, *variance = prior + size_t(4) * count;
    std::vector<ScoredBox> boxes, candidates, found;
    for (int32_t i = 0; i < count; ++i) boxes.push_back(decode(prior + 4 * i, variance + 4 * i, offsets + 4 * i));

    for (int32_t label = firstClass; label < record.iNumClasses; ++label) {
        if (label == record.iBackgroundLabelId) continue;
        candidates.clear();
        for (int32_t i = 0; i < count; ++i) {
            const float score = confidences[size_t(i) * record.iNumClasses + label];
            if (!(score > record.fConfidenceThreshold)) continue;
            candidates.push_back(boxes[i]);
            candidates.back().score = score;
            candidates.back().label = uint32_t(label);
        }
        mcSortByScoreDesc(candidates.data(), 0, int32_t(candidates.size()) - 1);
        const int32_t best = std::min(record.iNmsTopK, int32_t(candidates.size()));
        const std::vector<ScoredBox> kept = suppressOverlaps(candidates.data(), best, record.fNmsThreshold, 0.f);
        found.insert(found.end(), kept.begin(), kept.end());
    }
    mcSortByScoreDesc(found.data(), 0, int32_t(found.size()) - 1);
    const int32_t rows = std::min(record.iKeepTopK, int32_t(found.size()));
    float* to = output.pfImgData;
    for (int32_t i = 0; i < rows; ++i) {
        const ScoredBox& box = found[i];
        for (const float value : {float(box.label), box.score, box.xmin, box.ymin, box.xmax, box.ymax}) *to++ = value;
    }
    std::fill(to, output.pfImgData + output.capacity(), 0.f);
    return MCNN_OK;
}

std::unique_ptr<McnnLayerUnit> newDetectionOutput() { return std::make_unique<DetectionOutputLayer>(); }
