// The loops of a camera app: captures, maps handed out and in again, renders and mattes on handles that live on.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "quorvex_velantra.h"
#include "support/scene.h"

namespace {

using Bytes = std::vector<uint8_t>;
using scene::Image;

// Drives the public interface as a camera app would, with one rendered scene of a near square
// before a wall. The fixture opens a full handle that captures, and some tests open a second,
// render-only one that is fed the first one's containers or depth images. Renders come back as
// plain bytes, so that tests can compare them with each other or with the untouched source. An
// outcome equal to the source means that nothing was blurred.
constexpr int kWidth = 800, kHeight = 600;
constexpr RenderParam kFocusOnSquare = {kWidth / 2, kHeight / 2, 80};

struct Photographs {
    Image main, aux;
};

// The scene is made at the first call and shared by the tests of this program, so they must leave
// its pixels alone.
const Photographs& photographs() {
    static const Photographs made = [] {
        const scene::Capture c = scene::render(scene::wallAndSquare(kWidth, kHeight, 4, 24));
        return Photographs{scene::fromBgr(c.main, PIXFMT_NV21), scene::fromBgr(c.aux, PIXFMT_NV21)};
    }();
    return made;
}

class App : public testing::Test {
protected:
    App() : camera(open(QVX_FULL)) {}
    // In tests that open no gallery its handle is still null here.
    ~App() override {
        QVX_BKIM_Uninit(&camera);
        QVX_BKIM_Uninit(&gallery);
    }

    // Gives back a handle with calibration and effect mode already set, ready for captures or
    // renders. It returns a value, so the checks are EXPECT: ASSERT needs a void function.
    static StillContext* open(uint32_t mode) {
        StillContext* handle = nullptr;
        EXPECT_EQ(QVX_BKIM_Init(&handle, mode), 0u);
        Bytes bytes = scene::levelCalibration(kWidth, kHeight);
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        EXPECT_EQ(QVX_BKIM_SetCaliData(handle, &data), 0u);
        EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS), 0u);
        return handle;
    }

    // The single face lies around the middle of the picture, on the square. Its rectangle and
    // value are locals that param points to, so they last for this call alone, and faceCount must
    // not exceed 1.
    static uint32_t capture(StillContext* handle, int32_t orientation = 0, int32_t faceCount = 1) {
        DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        param.orientation = orientation;
        FaceRect face = {300, 220, 500, 380};
        int32_t upright = 1;
        param.faces = &face;
        param.faceValues = &upright;
        param.faceCount = faceCount;
        return QVX_BKIM_CalcDisparityData(handle, &photographs().main.desc, &photographs().aux.desc, &param);
    }

    // Parameters of a capture without faces.
    static DisparityParam& upright() {
        static DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        return param;
    }

    // The render's picture, as bytes.
    Bytes process(StillContext* handle, const Bytes& data, uint32_t expected = 0) {
        Image result(PIXFMT_NV21, kWidth, kHeight);
        EXPECT_EQ(QVX_BKIM_Process(handle, data.data(), uint32_t(data.size()), &photographs().main.desc,
                                   &kFocusOnSquare, &result.desc),
                  expected);
        return pixels(result.desc);
    }
    Bytes process(StillContext* handle, const DepthImage& depth, uint32_t expected = 0) {
        Image result(PIXFMT_NV21, kWidth, kHeight);
        EXPECT_EQ(QVX_BKIM_GProcess(handle, &depth, &photographs().main.desc, &kFocusOnSquare, &result.desc), expected);
        return pixels(result.desc);
    }

    // Takes the rows as lying back to back, so it suits images whose pitch equals their width. The
    // luma plane comes first, then the interleaved chroma of half its size: 480000 + 240000 bytes
    // at 800 x 600. An index of y * kWidth + x therefore finds the luma of a pixel.
    static Bytes pixels(const ImageDesc& nv21) {
        Bytes all(nv21.plane[0], nv21.plane[0] + nv21.width * nv21.height);
        all.insert(all.end(), nv21.plane[1], nv21.plane[1] + nv21.width * (nv21.height / 2));
        return all;
    }
    static Bytes source() { return pixels(photographs().main.desc); }

    static Bytes container(StillContext* handle) {
        uint32_t size = 0;
        // The size has to be asked for first: without that the data call answers 2, as
        // HasNothingToHandOutWithoutACapture checks.
        EXPECT_EQ(QVX_BKIM_GetDisparityDataSize(handle, &size), 0u);
        Bytes data(size);
        EXPECT_EQ(QVX_BKIM_GetDisparityData(handle, data.data()), 0u);
        return data;
    }

    StillContext* camera;             // takes photographs
    StillContext* gallery = nullptr;  // renders stored ones
};

}  // namespace

