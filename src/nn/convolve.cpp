// Sums of products over windows of feature maps. The input is cut into bands of rows that fit the
// second-level cache; each band is copied with its border, so that every product of a window lies at one
// fixed offset, and then serves all output channels.
#include "nn/convolve.h"

#include <algorithm>

#include <hwy/highway.h>

#include "nn/fused.h"
#include "nn/padding.h"
#include "nn/parallel.h"

namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr int kLanes = HWY_LANES(float);
constexpr int64_t kBandFloats = 32 * 1024;  // a band's inputs
constexpr int kPlaceProducts = 128;         // inputs of the places that are computed together, in vectors

// The products of one group of channels, in the order of the weights.
struct Sums {
    SumOrder order;
    int channels;            // output channels
    int count;               // products of an output value
    int taps;                // of these, products of one input channel
    const int32_t* offsets;  // from the value under the window's corner to the value of each product
    const float* weights;
    const float* bias;  // null: 0
    size_t outPlane;
};

// Equal rows of output values. The window's corner moves inStep floats from row to row, one from column
// to column.
struct Patch {
    const float* in;
    float* out;
    int64_t inStep, outStep;
    int64_t rows, columns;
};

// ---- Orders of adding one channel's products ------------------------------------

// v, product of tap t = x(t) * w(t); the result is the new sum.
// Nine products in C fused chains: the first goes on from the sum, chain c has the taps c, c + C, ...
template <int C>
struct Chains {
    template <class V, class X, class W>
    static V add(V v, const X& x, const W& w, bool) {
        for (int t = 0; t < 9; t += C) v = fusedMulAdd(w(t), x(t), v);
        for (int c = 1; c < C; ++c) {
            V chain = hn::Mul(w(c), x(c));
            for (int t = c + C; t < 9; t += C) chain = fusedMulAdd(w(t), x(t), chain);
            v = hn::Add(v, chain);
        }
        return v;
    }
};

struct Lanes4x4 {
    template <class V, class X, class W>
    static V add(V v, const X& x, const W& w, bool) {
        const auto column = [&](int i) {
            V sum = hn::Mul(w(i), x(i));
            for (int t = i + 4; t < 16; t += 4) sum = fusedMulAdd(w(t), x(t), sum);
            return sum;
        };
        const V left = hn::Add(column(0), column(1));
        return hn::Add(v, hn::Add(left, hn::Add(column(2), column(3))));
    }
};

struct Pairs2x2 {
    template <class V, class X, class W>
    static V add(V v, const X& x, const W& w, bool oddLast) {
        const auto p = [&](int t) { return hn::Mul(w(t), x(t)); };
        if (oddLast) return hn::Add(hn::Add(hn::Add(v, p(0)), p(2)), hn::Add(p(1), p(3)));
        return hn::Add(hn::Add(hn::Add(hn::Add(v, p(0)), p(1)), p(2)), p(3));
    }
};

// ---- Kernels ----------------------------------------------------------------------

// M output channels at N places: each weight serves N vectors, each loaded vector M channels.
template <int M, int N, bool fused, class D>
HWY_INLINE void sumTile(D d, const Sums& sums, int channel, const float* const* in, float* const* out) {
    using V = hn::Vec<D>;
    const bool biasLast = sums.order == SumOrder::BiasLast;
    const float* weights[M];
    V bias[M], acc[M][N];
    for (int m = 0; m < M; ++m) {
        weights[m] = sums.weights + size_t(channel + m) * sums.count;
        bias[m] = sums.bias ? hn::Set(d, sums.bias[channel + m]) : hn::Zero(d);
        for (int n = 0; n < N; ++n) acc[m][n] = biasLast ? hn::Zero(d) : bias[m];
    }
    for (int k = 0; k < sums.count; ++k) {
        const ptrdiff_t offset = sums.offsets[k];
        V x[N];
        for (int n = 0; n < N; ++n) x[n] = hn::LoadU(d, in[n] + offset);
        for (int m = 0; m < M; ++m) {
            const V w = hn::Set(d, weights[m][k]);
            for (int n = 0; n < N; ++n)
                acc[m][n] = fused ? fusedMulAdd(w, x[n], acc[m][n]) : hn::Add(acc[m][n], hn::Mul(w, x[n]));
        }
    }
    for (int m = 0; m < M; ++m)
        for (int n = 0; n < N; ++n) {
            if (biasLast) acc[m][n] = hn::Add(bias[m], acc[m][n]);
            hn::StoreU(acc[m][n], d, out[n] + size_t(channel + m) * sums.outPlane);
        }
}

