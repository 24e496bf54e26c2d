// The portrait light against its formula, and what it answers.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <utility>

#include "platform/optional/forced_cpus.h"
#include "platform_picture.h"
#include "portrait/optional/light_image_tools.h"
#include "portrait/optional/lighting/backdrop_effect.h"
#include "portrait/optional/lighting/light_engine.h"

namespace {

// Checks the portrait light through its C-style context: create, set source, mask and mode, then
// process into an output picture. Light owns one context for the length of a test, and its
// process() makes those calls in order, so a test only has to supply the three pictures and
// compare pixels. Later tests leave out steps to see which answer code comes back. The last ones
// work below the context, on ShelumaParam and the crop, scale and clear functions that it is
// tested beside.
struct Light {
    Light() { EXPECT_EQ(Sheluma_Create(nullptr, 0, &context), 0u); }
    ~Light() { Sheluma_Destroy(context); }
    uint32_t process(const ImageDesc& source, const ImageDesc& mask, const ImageDesc& out) {
        Sheluma_SetSourceImage(context, &source);
        Sheluma_SetMaskImage(context, &mask);
        Sheluma_SetLightMode(context, kBackdropLight);
        return Sheluma_Process(context, &out);
    }
    ShelumaContext* context = nullptr;
};

}  // namespace

TEST(PortraitLight, KeepsTheSubjectAndDarkensTheRest) {
    for (const cv::Size size : {cv::Size(64, 48), cv::Size(1920, 1080), cv::Size(101, 75), cv::Size(1, 1)})
        for (const uint32_t format : {PIXFMT_NV12, PIXFMT_NV21}) {
            SCOPED_TRACE(size.width);
            Picture source(format, size.width, size.height, true, true),
                out(format, size.width, size.height, false, true);
            Plane mask = Plane::noise(size.width, size.height, 1, 3);
            const ImageDesc maskImage = {PIXFMT_GRAY, size.width, size.height, {mask.data()}, {mask.pitch}};
            Light light;
            ASSERT_EQ(light.process(source.desc, maskImage, out.desc), 0u);
            const auto alpha = [&](int x, int y) { return shelumaAlphaToneTable[mask.at(x, y)]; };
            // The shift divides by 256 while the factor ends at 255, so even a full factor loses a
            // level: 200 * 255 >> 8 is 199.
            const auto luma = [&](int x, int y, int) { return source.planes[0].at(x, y) * alpha(x, y) >> 8; };
            EXPECT_TRUE(out.planes[0].is(luma));
            if (size.width > 1) {
                EXPECT_TRUE(out.planes[1].is([&](int x, int y, int c) {
                    // One chroma pair covers 2 x 2 pixels and takes its factor from the upper left
                    // one. It fades towards the neutral 128, but the shift makes that 127: with a
                    // = 0, 128 * 255 >> 8 is 127.
                    const int a = alpha(2 * x, 2 * y);
                    return (source.planes[1].at(x, y, c) * a + 128 * (255 - a)) >> 8;
                }));
            }
            // Again, from what the first run left.
            std::fill_n(out.planes[0].row(0), size.width, 1);
            // Neither source, mask nor mode is set again, so the context must still have them. The
            // row of ones above shows that this run really writes.
            EXPECT_EQ(Sheluma_Process(light.context, &out.desc), 0u);
            EXPECT_TRUE(out.planes[0].is(luma));
        }
}

TEST(PortraitLight, TakesMasksOfOtherSizes) {
    Picture source(PIXFMT_NV21, 40, 20, true), out(PIXFMT_NV21, 40, 20, false);
    Plane mask(10, 5, 1, 255);
    // The left half of the mask is 0 and the right half 255. Enlarged four times, the border falls
    // at column 20, so columns 10 and 30 are well clear of any blending.
    for (int y = 0; y < 5; ++y) std::fill_n(mask.row(y), 5, 0);
    Light light;
    ASSERT_EQ(light.process(source.desc, {PIXFMT_GRAY, 10, 5, {mask.data()}, {mask.pitch}}, out.desc), 0u);
    for (int y = 0; y < 20; ++y) {
        EXPECT_EQ(out.planes[0].at(10, y), 0);
        // A factor of 255 already costs one level in the shift, hence a tolerance instead of
        // equality.
        EXPECT_NEAR(out.planes[0].at(30, y), source.planes[0].at(30, y), 2);
    }
}

TEST(PortraitLight, AnswersWhatItCantDo) {
    ShelumaContext* untouched = nullptr;
    // A refused creation must leave the caller's pointer as it was.
    EXPECT_EQ(Sheluma_Create(nullptr, 2, &untouched), 2u);
    EXPECT_EQ(untouched, nullptr);
    Picture out(PIXFMT_NV21, 8, 8, false);
    Light light;
    Sheluma_SetLightMode(light.context, kBackdropLight);
    // Source and mask were never set, which is answered with 5.
    EXPECT_EQ(Sheluma_Process(light.context, &out.desc), 5u);
    for (uint32_t mode : {0u, 1u, 2u, 41u, 43u}) {
        Sheluma_SetLightMode(light.context, mode);
        // The pictures are still missing here, yet the answer is 4, so the mode is judged before
        // the inputs.
        EXPECT_EQ(Sheluma_Process(light.context, &out.desc), 4u) << mode;
    }
    // Creation with 1 succeeds, but the context then answers 4 even in the mode that works for one
    // created with 0.
    ASSERT_EQ(Sheluma_Create(nullptr, 1, &untouched), 0u);
    Sheluma_SetLightMode(untouched, kBackdropLight);
    EXPECT_EQ(Sheluma_Process(untouched, &out.desc), 4u);
    Sheluma_Destroy(untouched);
    Sheluma_Destroy(nullptr);
}

