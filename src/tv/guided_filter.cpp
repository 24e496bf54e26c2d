// The guided filters. Fitting runs on small planes; the full size is touched once, row by row.
#include "tv/guided_filter.h"

#include <optional>
#include <vector>

#include "core/guided_filter.h"
#include "platform/large_memory.h"
#include "tv/box_filter.h"
#include "tv/error.h"
#include "tv/parallel.h"
#include "tv/planes.h"
#include "tv/resize.h"

namespace tv {

namespace {

// The numbers by which the log knows the failures of each filter.
struct Lines {
    int guide, radius, init, twoChannels;
};
constexpr Lines kPlainLines = {538, 0, 551, 940}, kFastLines = {1146, 1147, 551, 940},
                kEnlargingLines = {1152, 1153, 558, 946};

cv::Mat headerOf(const Mat& m) { return cv::Mat(m.rows, m.cols, CV_MAKETYPE(m.depth(), 1), m.data, size_t(m.step)); }

// The mean of each window of a plane. Both libraries number their depths alike.
cv::Mat boxMean(const cv::Mat& plane, int radius) {
    cv::Mat mean = newImage(plane.size(), CV_32FC1);
    Mat out(mean.rows, mean.cols, makeType(kF32, 1), mean.data, int(mean.step[0]));
    boxFilter(Mat(plane.rows, plane.cols, makeType(plane.depth(), 1), plane.data, int(plane.step[0])), out,
              {2 * radius + 1, 2 * radius + 1});
    return mean;
}

// Enlarges rows of a float plane sideways.
void stretchRow(const float* in, const std::vector<LinearTap>& taps, float* __restrict out) {
    for (size_t x = 0; x < taps.size(); ++x) {
        const LinearTap& tap = taps[x];
        out[x] = in[tap.first] + (in[tap.second] - in[tap.first]) * float(tap.weight);
    }
}

// Adds what lies between a and b, times the guide.
void addProduct(const float* a, const float* b, float weight, const uint8_t* guide, std::vector<float>& value) {
    float* __restrict out = value.data();
    for (size_t x = 0; x < value.size(); ++x) out[x] += (a[x] + (b[x] - a[x]) * weight) * float(guide[x]);
}

uint8_t toByte(float value) {
    value += 0.5f;
    value = value > 0 ? value : 0;  // and NaN gives 0
    return uint8_t(int(value < 255 ? value : 255));
}

class GuidedFilterImpl : public EdgeAwareFilter {
public:
    // Fits on lowGuide, which has a channel for each of the guide's.
    GuidedFilterImpl(const Mat& guide, const Mat& lowGuide, int radius, double eps, const Lines& lines)
        : lines_(lines), guide_(guide) {
        require(radius >= 0 && eps >= 0, lines.init, "radius_ >= 0 && eps_ >= 0");
        split(lowGuide, guidePlanes_, 3);
        if (guidePlanes_.size() == 2) return;
        std::vector<cv::Mat> planes;
        for (const Mat& plane : guidePlanes_) planes.push_back(headerOf(plane));
        GuidedFilterRules rules;
        rules.mean = [radius](const cv::Mat& plane) { return boxMean(plane, radius); };
        fit_.emplace(std::move(planes), float(eps), std::move(rules));
    }

    void filter(const Mat& src, Mat& dst, int) override {
        checkSource(src);
        if (!fit_) fail(lines_.twoChannels, kNotImplemented, "    ");
        if (src.channels() == 1) return filterSingleChannel(src, dst);
        std::vector<Mat> planes;
        split(src, planes, src.channels());
        for (Mat& plane : planes) filterSingleChannel(plane, plane);
        dst.create(src.rows, src.cols, src.type());
        merge(planes, dst);
    }

    void clear() override {
        fit_.reset();
        guidePlanes_.clear();
        guide_ = Mat();
    }

protected:
    virtual void checkSource(const Mat& src) const = 0;
    virtual void filterSingleChannel(const Mat& src, Mat& dst) = 0;

    // Fits a source of the small guide's size, and fills a dst of the guide's.
    void fitAndApply(const Mat& src, Mat& dst) const {
        GuidedFit::Coefficients fitted = fit_->fit(headerOf(src));
        fitted.a.push_back(fitted.b);
        apply(fitted.a, dst);
    }

