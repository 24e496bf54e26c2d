// The self-calibration, step by step: corners of the first view, spread over the picture; the same points in the second
// view; only matches that one pair of cameras can have made; the turn of both views that puts them on common rows; and
// the range of disparities that remains.
#include "calib/self_calibration.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "calib/corner_detector.h"
#include "calib/fundamental_matrix.h"
#include "calib/lk_tracker.h"
#include "calib/self_solver.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr int kQuadrants = 4;
constexpr int kBorder = 10;  // corners nearer to the edge are not followed
constexpr int kGrid = 6, kPerCell = 20;
constexpr int kWindow = 21, kTopLevel = 3;
constexpr int kFewestMatches = 9;
constexpr float kRowError = 1.5f;      // pixels that a match may miss its row by
constexpr double kTrustedShare = 0.6;  // of good matches: 5 of 300 samples of eight are clean then
constexpr float kWorstFit = 5.f;       // pixels, root mean square

using Matches = std::vector<SelfCalibMatch>;

struct Views {
    ParallelEngine* pool;
    const uint8_t *first, *second;
    int width, height, pitch;
    uint8_t firstAt(int x, int y) const { return first[static_cast<ptrdiff_t>(y) * pitch + x]; }
};

int roundPixel(float v) { return saturateToInt<int32_t>(v + 0.5f); }

struct Search {
    uint32_t status = QVX_OK;
    std::vector<CornerPoint> corners;
    FlowPyramid pyramids[2];
};

// Finds the first view's corners, and prepares both views for the tracker beside it.
Search findCorners(const Views& v) {
    struct Area {
        int x, y, width, height;
        uint32_t status = QVX_OK;
        int32_t count = 0;
        std::vector<CornerPoint> corners = {};
    };
    const int w = v.width / 2, h = v.height / 2;
    std::vector<Area> areas;
    CornerDetectParams params;  // a quadrant's
    if (v.pool) {
        for (int i = 0; i < kQuadrants; ++i) {
            const bool right = i & 1, lower = i & 2;
            // The taller quadrants are those on the right: with an odd height the upper one reaches into the lower.
            areas.push_back({right ? w : 0, lower ? h : 0, right ? v.width - w : w, right ? v.height - h : h});
        }
    } else {
        areas.push_back({0, 0, v.width, v.height});
        params.maxCorners *= kQuadrants;
    }

    Search found;
    const int searches = static_cast<int>(areas.size()), jobs = searches + 2;
    runBands(v.pool, jobs, jobs, 1, [&](int, int first, int end) {
        for (int job = first; job < end; ++job) {
            if (job >= searches) {
                const uint8_t* image = job == searches ? v.first : v.second;
                found.pyramids[job - searches] =
                    caliBuildFlowPyramid(image, v.pitch, v.width, v.height, kWindow, kTopLevel);
                continue;
            }
            Area& area = areas[job];
            area.corners.resize(params.maxCorners);
            area.status = caliDetectCorners(v.first + static_cast<ptrdiff_t>(area.y) * v.pitch + area.x, v.pitch,
                                            area.height, area.width, area.corners.data(), &area.count, &params);
        }
    });
    for (const Area& area : areas) {
        if (area.status != QVX_OK && found.status == QVX_OK) found.status = area.status;
        for (int i = 0; i < area.count; ++i) {
            const CornerPoint& c = area.corners[i];
            found.corners.push_back({c.x + area.x, c.y + area.y, c.response});
        }
    }
    return found;
}

// Keeps the strongest corners of each cell of a grid, so that no busy corner of the picture decides alone.
std::vector<cv::Point2f> spread(const std::vector<CornerPoint>& corners, int width, int height) {
    const int cellWidth = width / kGrid & ~1, cellHeight = height / kGrid & ~1;
    std::vector<CornerPoint> cells[kGrid][kGrid];
    for (const CornerPoint& c : corners) {
        const int x = static_cast<int>(c.x), y = static_cast<int>(c.y);
        if (x < kBorder || x > width - kBorder || y < kBorder || y > height - kBorder) continue;
        cells[std::min(y / cellHeight, kGrid - 1)][std::min(x / cellWidth, kGrid - 1)].push_back(c);
    }
    std::vector<cv::Point2f> kept;
    for (auto& row : cells)
        for (std::vector<CornerPoint>& cell : row) {
            if (cell.size() > kPerCell) {
                caliSortByResponse(cell.data(), static_cast<int32_t>(cell.size()));
                cell.resize(kPerCell);
            }
            for (const CornerPoint& c : cell) kept.emplace_back(c.x, c.y);
        }
    return kept;
}

