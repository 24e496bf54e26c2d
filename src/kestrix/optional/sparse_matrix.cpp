/*
 * Builds and combines sparse matrices row by row, and solves equations with them. Products, sums
 * and differences go through Rows, which gathers a row's contributions by column in a dense array
 * and then appends what is left to the result. Its rows have to be ended in order from 0, because
 * each begins where the one before stopped. The adjacency matrix chains the other parts: two
 * sorts, two matrices from triplets and one sum. The solver only reads its matrix, through a plain
 * and a transposed product.
 */
#include "kestrix/optional/sparse_matrix.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "platform/status.h"

namespace {

bool isPresent(const int32_t* columns, int32_t n) { return columns[0] == n + 1; }

// Builds a matrix row by row; a row's entries come out in the order in which their columns were first touched.
class Rows {
public:
    // Entries start at n + 1 because columns[0 .. n] hold the row starts; values[n] stays unused.
    Rows(float* values, int32_t* columns, int32_t n)
        : values_(values), columns_(columns), next_(n + 1), sum_(n), isTouched_(n) {
        columns_[0] = next_;
    }
    void add(int32_t column, float value) {
        // A flag of its own, since a sum can return to zero: a column that got 1 and then -1 is
        // still listed just once.
        if (!isTouched_[column]) {
            isTouched_[column] = true;
            touched_.push_back(column);
        }
        sum_[column] += value;
    }
    // Entries up to `nothing` are left out.
    void endRow(int32_t row, float nothing) {
        // The diagonal has a fixed place and is stored whatever its size, as 0 when nothing was
        // added.
        values_[row] = sum_[row];
        for (int32_t column : touched_) {
            if (column != row && std::abs(sum_[column]) > nothing) {
                values_[next_] = sum_[column];
                columns_[next_++] = column;
            }
            // Resetting only the touched columns readies the array for the next row without a walk
            // over all n.
            sum_[column] = 0;
            isTouched_[column] = false;
        }
        touched_.clear();
        columns_[row + 1] = next_;
    }

private:
    float* values_;
    int32_t *columns_, next_;
    std::vector<float> sum_;
    std::vector<bool> isTouched_;
    std::vector<int32_t> touched_;
};

// X + factor * Y. The result needs arrays of its own, because its rows are written while later
// rows of X and Y are still to be read.
void combine(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
             const int32_t* yColumns, int32_t n, float factor, float nothing) {
    if (!isPresent(xColumns, n) || !isPresent(yColumns, n)) return;
    Rows rows(values, columns, n);
    for (int32_t i = 0; i < n; ++i) {
        rows.add(i, xValues[i] + factor * yValues[i]);
        for (int32_t k = xColumns[i]; k < xColumns[i + 1]; ++k) rows.add(xColumns[k], xValues[k]);
        for (int32_t k = yColumns[i]; k < yColumns[i + 1]; ++k) rows.add(yColumns[k], factor * yValues[k]);
        rows.endRow(i, nothing);
    }
}

}  // namespace

// Goes through the entries once, so one that is out of order stops the reading: of rows 0, 2, 1
// the last is never taken. Several entries on one place off the diagonal are all kept and add up
// in products.
void kxMsrFromTriplets(float* values, int32_t* columns, const int32_t* entryRows, const int32_t* entryColumns,
                       const float* entryValues, int32_t count, int32_t n) {
    std::fill_n(values, n, 0.f);
    // With n = 3 and entries at (0,1), (2,0), (2,2), columns[0 .. 3] become 4, 5, 5, 6: row 1 is
    // empty, and the last entry goes to values[2].
    int32_t next = columns[0] = n + 1;
    for (int32_t row = 0, i = 0; row < n; ++row) {
        for (; i < count && entryRows[i] == row; ++i) {
            if (entryColumns[i] == row) {
                values[row] = entryValues[i];
            } else {
                values[next] = entryValues[i];
                columns[next++] = entryColumns[i];
            }
        }
        columns[row + 1] = next;
    }
}

void kxMsrMultiply(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
                   const int32_t* yColumns, int32_t n) {
    if (!isPresent(xColumns, n) || !isPresent(yColumns, n)) return;
    Rows rows(values, columns, n);
    // Adds factor times row j of Y. Row i of the product is the sum of these over the entries of X
    // in row i, its diagonal included.
    auto addRow = [&](float factor, int32_t j) {
        for (int32_t k = yColumns[j]; k < yColumns[j + 1]; ++k) rows.add(yColumns[k], factor * yValues[k]);
        rows.add(j, factor * yValues[j]);
    };
    for (int32_t i = 0; i < n; ++i) {
        addRow(xValues[i], i);
        for (int32_t k = xColumns[i]; k < xColumns[i + 1]; ++k) addRow(xValues[k], xColumns[k]);
        rows.endRow(i, 0);
    }
}

void kxMsrAdd(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
              const int32_t* yColumns, int32_t n) {
    // Drops sums of magnitude up to 1e-7, while the difference below drops only exact zeros.
    combine(values, columns, xValues, xColumns, yValues, yColumns, n, 1, 1e-7f);
}

void kxMsrSubtract(float* values, int32_t* columns, const float* xValues, const int32_t* xColumns, const float* yValues,
                   const int32_t* yColumns, int32_t n) {
    combine(values, columns, xValues, xColumns, yValues, yColumns, n, -1, 0);
}

