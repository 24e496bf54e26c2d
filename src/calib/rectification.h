// Brings the two camera views into one geometry, row to row, and results back into the main picture.
//
//     calibration record -> RectifyCalib -> set-up (maps in the engine) -> remap of a captured pair
//     -> alignment by the homographies of the self-calibration -> ... matching ...
//     -> back by the homography (caliWarpByInverse) -> back through the maps (caliSplatBack)
//
// Camera A is the main one. Maps are f32 planes without row padding; an entry is a position in another
// image, in pixels, x to the right and y down. Pools may be null; no result depends on them. Nothing here
// reads or writes outside the images, whatever a calibration says.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "core/small_matrix.h"
#include "engine/records.h"
#include "engine/refocus_engine.h"
#include "platform/image_desc.h"
#include "platform/task_pool.h"

// ---- The calibration as the rectification works with it -----------------------------------------------

struct RectifyCamera {
    float fx, fy, cx, cy;  // pixels
    float skew;
    float k1, k2, k3;
    float packedWidth, packedHeight;  // 100 * calibration size + tangential coefficient
};

struct RectifyCalib {
    RectifyCamera cameraA, cameraB;
    float rotation[3];  // rotation vector between the cameras, radians
    float eulerAngles[3];
    float translation[3];
    float extraRadialA[3], extraRadialB[3];  // k4, k5, k6
};

RectifyCalib caliRectifyFromRecord(const CaliRecord& record);
CaliRecord caliRecordFromRectify(const RectifyCalib& calib);

// Adapts the calibration to the pictures of a capture: principal points moved by half the difference between
// calibrated and picture size, focal lengths and principal points scaled, angle offsets applied. The packed
// sizes are gone afterwards. out may be &src.
void caliPrepareRectCalib(const RectifyCalib& src, const RectifyParams& params, RectifyCalib* out);

// The calibration for pictures enlarged by factor.
RectifyCalib caliScaleRectCalib(const RectifyCalib& calib, float factor);

// Size of the stereo-rectified image (multiples of 8) for a working image of width x height that calib
// describes: scale it first, by working width / main width. 5 when the calibration gives no usable size.
uint32_t caliStereoRectify(const RectifyCalib* calib, int32_t width, int32_t height, uint32_t* outWidth,
                           uint32_t* outHeight);

// The margin (even) that an image needs so that a tilt by angle degrees still fits, and the size with it.
void caliMapPointRect(uint32_t width, uint32_t height, uint32_t outSize[2], uint32_t margin[2], float focal,
                      float angle);

// ---- Maps ---------------------------------------------------------------------------------------------

// Radial factor at radius r, in focal lengths from the principal point:
// 1 + k4 r + k1 r^2 + k5 r^3 + k2 r^4 + k6 r^5 + k3 r^6. p1, p2: tangential, as Brown and Conrady have them; the
// maps leave them out.
struct LensModel {
    double k1, k2, k3, k4, k5, k6, p1, p2;
    double radial(double r2) const;  // r2: squared radius
};

// What the back maps are made from.
struct RectifyResult {
    double fx, fy, cx, cy;              // camera A in the working image
    double newFx, newFy, newCx, newCy;  // the rectified view's camera
    LensModel lens;
    Mat3 rotation;
    int32_t workWidth, workHeight;
    int32_t baselineVertical;  // 1 when the second camera sits above or below the first
    float rectAngle;           // in-plane turn of the second view, degrees
};

// The maps belong to the caller.
struct RectifyMapsArgs {
    ParallelEngine* pool = nullptr;
    int32_t mainW = 0, mainH = 0, auxW = 0, auxH = 0;  // the pictures
    int32_t workW = 0, workH = 0;
    int32_t rectW = 0, rectH = 0;      // size of both map pairs; B only
    int32_t auxMapW = 0, auxMapH = 0;  // size of the second view's maps; "2" only
    float *mainMapX = nullptr, *mainMapY = nullptr, *auxMapX = nullptr, *auxMapY = nullptr;
    uint8_t *mainMask = nullptr, *auxMask = nullptr;  // 255 where the map points into the picture; B only
    const RectifyCalib* calib = nullptr;
    bool useGivenTables = false;  // Dist only: take the tables whole, not just their last entries
    const float *givenMain = nullptr, *givenAux = nullptr;  // Dist only: 11 floats, percent at tenths of the half
                                                            // diagonal
};

