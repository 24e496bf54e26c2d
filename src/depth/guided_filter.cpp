/*
 * Smooths an image by expressing it, window by window, as a linear function of a guide image.
 * gfSetGuide splits the guide into planes, reduces them and prepares a GuidedFit; gfFilter reduces
 * each plane of the source the same way, has the fit compute coefficients, enlarges these and
 * applies them to the guide at full size. The context carries the guide, the fit and the reduction
 * from one call to the other, so filtering is refused until a guide has been set. Work is cut into
 * a fixed number of bands of rows, and each band keeps its own running sums and row buffers.
 */
#include "depth/guided_filter.h"

#include <algorithm>
#include <memory>
#include <new>
#include <opencv2/core.hpp>
#include <vector>

#include "core/guided_filter.h"
#include "platform/large_memory.h"
#include "platform/resize.h"
#include "platform/status.h"

// Everything but the mode is set together by gfSetGuide. A null fit is how gfFilter recognises
// that there is no guide yet.
struct GuidedFilterCtx {
    explicit GuidedFilterCtx(int32_t mode) : mode(mode) {}

    int32_t mode;
    // Sources must be reduced by the same factor as the guide was, or their planes would not match
    // those in the fit.
    int32_t subsample = 1;
    int32_t srcChannels = 0;
    // Kept at full size: the enlarged coefficients are multiplied with these, and gfFilter takes
    // the required image size from them.
    std::vector<cv::Mat> guide;  // a plane a channel
    std::unique_ptr<GuidedFit> fit;
};

namespace {

// Sums of floats restart at each band, so their cut shows in the last bit.
constexpr int kBands = 8;

// The means of windows whose outer pixels repeat the border.
template <class In, class Sum>
void boxMeanRows(const cv::Mat& in, cv::Mat& out, int radius, int first, int end) {
    const int width = in.cols, side = 2 * radius + 1;
    const float factor = 1.f / float(side * side);
    // sums[k]: the rows of the window, up to and without column k - radius.
    std::vector<Sum> sums(size_t(width) + side), line(size_t(width) + side - 1);
    const auto row = [&](int y) { return in.ptr<In>(std::clamp(y, 0, in.rows - 1)); };
    // Adds one row, or the difference of two, to all prefix sums. The line has `radius` extra
    // entries at both ends that repeat the border pixels, so windows at the edge need no special
    // case.
    const auto accumulate = [&](const auto& value) {
        for (int x = 0; x < width; ++x) line[x + radius] = value(x);
        std::fill_n(line.begin(), radius, line[radius]);
        std::fill_n(line.end() - radius, radius, line[radius + width - 1]);
        Sum sum = 0;
        for (size_t k = 0; k < line.size(); ++k) {
            sum += line[k];
            sums[k + 1] += sum;
        }
    };
    // Each band sums up its first window from scratch, so bands don't depend on each other. Rows
    // beyond the image are clamped to the border row.
    for (int y = first - radius; y <= first + radius; ++y) accumulate([p = row(y)](int x) { return Sum(p[x]); });
    for (int y = first; y < end; ++y) {
        float* to = out.ptr<float>(y);
        // With radius 2, sums[x + 5] - sums[x] covers columns x - 2 to x + 2, and the factor is
        // 1/25.
        for (int x = 0; x < width; ++x) to[x] = float(sums[x + side] - sums[x]) * factor;
        // Moves the window down by one row: one enters, one leaves. For integers the difference
        // may be negative and wrap around, as 10 - 200 does; unsigned arithmetic cancels that out
        // as long as the sum of a whole window fits into 32 bits.
        if (y + 1 < end)
            accumulate([in = row(y + 1 + radius), out = row(y - radius)](int x) { return Sum(in[x]) - Sum(out[x]); });
    }
}

cv::Mat boxMean(ParallelEngine* pool, const cv::Mat& in, int radius) {
    cv::Mat out = newImage(in.size(), CV_32FC1);
    // Integer planes are summed exactly; any other depth is read as float. The result is float in
    // each case.
    const auto rows = in.depth() == CV_8U    ? boxMeanRows<uint8_t, uint32_t>
                      : in.depth() == CV_16U ? boxMeanRows<uint16_t, uint32_t>
                                             : boxMeanRows<float, float>;
    runBands(pool, kBands, in.rows, 1, [&](int, int first, int end) { rows(in, out, radius, first, end); });
    return out;
}

// The planes of an 8-bit image. A gray one is not copied.
std::vector<cv::Mat> splitPlanes(const ImageDesc& image) {
    const bool gray = image.format == PIXFMT_GRAY;
    const cv::Mat all(image.height, image.width, gray ? CV_8UC1 : CV_8UC3, image.plane[0], size_t(image.pitch[0]));
    // The returned plane points into the image's own memory, so whoever keeps it must clone it.
    // Colour planes are copies.
    if (gray) return {all};
    std::vector<cv::Mat> planes;
    cv::split(all, planes);
    return planes;
}

cv::Mat reduce(ParallelEngine* pool, const cv::Mat& plane, int subsample) {
    if (subsample == 1) return plane;
    // The division drops the remainder: 1002 columns reduced by 4 give 250. A side shorter than
    // the factor would give 0, which gfSetGuide rules out.
    cv::Mat out(plane.rows / subsample, plane.cols / subsample, CV_8UC1);
    ResizeTables tables;
    uint32_t status = imgBuildResizeTables(plane.cols, plane.rows, 1, out.cols, out.rows, &tables);
    if (!status) status = imgResizeBilinearBands(pool, kBands, &plane, &out, &tables);
    if (status) throw std::bad_alloc();  // the sizes were checked before
    return out;
}

// Where the samples of an enlarged line lie between those of the short one.
struct Stretch {
    std::vector<int> index, next;
    std::vector<float> weight;  // of next