// Whether the first view shows nothing at a place or right beside it: rectified views are black where no picture is.
bool besideBlack(const Views& v, float px, float py) {
    const int x = roundPixel(px), y = roundPixel(py);
    for (int r = std::max(y - 2, 0); r <= std::min(y + 2, v.height - 1); ++r)
        for (int c = std::max(x - 2, 0); c <= std::min(x + 2, v.width - 1); ++c)
            if (v.firstAt(c, r) == 0) return true;
    return false;
}

// Follows the points into the second view and drops those that got lost, or that moved up or down far more than the
// others.
Matches track(const Views& v, const FlowPyramid (&pyramids)[2], const std::vector<cv::Point2f>& points) {
    std::vector<cv::Point2f> moved;
    std::vector<uint8_t> status;
    LkParams params;
    params.winSize = {kWindow, kWindow};
    caliTrackPyrLK(v.pool, pyramids[0], pyramids[1], points, moved, status, nullptr, params);

    double offset = 0;
    int tracked = 0;
    for (size_t i = 0; i < points.size(); ++i)
        if (status[i]) offset += std::abs(points[i].y - moved[i].y), ++tracked;
    const auto limit = static_cast<float>(2 * offset / tracked);

    Matches matches;
    for (size_t i = 0; i < points.size(); ++i) {
        const cv::Point2f p = points[i], q = moved[i];
        if (!status[i] || !(std::abs(p.y - q.y) < limit)) continue;
        const int x = roundPixel(q.x), y = roundPixel(q.y);
        if (x < 0 || x >= v.width || y < 0 || y >= v.height) continue;
        // The first view is asked for both places: rectified, the two are black along much the same edges.
        if (v.firstAt(x, y) == 0 || besideBlack(v, p.x, p.y)) continue;
        matches.push_back({p.x, p.y, q.x, q.y});
    }
    return matches;
}

// The matches that one pair of cameras can have made.
uint32_t keepInliers(const Views& v, int maxShift, const Matches& all, Matches& inliers) {
    Matches near;
    const float farthest = 2.f * static_cast<float>(maxShift) * static_cast<float>(maxShift);
    for (const SelfCalibMatch& m : all) {
        const float dx = m.x1 - m.x2, dy = m.y1 - m.y2;
        if (dx * dx + dy * dy <= farthest) near.push_back(m);
    }
    if (near.size() < kFewestMatches) return QVX_NOT_READY;

    const float w = v.width * 0.5f, h = v.height * 0.5f;
    const float scale = 1 / std::sqrt(static_cast<float>(v.width) * static_cast<float>(v.height));
    Matches unit;
    for (const SelfCalibMatch& m : near)
        unit.push_back({(m.x1 - w) * scale, (m.y1 - h) * scale, (m.x2 - w) * scale, (m.y2 - h) * scale});
    std::vector<int32_t> index(near.size());
    int32_t count = 0;
    MatF F;
    const uint32_t status =
        caliFindFundamentalRansac(unit.data(), static_cast<int32_t>(unit.size()), kRansacMaxIterations, index.data(),
                                  &count, F, kRowError * scale, v.pool);
    if (status != QVX_OK) return status;
    index.resize(count);
    // Where many matches are wrong, hardly any sample of eight is clean, and the best model can be far off.
    if (index.size() < kTrustedShare * near.size()) {
        std::vector<int32_t> onRows = findMatchesOnRows(near, kRowError);
        if (onRows.size() > index.size()) index.swap(onRows);
    }
    for (int32_t i : index) inliers.push_back(near[i]);
    return inliers.empty() ? QVX_NOT_READY : QVX_OK;
}

