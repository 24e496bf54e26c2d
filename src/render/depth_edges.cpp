// Finds ridges in the gradient of the depth, and follows the faint ones from the strong ones.
#include "render/depth_edges.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "platform/mirrored.h"

namespace {

// Gradients of one row. The strength has a 0 at either end.
class GradientRow {
public:
    GradientRow(int width, bool squared)
        : dx(size_t(width)), dy(size_t(width)), strength_(size_t(width) + 2), sums_(size_t(width) + 2),
          steps_(size_t(width) + 2), squared_(squared) {}

    void compute(const cv::Mat& image, int y) {
        const int width = image.cols;
        auto row = [&](int i) { return image.ptr(mirrored(i, image.rows)); };
        const uint8_t *above = row(y - 1), *here = row(y), *below = row(y + 1);
        int16_t *sum = sums_.data() + 1, *step = steps_.data() + 1;
        for (int x = 0; x < width; ++x) {
            sum[x] = int16_t(above[x] + 2 * here[x] + below[x]);
            step[x] = int16_t(below[x] - above[x]);
        }
        for (int16_t* v : {sum, step}) {  // mirrored
            v[-1] = v[std::min(1, width - 1)];
            v[width] = v[std::max(width - 2, 0)];
        }
        for (int x = 0; x < width; ++x) {
            dx[size_t(x)] = int16_t(sum[x + 1] - sum[x - 1]);
            dy[size_t(x)] = int16_t(step[x - 1] + 2 * step[x] + step[x + 1]);
        }
        const int16_t *a = dx.data(), *b = dy.data();
        int32_t* o = strength();
        if (squared_)
            for (int x = 0; x < width; ++x) o[x] = a[x] * a[x] + b[x] * b[x];
        else
            for (int x = 0; x < width; ++x) o[x] = std::abs(a[x]) + std::abs(b[x]);
    }
    void clear() { std::fill(strength_.begin(), strength_.end(), 0); }

    int32_t* strength() { return strength_.data() + 1; }
    std::vector<int16_t> dx, dy;

private:
    std::vector<int32_t> strength_;
    std::vector<int16_t> sums_, steps_;
    bool squared_;
};

enum State : uint8_t { Maybe, No, Edge };

// Whether x is the strongest along its gradient, in one of four directions.
bool isRidge(GradientRow& above, GradientRow& here, GradientRow& below, int x) {
    constexpr int kTan22 = 13573, kTan67 = kTan22 + (1 << 16);  // in 32768ths
    const int dx = here.dx[size_t(x)], dy = here.dy[size_t(x)];
    const int ax = std::abs(dx), ay = std::abs(dy) << 15;
    const int32_t *a = above.strength() + x, *b = here.strength() + x, *c = below.strength() + x, m = *b;
    if (ay < ax * kTan22) return m > b[-1] && m >= b[1];
    if (ay > ax * kTan67) return m > a[0] && m >= c[0];
    const int s = (dx ^ dy) < 0 ? -1 : 1;
    return m > a[-s] && m > c[s];
}

// Rows first to end - 1 as an image of their own; only the gradients look beyond them.
void bokehEdgeDetect(const cv::Mat& src, cv::Mat& dst, int first, int end, int low, int high, bool squared) {
    const int width = src.cols, stride = width + 2;
    std::vector<uint8_t> states(size_t(end - first + 2) * size_t(stride), No);  // with a border that stops the search
    std::vector<uint8_t*> open;  // edge pixels whose neighbours haven't been looked at
    GradientRow rows[3] = {{width, squared}, {width, squared}, {width, squared}};
    GradientRow *above = &rows[0], *here = &rows[1], *below = &rows[2];
    here->compute(src, first);

    for (int y = first; y < end; ++y) {
        y + 1 < end ? below->compute(src, y + 1) : below->clear();
        uint8_t* state = states.data() + size_t(y - first + 1) * size_t(stride) + 1;
        bool run = false;  // this row's last ridge pixels already have a start for the search
        for (int x = 0; x < width; ++x) {
            const int m = here->strength()[x];
            if (m <= low || !isRidge(*above, *here, *below, x)) {
                run = false;
            } else if (!run && m > high && state[x - stride] != Edge) {
                state[x] = Edge;
                open.push_back(state + x);
                run = true;
            } else {
                state[x] = Maybe;
            }
        }
        std::swap(above, here);
        std::swap(here, below);
    }

    while (!open.empty()) {
        uint8_t* p = open.back();
        open.pop_back();
        for (const int step : {-1, 1, -stride - 1, -stride, -stride + 1, stride - 1, stride, stride + 1})
            if (p[step] == Maybe) {
                p[step] = Edge;
                open.push_back(p + step);
            }
    }
    for (int y = first; y < end; ++y) {
        const uint8_t* state = states.data() + size_t(y - first + 1) * size_t(stride) + 1;
        for (int x = 0; x < width; ++x) dst.ptr(y)[x] = state[x] == Edge ? 255 : 0;
    }
}

}  // namespace

void bokehEdgeDetectBands(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int low, int high, bool squared) {
    if (squared)
        for (int* t : {&low, &high}) *t = std::min(*t, 32767) * std::clamp(*t, 1, 32767);
    runBands(pool, 4, src.rows, 1,
             [&](int, int first, int end) { bokehEdgeDetect(src, dst, first, end, low, high, squared); });
}