// The same with each input channel's products in C chains.
template <int C, int M, int N, class D>
HWY_INLINE void sumChainTile(D d, const Sums& sums, int channel, const float* const* in, float* const* out) {
    using V = hn::Vec<D>;
    const float* weights[M];
    V acc[M][N], chain[M][N];
    for (int m = 0; m < M; ++m) {
        weights[m] = sums.weights + size_t(channel + m) * sums.count;
        for (V& sum : acc[m]) sum = sums.bias ? hn::Set(d, sums.bias[channel + m]) : hn::Zero(d);
    }
    const auto addTap = [&](int k, V(&to)[M][N]) {
        V x[N];
        for (int n = 0; n < N; ++n) x[n] = hn::LoadU(d, in[n] + ptrdiff_t(sums.offsets[k]));
        for (int m = 0; m < M; ++m) {
            const V w = hn::Set(d, weights[m][k]);
            for (int n = 0; n < N; ++n) to[m][n] = fusedMulAdd(w, x[n], to[m][n]);
        }
    };
    for (int k = 0; k < sums.count; k += 9) {
        for (int t = 0; t < 9; t += C) addTap(k + t, acc);
        for (int c = 1; c < C; ++c) {
            for (auto& row : chain)
                for (V& sum : row) sum = hn::Zero(d);
            for (int t = c; t < 9; t += C) addTap(k + t, chain);
            for (int m = 0; m < M; ++m)
                for (int n = 0; n < N; ++n) acc[m][n] = hn::Add(acc[m][n], chain[m][n]);
        }
    }
    for (int m = 0; m < M; ++m)
        for (int n = 0; n < N; ++n) hn::StoreU(acc[m][n], d, out[n] + size_t(channel + m) * sums.outPlane);
}

// One output channel at N places, each input channel's products added as Order says.
template <class Order, int N, class D>
HWY_INLINE void sumOrdered(D d, const Sums& sums, int channel, const float* const* in, float* const* out) {
    using V = hn::Vec<D>;
    V acc[N];
    for (int n = 0; n < N; ++n) acc[n] = sums.bias ? hn::Set(d, sums.bias[channel]) : hn::Zero(d);
    const float* weights = sums.weights + size_t(channel) * sums.count;
    const bool odd = sums.count / sums.taps % 2 == 1;
    for (int k = 0; k < sums.count; k += sums.taps) {
        const auto w = [&](int t) { return hn::Set(d, weights[k + t]); };
        for (int n = 0; n < N; ++n) {
            const auto x = [&](int t) { return hn::LoadU(d, in[n] + ptrdiff_t(sums.offsets[k + t])); };
            acc[n] = Order::add(acc[n], x, w, odd && k + sums.taps == sums.count);
        }
    }
    for (int n = 0; n < N; ++n) hn::StoreU(acc[n], d, out[n] + size_t(channel) * sums.outPlane);
}

// Calls kernel(d, in, out, places) for lists of places, each a vector, that cover the patch: N or a
// multiple of it at a time. The last vector of a row may overlap the one before it, and the last place
// may come several times: the same values are stored again.
template <int N, int L = kLanes, class Kernel>
void forPlaces(const Sums& sums, const Patch& patch, const Kernel& kernel) {
    if (patch.columns < L) {
        if constexpr (L > 1) forPlaces<N, (L > 4 ? L / 2 : 1)>(sums, patch, kernel);
        return;
    }
    constexpr int kGroups = 8;
    // As many as share the first-level cache while they serve one output channel after the other.
    const int most = N * std::clamp(kPlaceProducts / sums.count, 1, kGroups);
    const hn::CappedTag<float, L> d;
    const float* in[N * kGroups];
    float* out[N * kGroups];
    int places = 0;
    for (int64_t y = 0; y < patch.rows; ++y)
        for (int64_t x = 0; x < patch.columns; x += L) {
            const int64_t at = std::min(x, patch.columns - L);
            in[places] = patch.in + y * patch.inStep + at;
            out[places] = patch.out + y * patch.outStep + at;
            if (++places < most) continue;
            kernel(d, in, out, places);
            places = 0;
        }
    if (!places) return;
    for (; places % N; ++places) {
        in[places] = in[places - 1];
        out[places] = out[places - 1];
    }
    kernel(d, in, out, places);
}