    const Lines& lines_;
    Mat guide_;  // shares the caller's pixels

private:
    // planes: what each of the guide's channels counts for, then a constant. They are brought to the size of dst.
    void apply(const std::vector<cv::Mat>& planes, Mat& dst) const {
        const int rows = dst.rows, width = dst.cols;
        const size_t n = planes.size(), constant = n - 1;
        const std::vector<LinearTap> across = linearTaps(planes[0].cols, width, double(planes[0].cols) / width);
        const std::vector<LinearTap> down = linearTaps(planes[0].rows, rows, double(planes[0].rows) / rows);
        inStripes(rows, width, [&](int first, int end) {
            const int cols = width;  // no reference, or the loops are not vectorised: what they write might change it
            // Two neighbouring rows of all planes, stretched to the full width; and which rows they are.
            std::vector<float> upper(n * cols), lower(n * cols), value(static_cast<size_t>(cols));
            int upperRow = -1, lowerRow = -1;
            const auto hold = [&](int row, std::vector<float>& stretched, int& held) {
                if (held == row) return;
                for (size_t p = 0; p < n; ++p) stretchRow(planes[p].ptr<float>(row), across, &stretched[p * cols]);
                held = row;
            };
            std::vector<cv::Mat> colours;  // of one row
            for (int y = first; y < end; ++y) {
                const LinearTap& tap = down[size_t(y)];
                if (lowerRow == tap.first) {
                    upper.swap(lower);
                    std::swap(upperRow, lowerRow);
                }
                hold(tap.first, upper, upperRow);
                hold(tap.second, lower, lowerRow);
                cv::split(cv::Mat(1, cols, CV_8UC(guide_.channels()), guide_.row(y)), colours);

                const float weight = float(tap.weight);
                const float *a = &upper[constant * cols], *b = &lower[constant * cols];
                for (int x = 0; x < cols; ++x) value[x] = a[x] + (b[x] - a[x]) * weight;
                for (size_t p = 0; p < constant; ++p)
                    addProduct(&upper[p * cols], &lower[p * cols], weight, colours[p].ptr(), value);
                uint8_t* __restrict out = dst.row(y);
                for (int x = 0; x < cols; ++x) out[x] = toByte(value[x]);
            }
        });
    }

    std::vector<Mat> guidePlanes_;  // of the small guide
    std::optional<GuidedFit> fit_;  // none for two channels, which nothing can be fitted to
};

// Sources have the guide's size and are reduced as the guide was.
class ReducingFilter final : public GuidedFilterImpl {
public:
    ReducingFilter(const Mat& guide, const Mat& lowGuide, int radius, int scale, double eps, const Lines& lines)
        : GuidedFilterImpl(guide, lowGuide, radius, eps, lines), scale_(scale) {}

private:
    void checkSource(const Mat& src) const override {
        require(src.depth() == kU8 && src.rows == guide_.rows && src.cols == guide_.cols, 792,
                "src.depth() == 0 && src.size() == _size");
    }
    void filterSingleChannel(const Mat& src, Mat& dst) override {
        Mat small = src;
        if (scale_ != 1) resize(src, small = Mat(), INTER_LINEAR, 1.0 / scale_, 1.0 / scale_);
        dst.create(src.rows, src.cols, makeType(kU8, 1));
        fitAndApply(small, dst);
    }
    int scale_;
};

// Sources have the small guide's size, and dst stands ready at the guide's.
class EnlargingFilter final : public GuidedFilterImpl {
public:
    using GuidedFilterImpl::GuidedFilterImpl;

private:
    void checkSource(const Mat&) const override {}
    void filterSingleChannel(const Mat& src, Mat& dst) override { fitAndApply(src, dst); }
};

void requireGuide(const Mat& guide, const Lines& lines) {
    require(!guide.empty() && guide.depth() == kU8, lines.guide, "!guide.empty() && guide.depth() == 0");
}

}  // namespace

Ptr<EdgeAwareFilter> createGuidedFilter(const Mat& guide, int radius, double eps) {
    requireGuide(guide, kPlainLines);
    return Ptr<EdgeAwareFilter>::make<ReducingFilter>(guide, guide, radius, 1, eps, kPlainLines);
}

Ptr<EdgeAwareFilter> createFastGuidedFilter(const Mat& guide, int radius, int scale, double eps) {
    requireGuide(guide, kFastLines);
    require(scale != 0 && radius % scale == 0, kFastLines.radius, "radius % scale == 0");
    Mat small = guide;
    if (scale != 1) resize(guide, small = Mat(), INTER_LINEAR, 1.0 / scale, 1.0 / scale);
    return Ptr<EdgeAwareFilter>::make<ReducingFilter>(guide, small, radius / scale, scale, eps, kFastLines);
}

Ptr<EdgeAwareFilter> createEnlargingFilter(const Mat& guide, const Mat& lowGuide, int radius, int scale, double eps) {
    requireGuide(guide, kEnlargingLines);
    require(scale != 0 && radius % scale == 0, kEnlargingLines.radius, "radius % scale == 0");
    return Ptr<EdgeAwareFilter>::make<EnlargingFilter>(guide, lowGuide, radius / scale, eps, kEnlargingLines);
}

}  // namespace tv
