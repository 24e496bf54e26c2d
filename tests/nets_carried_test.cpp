// The networks that the library carries: their descriptions, and that their weights see a person.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "nets/carried_nets.h"
#include "nets/optional/net_names.h"

namespace {

struct Carried {
    const char* name;
    NetBlobs blobs;
    size_t words, marker;
    std::vector<float> header;  // with the number of layers
    std::vector<std::string> inputs, outputs;
    size_t nameWords;
};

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
        size_t at = net.marker;
        ASSERT_EQ(words[at++], 0xAAAA);
        EXPECT_EQ(readNames(words, &at, net.nameWords), net.inputs);
        EXPECT_EQ(readNames(words, &at, net.nameWords), net.outputs);
        EXPECT_EQ(at, words.size());
    }
}

// A head, a neck and shoulders before a plain wall.
cv::Mat drawPortrait(int side, cv::Mat* truth) {
    cv::Mat picture(side, side, CV_8UC3, cv::Scalar(150, 165, 170));
    *truth = cv::Mat::zeros(side, side, CV_8UC1);
    const auto at = [&](double x, double y) { return cv::Point(int(x * side), int(y * side)); };
    const auto ellipse = [&](cv::Point centre, cv::Point size, cv::Scalar colour) {
        cv::ellipse(picture, centre, size, 0, 0, 360, colour, -1);
        cv::ellipse(*truth, centre, size, 0, 0, 360, 255, -1);
    };
    ellipse(at(.5, 1.02), at(.36, .36), {90, 50, 40});      // jacket
    ellipse(at(.5, .32), at(.17, .21), {30, 35, 45});       // hair
    ellipse(at(.5, .62), at(.07, .14), {120, 150, 200});    // neck
    ellipse(at(.5, .38), at(.135, .185), {135, 165, 215});  // face
    for (const double x : {.445, .555}) {
        ellipse(at(x, .36), at(.025, .012), {240, 240, 240});
        ellipse(at(x, .36), at(.011, .012), {40, 40, 50});
    }
    ellipse(at(.5, .47), at(.045, .012), {90, 90, 170});
    cv::GaussianBlur(picture, picture, {}, side / 200.);
    return picture;
}

double overlap(const cv::Mat& a, const cv::Mat& b) { return cv::countNonZero(a & b) / double(cv::countNonZero(a | b)); }

TEST(CarriedNets, findADrawnPerson) {
    for (const int32_t id : {kPhotoPersonNet, kVideoPersonNet}) {
        SCOPED_TRACE(id);
        NetRunner* runner = nullptr;
        const NetLoader loader = id == kPhotoPersonNet ? mcGetClSegNetLoader() : mcGetCpuSegNetLoader();
        ASSERT_EQ(netRunnerCreate(nullptr, id, loader, &runner), uint32_t(QVX_OK));
        cv::Mat truth;
        cv::Mat picture = drawPortrait(runner->width, &truth);
        if (id == kVideoPersonNet) cv::cvtColor(picture, picture, cv::COLOR_BGR2RGB);
        cv::Mat mask(picture.size(), CV_8UC1);
        for (int run = 0; run < 2; ++run) {
            ASSERT_EQ(netRunnerRun(runner, picture.data, 0, mask.data, 0), QVX_OK);
            EXPECT_GT(overlap(mask > 127, truth), 0.85);
        }
        netRunnerDestroy(&runner);
        EXPECT_EQ(runner, nullptr);
    }
}

}  // namespace
