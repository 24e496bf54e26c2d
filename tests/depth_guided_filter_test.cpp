// The guided filter against its definition, computed plainly in double precision.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "depth/guided_filter.h"

namespace {

// Checks the library's guided filter against a reference that solves the regression of each window
// directly. textured makes repeatable guides and sources, expected computes one plane from the
// definition, and describe wraps a matrix for the calls. The first test splits the source into
// planes, computes each by itself and compares the merged result with the library's, run without a
// pool and with two different ones. The second goes through arguments that must be refused and
// ends with a call that works on the same context.
cv::Mat textured(int rows, int cols, int type, int seed) {
    cv::Mat image(rows, cols, type);
    cv::RNG random(static_cast<uint64_t>(seed));
    random.fill(image, cv::RNG::UNIFORM, 0, 256);
    cv::GaussianBlur(image, image, {}, 2);
    // The blur flattens the noise towards its mean; stretching it back to the full range gives the
    // filter some contrast to follow.
    cv::normalize(image, image, 0, 255, cv::NORM_MINMAX);
    image(cv::Rect(cols / 2, 0, cols - cols / 2, rows)) *= 0.4;  // an edge
    return image;
}

// A radius of r means a window of 2r + 1 pixels, and the border pixels are repeated outwards, so
// the reference and the filter have to agree at the edges too.
cv::Mat mean(const cv::Mat& plane, int radius) {
    cv::Mat out;
    cv::blur(plane, out, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, cv::BORDER_REPLICATE);
    return out;
}

cv::Mat resized(const cv::Mat& plane, cv::Size size) {
    cv::Mat out;
    cv::resize(plane, out, size, 0, 0, cv::INTER_LINEAR);
    return out;
}

// One plane, guided by one or three.
cv::Mat expected(const cv::Mat& guide, const cv::Mat& src, int radius, double eps, int subsample) {
    std::vector<cv::Mat> full, I;
    cv::split(guide, full);
    // Integer division drops the remainder: 83 x 61 at a step of 2 becomes 41 x 30. The scale is
    // then not exactly 2, and the size has to be passed on when enlarging.
    const cv::Size small(guide.cols / subsample, guide.rows / subsample);
    cv::Mat p;
    src.convertTo(p, CV_64F);
    p = resized(p, small);
    for (cv::Mat& plane : full) {
        plane.convertTo(plane, CV_64F);
        I.push_back(resized(plane, small));
    }
    // The radius shrinks along with the picture and is rounded down, so 9 at a step of 4 becomes
    // 2.
    const int n = int(I.size()), r = radius / subsample;
    const cv::Mat meanP = mean(p, r);
    std::vector<cv::Mat> m, a(n);
    for (const cv::Mat& plane : I) m.push_back(mean(plane, r));
    for (cv::Mat& plane : a) plane.create(small, CV_64F);
    // b starts as the mean of the source; the loop below subtracts each coefficient times the mean
    // of its guide plane.
    cv::Mat b = meanP.clone(), covariance[3][3], cross[3];
    for (int i = 0; i < n; ++i) {
        cross[i] = mean(I[i].mul(p), r) - m[i].mul(meanP);
        for (int j = 0; j < n; ++j) covariance[i][j] = mean(I[i].mul(I[j]), r) - m[i].mul(m[j]);
    }
    for (int y = 0; y < small.height; ++y)
        for (int x = 0; x < small.width; ++x) {
            cv::Mat_<double> sigma(n, n), c(n, 1);
            for (int i = 0; i < n; ++i) {
                c(i) = cross[i].at<double>(y, x);
                // eps goes on the diagonal alone. It keeps the matrix invertible where the guide
                // is flat and all covariances are 0; there the coefficients become 0 and b the
                // plain mean.
                for (int j = 0; j < n; ++j) sigma(i, j) = covariance[i][j].at<double>(y, x) + (i == j ? eps : 0);
            }
            const cv::Mat_<double> solution = sigma.inv() * c;
            for (int i = 0; i < n; ++i) {
                a[i].at<double>(y, x) = solution(i);
                b.at<double>(y, x) -= solution(i) * m[i].at<double>(y, x);
            }
        }
    cv::Mat out = resized(mean(b, r), guide.size());
    // The averaged coefficients are enlarged and applied to the guide in full size, which is how
    // fine edges survive the subsampling.
    for (int i = 0; i < n; ++i) out += resized(mean(a[i], r), guide.size()).mul(full[i]);
    out.convertTo(out, CV_8U);
    return out;
}

// The filter writes its result through this description, so the matrix must live as long as it is
// used.
ImageDesc describe(cv::Mat& m) {
    ImageDesc image;
    image = {};
    (m.channels() == 1 ? imgDescGrayFromMat : imgDescBGR24FromMat)(&image, &m);
    return image;
}

struct Case {
    int rows, cols, guideType, srcType, mode, radius, subsample;
    float eps;
};

TEST(GuidedFilter, equalsItsDefinition) {
    // The last case has a picture of 3 x 5 under a window of 15, so each window reaches past the
    // border.
    const Case cases[] = {
        {61, 83, CV_8UC3, CV_8UC1, GF_FAST, 5, 2, 6.5025f},  // as the subject mask is refined
        {61, 83, CV_8UC1, CV_8UC1, GF_FULL, 5, 1, 650.25f}, {40, 50, CV_8UC3, CV_8UC3, GF_FULL, 2, 1, 100.f},
        {37, 39, CV_8UC1, CV_8UC3, GF_FAST, 9, 4, 650.25f}, {5, 3, CV_8UC3, CV_8UC1, GF_FULL, 7, 1, 50.f},
    };
    const TaskPool one(parallelEngineCreate(nullptr, 1)), four(parallelEngineCreate(nullptr, 4));
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rows << " x " << c.cols << ", mode " << c.mode);
        cv::Mat guide = textured(c.rows, c.cols, c.guideType, 1), src = textured(c.rows, c.cols, c.srcType, 2);
        std::vector<cv::Mat> planes;
        cv::split(src, planes);
        for (cv::Mat& plane : planes) plane = expected(guide, plane, c.radius, c.eps, c.subsample);
        cv::Mat wanted, results[3];
        cv::merge(planes, wanted);
        ParallelEngine* pools[] = {nullptr, one.get(), four.get()};
        for (int i = 0; i < 3; ++i) {
            GuidedFilterCtx* ctx = nullptr;
            ASSERT_EQ(gfCreate(&ctx, c.mode), uint32_t(QVX_OK));
            const GuidedFilterParam param = {c.radius, c.eps, c.subsample};
            const ImageDesc guideImage = describe(guide);
            ASSERT_EQ(gfSetGuide(pools[i], ctx, &guideImage, &param, src.channels()), uint32_t(QVX_OK));
            // Source and target are the same picture, so this also covers filtering in place.
            results[i] = src.clone();
            ImageDesc image = describe(results[i]);
            ASSERT_EQ(gfFilter(pools[i], ctx, &image, &image), uint32_t(QVX_OK));
            // One step is allowed for rounding, and a second one where the coefficients were
            // computed on a smaller picture.
            EXPECT_LE(cv::norm(results[i], wanted, cv::NORM_INF), c.subsample == 1 ? 1 : 2);
            gfDestroy(&ctx);
        }
        // How the work is divided must not show: both pools have to give identical pixels, not
        // just close ones.
        EXPECT_EQ(cv::norm(results[1], results[2], cv::NORM_INF), 0);
    }
}

