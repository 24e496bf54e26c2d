// What a job takes along of faces and frame, and what the network makes of it.
#include "kestrix/depth_map_estimator/network_depth.h"

#include <algorithm>
#include <cstdlib>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/depth_worker.h"
#include "kestrix/depth_map_estimator/resample.h"
#include "nets/net_runner.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr int kSide = kKxNetworkSide;
constexpr int64_t kLargestSmallFace = 14399;  // main-frame pixels
constexpr uint8_t kNearValue = 100, kFarValue = 200;

// Face values: how the head is turned.
enum Face { BodyBelow = 1, BodyRight = 2, BodyLeft = 3, BodyAbove = 4 };

bool areAllSmall(const FaceRect* faces, int count) {
    return std::all_of(faces, faces + count, [](const FaceRect& f) {
        const int64_t width = int64_t(f.right) - f.left, height = int64_t(f.bottom) - f.top;
        return std::abs(double(width) * double(height)) <= kLargestSmallFace;
    });
}

// Where the faces are in the network's view of the frame.
std::vector<uint8_t> drawFaces(const KxDepthContext& ctx, int count) {
    std::vector<uint8_t> pixels(size_t(kSide) * kSide);
    cv::Mat view(kSide, kSide, CV_8U, pixels.data());
    auto scaled = [](int32_t edge, int size) {
        return int(std::clamp(double(edge) * kSide / size, -1.0, kSide + 1.0));
    };
    for (int i = 0; i < count; ++i) {
        const FaceRect& f = ctx.faces[i];
        cv::rectangle(view, cv::Point(scaled(f.left, ctx.mainWidth), scaled(f.top, ctx.mainHeight)),
                      cv::Point(scaled(f.right, ctx.mainWidth), scaled(f.bottom, ctx.mainHeight)), i + 1, cv::FILLED);
    }
    return pixels;
}

