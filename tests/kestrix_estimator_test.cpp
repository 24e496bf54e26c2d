// The estimator as the video engine uses it: sizes, the map of a scene, what happens to it when the camera moves.
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <cmath>
#include <random>
#include <thread>

#include "kestrix/depth_context.h"
#include "kestrix/epipolar_rectify/self_rectify.h"
#include "kestrix/frame_shift.h"
#include "kestrix/optional/estimator_names.h"
#include "kestrix/optional/rectified_views.h"
#include "kestrix/remap_frame.h"
#include "refused_memory.h"

namespace {

// The tests below read the estimator's map with frame coordinates, so they rely on a 480 by 270
// frame being worked on at its own size. Change these numbers only to a size that isn't scaled
// down.
constexpr int kWidth = 480, kHeight = 270;
const float kNoOffsets[3] = {};

struct EstimatorDeleter {
    // The destroy call gets the address of the parameter, which is a copy: whatever it writes
    // there doesn't reach the unique_ptr. A refused creation never gets here, as unique_ptr
    // doesn't call its deleter for null.
    void operator()(KxDepthContext* ctx) const { kxDepthDestroy(&ctx); }
};
using Estimator = std::unique_ptr<KxDepthContext, EstimatorDeleter>;

// Two identical cameras that differ by a sideways step alone, so the views need no turning to
// match row by row. A 480 by 270 frame gets a focal length of 750 and its centre at (240, 135).
KxCameraParams plainCameras(int width, int height) {
    KxCameraParams p = {};
    p.fxMain = p.fyMain = p.fxAux = p.fyAux = float(width + height);
    p.cxMain = p.cxAux = width / 2.0f;
    p.cyMain = p.cyAux = height / 2.0f;
    p.packedWidthMain = p.packedWidthAux = 100.0f * width;
    p.packedHeightMain = p.packedHeightAux = 100.0f * height;
    p.translation[0] = -10;
    return p;
}

// Takes the steps in the order the tests depend on: create, distortion table, calibration, then
// rotation. A refused creation comes back as an empty pointer, while a refused calibration fails
// the test and still returns the estimator.
Estimator makeEstimator(int width = kWidth, int height = kHeight, const KxCameraParams* given = nullptr,
                        const float* distortion = nullptr, uint32_t mode = 0) {
    const KxCameraParams params = given ? *given : plainCameras(width, height);
    Estimator ctx(kxDepthCreate(nullptr, width, height, width, height, mode, &params));
    if (!ctx) return ctx;
    if (distortion) kxDepthSetDistortionCoef(ctx.get(), distortion, distortion, 1);
    EXPECT_EQ(kxDepthSetCaliData(ctx.get(), 38, width, height, width, height, kNoOffsets, 1, 1), 0u);
    kxDepthSetImageDegree(ctx.get(), 0);
    return ctx;
}

// The descriptor points into the vector beside it. Moving a Frame keeps the buffer and so the
// pointers, but a copy's descriptor would still show the original's pixels. Resizing the vector
// afterwards would leave it dangling.
struct Frame {
    std::vector<uint8_t> pixels;
    ImageDesc image;
};

// Blocks of random brightness; a square in the middle is nearer than the rest. The camera has moved by (panX, panY), or
// before a wall that stands the square has, the other way.
enum class Wall { Pans, Stands, Bare };
constexpr int kFar = 4, kNear = 20, kSquare = 60;  // shifts in pixels; half the square's side
// Draws by asking, for each pixel, which point of the scene it shows. The second view looks
// further right by the shift, so things appear further left in it: with no pan the square covers
// columns 181 to 299 in the main view and 161 to 279 in the other.
void fillView(Frame& f, int width, int height, bool aux, int panX, int panY, int noise = 0, int near = kNear,
              Wall wall = Wall::Pans) {
    // The luma plane is followed by half as many chroma bytes. They stay at 128, which is no
    // colour, since the loop below writes luma alone.
    f.pixels.assign(size_t(width) * height * 3 / 2, 128);
    imgDescNV21FromPlanes(&f.image, f.pixels.data(), width, f.pixels.data() + size_t(width) * height, width, height,
                          width);
    // The noise argument is both switch and seed: zero gives a clean picture, and equal seeds give
    // equal noise.
    std::mt19937 random(noise);
    // A hash of the block and the layer, so both views and all pans see the same brightness at the
    // same point of the scene. Adding 4096 keeps coordinates positive, because division towards
    // zero would otherwise make the block around 0 wider than four pixels. Values run from 40 to
    // 199, which leaves room for the noise.
    auto texture = [](int x, int y, uint32_t layer) {
        uint32_t h = uint32_t((x + 4096) / 4) * 73856093u ^ uint32_t((y + 4096) / 4) * 19349663u ^ layer * 83492791u;
        h = (h ^ h >> 13) * 1274126177u;
        return 40 + (h ^ h >> 16) % 160;
    };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int sx = x + panX, sy = y + panY, nearX = sx + (aux ? near : 0);
            const bool isNear = std::abs(nearX - width / 2) < kSquare && std::abs(sy - height / 2) < kSquare;
            // A standing wall is looked up by x and y without the pan, so the square slides over
            // it. The shift between the two views applies to it all the same.
            const int wallX = (wall == Wall::Stands ? x : sx) + (aux ? kFar : 0), wallY = wall == Wall::Stands ? y : sy;
            const int value = isNear ? texture(nearX, sy, 1) : wall == Wall::Bare ? 150 : texture(wallX, wallY, 2);
            // The noise lies between -2 and 2.
            f.pixels[size_t(y) * width + x] = uint8_t(value + (noise ? int(random() % 5) - 2 : 0));
        }
}

