// What a job takes along of faces and focus, and what the network makes of it.
#include "kestrix/depth_map_estimator/network_depth.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "kestrix/depth_context.h"
#include "nets/net_runner.h"
#include "platform/area_mean.h"
#include "platform/flood_fill.h"
#include "platform/numeric.h"
#include "platform/status.h"
#include "platform/yuv_pixel.h"

namespace {

constexpr int kSide = kKxNetworkSide;
constexpr int64_t kLargestSmallFace = 14399;  // main-frame pixels
constexpr uint8_t kNearValue = 100, kFarValue = 200;
// Of the network's scores. In doubt it is the person: a blurred foot shows more than some sharp ground. And no answer
// is so certain that a second look couldn't change it.
constexpr float kFavour = 1, kCertain = 6;

// Face values: how the head is turned.
enum Face { BodyBelow = 1, BodyRight = 2, BodyLeft = 3, BodyAbove = 4 };

bool areAllSmall(const FaceRect* faces, int count) {
    return std::all_of(faces, faces + count, [](const FaceRect& f) {
        const int64_t width = int64_t(f.right) - f.left, height = int64_t(f.bottom) - f.top;
        return std::abs(double(width) * double(height)) <= kLargestSmallFace;
    });
}

// The work pixel that shows a position of the main frame; for one outside the nearest.
cv::Point inWork(const KxDepthContext& ctx, int64_t x, int64_t y) {
    return {int(std::clamp<int64_t>(x * ctx.workWidth / ctx.mainWidth, 0, ctx.workWidth - 1)),
            int(std::clamp<int64_t>(y * ctx.workHeight / ctx.mainHeight, 0, ctx.workHeight - 1))};
}

// Where a work pixel lies in the job's view.
cv::Point inJob(const KxDepthContext& ctx, cv::Point work) {
    const size_t at = size_t(work.y) * ctx.workWidth + work.x;
    double x = ctx.hasOwnShape ? ctx.warpX[at] : work.x, y = ctx.hasOwnShape ? ctx.warpY[at] : work.y;
    caliMapPointH(ctx.mainHomography, x, y);
    return {std::clamp(saturateToInt<int>(x), 0, ctx.jobWidth - 1),
            std::clamp(saturateToInt<int>(y), 0, ctx.jobHeight - 1)};
}

// Where a face lies there. Empty when it is outside the frame.
cv::Rect inJob(const KxDepthContext& ctx, const FaceRect& face) {
    const cv::Point from = inWork(ctx, face.left, face.top), to = inWork(ctx, face.right, face.bottom);
    if (from.x == to.x || from.y == to.y) return {};
    return {inJob(ctx, from), inJob(ctx, to)};
}

// The main view of the job in R, G, B.
cv::Mat colourView(const KxDepthContext& ctx) {
    cv::Mat view(ctx.jobHeight, ctx.jobWidth, CV_8UC3);
    const uint8_t* from = ctx.mainWorkColour.plane[0];
    const bool isYuv = ctx.mainWorkColour.format == PIXFMT_YUV24;
    for (size_t i = 0; i < view.total(); ++i, from += 3) {
        uint8_t* to = view.data + 3 * i;
        const bool isOutside = isYuv && from[1] == 0 && from[2] == 0;  // of the frame: without colour
        if (isOutside)
            std::fill_n(to, 3, ctx.mainJobPlane[i]);
        else if (isYuv)  // the plane has the mean of more samples
            yuvToBgr(ctx.mainJobPlane[i], from[1], from[2], to[2], to[1], to[0]);
        else
            std::reverse_copy(from, from + 3, to);
    }
    return view;
}

// Stands the person upright for the network, or turns the answer back.
void turn(const cv::Mat& from, int face, bool back, cv::Mat* to) {
    switch (face) {
        case BodyRight: return cv::rotate(from, *to, back ? cv::ROTATE_90_COUNTERCLOCKWISE : cv::ROTATE_90_CLOCKWISE);
        case BodyLeft: return cv::rotate(from, *to, back ? cv::ROTATE_90_CLOCKWISE : cv::ROTATE_90_COUNTERCLOCKWISE);
        case BodyAbove: return cv::flip(from, *to, 0);
        default: from.copyTo(*to);
    }
}

// How much more each pixel of a part of the view looks like a person than like the background. Empty when the network
// fails.
cv::Mat look(const KxDepthContext& ctx, const cv::Mat& part) {
    cv::Mat square(kSide, kSide, CV_8UC3), upright, sure(kSide, kSide, CV_32F), turnedBack;
    areaMean(nullptr, part, square);
    turn(square, ctx.job.faceValues[0], false, &upright);
    std::vector<float> scores(2 * sure.total());
    if (netRunnerRunForScores(ctx.personNet, upright.data, scores.data()) != QVX_OK) return {};
    const float *background = scores.data(), *person = background + sure.total();
    std::transform(person, person + sure.total(), background, sure.ptr<float>(),
                   [](float yes, float no) { return std::clamp(yes - no + kFavour, -kCertain, kCertain); });
    turn(sure, ctx.job.faceValues[0], true, &turnedBack);
    return turnedBack;
}

// Near where the network sees a person, and in all faces: films are focused on faces, and where a part of one were
// missing, the focus would lie on the ground. people becomes the box around those whose faces these are. False when the
// network overlooks one of them: the subject would be blurred.
bool markPeople(const cv::Mat& sure, const std::vector<cv::Rect>& faces, cv::Mat* blocks, cv::Rect* people) {
    const cv::Mat seen = sure >= 0;
    for (size_t i = 0; i < seen.total(); ++i) blocks->data[i] = seen.data[i] ? kNearValue : kFarValue;
    const cv::Mat found = blocks->clone();
    bool all = true;
    *people = {};
    for (const cv::Rect& face : faces) {
        (*blocks)(face) = kNearValue;
        cv::Mat own = found.clone();
        own(face) = kNearValue;
        FloodFillRegion body = {};
        const cv::Point middle = (face.tl() + face.br()) / 2;
        imgFloodFill(own.data, own.cols, own.rows, own.cols, middle.x, middle.y, kFarValue, &body, 8);
        *people |= cv::Rect({body.minX, body.minY}, cv::Point(body.maxX + 1, body.maxY + 1));
        const int missed = face.area() - cv::countNonZero(seen(face));
        all = all && 2 * (int(body.area) - missed) >= face.area();
    }
    return all;
}

// Whether a block lies on one of those whose faces these are.
bool isOnPeople(const cv::Mat& blocks, const std::vector<cv::Rect>& faces, cv::Point block) {
    constexpr uint8_t kInFocus = 1;
    cv::Mat body = blocks.clone();
    imgFloodFill(body.data, body.cols, body.rows, body.cols, block.x, block.y, kInFocus, nullptr, 8);
    return std::any_of(faces.begin(), faces.end(),
                       [&](const cv::Rect& face) { return body.at<uint8_t>((face.tl() + face.br()) / 2) == kInFocus; });
}

}  // namespace

