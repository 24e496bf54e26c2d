// The frame call: drives the engine and tells the app what would make the picture better.
#include <cstring>

#include "calib/camera_geometry.h"
#include "calib/rectify_calib.h"
#include "interface/video_context.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr int kRestartPeriod = 30;  // frames
constexpr int kSteadyFrames = 12;   // in a row, before a report changes

// Distances of the focus point, in the estimate's unit, from which on the person should come closer.
constexpr int kFar = 220, kFarWithFace = 201, kFarForPeople = 91;
constexpr int kLargeFace = 6300;  // square pixels; such a one is near enough
constexpr int kSmallestDistanceParam = 30;

bool isDepthWarning(uint32_t status) { return status == QVX_VIDEO_NO_MATCH || status == QVX_VIDEO_NO_DEPTH; }

// An app that doesn't tell the cameras' sizes gets those that the calibration was made for.
CameraImageInfo cameraSizes(const VideoContext& context) {
    CameraImageInfo camera = context.cameraInfo;
    auto fill = [](int32_t& width, int32_t& height, float packedWidth, float packedHeight) {
        if (width > 0 && height > 0) return;
        width = packedSize(packedWidth);
        height = packedSize(packedHeight);
    };
    const CaliRecord& record = context.caliRecord;
    fill(camera.mainWidth, camera.mainHeight, record.packedWidthMain, record.packedHeightMain);
    fill(camera.auxWidth, camera.auxHeight, record.packedWidthAux, record.packedHeightAux);
    return camera;
}

bool hasFaces(const VideoParam& param) { return param.faceCount >= 1 && param.faces && param.faceValues; }

// Depth starts afresh when the app begins to ask for it, after a second, and every two seconds: only then does it look
// for what has come nearer than all before. While it's frozen, also now and then.
void restartWhenDue(VideoContext& context, bool refresh) {
    const uint32_t frame = context.frameCount + 1;
    bool due = frame == kRestartPeriod || frame % (2 * kRestartPeriod) == 0;
    due |= refresh ? !context.refreshing : context.frozenFrames >= kRestartPeriod;
    context.refreshing = refresh;
    if (!refresh) ++context.frozenFrames;
    if (due) {
        bkvdRequestRestart(context.engine.get());
        context.frozenFrames = 0;
    }
}

// The distance is measured with the calibration that depth gets, since frames may be turned, or cut out of the cameras'
// images. Without memory for it, frames are refocused all the same.
void fitFocusDistance(VideoContext& context, const ImageDesc& main) {
    const CameraSetup& camera = context.engine->camera;
    if (context.focusDist && context.focusDistStamp == camera.calibrationStamp) return;
    const RectifyCalib calib = caliRectifyFromRecord(
        caliTurnedRecord(camera.caliRecord, {main.width, main.height}, context.engine->imageDegree));
    float values[32];
    static_assert(sizeof calib >= sizeof values, "the values stand in their order");
    std::memcpy(values, &calib, sizeof values);
    context.focusDist.reset();
    if (bkvdDistCreate(&context.focusDist, values) != QVX_OK) return;
    const RectifyParams& shown = camera.rectifyParams;
    const CameraImageInfo sizes = {shown.mainCamWidth, shown.mainCamHeight, shown.auxCamWidth, shown.auxCamHeight};
    bkvdDistSetCameraInfo(context.focusDist.get(), sizes);
    context.focusDistStamp = camera.calibrationStamp;
}

// Of the focus point, see bkvdDistMean.
int focusDistance(const VideoContext& context, const ImageDesc* main, const ImageDesc* aux, const VideoParam& param) {
    bkvdDistPrepareFrame(context.focusDist.get(), main, aux);
    DistPoint focus = {main->width / 2, main->height / 2};
    if (param.focusX >= 1 && param.focusY >= 1) focus = {param.focusX, param.focusY};
    return saturateToInt<int>(bkvdDistMean(context.focusDist.get(), focus));
}

// What this frame alone would report.
uint32_t classify(const VideoContext& context, uint32_t status, int distance, const VideoParam& param) {
    if (context.initMode == 0) {
        double area = 0;  // of absurd rectangles it would overflow an integer
        if (hasFaces(param)) {
            const FaceRect& f = param.faces[0];
            area = (double(f.bottom) - f.top) * (double(f.right) - f.left);
        }
        const bool tooFar = area == 0 ? distance >= kFar : distance >= kFarWithFace && area < kLargeFace;
        return tooFar ? uint32_t(QVX_VIDEO_TOO_FAR) : status;
    }
    if (context.distanceParam < kSmallestDistanceParam) return QVX_VIDEO_NO_DISTANCE;
    if (isDepthWarning(status)) return hasFaces(param) ? uint32_t(QVX_OK) : uint32_t(QVX_VIDEO_NO_FACE);
    return distance >= kFarForPeople ? uint32_t(QVX_VIDEO_TOO_FAR) : status;
}

// Reports change only after some frames in a row, so that hints on a screen don't flicker.
uint32_t report(VideoContext& context, uint32_t status) {
    int32_t& run = status == QVX_OK ? context.okRun : context.warnRun;
    (status == QVX_OK ? context.warnRun : context.okRun) = 0;
    if (run >= kSteadyFrames)
        context.reportedStatus = status;
    else
        ++run;
    return context.reportedStatus;
}

}  // namespace

uint32_t QVX_BKVD_Process(VideoContext* handle, const ImageDesc* main, const ImageDesc* aux, ImageDesc* result,
                          const VideoParam* param) {
    if (!handle || !main || !result || !param) return QVX_BAD_ARGUMENT;
    if (!handle->calibValid) return QVX_NOT_READY;
    if (!bkvdCanCopy(*result, *main)) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        if (!aux && !handle->engine->estimator) return QVX_FAILED;
        if (aux) {
            caliFitToPictures(&handle->engine->camera, cameraSizes(*handle), {main->width, main->height},
                              {aux->width, aux->height});
            fitFocusDistance(*handle, *main);
        }
        const KxFaceList faces = {param->faces, param->faceValues, hasFaces(*param) ? param->faceCount : 0};
        bkvdSetFaces(handle->engine.get(), &faces);
        restartWhenDue(*handle, param->refresh != 0);
        ++handle->frameCount;
        VideoFrameParams frame = {param->focusX, param->focusY, param->blurLevel, 0, param->refresh};
        // Measured first: result may be main.
        const int distance = focusDistance(*handle, main, aux, *param);
        const uint32_t status = bkvdProcessFrame(handle->engine.get(), main, aux, result, &frame);
        return report(*handle, classify(*handle, status, distance, *param));
    });
}
