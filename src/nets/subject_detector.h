// Finds the main subjects of a photograph, and their boxes: people first, also animals and large things.
#pragma once

#include <cstdint>
#include <vector>

#include "core/boxes.h"
#include "nets/device_net.h"
#include "platform/image_desc.h"

// One find, relative to the network's input: its centre, size, and score from 0 to 1.
struct SubjectCandidate {
    float cx, cy, w, h, score;
};

struct SubjectAnchor {
    int32_t w, h;  // network input pixels
};

// An output of the network: 6 planes for each anchor, with a value for every cell of a grid.
struct SubjectHead {
    const char* name;
    int32_t grid;  // cells a side
    SubjectAnchor anchors[3];
    std::vector<float> output;
};

struct SubjectNet {
    DeviceNet net;
    float objectnessThreshold, overlapThreshold;
    std::vector<uint8_t> pixels;  // the network's input
    ImageDesc inputImage;         // describes them: RGB24, 256 x 256
    std::vector<SubjectHead> heads;
    std::vector<SubjectCandidate> candidates;
};

struct SuperNetDetector {
    MHandle memory = nullptr;
    SubjectNet* network = nullptr;
    float imageTransform[6] = {};  // from network input to picture, in pixels
    uint8_t turnCode = 3;          // see superNetDetectorSetTurn
};

uint32_t superNetDetectorCreate(MHandle memory, SuperNetDetector** out);
// QVX_BAD_ARGUMENT, and nothing freed, for another memory handle than the one it was made with.
uint32_t superNetDetectorDestroy(MHandle memory, SuperNetDetector** detector);
// The clockwise turn that makes the picture upright: 3 none, 4 by 90, 6 by 180, 5 by 270 degrees. With any other
// code a run finds nothing.
uint32_t superNetDetectorSetTurn(SuperNetDetector* detector, uint8_t code);
inline bool isTurnCode(uint8_t code) { return code >= 3 && code <= 6; }
// The boxes in picture pixels, best first, and their scores as the bits of a float. QVX_FAILED when the network did.
// The fourth argument isn't read.
uint32_t superNetDetectorRun(MHandle memory, SuperNetDetector* detector, const ImageDesc* image, const void*,
                             SubjectBoxes* out);

// ---- Steps of a run ----------------------------------------------------------------------------------------

uint32_t createSubjectNet(MHandle memory, SuperNetDetector* detector, float objectnessThreshold,
                          float overlapThreshold);
uint32_t destroySubjectNet(MHandle memory, SuperNetDetector* detector);
// Turns and shrinks the picture into the middle of a gray square; transformOut leads back.
uint32_t fillSubjectNetInput(uint8_t turnCode, const ImageDesc* src, ImageDesc* dst, float transformOut[6]);
// Runs the network on its input image and collects the candidates of all heads.
uint32_t runSubjectNet(SubjectNet* net);
// Adds what one head found, to at most 91 candidates.
void readSubjectHead(const SubjectHead& head, std::vector<SubjectCandidate>* candidates, float objectnessThreshold);
// -1 when a is the better one, 1 when b is, else 0.
int32_t superNetCompareScore(const SubjectCandidate& a, const SubjectCandidate& b);
// Which candidates stay: the best of those that overlap, and none that is small. Sorted by score.
void keepMainSubjects(std::vector<SubjectCandidate>* candidates, float overlapThreshold);
void superNetInvertAffine(const float m[6], float out[6]);
