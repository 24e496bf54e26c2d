// Gradient products, their sums over the window, and the measures made of them.
#include "calib/corner_strength.h"

#include <cmath>

#include "platform/mirrored.h"
#include "platform/numeric.h"

namespace {

// Beyond the edges the picture is mirrored for gradients and 3 x 3 windows. For all other windows the edge is repeated.
int repeated(int i, int n) { return i < 0 ? 0 : i >= n ? n - 1 : i; }

// Sobel gradients of one row.
void gradientRow(const GrayView& view, int y, int16_t* smooth, int16_t* slope, int16_t* dx, int16_t* dy) {
    // The Sobel kernel is split in two: first down each column, 1 2 1 into smooth and below minus
    // above into slope, then along the row. smooth lies within 0 and 4 * 255 = 1020, so both
    // gradients lie within -1020 and 1020.
    const int w = view.width;
    const uint8_t* above = view.row(mirrored(y - 1, view.height));
    const uint8_t* row = view.row(y);
    const uint8_t* below = view.row(mirrored(y + 1, view.height));
    ++smooth, ++slope;  // one column of margin on both sides
    for (int x = 0; x < w; ++x) {
        smooth[x] = static_cast<int16_t>(above[x] + 2 * row[x] + below[x]);
        slope[x] = static_cast<int16_t>(below[x] - above[x]);
    }
    // Mirroring makes dx zero in the first and last columns. It reads columns 1 and w - 2, so the
    // view must be at least two pixels wide.
    smooth[-1] = smooth[1], smooth[w] = smooth[w - 2];
    slope[-1] = slope[1], slope[w] = slope[w - 2];
    for (int x = 0; x < w; ++x) {
        dx[x] = static_cast<int16_t>(smooth[x + 1] - smooth[x - 1]);
        dy[x] = static_cast<int16_t>(slope[x - 1] + 2 * slope[x] + slope[x + 1]);
    }
}

}  // namespace

// The window's side is 2 * radius_ + 1, so an even block size gets the next odd side: 4 gives 5.
// The scale keeps Harris strengths within 32 bits: for block size 3, 2 * log2(3) = 3.17 is rounded
// up to 4, which makes it 2^-18.
ResponseRows::ResponseRows(const GrayView& view, int blockSize, int kind, double k)
    : view_(view), radius_(blockSize >> 1), mirror_(blockSize == 3), eigenvalue_(kind == CORNER_MIN_EIGENVALUE), k_(k),
      scale_(std::ldexp(1.0, -(2 * static_cast<int>(std::ceil(2 * std::log2(blockSize))) + 10))),
      pitch_(view.width + 2 * radius_), gradients_(static_cast<size_t>(2 * radius_ + 2) * 2 * view.width),
      held_(2 * radius_ + 2, -1), sums_(3 * static_cast<size_t>(pitch_)),
      line_(2 * static_cast<size_t>(view.width + 2)) {
    // Leaves the column sums ready for row 0. Rows beyond the edge count again: with radius 2, row
    // 0 is added three times.
    for (int y = -radius_; y <= radius_; ++y) slide(gradients(y), nullptr);
}

// To be called once for each row, from the top. It measures row y_ from sums that are ready, then
// moves them on to the row below.
void ResponseRows::next(int32_t* response) {
    const int w = view_.width;
    for (int c = 0; c < 3; ++c) {
        int32_t* sum = &sums_[c * static_cast<size_t>(pitch_)] + radius_;
        // slide() updates only the picture's own columns, so the margins must be filled anew
        // before a window reaches into them.
        for (int i = 1; i <= radius_; ++i) {
            sum[-i] = sum[mirror_ ? i : 0];
            sum[w - 1 + i] = sum[mirror_ ? w - 1 - i : w - 1];
        }
    }
    const int32_t *a = sums_.data(), *b = a + pitch_, *c = b + pitch_;
    if (mirror_ && !eigenvalue_)
        harris3(a, b, c, response);
    else
        anyWindow(a, b, c, response);

    if (++y_ == view_.height) return;
    // Both pointers must hold at once. The two rows are at most 2 * radius_ + 1 apart and the ring
    // has one slot more than that, so fetching the second can't overwrite the first.
    const int16_t* in = gradients(y_ + radius_);
    slide(in, gradients(y_ - radius_ - 1));
}

