// Makes the maps and their masks for both set-ups.
#include "calib/rectification.h"

#include <cmath>

#include "calib/camera_geometry.h"
#include "calib/rectify_maps.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

// Table of a lens model with its three even terms alone, from `firstGiven` on replaced by the given table.
void caliModelDistTable(int32_t width, int32_t height, const RectifyCamera& camera, const float given[11],
                        int32_t firstGiven, float table[11]) {
    // Only the first three radial terms enter the table; extraRadialMain and extraRadialAux of the
    // calibration stay out of it.
    const LensModel lens = {camera.k1, camera.k2, camera.k3, 0, 0, 0, 0, 0};
    const DistortionTable model = distortionTable(lens, width, height, camera.fx);
    // With firstGiven = 9, entries 0 to 8 come from the model and 9 and 10 from the measurement. 0
    // takes the whole given table, 11 none of it.
    for (int i = 0; i <= 10; ++i) table[i] = i >= firstGiven ? given[i] : static_cast<float>(model[i]);
}

using MapBuilder = void (*)(const RectifyMapsArgs&, RectifyResult*);

// Makes the planes and fills them. args comes with pool, sizes and calibration.
RectifyResult fillMaps(RectificationMaps* out, RectifyMapsArgs args, const LensDistortion* distortion,
                       cv::Size mainSize, cv::Size auxSize, bool masks, MapBuilder plain, MapBuilder fromTables) {
    using M = RectificationMaps;
    // The planes belong to out->rectMaps, and args only borrows pointers into them. The builders
    // step from row to row by the width alone, so each plane has to have exactly the size that its
    // builder assumes.
    cv::Mat* maps = out->rectMaps;
    auto plane = [&](int index, cv::Size size) {
        maps[index] = newImage(size, CV_32F);
        return maps[index].ptr<float>();
    };
    args.mainMapX = plane(M::MainMapX, mainSize);
    args.mainMapY = plane(M::MainMapY, mainSize);
    args.auxMapX = plane(M::AuxMapX, auxSize);
    args.auxMapY = plane(M::AuxMapY, auxSize);
    float* backX = plane(M::BackMapX, mainSize);
    float* backY = plane(M::BackMapY, mainSize);
    // Masks of an earlier set-up B must not outlive a set-up that makes none, because they would
    // describe other maps.
    maps[M::MainValidMask].release();
    maps[M::AuxValidMask].release();
    if (masks) {
        maps[M::MainValidMask].create(mainSize, CV_8U);
        maps[M::AuxValidMask].create(auxSize, CV_8U);
        args.mainMask = maps[M::MainValidMask].ptr();
        args.auxMask = maps[M::AuxValidMask].ptr();
    }

    // The forward builder has to run first: it puts the rotation, the focal lengths and both
    // principal points into result, and the back maps are computed from these. They give each
    // pixel of the rectified main view its position in the working picture. With pictures 4000
    // wide and a working width of 1000, a focal length of 3000 counts as 750 there.
    RectifyResult result;
    if (!distortion || !distortion->enabled) {
        plain(args, &result);
        caliBackMapsPlain(args.pool, mainSize, backX, backY, result);
    } else {
        float main[11], aux[11];
        // With modelTables the builders get the model's own table as if it had been given, and take it whole.
        args.useGivenTables = distortion->modelTables;
        // When tables are taken whole, the builders replace entries 1 to 10, so model and
        // measurement must be joined beforehand. Otherwise they join them themselves: entry 9 of
        // the main camera (8 of the second) becomes the mean of both, and the entries behind it
        // are the measured ones.
        if (args.useGivenTables) {
            caliModelDistTable(args.mainW, args.mainH, args.calib->mainCamera, distortion->main, distortion->firstMain,
                               main);
            caliModelDistTable(args.auxW, args.auxH, args.calib->auxCamera, distortion->aux, distortion->firstAux, aux);
        }
        args.givenMain = args.useGivenTables ? main : distortion->main;
        args.givenAux = args.useGivenTables ? aux : distortion->aux;
        fromTables(args, &result);
        caliBackMapsDist(args.pool, mainSize, backX, backY, result, distortion->main, args.useGivenTables);
    }
    return result;
}

