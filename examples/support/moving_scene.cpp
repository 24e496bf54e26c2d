// Cuts both views of each frame out of two pictures that are rendered once.
#include "support/moving_scene.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "support/scene.h"

namespace scene {
namespace {

float wave(int i, int period) { return std::sin(2 * float(CV_PI) * float(i) / float(period)); }

}  // namespace

// At a width of 1280 the margin is 106, and the street is rendered 1492 wide.
MovingScene::MovingScene(int width, int height) : width_(width), height_(height), margin_(width / 12) {
    Scene whole = showpiece(width + 2 * margin_, height), bear = whole;
    // On the showpiece's sheet of 1000 x 750 the bear sits at disparity 30.5. Flowers stand before it: they go.
    const float k = std::min(whole.width / 1000.0f, whole.height / 750.0f);
    auto isBear = [k](const Shape& s) { return std::abs(s.disparity - 30.5f * k) < 0.25f * k && s.pattern != 1; };
    auto removeIf = [](std::vector<Shape>& shapes, auto condition) {
        shapes.erase(std::remove_if(shapes.begin(), shapes.end(), condition), shapes.end());
    };
    removeIf(whole.shapes, [&](const Shape& s) { return isBear(s) || s.disparity > 40 * k; });
    removeIf(bear.shapes, [&](const Shape& s) { return !isBear(s); });
    bear.lights.clear();

    Capture street = render(whole), alone = render(bear);
    street_ = street.main;
    streetAux_ = street.aux;
    // Scaling by 255 saturates: a disparity of 0 stays 0, and from 1 up it becomes 255, which
    // makes a mask.
    alone.disparity.convertTo(bearMask_, CV_8U, 255);
    bearDisparity_ = cvRound(bear.shapes.front().disparity);
    const cv::Rect box = cv::boundingRect(bearMask_);
    bear_ = alone.main(box).clone();
    bearMask_ = bearMask_(box).clone();
}

// For a margin of 106 this runs from 11 to 201, within the 0 to 212 at which the view still fits
// the street.
int MovingScene::pan(int i) const { return margin_ + cvRound(0.9f * float(margin_) * wave(i, kLoop)); }

// At 1280 x 720 the middle stays within 230 pixels of x = 640 and 11 of y = 396. Both periods, 150
// and 30 frames, divide kLoop, so the film repeats without a jump.
cv::Point MovingScene::subject(int i) const {
    return {width_ / 2 + cvRound(width_ * 0.18f * wave(i, kLoop / 2)),
            height_ * 11 / 20 + cvRound(height_ * 0.015f * wave(i, 30))};
}

void MovingScene::frame(int i, cv::Mat& main, cv::Mat& aux) const {
    const cv::Rect view(pan(i), 0, width_, height_);
    street_(view).copyTo(main);
    streetAux_(view).copyTo(aux);
    const cv::Point corner = subject(i) - cv::Point(bear_.cols / 2, bear_.rows / 2);
    // A shift of 0 stands for the main view. In the other view the bear lies further left by its
    // disparity.
    for (int shift : {0, bearDisparity_}) {
        const cv::Rect place(corner.x - shift, corner.y, bear_.cols, bear_.rows);
        const cv::Rect seen = place & cv::Rect(0, 0, width_, height_);
        // The visible part in the bear's own coordinates: with a corner at x = -20, its first 20
        // columns are skipped.
        const cv::Rect part = seen - place.tl();
        bear_(part).copyTo((shift ? aux : main)(seen), bearMask_(part));
    }
}

}  // namespace scene