void kxMsrSymmetricAdjacency(float* values, int32_t* columns, int32_t* pairRows, int32_t* pairColumns, int32_t count,
                             int32_t n) {
    if (count < 1) {
        std::fill_n(values, n, 2.f);
        // All row starts are equal, so no row has entries off the diagonal.
        std::fill_n(columns, n + 1, n + 1);
        return;
    }
    const std::vector<float> ones(count, 1.f);
    // Room for the worst case, in which no pair lies on the diagonal. The sum can need up to n + 1
    // + 2 * count.
    std::vector<float> a(n + 1 + count), transposed(a.size());
    std::vector<int32_t> aColumns(a.size()), transposedColumns(a.size());
    // The transposed matrix swaps the roles of rows and columns, and needs a sort of its own
    // because kxMsrFromTriplets expects the entries by row.
    std::vector<int32_t> rows(pairColumns, pairColumns + count), cols(pairRows, pairRows + count);
    kxQuickSort(pairRows, pairColumns, 0, count - 1);
    kxQuickSort(rows.data(), cols.data(), 0, count - 1);
    kxMsrFromTriplets(a.data(), aColumns.data(), pairRows, pairColumns, ones.data(), count, n);
    kxMsrFromTriplets(transposed.data(), transposedColumns.data(), rows.data(), cols.data(), ones.data(), count, n);
    kxMsrAdd(values, columns, a.data(), aColumns.data(), transposed.data(), transposedColumns.data(), n);
}

// Partitions around a pivot value, recurses into the right part and loops on the left one. Equal
// keys may change their order. An empty range, such as hi = -1, returns at once.
void kxQuickSort(int32_t* keys, int32_t* payload, int32_t lo, int32_t hi) {
    while (lo < hi) {
        // A copy, since the swaps move the pivot element itself.
        const int32_t pivot = keys[lo + (hi - lo) / 2];
        int32_t i = lo, j = hi;
        while (i <= j) {
            while (keys[i] < pivot) ++i;
            while (keys[j] > pivot) --j;
            if (i > j) break;
            std::swap(keys[i], keys[j]);
            std::swap(payload[i++], payload[j--]);
        }
        kxQuickSort(keys, payload, i, hi);
        hi = j;
    }
}

int32_t kxBiCGSolve(MHandle memory, float* x, const float* values, const int32_t* columns, const float* b, int32_t n) {
    constexpr int kMostSteps = 32;
    constexpr float kTolerance = 0.001f;
    if (!isPresent(columns, n)) return 0;
    auto multiply = [&](const float* v, float* out) {
        for (int32_t i = 0; i < n; ++i) {
            out[i] = values[i] * v[i];
            for (int32_t k = columns[i]; k < columns[i + 1]; ++k) out[i] += values[k] * v[columns[k]];
        }
    };
    auto multiplyTransposed = [&](const float* v, float* out) {
        // The whole diagonal comes first: the loop below scatters into places of any row, which a
        // later assignment would wipe out.
        for (int32_t i = 0; i < n; ++i) out[i] = values[i] * v[i];
        for (int32_t i = 0; i < n; ++i)
            for (int32_t k = columns[i]; k < columns[i + 1]; ++k) out[columns[k]] += values[k] * v[i];
    };
    auto dot = [&](const float* u, const float* v) {
        float sum = 0;
        for (int32_t i = 0; i < n; ++i) sum += u[i] * v[i];
        return sum;
    };
    int32_t converged = 0;
    guarded([&] {
        const Buffer<float> work(size_t(n) * 5, memory);
        // Five vectors share one buffer. q holds in turn matrix * x, matrix * p and the transposed
        // product.
        float *r = work.data(), *shadow = r + n, *p = shadow + n, *shadowP = p + n, *q = shadowP + n;
        multiply(x, q);
        for (int32_t i = 0; i < n; ++i) r[i] = shadow[i] = p[i] = shadowP[i] = b[i] - q[i];
        float rho = dot(shadow, r);
        // rho is a squared length here, as shadow equals r. A start of 500 gives a tolerance of
        // 0.5, one of 0.2 gives 0.001.
        const float tolerance = kTolerance * std::max(rho, 1.f);
        // A first guess that is good enough is returned unchanged.
        converged = rho < tolerance;
        for (int step = 0; step < kMostSteps && !converged; ++step) {
            multiply(p, q);
            const float alpha = rho / dot(shadowP, q);
            for (int32_t i = 0; i < n; ++i) {
                x[i] += alpha * p[i];
                r[i] -= alpha * q[i];
            }
            // q may be reused only now that r has taken its share of matrix * p.
            multiplyTransposed(shadowP, q);
            for (int32_t i = 0; i < n; ++i) shadow[i] -= alpha * q[i];
            const float next = dot(shadow, r);
            // After the first step shadow and r are different vectors, so their product can be
            // negative.
            converged = std::abs(next) < tolerance;
            const float beta = next / rho;
            for (int32_t i = 0; i < n; ++i) {
                p[i] = r[i] + beta * p[i];
                shadowP[i] = shadow[i] + beta * shadowP[i];
            }
            rho = next;
        }
        return QVX_OK;
    });
    // On 0 after the last step x holds the latest approximation, not the first guess.
    return converged;
}