// Sets what both set-ups share. The size of the second view's maps or of the rectified view is
// added by the caller, the planes by fillMaps.
RectifyMapsArgs mapsArgs(ParallelEngine* pool, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                         int32_t auxHeight, int32_t workWidth, int32_t workHeight, const RectifyCalib* calib) {
    RectifyMapsArgs args;
    args.pool = pool;
    args.mainW = mainWidth, args.mainH = mainHeight;
    args.auxW = auxWidth, args.auxH = auxHeight;
    args.workW = workWidth, args.workH = workHeight;
    args.calib = calib;
    return args;
}

}  // namespace

// The main view keeps its orientation and has the working size; the second view is turned to match
// it. A larger second map gets half of its surplus on each side: 704 against a working width of
// 640 puts the main view 32 pixels in. The scale comes from the widths alone, so the working size
// must keep the picture's proportions.
uint32_t caliSetupRectifyA(RectificationMaps* maps, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t workWidth, int32_t workHeight, const uint32_t auxMapSize[2],
                           const RectifyCalib* calib, const LensDistortion* distortion, ParallelEngine* pool) {
    return guarded([&]() -> uint32_t {
        RectifyMapsArgs args = mapsArgs(pool, mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, calib);
        args.auxMapW = static_cast<int32_t>(auxMapSize[0]);
        args.auxMapH = static_cast<int32_t>(auxMapSize[1]);
        fillMaps(maps, args, distortion, {workWidth, workHeight}, {args.auxMapW, args.auxMapH}, false,
                 caliRectifyMapsPlain, caliRectifyMapsDist);
        return QVX_OK;
    });
}

// Turns both views until they are stereo-rectified, with one size and the principal point in the
// middle. The angle is judged only after the maps are filled, so QVX_NOT_READY leaves new maps
// behind, and snappedAngle changes only if a right angle was near enough.
uint32_t caliSetupRectifyB(RectificationMaps* maps, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t rectWidth, int32_t rectHeight, int32_t workWidth,
                           int32_t workHeight, const RectifyCalib* calib, int32_t orientation,
                           const LensDistortion* distortion, ParallelEngine* pool) {
    return guarded([&]() -> uint32_t {
        RectifyMapsArgs args = mapsArgs(pool, mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, calib);
        args.rectW = rectWidth;
        args.rectH = rectHeight;
        const cv::Size rectified(rectWidth, rectHeight);
        const RectifyResult result =
            fillMaps(maps, args, distortion, rectified, rectified, true, caliRectifyMapsPlainB, caliRectifyMapsDistB);

        // The rectifying rotation has already turned the view by rectAngle, so only the rest
        // counts. Orientation 270 with rectAngle -170 gives 440, then 80, which snaps to 90.
        float turn = static_cast<float>(orientation) - result.rectAngle;
        if (turn > 360) turn -= 360;
        // 360 stands beside 0 so that 350 snaps to 0 as 10 does. The candidates' ranges do not
        // overlap, so their order is free.
        for (const int32_t right : {0, 360, 90, 180, 270}) {
            // Written as a negation so that an angle that is not a number matches nothing and ends
            // in QVX_NOT_READY.
            if (!(std::abs(turn - static_cast<float>(right)) < 22.5f)) continue;
            maps->snappedAngle = right % 360;
            // Matching searches along rows: the cameras must lie side by side in the turned view.
            const bool upright = maps->snappedAngle % 180 == 0;
            // A vertical baseline needs a quarter turn (90 or 270), a horizontal one 0 or 180.
            return upright == (result.baselineVertical == 0) ? QVX_OK : QVX_NOT_READY;
        }
        return QVX_NOT_READY;
    });
}
