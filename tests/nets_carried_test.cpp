// The networks that the library carries: their descriptions, and that their weights see a person.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "drawn_person.h"
#include "nets/carried_nets.h"
#include "nets/net_runner.h"

namespace {

// Holds the descriptions of three networks to their fixed form and runs two of them on a drawn
// person. A description is a row of floats: seven header words, the last of which counts the
// layers, then the layers, one marker, and the lists of input and output names. The first test
// walks that row and has to land exactly on its end; the second feeds a rendered scene to a runner
// and compares the mask with the drawing's own.
struct Carried {
    const char* name;
    NetBlobs blobs;
    size_t words, marker;
    std::vector<float> header;  // with the number of layers
    std::vector<std::string> inputs, outputs;
    size_t nameWords;
};

// Reads a count, then for each name one word that is skipped and nameWords words of two
// characters, low byte first: "da" is 100 + 97 * 256 = 24932. Zero bytes are padding. The position
// ends up behind the list, where the next call goes on.
std::vector<std::string> readNames(const std::vector<float>& words, size_t* at, size_t nameWords) {
    std::vector<std::string> names(size_t(words.at(*at)));
    ++*at;
    for (std::string& name : names) {
        for (size_t i = 1; i <= nameWords; ++i)
            for (const int c : {int(words.at(*at + i)) & 255, int(words.at(*at + i)) >> 8})
                if (c) name += char(c);
        *at += 1 + nameWords;
    }
    return names;
}

TEST(CarriedNets, descriptionsHaveTheirFixedForm) {
    const Carried nets[] = {
        {"video", videoPersonNet(), 2919, 2883, {1, 1, 1, 31, 0, 3, 138}, {"data", "premask"}, {"3out"}, 10},
        {"photo",
         photoPersonNet(NetForm::Gpu),
         2413,
         2376,
         {1, 1, 13, 41, 0, 0, 113},
         {"input_1"},
         {"conv2d_1/BiasAdd"},
         16},
        {"subject",
         subjectNet(NetForm::Gpu),
         1916,
         1862,
         {1, 1, 1, 1, 0, 0, 93},
         {"data"},
         {"layer50-conv", "layer62-conv"},
         16},
    };
    for (const Carried& net : nets) {
        SCOPED_TRACE(net.name);
        const std::vector<float>& words = net.blobs.description;
        ASSERT_EQ(words.size(), net.words);
        EXPECT_EQ(std::vector<float>(words.begin(), words.begin() + 7), net.header);
        // Readers find the layers and the end by looking at every word.
        size_t codes = 0, markers = 0;
        for (size_t i = 7; i < words.size(); ++i) {
            codes += (int(words[i]) & 0xFF00) == kLayerCodes;
            markers += words[i] == 0xAAAA;
        }
        EXPECT_EQ(codes, size_t(net.header[6]));
        EXPECT_EQ(markers, 1u);
        // For the subject network, 1862 plus the marker, 1 + 17 words of inputs and 1 + 2 * 17 of
        // outputs make 1916, its size.
        size_t at = net.marker;
        ASSERT_EQ(words[at++], 0xAAAA);
        EXPECT_EQ(readNames(words, &at, net.nameWords), net.inputs);
        EXPECT_EQ(readNames(words, &at, net.nameWords), net.outputs);
        EXPECT_EQ(at, words.size());
    }
}

// Shared area over joint area. Two empty masks give NaN, which fails the comparison.
double overlap(const cv::Mat& a, const cv::Mat& b) { return cv::countNonZero(a & b) / double(cv::countNonZero(a | b)); }

TEST(CarriedNets, findADrawnPerson) {
    const struct {
        const char* name;
        int32_t id;
        NetLoader loader;
        double leastOverlap;  // today's weights reach 0.98 and 0.94, newly trained ones may find a little less
    } nets[] = {{"photo", kPhotoPersonNet, loadPhotoPersonNet, 0.96},
                {"video", kVideoPersonNet, loadVideoPersonNet, 0.88}};
    for (const auto& net : nets) {
        SCOPED_TRACE(net.name);
        NetRunner* runner = nullptr;
        ASSERT_EQ(netRunnerCreate(nullptr, net.id, net.loader, &runner), uint32_t(QVX_OK));
        scene::Scene portrait = wall(runner->width, runner->height, {90, 90, 90});
        const float unit = float(runner->width) / 400;
        addPerson(portrait, 0.7f * unit, -20 * unit, 60 * unit);
        const scene::Capture drawn = scene::render(portrait);
        cv::Mat picture = drawn.main;
        if (net.id == kVideoPersonNet) cv::cvtColor(picture, picture, cv::COLOR_BGR2RGB);
        cv::Mat mask(picture.size(), CV_8UC1);
        // The second run shows that what the first one left in the runner doesn't spoil the mask.
        for (int run = 0; run < 2; ++run) {
            ASSERT_EQ(netRunnerRun(runner, picture.data, 0, mask.data, 0), QVX_OK);
            EXPECT_GT(overlap(mask > 127, peopleOf(drawn)), net.leastOverlap);
        }
        netRunnerDestroy(&runner);
        EXPECT_EQ(runner, nullptr);
    }
}

}  // namespace
