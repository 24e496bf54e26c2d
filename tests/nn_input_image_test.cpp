// How caller images become feature maps.
#include <gtest/gtest.h>

#include "nn/layers/input_image.h"
#include "nn_network.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Runs packed pixels through a network that only hands its input on.
struct Conversion {
    uint32_t format;
    // The slot the image has to fill. It must not have number 13, which run gives to the copy.
    Tensor planes;
    int width, height, channels;  // of the image
    Floats mean = {}, norm = {};
    uint32_t shape = 0;

    // Returns the status of building or of running, whichever fails first. The mean and norm lists
    // belong to this object, which has to outlive the run because the entry only gets pointers to
    // them.
    uint32_t run(Bytes pixels, Floats* result, uint32_t type = MCNN_UINT8) const {
        Network net;
        Tensor copy = planes;
        copy.number = 13;
        net.input("x", planes);
        // A reshape to the same shape, so the result is exactly what the conversion wrote.
        net.code(LAYER_RESHAPE).in(planes).out(::result(copy));
        // Has to be set before build. An empty list switches its step off through the flag.
        net.describe = [&](SuperNetInpImgInf& entry) {
            entry.enPixelFormat = format;
            entry.iIsSubMean = !mean.empty();
            entry.iIsNorm = !norm.empty();
            entry.enMeanNormShape = shape;
            entry.pfMean = mean.data();
            entry.pfNorm = norm.data();
        };
        const uint32_t status = net.build();
        if (status) return status;
        McnnRunRecord record = {};
        record.iInpImgNum = record.iOutImgNum = 1;
        McnnNetImage& image = record.inputs[0];
        // One letter is enough, the zeroed record ends the name.
        image.szImgName[0] = 'x';
        image.enDataType = type;
        image.iImgChnl = channels;
        image.iImgWth = width;
        image.iImgHgt = height;
        image.pvImgData = pixels.data();
        // Sized by the slot, not by the image; -99 marks values that were never written.
        result->assign(planes.size(), -99.f);
        record.outputs[0] = Network::image(net.outputs[0], *result);
        // Calls the runtime directly instead of Network::run, so that the image record can be
        // filled in by hand, wrong values included.
        return mcForwardNets(&net.net, 1, &record);
    }
};

TEST(InputImage, Formats) {
    struct {
        uint32_t format;
        int channels;
        Floats expected;
    } cases[] = {{PIXEL_RGB, 3, {1, 4, 2, 5, 3, 6}},
                 {PIXEL_BGR, 3, {1, 4, 2, 5, 3, 6}},
                 {PIXEL_GRAY, 1, {1, 2}},
                 {PIXEL_RGBA, 4, {1, 5, 2, 6, 3, 7, 4, 8}},
                 {PIXEL_R_G_B, 3, {1, 2, 3, 4, 5, 6}},
                 {PIXEL_TO_RGB | PIXEL_BGR, 3, {3, 6, 2, 5, 1, 4}},
                 {PIXEL_TO_BGR | PIXEL_RGB, 3, {3, 6, 2, 5, 1, 4}},
                 {PIXEL_TO_RGB | PIXEL_GRAY, 1, {1, 2, 1, 2, 1, 2}},
                 {PIXEL_TO_RGB | PIXEL_RGBA, 4, {1, 5, 2, 6, 3, 7}},
                 {PIXEL_TO_BGR | PIXEL_RGBA, 4, {3, 7, 2, 6, 1, 5}}};
    // Two pixels in one row. As RGB they are (1, 2, 3) and (4, 5, 6), so the planes are 1 4, 2 5
    // and 3 6. Without a target format the channels keep their order, even for BGR.
    for (const auto& c : cases) {
        Floats planes;
        const Tensor slot = map(12, int(c.expected.size()) / 2, 1, 2);
        ASSERT_EQ((Conversion{c.format, slot, 2, 1, c.channels}).run({1, 2, 3, 4, 5, 6, 7, 8}, &planes), 0u)
            << c.format;
        EXPECT_EQ(planes, c.expected) << c.format;
    }
    Floats gray;
    ASSERT_EQ((Conversion{PIXEL_TO_GRAY | PIXEL_RGB, map(12, 1, 1, 4), 4, 1, 3})
                  .run({255, 255, 255, 1, 1, 1, 0, 1, 0, 200, 0, 0}, &gray),
              0u);
    // Fractions are dropped: a green of 1 alone gives 0. Red 200 gives 60.
    EXPECT_EQ(gray, (Floats{255, 1, 0, 60}));
    // The same bytes as the last pixel above, but now 200 is blue and weighs much less.
    ASSERT_EQ((Conversion{PIXEL_TO_GRAY | PIXEL_BGR, map(12, 1, 1, 1), 1, 1, 3}).run({200, 0, 0}, &gray), 0u);
    EXPECT_EQ(gray, (Floats{22}));
}

