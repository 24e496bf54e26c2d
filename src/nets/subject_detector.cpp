/*
 * Finds the main subjects of a picture with a network that has a 256 x 256 input.
 * superNetDetectorRun brings the picture into the input image, runs the net, reads candidates from
 * its two output grids, thins them out and maps the rest back with the transform of the same run.
 * The detector owns a SubjectNet, whose pixels, outputs and candidates are overwritten by the next
 * run, so runs of one detector must not overlap. Both are built in blocks from the caller's memory
 * handle, which is needed again to destroy them.
 */
#include "nets/subject_detector.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "nets/carried_nets.h"
#include "nets/run_images.h"
#include "platform/log.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr const char* kLogTag = "MCNN:";
constexpr int32_t kSide = 256;    // of the network's input
constexpr int kAnchorPlanes = 6;  // x, y, w, h, object, class
// Holds for both heads together, as they append to one list, and so also bounds the boxes that a
// run can write.
constexpr size_t kMostCandidates = 91;
constexpr float kLeastSize = 0.2f;  // of a subject's longer side

double logistic(double v) { return 1. / (1. + std::exp(-v)); }

float overlap(const SubjectCandidate& a, const SubjectCandidate& b) {
    const auto shared = [](float ca, float sa, float cb, float sb) {
        // Negative when the two spans don't meet.
        return std::min(ca + sa / 2, cb + sb / 2) - std::max(ca - sa / 2, cb - sb / 2);
    };
    const float w = shared(a.cx, a.w, b.cx, b.w), h = shared(a.cy, a.h, b.cy, b.h);
    if (!(w > 0 && h > 0)) return 0;
    // Shared area over joint area. Two squares of side 0.4, shifted by 0.1, share 0.12 of 0.16 +
    // 0.16 - 0.12 = 0.2, which gives 0.6.
    return w * h / (a.w * a.h + b.w * b.h - w * h);
}

// A box in the picture; false when no pixel of the picture is in it.
bool toPicture(const SubjectCandidate& found, const float m[6], const ImageDesc& picture, FaceRect* box) {
    // The transform leads from network pixels to picture pixels, so the box's fractions are first
    // multiplied by kSide.
    const auto x = [&](float u, float v) { return saturateToInt<int32_t>(m[0] * u + m[1] * v + m[2]); };
    const auto y = [&](float u, float v) { return saturateToInt<int32_t>(m[3] * u + m[4] * v + m[5]); };
    const float u1 = (found.cx - found.w / 2) * kSide, v1 = (found.cy - found.h / 2) * kSide;
    const float u2 = (found.cx + found.w / 2) * kSide, v2 = (found.cy + found.h / 2) * kSide;
    // A turned picture can swap the corners, so they are sorted again. The braces make std::minmax
    // return copies; its form with two arguments would leave references to temporaries.
    const auto columns = std::minmax({x(u1, v1), x(u2, v2)}), rows = std::minmax({y(u1, v1), y(u2, v2)});
    *box = {columns.first, rows.first, columns.second, rows.second};
    // The box isn't clipped and may reach past the picture's edges.
    return box->left < picture.width && box->top < picture.height && box->right > 0 && box->bottom > 0;
}

}  // namespace

uint32_t superNetDetectorCreate(MHandle memory, SuperNetDetector** out) {
    *out = nullptr;
    void* block = MMemAlloc(memory, sizeof(SuperNetDetector));
    if (!block) return QVX_NO_MEMORY;
    SuperNetDetector* detector = new (block) SuperNetDetector;
    detector->memory = memory;
    // On failure createSubjectNet has already released what it made, so only the detector's own
    // block is left to free.
    const uint32_t status = createSubjectNet(memory, detector, 0.75f, 0.3f);
    if (status == QVX_OK)
        *out = detector;
    else
        MMemFree(memory, block);
    return status;
}

