// Where the subject of a capture with faces is: a network looks for the person while the views are matched, and its
// small mask is then fitted to the picture's edges.
#pragma once

#include <opencv2/core.hpp>

#include "still/refocus_engine.h"

// The search on its way. It reads the picture, and must be collected before that goes.
struct MaskNetTask {
    const ImageDesc* main = nullptr;
    int32_t netId = 0;
    uint32_t (*netLoader)(NetRunner*) = nullptr;
    cv::Rect region;  // of the picture at half size: what the network sees
    bool wholePicture = false;
    int32_t faceAngle = 0;     // the clockwise turn that makes the face upright, from working orientation
    int32_t uprightAngle = 0;  // the same from the picture as it came

    cv::Mat output;  // the mask: square, upright
    uint32_t status = 0;
    ParallelEngine* pool = nullptr;
    int32_t taskId = -1;
};

// The part of a picture of that size that holds all boxes, each grown by a tenth of its longer side. The boxes refer to
// boxSize. Without boxes it is the whole picture; it can be empty.
cv::Rect dispSubjectRect(const FaceRect* boxes, int32_t count, cv::Size boxSize, cv::Size size);

// Posts the search on the engine's single worker. The engine's faces are in working orientation (the picture turned
// clockwise by `orientation`), its detected subjects still lie in the picture as it came.
void dispStartMaskNet(RefocusEngine* engine, const ImageDesc* main, MaskNetTask* task, int32_t orientation);
void dispMaskNetTask(MaskNetTask* task);
// Waits for the search. The mask is written at its own size: 0 to 255, how likely a pixel belongs to the subject, 0
// outside `rect` (the subjects' part, now in working orientation). It is left alone after a failure, which is answered.
uint32_t dispFinishMaskNet(ParallelEngine* pool, MaskNetTask* task, const cv::Rect& rect, cv::Mat* mask);

// Fits the mask to the edges of the picture (BGR, of its size). Left alone after a failure.
uint32_t dispRefineMask(ParallelEngine* pool, const cv::Mat& guide, cv::Mat* mask);