// The second view turned into the main camera's orientation; maps of the working size. Dist: lens distortion
// from tables. "2": the second view's maps have a size of their own.
void caliRectifyMapsPlain(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsDist(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsPlain2(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsDist2(const RectifyMapsArgs& args, RectifyResult* result);
// Stereo rectification: both views turned, with validity masks.
void caliRectifyMapsPlainB(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsDistB(const RectifyMapsArgs& args, RectifyResult* result);

// Back maps: for each rectified pixel its position in the main working image.
void caliWarpByMatrix(uint32_t width, uint32_t height, float* mapX, float* mapY, const RectifyResult* result,
                      ParallelEngine* pool = nullptr);
void caliDistortionScale(int32_t width, uint32_t height, float* mapX, float* mapY, const RectifyResult* result,
                         const float given[11], uint32_t useGivenTable, ParallelEngine* pool = nullptr);

// Writes each pixel of src where the maps point, as a 2 x 2 block; pixels hit more than once get the mean,
// others 0. Gray images of one size.
void caliSplatInverse(const ImageDesc* src, ImageDesc* dst, const float* mapX, const float* mapY);

// ---- Set-up of an engine's maps -----------------------------------------------------------------------
// They create the engine's planes of rectMaps and fill them; flags, sizes and the map key stay the caller's.
// Main and aux sizes are those of the pictures.

uint32_t caliSetupRectifyA2(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                            int32_t auxHeight, int32_t workWidth, int32_t workHeight, const RectifyCalib* calib);
// With second-view maps of their own size (width, height).
uint32_t caliSetupRectifyA1(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                            int32_t auxHeight, int32_t workWidth, int32_t workHeight, const uint32_t auxMapSize[2],
                            const RectifyCalib* calib);
// Also makes the validity masks and sets engine->snappedAngle. 5 when the orientation is too far from a right
// angle, or the cameras then lie above each other.
uint32_t caliSetupRectifyB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t rectWidth, int32_t rectHeight, int32_t workWidth,
                           int32_t workHeight, const RectifyCalib* calib, int32_t orientation);

// ---- A captured pair into rectified geometry ------------------------------------------------------------
// The outputs exist already: luma of their map's size, chroma (two channels, always V first) half of it. The
// second view's brightness is matched to the main one. 2 without maps or outputs, 5 when the maps reach too
// far outside the pictures. B leaves 0 where the maps are not valid.

uint32_t caliRemapPairA(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma);
uint32_t caliRemapPairB(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma);

// Spans of a mask: from the first non-zero byte of a row (column) to the last one.
void caliRowValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* rowSpans);
// Also writes 255 over each row's span in `filled` (same pitch; cleared by the caller).
void caliRowValidSpanFill(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                          int32_t pitch, ValidSpan* rowSpans, uint8_t* filled);
void caliColValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* colSpans);

// Brings the second view's luma to the main view's brightness, in place. B counts and changes only the valid
// spans of the rows; RoiA measures only roi of the second view.
void stereoGammaMatchA(const cv::Mat* mainLuma, cv::Mat* auxLuma, ParallelEngine* pool = nullptr);
void stereoGammaMatchB(const cv::Mat* mainLuma, cv::Mat* auxLuma, const ValidSpan* mainSpans,
                       const ValidSpan* auxSpans, ParallelEngine* pool = nullptr);
void stereoGammaMatchRoiA(const cv::Mat* mainLuma, cv::Mat* auxLuma, const cv::Rect* roi,
                          ParallelEngine* pool = nullptr);

// ---- Results back into the main working image -----------------------------------------------------------
// Each result pixel is written as a 2 x 2 block where the back maps point; pixels that nothing reaches become
// 0. Orientation 0, 90, 180 or 270: the quarter turn that the results are in; any other changes nothing.

// In place. 8A, 8B and 8C have 8-bit elements, 32 has 32-bit ones; all of one size.
uint32_t caliSplatBackA(RefocusEngine* engine, cv::Mat* result8A, cv::Mat* result32, cv::Mat* result8B,
                        cv::Mat* result8C, int32_t orientation);
// Only pixels inside engine->resultRowSpans. The four destinations exist and have one size.
uint32_t caliSplatBackB(RefocusEngine* engine, const cv::Mat* src8A, const cv::Mat* src32, const cv::Mat* src8B,
                        const cv::Mat* src8C, cv::Mat* dst8A, cv::Mat* dst32, cv::Mat* dst8B, cv::Mat* dst8C,
                        int32_t orientation);

// ---- Warps by a homography ------------------------------------------------------------------------------

enum : uint32_t { WARP_NEAREST = 1, WARP_BILINEAR = 2 };

// How many pixels beyond each edge of the source may be read.
struct WarpMargins {
    int32_t left, top, right, bottom;
};

// The source positions that a width x height destination needs, rounded to whole pixels.
void caliWarpBounds(const cv::Mat* homography, int32_t width, int32_t height, ImgRect* out);

// How far they reach beyond a source of that size: the margin that makes all of them readable.
int32_t caliWarpMargin(int32_t width, int32_t height, const ImgRect* bounds);

// Fills dst from src by the homography (3 x 3 doubles, source to destination). Both images have one size and
// one format: gray, NV12, NV21, or 32-bit gray with WARP_NEAREST. Pixels that the source does not reach keep
// their values: clear or fill dst first.
uint32_t caliWarpPerspective(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst, const cv::Mat* homography,
                             uint32_t interpolation, const WarpMargins* margins = nullptr);

// Back by the homography M (row-major): each pixel p of dst takes src at M * p; the rest becomes 0. A: 8-bit
// planes. B: 32-bit planes, pitches in elements, WARP_NEAREST only.
uint32_t caliWarpByInverseA(ParallelEngine* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                            int32_t dstPitch, int32_t height, int32_t width, const double M[9],
                            uint32_t interpolation);
uint32_t caliWarpByInverseB(ParallelEngine* pool, const uint32_t* src, int32_t srcPitch, uint32_t* dst,
                            int32_t dstPitch, int32_t height, int32_t width, const double M[9],
                            uint32_t interpolation);

// Applies the self-calibration's homographies, M1 to the first view (a) and M2 to the second (b). Inputs have
// no row padding unless said otherwise. Output pixels that a homography does not reach keep their values.
struct AlignViewsArgs {
    ParallelEngine* pool = nullptr;
    const uint8_t* aY = nullptr;
    uint8_t* aYOut = nullptr;
    const uint8_t* b = nullptr;
    uint8_t* bOut = nullptr;
    const uint8_t* c = nullptr;  // B only: a mask of the first view, warped like it
    uint8_t* cOut = nullptr;
    int32_t width = 0, height = 0, aOutPitch = 0;     // pitches: bytes, 0 for rows without padding
    int32_t width2 = 0, height2 = 0, bOutPitch = 0;   // A with ownSecondSize only
    const uint8_t* aVU = nullptr;                     // firstViewNV21 only
    uint8_t* aVUOut = nullptr;
    int32_t aVUOutPitch = 0;
    const double *M1 = nullptr, *M2 = nullptr;
    bool firstViewNV21 = false;  // otherwise gray; a gray view's input has its output's pitch
    bool ownSecondSize = false;  // otherwise b has the first view's size and output pitch
};

// 5 when a homography sends the view too far away.
uint32_t caliAlignSecondViewA(const AlignViewsArgs& args);
uint32_t caliAlignSecondViewB(const AlignViewsArgs& args);

// Bytes of working memory that the corner search and the alignment of two views take together.
int32_t caliAlignWorkSize(int32_t width, int32_t height, bool withChroma);
