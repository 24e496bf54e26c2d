/*
 * Works on bilateral grids in three ways: it builds grids with fewer vertices by merging rare
 * colours first, filters a map by weighted votes between nearby vertices, and applies a blur given
 * as up to five sparse matrices. The matrices keep their diagonal in the first n values, and
 * columns[n] is the number of entries in use, which copyOf, sum and writeOut rely on. A blur whose
 * columns don't begin with n + 1 counts as absent. The functions that write in place compute
 * everything in buffers of their own and copy at the end.
 */
#include "kestrix/optional/grid_vote.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <vector>

#include "kestrix/optional/grid_solver.h"
#include "kestrix/optional/sparse_matrix.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr int kBlurs = 5;

// A pixel's colour as a bin of each channel, six bits each.
int32_t keyOf(const uint8_t* p) { return (p[0] >> 3) << 12 | (p[1] >> 3) << 6 | p[2] >> 3; }

// Sums the bin differences of the three channels, each cut off at most. Bins go up to 31, so the
// default of 64 cuts nothing off.
int distance(int32_t a, int32_t b, int most = 64) {
    int sum = 0;
    for (int shift : {0, 6, 12}) sum += std::min(std::abs((a >> shift & 63) - (b >> shift & 63)), most);
    return sum;
}

// Gives the rare colours of a cell the nearest frequent one; a cell without any gets its first colour.
void mergeRareColours(uint8_t* pixels, int32_t width, int32_t height, ptrdiff_t pitch) {
    constexpr int kFrequent = 4;
    std::map<int32_t, int> counts;
    std::vector<int32_t> keys;  // in the order in which they occur
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const int32_t key = keyOf(pixels + y * pitch + 3 * x);
            // Keeping the order of occurrence makes the fallback colour and the choice between
            // equally near colours depend on the pixels, not on the order of the map.
            if (++counts[key] == 1) keys.push_back(key);
        }
    std::map<int32_t, int32_t> target;
    for (int32_t key : keys) {
        // Above the largest possible distance of 3 * 31 = 93, so any frequent colour beats it. A
        // frequent colour is at distance 0 from itself and stays.
        int nearest = 256;
        target[key] = keys[0];
        for (int32_t other : keys)
            if (counts[other] >= kFrequent && distance(key, other) < nearest) {
                nearest = distance(key, other);
                target[key] = other;
            }
    }
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            uint8_t* p = pixels + y * pitch + 3 * x;
            const int32_t key = target[keyOf(p)];
            // Even colours that keep their bin lose their lower three bits: 205 is in bin 25 and
            // becomes 200.
            for (int c = 0; c < 3; ++c) p[c] = uint8_t((key >> (12 - 6 * c) & 63) << 3);
        }
}

// op: kxMsrMultiply or kxMsrAdd. room: entries that the result can have.
template <class Operation>
KxMsrMatrix combined(const Operation& op, const KxMsrMatrix& x, const KxMsrMatrix& y, int32_t n, size_t room) {
    // The operation gets no size to check against, so room has to be an upper bound. The vectors
    // keep that length, and only columns[n] tells how much of them is filled.
    KxMsrMatrix m = {std::vector<float>(room), std::vector<int32_t>(room)};
    op(m.values.data(), m.columns.data(), x.values.data(), x.columns.data(), y.values.data(), y.columns.data(), n);
    return m;
}

KxMsrMatrix sum(const KxMsrMatrix& x, const KxMsrMatrix& y, int32_t n) {
    return combined(kxMsrAdd, x, y, n, size_t(x.columns[n]) + y.columns[n]);
}

KxMsrMatrix product(const KxMsrMatrix& x, const KxMsrMatrix& y, int32_t n) {
    size_t room = n + 1;
    auto rowSize = [&](int32_t j) { return y.columns[j + 1] - y.columns[j] + 1; };
    for (int32_t i = 0; i < n; ++i) {
        // Row i of the product can hold row i of y, for the diagonal of x, and one row of y for
        // each other entry of x. The 1 in rowSize is for y's diagonal. Entries that fall together
        // only make the result smaller.
        room += rowSize(i);
        for (int32_t k = x.columns[i]; k < x.columns[i + 1]; ++k) room += rowSize(x.columns[k]);
    }
    return combined(kxMsrMultiply, x, y, n, room);
}