// The gradients of a row, dx then dy. A ring keeps the rows of the window.
const int16_t* ResponseRows::gradients(int y) {
    const int row = mirror_ ? mirrored(y, view_.height) : repeated(y, view_.height);
    const size_t slot = static_cast<size_t>(row) % held_.size();
    int16_t* g = &gradients_[slot * 2 * view_.width];
    if (held_[slot] != row) {
        gradientRow(view_, row, &line_[0], &line_[view_.width + 2], g, g + view_.width);
        held_[slot] = row;
    }
    return g;
}

// Adds one row's products to the column sums and takes another's away.
void ResponseRows::slide(const int16_t* in, const int16_t* out) {
    const int w = view_.width;
    int32_t* __restrict a = sums_.data() + radius_;
    int32_t* __restrict b = a + pitch_;
    int32_t* __restrict c = b + pitch_;
    const int16_t *dx = in, *dy = in + w;
    if (!out) {
        for (int x = 0; x < w; ++x) {
            a[x] += dx[x] * dx[x];
            b[x] += dx[x] * dy[x];
            c[x] += dy[x] * dy[x];
        }
        return;
    }
    const int16_t *ox = out, *oy = out + w;
    for (int x = 0; x < w; ++x) {
        // In integers this takes away exactly what was added, so no error builds up from row to
        // row.
        a[x] += dx[x] * dx[x] - ox[x] * ox[x];
        b[x] += dx[x] * dy[x] - ox[x] * oy[x];
        c[x] += dy[x] * dy[x] - oy[x] * oy[x];
    }
}

// The last columns, up to three, are finished in double precision.
int32_t ResponseRows::harrisTail(int32_t a, int32_t b, int32_t c) const {
    // The determinant and the sum of fa and fc are still rounded to float; double precision begins
    // with k_. Strengths here can thus differ slightly from those of the other columns.
    const float fa = static_cast<float>(a), fb = static_cast<float>(b), fc = static_cast<float>(c);
    const double trace = fa + fc;
    return saturateToInt<int32_t>(((fa * fc - fb * fb) - k_ * (trace * trace)) * scale_);
}

void ResponseRows::harris3(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* __restrict response) const {
    const float k = static_cast<float>(k_), scale = static_cast<float>(scale_);
    const int w = view_.width, whole = w & ~3;
    for (int x = 0; x < whole; ++x) {
        // The pointers start at the margin, so a[x] belongs to column x - 1 and the three sums are
        // centred on x.
        const float fa = static_cast<float>(a[x] + a[x + 1] + a[x + 2]);
        const float fb = static_cast<float>(b[x] + b[x + 1] + b[x + 2]);
        const float fc = static_cast<float>(c[x] + c[x + 1] + c[x + 2]);
        const float trace = fa + fc;
        response[x] = static_cast<int32_t>(((fa * fc - fb * fb) - k * (trace * trace)) * scale);
    }
    auto sum = [](const int32_t* s) { return s[0] + s[1] + s[2]; };
    for (int x = whole; x < w; ++x) response[x] = harrisTail(sum(a + x), sum(b + x), sum(c + x));
}

void ResponseRows::anyWindow(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* response) const {
    const int w = view_.width, whole = w & ~3, side = 2 * radius_ + 1;
    const float k = static_cast<float>(k_), scale = static_cast<float>(scale_);
    int32_t sa = 0, sb = 0, sc = 0;
    // All columns of the first window but its last, which the loop adds. At side 45 a sum reaches
    // at most 45 * 45 * 1020 * 1020 = 2106810000, which still fits; side 47 could overflow.
    for (int i = 0; i < side - 1; ++i) sa += a[i], sb += b[i], sc += c[i];
    for (int x = 0; x < w; ++x) {
        sa += a[x + side - 1], sb += b[x + side - 1], sc += c[x + side - 1];
        const float fa = static_cast<float>(sa), fb = static_cast<float>(sb), fc = static_cast<float>(sc);
        if (eigenvalue_) {
            const float ha = fa * 0.5f, hc = fc * 0.5f;
            // The smaller eigenvalue of the matrix (a b; b c), without scale_. Sums of 10, 0 and 4
            // give 7 - 3 = 4; a straight edge with 100, 0 and 0 gives 50 - 50 = 0.
            response[x] = saturateToInt<int32_t>((ha + hc) - std::sqrt((ha - hc) * (ha - hc) + fb * fb));
        } else if (x < whole) {
            const float trace = fa + fc;
            response[x] = saturateToInt<int32_t>(((fa * fc - fb * fb) - k * (trace * trace)) * scale);
        } else {
            response[x] = harrisTail(sa, sb, sc);
        }
        sa -= a[x], sb -= b[x], sc -= c[x];
    }
}