struct FramePair {
    Frame main, aux;
    // The two views need different noise, as they would from two sensors: noise 1 gives the seeds
    // 1 and 1001. Zero has to stay zero for both, or the second view alone would be noisy.
    explicit FramePair(int panX = 0, int panY = 0, int noise = 0, int width = kWidth, int height = kHeight,
                       Wall wall = Wall::Pans) {
        fillView(main, width, height, false, panX, panY, noise, kNear, wall);
        fillView(aux, width, height, true, panX, panY, noise ? noise + 1000 : 0, kNear, wall);
    }
};

int32_t run(const Estimator& ctx, FramePair& pair) {
    return kxDepthProcess(ctx.get(), &pair.main.image, &pair.aux.image, 0, 0);
}
// Polls without a time limit, so a job that never sets the flag to 1 hangs the test. The acquire
// load keeps the caller's later reads of the context from moving ahead of the flag.
void finishJob(const Estimator& ctx) {
    while (ctx->jobFinished.load(std::memory_order_acquire) != 1)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// Coordinates are those of the map and aren't checked; rows are found by the pitch, which may
// exceed the width.
uint8_t mapAt(const Estimator& ctx, int x, int y) {
    const ImageDesc* map = kxDepthGetDisparityImage(ctx.get());
    return map->plane[0][y * map->pitch[0] + x];
}

// How many of a map's pixels lie on the wrong side between near and far, but for a band around the square's outline.
double misplaced(const Estimator& ctx, int panX, int panY) {
    // The threshold comes from the map itself, halfway between the square's middle and a point of
    // the wall, so no absolute values are needed. A map of one value doesn't pass by this: nothing
    // is below the threshold, all of the square counts as wrong, and without a pan that is 11025
    // of 80200 pixels, about 0.14.
    const int middle = (mapAt(ctx, kWidth / 2 - panX, kHeight / 2 - panY) + mapAt(ctx, 60, 30)) / 2;
    int wrong = 0, all = 0;
    for (int y = 20; y < kHeight - 20; ++y)
        for (int x = 60; x < kWidth - 40; ++x) {
            // Distance from the square's outline, negative inside: -60 in the middle, 0 on the
            // edge. A pan moves the square the other way, so with panX 45 its middle is at column
            // 195.
            const int out = std::max(std::abs(x + panX - kWidth / 2), std::abs(y + panY - kHeight / 2)) - kSquare;
            if (std::abs(out) < 8) continue;
            ++all;
            // Smaller values in the map are nearer.
            wrong += (mapAt(ctx, x, y) < middle) != (out < 0);
        }
    return double(wrong) / all;
}

TEST(KestrixEstimator, WorkSizes) {
    struct Case {
        int width, height;
        uint32_t mode;
        int workWidth, workHeight;
    };
    // Sizes are divided by a whole factor, and odd results go down to even ones: half of 750 is
    // 375 and becomes 374, half of 458 is 229 and becomes 228. Mode 1 halves a 1920 by 1080 frame
    // where mode 0 takes a quarter.
    for (const Case& c : {Case{1680, 720, 0, 420, 180}, Case{1920, 1080, 0, 480, 270}, Case{1000, 750, 0, 500, 374},
                          Case{480, 360, 0, 480, 360}, Case{1008, 458, 0, 504, 228}, Case{1920, 1080, 1, 960, 540}}) {
        const Estimator ctx(kxDepthCreate(nullptr, c.width, c.height, c.width, c.height, c.mode, nullptr));
        ASSERT_TRUE(ctx);
        EXPECT_EQ(ctx->workWidth, c.workWidth);
        EXPECT_EQ(ctx->workHeight, c.workHeight);
    }
    // Both cameras' sizes are checked. A width of 8 is too small, though 10 by 10 is accepted in
    // TinyAndNarrowFramesDoNoHarm; 16000 passes as a width if the height suits it, and 16001
    // doesn't.
    EXPECT_EQ(kxDepthCreate(nullptr, 8, 100, 100, 100, 0, nullptr), nullptr);
    EXPECT_EQ(kxDepthCreate(nullptr, 100, 100, 16001, 100, 0, nullptr), nullptr);
    EXPECT_EQ(kxDepthCreate(nullptr, 16000, 40, 100, 100, 0, nullptr), nullptr);  // its map would have one row
    EXPECT_EQ(kxDepthCreate(nullptr, 100, 100, 100, 100, 2, nullptr), nullptr);
}

TEST(KestrixEstimator, ImageDegreesSnapToQuarterTurns) {
    const Estimator ctx = makeEstimator();
    // The code counts whole quarter turns, rounded down: 45 gives 0, and 350 gives 3 although it
    // is nearer to a full turn. One estimator takes all of them in a row, so the 0 after 270 also
    // shows that a turn can be taken back.
    for (const auto& [degrees, code] : {std::pair{90, 1}, {180, 2}, {270, 3}, {0, 0}, {45, 0}, {0, 0}, {350, 3}}) {
        kxDepthSetImageDegree(ctx.get(), degrees);
        EXPECT_EQ(ctx->quarterTurns, code) << degrees;
    }
}

TEST(KestrixEstimator, TellsNearFromFarFromTheFirstFrameOn) {
    for (const uint32_t format : {PIXFMT_NV21, PIXFMT_GRAY}) {
        const Estimator ctx = makeEstimator();
        FramePair pair;
        // The same buffer serves both formats, as the luma plane comes first. Gray just leaves the
        // chroma unread.
        pair.main.image.format = pair.aux.image.format = format;
        ASSERT_EQ(run(ctx, pair), 0);
        // The range that is searched has to enclose both shifts, or one of the two depths couldn't
        // be found at all.
        EXPECT_LE(kxDepthGetMinDisparity(ctx.get()), kFar);
        EXPECT_GE(kxDepthGetMaxDisparity(ctx.get()), kNear);
        EXPECT_LT(misplaced(ctx, 0, 0), 0.01) << format;
        EXPECT_EQ(kxDepthCheckDisparitySpread(ctx.get(), 0, 0), 1);
    }
}

// Only the square has features. Turned by 180 degrees, the second camera is on the other side.
TEST(KestrixEstimator, ABareWallIsFartherThanWhatIsBeforeIt) {
    constexpr int kShift = 24;
    for (const int degrees : {0, 180}) {
        const Estimator ctx = makeEstimator();
        kxDepthSetImageDegree(ctx.get(), degrees);
        Frame main, aux;
        // Swapping which view is shifted puts the second camera on the other side. At 180 degrees
        // the main view is the shifted one, so its square is centred on column 216 rather than
        // 240, which is why the check below passes kShift as the pan.
        fillView(main, kWidth, kHeight, degrees == 180, 0, 0, 1, kShift, Wall::Bare);
        fillView(aux, kWidth, kHeight, degrees == 0, 0, 0, 2, kShift, Wall::Bare);
        ASSERT_EQ(kxDepthProcess(ctx.get(), &main.image, &aux.image), 0);
        EXPECT_LT(misplaced(ctx, degrees == 180 ? kShift : 0, 0), 0.01) << degrees;
    }
}

// In the middle of the frame features tell how near the square is. At the rim, which it touches, none are looked for.
TEST(KestrixEstimator, FindsWhatIsNearAnywhere) {
    constexpr int kShift = 45;
    for (const bool turned : {false, true})  // by 180 degrees: the second camera is on the other side
        for (const int middle : {20, kWidth / 2}) {
            SCOPED_TRACE(testing::Message() << middle << (turned ? " turned" : ""));
            const Estimator ctx = makeEstimator();
            kxDepthSetImageDegree(ctx.get(), turned ? 180 : 0);
            // Chosen so that the square's middle lands on the wanted column of the main view.
            // Upright, 20 needs a pan of 220. Turned, the main view is also shifted by 45, so the
            // pan is -265 and the middle lies on 460, the mirror image of 20.
            const int pan = turned ? middle - kWidth / 2 - kShift : kWidth / 2 - middle;
            Frame main, aux;
            fillView(main, kWidth, kHeight, turned, pan, 0, 0, kShift);
            fillView(aux, kWidth, kHeight, !turned, pan, 0, 0, kShift);
            ASSERT_EQ(kxDepthProcess(ctx.get(), &main.image, &aux.image), 0);
            // Mirrors the column when turned, so that the same distances from the middle serve
            // both cases.
            auto depth = [&](int fromMiddle, int y) {
                const int x = middle + fromMiddle;
                return mapAt(ctx, turned ? kWidth - x : x, y);
            };
            // At 40 and 50 from the middle the square is seen by both cameras even at the rim:
            // with the middle on 20 these are columns 60 and 70, which the second view has at 15
            // and 25. Columns below 45 have left that view. A distance of 160 is on the wall, and
            // both rows cross the square.
            for (const int y : {100, 170}) EXPECT_LT(std::max(depth(40, y), depth(50, y)) + 100, depth(160, y)) << y;
        }
}

TEST(KestrixEstimator, CamerasMayExposeDifferently) {
    for (const bool mainIsDark : {false, true}) {
        const Estimator ctx = makeEstimator();
        FramePair pair;
        // Darkens the finished frame in place, so the descriptor already shows it. Luma from 40 to
        // 199 becomes 16 to 79.
        for (uint8_t& value : (mainIsDark ? pair.main : pair.aux).pixels) value = uint8_t(value * 2 / 5);
        ASSERT_EQ(run(ctx, pair), 0) << mainIsDark;
        EXPECT_LT(misplaced(ctx, 0, 0), 0.01) << mainIsDark;
    }
}

// Two pairs of views. In the second one the rows are five pixels apart: self-rectification has to turn the views.
std::array<FramePair, 2> levelAndUneven() {
    std::array<FramePair, 2> pairs;
    std::vector<uint8_t>& aux = pairs[1].aux.pixels;
    // Moves the luma down by five rows within one buffer. It has to run from the end, because a
    // forward copy would overwrite rows before they are read. The top five rows keep their old
    // content and the chroma stays where it was.
    std::copy_backward(aux.begin(), aux.begin() + kWidth * (kHeight - 5), aux.begin() + kWidth * kHeight);
    return pairs;
}

// Autofocus and stabilisers move the cameras while they film.
TEST(KestrixEstimator, AResetBringsTheViewsRowToRowAgain) {
    // One estimator sees both pairs, the level one first, so a rectification kept from it would
    // spoil the second. The first reset comes before any frame and has to be harmless too.
    const Estimator ctx = makeEstimator();
    for (FramePair& pair : levelAndUneven()) {
        kxDepthReset(ctx.get());
        ASSERT_EQ(run(ctx, pair), 0);
        EXPECT_LT(misplaced(ctx, 0, 0), 0.03);
    }
}

TEST(KestrixEstimator, RefusesWhatItCantUse) {
    const Estimator ctx = makeEstimator();
    FramePair pair;
    EXPECT_EQ(kxDepthProcess(nullptr, &pair.main.image, &pair.aux.image, 0, 0), 1);
    EXPECT_EQ(kxDepthProcess(ctx.get(), &pair.main.image, nullptr, 0, 0), 1);
    ImageDesc gray = pair.aux.image;
    gray.format = PIXFMT_GRAY;
    EXPECT_EQ(kxDepthProcess(ctx.get(), &pair.main.image, &gray, 0, 0), 1);
    // Both images get this format below, so the refusal can't come from a mismatch as it does with
    // the gray one.
    ImageDesc packed = pair.aux.image;
    packed.format = PIXFMT_YUYV;
    EXPECT_EQ(kxDepthProcess(makeEstimator(kWidth, kHeight, nullptr, nullptr, 1).get(), &packed, &packed, 0, 0), 1);

    // Nothing to rectify by; the next frame tries again.
    FramePair flat;
    // With the main view a single value there is nothing to match against the second view.
    std::fill(flat.main.pixels.begin(), flat.main.pixels.end(), uint8_t(90));
    EXPECT_EQ(run(ctx, flat), 2);
    // The map can be read after the failed frame too, and holds the far value 200 here instead of
    // leftovers.
    EXPECT_EQ(mapAt(ctx, 100, 100), 200);
    EXPECT_EQ(kxDepthCheckDisparitySpread(ctx.get(), 0, 0), 0);
    EXPECT_EQ(run(ctx, pair), 0);
    KxDepthContext* none = nullptr;
    kxDepthDestroy(&none);
}

TEST(KestrixEstimator, MapStaysOnWhatMoves) {
    for (const auto& [stepX, stepY, wall] :
         {std::tuple(3, 2, Wall::Pans), {3, 0, Wall::Pans}, {0, 2, Wall::Pans}, {3, 2, Wall::Stands}}) {
        const Estimator ctx = makeEstimator();
        for (int frame = 0; frame < 16; ++frame) {
            // Jobs end in frames 1 and 9 alone. In between the flag stays 0, so the estimator has
            // to move its old map along with the picture: by frame 8 that is seven steps, up to 21
            // by 14 pixels.
            const bool jobEnds = frame % 8 == 1;  // as on a slow phone
            if (jobEnds) ctx->jobFinished = 1;
            // Noise is never 0 here and differs from frame to frame, so no two frames are
            // identical.
            FramePair pair(stepX * frame, stepY * frame, frame + 1, kWidth, kHeight, wall);
            ASSERT_EQ(run(ctx, pair), 0);
            EXPECT_LT(misplaced(ctx, stepX * frame, stepY * frame), 0.02) << frame << " by " << stepX << ", " << stepY;
            if (!jobEnds) continue;
            finishJob(ctx);
            // Cleared only after the job is over, since a job still running could set the flag
            // again.
            ctx->jobFinished = 0;
        }
    }
}

TEST(KestrixEstimator, StillSceneHasAStillMap) {
    const Estimator ctx = makeEstimator();
    std::vector<uint8_t> last;
    for (int frame = 0; frame < 6; ++frame) {
        FramePair pair(0, 0, frame + 1);
        ASSERT_EQ(run(ctx, pair), 0);
        // The pixels are read directly below, so no job may still be at work on them.
        finishJob(ctx);
        double change = 0;
        for (size_t i = 0; i < last.size(); ++i) change += std::abs(last[i] - ctx->disparityPixels[i]);
        // The map may change by one level per pixel on average. In the first round there is
        // nothing to compare, and 0 against 0 passes.
        EXPECT_LE(change, 1.0 * last.size()) << frame;
        last = ctx->disparityPixels;
    }
}

// Lens distortion makes the rectified size differ from the work size; its tables may come before the first frame.
TEST(KestrixEstimator, DepthWorksWithLensDistortionAndGivenTables) {
    KxCameraParams barrel = plainCameras(1920, 1080);
    barrel.k1Main = barrel.k1Aux = -0.1f;
    float percent[11];
    // Eleven entries that fall with the square of the index, from 0 over -0.25 in the middle to -1
    // at the end.
    for (int i = 0; i <= 10; ++i) percent[i] = -0.1f * i * i / 10;
    struct Case {
        const KxCameraParams* params;
        const float* distortion;
    };
    for (const Case& c : {Case{&barrel, nullptr}, Case{nullptr, percent}, Case{&barrel, percent}}) {
        const Estimator ctx = makeEstimator(1920, 1080, c.params, c.distortion);
        FramePair small;
        FramePair pair(0, 0, 0, 1920, 1080);
        // Enlarges the small pair four times by repeating pixels. Drawn directly at 1920 by 1080,
        // the scene would keep its size in pixels, and a shift of 4 would shrink to 1 at the work
        // size of 480 by 270.
        for (auto [big, from] : {std::pair{&pair.main, &small.main}, {&pair.aux, &small.aux}})
            for (int y = 0; y < 1080; ++y)
                for (int x = 0; x < 1920; ++x)
                    big->pixels[size_t(y) * 1920 + x] = from->pixels[size_t(y / 4) * kWidth + x / 4];
        ASSERT_EQ(run(ctx, pair), 0);
        // Single points well away from the outline are compared instead of the whole map, because
        // correcting the lens moves the outline. Both points on the square lie at least 15 pixels
        // inside it.
        EXPECT_LT(mapAt(ctx, kWidth / 2, kHeight / 2) + 30, mapAt(ctx, 100, 60));
        EXPECT_LT(mapAt(ctx, kWidth / 2 - 45, kHeight / 2 + 45) + 30, mapAt(ctx, 380, 200));
    }
}

// Jobs, resets, new faces and the end, each while a job may be running: for the sanitizers.
TEST(KestrixEstimator, AnythingMayHappenWhileAJobRuns) {
    std::mt19937 random(2);
    for (const uint32_t mode : {0u, 1u}) {
        Estimator ctx = makeEstimator(kWidth, kHeight, nullptr, nullptr, mode);
        FramePair pair;
        for (int i = 0; i < 40; ++i) {
            ASSERT_EQ(run(ctx, pair), 0);
            // A job that still read the caller's frame after the call returned would race with
            // this write, which a thread sanitizer reports.
            std::fill(pair.main.pixels.begin(), pair.main.pixels.begin() + 64, uint8_t(i));  // the frame is ours again
            // These arrays live for one round, so a job holding on to the pointers would read dead
            // memory. The count runs from 0 to 17, which covers an empty list and a full one.
            FaceRect faces[17] = {{100, 60, 140, 110}};
            int32_t values[17] = {int32_t(random() % 5)};
            const KxFaceList list = {faces, values, int32_t(random() % 18)};
            kxDepthSetFaces(ctx.get(), &list);
            if (random() % 8 == 0) kxDepthReset(ctx.get());
            if (random() % 16 == 0) kxDepthSetImageDegree(ctx.get(), 0);
            // In about two rounds of three nobody waits, so the next call, or the destruction at
            // the end of the outer loop, may meet a running job.
            if (random() % 3 == 0) finishJob(ctx);
        }
    }
}

TEST(KestrixEstimator, TinyAndNarrowFramesDoNoHarm) {
    for (const auto& [width, height] : {std::pair{10, 10}, {12, 900}, {4000, 32}, {131, 127}})
        for (const uint32_t mode : {0u, 1u}) {
            const Estimator ctx = makeEstimator(width, height, nullptr, nullptr, mode);
            FramePair pair(0, 0, 0, width, height);
            // In mode 0 these frames give 2, the status of a frame without anything to rectify by;
            // in mode 1 they give 0. Three calls show that a failed frame doesn't upset the next.
            for (int i = 0; i < 3; ++i) EXPECT_EQ(run(ctx, pair), mode == 0 ? 2 : 0) << width << " x " << height;
        }
}

#ifdef CAN_REFUSE_MEMORY
TEST(KestrixEstimator, RunningOutOfMemoryWhileRectifyingLeavesNoTrace) {
    for (const FramePair& pair : levelAndUneven()) {
        // Calls the rectification directly on a bare context, so the allocations counted are its
        // own. It needs the two sizes set beforehand.
        auto measure = [&](KxDepthContext& ctx) {
            ctx.rectifiedWidth = kWidth, ctx.rectifiedHeight = kHeight;
            return kxComputeRectification(&ctx, pair.main.pixels.data(), pair.aux.pixels.data());
        };
        KxDepthContext good;
        ASSERT_EQ(measure(good), 1);
        int64_t n = 1;
        // Each round lets the allowance n grow by one on a new context. The loop ends with the
        // first round in which nothing was refused; the flag starts as true just to enter it.
        for (refused = true; refused; ++n) {
            KxDepthContext ctx;
            refused = false;
            allocationsLeft = n;
            try {
                measure(ctx);
            } catch (const std::bad_alloc&) {
                // The flag must still ask for a rectification, or later frames would go on with a
                // half-finished one.
                EXPECT_EQ(ctx.rectifyFlag, 1u) << n;
            }
            allocationsLeft = INT64_MAX;
            // The same context, now with enough memory, must reach exactly the result of one that
            // never failed. Anything left over from the broken attempt would show here.
            EXPECT_EQ(measure(ctx), 1);
            EXPECT_EQ(ctx.mainHomography, good.mainHomography) << n;
            EXPECT_EQ(ctx.disparityMax, good.disparityMax) << n;
        }
        // Guards against a test that checks nothing: if no allocation were ever refused, the loop
        // would end after one round.
        EXPECT_GT(n, 20);
    }
}

// One allocation is refused, anywhere between the calibration and the first map. The frames after it have depth.
TEST(KestrixEstimator, RunningOutOfMemoryOnceDoesNoLastingHarm) {
    for (FramePair& pair : levelAndUneven()) {
        const KxCameraParams cameras = plainCameras(kWidth, kHeight);
        refused = true;
        // Tries 1, 2, 3, 4, 6, 8, 11, 14, 18 and so on: dense at the start, then with growing
        // gaps, since a full run for each number would take long.
        for (int64_t n = 1; refused; n += 1 + n / 4) {
            // Created before the limit is set, so the refusal falls into the calibration or the
            // first frame.
            const Estimator ctx(kxDepthCreate(nullptr, kWidth, kHeight, kWidth, kHeight, 0, &cameras));
            ASSERT_TRUE(ctx);
            auto calibrate = [&] {
                const uint32_t status =
                    kxDepthSetCaliData(ctx.get(), 38, kWidth, kHeight, kWidth, kHeight, kNoOffsets, 1, 1);
                if (status == 0) kxDepthSetImageDegree(ctx.get(), 0);
                return status;
            };
            refused = false;
            allocationsLeft = n;
            const uint32_t calibrated = calibrate();
            const int32_t first = run(ctx, pair);
            allocationsLeft = INT64_MAX;
            // Whether or not something was refused, the first frame must not leave the estimator
            // marked as busy.
            EXPECT_FALSE(kxDepthBusy(ctx.get())) << n;
            if (calibrated != 0) {
                EXPECT_EQ(calibrated, 4u);
                // Without a calibration the frame is turned away as unusable input, and
                // calibrating again has to be enough to recover.
                EXPECT_EQ(first, 1);
                ASSERT_EQ(calibrate(), 0u);
            } else {
                // A refusal during the frame may be absorbed or reported as -1, but no other
                // status is allowed.
                EXPECT_TRUE(first == 0 || first == -1) << first;
            }
            for (int frame = 0; frame < 3; ++frame) {
                EXPECT_EQ(run(ctx, pair), 0);
                finishJob(ctx);
            }
            EXPECT_LT(misplaced(ctx, 0, 0), 0.03) << n;
        }
    }
}
#endif

// ---- The steps of a frame --------------------------------------------------------------------------------

TEST(KestrixFrameShift, IsMeasuredToATenthOfAPixel) {
    std::vector<uint8_t> ref(size_t(kWidth) * kHeight), moved(ref), mask(ref.size(), 255), map(ref.size()), flat(ref);
    // Smooth and without repeating blocks, so that fractions of a pixel can be measured. Values
    // stay between 38 and 218, and the 10 added below can't overflow a byte.
    auto scene = [](double x, double y) {
        return 128 + 50 * std::sin(x / 9 + y / 31) + 40 * std::cos(y / 11 - x / 37);
    };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            ref[size_t(y) * kWidth + x] = uint8_t(scene(x, y));
            // What is at (x, y) in the first picture is at (x + 3, y + 2) here. It is also
            // brighter by 10, which must not be taken for motion.
            moved[size_t(y) * kWidth + x] = uint8_t(scene(x - 3, y - 2) + 10);
            map[size_t(y) * kWidth + x] = x < kWidth / 2 ? 0 : 200;
        }
    auto estimate = [&](const std::vector<uint8_t>& refMap, float& dx, float& dy) {
        dx = dy = 0;
        kxEstimateFrameShift(ref.data(), moved.data(), mask.data(), refMap.data(), kWidth, kHeight, &dx, &dy, 1);
    };
    float dx, dy;
    estimate(map, dx, dy);
    EXPECT_NEAR(dx, 3, 0.1);
    EXPECT_NEAR(dy, 2, 0.1);
    // With a map of one value the result is exactly zero although the picture has moved; the step
    // in the other map is what makes a shift measurable.
    estimate(flat, dx, dy);
    EXPECT_EQ(dx, 0);
    EXPECT_EQ(dy, 0);
    std::fill(mask.begin(), mask.end(), uint8_t(0));
    // A value other than 0 beforehand shows that the result is written, not just left alone, when
    // the mask admits no pixel.
    dx = 7;
    kxEstimateFrameShift(ref.data(), moved.data(), mask.data(), map.data(), kWidth, kHeight, &dx, &dy, 1);
    EXPECT_EQ(dx, 0);
}