// Covers the patch and output channels first .. end - 1 with tiles of M channels at N places.
template <int M, int N, class Tile>
void forTiles(const Sums& sums, int first, int end, const Patch& patch, const Tile& tile) {
    forPlaces<N>(sums, patch, [&](auto d, auto in, auto out, int places) {
        for (int m = first; m < end; m += M)
            for (int i = 0; i < places; i += N) tile(d, std::min(m, end - M), in + i, out + i);
    });
}

template <int M, int N, bool fused>
void sumTiles(const Sums& sums, int channels, const Patch& patch) {
    forTiles<M, N>(sums, 0, channels, patch,
                   [&](auto d, int channel, auto in, auto out) { sumTile<M, N, fused>(d, sums, channel, in, out); });
}

template <bool fused>
void sumChannels(const Sums& sums, int channels, const Patch& patch) {
    if (channels >= 4)
        sumTiles<4, 3, fused>(sums, channels, patch);
    else if (channels >= 2)
        sumTiles<2, 4, fused>(sums, channels, patch);
    else if (channels == 1)
        sumTiles<1, 8, fused>(sums, channels, patch);
}

template <int C, int M, int N>
void sumInChains(const Sums& sums, int first, const Patch& patch) {
    forTiles<M, N>(sums, first, sums.channels, patch,
                   [&](auto d, int channel, auto in, auto out) { sumChainTile<C, M, N>(d, sums, channel, in, out); });
}

template <class Order>
void sumOrderedChannels(const Sums& sums, const Patch& patch) {
    forTiles<1, 4>(sums, 0, sums.channels, patch,
                   [&](auto d, int channel, auto in, auto out) { sumOrdered<Order, 4>(d, sums, channel, in, out); });
}

// A 3 x 3 window over one input channel: the nine weights stay in registers.
template <class Order>
void sumOneChannel3x3(const Sums& sums, int channel, const Patch& patch) {
    const hn::CappedTag<float, kLanes> d;
    using V = hn::Vec<decltype(d)>;
    V weights[9];
    for (int t = 0; t < 9; ++t) weights[t] = hn::Set(d, sums.weights[channel * 9 + t]);
    const V bias = sums.bias ? hn::Set(d, sums.bias[channel]) : hn::Zero(d);
    const auto w = [&](int t) { return weights[t]; };
    for (int64_t y = 0; y < patch.rows; ++y) {
        const float* in[9];
        for (int t = 0; t < 9; ++t) in[t] = patch.in + y * patch.inStep + sums.offsets[t];
        float* out = patch.out + channel * sums.outPlane + y * patch.outStep;
        const auto sumAt = [&](int64_t at) {
            const auto x = [&](int t) { return hn::LoadU(d, in[t] + at); };
            hn::StoreU(Order::add(bias, x, w, false), d, out + at);
        };
        int64_t at = 0;
        for (; at + kLanes <= patch.columns; at += kLanes) sumAt(at);
        if (at < patch.columns) sumAt(patch.columns - kLanes);
    }
}