void kxPrepareJobFaces(KxDepthContext* ctx) {
    KxJobInput& job = ctx->job;
    const int count = ctx->faceCount;
    const uint32_t format = ctx->mainWorkColour.format;
    const bool asks = ctx->personNet && !ctx->hasOwnSize() && count > 0 && areAllSmall(ctx->faces, count) &&
                      (format == PIXFMT_YUV24 || format == PIXFMT_BGR24);
    job.faceCount = 0;
    for (int i = 0; asks && i < count; ++i) {
        const cv::Rect face = inJob(*ctx, ctx->faces[i]);
        if (face.empty()) continue;
        job.faceValues[job.faceCount] = ctx->faceValues[i];
        job.faces[job.faceCount++] = {face.x, face.y, face.br().x, face.br().y};
    }
    // Without a focus nothing is blurred: the last one will come back, or another.
    if (!cv::Rect(0, 0, ctx->mainWidth, ctx->mainHeight).contains({ctx->focusX, ctx->focusY})) return;
    const cv::Point focus = inJob(*ctx, inWork(*ctx, ctx->focusX, ctx->focusY));
    job.focusX = focus.x, job.focusY = focus.y;
    int first = 0;
    auto away = [&](const FaceRect& f) { return cv::norm(cv::Point(f.left + f.right, f.top + f.bottom) / 2 - focus); };
    for (int i = 1; i < job.faceCount; ++i)
        if (away(job.faces[i]) < away(job.faces[first])) first = i;
    std::swap(job.faces[0], job.faces[first]);
    std::swap(job.faceValues[0], job.faceValues[first]);
}

