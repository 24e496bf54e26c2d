/*
 * Turns a colour picture into a bilateral grid, whose vertices stand for pixels close in place and
 * colour, and does its work on the vertices instead of the pixels. matrixOf writes the grid's
 * neighbourhoods as a sparse matrix, which kxGridSegment hands out and kxSegmentRefine solves. The
 * refinement sums the map into the vertices, solves one linear system and spreads the result back
 * through pixelVertex. Both write their results only at the end, so a failure leaves the caller's
 * arrays alone.
 */
#include "kestrix/optional/grid_solver.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kestrix/optional/sparse_matrix.h"
#include "platform/numeric.h"
#include "platform/status.h"

int32_t kxGridCellSide(int32_t width, int32_t height) { return int64_t(width) * height < 97201 ? 8 : 16; }

BilateralGrid kxBilateralGrid(const uint8_t* image, int32_t width, int32_t height, int32_t pitch) {
    BilateralGrid grid;
    buildBilateralGrid(&grid, nullptr, height, width, kxGridCellSide(width, height), [&](int32_t row, uint32_t* bins) {
        const uint8_t* p = image + ptrdiff_t(row) * pitch;
        // The upper five bits of each channel, one byte per channel: 200, 100, 50 become bins 25,
        // 12, 6.
        for (int32_t x = 0; x < width; ++x, p += 3)
            bins[x] = uint32_t(p[0] >> 3) << 16 | uint32_t(p[1] >> 3) << 8 | p[2] >> 3;
    });
    return grid;
}

namespace {

// entry(v, u) gives the value between two vertices, and on the diagonal.
template <class Entry>
KxMsrMatrix matrixOf(const BilateralGrid& grid, const Entry& entry) {
    const int32_t n = grid.vertexCount;
    std::vector<std::pair<int32_t, int32_t>> lists(n);
    size_t size = n + 1;
    grid.forEachList([&](int32_t v, int32_t first, int32_t end) {
        lists[v] = {first, end};
        // A list holds every eighth entry of its range and includes the vertex itself, which goes
        // on the diagonal and is therefore not counted.
        size += (end - first) / 8 - 1;
    });
    KxMsrMatrix m = {std::vector<float>(size), std::vector<int32_t>(size)};
    // The first n values are the diagonal, and columns[v] to columns[v + 1] bound the other
    // entries of row v. Three vertices of which only 0 and 1 are neighbours give columns 4, 5, 6,
    // 6, 1, 0.
    int32_t next = m.columns[0] = n + 1;
    for (int32_t v = 0; v < n; ++v) {
        for (int32_t e = lists[v].first; e < lists[v].second; e += 8) {
            const int32_t u = grid.neighbours[e];
            if (u == v) continue;
            m.values[next] = entry(v, u);
            m.columns[next++] = u;
        }
        m.values[v] = entry(v, v);
        m.columns[v + 1] = next;
    }
    return m;
}

}  // namespace

int32_t kxGridSegment(MHandle memory, float* values, int32_t* columns, int32_t* labels, const uint8_t* image, int32_t n,
                      int32_t width, int32_t height, int32_t pitch) {
    int32_t count = 0;
    guarded([&] {
        const BilateralGrid grid = kxBilateralGrid(image, width, height, pitch);
        const KxMsrMatrix m = matrixOf(grid, [](int32_t v, int32_t u) { return v == u ? 10.f : 1.f; });
        if (m.values.size() > size_t(n) * 3) return QVX_FAILED;
        std::copy(m.values.begin(), m.values.end(), values);
        std::copy(m.columns.begin(), m.columns.end(), columns);
        std::copy(grid.pixelVertex.begin(), grid.pixelVertex.end(), labels);
        count = grid.vertexCount;
        return QVX_OK;
    });
    return count;
}

int32_t kxSegmentRefine(MHandle memory, const uint8_t* guide, uint8_t* map, const float* confidence, int32_t width,
                        int32_t height, void* extra) {
    constexpr float kSmoothness = 16, kNothing = 0.0001f;
    if (width < 1 || height < 1) return 1;
    guarded([&] {
        const BilateralGrid grid = kxBilateralGrid(guide, width, height, 3 * width);
        const int32_t n = grid.vertexCount;
        const std::vector<int32_t> pixels = bilateralPixelCounts(grid);

        // Scales that make the smoothing keep a constant map.
        std::vector<float> scale(n, 1.f), blurred(n);
        // Aims at scale[v] times the blurred scale being pixels[v]. The root damps each step, so
        // that the values settle instead of swinging.
        for (int i = 0; i < 5; ++i) {
            bilateralBlur(grid, scale.data(), blurred.data());
            for (int32_t v = 0; v < n; ++v) scale[v] = std::sqrt(float(pixels[v]) * scale[v] / blurred[v]);
        }

        std::vector<float> weight(n), target(n), x(n);
        for (size_t i = 0; i < grid.pixelVertex.size(); ++i) {
            weight[grid.pixelVertex[i]] += confidence[i];
            target[grid.pixelVertex[i]] += confidence[i] * float(map[i]);
        }
        // The confident mean is the solver's starting point; a vertex with almost no confidence
        // starts at 0 and gets its value from its neighbours.
        for (int32_t v = 0; v < n; ++v) x[v] = weight[v] > kNothing ? target[v] / weight[v] : 0.f;

        KxMsrMatrix m = matrixOf(grid, [&](int32_t v, int32_t u) {
            if (v != u) return -kSmoothness * scale[v] * scale[u];
            // With the scales settled, a row of the smoothing part sums to 0, so a constant map
            // costs nothing. This needs the same 10 and 1 as the blur that made the scales.
            return kSmoothness * (float(pixels[v]) - scale[v] * 10 * scale[v]) + weight[v];
        });
        for (int32_t v = 0; v < n; ++v) {
            const float diagonal = m.values[v];
            if (!(std::abs(diagonal) > kNothing)) continue;
            target[v] /= diagonal;
            // Each row and its right side are divided by the diagonal, which leaves the solution
            // as it is and makes the system easier for the iterative solver. A row with a diagonal
            // near 0 stays as it is.
            for (int32_t k = m.columns[v]; k < m.columns[v + 1]; ++k) m.values[k] /= diagonal;
            m.values[v] = 1;
        }
        if (!kxBiCGSolve(memory, x.data(), m.values.data(), m.columns.data(), target.data(), n)) return QVX_FAILED;
        for (size_t i = 0; i < grid.pixelVertex.size(); ++i) {
            const int32_t value = saturateToInt<int32_t>(x[grid.pixelVertex[i]]);
            // A solution outside the byte range leaves the pixel's old value in place.
            if (value >= 0 && value <= 255) map[i] = uint8_t(value);
        }
        return QVX_OK;
    });
    return 0;
}