// The fit of calibrated cameras, which are nearly right: nothing may move far from where it starts.
float fitTwoFocal(const Matches& matches, int32_t width, int32_t height, float focal, Mat3& H1, Mat3& H2) {
    const auto n = static_cast<int32_t>(matches.size());
    RectifyModelTwoFocal model(matches.data(), n, width, height, VecD::Constant(9, 100.0), focal, focal);
    VecD params = VecD::Zero(9);
    for (int k = 0; k < 4; ++k) params[5 + k] = model.priorMean[k];
    const double error = caliLsqSolvePlain(model, params, VecD::Zero(n + 9), 300, 0.1);
    rectifyTurnViews(model, params, H1, H2);
    caliCentreRectificationTwoFocal(model, H1, H2, params);
    return static_cast<float>(error);
}

// Maps the matches into the rectified frame and keeps those that now lie on one row. Returns their disparities.
std::vector<double> rectifyMatches(const Matches& all, const Mat3& H1, const Mat3& H2, SelfCalibArgs& args) {
    const auto farthest = static_cast<float>(args.maxShift) * static_cast<float>(args.maxShift);
    std::vector<double> disparities;
    args.matchCount = 0;
    for (const SelfCalibMatch& m : all) {
        double x1 = m.x1, y1 = m.y1, x2 = m.x2, y2 = m.y2;
        caliMapPointH(H1, x1, y1);
        caliMapPointH(H2, x2, y2);
        const auto dx = static_cast<float>(x1 - x2), dy = static_cast<float>(y1 - y2);
        if (!(std::abs(dy) <= kRowError && dx * dx + dy * dy <= farthest)) continue;
        args.matchesOut[args.matchCount++] = {static_cast<float>(x1), static_cast<float>(y1), static_cast<float>(x2),
                                              static_cast<float>(y2)};
        disparities.push_back(x1 - x2);
    }
    return disparities;
}

// The third smallest and the third largest one: two wild matches on either side do no harm. With fewer than three
// matches the range is turned inside out, from the largest number to the smallest.
void setRange(std::vector<double> disparities, SelfCalibArgs& args) {
    double low = DBL_MAX, high = -DBL_MAX;
    if (disparities.size() >= 3) {
        std::sort(disparities.begin(), disparities.end());
        low = disparities[2];
        high = disparities[disparities.size() - 3];
    }
    args.minDisparity = saturateToInt<int32_t>(std::floor(low));
    args.maxDisparity = saturateToInt<int32_t>(std::ceil(high));
}

uint32_t selfCalibrate(SelfCalibArgs& args) {
    const Views v = {args.pool, args.img1, args.img2, args.width, args.height, args.pitch};
    if (v.width <= 2 * kBorder || v.height <= 2 * kBorder) return QVX_NOT_READY;
    const Search search = findCorners(v);
    if (search.status != QVX_OK) return search.status;
    const Matches all = track(v, search.pyramids, spread(search.corners, v.width, v.height));
    Matches inliers;
    const uint32_t status = keepInliers(v, args.maxShift, all, inliers);
    if (status != QVX_OK) return status;

    Mat3 H1, H2;
    const float error = (args.fit ? args.fit : fitTwoFocal)(inliers, v.width, v.height, args.focal, H1, H2);
    if (!(error <= kWorstFit)) return QVX_NOT_READY;
    for (Mat3* h : {&H1, &H2}) *h /= double((*h)(2, 2));
    std::copy_n(H1.data(), 9, args.H1);
    std::copy_n(H2.data(), 9, args.H2);
    setRange(rectifyMatches(all, H1, H2, args), args);
    return QVX_OK;
}

}  // namespace

uint32_t caliSelfCalibrate(SelfCalibArgs& args) {
    if (!args.img1 || !args.img2 || args.width < 1 || args.height < 1 || args.pitch < args.width)
        return QVX_BAD_ARGUMENT;
    return guarded([&] { return selfCalibrate(args); });
}