    Stretch(int size, int count) : index(count), next(count), weight(count) {
        const float scale = float(size) / float(count);
        for (int x = 0; x < count; ++x) {
            // Aligns the centres of the samples. Enlarging 2 samples to 8, x = 3 lies at 0.25 *
            // 3.5 - 0.5 = 0.375, between samples 0 and 1 with weight 0.375. x = 0 would lie at
            // -0.375 and is held at 0; x = 7 is past the last sample and repeats it.
            const float at = std::max(scale * (float(x) + 0.5f) - 0.5f, 0.f);
            index[x] = std::min(int(at), size - 1);
            next[x] = std::min(index[x] + 1, size - 1);
            weight[x] = index[x] < size - 1 ? at - float(index[x]) : 0.f;
        }
    }
};

// A plane of coefficients, enlarged row by row.
class EnlargedPlane {
public:
    // Plane and columns are held by reference and must outlive this object.
    EnlargedPlane(const cv::Mat& plane, const Stretch& columns)
        : plane_(plane), columns_(columns), upper_(columns.index.size()), lower_(columns.index.size()) {}

    // Adds row y's values times factor[x] to sum; without factors the values replace it.
    void addRow(const Stretch& rows, int y, const uint8_t* factor, float* sum) {
        hold(rows.index[y], rows.next[y]);
        const float weight = rows.weight[y];
        const float *a = upper_.data(), *b = lower_.data();
        const int width = int(upper_.size());
        if (factor)
            for (int x = 0; x < width; ++x) sum[x] += (a[x] + weight * (b[x] - a[x])) * float(factor[x]);
        else
            for (int x = 0; x < width; ++x) sum[x] = a[x] + weight * (b[x] - a[x]);
    }

private:
    // Keeps the two stretched rows that the current output row lies between. When rows are asked
    // for from top to bottom, the step from 4 and 5 to 5 and 6 reuses row 5 by a swap and
    // stretches only row 6.
    void hold(int upper, int lower) {
        if (upper == lowerRow_) {
            upper_.swap(lower_);
            std::swap(upperRow_, lowerRow_);
        }
        if (upper != upperRow_) stretch(upperRow_ = upper, upper_);
        if (lower != lowerRow_) stretch(lowerRow_ = lower, lower_);
    }
    void stretch(int row, std::vector<float>& out) {
        const float* from = plane_.ptr<float>(row);
        for (size_t x = 0; x < out.size(); ++x) {
            const float value = from[columns_.index[x]];
            out[x] = value + columns_.weight[x] * (from[columns_.next[x]] - value);
        }
    }

    const cv::Mat& plane_;
    const Stretch& columns_;
    std::vector<float> upper_, lower_;
    int upperRow_ = -1, lowerRow_ = -1;
};

void apply(ParallelEngine* pool, const std::vector<cv::Mat>& guide, const GuidedFit::Coefficients& small,
           cv::Mat& out) {
    const Stretch columns(small.b.cols, out.cols), rows(small.b.rows, out.rows);
    runBands(pool, kBands, out.rows, 1, [&](int, int first, int end) {
        // Each band has its own, since addRow changes the rows they hold.
        EnlargedPlane b(small.b, columns);
        std::vector<EnlargedPlane> a;
        for (const cv::Mat& plane : small.a) a.emplace_back(plane, columns);
        const int width = out.cols;  // a copy, or the last loop is not vectorised: a written byte might change it
        std::vector<float> sum(width);
        for (int y = first; y < end; ++y) {
            // b has to come first: without factors it overwrites the sum left by the previous row,
            // and the products of a and the guide are added to it.
            b.addRow(rows, y, nullptr, sum.data());
            for (size_t c = 0; c < a.size(); ++c) a[c].addRow(rows, y, guide[c].ptr(y), sum.data());
            uint8_t* to = out.ptr(y);
            const float* values = sum.data();
            // Adding 0.5 before the cut rounds to the nearest level: 127.6 becomes 128. Clamping
            // comes before the conversion, so -3 gives 0 and 300 gives 255.
            for (int x = 0; x < width; ++x) to[x] = uint8_t(int(std::min(std::max(values[x] + 0.5f, 0.f), 255.f)));
        }
    });
}

bool isKnown(uint32_t format) { return format == PIXFMT_GRAY || format == PIXFMT_BGR24; }
int channelsOf(const ImageDesc& image) { return image.format == PIXFMT_GRAY ? 1 : 3; }
bool hasPixels(const ImageDesc& image) {
    // The product is taken in 64 bits, so that a huge width can't overflow. A colour image 640
    // pixels wide needs a pitch of at least 1920 bytes.
    return image.plane[0] && image.width >= 1 && image.height >= 1 &&
           image.pitch[0] >= int64_t(image.width) * channelsOf(image);
}

}  // namespace

