// An island is explored until it proves larger than the limit or touches a cell that did; so no cell is looked at
// often, and one byte a cell is all the memory it takes.
#include "stereo/speckles.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "stereo/selection.h"

namespace {

enum CellState : uint8_t { Unseen, Seen, Large };  // Seen: belongs to a small island, or to the one being explored

// Works on rows [firstRow, endRow) of the map; islands end there.
class IslandFinder {
public:
    IslandFinder(cv::Mat_<int16_t>& disparity, int firstRow, int endRow, const SpeckleRule& rule)
        : map_(disparity), firstRow_(firstRow), endRow_(endRow), rule_(rule), least_(16 * rule.dmin),
          states_(size_t(endRow - firstRow) * disparity.cols) {
        island_.reserve(rule.maxSize + 1);
    }

    // Visits the columns [first, end) of a row and removes what `removable(y, x)` allows of the small islands there.
    template <class Removable>
    void scan(int y, int first, int end, const Removable& removable) {
        for (int x = first; x < end; ++x) {
            if (map_(y, x) <= least_ || state(y, x) != Unseen) continue;
            if ((x > 0 && joins(y, x, y, x - 1)) || (y > firstRow_ && joins(y, x, y - 1, x))) {
                state(y, x) = Large;  // nearly all cells end here
                continue;
            }
            if (explore(y, x)) {
                for (const cv::Point& p : island_) state(p.y, p.x) = Large;
                continue;
            }
            for (const cv::Point& p : island_)
                if (removable(p.y, p.x)) map_(p.y, p.x) = markOf(kSpeckle, rule_.dmin);
        }
    }

private:
    uint8_t& state(int y, int x) { return states_[size_t(y - firstRow_) * map_.cols + x]; }

    // Whether (qy, qx) belongs to a large island that (y, x) is part of.
    bool joins(int y, int x, int qy, int qx) {
        return state(qy, qx) == Large && std::abs(map_(qy, qx) - map_(y, x)) <= rule_.maxStep;
    }

    // Fills island_; true when the island is large.
    bool explore(int y, int x) {
        island_.clear();
        island_.emplace_back(x, y);
        state(y, x) = Seen;
        for (size_t next = 0; next < island_.size(); ++next) {
            if (island_.size() > size_t(rule_.maxSize)) return true;
            const cv::Point p = island_[next];
            const int own = map_(p.y, p.x);
            const cv::Point around[4] = {{p.x, p.y - 1}, {p.x - 1, p.y}, {p.x + 1, p.y}, {p.x, p.y + 1}};
            for (const cv::Point& q : around) {
                if (q.y < firstRow_ || q.y >= endRow_ || q.x < 0 || q.x >= map_.cols) continue;
                const int other = map_(q.y, q.x);
                if (other <= least_ || std::abs(other - own) > rule_.maxStep) continue;
                uint8_t& s = state(q.y, q.x);
                if (s == Large) return true;
                if (s == Seen) continue;
                s = Seen;
                island_.push_back(q);
            }
        }
        return island_.size() > size_t(rule_.maxSize);
    }

    cv::Mat_<int16_t>& map_;
    int firstRow_, endRow_;
    SpeckleRule rule_;
    int least_;
    std::vector<uint8_t> states_;
    std::vector<cv::Point> island_;
};

template <class Removable>
void filterBands(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SpeckleRule& rule,
                 const Removable& removable) {
    runBands(pool, 4, disparity.rows, 1, [&](int, int first, int end) {
        IslandFinder finder(disparity, first, end, rule);
        for (int y = first; y < end; ++y) finder.scan(y, 0, disparity.cols, removable);
    });
}

}  // namespace

void stereoFilterSpeckles(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const SpeckleRule& rule) {
    filterBands(pool, disparity, rule, [](int, int) { return true; });
}

void stereoFilterSpecklesTextured(ParallelEngine* pool, cv::Mat_<int16_t>& disparity, const cv::Mat_<uint8_t>& texture,
                                  int textureThreshold, const SpeckleRule& rule) {
    filterBands(pool, disparity, rule, [&](int y, int x) { return texture(y, x) < textureThreshold; });
}

void stereoFilterSpecklesBorder(cv::Mat_<int16_t>& disparity, const SpeckleFrame& frame, const SpeckleRule& rule) {
    const int rows = disparity.rows, cols = disparity.cols;
    const int top = std::min(frame.top, rows), bottom = std::max(rows - frame.bottom, top);
    const int left = std::min(frame.left, cols), right = std::max(cols - frame.right, left);
    auto inFrame = [&](int y, int x) { return y < top || y >= bottom || x < left || x >= right; };
    IslandFinder finder(disparity, 0, rows, rule);
    for (int y = 0; y < rows; ++y) {
        const bool whole = y < top || y >= bottom;
        finder.scan(y, 0, whole ? cols : left, inFrame);
        if (!whole) finder.scan(y, right, cols, inFrame);
    }
}