// Bends the network's view of the frame into the shape of the job planes, where its answer goes.
void rectify(KxDepthContext& ctx, std::vector<uint8_t>& pixels, std::vector<uint8_t>& faces) {
    cv::Mat x, y, out;
    const cv::Size job(ctx.jobWidth, ctx.jobHeight), side(kSide, kSide);
    cv::resize(cv::Mat(job, CV_32F, ctx.mainJobX.data()), x, side);
    cv::resize(cv::Mat(job, CV_32F, ctx.mainJobY.data()), y, side);
    x *= double(kSide) / ctx.mainWidth;
    y *= double(kSide) / ctx.mainHeight;
    cv::remap(cv::Mat(side, CV_8UC3, pixels.data()), out, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    pixels.assign(out.datastart, out.dataend);
    cv::remap(cv::Mat(side, CV_8U, faces.data()), out, x, y, cv::INTER_NEAREST);
    faces.assign(out.datastart, out.dataend);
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

// Whether the person covers at least half of every face that is in view. A network that overlooks somebody would have
// the subject blurred.
bool hasAllFaces(const cv::Mat_<uint8_t>& mask, const KxJobInput& job) {
    int seen[kKxMaxFaces + 1] = {}, found[kKxMaxFaces + 1] = {};
    for (int i = 0; i < kSide * kSide; ++i) {
        ++seen[job.networkFaces[i]];
        found[job.networkFaces[i]] += mask.data[i] == kNearValue;
    }
    return std::equal(seen + 1, std::end(seen), found + 1, [](int all, int part) { return 2 * part >= all; });
}

}  // namespace

void kxPrepareJobFaces(KxDepthContext* ctx, const ImageDesc* main) {
    KxJobInput& job = ctx->job;
    job.faceCount = 0;
    job.networkImage.clear();
    const int count = std::min(ctx->faceCount, kKxMaxFaces);
    if (!ctx->personNet || ctx->hasOwnSize() || count < 1 || !areAllSmall(ctx->faces, count)) return;
    guarded([&]() -> uint32_t {
        std::vector<uint8_t> pixels(size_t(kSide) * kSide * 3);
        const ImageDesc image = {PIXFMT_RGB24, kSide, kSide, {pixels.data()}, {kSide * 3}};
        if (!kxResizeToRgb(main, &image, float(ctx->mainWidth) / kSide, float(ctx->mainHeight) / kSide))
            return QVX_UNSUPPORTED;
        std::vector<uint8_t> faces = drawFaces(*ctx, count);
        if (ctx->hasOwnShape) rectify(*ctx, pixels, faces);
        std::copy_n(ctx->faces, count, job.faces);
        std::copy_n(ctx->faceValues, count, job.faceValues);
        job.faceCount = count;
        job.networkFaces.swap(faces);
        job.networkImage.swap(pixels);
        return QVX_OK;
    });
}

bool kxFindPerson(const KxDepthContext& ctx, uint8_t* blocks, int32_t gridWidth, int32_t gridHeight) {
    const KxJobInput& job = ctx.job;
    if (job.networkImage.size() != size_t(kSide) * kSide * 3 || job.faceCount < 1 || !ctx.personNet) return false;
    const int face = job.faceValues[0];
    cv::Mat input;
    cv::Mat_<uint8_t> mask;
    turn(cv::Mat(kSide, kSide, CV_8UC3, const_cast<uint8_t*>(job.networkImage.data())), face, false, &input);
    std::vector<float> scores(size_t(kSide) * kSide * 2);
    if (netRunnerRunForScores(ctx.personNet, input.data, scores.data()) != QVX_OK) return false;
    cv::Mat_<uint8_t> answer(kSide, kSide);
    const float *background = scores.data(), *person = background + size_t(kSide) * kSide;
    for (int i = 0; i < kSide * kSide; ++i) answer.data[i] = background[i] <= person[i] ? kNearValue : kFarValue;
    turn(answer, face, true, &mask);
    if (!hasAllFaces(mask, job)) return false;
    // Films are focused on faces. Where the network misses a part of one, the focus would lie on the ground.
    for (int i = 0; i < kSide * kSide; ++i)
        if (job.networkFaces[i] > 0) mask.data[i] = kNearValue;

    auto nearest = [](int i, int size) {
        return std::min(int(double(float(i) / (float(size) / kSide)) + 0.5), kSide - 1);
    };
    for (int y = 0; y < gridHeight; ++y) {
        const uint8_t* row = mask.ptr(nearest(y, gridHeight));
        for (int x = 0; x < gridWidth; ++x) *blocks++ = row[nearest(x, gridWidth)];
    }
    return true;
}

void kxSlopeGround(const KxDepthContext& ctx, uint8_t* map) {
    const int width = ctx.jobWidth, height = ctx.jobHeight;
    const FaceRect& face = ctx.job.faces[0];
    const auto ratioX = float(double(ctx.mainWidth) / width), ratioY = float(double(ctx.mainHeight) / height);
    auto toJob = [](int32_t edge, float ratio) { return int64_t(saturateToInt<int32_t>(float(edge) / ratio)); };
    // From nearly 200 at the face to 150 at the border of the map.
    auto slope = [&](int64_t distance, int64_t length) { return uint8_t(150 + distance * 50 / length); };
    auto lower = [&](int64_t firstRow, int64_t endRow, int64_t firstColumn, int64_t endColumn, auto value) {
        for (int64_t y = std::max<int64_t>(firstRow, 0); y < std::min<int64_t>(endRow, height); ++y)
            for (int64_t x = std::max<int64_t>(firstColumn, 0); x < std::min<int64_t>(endColumn, width); ++x)
                if (map[y * width + x] > kNearValue) map[y * width + x] = value(x, y);
    };
    switch (ctx.job.faceValues[0]) {
        case BodyBelow: {
            const int64_t top = toJob(face.top, ratioY);
            return lower(top, height, 0, width, [&](int64_t, int64_t y) { return slope(height - y, height - top); });
        }
        case BodyRight: {
            const int64_t left = toJob(face.left, ratioX);
            return lower(0, height, left, width, [&](int64_t x, int64_t) { return slope(width - x, width - left); });
        }
        case BodyAbove: {
            const int64_t bottom = toJob(face.bottom, ratioY);
            return lower(0, bottom, 0, width, [&](int64_t, int64_t y) { return slope(y, bottom); });
        }
        case BodyLeft: {
            const int64_t right = toJob(face.right, ratioX);
            return lower(0, height, 0, right, [&](int64_t x, int64_t) { return slope(x, right); });
        }
    }
}
