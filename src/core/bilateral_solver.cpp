// Solves for one value a vertex of the bilateral grid, by conjugate gradients, and writes it to the pixels.
//
// Every sum is formed in an order of its own, fixed by the numbers of the vertices: results depend neither on the
// processor nor on how many threads work.
#include "core/bilateral_solver.h"

#include <algorithm>
#include <cstring>

#include "core/team.h"
#include "platform/numeric.h"

namespace {

// Eight vertices side by side. A compiler splits it where the processor's vectors are shorter.
typedef float Float8 __attribute__((vector_size(32)));

void load(const float* from, Float8& out) { std::memcpy(&out, from, sizeof out); }
void store(const Float8& v, float* to) { std::memcpy(to, &v, sizeof v); }
double sum(const Float8& v) {
    double total = 0;
    for (int lane = 0; lane < 8; ++lane) total += v[lane];
    return total;
}

// A block of vertices is summed in single precision; the sums of the blocks are added in double.
constexpr int32_t kBlock = BilateralGrid::kBlock;

// The equation matrix * x = b for one target, and the vectors of the iteration. All are filled up to whole slices of
// eight vertices with zeros.
struct System {
    const BilateralSolver& solver;
    int32_t count, blocks;
    Buffer<float> memory;
    Buffer<double> sums;  // two a block
    float *x, *b, *inverse, *r, *p, *t;

    explicit System(const BilateralSolver& s)
        : solver(s), count(static_cast<int32_t>(s.grid.listVertex.size())), blocks((count + kBlock - 1) / kBlock),
          memory(size_t(count) * 6), sums(size_t(blocks) * 2) {
        float* next = memory.data();
        for (float** v : {&x, &b, &inverse, &r, &p, &t}) *v = next, next += count;
    }

    // Runs body(first vertex of a slice, sum, sum) for every slice and returns the two sums over all vertices. Before
    // that t becomes the matrix times `factor`, unless that is null.
    struct Sums {
        double first, second;
    };
    template <class Body>
    Sums forSlices(Team& team, const float* factor, Body body) {
        team.stage(blocks, [&](int block) {
            const int32_t first = block * kBlock, end = std::min(first + kBlock, count);
            if (factor) multiply(first, end, factor);
            Float8 one = {}, two = {};
            for (int32_t v = first; v < end; v += 8) body(v, one, two);
            sums[2 * block] = sum(one);
            sums[2 * block + 1] = sum(two);
        });
        Sums total = {0, 0};
        for (int32_t i = 0; i < blocks; ++i) total.first += sums[2 * i], total.second += sums[2 * i + 1];
        return total;
    }

    // t = matrix * v for a block's vertices, whose lists lie in an order of their own.
    void multiply(int32_t first, int32_t end, const float* v) {
        const BilateralGrid& grid = solver.grid;
        for (int32_t i = first; i < end; i += 8) {
            Float8 sum = {};
            for (int32_t e = grid.sliceStart[i / 8]; e < grid.sliceStart[i / 8 + 1]; e += 8) {
                const int32_t* at = &grid.neighbours[e];
                const Float8 there = {v[at[0]], v[at[1]], v[at[2]], v[at[3]], v[at[4]], v[at[5]], v[at[6]], v[at[7]]};
                Float8 weight;
                load(&solver.matrix[e], weight);
                sum += weight * there;
            }
            for (int lane = 0; lane < 8; ++lane) t[grid.listVertex[i + lane]] = sum[lane];
        }
    }