void sumPatch(const Sums& sums, const Patch& patch) {
    if (sums.count == 9 && patch.columns >= kLanes) {
        if (sums.order == SumOrder::Fused) {
            for (int m = 0; m < sums.channels; ++m) sumOneChannel3x3<Chains<1>>(sums, m, patch);
            return;
        }
        if (sums.order == SumOrder::Fused3x3 && sums.channels == 1) return sumOneChannel3x3<Chains<2>>(sums, 0, patch);
    }
    switch (sums.order) {
        case SumOrder::BiasLast:
        case SumOrder::Separate: return sumChannels<false>(sums, sums.channels, patch);
        case SumOrder::Fused:
        case SumOrder::FusedPlane: return sumChannels<true>(sums, sums.channels, patch);
        case SumOrder::Fused3x3:
            sumChannels<true>(sums, sums.channels & ~1, patch);
            if (sums.channels & 1) sumInChains<2, 1, 6>(sums, sums.channels - 1, patch);
            return;
        case SumOrder::Columns3x3:
            return sums.channels > 1 ? sumInChains<3, 2, 3>(sums, 0, patch) : sumInChains<3, 1, 6>(sums, 0, patch);
        case SumOrder::Lanes4x4: return sumOrderedChannels<Lanes4x4>(sums, patch);
        case SumOrder::Pairs2x2: return sumOrderedChannels<Pairs2x2>(sums, patch);
    }
}

// ---- The last columns ---------------------------------------------------------------

// Adds the products p(0) .. p(taps - 1) of one input channel, added to each other first, to v.
template <class V, class P>
V addTogether(SumOrder order, int taps, const P& p, V v) {
    using hn::Add;
    if (order == SumOrder::Fused3x3) {
        const auto column = [&](int t) { return Add(Add(p(t), p(t + 3)), p(t + 6)); };
        return Add(Add(column(0), column(1)), Add(column(2), v));
    }
    if (order == SumOrder::Lanes4x4) {
        const auto column = [&](int t) { return Add(Add(Add(p(t), p(t + 4)), p(t + 8)), p(t + 12)); };
        return Add(v, Add(Add(column(0), column(1)), Add(column(2), column(3))));
    }
    V sum = p(0);
    for (int t = 1; t < taps; ++t) sum = Add(sum, p(t));
    return Add(v, sum);
}

// `count` output values, inStep and outStep floats apart. Their inputs are gathered first (into room for
// a vector a product), so that several values share a vector whatever lies between them.
void sumLine(const Sums& sums, const float* in, int64_t inStep, float* out, int64_t outStep, int64_t count,
             float* gathered) {
    const hn::CappedTag<float, kLanes> d;
    // Single taps are added four channels at a time.
    const int together = sums.order == SumOrder::FusedPlane ? 4 : sums.taps;
    for (int64_t first = 0; first < count; first += kLanes) {
        const int64_t last = std::min<int64_t>(first + kLanes, count) - 1;
        for (int k = 0; k < sums.count; ++k)
            for (int i = 0; i < kLanes; ++i)
                gathered[k * kLanes + i] = in[std::min(first + i, last) * inStep + sums.offsets[k]];
        for (int m = 0; m < sums.channels; ++m) {
            const float* weights = sums.weights + size_t(m) * sums.count;
            auto v = sums.bias ? hn::Set(d, sums.bias[m]) : hn::Zero(d);
            for (int k = 0; k < sums.count;) {
                const int taps = k + together <= sums.count ? together : 1;
                const auto product = [&](int t) {
                    return hn::Mul(hn::Set(d, weights[k + t]), hn::Load(d, gathered + (k + t) * kLanes));
                };
                v = addTogether(sums.order, taps, product, v);
                k += taps;
            }
            HWY_ALIGN float values[kLanes];
            hn::Store(v, d, values);
            for (int64_t i = first; i <= last; ++i) out[size_t(m) * sums.outPlane + i * outStep] = values[i - first];
        }
    }
}

// ---- Bands ----------------------------------------------------------------------------

// The rows (or columns) of a band. Of the input's, only those are kept that a tap reads, sorted by what
// they are beyond a multiple of the stride: then neighbouring outputs read neighbouring values.
struct Axis {
    int64_t stride;
    int64_t reach = 0;  // rows of one residue that a window needs beyond the first
    std::vector<int64_t> residues;

    Axis(int64_t stride, const std::vector<ConvTap>& taps, int64_t ConvTap::*coordinate) : stride(stride) {
        for (const ConvTap& tap : taps) {
            reach = std::max(reach, tap.*coordinate / stride);
            const int64_t residue = tap.*coordinate % stride;
            if (std::find(residues.begin(), residues.end(), residue) == residues.end()) residues.push_back(residue);
        }
    }
    int64_t position(int64_t at, int64_t span) const {
        const auto residue = std::find(residues.begin(), residues.end(), at % stride);
        return (residue - residues.begin()) * span + at / stride;
    }
};