TEST(KestrixRemapFrame, ReadsEveryFormatAndStaysInside) {
    const int size = 10;
    std::vector<uint8_t> planes(3 * size * size);
    // Each value tells its place: column 4, row 4 holds 44.
    for (int i = 0; i < size * size; ++i) planes[i] = uint8_t(10 * (i % size) + i / size);
    ImageDesc nv21, gray, colour, yv12;
    imgDescNV21FromPlanes(&nv21, planes.data(), size, planes.data() + size * size, size, size, size);
    for (int i = 0; i < size * size / 2; i += 2) planes[size * size + i] = 200, planes[size * size + i + 1] = 50;
    imgDescGrayFromPlane(&gray, planes.data(), size, size, size);
    std::vector<uint8_t> blue(3 * size * size, 0);
    for (size_t i = 0; i < blue.size(); i += 3) blue[i] = 255;
    colour = {PIXFMT_BGR24, size, size, {blue.data()}, {3 * size}};
    std::vector<uint8_t> quarter(50, 7);
    yv12 = {PIXFMT_YV12, size, size, {planes.data(), quarter.data(), quarter.data() + 25}, {size, 5, 5}};

    const float nan = std::nanf("");
    // In order: inside, just over the left rim, far outside, not a number, on the last column, and
    // on the last column that still has a right neighbour.
    const float x[] = {4, -0.7f, 1e30f, nan, 9, 8}, y[] = {4, 5.2f, 1e30f, nan, 4, 4};
    auto plane = [&](const ImageDesc& src) {
        std::vector<uint8_t> out(6, 99);
        kxRemapPlane(&src, out.data(), 6, 1, x, y, 1, nullptr);
        return out;
    };
    // The chroma of these two differs, so equal results mean that luma alone is read.
    EXPECT_EQ(plane(nv21), plane(yv12));
    EXPECT_EQ(plane(nv21), (std::vector<uint8_t>{49, 20, 82, 16, 79, 79}));
    // A value is the mean of two by two pixels from the position on: at (4, 4) it is (44 + 54 + 45
    // + 55) / 4 = 49. Slightly left of the frame, and for NaN, column 0 is used. Column 9 would
    // need a tenth column to its right and gives 0.
    EXPECT_EQ(plane(gray), (std::vector<uint8_t>{49, 10, 0, 5, 0, 89}));
    // The three channels are averaged: 255 / 3 = 85.
    EXPECT_EQ(plane(colour), (std::vector<uint8_t>{85, 85, 0, 85, 0, 85}));

    auto image = [&](const ImageDesc& src) {
        std::vector<uint8_t> out(18, 99);
        ImageDesc dst = {0, 6, 1, {out.data()}, {18}};
        kxRemapImage(&src, &dst, x, y, 1);
        return std::vector<uint8_t>(out.begin(), out.begin() + 9);
    };
    // NV21 stores 200 before 50 and the result has them the other way round. Positions far outside
    // give zeros in all three channels.
    EXPECT_EQ(image(nv21), (std::vector<uint8_t>{49, 50, 200, 10, 50, 200, 0, 0, 0}));
    EXPECT_EQ(image(yv12), (std::vector<uint8_t>{49, 7, 7, 10, 7, 7, 0, 0, 0}));
    EXPECT_EQ(image(colour), (std::vector<uint8_t>{255, 0, 0, 255, 0, 0, 0, 0, 0}));
}