TEST(GuidedFilter, refusesWhatDoesNotFit) {
    cv::Mat gray(20, 20, CV_8UC1, cv::Scalar(9)), colour(20, 20, CV_8UC3, cv::Scalar(9, 9, 9)), small(20, 19, CV_8UC1);
    ImageDesc image = describe(gray), bgr = describe(colour), other = describe(small);
    GuidedFilterCtx* ctx = nullptr;
    EXPECT_EQ(gfCreate(&ctx, 3), uint32_t(QVX_BAD_ARGUMENT));
    ASSERT_EQ(gfCreate(&ctx, GF_FAST), uint32_t(QVX_OK));
    EXPECT_EQ(gfFilter(nullptr, ctx, &image, &image), uint32_t(QVX_BAD_ARGUMENT));  // no guide yet
    // Each entry breaks one rule: a radius of 0, an eps of 0, a step of 0, and a step of 21 that
    // would leave nothing of a picture 20 pixels wide.
    for (const GuidedFilterParam& param : {GuidedFilterParam{0, 1, 2}, {5, 0, 2}, {5, 1, 0}, {5, 1, 21}})
        EXPECT_EQ(gfSetGuide(nullptr, ctx, &image, &param, 1), uint32_t(QVX_BAD_ARGUMENT));
    GuidedFilterParam param;
    gfDefaultParam(&param);
    ImageDesc planar = image;
    planar.format = PIXFMT_NV21;
    EXPECT_EQ(gfSetGuide(nullptr, ctx, &planar, &param, 1), uint32_t(QVX_UNSUPPORTED));
    ASSERT_EQ(gfSetGuide(nullptr, ctx, &image, &param, 1), uint32_t(QVX_OK));
    EXPECT_EQ(gfFilter(nullptr, ctx, &bgr, &bgr), uint32_t(QVX_BAD_ARGUMENT));  // was to be one channel
    EXPECT_EQ(gfFilter(nullptr, ctx, &other, &other), uint32_t(QVX_BAD_ARGUMENT));
    // After all these refusals the context still holds its guide and filters a picture that fits
    // it.
    EXPECT_EQ(gfFilter(nullptr, ctx, &image, &image), uint32_t(QVX_OK));
    gfDestroy(&ctx);
}

}  // namespace
