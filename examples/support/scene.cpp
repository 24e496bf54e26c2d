// Renders made stereo captures: every surface is sampled where each camera sees it, so that disparities are
// exact to fractions of a pixel.
#include "support/scene.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <opencv2/imgproc.hpp>

namespace scene {
namespace {

// Must stay a power of two, since textureAt wraps coordinates by masking with kTile - 1, and a
// multiple of the largest cell, 32, so that each grid below fills the tile exactly.
constexpr int kTile = 1024;

// Soft texture of several sizes in [-1, 1] that repeats without a seam.
const cv::Mat& textureTile() {
    // Built once, on the first call; C++ makes the other threads that draw rows wait for it. The
    // fixed seed gives the same texture in every run.
    static const cv::Mat tile = [] {
        cv::RNG random(7);
        cv::Mat sum(kTile, kTile, CV_32F, cv::Scalar(0));
        for (int cell : {4, 8, 32}) {
            cv::Mat grid(kTile / cell, kTile / cell, CV_32F), wrapped, large;
            random.fill(grid, cv::RNG::UNIFORM, -1.0, 1.0);
            // Two wrapped cells on each side let the cubic filter see the opposite edge, which
            // keeps the tile seamless. The crop below cuts them off again: for cells of 32 the
            // enlarged grid measures 1152 and the crop starts at 64.
            cv::copyMakeBorder(grid, wrapped, 2, 2, 2, 2, cv::BORDER_WRAP);
            cv::resize(wrapped, large, {}, cell, cell, cv::INTER_CUBIC);
            sum += large(cv::Rect(2 * cell, 2 * cell, kTile, kTile)) * (cell == 4 ? 0.5 : 0.6);
        }
        return sum;
    }();
    return tile;
}

// Bilinear lookup that wraps in both directions. Flooring before masking keeps negative
// coordinates right: x = -0.25 floors to -1, which masks to column 1023, and blends it with column
// 0 at weights 0.25 and 0.75.
float textureAt(float x, float y) {
    const cv::Mat& tile = textureTile();
    const float fx = std::floor(x), fy = std::floor(y);
    const int x0 = int(fx) & (kTile - 1), y0 = int(fy) & (kTile - 1);
    const int x1 = (x0 + 1) & (kTile - 1), y1 = (y0 + 1) & (kTile - 1);
    const float a = x - fx, b = y - fy;
    const float *top = tile.ptr<float>(y0), *bottom = tile.ptr<float>(y1);
    return (top[x0] * (1 - a) + top[x1] * a) * (1 - b) + (bottom[x0] * (1 - a) + bottom[x1] * a) * b;
}

struct Layer {
    Shape shape;
    bool light;
};

// How much of the pixel around (x, y) the shape covers, 0 to 1.
float coverage(const Shape& s, float x, float y) {
    // Coverage is the distance to the edge in pixels, positive inside, plus one half: a pixel
    // centred on the edge gets 0.5, one that lies 0.25 inside gets 0.75.
    auto clamp = [](float v) { return std::min(std::max(v, 0.0f), 1.0f); };
    if (s.kind == Shape::Rectangle)
        return clamp(std::min(x - s.x, s.x + s.width - x) + 0.5f) * clamp(std::min(y - s.y, s.y + s.height - y) + 0.5f);
    // r is 1 on the outline, and slope is how fast r grows per pixel there, so (1 - r) / slope
    // approximates the distance to the edge. For a circle of radius 10, a point 9.8 from the
    // middle has r = 0.98 and slope 0.1, hence 0.2 + 0.5 = 0.7. The lower limits avoid dividing by
    // zero in the very middle.
    const float a = s.width / 2, b = s.height / 2;
    const float u = (x - s.x - a) / a, v = (y - s.y - b) / b;
    const float r = std::sqrt(u * u + v * v);
    const float slope = std::sqrt(u * u / (a * a) + v * v / (b * b)) / std::max(r, 1e-6f);
    return clamp((1 - r) / std::max(slope, 1e-6f) + 0.5f);
}

// One camera's picture. shift: 0 for the main view, 1 for the auxiliary one.
void draw(const std::vector<Layer>& layers, float grain, float shift, cv::Mat& picture, cv::Mat* disparity) {
    // Layers are painted in their given order within a row, and a row belongs to one worker, so
    // the result doesn't depend on how the rows are split.
    cv::parallel_for_(cv::Range(0, picture.rows), [&](const cv::Range& rows) {
        for (int y = rows.start; y < rows.end; ++y) {
            auto* out = picture.ptr<cv::Vec3f>(y);
            for (const Layer& layer : layers) {
                const Shape& s = layer.shape;
                if (y + 1.5f < s.y || y - 0.5f > s.y + s.height) continue;
                const float move = s.disparity * shift;
                // Limiting to a million before the conversion matters because a float beyond the
                // range of int has no defined result.
                const int first = std::max(0, int(std::floor(std::max(s.x - move - 1, -1e6f))));
                const int end = std::min(picture.cols, int(std::ceil(std::min(s.x + s.width - move + 1, 1e6f))) + 1);
                const float seed = 97.0f * (s.pattern + 1);
                for (int x = first; x < end; ++x) {
                    // Goes back from this view's column to main-view coordinates. With disparity
                    // 30.5, column 100 of the auxiliary view samples 131, so shape and texture
                    // move together by fractions of a pixel.
                    const float cx = x + 0.5f + move, cy = y + 0.5f;
                    const float cover = coverage(s, cx, cy);
                    if (cover <= 0) continue;
                    const float t = s.texture > 0 ? s.texture * textureAt(cx / grain + seed, cy / grain + 3 * seed) : 0;
                    for (int c = 0; c < 3; ++c) {
                        float value = float(s.color[c]) + t;
                        if (!layer.light) value = std::min(std::max(value, 16.0f), 240.0f);
                        out[x][c] += (value - out[x][c]) * cover;
                    }
                    // Disparities are replaced, not blended: an edge pixel takes the value of the
                    // last layer that covers at least half of it, never a depth between two
                    // surfaces.
                    if (disparity && cover >= 0.5f) disparity->at<float>(y, x) = s.disparity;
                }
            }
        }
    });
}

void addNoise(cv::Mat& picture, const cv::Mat& lit, float sigma, uint64_t seed) {
    if (sigma <= 0) return;
    cv::RNG random(seed);
    cv::Mat noise(picture.size(), CV_32FC3);
    random.fill(noise, cv::RNG::NORMAL, 0.0, sigma);
    picture += noise;
    // Noise can push values past the limits again, so they are restored, except under the mask of
    // the lights, which may stay brighter than 240.
    cv::Mat limited = cv::min(cv::max(picture, 16.0), 240.0);
    limited.copyTo(picture, lit == 0);
}

}  // namespace

Capture render(const Scene& scene) {
    std::vector<Layer> layers;
    for (const Shape& s : scene.shapes) {
        layers.push_back({s, false});
        // The size already counts this shape, so the first gets 1001, the second 1002. Patterns
        // chosen by hand should stay below that to remain separate.
        if (s.pattern < 0) layers.back().shape.pattern = int(layers.size()) + 1000;
    }
    for (const Light& l : scene.lights) {
        Shape s;
        s.kind = Shape::Ellipse;
        s.x = l.x - l.radius;
        s.y = l.y - l.radius;
        s.width = s.height = 2 * l.radius;
        s.disparity = l.disparity;
        s.color = l.color;
        s.texture = 0;
        layers.push_back({s, true});
    }
    // Far layers come first and nearer ones paint over them. The sort has to be stable: at equal
    // disparity shapes keep their order, and lights, appended last, end up on top.
    std::stable_sort(layers.begin(), layers.end(),
                     [](const Layer& a, const Layer& b) { return a.shape.disparity < b.shape.disparity; });

    // The texture must outlive the reduction to the library's working size, about 1000 pixels across.
    const float grain = std::max(1.0f, std::max(scene.width, scene.height) / 1008.0f);
    Capture capture;
    capture.disparity = cv::Mat(scene.height, scene.width, CV_32F, cv::Scalar(0));
    cv::Mat* views[] = {&capture.main, &capture.aux};
    for (int v = 0; v < 2; ++v) {
        cv::Mat picture(scene.height, scene.width, CV_32FC3, cv::Scalar::all(0));
        draw(layers, grain, float(v), picture, v == 0 ? &capture.disparity : nullptr);
        cv::Mat lit = cv::Mat::zeros(picture.size(), CV_8U);
        for (const Light& l : scene.lights)
            cv::circle(lit, cv::Point(cvRound(l.x - v * l.disparity), cvRound(l.y)), int(l.radius) + 2, 255, -1);
        // Each view gets a noise seed of its own: scene seed 1 gives 2 and 3, seed 2 gives 4 and
        // 5. Equal noise in both views would be a false match at disparity 0.
        addNoise(picture, lit, scene.noise, scene.seed * 2ull + v);
        picture.convertTo(*views[v], CV_8UC3);
    }
    return capture;
}

Scene wallAndSquare(int width, int height, float far, float near) {
    Scene scene;
    scene.width = width;
    scene.height = height;
    const float w = float(width), h = float(height);
    // Reaches a full picture size beyond every edge, so that the shifted auxiliary view still
    // finds wall at its right side.
    scene.shapes.push_back({Shape::Rectangle, -w, -h, 3 * w, 3 * h, far, {120, 130, 110}, 45});
    scene.shapes.push_back({Shape::Rectangle, w / 3, h / 3, w / 3, h / 3, near, {90, 120, 190}, 45});
    return scene;
}

Scene showpiece(int width, int height) {
    Scene scene;
    scene.width = width;
    scene.height = height;
    // Drawn on a sheet of 1000 x 750 and scaled to the picture.
    const float k = std::min(width / 1000.0f, height / 750.0f);
    const float left = (width - 1000 * k) / 2, top = (height - 750 * k) / 2;
    auto add = [&](Shape::Kind kind, float x, float y, float w, float h, float d, cv::Scalar color, float texture,
                   int pattern = -1) {
        // Disparity scales with the sheet too, so the depth looks the same at any picture size.
        scene.shapes.push_back({kind, left + x * k, top + y * k, w * k, h * k, d * k, color, texture, pattern});
    };
    const auto R = Shape::Rectangle, E = Shape::Ellipse;

    add(R, -3000, -3000, 7000, 7000, 6, {62, 44, 36}, 22);  // the evening sky
    const cv::Scalar houses[] = {{60, 62, 78}, {74, 60, 58}, {52, 58, 70}, {78, 74, 66}, {58, 52, 64}};
    for (int i = 0; i < 7; ++i) add(R, -30 + i * 165, 150 + (i * 67) % 110, 150, 600, 9 + (i % 3), houses[i % 5], 26);
    // Lamps and stones draw from this one generator in turn; another number of draws for the lamps
    // changes the shade of every stone.
    cv::RNG random(11);
    // Two strings of lamps hang across the street. As on photographs, a lamp is white and has its colour around it.
    for (int i = -20; i < 60; ++i) {
        // Odd lamps hang 100 lower, which makes the second string. Both sag by 90 at x = 500 and
        // by nothing at 0 and 1000.
        const float x = i * 25.0f, y = 165 + (i & 1) * 100 + 90 * std::abs(std::sin(x * 0.0031416f));
        const float radius = random.uniform(9.0f, 11.0f), yellow = random.uniform(105.0f, 155.0f);
        // Five discs of one disparity, shrinking to 45 % of the radius while turning white. They
        // rely on render keeping their order.
        for (float white = 0; white <= 1; white += 0.25f)
            scene.lights.push_back({left + x * k, top + y * k, radius * k * (1 - 0.55f * white), 12 * k,
                                    cv::Scalar(255 * white * white * white, yellow + (255 - yellow) * white, 255)});
    }
    // The pavement comes nearer row by row of its stones.
    for (int row = 0; row < 30; ++row) {
        const float y = 460 + row * 10.0f, near = 13 + row * 0.9f, stone = 14 + row * 1.5f;
        // Rows are 10 apart but 10.5 high, so no gap opens between them; the last one runs on
        // below the sheet.
        add(R, -3000, y, 7000, row == 29 ? 3000 : 10.5f, near, {92, 98, 104}, 24, 1);
        for (float x = -40 - (row % 2) * stone; x < 1040; x += 2 * stone) {
            const int shade = random.uniform(50, 170);
            add(R, x, y, stone, 10.5f, near, cv::Scalar(shade, shade + 5, shade + 10), 24, 1);
        }
    }

    // A bear of cloth sits in the middle.
    const cv::Scalar fur(70, 110, 165), light(140, 180, 215), dark(28, 30, 36);
    // Fits the pavement: the feet end at y = 650, where the row has 13 + 19 * 0.9 = 30.1, just
    // behind the bear. A smaller value would let stones cover the feet.
    const float d = 30.5f;
    add(E, 372, 170, 84, 84, d, fur, 36, 2);
    add(E, 544, 170, 84, 84, d, fur, 36, 2);
    add(E, 392, 188, 46, 46, d, light, 24, 3);
    add(E, 562, 188, 46, 46, d, light, 24, 3);
    add(E, 395, 370, 210, 250, d, fur, 36, 2);
    add(E, 330, 400, 90, 170, d, fur, 36, 2);
    add(E, 580, 400, 90, 170, d, fur, 36, 2);
    add(E, 350, 540, 120, 110, d, fur, 36, 2);
    add(E, 530, 540, 120, 110, d, fur, 36, 2);
    add(E, 435, 420, 130, 160, d, light, 28, 3);
    add(E, 380, 180, 240, 215, d, fur, 36, 2);
    add(E, 447, 290, 106, 84, d, light, 28, 3);
    add(E, 445, 250, 26, 30, d, dark, 8);
    add(E, 529, 250, 26, 30, d, dark, 8);
    add(E, 478, 298, 44, 30, d, dark, 8);
    add(R, 440, 392, 120, 20, d + 0.2f, {60, 60, 200}, 20);

    // Flowers in front, left and right.
    auto flower = [&](float x, float y, float near, cv::Scalar petal) {
        // Stem, petals and middle share one disparity, so the order of these calls decides what
        // covers what.
        add(E, x - 20, y + 10, 40, 260, near, {64, 128, 84}, 34);
        for (int i = 0; i < 5; ++i)
            add(E, x - 17 + 24 * std::cos(i * 1.2566f), y - 17 + 24 * std::sin(i * 1.2566f), 34, 34, near, petal, 14);
        add(E, x - 11, y - 11, 22, 22, near, {50, 190, 230}, 10);
    };
    for (int i = 0; i < 4; ++i) {
        flower(18 + i * 52, 610 - (i * 37) % 90, 46, {205, 190, 230});
        flower(830 + i * 50, 640 - ((i + 1) * 43) % 95, 44, {225, 215, 210});
    }
    return scene;
}

std::vector<uint8_t> levelCalibration(int width, int height) {
    // What stays zero counts as well: no lens distortion and no rotation between the cameras.
    std::vector<uint8_t> data(512, 0);
    auto put = [&](int index, double value) { setNumber(data, index, value); };
    const double focal = 0.725 * std::max(width, height);
    for (int camera : {0, 10}) {
        put(camera + 0, focal);
        put(camera + 1, focal);
        put(camera + 2, width / 2.0);
        put(camera + 3, height / 2.0);
        put(camera + 8, 100.0 * width);
        put(camera + 9, 100.0 * height);
    }
    put(26, -10.0);  // the auxiliary camera sits to the right
    return data;
}

void setNumber(std::vector<uint8_t>& calibration, int index, double value) {
    const float number = static_cast<float>(value);
    // index counts floats, not bytes: 26 writes bytes 104 to 107. The caller keeps it within the
    // data, at most 127 for 512 bytes.
    std::memcpy(calibration.data() + 4 * index, &number, 4);
}

}  // namespace scene