// The resizer and the colour converter keep all processor cores on, so there are none until an effect asks for them.
TEST(PortraitLight, LeavesProcessorCoresOff) {
    // The process id keeps test processes that run at the same time out of each other's folder.
    const auto folder = std::filesystem::temp_directory_path() / ("qvx_light_" + std::to_string(::getpid()));
    for (int i = 0; i < 16; ++i) {
        const auto core = folder / ("cpu" + std::to_string(i));
        std::filesystem::create_directories(core);
        std::ofstream(core / "online") << '0';
    }
    // Opens the file anew at each call, so it sees what was written last.
    const auto state = [&] { return char(std::ifstream(folder / "cpu0" / "online").get()); };
    // The global keeps a bare pointer into the string of folder, so it has to be put back before
    // folder goes out of scope.
    const char* system = std::exchange(parallelEngineCpuFolder, folder.c_str());
    {
        Picture source(PIXFMT_NV21, 40, 20, true), out(PIXFMT_NV21, 40, 20, false);
        Plane mask(10, 5);
        Light light;
        EXPECT_EQ(light.process(source.desc, {PIXFMT_GRAY, 10, 5, {mask.data()}, {mask.pitch}}, out.desc), 0u);
        EXPECT_EQ(state(), '0');
        ShelumaParam param(nullptr, nullptr);
        // The first request for the resizer switches the cores on; a second one below must return
        // the same object. Leaving the block destroys param, and that must switch them off again.
        McvResize* resizer = param.getResizer();
        EXPECT_EQ(state(), '1');
        EXPECT_TRUE(resizer && param.getColorConverter());
        EXPECT_EQ(param.getResizer(), resizer);
    }
    EXPECT_EQ(state(), '0');
    parallelEngineCpuFolder = system;
    std::filesystem::remove_all(folder);
}

TEST(PortraitLight, EffectsDrawInColours) {
    Picture source(PIXFMT_NV21, 40, 20, true), out(PIXFMT_BGR24, 40, 20, false);
    ShelumaParam param(nullptr, nullptr);
    param.setSource(&source.desc);
    ImageDesc drawing;
    param.setOutput(&source.desc);
    // The output is NV21 here, so the drawing has to be a separate BGR24 picture. Filling all 20
    // rows by their pitch shows that its memory is large enough.
    ASSERT_EQ(param.getOutputBgr24(&drawing), 0u);
    EXPECT_EQ(drawing.format, PIXFMT_BGR24);
    std::fill_n(drawing.plane[0], 20 * drawing.pitch[0], 1);
    param.setOutput(&out.desc);
    ASSERT_EQ(param.getOutputBgr24(&drawing), 0u);
    // An output that is BGR24 already is drawn on directly, without a picture in between.
    EXPECT_EQ(drawing.plane[0], out.desc.plane[0]);
}

TEST(PortraitLight, ViewsAndScaling) {
    Picture source(PIXFMT_NV21, 20, 12, true);
    ImageDesc view;
    const FaceRect area = {3, 5, 11, 9};
    EXPECT_EQ(shelumaCropImage(&view, &source.desc, &area), 0u);
    EXPECT_EQ(view.plane[0], source.planes[0].row(5) + 3);
    // The view points into the source instead of copying. Chroma row 5 / 2 is 2, and column 3 goes
    // down to 2 so that the view starts on a whole pair.
    EXPECT_EQ(view.plane[1], source.planes[1].row(2) + 2);
    // Both sides in one number: 11 - 3 = 8 wide and 9 - 5 = 4 high give 84.
    EXPECT_EQ(view.width * 10 + view.height, 84);

    Plane two(2, 2, 3), three(3, 2, 3);
    for (int y = 0; y < 2; ++y) two.row(y)[3] = 255;
    const ImageDesc from = {PIXFMT_RGB24, 2, 2, {two.data()}, {two.pitch}};
    ImageDesc to = {PIXFMT_RGB24, 3, 2, {three.data()}, {three.pitch}};
    EXPECT_EQ(shelumaConvertScale(nullptr, nullptr, nullptr, &from, &to), 0u);
    // Only the first channel of the right pixel is set. Exact interpolation would give 0, 127.5
    // and 255, so 125 and 252 pin down the scaler's own rounding.
    EXPECT_TRUE(three.is([](int x, int, int c) { return c ? 0 : x == 0 ? 0 : x == 1 ? 125 : 252; }));

    Picture smaller(PIXFMT_NV12, 10, 6, false);
    EXPECT_EQ(shelumaConvertScale(nullptr, nullptr, nullptr, &source.desc, &smaller.desc), 0u);
    EXPECT_NE(smaller.planes[1].at(3, 2), Picture::kOld);
    ImageDesc packed = {PIXFMT_YUYV, 4, 4, {}, {}};
    // The packed picture has no planes, so both refusals must come before any pixel is read. With
    // different sizes the answer is 3, with equal sizes it is 2.
    EXPECT_EQ(shelumaConvertScale(nullptr, nullptr, nullptr, &packed, &to), 3u);
    packed.width = 3;
    packed.height = 2;
    EXPECT_EQ(shelumaConvertScale(nullptr, nullptr, nullptr, &packed, &to), 2u);
    EXPECT_EQ(shelumaClearImage(&source.desc, 9), 0u);
    EXPECT_TRUE(source.planes[1].is([](int, int, int) { return 9; }));
}