bool kxFindPerson(const KxDepthContext& ctx, uint8_t* blocks, int32_t gridWidth, int32_t gridHeight) {
    const KxJobInput& job = ctx.job;
    if (job.faceCount < 1 || !ctx.personNet) return false;
    const cv::Rect grid(0, 0, gridWidth, gridHeight);
    const int width = ctx.blockWidth, height = ctx.blockHeight;
    std::vector<cv::Rect> faces;
    for (int i = 0; i < job.faceCount; ++i) {
        const FaceRect& f = job.faces[i];
        const cv::Point from(f.left / width, f.top / height);
        const cv::Point to((f.right + width - 1) / width, (f.bottom + height - 1) / height);
        const cv::Rect face = grid & cv::Rect(from, to);
        if (!face.empty()) faces.push_back(face);
    }
    if (faces.empty()) return false;

    const cv::Mat view = colourView(ctx);
    cv::Mat answer(grid.size(), CV_8U, blocks), sure;
    cv::Rect people;
    const cv::Mat whole = look(ctx, view);
    if (whole.empty()) return false;
    cv::resize(whole, sure, grid.size());
    markPeople(sure, faces, &answer, &people);

    // Who is small in the frame is smaller still in the network's view of it: it sees the part around them once more.
    const int room = std::max(people.width, people.height) / 7;
    people = grid & cv::Rect(people.x - room, people.y - room, people.width + 2 * room, people.height + 2 * room);
    if (!people.empty() && people.area() < 0.8 * grid.area()) {
        const cv::Mat part = look(
            ctx, view(cv::Rect(people.x * width, people.y * height, people.width * width, people.height * height)));
        if (part.empty()) return false;
        cv::Mat closer;
        cv::resize(part, closer, people.size());
        sure(people) = 0.5 * sure(people) + closer;
    }
    if (!markPeople(sure, faces, &answer, &people)) return false;
    if (job.focusX < 0) return true;
    // A rim that is no whole block belongs to the last one.
    const cv::Point focus(std::min(job.focusX / width, gridWidth - 1), std::min(job.focusY / height, gridHeight - 1));
    // How far away something else is that is in focus, only the views tell.
    return isOnPeople(answer, faces, focus);
}

bool kxFaceHasGone(const KxDepthContext& ctx, float* dx, float* dy) {
    const FaceRect& then = ctx.mapFrameFace;
    const cv::Rect before(cv::Point(then.left, then.top), cv::Point(then.right, then.bottom));
    if (before.empty()) return false;
    auto far = [](cv::Point way) { return std::max(std::abs(way.x), std::abs(way.y)); };
    cv::Point way(ctx.jobWidth + ctx.jobHeight, 0);
    for (int i = 0; i < ctx.faceCount; ++i) {  // their order may change
        const cv::Rect now = inJob(ctx, ctx.faces[i]);
        if (now.empty()) continue;
        const cv::Point gone = (now.tl() + now.br() - before.tl() - before.br()) / 2;
        if (far(gone) < far(way)) way = gone;
    }
    if (far(way) > 2 * std::max(before.width, before.height)) return false;
    *dx = float(way.x);
    *dy = float(way.y);
    return true;
}

void kxSlopeGround(const KxDepthContext& ctx, uint8_t* map) {
    const int width = ctx.jobWidth, height = ctx.jobHeight;
    const FaceRect& face = ctx.job.faces[0];
    // From nearly 200 at the face to 150 at the border of the map.
    auto slope = [](int distance, int length) { return uint8_t(150 + distance * 50 / length); };
    auto lower = [&](int firstRow, int endRow, int firstColumn, int endColumn, auto value) {
        for (int y = firstRow; y < endRow; ++y)
            for (int x = firstColumn; x < endColumn; ++x) {
                uint8_t& depth = map[size_t(y) * width + x];
                if (depth > kNearValue) depth = value(y, x);
            }
    };
    switch (ctx.job.faceValues[0]) {
        case BodyBelow:
            return lower(face.top, height, 0, width, [&](int y, int) { return slope(height - y, height - face.top); });
        case BodyRight:
            return lower(0, height, face.left, width, [&](int, int x) { return slope(width - x, width - face.left); });
        case BodyAbove: return lower(0, face.bottom, 0, width, [&](int y, int) { return slope(y, face.bottom); });
        case BodyLeft: return lower(0, height, 0, face.right, [&](int, int x) { return slope(x, face.right); });
    }
}