TEST_F(App, RefocusesAgainAndAgainFromOneDepthImage) {
    ASSERT_EQ(capture(camera), 0u);
    DepthImage depth = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
    const Bytes first = process(camera, depth);
    EXPECT_NE(first, source());
    // A render that wrote into the map it was given, or kept something from the last one, would
    // drift here.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(process(camera, depth), first);
}

TEST_F(App, AsksForTheMatteWithOneDescriptor) {
    ASSERT_EQ(capture(camera), 0u);
    ImageDesc matte = {};
    EXPECT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte), 2u) << "nothing has been rendered";
    Bytes first;
    for (int i = 0; i < 3; ++i) {
        // One byte is no container. A handle with a capture of its own renders from that map all
        // the same, while a render-only handle refuses the same byte with 5.
        process(camera, Bytes(1));
        // From the second turn on the descriptor comes in as the call before filled it, and the
        // answer must still be the same matte.
        ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte), 0u);
        ASSERT_EQ(matte.width, kWidth);
        ASSERT_EQ(matte.height, kHeight);
        const Bytes now(matte.plane[0], matte.plane[0] + kWidth * kHeight);
        if (i == 0) first = now;
        EXPECT_EQ(now, first);
    }
    EXPECT_LT(first[kHeight / 2 * kWidth + kWidth / 2], first[20 * kWidth + 20]) << "sharp square, blurred wall";

    Image own(PIXFMT_GRAY, kWidth, kHeight);
    const uint8_t* plane = own.desc.plane[0];
    // A descriptor that brings its own plane gets the matte copied into it: the pointer stays, and
    // the guards show that nothing was written beside it.
    ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &own.desc), 0u);
    EXPECT_EQ(own.desc.plane[0], plane);
    EXPECT_TRUE(std::equal(first.begin(), first.end(), plane));
    EXPECT_TRUE(own.guardsIntact());
}

TEST_F(App, TurnsThePhoneBetweenCaptures) {
    CameraImageInfo sizes = {kWidth, kHeight, kWidth, kHeight};
    ASSERT_EQ(QVX_BKIM_SetCameraImageInfo(camera, &sizes), 0u);
    // The return to 0 after 10 matters: anything left over from the turned capture would make the
    // used handle differ from the fresh one.
    for (int32_t orientation : {0, 10, 0, 170}) {
        SCOPED_TRACE(orientation);
        ASSERT_EQ(capture(camera, orientation), 0u);
        StillContext* fresh = open(QVX_FULL);
        ASSERT_EQ(QVX_BKIM_SetCameraImageInfo(fresh, &sizes), 0u);
        ASSERT_EQ(capture(fresh, orientation), 0u);
        EXPECT_EQ(container(camera), container(fresh));
        QVX_BKIM_Uninit(&fresh);
    }
}

TEST_F(App, PutsAPortraitWithoutFacesOnBlack) {
    EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_PORTRAIT), 0u);
    ASSERT_EQ(capture(camera, 0, 0), 0u);
    const Bytes picture = process(camera, Bytes(1)), photograph = source();
    const int middle = kHeight / 2 * kWidth + kWidth / 2, wall = 40 * kWidth + 40;
    // The middle keeps its brightness to within 1, while the wall at (40, 40) goes to luma 0.
    EXPECT_NEAR(picture[middle], photograph[middle], 1);
    EXPECT_EQ(picture[wall], 0);
}

TEST_F(App, RendersAStoredPhotographLikeAFreshOne) {
    ASSERT_EQ(capture(camera), 0u);
    const Bytes stored = container(camera);
    DepthImage depth = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
    // Tag and face count are two words and a face takes five, so one face makes (2 + 5) * 4 = 28
    // bytes.
    ASSERT_EQ(depth.extraSize, 28);
    EXPECT_EQ(depth.extra[0], 0xFFF00001u);
    EXPECT_EQ(depth.extra[1], 1u);

    // The same map as a blob: header, faces, rows.
    const uint32_t header[] = {uint32_t(depth.image.width), uint32_t(depth.image.height),
                               uint32_t(depth.image.pitch[0])};
    // The blob has no tag, so the extra block goes in without its first word: 12 bytes of header
    // and 24 of count and face, then the rows.
    Bytes blob(sizeof header + depth.extraSize - 4);
    std::memcpy(blob.data(), header, sizeof header);
    std::memcpy(&blob[sizeof header], depth.extra + 1, depth.extraSize - 4);
    blob.insert(blob.end(), depth.image.plane[0], depth.image.plane[0] + header[1] * header[2]);

    const Bytes fresh = process(camera, stored);
    gallery = open(QVX_RENDER_ONLY);
    EXPECT_EQ(process(gallery, stored), fresh);
    // Without the reset, a map kept from the render before could answer for the new data and hide
    // a reader that fails.
    QVX_BKIM_Reset(gallery);
    EXPECT_EQ(process(gallery, blob), fresh);
    QVX_BKIM_Reset(gallery);
    EXPECT_EQ(process(gallery, depth), fresh);
    EXPECT_EQ(capture(gallery), 1u) << "it only renders";
}