KxMsrMatrix copyOf(const float* values, const int32_t* columns, int32_t n) {
    return {std::vector<float>(values, values + columns[n]), std::vector<int32_t>(columns, columns + columns[n])};
}

KxMsrMatrix tenTimes(KxMsrMatrix m) {
    for (float& v : m.values) v *= 10;
    return m;
}

void writeOut(const KxMsrMatrix& m, int32_t n, float* values, int32_t* columns) {
    std::copy_n(m.values.begin(), m.columns[n], values);
    std::copy_n(m.columns.begin(), m.columns[n], columns);
}

std::vector<KxMsrMatrix> presentBlurs(float* const* values, int32_t* const* columns, int32_t n) {
    std::vector<KxMsrMatrix> blurs;
    for (int d = 0; d < kBlurs; ++d)
        if (columns[d][0] == n + 1) blurs.push_back(copyOf(values[d], columns[d], n));
    // These are copies, so a later writeOut can go to the same arrays that a blur came from.
    return blurs;
}

}  // namespace

int32_t kxGridSegmentMerged(float* values, int32_t* columns, int32_t* labels, const uint8_t* image, int32_t n,
                            int32_t width, int32_t height, int32_t pitch) {
    int32_t count = 0;
    guarded([&] {
        std::vector<uint8_t> merged(size_t(width) * height * 3);
        for (int32_t y = 0; y < height; ++y)
            std::copy_n(image + ptrdiff_t(y) * pitch, 3 * width, &merged[size_t(y) * width * 3]);
        // The side has to be the one that kxBilateralGrid uses, so that colours are merged within
        // the cells that later hold the vertices. Fewer colours in a cell mean fewer vertices.
        const int32_t side = kxGridCellSide(width, height);
        for (int32_t y = 0; y < height; y += side)
            for (int32_t x = 0; x < width; x += side)
                mergeRareColours(&merged[(size_t(y) * width + x) * 3], std::min(side, width - x),
                                 std::min(side, height - y), ptrdiff_t(3) * width);
        count = kxGridSegment(nullptr, values, columns, labels, merged.data(), n, width, height, 3 * width);
        return QVX_OK;
    });
    return count;
}

float kxGridVoteWeight(int32_t dx, int32_t dy, int32_t key1, int32_t key2, int32_t s) {
    // Each bin of colour distance halves the weight, and so do two cells of distance. With s = 3
    // the same cell and colour give 2^3 = 8, a cell beside it 2^2 = 4 because 5 / 2 is rounded
    // down. Capping each channel at s keeps the lowest weight within reach at 2^-9.
    return float(std::ldexp(1.0, (2 * s - std::abs(dx) - std::abs(dy)) / 2 - distance(key1, key2, s)));
}