// How a group's input channels lie while they are summed up: in place, or copied band by band.
struct Layout {
    Axis rows, columns;
    bool inPlace;
    int64_t bandRows;  // output rows of a band
    int64_t rowSpan, columnSpan;
    int64_t rowCount;    // of a channel
    int64_t lineLength;  // of the input's columns that a row is made from
    int64_t rowStride, channelStride;
    bool fits;  // a band's offsets are 32-bit numbers

    Layout(const Convolution& conv, int threads)
        : rows(conv.strideY, conv.taps, &ConvTap::y), columns(conv.strideX, conv.taps, &ConvTap::x) {
        const McnnTensorSlot &in = conv.input, &out = conv.output;
        const int64_t channels = in.iImgChnl / conv.groups;
        inPlace = conv.strideY == 1 && conv.strideX == 1 && conv.top == 0 && conv.left == 0 &&
                  out.iImgHgt + rows.reach <= in.iImgHgt && out.iImgWth + columns.reach <= in.iImgWth;
        columnSpan = inPlace ? in.iImgWth : out.iImgWth + columns.reach;
        rowStride = columnSpan * int64_t(columns.residues.size());
        lineLength =
            (columnSpan - 1) * conv.strideX + 1 + *std::max_element(columns.residues.begin(), columns.residues.end());

        const double rowFloats = double(rowStride) * channels * rows.residues.size();
        const int64_t fit = std::max<int64_t>(int64_t(kBandFloats / rowFloats) - rows.reach, 4);
        int64_t bands = (out.iImgHgt + fit - 1) / fit;
        if (conv.groups < threads) bands = (bands + threads - 1) / threads * threads;
        bandRows = (out.iImgHgt + bands - 1) / bands;

        rowSpan = bandRows + rows.reach;
        rowCount = rowSpan * int64_t(rows.residues.size());
        fits = std::max(rowFloats * rowSpan, double(lineLength) * rowCount) < INT32_MAX;
        channelStride = inPlace ? in.iImgPitch : fits ? rowStride * rowCount : 0;
    }

    // Where the products of an output value find their inputs, from the value under the window's corner.
    std::vector<int32_t> offsets(const std::vector<ConvTap>& taps, int32_t channels) const {
        std::vector<int32_t> all;
        all.reserve(taps.size() * channels);
        for (const ConvTap& tap : taps)
            all.push_back(int32_t(rows.position(tap.y, rowSpan) * rowStride + columns.position(tap.x, columnSpan)));
        for (int32_t c = 1; c < channels; ++c)
            for (size_t t = 0; t < taps.size(); ++t) all.push_back(all[t] + int32_t(c * channelStride));
        return all;
    }
};

// Sorts a line's values by their column: span values of each residue.
void deal(const float* line, const Axis& columns, int64_t span, float* to) {
    const std::vector<int64_t>& residues = columns.residues;
    if (columns.stride == 2 && residues.size() == 2 && residues[0] == 0 && span >= kLanes) {
        const hn::CappedTag<float, kLanes> d;
        for (int64_t i = 0; i < span; i += kLanes) {
            const int64_t at = std::min(i, span - kLanes);
            hn::Vec<decltype(d)> even, odd;
            hn::LoadInterleaved2(d, line + 2 * at, even, odd);
            hn::StoreU(even, d, to + at);
            hn::StoreU(odd, d, to + span + at);
        }
        return;
    }
    for (const int64_t residue : residues)
        for (int64_t i = 0; i < span; ++i) *to++ = line[i * columns.stride + residue];
}

// `lines` has room for one channel's rows before they are sorted, if they are.
void copyBand(const Convolution& conv, const Layout& layout, const float* input, int32_t channels, int64_t firstRow,
              float* lines, float* to) {
    const bool sorts = conv.strideX != 1;
    for (int32_t c = 0; c < channels; ++c, to += layout.channelStride) {
        const BorderedPlane plane{input + size_t(c) * conv.input.iImgPitch, conv.input.iImgHgt, conv.input.iImgWth,
                                  conv.repeatBorder, conv.borderValue};
        float* line = sorts ? lines : to;
        for (const int64_t residue : layout.rows.residues) {
            plane.copyRows(firstRow * conv.strideY + residue - conv.top, conv.strideY, -conv.left, layout.rowSpan,
                           layout.lineLength, line);
            line += layout.rowSpan * layout.lineLength;
        }
        for (int64_t row = 0; sorts && row < layout.rowCount; ++row)
            deal(lines + row * layout.lineLength, layout.columns, layout.columnSpan, to + row * layout.rowStride);
    }
}