TEST_F(App, HasNothingToHandOutWithoutACapture) {
    // The sevens are there to show that a refused call leaves the caller's variables as they were.
    auto expectNothing = [&] {
        uint32_t size = 7;
        DepthImage depth = {};
        uint8_t byte = 7;
        EXPECT_EQ(QVX_BKIM_GetDisparityDataSize(camera, &size), 5u);
        EXPECT_EQ(QVX_BKIM_GetDisparityData(camera, &byte), 5u);
        EXPECT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 5u);
        EXPECT_EQ(size, 7u);
        EXPECT_EQ(byte, 7);
    };
    expectNothing();
    process(camera, Bytes(1), 5);
    ASSERT_EQ(capture(camera), 0u);
    uint8_t byte = 7;
    EXPECT_EQ(QVX_BKIM_GetDisparityData(camera, &byte), 2u) << "nobody asked for the size";
    EXPECT_EQ(byte, 7);
    EXPECT_EQ(QVX_BKIM_Reset(camera), 0u);
    expectNothing();
    // Before its first capture the handle answered 5; after a reset it answers 0 and gives the
    // source back.
    EXPECT_EQ(process(camera, Bytes(1)), source()) << "no map, no blur";
}

// However a capture fails, the photograph before it must not show in its renders.
TEST_F(App, ForgetsThePhotographBeforeAFailedCapture) {
    const ImageDesc noFrame = {}, &main = photographs().main.desc;
    const Image black(PIXFMT_NV21, kWidth, kHeight), strip(PIXFMT_NV21, 4000, 2);
    // The cases hold references, so the images above must live until the loop has ended.
    const struct {
        const char* what;
        CameraImageInfo sizes;
        const ImageDesc &main, &aux;
    } cases[] = {
        {"no frame", {kWidth, kHeight, kWidth, kHeight}, noFrame, noFrame},
        {"no frame, wide sizes", {1600, 900, 1600, 900}, noFrame, noFrame},
        {"no second frame", {}, main, noFrame},
        {"nothing to compare", {}, black.desc, black.desc},
        {"two rows", {}, strip.desc, strip.desc},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(QVX_BKIM_Reset(camera), 0u);
        ASSERT_EQ(capture(camera), 0u);
        // There must be a visible blur first, or a leftover map could not be told from none.
        ASSERT_NE(process(camera, Bytes(1)), source());
        CameraImageInfo sizes = c.sizes;
        if (sizes.mainWidth) QVX_BKIM_SetCameraImageInfo(camera, &sizes);
        EXPECT_NE(QVX_BKIM_CalcDisparityData(camera, &c.main, &c.aux, &upright()), 0u);
        EXPECT_EQ(process(camera, Bytes(1)), source());
        DepthImage depth = {};
        // A failed capture may leave no map at all or one that is zero throughout and has no
        // faces. Both are accepted, as neither shows the old photograph.
        if (QVX_BKIM_GetGDepthData(camera, &depth) != 0) continue;
        const uint8_t* map = depth.image.plane[0];
        EXPECT_EQ(*std::max_element(map, map + depth.image.height * depth.image.pitch[0]), 0);
        EXPECT_EQ(depth.extra[1], 0u) << "faces";
    }
}

// Only the sizes that were told last count.
TEST_F(App, CapturesDontDependOnEarlierSizes) {
    // Tells each of the sizes in turn with a capture after it, and returns the map of the last.
    // The captures' own answers are not checked; the depth image at the end has to be there.
    const auto mapAfter = [&](std::initializer_list<CameraImageInfo> all) {
        for (CameraImageInfo sizes : all) {
            QVX_BKIM_SetCameraImageInfo(camera, &sizes);
            capture(camera);
        }
        DepthImage depth = {};
        EXPECT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
        const uint8_t* map = depth.image.plane[0];
        return Bytes(map, map + depth.image.height * depth.image.pitch[0]);
    };
    const Bytes without = mapAfter({{}});
    // The zeroed sizes at the end must wipe out the 400 x 300 ones, leaving the map that zeroed
    // sizes give alone.
    EXPECT_EQ(mapAfter({{400, 300, 500, 375}, {}}), without);
}

