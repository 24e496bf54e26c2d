// Builds the rectification maps: for each pixel of a rectified view its position in a camera's picture.
#include "calib/rectify_maps.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/numeric.h"

namespace {

// Lens factors by squared radius in pixels, one for each 1024, made from a table of percentages at tenths of
// the half diagonal. From 1.2 half diagonals on, outside any picture, the factor is 1.
class LensTable {
public:
    LensTable(const DistortionTable& table, double cx, double cy) {
        const double diagonal2 = cx * cx + cy * cy;
        const int length = saturateToInt<int>(std::min(1.44 * diagonal2 / 1024, double(kMost - 2))) + 2;
        factors_.assign(length, 1.0f);
        for (int j = 0; j + 1 < length; ++j) {
            const double at = std::sqrt(1024.0 * j / diagonal2);
            if (!(10 * at < 12)) break;
            const int from = std::min(static_cast<int>(10 * at), 9);
            const double slope = (table[from + 1] - table[from]) * 10;
            factors_[j] = static_cast<float>(1 + 0.01 * (table[from] + slope * (at - from / 10.0)));
        }
    }
    const float* data() const { return factors_.data(); }
    int last() const { return static_cast<int>(factors_.size()) - 1; }

private:
    static constexpr int kMost = 1 << 21;  // covers every radius that fits 32 bits
    std::vector<float> factors_;
};

// How the pixels of one rectified view lie in its camera's picture.
struct ViewMapping {
    Mat3 inverse;  // rectified pixel to the direction that the camera sees it in
    double fx, fy, cx, cy;
    LensModel lens;
};

struct MapPlanes {
    int width, height;
    float *x, *y;
    uint8_t* mask = nullptr;  // may be null; 255 where an entry lies inside a picture of this size:
    int pictureWidth = 0, pictureHeight = 0;
};

// Rounds to a millionth of a pixel. Sampling truncates: a position that is 0 but for rounding errors must not
// become -1e-14.
inline double onGrid(double v) {
    constexpr double k = 6442450944.0;  // 1.5 * 2^32
    return (v + k) - k;
}

// factor(x, y) is the lens factor of a position relative to the principal point, in focal lengths.
template <class Factor>
void fillMaps(ParallelEngine* pool, const ViewMapping& view, const MapPlanes& out, const Factor& factor) {
    const double* m = view.inverse.data();
    const double fx = view.fx, fy = view.fy, cx = view.cx, cy = view.cy;
    runBands(pool, freeBands(pool, out.height), out.height, 1, [&](int, int first, int end) {
        for (int v = first; v < end; ++v) {
            float* mapX = out.x + int64_t(v) * out.width;
            float* mapY = out.y + int64_t(v) * out.width;
            const double x0 = m[1] * v + m[2], y0 = m[4] * v + m[5], z0 = m[7] * v + m[8];
            for (int u = 0; u < out.width; ++u) {
                const double z = 1 / (m[6] * u + z0);
                const double x = (m[0] * u + x0) * z, y = (m[3] * u + y0) * z;
                const double f = factor(x, y);
                mapX[u] = static_cast<float>(onGrid(cx + fx * x * f));
                mapY[u] = static_cast<float>(onGrid(cy + fy * y * f));
            }
            if (!out.mask) continue;
            uint8_t* mask = out.mask + int64_t(v) * out.width;
            const float right = static_cast<float>(out.pictureWidth - 1);
            const float bottom = static_cast<float>(out.pictureHeight - 1);
            for (int u = 0; u < out.width; ++u)
                mask[u] = mapX[u] >= 0 && mapX[u] <= right && mapY[u] >= 0 && mapY[u] <= bottom ? 255 : 0;
        }
    });
}

void fillMapsByModel(ParallelEngine* pool, const ViewMapping& view, const MapPlanes& out) {
    const LensModel lens = view.lens;
    if (lens.k4 == 0 && lens.k5 == 0 && lens.k6 == 0)  // spares the square root
        fillMaps(pool, view, out, [lens](double x, double y) {
            const double r2 = x * x + y * y;
            return 1 + r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
        });
    else
        fillMaps(pool, view, out, [lens](double x, double y) { return lens.radial(x * x + y * y); });
}

void fillMapsByTable(ParallelEngine* pool, const ViewMapping& view, const MapPlanes& out,
                     const DistortionTable& table) {
    const LensTable lens(table, view.cx, view.cy);
    const float* factors = lens.data();
    const double last = lens.last(), fx = view.fx, fy = view.fy;
    fillMaps(pool, view, out, [=](double x, double y) -> double {
        const double X = fx * x, Y = fy * y, at = (X * X + Y * Y + 0.5) * (1.0 / 1024);
        return factors[static_cast<int>(at < last ? at : last)];
    });
}

// The lens model's table with the outermost entries of a given one: behind `blend`, and the mean of both there.
DistortionTable blendedTable(const ViewMapping& view, int width, int height, const float* given, bool useGiven,
                             int blend) {
    DistortionTable table = distortionTable(view.lens, width, height, view.fx);
    if (!useGiven) table[blend] = (table[blend] + given[blend]) / 2;
    for (int i = useGiven ? 1 : blend + 1; i <= 10; ++i) table[i] = given[i];
    return table;
}

// The way back through a camera that shows the turned view.
Mat3 invertProjection(double fx, double fy, double cx, double cy, const Mat3& rotation) {
    Mat3 projection;
    projection << fx, 0, cx, 0, fy, cy, 0, 0, 1;
    return mat3Inverse(projection * rotation);
}

struct RectifyParts {
    ViewMapping main, aux;
    RectifyResult result;
};

enum class Geometry {
    Follow,  // the second view turned into the first one's orientation
    Stereo   // both turned until they are stereo-rectified
};

RectifyParts buildRectifyParams(const RectifyMapsArgs& args, Geometry geometry, int auxMapW, int auxMapH) {
    const RectifyCalib& calib = *args.calib;
    RectifyParts out = {};
    auto camera = [&](ViewMapping& view, const RectifyCamera& c, const float* extraRadial, int width, int height) {
        view.fx = c.fx, view.fy = c.fy, view.cx = c.cx, view.cy = c.cy;
        if (packedSize(calib.mainCamera.packedWidth) != 0) {
            view.cx -= (double(packedSize(c.packedWidth)) - width) * 0.5;
            view.cy -= (double(packedSize(c.packedHeight)) - height) * 0.5;
        }
        view.lens = lensModel(c, extraRadial);
    };
    camera(out.main, calib.mainCamera, calib.extraRadialMain, args.mainW, args.mainH);
    camera(out.aux, calib.auxCamera, calib.extraRadialAux, args.auxW, args.auxH);

    const double scale = double(args.workW) / args.mainW;
    RectifyResult& r = out.result;
    r.fx = r.newFx = scale * out.main.fx;
    r.fy = r.newFy = scale * out.main.fy;
    r.cx = scale * out.main.cx;
    r.cy = scale * out.main.cy;
    r.lens = out.main.lens;
    r.workWidth = args.workW;
    r.workHeight = args.workH;

    RectifyingRotations turn;
    double shiftX = 0, shiftY = 0;
    if (geometry == Geometry::Stereo) {
        turn = rectifyingRotations(calib);
        r.baselineVertical = turn.baselineVertical;
        r.rectAngle = static_cast<float>(rodriguesInverse(turn.second)[2] / kRectifyPi * 180);
        r.newCx = (args.rectW - 1) * 0.5;
        r.newCy = (args.rectH - 1) * 0.5;
    } else {
        turn.first = Mat3::Identity();
        turn.second = rodrigues(-Eigen::Map<const Eigen::Vector3f>(calib.rotation).cast<double>());
        r.newCx = r.cx;
        r.newCy = r.cy;
        shiftX = (auxMapW - args.workW) / 2;
        shiftY = (auxMapH - args.workH) / 2;
    }
    r.rotation = turn.first;
    // Both views get the main camera's focal lengths.
    out.main.inverse = invertProjection(r.newFx, r.newFy, r.newCx, r.newCy, turn.first);
    out.aux.inverse = invertProjection(r.newFx, r.newFy, r.newCx + shiftX, r.newCy + shiftY, turn.second);
    return out;
}

// The builders differ in the geometry, the size of the maps and where the lens distortion comes from.
void buildMaps(const RectifyMapsArgs& args, Geometry geometry, int mapW, int mapH, int auxMapW, int auxMapH,
               bool fromTables, RectifyResult* result) {
    const RectifyParts parts = buildRectifyParams(args, geometry, auxMapW, auxMapH);
    const MapPlanes main = {mapW, mapH, args.mainMapX, args.mainMapY, args.mainMask, args.mainW, args.mainH};
    const MapPlanes aux = {auxMapW, auxMapH, args.auxMapX, args.auxMapY, args.auxMask, args.auxW, args.auxH};
    if (fromTables) {
        // The two cameras' given tables join the model at different places.
        const bool whole = args.useGivenTables;
        fillMapsByTable(args.pool, parts.main, main,
                        blendedTable(parts.main, args.mainW, args.mainH, args.givenMain, whole, 9));
        fillMapsByTable(args.pool, parts.aux, aux,
                        blendedTable(parts.aux, args.auxW, args.auxH, args.givenAux, whole, 8));
    } else {
        fillMapsByModel(args.pool, parts.main, main);
        fillMapsByModel(args.pool, parts.aux, aux);
    }
    *result = parts.result;
}

ViewMapping backMapping(const RectifyResult& r) {
    return {invertProjection(r.newFx, r.newFy, r.newCx, r.newCy, r.rotation), r.fx, r.fy, r.cx, r.cy, r.lens};
}

}  // namespace