TEST(KestrixMapWarp, CopiesMovesAndFills) {
    const int w = 12, h = 8;
    std::vector<uint8_t> src(w * h), out(w * h);
    for (int i = 0; i < w * h; ++i) src[i] = uint8_t(i * 2);
    KxMatrix3 H = KxMatrix3::Identity();
    kxWarpPerspectiveU8(src.data(), w, w, h, out.data(), w, w, h, &H, 1, 0, 0, nullptr);
    EXPECT_EQ(out[3 * w + 5], src[3 * w + 5]);
    EXPECT_EQ(out[3 * w], src[3 * w + 1]);  // the border repeats its neighbour
    EXPECT_EQ(out[0], src[w + 1]);
    H(0, 2) = 2.5;
    kxWarpPerspectiveU8(src.data(), w, w, h, out.data(), w, w, h, &H, 1, 0, 0, nullptr);
    // The matrix leads from the output to the source: column 5 reads at 7.5, halfway between
    // neighbours that differ by 2, hence the 1.
    EXPECT_EQ(out[3 * w + 5], src[3 * w + 7] + 1);

    // The same by three and by two channels, with a fill outside.
    const uint8_t fill[] = {1, 2, 3};
    for (const int n : {3, 2}) {
        std::vector<uint8_t> wide(w * h * n), warped(wide.size());
        for (int i = 0; i < w * h * n; ++i) wide[i] = src[i / n];
        kxWarpPerspectiveU8(wide.data(), w * n, w, h, warped.data(), w * n, w, h, &H, n, 0, 0, fill);
        for (int c = 0; c < n; ++c) {
            EXPECT_EQ(warped[(3 * w + 5) * n + c], src[3 * w + 7] + 1);
            // Column 11 reads at 13.5, beyond the last column, so it takes the fill of its
            // channel.
            EXPECT_EQ(warped[(3 * w + 11) * n + c], fill[c]);
        }
    }
}

}  // namespace
