// Level 1: block matching at full resolution. The window of 15 x 15 pixels with the smallest difference wins, unless it
// shows too little texture or another one is nearly as good.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "stereo/image_filters.h"
#include "stereo/optional/levels.h"
#include "stereo/speckles.h"

namespace {

constexpr int kHalf = 7, kBlock = 2 * kHalf + 1;
// 31 is the middle of the slopes, so the distance from it measures texture. A full window sums to
// at most 225 * 62 = 13950, which fits 16 bits.
constexpr int kCap = 31;  // slopes are 0 to 2 * kCap
constexpr int kTextureThreshold = 10, kUniqueness = 25, kTolerance = 1;

// Slides the window with running sums: columns_ holds the sums of each column over the window's
// rows, and run() adds and removes whole columns of them along a row. So the cost of a pixel
// doesn't grow with the window. The sums belong to one band, hence one matcher for each; it keeps
// references to the features, which must outlive it.
class BlockMatcher {
public:
    BlockMatcher(const MatchFeatures& f, const DisparityRange& range, DisparityPlanes* out, cv::Mat_<uint8_t>* texture)
        : left_(f.main.slope), right_(f.second.slope), origin_(f.origin), range_(range), out_(*out), texture_(*texture),
          rows_(left_.rows), cols_(left_.cols) {}

    void run(int first, int end) {
        const int D = range_.D;
        // Sums over the window's rows: of each column the differences at every disparity, then its texture.
        columns_.assign(size_t(cols_) * (D + 1), 0);
        // Loads all rows of the first window but its last, which the loop adds. For first = 20
        // these are rows 13 to 26, then 27. Near the image border the window just has fewer rows
        // and columns.
        for (int y = std::max(first - kHalf, 0); y < std::min(first + kHalf, rows_); ++y) addRow(y, 1);
        std::vector<uint16_t> sums(D + 1), costs(cols_);
        for (int y = first; y < end; ++y) {
            if (y + kHalf < rows_) addRow(y + kHalf, 1);
            std::fill(sums.begin(), sums.end(), uint16_t(0));
            for (int x = 0; x < std::min(kHalf, cols_); ++x) addColumn(x, 1, sums);
            for (int x = 0; x < cols_; ++x) {
                if (x + kHalf < cols_) addColumn(x + kHalf, 1, sums);
                costs[x] = select(y, x, sums.data());
                // The column leaves only after the pixel has been judged, as does the row below;
                // removing exactly what was added keeps the unsigned sums from wrapping.
                if (x >= kHalf) addColumn(x - kHalf, -1, sums);
            }
            checkLeftRight(y, costs);
            if (y >= kHalf) addRow(y - kHalf, -1);
        }
    }

private:
    void addRow(int y, int sign) {
        const int D = range_.D;
        for (int x = 0; x < cols_; ++x) {
            uint16_t* column = &columns_[size_t(x) * (D + 1)];
            // Entry 0 belongs to the largest disparity: entry j looks at column x + origin - dmax
            // + j of the second view. That view must therefore reach dmax columns to the left of
            // its origin.
            const uint8_t own = left_(y, x), *theirs = right_[y] + x - range_.dmax() + origin_;
            for (int j = 0; j < D; ++j) column[j] = static_cast<uint16_t>(column[j] + sign * std::abs(own - theirs[j]));
            column[D] = static_cast<uint16_t>(column[D] + sign * std::abs(own - kCap));
        }
    }

    void addColumn(int x, int sign, std::vector<uint16_t>& sums) const {
        const uint16_t* column = &columns_[size_t(x) * sums.size()];
        for (size_t j = 0; j < sums.size(); ++j) sums[j] = static_cast<uint16_t>(sums[j] + sign * column[j]);
    }