void caliRectifyMapsPlain(const RectifyMapsArgs& a, RectifyResult* result) {
    buildMaps(a, Geometry::Follow, a.workW, a.workH, a.auxMapW ? a.auxMapW : a.workW, a.auxMapH ? a.auxMapH : a.workH,
              false, result);
}
void caliRectifyMapsDist(const RectifyMapsArgs& a, RectifyResult* result) {
    buildMaps(a, Geometry::Follow, a.workW, a.workH, a.auxMapW ? a.auxMapW : a.workW, a.auxMapH ? a.auxMapH : a.workH,
              true, result);
}
void caliRectifyMapsPlainB(const RectifyMapsArgs& a, RectifyResult* result) {
    buildMaps(a, Geometry::Stereo, a.rectW, a.rectH, a.rectW, a.rectH, false, result);
}
void caliRectifyMapsDistB(const RectifyMapsArgs& a, RectifyResult* result) {
    buildMaps(a, Geometry::Stereo, a.rectW, a.rectH, a.rectW, a.rectH, true, result);
}

void caliBackMapsPlain(ParallelEngine* pool, cv::Size size, float* mapX, float* mapY, const RectifyResult& result) {
    fillMapsByModel(pool, backMapping(result), {size.width, size.height, mapX, mapY});
}

void caliBackMapsDist(ParallelEngine* pool, cv::Size size, float* mapX, float* mapY, const RectifyResult& result,
                      const float given[11], bool useGivenTable) {
    const ViewMapping view = backMapping(result);
    fillMapsByTable(pool, view, {size.width, size.height, mapX, mapY},
                    blendedTable(view, size.width, size.height, given, useGivenTable, 9));
}
