// Depth for moving pictures: turns the frame pairs of a stereo video into a disparity map that follows the scene.
//
//     kxDepthCreate -> kxDepthSetDistortionCoef (optional) -> kxDepthSetCaliData -> kxDepthSetImageDegree
//     for each frame pair: kxDepthSetFaces, kxDepthProcess, kxDepthGetDisparityImage
//     kxDepthDestroy
//
// The road of a frame pair:
//     frame_process           decides what is due and how far to search, and calls the rest
//     epipolar_rectify/       first frame only: self_rectify brings the views row to row and sees features jump
//     remap_tables            folds that into the calibration's tables; remap_frame reads the frames through them
//     frame_shift             how far the picture has moved: the newest finished map moves along
//     map_warp                brings this map to the caller's geometry
// and meanwhile, in depth_map_estimator/, that of the depth job which makes the next map:
//     depth_worker            calls the rest; depth_context.h says what belongs to the job while it runs
//     network_depth           small faces only: asks a network where the person is. Else the views are matched:
//     census                  what each block costs at each disparity
//     cross_aggregation       means of these costs over regions of one colour
//     semi_global             the disparity of each block
//     median, regions         clear away what stands out; temporal_blend mixes in the map before
//     edge_filters, domain_transform_filter    smooth the map at full size
//
// The first frame after creation or a reset waits for its map. Later ones return at once with the newest finished
// map, moved to where the scene is now, while the next one is worked out in the background. One thread at a time
// calls these functions. Nothing of the caller's is read after a call has returned.
#pragma once

#include <cstdint>

#include "calib/rectify_calib.h"
#include "platform/image_desc.h"
#include "platform/memory.h"

struct KxDepthContext;

using KxCameraParams = CaliRecord;

struct KxFaceList {
    FaceRect* faces;      // main-frame pixels
    int32_t* faceValues;  // as in DisparityParam
    int32_t faceCount;    // below 1: none; the first 16 are used
};

// Sizes of the camera frames, each side 9 to 16000 pixels. mode 0 rectifies once and keeps that until a reset; 1
// rectifies every frame and gives larger maps. params may be null. Null for a bad argument, frames too narrow for a
// map, or without memory.
KxDepthContext* kxDepthCreate(MHandle memory, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                              int32_t auxHeight, uint32_t mode, const KxCameraParams* params);

// Waits for a running job. Sets *ctx to null; a null pointer, or a pointer to null, does nothing.
void kxDepthDestroy(KxDepthContext** ctx);

// Lens distortion as 11 percentages for each camera, taken when flag is 1. Before kxDepthSetCaliData.
void kxDepthSetDistortionCoef(KxDepthContext* ctx, const float* main, const float* aux, uint64_t flag);

// Builds the rectification. extra: three angle offsets in degrees. code is not used. After a failure the estimator
// is of no use until another call succeeds.
uint32_t kxDepthSetCaliData(KxDepthContext* ctx, int32_t code, int32_t mainCamWidth, int32_t mainCamHeight,
                            int32_t auxCamWidth, int32_t auxCamHeight, const float* extra, float mainScale,
                            float auxScale);

// By how many degrees to turn the frames clockwise until the two cameras lie side by side. After every
// kxDepthSetCaliData.
void kxDepthSetImageDegree(KxDepthContext* ctx, int32_t degrees);

// Copies the faces for the jobs to come.
void kxDepthSetFaces(KxDepthContext* ctx, const KxFaceList* faces);

// The point in focus for the jobs to come, main-frame pixels. Faces count only while one of these people is in focus.
void kxDepthSetFocus(KxDepthContext* ctx, int32_t x, int32_t y);

enum KxDepthStatus : int32_t {
    kKxNoMemory = -1,
    kKxOk = 0,
    kKxUnusable = 1,  // a null argument, different or other formats, or an estimator without calibration
    kKxNoMatch = 2    // the views can't be rectified
};
// One frame pair of the sizes given at creation and of one format: BGR24, RGB24, gray, NV12, NV21 or YV12. With bit 0
// of the flags set no output map is made. The views are rectified with flags of 0 or 0x10 alone. The last argument is
// not used.
KxDepthStatus kxDepthProcess(KxDepthContext* ctx, ImageDesc* main, ImageDesc* aux, uint32_t flags = 0, float = 0);

// Forgets the scene and keeps calibration and sizes. Never waits.
void kxDepthReset(KxDepthContext* ctx);

// True while a map is being worked out in the background: kxDepthDestroy would wait.
bool kxDepthBusy(const KxDepthContext* ctx);

// The map, gray, at the work size; it belongs to the estimator and changes with each kxDepthProcess.
ImageDesc* kxDepthGetDisparityImage(KxDepthContext* ctx);

// The range that is searched, pixels of the map.
int32_t kxDepthGetMaxDisparity(const KxDepthContext* ctx);
int32_t kxDepthGetMinDisparity(const KxDepthContext* ctx);

// Whether the map holds more than one depth.
bool kxDepthVaries(const KxDepthContext* ctx);