uint32_t gfCreate(GuidedFilterCtx** out, int32_t mode) {
    if (!out || (mode != GF_FULL && mode != GF_FAST)) return QVX_BAD_ARGUMENT;
    GuidedFilterCtx* ctx = new (std::nothrow) GuidedFilterCtx(mode);
    if (!ctx) return QVX_NO_MEMORY;
    *out = ctx;
    return QVX_OK;
}

uint32_t gfDestroy(GuidedFilterCtx** ctx) {
    if (!ctx) return QVX_OK;
    // Deleting a null context does nothing, and the pointer is cleared afterwards, so a second
    // call through it is harmless.
    delete *ctx;
    *ctx = nullptr;
    return QVX_OK;
}

// The eps of 650.25 is 25.5 squared, a tenth of the 255 levels. The last value matters only to
// GF_FAST.
uint32_t gfDefaultParam(GuidedFilterParam* param) {
    if (!param) return QVX_BAD_ARGUMENT;
    *param = {5, 650.25f, 4};
    return QVX_OK;
}

uint32_t gfSetGuide(ParallelEngine* pool, GuidedFilterCtx* ctx, const ImageDesc* guide, const GuidedFilterParam* param,
                    int32_t srcChannels) {
    if (!ctx || !param || !guide || srcChannels < 1) return QVX_BAD_ARGUMENT;
    if (!isKnown(guide->format)) return QVX_UNSUPPORTED;
    const int32_t subsample = ctx->mode == GF_FAST ? param->subsample : 1;
    // Written as !(eps > 0) so that NaN is refused too.
    if (!hasPixels(*guide) || !(param->eps > 0) || param->radius < 1 || subsample < 1 ||
        std::min(guide->width, guide->height) < subsample)
        return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        std::vector<cv::Mat> planes = splitPlanes(*guide), reduced;
        if (channelsOf(*guide) == 1) planes[0] = planes[0].clone();  // the caller's may go
        for (const cv::Mat& plane : planes) reduced.push_back(reduce(pool, plane, subsample));
        GuidedFilterRules rules;
        // The radius is given in full-size pixels and shrinks with the planes: 5 / 4 is 1, a
        // window of 3 by 3 reduced pixels. The pool is captured and used again whenever the fit
        // takes means.
        rules.mean = [pool, radius = param->radius / subsample](const cv::Mat& in) {
            return boxMean(pool, in, radius);
        };
        rules.inverse = GuidedFilterRules::Estimate;
        rules.subtractOneByOne = true;
        rules.pool = pool;
        // The context changes only from here on, after all that can fail, so a failed call leaves
        // an earlier guide usable.
        ctx->fit = std::make_unique<GuidedFit>(std::move(reduced), param->eps, std::move(rules));
        ctx->guide = std::move(planes);
        ctx->subsample = subsample;
        ctx->srcChannels = srcChannels;
        return QVX_OK;
    });
}

uint32_t gfFilter(ParallelEngine* pool, GuidedFilterCtx* ctx, const ImageDesc* src, ImageDesc* dst) {
    if (!ctx || !src || !dst) return QVX_BAD_ARGUMENT;
    // One known and one unknown format are a mismatch and end as a bad argument below.
    if (!isKnown(src->format) && !isKnown(dst->format)) return QVX_UNSUPPORTED;
    if (src->format != dst->format || !hasPixels(*src) || !hasPixels(*dst) || !ctx->fit ||
        channelsOf(*src) != ctx->srcChannels)
        return QVX_BAD_ARGUMENT;
    const cv::Size size = ctx->guide[0].size();
    if (cv::Size(src->width, src->height) != size || cv::Size(dst->width, dst->height) != size) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        std::vector<cv::Mat> planes = splitPlanes(*src);
        cv::Mat out(size, planes.size() == 1 ? CV_8UC1 : CV_8UC3, dst->plane[0], size_t(dst->pitch[0]));
        for (cv::Mat& plane : planes) {
            // The coefficients are complete before apply writes, which lets dst be src. A gray
            // result goes straight to dst, a colour one back into its own plane, to be merged at
            // the end.
            const GuidedFit::Coefficients coefficients = ctx->fit->fit(reduce(pool, plane, ctx->subsample));
            apply(pool, ctx->guide, coefficients, planes.size() == 1 ? out : plane);
        }
        if (planes.size() > 1) cv::merge(planes, out);
        return QVX_OK;
    });
}
