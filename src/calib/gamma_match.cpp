// Brings the second view's luma to the brightness of the main view's: the two cameras expose differently, and
// matching compares raw values.
#include "calib/gamma_match.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

namespace {

using ToneTable = std::array<uint8_t, 256>;

// Values counted on a grid of at most about 480 x 480 samples.
struct Brightness {
    std::array<uint32_t, 256> bins{};

    static int step(const cv::Mat& luma) { return std::max(1, std::max(luma.rows, luma.cols) / 480); }
    void addRow(const uint8_t* row, int first, int end, int step) {
        for (int x = first; x < end; x += step) ++bins[row[x]];
    }
    uint32_t samples() const { return std::accumulate(bins.begin(), bins.end(), 0u); }
    // Of the values as they are or, with a table, as it maps them.
    uint32_t sum(const ToneTable* table = nullptr) const {
        uint32_t sum = 0;
        for (int i = 0; i < 256; ++i) sum += bins[i] * (table ? (*table)[i] : i);
        return sum;
    }
};

Brightness measure(const cv::Mat& luma) {
    Brightness b;
    const int step = Brightness::step(luma);
    for (int y = 0; y < luma.rows; y += step) b.addRow(luma.ptr(y), 0, luma.cols, step);
    return b;
}

ToneTable powerTable(float gamma) {
    ToneTable t;
    for (int i = 0; i < 256; ++i)
        t[i] = static_cast<uint8_t>(255.0f * std::pow(static_cast<float>(i) / 255.0f, gamma) + 0.5f);
    return t;
}

// Reaches 255 at 248.
ToneTable logTable(float gain) {
    ToneTable t;
    const double g = gain, full = std::log(g);
    for (int i = 1; i < 256; ++i) {
        const double x = i / 255.0 * 1.028225806451613;
        t[i] = static_cast<uint8_t>(std::min(255.0, std::log((g - 1) * x + 1) / full * 255 + 0.5));
    }
    t[0] = t[1];
    return t;
}

// Centred mean over up to 20 entries on either side; the ends stay.
ToneTable smoothed(const ToneTable& t) {
    int sum[256];  // of the entries before
    sum[0] = 0;
    for (int k = 0; k < 255; ++k) sum[k + 1] = sum[k] + t[k];
    ToneTable out = t;
    for (int k = 1; k < 254; ++k) {
        const int r = std::min({k, 20, 254 - k});
        out[k] = static_cast<uint8_t>((sum[k + r + 1] - sum[k - r]) / (2 * r + 1));
    }
    return out;
}

// Tries stronger and stronger curves until the second view's mean meets the main view's. Null when the means
// are within 5 % already.
std::optional<ToneTable> matchingTable(const Brightness& main, const Brightness& aux) {
    const uint32_t mainSamples = main.samples(), auxSamples = aux.samples();
    const int mainMean = static_cast<int>(main.sum() / (mainSamples + 1));
    const int auxMean = static_cast<int>(aux.sum() / (auxSamples + 1));
    if (std::abs(mainMean - auxMean) * 20 < mainMean) return {};

    const uint32_t target = main.sum() / std::max(mainSamples, 1u) + 1;
    auto percent = [&](const ToneTable& t) {
        return static_cast<int>(100 * (aux.sum(&t) / std::max(auxSamples, 1u)) / target);
    };
    ToneTable table;
    if (mainMean <= auxMean) {
        for (float gamma = 1.1f, step = 0.1f;; gamma += step) {
            table = powerTable(gamma);
            const int reached = percent(table);
            if (reached < 101 || gamma > 2.2f) break;
            if (reached < 110) step = 0.05f;
        }
    } else {
        for (float gain = 1.2f, step = 0.2f;; gain += step) {
            table = logTable(gain);
            const int reached = percent(table);
            if (reached > 99 || gain > 30.0f) break;
            if (100 - reached < 10) step = 0.1f;
        }
    }
    return smoothed(table);
}

// span(y) is the part of row y to change.
template <class SpanOfRow>
void apply(ParallelEngine* pool, const std::optional<ToneTable>& table, cv::Mat* luma, const SpanOfRow& span) {
    if (!table) return;
    runBands(pool, freeBands(pool, luma->rows), luma->rows, 1, [&](int, int first, int end) {
        const ToneTable tone = *table;
        for (int y = first; y < end; ++y) {
            uint8_t* row = luma->ptr(y);
            const cv::Range part = span(y);
            for (int x = part.start; x < part.end; ++x) row[x] = tone[row[x]];
        }
    });
}

}  // namespace

void stereoGammaMatchRoiA(const cv::Mat* mainLuma, cv::Mat* auxLuma, const cv::Rect* roi, ParallelEngine* pool) {
    const cv::Range all(0, auxLuma->cols);
    apply(pool, matchingTable(measure(*mainLuma), measure((*auxLuma)(*roi))), auxLuma, [&](int) { return all; });
}

void stereoGammaMatchB(const cv::Mat* mainLuma, cv::Mat* auxLuma, const ValidSpan* mainSpans, const ValidSpan* auxSpans,
                       ParallelEngine* pool) {
    // Where both views have a picture: a bright sky that only one of them shows is no matter of exposure.
    Brightness main, aux;
    const int step = Brightness::step(*mainLuma);
    for (int y = 0; y < mainLuma->rows; y += step) {
        const ValidSpan m = mainSpans[y], a = auxSpans[y];
        if (std::min(m.first, a.first) < 0) continue;
        const int first = std::max(m.first, a.first), end = std::min(m.end, a.end);
        main.addRow(mainLuma->ptr(y), first, end, step);
        aux.addRow(auxLuma->ptr(y), first, end, step);
    }
    apply(pool, matchingTable(main, aux), auxLuma, [&](int y) {
        const ValidSpan s = auxSpans[y];
        return s.first < 0 ? cv::Range(0, 0) : cv::Range(s.first, s.end);
    });
}