int32_t kxGridVoteFilter(const uint8_t* guide, uint8_t* map, const float* weights, int32_t n, int32_t width,
                         int32_t height, int32_t pitch) {
    constexpr int32_t kReach = 3;
    struct Vertex {
        int32_t cellX, cellY, key;
        float weight;
        int32_t sum;
        uint8_t mean;
    };
    int32_t count = 0;
    guarded([&] {
        const BilateralGrid grid = kxBilateralGrid(guide, width, height, pitch);
        const int32_t side = grid.cellSide, across = (width + side - 1) / side, down = (height + side - 1) / side;
        std::vector<Vertex> vertices(grid.vertexCount);
        for (int32_t y = 0, i = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x, ++i) {
                Vertex& v = vertices[grid.pixelVertex[i]];
                // Every pixel of a vertex lies in the same cell and the same bins, so writing
                // these fields again doesn't change them.
                v.cellX = x / side;
                v.cellY = y / side;
                v.key = keyOf(guide + ptrdiff_t(y) * pitch + 3 * x);
                v.weight += weights[i];
                v.sum = saturateToInt<int32_t>(float(v.sum) + float(map[i]) * weights[i]);
            }
        // The vertices of a cell follow each other.
        std::vector<int32_t> cellStart(size_t(across) * down + 1);
        for (Vertex& v : vertices) {
            // A vertex without weight has no meaningful mean, but its votes below are multiplied
            // by that weight and add 0.
            v.mean = clampToByte(saturateToInt<int32_t>(float(v.sum) / v.weight));
            ++cellStart[v.cellY * across + v.cellX + 1];
        }
        // The counts were put one place further, so the running sum gives each cell's first
        // vertex: cells of 2, 0 and 3 vertices become 0, 2, 2, 5. This needs the vertices to be
        // ordered by cell, row by row.
        for (size_t c = 1; c < cellStart.size(); ++c) cellStart[c] += cellStart[c - 1];

        std::vector<uint8_t> result(vertices.size());
        for (size_t i = 0; i < vertices.size(); ++i) {
            const Vertex& v = vertices[i];
            // Votes are gathered by mean value from up to 7 by 7 cells, fewer at the borders. They
            // read only vertices, while results go to an array of their own, so no vertex sees a
            // filtered neighbour.
            float histogram[256] = {};
            for (int32_t cy = std::max(v.cellY - kReach, 0); cy <= std::min(v.cellY + kReach, down - 1); ++cy)
                for (int32_t cx = std::max(v.cellX - kReach, 0); cx <= std::min(v.cellX + kReach, across - 1); ++cx)
                    for (int32_t u = cellStart[cy * across + cx]; u < cellStart[cy * across + cx + 1]; ++u) {
                        const Vertex& other = vertices[u];
                        histogram[other.mean] +=
                            other.weight * kxGridVoteWeight(cx - v.cellX, cy - v.cellY, v.key, other.key, kReach);
                    }
            float votes = 0, values = 0;
            for (int value = 0; value < 256; ++value) {
                votes += histogram[value];
                values += float(value) * histogram[value];
            }
            // The weighted mean of the votes, with its fraction dropped. The limit avoids a
            // division by 0 where no one has weight, and such pixels become 0.
            result[i] = votes > 1e-8f ? uint8_t(values / votes) : 0;
        }
        for (size_t i = 0; i < grid.pixelVertex.size(); ++i) map[i] = result[grid.pixelVertex[i]];
        count = grid.vertexCount;
        return QVX_OK;
    });
    return count;
}

void kxGridBlurApply(float* x, float* const* values, int32_t* const* columns, int32_t n) {
    guarded([&] {
        std::vector<float> y(n);
        // Computes y = (10 * I + the sum of the blurs) * x. It can't be done within x, since every
        // row reads entries that others would have replaced.
        for (int32_t i = 0; i < n; ++i) y[i] = 10 * x[i];
        for (int d = 0; d < kBlurs; ++d) {
            if (columns[d][0] != n + 1) continue;
            for (int32_t i = 0; i < n; ++i) {
                y[i] += values[d][i] * x[i];
                for (int32_t k = columns[d][i]; k < columns[d][i + 1]; ++k) y[i] += values[d][k] * x[columns[d][k]];
            }
        }
        std::copy(y.begin(), y.end(), x);
        return QVX_OK;
    });
}

void kxGridBlurMatrix(float* values, int32_t* columns, const float* aValues, const int32_t* aColumns,
                      float* const* blurValues, int32_t* const* blurColumns, int32_t n) {
    if (aColumns[0] != n + 1) return;
    guarded([&] {
        // Builds 10 * A plus the product of each blur with A, the matrix form of what
        // kxGridBlurApply does to a vector. The output arrays need room for the result's
        // columns[n] entries, which is not checked here.
        const KxMsrMatrix a = copyOf(aValues, aColumns, n);
        KxMsrMatrix total = tenTimes(a);
        for (const KxMsrMatrix& blur : presentBlurs(blurValues, blurColumns, n))
            total = sum(total, product(blur, a, n), n);
        writeOut(total, n, values, columns);
        return QVX_OK;
    });
}

void kxGridBlurMatrixAlt(float* values, int32_t* columns, const float* aValues, const int32_t* aColumns,
                         float* const* blurValues, int32_t* const* blurColumns, int32_t n) {
    if (aColumns[0] != n + 1) return;
    guarded([&] {
        const KxMsrMatrix a = copyOf(aValues, aColumns, n);
        // A matrix of zeros to start the sum with: every row begins and ends at n + 1 and so has
        // no entries beside its diagonal.
        KxMsrMatrix all = {std::vector<float>(n + 1), std::vector<int32_t>(n + 1, n + 1)};
        for (const KxMsrMatrix& blur : presentBlurs(blurValues, blurColumns, n)) all = sum(all, blur, n);
        // Adding the blurs first takes a single product with A instead of one per blur. The matrix
        // is the same as kxGridBlurMatrix's except for rounding.
        writeOut(sum(product(all, a, n), tenTimes(a), n), n, values, columns);
        return QVX_OK;
    });
}