uint32_t superNetDetectorDestroy(MHandle memory, SuperNetDetector** detector) {
    if (!detector || !*detector) return QVX_OK;
    // The blocks must go back to the handle that they came from, so another one is refused and
    // nothing is freed.
    if ((*detector)->memory != memory) return QVX_BAD_ARGUMENT;
    destroySubjectNet(memory, *detector);
    MMemFree(memory, *detector);
    *detector = nullptr;
    return QVX_OK;
}

uint32_t superNetDetectorSetTurn(SuperNetDetector* detector, uint8_t code) {
    // Not checked here: with a code that isTurnCode refuses, superNetDetectorRun returns QVX_OK
    // and no boxes.
    detector->turnCode = code;
    return QVX_OK;
}

uint32_t createSubjectNet(MHandle memory, SuperNetDetector* detector, float objectnessThreshold,
                          float overlapThreshold) {
    void* block = MMemAlloc(memory, sizeof(SubjectNet));
    if (!block) return QVX_NO_MEMORY;
    // The detector gets the record before anything in it can fail, so that destroySubjectNet finds
    // it in the failure branch below.
    SubjectNet* record = detector->network = new (block) SubjectNet{};
    const uint32_t status = guarded([&]() -> uint32_t {
        record->objectnessThreshold = objectnessThreshold;
        record->overlapThreshold = overlapThreshold;
        record->pixels.resize(3 * kSide * kSide);
        // Points into `pixels`, which must not be resized after this.
        record->inputImage = {PIXFMT_RGB24, kSide, kSide, {record->pixels.data()}, {3 * kSide}};
        // The coarse grid has cells of 256 / 8 = 32 pixels and the larger anchors, the fine one
        // cells of 16. Anchors are in pixels of the network's input.
        record->heads = {{"layer50-conv", 8, {{175, 210}, {91, 189}, {91, 100}}, {}},
                         {"layer62-conv", 16, {{49, 146}, {21, 46}, {44, 74}}, {}}};
        // Three anchors with six planes make 18 planes: 1152 floats for the grid of 8 and 4608 for
        // that of 16.
        for (SubjectHead& head : record->heads) head.output.resize(size_t(3) * kAnchorPlanes * head.grid * head.grid);

        // Static, because `picture` holds just pointers to them and the net made from it outlives
        // this call.
        static constexpr float kMean[] = {0, 0, 0}, kScale[] = {1.f / 255, 1.f / 255, 1.f / 255};
        DeviceNetInput picture = {};
        std::strcpy(picture.szImgName, "data");
        picture.iIsSubMean = picture.iIsNorm = 1;
        picture.enPixelFormat = PIXEL_RGB;
        picture.pfMean = kMean;
        picture.pfNorm = kScale;
        static GpuNet& net = *new GpuNet{subjectNet, {picture}};
        record->net.gpu = &net;
        return QVX_OK;
    });
    if (status != QVX_OK) destroySubjectNet(memory, detector);
    return status;
}

uint32_t destroySubjectNet(MHandle memory, SuperNetDetector* detector) {
    SubjectNet* record = detector->network;
    if (!record) return QVX_OK;
    destroyDeviceNet(&record->net);
    // The record was built in a raw block, so its destructor is called by hand before the block is
    // freed. Clearing the pointer afterwards makes a second call harmless.
    record->~SubjectNet();
    MMemFree(memory, record);
    detector->network = nullptr;
    return QVX_OK;
}

uint32_t runSubjectNet(SubjectNet* net) {
    RunImages images(kSide, kSide);
    images.input("data", net->pixels.data(), 3);
    for (SubjectHead& head : net->heads)
        images.output(head.name, 3 * kAnchorPlanes, head.grid, head.grid, head.output.data());
    // Cleared before the run, so that a failed one leaves no candidates of the previous picture.
    net->candidates.clear();
    const uint32_t status = images.run(&net->net, 1);
    if (status != MCNN_OK) {
        platformLog(LOG_PRIORITY_INFO, kLogTag, "mcSuperNetCLForward: %x \n", status);
        return QVX_FAILED;
    }
    for (const SubjectHead& head : net->heads) readSubjectHead(head, &net->candidates, net->objectnessThreshold);
    return QVX_OK;
}