TEST(InputImage, MeanThenScale) {
    const Tensor slot = map(12, 3, 1, 1);
    // One value for each channel. The mean goes first: (0 - 128) * 2 = -256, (2 - 1) * 3 = 3, (8 -
    // 0) * 0.5 = 4.
    const Floats mean = {128, 1, 0}, norm = {2, 3, 0.5f};
    Floats planes;
    ASSERT_EQ((Conversion{PIXEL_RGB, slot, 1, 1, 3, mean, norm}).run({0, 2, 8}, &planes), 0u);
    EXPECT_EQ(planes, (Floats{-256, 3, 4}));
    ASSERT_EQ((Conversion{PIXEL_RGB, slot, 1, 1, 3, mean}).run({0, 2, 8}, &planes), 0u);
    EXPECT_EQ(planes, (Floats{-128, 1, 8}));
    // Shapes 2 and 3 are both refused, each with its own status.
    EXPECT_EQ((Conversion{PIXEL_RGB, slot, 1, 1, 3, mean, norm, 2}).run({0, 2, 8}, &planes), 0x364u);
    EXPECT_EQ((Conversion{PIXEL_RGB, slot, 1, 1, 3, mean, norm, 3}).run({0, 2, 8}, &planes), 0x1004u);
}

TEST(InputImage, ResizeKeepsBrightEdges) {
    Floats planes;
    ASSERT_EQ((Conversion{PIXEL_GRAY, map(12, 1, 2, 4), 2, 2, 1}).run({255, 0, 255, 0}, &planes), 0u);
    // Output centres fall at -0.25, 0.25, 0.75 and 1.25 of the source. The outer two take the edge
    // pixel; the inner ones give 255 * 0.75 = 191.25 and 63.75, rounded to 191 and 64.
    EXPECT_EQ(planes, (Floats{255, 191, 64, 0, 255, 191, 64, 0}));

    // Halving takes the mean of two by two pixels, each channel by itself.
    Bytes pixels;
    // Red grows with the column, green with the row and blue is constant, so mixed channels or
    // directions would show.
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 8; ++x) pixels.insert(pixels.end(), {uint8_t(10 * x), uint8_t(20 * y), uint8_t(100)});
    ASSERT_EQ((Conversion{PIXEL_RGB, map(12, 3, 3, 4), 8, 6, 3}).run(pixels, &planes), 0u);
    for (int i = 0; i < 12; ++i) {
        // Columns 0 and 1 hold 0 and 10, mean 5; each output column is 20 further. Green likewise
        // starts at the mean of 0 and 20 and grows by 40 a row.
        EXPECT_NEAR(planes[i], 5 + 20 * (i % 4), 1);
        EXPECT_NEAR(planes[12 + i], 10 + 40 * (i / 4), 1);
        EXPECT_NEAR(planes[24 + i], 100, 1);
    }
}

TEST(InputImage, RefusesImagesThatDontFit) {
    Floats planes;
    const Tensor slot = map(12, 3, 2, 2);
    // More bytes than the largest image below needs, so the refusals are about the description and
    // not the buffer.
    const Bytes pixels(64);
    EXPECT_EQ((Conversion{PIXEL_RGB, slot, 2, 2, 1}).run(pixels, &planes), 0x244u);       // a gray image
    EXPECT_EQ((Conversion{PIXEL_RGBA, slot, 2, 2, 4}).run(pixels, &planes), 0x244u);      // a plane too many
    // Interleaved images are resized to the slot, as the test above shows, but separate planes
    // have to match it.
    EXPECT_EQ((Conversion{PIXEL_R_G_B, slot, 3, 2, 3}).run(pixels, &planes), 0x244u);     // planes of another size
    EXPECT_EQ((Conversion{PIXEL_R_G_B, slot, 2, 2, 3}).run(pixels, &planes, 7), 0x244u);  // elements of no type
    EXPECT_EQ((Conversion{99, slot, 2, 2, 3}).run(pixels, &planes), 0x244u);              // no such format
    EXPECT_EQ((Conversion{PIXEL_RGB, slot, 1, 9, 3}).run(pixels, &planes), 0x264u);       // too narrow to resize
}

}  // namespace