    // Preconditioned by the diagonal. x holds the first guess.
    void conjugateGradient(Team& team, BilateralStop stop) {
        const double rightSide = forSlices(team, nullptr, [&](int32_t v, Float8& bb, Float8&) {
                                     Float8 bv;
                                     load(b + v, bv);
                                     bb += bv * bv;
                                 }).first;
        if (rightSide == 0) {
            std::fill_n(x, count, 0.0f);
            return;
        }
        const double threshold = double(stop.relativeTolerance) * stop.relativeTolerance * rightSide;
        Sums now = forSlices(team, x, [&](int32_t v, Float8& rr, Float8& rz) {
            Float8 bv, tv, inv;
            load(b + v, bv), load(t + v, tv), load(inverse + v, inv);
            const Float8 residual = bv - tv, z = inv * residual;
            store(residual, r + v);
            store(z, p + v);
            rr += residual * residual;
            rz += residual * z;
        });
        for (int32_t i = 0; i < stop.iterations && now.first >= threshold; ++i) {
            const double pAp = forSlices(team, p, [&](int32_t v, Float8& pt, Float8&) {
                                   Float8 pv, tv;
                                   load(p + v, pv), load(t + v, tv);
                                   pt += pv * tv;
                               }).first;
            const float alpha = static_cast<float>(now.second / pAp);
            const Sums next = forSlices(team, nullptr, [&](int32_t v, Float8& rr, Float8& rz) {
                Float8 xv, pv, rv, tv, inv;
                load(x + v, xv), load(p + v, pv), load(r + v, rv), load(t + v, tv), load(inverse + v, inv);
                xv += alpha * pv;
                rv -= alpha * tv;
                store(xv, x + v), store(rv, r + v);
                rr += rv * rv;
                rz += rv * (inv * rv);
            });
            const float beta = static_cast<float>(next.second / now.second);
            forSlices(team, nullptr, [&](int32_t v, Float8&, Float8&) {
                Float8 pv, rv, inv;
                load(p + v, pv), load(r + v, rv), load(inverse + v, inv);
                pv = inv * rv + beta * pv;
                store(pv, p + v);
            });
            now = next;
        }
    }
};

// Adds up the pixels of each vertex: `weight` their confidences, b the confidences times the target. A row of cells
// has vertices of its own.
template <class Confidence>
void splat(const BilateralGrid& grid, ParallelEngine* pool, const cv::Mat& confidence, const cv::Mat& target,
           int32_t* weight, float* b) {
    runBands(pool, freeBands(pool, grid.rows, grid.cellSide), grid.rows, grid.cellSide,
             [&](int, int32_t first, int32_t end) {
                 for (int32_t y = first; y < end; ++y) {
                     const int32_t* vertex = grid.pixelVertex.data() + size_t(y) * grid.cols;
                     const Confidence* w = confidence.ptr<Confidence>(y);
                     const uint8_t* value = target.ptr<uint8_t>(y);
                     for (int32_t x = 0; x < grid.cols; ++x) {
                         weight[vertex[x]] += static_cast<int32_t>(w[x]);
                         b[vertex[x]] += static_cast<float>(static_cast<int32_t>(w[x]) * value[x]);
                     }
                 }
             });
}

}  // namespace

void bilateralBlur(const BilateralGrid& grid, const float* in, float* out) {
    grid.forEachList([&](int32_t v, int32_t first, int32_t end) {
        float sum = 0;
        for (int32_t e = first; e < end; e += 8)
            sum += (e == grid.selfEntry[v] ? 10.0f : 1.0f) * in[grid.neighbours[e]];
        out[v] = sum;
    });
}

std::vector<int32_t> bilateralPixelCounts(const BilateralGrid& grid) {
    std::vector<int32_t> count(grid.vertexCount);
    for (int32_t v : grid.pixelVertex) ++count[v];
    return count;
}

void bilateralSetSmoothness(BilateralSolver* solver, const float* scale, const float* mass, float weight) {
    const BilateralGrid& grid = solver->grid;
    solver->matrix = Buffer<float>(grid.neighbours.size());
    solver->diagonal = Buffer<float>(grid.vertexCount);
    std::fill(solver->matrix.begin(), solver->matrix.end(), 0.0f);
    grid.forEachList([&](int32_t v, int32_t first, int32_t end) {
        for (int32_t e = first; e < end; e += 8) solver->matrix[e] = weight * -(scale[v] * scale[grid.neighbours[e]]);
        solver->diagonal[v] = weight * (mass[v] - scale[v] * 10.0f * scale[v]);
    });
}

void bilateralSolve(BilateralSolver* solver, ParallelEngine* pool, const cv::Mat& confidence, cv::Mat* target,
                    BilateralStop stop) {
    const BilateralGrid& grid = solver->grid;
    if (grid.vertexCount < 1) return;
    System system(*solver);
    std::vector<int32_t> weight(system.count);
    std::fill_n(system.b, system.count, 0.0f);
    if (confidence.depth() == CV_8U)
        splat<uint8_t>(grid, pool, confidence, *target, weight.data(), system.b);
    else
        splat<uint32_t>(grid, pool, confidence, *target, weight.data(), system.b);

    std::fill_n(system.x, system.count, 0.0f);
    std::fill_n(system.inverse, system.count, 0.0f);
    for (int32_t v = 0; v < grid.vertexCount; ++v) {
        const float held = static_cast<float>(weight[v]), diagonal = solver->diagonal[v] + held;
        solver->matrix[grid.selfEntry[v]] = diagonal;
        system.inverse[v] = diagonal != 0 ? 1 / diagonal : 1;
        system.x[v] = weight[v] ? system.b[v] / held : 0;
    }
    Team::run(pool, [&](Team& team) { system.conjugateGradient(team, stop); });

    // Rounded, and kept within a byte: an iteration that ends at its cap can overshoot.
    std::vector<uint8_t> level(grid.vertexCount);
    for (int32_t v = 0; v < grid.vertexCount; ++v) level[v] = clampToByte(saturateToInt<int32_t>(system.x[v] + 0.5f));
    runBands(pool, freeBands(pool, grid.rows), grid.rows, 1, [&](int, int32_t first, int32_t end) {
        for (int32_t y = first; y < end; ++y) {
            const int32_t* vertex = grid.pixelVertex.data() + size_t(y) * grid.cols;
            uint8_t* out = target->ptr<uint8_t>(y);
            for (int32_t x = 0; x < grid.cols; ++x) out[x] = level[vertex[x]];
        }
    });
}