// Output rows first .. first + rows - 1 of one group, whose inputs begin at `in`.
void sumBand(const Convolution& conv, const Layout& layout, const Sums& sums, const float* in, float* out,
             int64_t first, int64_t rows, float* gathered) {
    const int64_t width = conv.output.iImgWth, step = conv.columnStep;
    out += first * width;
    if (sums.taps == 1 && layout.rowStride == width) {
        // One row as long as the band; the last columns are the last ones of the whole plane.
        const int64_t size = width * conv.output.iImgHgt;
        const int64_t whole = std::clamp<int64_t>(size - size % step - first * width, 0, rows * width);
        sumPatch(sums, {in, out, 0, 0, 1, whole});
        sumLine(sums, in + whole, 1, out + whole, 1, rows * width - whole, gathered);
        return;
    }
    const int64_t whole = width - width % step;
    sumPatch(sums, {in, out, layout.rowStride, width, rows, whole});
    for (int64_t x = whole; x < width; ++x) sumLine(sums, in + x, layout.rowStride, out + x, width, rows, gathered);
}

}  // namespace

bool convolve(const Convolution& conv, int threads) {
    if (conv.taps.empty()) {
        for (int32_t m = 0; m < conv.output.iImgChnl; ++m)
            std::fill_n(conv.output.plane(m), conv.output.planeSize(), conv.bias ? conv.bias[m] : 0.f);
        return true;
    }
    const Layout layout(conv, threads);
    if (!layout.fits) return false;
    const int32_t inputs = conv.input.iImgChnl / conv.groups, outputs = conv.output.iImgChnl / conv.groups;
    const int taps = int(conv.taps.size()), count = inputs * taps;

    const std::vector<int32_t> offsets = layout.offsets(conv.taps, inputs);

    const int64_t bands = (conv.output.iImgHgt + layout.bandRows - 1) / layout.bandRows;
    const int workers = int(std::min<int64_t>(threads, bands * conv.groups));
    const size_t gatheredSize = size_t(count) * kLanes;
    const auto aligned = [](int64_t floats) { return (size_t(floats) + 15) & ~size_t(15); };
    const size_t linesSize = layout.inPlace || conv.strideX == 1 ? 0 : aligned(layout.lineLength * layout.rowCount);
    const size_t bandSize = layout.inPlace ? 0 : aligned(inputs * layout.channelStride);
    const size_t workerSize = gatheredSize + linesSize + bandSize;
    const Scratch<float> scratch(workerSize * workers);
    if (!scratch) return false;

    const int64_t cost = layout.bandRows * conv.output.iImgWth * outputs * count;
    parallelFor(workers, bands * conv.groups, cost, [&](int64_t i, int worker) {
        const int32_t group = int32_t(i / bands);
        const int64_t first = i % bands * layout.bandRows;
        const int64_t rows = std::min<int64_t>(layout.bandRows, conv.output.iImgHgt - first);
        float* gathered = scratch.data() + worker * workerSize;
        const float* in = conv.input.plane(group * inputs);
        if (layout.inPlace) {
            in += first * layout.rowStride;
        } else {
            float *lines = gathered + gatheredSize, *band = lines + linesSize;
            copyBand(conv, layout, in, inputs, first, lines, band);
            in = band;
        }
        const Sums sums{conv.order,
                        outputs,
                        count,
                        taps,
                        offsets.data(),
                        conv.weights + size_t(group) * outputs * count,
                        conv.bias ? conv.bias + size_t(group) * outputs : nullptr,
                        size_t(conv.output.iImgPitch)};
        sumBand(conv, layout, sums, in, conv.output.plane(group * outputs), first, rows, gathered);
    });
    return true;
}
