// Made stereo captures: textured planes and shapes at known disparities, for examples, tests and benchmarks.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "quorvex_velantra.h"

namespace scene {

// An image with memory of its own, ready to hand to the library. The planes lie between guard bytes.
class Image {
public:
    Image() = default;
    // padding: extra bytes at the end of each row. The planes start out filled with `fill`.
    Image(uint32_t format, int width, int height, int padding = 0, uint8_t fill = 0);
    ImageDesc desc;
    // True while nothing wrote outside the planes (row padding included).
    bool guardsIntact() const;

private:
    struct Plane {
        size_t offset, rowBytes, pitch, rows;
    };
    std::vector<uint8_t> memory_;
    std::vector<Plane> planes_;

public:
    Image(Image&&) = default;
    Image& operator=(Image&&) = default;
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;
};

// Converts between OpenCV pictures (8-bit BGR) and NV21, NV12, gray, BGR24 or RGB24 images.
Image fromBgr(const cv::Mat& bgr, uint32_t format, int padding = 0);
cv::Mat toBgr(const ImageDesc& image);

// A surface facing the camera. Coordinates are main-view pixels.
struct Shape {
    enum Kind { Rectangle, Ellipse } kind = Rectangle;
    float x = 0, y = 0, width = 0, height = 0;
    float disparity = 0;              // pixels, larger is nearer: seen in aux at x - disparity
    cv::Scalar color{128, 128, 128};  // B, G, R around which the texture varies
    float texture = 40;               // contrast of the texture; 0 is plain
    int pattern = -1;                 // shapes with the same one share a seamless texture; -1: one of its own
};

// A small shining disc, drawn over everything at its depth or farther.
struct Light {
    float x = 0, y = 0, radius = 2, disparity = 0;
    cv::Scalar color{255, 255, 255};
};

struct Scene {
    int width = 640, height = 480;
    std::vector<Shape> shapes;  // later ones lie in front where disparities are equal
    std::vector<Light> lights;
    float noise = 1.0f;  // standard deviation; a pair without noise has confidence 0 everywhere
    uint32_t seed = 1;
};

struct Capture {
    cv::Mat main, aux;  // BGR; every channel between 16 and 240, lights aside
    cv::Mat disparity;  // f32, of the main view
};

// Without shapes the picture is black: give it at least a background that covers it (and reaches beyond the
// edges by the largest disparity).
Capture render(const Scene& scene);

// A wall at `far` with a rectangle at `near` in the middle third.
Scene wallAndSquare(int width, int height, float far, float near);

// A capture worth looking at: a subject, things before and behind it, and small lights in the background.
Scene showpiece(int width, int height);

// Calibration data (the 512-byte layout) for two equal, level cameras side by side, as these captures are taken.
std::vector<uint8_t> levelCalibration(int width, int height);
// Changes the number at that place of calibration data, which is an array of 4-byte floats.
void setNumber(std::vector<uint8_t>& calibration, int index, double value);

}  // namespace scene
