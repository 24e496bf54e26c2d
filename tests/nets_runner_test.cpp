// The network runner around small networks whose answers are known.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nets/optional/net_names.h"

namespace {

// Networks of one layer that weighs the input planes; the loaders below can't carry anything along.
std::vector<float> weightsOfNet;

// Copies the terminating zero too, hence strlen + 1; all other fields of the entry stay zero. The
// name has to fit szImgName.
DeviceNetInput inputNamed(const char* name, uint32_t format) {
    DeviceNetInput input = {};
    std::copy_n(name, strlen(name) + 1, input.szImgName);
    input.enPixelFormat = format;
    return input;
}

// Takes three planes, 0 to 1.
uint32_t loadPhotoNet(NetRunner* runner) {
    // One convolution with a 1x1 window and two outputs, so weightsOfNet needs 8 numbers: three
    // plane weights for each output, then the two biases. The vector is read while the loader
    // runs, so a test has to fill it before it makes its Runner.
    NetWriter net(NetForm::Cpu, weightsOfNet);
    net.output("out", net.convolve(net.input("in", 3, 320), 1, 2));
    // The test below feeds bytes and expects the network to see byte / 255.
    runner->scale = 255;
    strcpy(runner->inputName[0], "in");
    strcpy(runner->outputName, "out");
    runner->net = createCpuNet(net.finish(), {inputNamed("in", PIXEL_R_G_B)});
    return QVX_OK;
}

// Takes bytes, and the mask of the run before.
uint32_t loadVideoNet(NetRunner* runner) {
    // Four planes go in, three of the picture and one of the last mask, so weightsOfNet needs 10
    // numbers here: 2 x 4 weights and two biases.
    NetWriter net(NetForm::Cpu, weightsOfNet);
    const NetMap picture = net.input("in", 3, 160), last = net.input("last", 1, 160);
    net.output("out", net.convolve(net.concat({picture, last}), 1, 2));
    strcpy(runner->inputName[0], "in");
    strcpy(runner->inputName[1], "last");
    strcpy(runner->outputName, "out");
    runner->net = createCpuNet(net.finish(), {inputNamed("in", PIXEL_RGB), inputNamed("last", PIXEL_GRAY)});
    return QVX_OK;
}

// The first network takes the first plane for the background, the second one answers a quarter everywhere.
uint32_t loadTwoNets(NetRunner* runner) {
    // Output 0 is the first plane, output 1 is constantly 0.
    NetWriter first(NetForm::Cpu, std::vector<float>{1, 0, 0, 0, 0, 0, 0, 0});
    first.output("out", first.convolve(first.input("small", 3, 112), 1, 2));
    // Four weights of 0 and a bias of 0.25: the answer doesn't depend on the picture or on the
    // trimap.
    NetWriter second(NetForm::Cpu, std::vector<float>{0, 0, 0, 0, .25f});
    const NetMap picture = second.input("in", 3, 448), trimap = second.input("trimap", 1, 448);
    second.output("matte", second.convolve(second.concat({picture, trimap}), 1, 1));
    // The two networks differ in input size, 112 and 448 a side; the test's picture has the size
    // of the second.
    runner->firstWidth = runner->firstHeight = 112;
    // Name 0 belongs to the first network, names 1 and 2 to the second; they have to match the
    // names given to the writers and to inputNamed.
    strcpy(runner->inputName[0], "small");
    strcpy(runner->inputName[1], "in");
    strcpy(runner->inputName[2], "trimap");
    strcpy(runner->outputName, "out");
    strcpy(runner->secondOutputName, "matte");
    runner->net = createCpuNet(first.finish(), {inputNamed("small", PIXEL_R_G_B)});
    runner->secondNet =
        createCpuNet(second.finish(), {inputNamed("in", PIXEL_R_G_B), inputNamed("trimap", PIXEL_R_G_B)});
    return QVX_OK;
}

// Owns the runner it creates. A copy would hold the same pointer and destroy it a second time, so
// pass it by reference.
struct Runner {
    // Runs in the body, after net has got its nullptr, so that a refused creation can be told by a
    // null net.
    Runner(int32_t id, NetLoader loader) { status = netRunnerCreate(nullptr, id, loader, &net); }
    ~Runner() { netRunnerDestroy(&net); }
    NetRunner* net = nullptr;
    uint32_t status;
};

TEST(NetRunner, photoMaskStretchesThePersonsScore) {
    // The mask starts at 99, a value that shows up in the count below if a pixel isn't written.
    std::vector<uint8_t> picture(3 * 320 * 320), mask(320 * 320, 99);
    // The bytes wrap from 255 to 0. As 3 and 256 have no common factor, every third byte still
    // goes through all 256 values.
    std::iota(picture.begin(), picture.end(), uint8_t(0));  // every byte value is in each plane

    // Equal outputs give one score for the whole picture, so lowest and highest are the same and
    // there is no range to stretch; the mask has to be 0.
    weightsOfNet = {0, 0, 0, 0, 0, 0, 2, 2};  // both outputs constant
    Runner flat(kPhotoPersonNet, loadPhotoNet);
    ASSERT_EQ(flat.status, uint32_t(QVX_OK));
    ASSERT_EQ(netRunnerRun(flat.net, picture.data(), 0, mask.data(), 0), QVX_OK);
    EXPECT_EQ(std::count(mask.begin(), mask.end(), 0), 320 * 320);

    weightsOfNet = {0, 0, 0, 3, 0, 0, 0, -1};  // 0, and three times the first byte less 1
    Runner score(kPhotoPersonNet, loadPhotoNet);
    ASSERT_EQ(netRunnerRun(score.net, picture.data(), 0, mask.data(), 0), QVX_OK);
    // Softmax of the two outputs 0 and 3 * byte / 255 - 1, for the second one. Byte 0 gives about
    // 0.269, byte 255 about 0.881.
    const auto likely = [](int byte) { return 1 / (1 + std::exp(1 - 3 * byte / 255.)); };
    // The stretch sends 0.269 to 0 and 0.881 to 255. The offset of .5 and the tolerance of .51
    // accept a value whose fraction is cut off: byte 128 gives 147.9, and the mask holds 147.
    for (size_t i = 0; i < mask.size(); ++i)
        ASSERT_NEAR(mask[i], 255 * (likely(picture[3 * i]) - likely(0)) / (likely(255) - likely(0)) - .5, .51) << i;
}

TEST(NetRunner, videoRunsSeeTheMaskOfTheRunBefore) {
    weightsOfNet = {0, 0, 0, 0, 1, 0, 0, 1, 100, 0};  // the person: first byte + last mask, against 100
    Runner runner(kVideoPersonNet, loadVideoNet);
    ASSERT_EQ(runner.status, uint32_t(QVX_OK));
    std::vector<uint8_t> picture(3 * 160 * 160, 100);
    // One below the background's 100, so only this pixel loses; all others tie with it.
    picture[0] = 99;
    std::vector<float> scores(2 * 160 * 160);
    // In the first run the last mask counts as 0, so a tied pixel scores 100 + 0. That tie leaves
    // 127 in the mask, half of 255, and the second run gives 100 + 127 = 227.
    for (const float expected : {100.f, 227.f}) {
        ASSERT_EQ(netRunnerRunVideo(runner.net, picture.data(), 0, scores.data(), 0), uint32_t(QVX_OK));
        EXPECT_EQ(scores[0], 100.f);
        // The scores are two planes, background then person. This pixel stays at 99 in the second
        // run too, so the mask kept for it is 0.
        EXPECT_EQ(scores[160 * 160], 99.f);
        EXPECT_EQ(scores[160 * 160 + 1], expected);
    }
}

TEST(NetRunner, aSecondNetworkSettlesWhatTheFirstLeavesOpen) {
    Runner runner(18, loadTwoNets);
    ASSERT_EQ(runner.status, uint32_t(QVX_OK));
    std::vector<uint8_t> picture(3 * 448 * 448, 0), mask(448 * 448);
    // White on the right gives the first network a high background score there; the black left
    // half is what remains as the subject.
    for (int y = 0; y < 448; ++y)  // the subject on the left
        for (int x = 224; x < 448; ++x) picture[3 * (y * 448 + x)] = 255;
    ASSERT_EQ(netRunnerRun(runner.net, picture.data(), 0, mask.data(), 0), QVX_OK);
    const uint8_t* row = &mask[200 * 448];
    EXPECT_EQ(row[100], 255);
    // Column 224 is the edge between the halves, where the second network's answer counts: 0.25 *
    // 255 = 63.75, cut to 63. Columns 100 and 350 lie far from the edge and keep the first
    // network's verdict.
    EXPECT_EQ(row[224], 63);
    EXPECT_EQ(row[350], 0);
}

TEST(NetRunner, regionsAreCutToTheInput) {
    weightsOfNet = {0, 0, 0, 0, 0, 0, 0, 0};
    Runner runner(kPhotoPersonNet, loadPhotoNet);
    // Left, top, right, bottom, with the last column and row included. The first is cut to columns
    // 0 to 1 and rows 318 to 319; the second starts at column 320, just past the input, and adds
    // nothing.
    FaceRect rects[11] = {{-5, 318, 1, 400}, {320, 0, 330, 10}};
    RegionList regions = {2, rects};
    EXPECT_EQ(netRunnerSetRegions(runner.net, &regions), uint32_t(QVX_OK));
    // A reference to the runner's own mask, so the checks after each call see its new state.
    const Buffer<uint8_t>& mask = runner.net->regionMask;
    EXPECT_EQ(std::count(mask.begin(), mask.end(), 255), 4);  // two columns of the last two rows
    EXPECT_EQ(mask[319 * 320 + 1], 255);
    // The array really has 11 entries, so it is the count alone that is refused. The regions set
    // before stay in place.
    regions.count = 11;
    EXPECT_EQ(netRunnerSetRegions(runner.net, &regions), uint32_t(QVX_BAD_ARGUMENT));
    EXPECT_EQ(runner.net->regionCount, 2);
    // Zero regions are a valid request and clear the mask.
    regions.count = 0;
    EXPECT_EQ(netRunnerSetRegions(runner.net, &regions), uint32_t(QVX_OK));
    EXPECT_EQ(std::count(mask.begin(), mask.end(), 0), 320 * 320);
}

// 77 is a status of the test's own, so finding it in the result means that the loader's answer was
// passed on unchanged.
uint32_t refuseToLoad(NetRunner*) { return 77; }
uint32_t loadNothing(NetRunner*) { return QVX_OK; }

TEST(NetRunner, refusesWhatItCannotRun) {
    // These ids are turned down with the runner's own status; a 77 would mean that the loader's
    // answer had decided.
    for (const int32_t id : {0, -1, 2001}) EXPECT_EQ(Runner(id, refuseToLoad).status, uint32_t(QVX_BAD_ARGUMENT)) << id;
    const Runner refused(kPhotoPersonNet, refuseToLoad);
    EXPECT_EQ(refused.status, 77u);
    EXPECT_EQ(refused.net, nullptr);

    std::vector<uint8_t> picture(3 * 400 * 400), mask(400 * 400);
    // The loader reports success but sets no network, so the failure has to come from the run.
    Runner empty(kPhotoPersonNet, loadNothing);
    EXPECT_NE(netRunnerRun(empty.net, picture.data(), 0, mask.data(), 0), QVX_OK);
    EXPECT_EQ(netRunnerRun(empty.net, nullptr, 0, mask.data(), 0), QVX_BAD_ARGUMENT);
    // No regions were set for this id before the run.
    Runner needsRegions(1, loadNothing);
    EXPECT_EQ(netRunnerRun(needsRegions.net, picture.data(), 0, mask.data(), 0), QVX_BAD_ARGUMENT);
    Runner unknown(21, loadNothing);
    EXPECT_EQ(netRunnerRun(unknown.net, picture.data(), 0, mask.data(), 0), QVX_BAD_ARGUMENT);
}

}  // namespace
