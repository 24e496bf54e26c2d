// The rectangles of a disparity call (faces, extra boxes, detected subjects) in the engine: scaled to the working
// size and turned with the picture.
#pragma once

#include "core/boxes.h"
#include "still/refocus_engine.h"

struct DisparityRequest;

// Turn rectangles of a picture of that size clockwise with it, and the codes of faces (see core/boxes.h) too.
// Any angle but 90, 180 and 270 changes nothing.
void dispRotateFaceList(FaceRect* rects, uint32_t* codes, int32_t count, cv::Size size, int32_t orientation);
void dispRotateBoxList(FaceRect* rects, int32_t count, cv::Size size, int32_t orientation);
// Undoes a turn by angle; size is the turned picture's.
void dispRotateFacesBack(FaceRect* rects, uint32_t* codes, int32_t count, cv::Size size, int32_t angle);

// Takes over the request's lists, at most 16 faces, 10 extra boxes and 5 detected subjects. A count below 1 or a
// missing array means none. Faces may stick out of the picture. The lists handed out live in the engine.
void dispImportBoxes(RefocusEngine* engine, const ImageDesc& main, const DisparityRequest& request, BoxList* facesOut,
                     BoxList* extraOut, int32_t orientation, float scale);

// The detected subjects are imported as the picture came and turned only here.
void dispRotateDetectorBoxes(RefocusEngine* engine, BoxList* detectorOut, int32_t orientation);