    // Fills one pixel of the outputs and returns its cost.
    uint16_t select(int y, int x, const uint16_t* sums) {
        // Of equal sums the first wins, which is the larger disparity.
        const int D = range_.D, best = static_cast<int>(std::min_element(sums, sums + D) - sums), cost = sums[best];
        const int16_t disparity = stereoDisparityBetween([&](int j) { return int(sums[j]); }, best, range_);
        const int blockTexture = sums[D];
        bool rejected = blockTexture < kTextureThreshold;
        // A best cost of 200 gives a limit of 250: any other entry up to that rejects the pixel,
        // except the direct neighbours, which share the same minimum. At cost 0 only another 0
        // does.
        const int limit = cost + cost * kUniqueness / 100;
        for (int j = 0; j < D && !rejected; ++j) rejected = std::abs(j - best) > 1 && sums[j] <= limit;
        // The raw plane keeps the disparity even where the checked one gets a mark.
        out_.raw(y, x) = disparity;
        out_.checked(y, x) = rejected ? markOf(kNoMatch, range_.dmin) : disparity;
        out_.confidence(y, x) = rejected ? 0 : 16384;
        // Rounded division by 225 in fixed point: a sum of 2250 gives 10. The divisor is the same
        // at the borders, where smaller windows thus count as less textured.
        texture_(y, x) = static_cast<uint8_t>((blockTexture * (4194304 / (kBlock * kBlock)) + 2097152) >> 22);
        return static_cast<uint16_t>(cost);
    }

    // Halves the confidence where the second view's best matches lie elsewhere. The second view's columns are counted
    // from those that the smallest disparity meets.
    void checkLeftRight(int y, const std::vector<uint16_t>& costs) {
        const int least = 16 * range_.dmin, none = markOf(kNoMatch, range_.dmin);
        // For each column of the second view, the disparity of the cheapest pixel that lands on
        // it; at equal cost the leftmost pixel keeps it.
        std::vector<int> right(cols_, none), lowest(cols_, 65535);
        const int16_t* disparity = out_.checked[y];
        for (int x = 0; x < cols_; ++x) {
            const int i = x - ((disparity[x] - least + 8) >> 4);
            if (disparity[x] < least || i < 0 || i >= cols_ || lowest[i] <= costs[x]) continue;
            lowest[i] = costs[x];
            right[i] = disparity[x];
        }
        for (int x = 0; x < cols_; ++x) {
            const int d = disparity[x];
            auto contradicts = [&](int i) {
                return i >= 0 && i < cols_ && right[i] > none && std::abs(right[i] - d) > kTolerance;
            };
            // A fractional disparity falls between two columns, and both must disagree by more
            // than a sixteenth. At 40 sixteenths above the least these are x - 2 and x - 3. A
            // column that nothing landed on, or one outside the image, contradicts nothing.
            if (d >= least && contradicts(x - ((d - least) >> 4)) && contradicts(x - ((d - least + 15) >> 4)))
                out_.confidence(y, x) /= 2;
        }
    }

    const cv::Mat_<uint8_t>&left_, &right_;
    int origin_;
    DisparityRange range_;
    DisparityPlanes& out_;
    cv::Mat_<uint8_t>& texture_;
    int rows_, cols_;
    std::vector<uint16_t> columns_;
};

}  // namespace

uint32_t stereoRunLevel1(const LevelRun& run) {
    StereoResult& r = *run.result;
    // The planes are indexed by image pixel, so the grid must have one cell for each.
    if (run.params.costMode != 3 || r.grid.rows != run.views.main.rows || r.grid.cols != run.views.main.cols)
        return QVX_BAD_ARGUMENT;
    const MatchFeatures features =
        stereoMatchFeatures(run.pool, run.views.main, run.views.second, run.views.roi, r.grid, run.range, 3);
    r.mainMean.create(run.views.main.size());
    stereoBoxMean3(run.views.main, 0, run.views.main.rows, &r.mainMean);
    r.disparity = DisparityPlanes(r.grid.rows, r.grid.cols);
    r.texture.create(r.grid.rows, r.grid.cols);
    // Every band reads the rows around it again: few bands.
    runBands(run.pool, 4, r.grid.rows, 1, [&](int, int first, int end) {
        BlockMatcher(features, run.range, &r.disparity, &r.texture).run(first, end);
    });
    // Comes after all bands, since speckles may cross their borders.
    stereoFilterSpeckles(run.pool, r.disparity.checked, {run.range.dmin, 64, 32});
    return QVX_OK;
}
