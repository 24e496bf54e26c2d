// Senseless but well-formed calibrations, from the record to the maps, through a capture and back: each ends in a
// status, and nothing touches memory outside the images. Run it under the sanitizers.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

#include "calib/optional/geometry_tools.h"
#include "calib/remap.h"
#include "calib/splat.h"

namespace {

// The odd picture size makes the halved chroma plane round down, and the work size is not an exact
// fraction of it.
constexpr int kPictureW = 403, kPictureH = 301, kWorkW = 100, kWorkH = 76;

CaliRecord oddRecord(std::mt19937& random) {
    CaliRecord record = {};
    float values[30] = {};
    // Takes the generator's raw output, whose sequence the C++ standard fixes, rather than a
    // library distribution, whose results may differ between implementations.
    auto below = [&](int n) { return int(random() % unsigned(n)); };
    // Gives a number from -1 to 1, as the generator reaches just under 2^32 and is divided by
    // 2^31.
    auto one = [&] { return float(random()) / 2147483648.0f - 1; };
    // A sound calibration first.
    values[3] = -10;
    // The second camera's lens and size values lie 8 places after the first one's, its focal
    // lengths and centre 4 places after.
    for (int camera : {0, 1}) {
        values[8 + 8 * camera] = 100 * kPictureW;
        values[9 + 8 * camera] = 100 * kPictureH;
        values[22 + 4 * camera] = values[23 + 4 * camera] = 300;
        values[24 + 4 * camera] = kPictureW / 2.0f;
        values[25 + 4 * camera] = kPictureH / 2.0f;
    }
    constexpr float kInf = std::numeric_limits<float>::infinity(), kMost = std::numeric_limits<float>::max();
    const float absurd[] = {0, -1, 1e-40f, 1e9f, -1e9f, kMost, kInf, -kInf, NAN};
    // Spoils one to four values, perhaps the same one twice. A third of the changes put in an
    // absurd number. The rest either add up to 1000 in size or scale by a factor between -1 and 3.
    for (int n = 1 + below(4); n > 0; --n) {
        float& value = values[below(30)];
        value = below(3) == 0 ? absurd[below(9)]
                : below(2)    ? value + one() * std::pow(10.0f, float(below(6)) - 2)
                              : value * (1 + 2 * one());
    }
    std::memcpy(&record, values, sizeof record);
    return record;
}

TEST(OddCalibrations, EndInAStatus) {
    // Planes of their own, without a byte to spare.
    std::vector<uint8_t> luma1(kPictureW * kPictureH, 90), luma2(kPictureW * kPictureH, 120);
    // 402 bytes in each of 150 rows, exactly what the picture of 403 x 301 needs.
    std::vector<uint8_t> chroma1(kPictureW / 2 * 2 * (kPictureH / 2), 128);
    ImageDesc main = {}, aux = {};
    imgDescNV21FromPlanes(&main, luma1.data(), 0, chroma1.data(), 0, kPictureH, kPictureW);
    imgDescNV21FromPlanes(&aux, luma2.data(), 0, chroma1.data(), 0, kPictureH, kPictureW);
    RectificationMaps maps;
    LensDistortion distortion;
    std::mt19937 random(3);
    int rectified = 0;
    for (int i = 0; i < 500; ++i) {
        SCOPED_TRACE(i);
        const CaliRecord record = oddRecord(random);
        distortion.enabled = i % 3 == 0;
        const RectifyParams params = {38, kPictureW, kPictureH, 1, kPictureW, kPictureH, 1, {0, 0, 0}};
        RectifyCalib calib = caliRectifyFromRecord(record);
        caliPrepareRectCalib(calib, params, &calib);

        // Odd rounds take the stereo path, which chooses its own output size; even rounds keep the
        // work size.
        const bool stereo = i % 2;
        uint32_t width = kWorkW, height = kWorkH;
        if (stereo) {
            // The size is worked out from a calibration scaled to the work view, while the setup
            // below takes the unscaled one.
            const RectifyCalib working = caliScaleRectCalib(calib, float(kWorkW) / kPictureW);
            if (caliRectifiedSize(&working, kWorkW, kWorkH, &width, &height) != 0) continue;
            // The images below are allocated at this size, so a senseless calibration must not
            // make it grow without limit.
            ASSERT_LE(std::max(width, height), 4u * kWorkW);
            if (caliSetupRectifyB(&maps, kPictureW, kPictureH, kPictureW, kPictureH, int(width), int(height), kWorkW,
                                  kWorkH, &calib, 10, &distortion) != 0)
                continue;
        } else {
            caliSetupRectifyA2(&maps, kPictureW, kPictureH, kPictureW, kPictureH, kWorkW, kWorkH, &calib, &distortion);
        }
        maps.mapsReady = true;
        const int w = int(width), h = int(height);
        cv::Mat luma(h, w, CV_8U), second(h, w, CV_8U), chroma(h / 2, w / 2, CV_8UC2);
        const uint32_t status =
            (stereo ? caliRemapPairB : caliRemapPairA)(&maps, &main, &aux, luma, second, chroma, nullptr);
        ASSERT_TRUE(status == 0 || status == 5);

        // Dividing by 2 first gives both paths each orientation: rounds 0 and 1 use 0 degrees,
        // rounds 2 and 3 use 90.
        const int orientation = i / 2 % 4 * 90;
        // At 90 and 270 degrees the output lies on its side, so width and height change places.
        const cv::Size size = orientation % 180 ? cv::Size(h, w) : cv::Size(w, h);
        cv::Mat a(size, CV_8U, 1), wide(size, CV_32S, cv::Scalar(1)), b(size, CV_8U, 1), c(size, CV_8U, 1);
        ASSERT_EQ(caliSplatBackA(&maps, &a, &wide, &b, &c, orientation), 0u);
        rectified += status == 0;
    }
    // Guards against a run in which nearly every calibration is refused and the remapping is
    // hardly exercised.
    EXPECT_GT(rectified, 150);
}

}  // namespace
