// Fills an engine's rectification maps for the two depth pipelines.
#include <cmath>

#include "calib/camera_geometry.h"
#include "platform/status.h"

namespace {

// Table of a lens model with its three even terms alone, from `firstGiven` on replaced by the given table.
void caliModelDistTable(int32_t width, int32_t height, const RectifyCamera& camera, const float given[11],
                        int32_t firstGiven, float table[11]) {
    const LensModel lens = {camera.k1, camera.k2, camera.k3, 0, 0, 0, 0, 0};
    const DistortionTable model = distortionTable(lens, width, height, camera.fx);
    // With firstGiven 8, entries 0 to 7 come from the model and 8 to 10 from the given table; 0
    // takes the given table whole, 11 the model alone.
    for (int i = 0; i <= 10; ++i) table[i] = i >= firstGiven ? given[i] : static_cast<float>(model[i]);
}

using MapBuilder = void (*)(const RectifyMapsArgs&, RectifyResult*);

// Makes the engine's planes and fills them. args comes with sizes and calibration.
RectifyResult fillEngineMaps(RefocusEngine& engine, RectifyMapsArgs args, cv::Size mainSize, cv::Size auxSize,
                             bool masks, MapBuilder plain, MapBuilder fromTables) {
    using E = RefocusEngine;
    cv::Mat* maps = engine.rectMaps;
    auto plane = [&](int index, cv::Size size) {
        // create keeps a buffer whose size and type already fit and allocates a new one otherwise,
        // so pointers from an earlier setup may no longer hold.
        maps[index].create(size, CV_32F);
        return maps[index].ptr<float>();
    };
    args.pool = engine.poolWide.get();
    args.mainMapX = plane(E::MainMapX, mainSize);
    args.mainMapY = plane(E::MainMapY, mainSize);
    args.auxMapX = plane(E::AuxMapX, auxSize);
    args.auxMapY = plane(E::AuxMapY, auxSize);
    float* backX = plane(E::BackMapX, mainSize);
    float* backY = plane(E::BackMapY, mainSize);
    // Masks of an earlier setup must go, or a setup that makes none would leave them beside maps
    // they do not belong to.
    maps[E::MainValidMask].release();
    maps[E::AuxValidMask].release();
    if (masks) {
        maps[E::MainValidMask].create(mainSize, CV_8U);
        maps[E::AuxValidMask].create(auxSize, CV_8U);
        args.mainMask = maps[E::MainValidMask].ptr();
        args.auxMask = maps[E::AuxValidMask].ptr();
    }

    RectifyResult result;
    if (!engine.distortionEnabled) {
        // The builder fills result as well as the maps. The back maps are computed from result, so
        // they have to come second.
        plain(args, &result);
        caliWarpByMatrix(mainSize.width, mainSize.height, backX, backY, &result, args.pool);
    } else {
        // args will point into these two arrays, which end with this block; the pointers serve the
        // call of fromTables and nothing after it.
        float main[11], aux[11];
        args.useGivenTables = engine.distModelTables;
        if (args.useGivenTables) {
            caliModelDistTable(args.mainW, args.mainH, args.calib->cameraA, engine.mainDistortion,
                               engine.distTableFirstMain, main);
            caliModelDistTable(args.auxW, args.auxH, args.calib->cameraB, engine.auxDistortion,
                               engine.distTableFirstAux, aux);
        }
        args.givenMain = args.useGivenTables ? main : engine.mainDistortion;
        args.givenAux = args.useGivenTables ? aux : engine.auxDistortion;
        fromTables(args, &result);
        caliDistortionScale(mainSize.width, mainSize.height, backX, backY, &result, engine.mainDistortion,
                            args.useGivenTables, args.pool);
    }
    return result;
}

// Gathers what the three setups have in common. Pool, planes and masks stay null until
// fillEngineMaps sets them, and sizes that only some setups use stay 0.
RectifyMapsArgs mapsArgs(int32_t mainWidth, int32_t mainHeight, int32_t auxWidth, int32_t auxHeight,
                         int32_t workWidth, int32_t workHeight, const RectifyCalib* calib) {
    RectifyMapsArgs args;
    args.mainW = mainWidth, args.mainH = mainHeight;
    args.auxW = auxWidth, args.auxH = auxHeight;
    args.workW = workWidth, args.workH = workHeight;
    args.calib = calib;
    return args;
}

}  // namespace

// Main, second and back maps all get the working size. The returned result is dropped, since the
// back maps were its last use here.
uint32_t caliSetupRectifyA2(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                            int32_t auxHeight, int32_t workWidth, int32_t workHeight, const RectifyCalib* calib) {
    return guarded([&]() -> uint32_t {
        const cv::Size work(workWidth, workHeight);
        fillEngineMaps(*engine, mapsArgs(mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, calib),
                       work, work, false, caliRectifyMapsPlain, caliRectifyMapsDist);
        return QVX_OK;
    });
}

// The second view's maps have a size of their own, while the main and back maps keep the working
// size. The builder learns that size from args and the planes get it from the same two fields, so
// the two cannot disagree.
uint32_t caliSetupRectifyA1(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                            int32_t auxHeight, int32_t workWidth, int32_t workHeight, const uint32_t auxMapSize[2],
                            const RectifyCalib* calib) {
    return guarded([&]() -> uint32_t {
        RectifyMapsArgs args = mapsArgs(mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, calib);
        args.auxMapW = static_cast<int32_t>(auxMapSize[0]);
        args.auxMapH = static_cast<int32_t>(auxMapSize[1]);
        fillEngineMaps(*engine, args, {workWidth, workHeight}, {args.auxMapW, args.auxMapH}, false,
                       caliRectifyMapsPlain2, caliRectifyMapsDist2);
        return QVX_OK;
    });
}

// Both map pairs, the masks and the back maps get the rectified size. The maps are complete before
// the angle is judged, so a QVX_NOT_READY from the angle test still leaves them filled.
uint32_t caliSetupRectifyB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t rectWidth, int32_t rectHeight, int32_t workWidth,
                           int32_t workHeight, const RectifyCalib* calib, int32_t orientation) {
    return guarded([&]() -> uint32_t {
        RectifyMapsArgs args = mapsArgs(mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, calib);
        args.rectW = rectWidth;
        args.rectH = rectHeight;
        const cv::Size rectified(rectWidth, rectHeight);
        const RectifyResult result = fillEngineMaps(*engine, args, rectified, rectified, true, caliRectifyMapsPlainB,
                                                    caliRectifyMapsDistB);

        // Orientation 90 with a rectAngle of 3 gives 87, which snaps to 90. Orientation 350 with
        // -5 gives 355, which snaps to 360 and is stored as 0.
        float turn = static_cast<float>(orientation) - result.rectAngle;
        if (turn > 360) turn -= 360;
        for (const int32_t right : {0, 360, 90, 180, 270}) {
            // Written as a negation so that a NaN angle matches no right angle and ends in
            // QVX_NOT_READY. Exactly 22.5 is too far as well.
            if (!(std::abs(turn - static_cast<float>(right)) < 22.5f)) continue;
            // Stored before the baseline is checked, so it changes even when the next test fails;
            // if nothing snaps, the old value stays.
            engine->snappedAngle = right % 360;
            // Matching searches along rows: the cameras must lie side by side in the turned view.
            const bool upright = engine->snappedAngle % 180 == 0;
            return upright == (result.baselineVertical == 0) ? QVX_OK : QVX_NOT_READY;
        }
        return QVX_NOT_READY;
    });
}