// The last row of a window in a wider image ends with its last pixel.
TEST_F(App, ReadsOnlyTheDepthImagesPixels) {
    ASSERT_EQ(capture(camera), 0u);
    DepthImage depth = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
    gallery = open(QVX_RENDER_ONLY);
    const Bytes fresh = process(gallery, depth);
    QVX_BKIM_Reset(gallery);

    const ImageDesc map = depth.image;
    const int pitch = map.width + 100;
    // The padding of the last row is left out. A map of 320 x 200 would get 420 * 199 + 320 =
    // 83900 bytes, not 84000, so reading whole pitches would run past the allocation.
    const std::unique_ptr<uint8_t[]> window(new uint8_t[size_t(pitch * (map.height - 1) + map.width)]);
    for (int y = 0; y < map.height; ++y)
        std::copy_n(map.plane[0] + y * map.pitch[0], map.width, window.get() + y * pitch);
    depth.image.plane[0] = window.get();
    depth.image.pitch[0] = pitch;
    EXPECT_EQ(process(gallery, depth), fresh);
    QVX_BKIM_Reset(gallery);
    // With a pitch below the width the rows would overlap.
    depth.image.pitch[0] = map.width - 1;
    EXPECT_EQ(process(gallery, depth, 5), source());
}

TEST_F(App, GetsTheSourceBackForDamagedData) {
    ASSERT_EQ(capture(camera), 0u);
    const Bytes good = container(camera);
    gallery = open(QVX_RENDER_ONLY);
    auto refused = [&](const Bytes& data) { return process(gallery, data, 5) == source(); };

    EXPECT_TRUE(refused(Bytes(1)));
    EXPECT_TRUE(refused(Bytes(100, 0xFF)));
    EXPECT_TRUE(refused(Bytes(good.begin(), good.begin() + 20)));
    EXPECT_TRUE(refused(Bytes(good.begin(), good.end() - 100)));
    for (int field : {16, 20, 1056, 1060, 1064, 1068}) {  // sizes and offsets, outside and inside
        Bytes lying = good;
        // Four bytes of 0xFF read as 4294967295 unsigned or -1 signed, so sums and products with
        // them can wrap around a check.
        std::fill_n(&lying[field], 4, 0xFF);
        EXPECT_TRUE(refused(lying)) << field;
    }
    // The same handle, without a reset, still renders the good container after ten refusals, so
    // they leave nothing behind.
    EXPECT_NE(process(gallery, good), source());
}

TEST_F(App, RefusesDepthImagesThatCannotBe) {
    ASSERT_EQ(capture(camera), 0u);
    DepthImage good = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &good), 0u);
    // The changes are plain function pointers, which lambdas without captures convert to. In the
    // case with too many pixels, 65536 * 65536 is 2 to the 32nd and would be 0 in 32 bits.
    const struct {
        const char* what;
        void (*change)(DepthImage&);
    } cases[] = {
        {"format", [](DepthImage& d) { d.image.format = PIXFMT_NV21; }},
        {"no pixels", [](DepthImage& d) { d.image.plane[0] = nullptr; }},
        {"no width", [](DepthImage& d) { d.image.width = 0; }},
        {"negative height", [](DepthImage& d) { d.image.height = -1; }},
        {"negative pitch", [](DepthImage& d) { d.image.pitch[0] = -640; }},
        {"too many pixels", [](DepthImage& d) { d.image.height = d.image.pitch[0] = 65536; }},
        {"no extra block", [](DepthImage& d) { d.extra = nullptr; }},
        {"half an extra block", [](DepthImage& d) { d.extraSize = 7; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The copy shares pixels and extra block with the good image, so a change may touch the
        // descriptor's own fields but not what they point to.
        DepthImage bad = good;
        c.change(bad);
        process(camera, bad, 2);
    }
    // Both blocks are 8 bytes, a tag and a count. The second announces a face that would need 28,
    // and unlike a wrong tag this is answered with 5 and the source, not with 2.
    uint32_t otherTag[] = {0xFFF00002, 0}, oneFaceTooMany[] = {0xFFF00001, 1};
    DepthImage bad = good;
    bad.extraSize = 8;
    bad.extra = otherTag;
    process(camera, bad, 2);
    bad.extra = oneFaceTooMany;
    gallery = open(QVX_RENDER_ONLY);
    EXPECT_EQ(process(gallery, bad, 5), source());
}

TEST_F(App, SurvivesImagesWithoutMemory) {
    // The second image keeps its format and size and lacks only its memory, so checks of the sizes
    // alone would not stop it.
    ImageDesc empty = {}, noPlanes = photographs().main.desc;
    noPlanes.plane[0] = noPlanes.plane[1] = nullptr;
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    param.faceCount = 3;  // and no faces
    for (const ImageDesc* image : {&empty, &noPlanes})
        EXPECT_NE(QVX_BKIM_CalcDisparityData(camera, image, image, &param), 0u);
    // After two failed captures the handle must still take a good one, even though the face count
    // has no faces to point to.
    EXPECT_EQ(QVX_BKIM_CalcDisparityData(camera, &photographs().main.desc, &photographs().aux.desc, &param), 0u);
}