void readSubjectHead(const SubjectHead& head, std::vector<SubjectCandidate>* candidates, float objectnessThreshold) {
    // The threshold is turned into a raw score, so cells below it need no exponential: 0.75 gives
    // -log(1 / 0.75 - 1), about 1.0986. It has to lie between 0 and 1.
    const double least = -std::log(1. / objectnessThreshold - 1.);
    const int grid = head.grid;
    for (int a = 0; a < 3; ++a)
        for (int y = 0; y < grid; ++y)
            for (int x = 0; x < grid; ++x) {
                const auto value = [&](int k) {
                    // Planes come one after another, six for an anchor, each stored row by row.
                    return head.output[size_t((kAnchorPlanes * a + k) * grid + y) * grid + x];
                };
                // Written as a negation so that NaN is skipped as well.
                if (!(value(4) > least)) continue;
                if (candidates->size() >= kMostCandidates) return;
                // Centre and size become fractions of the input. In the grid of 8, cell 3 with a
                // raw 0 has its centre at (3 + 0.5) / 8 = 0.4375; a raw width of 0 with the anchor
                // of 175 gives 175 / 256, about 0.68.
                candidates->push_back({float((x + logistic(value(0))) / grid), float((y + logistic(value(1))) / grid),
                                       std::exp(value(2)) * head.anchors[a].w / kSide,
                                       std::exp(value(3)) * head.anchors[a].h / kSide, float(logistic(value(4)))});
            }
}

int32_t superNetCompareScore(const SubjectCandidate& a, const SubjectCandidate& b) {
    return a.score > b.score ? -1 : a.score < b.score ? 1 : 0;
}

void keepMainSubjects(std::vector<SubjectCandidate>* candidates, float overlapThreshold) {
    std::vector<SubjectCandidate>& all = *candidates;
    // The best candidate comes first, so it is the one that stays when two overlap; equal scores
    // keep the order in which they were read.
    std::stable_sort(all.begin(), all.end(),
                     [](const auto& a, const auto& b) { return superNetCompareScore(a, b) < 0; });
    for (size_t i = 0; i < all.size(); ++i)
        for (size_t j = i + 1; all[i].score != 0 && j < all.size(); ++j)
            if (overlap(all[i], all[j]) > overlapThreshold) all[j].score = 0;
    const auto isMinor = [](const SubjectCandidate& c) {
        // Goes when both sides are below 0.2, which is 51.2 of the 256 pixels. This comes after
        // the overlaps, so a small candidate with a high score can still drop a larger one.
        return c.score == 0 || !(c.w >= kLeastSize || c.h >= kLeastSize);
    };
    all.erase(std::remove_if(all.begin(), all.end(), isMinor), all.end());
}

uint32_t superNetDetectorRun(MHandle memory, SuperNetDetector* detector, const ImageDesc* image, const void*,
                             SubjectBoxes* out) {
    if (!detector || !image || !out || detector->memory != memory) return QVX_BAD_ARGUMENT;
    *out = {};
    if (!hasPlanes(*image)) return QVX_BAD_ARGUMENT;
    if (!isTurnCode(detector->turnCode)) return QVX_OK;
    return guarded([&]() -> uint32_t {
        SubjectNet& network = *detector->network;
        // Also sets imageTransform, which toPicture needs below to map this picture's boxes.
        uint32_t status = fillSubjectNetInput(detector->turnCode, image, &network.inputImage, detector->imageTransform);
        if (status != QVX_OK) return status;
        status = runSubjectNet(&network);
        // Needs no check of the status: after a failed run the list is empty, no box is written,
        // and the status is returned at the end.
        keepMainSubjects(&network.candidates, network.overlapThreshold);
        for (const SubjectCandidate& found : network.candidates) {
            FaceRect box;
            if (!toPicture(found, detector->imageTransform, *image, &box)) continue;
            out->boxes[out->count] = box;
            // The bits of the score are stored as they are, without conversion to the element's
            // type.
            std::memcpy(&out->values[out->count++], &found.score, sizeof found.score);
        }
        return status;
    });
}
