// A made stereo film: the camera pans along an evening street while a bear of cloth wanders through the picture.
#pragma once

#include <opencv2/core.hpp>

namespace scene {

class MovingScene {
public:
    MovingScene(int width, int height);
    // Both views of frame i, BGR. The film repeats itself after kLoop frames.
    void frame(int i, cv::Mat& main, cv::Mat& aux) const;
    // The middle of the bear, main-view pixels.
    cv::Point subject(int i) const;
    static constexpr int kLoop = 300;

private:
    int width_, height_, margin_;  // the street is wider than the picture by the margin on either side
    cv::Mat street_, streetAux_;
    cv::Mat bear_, bearMask_;
    int bearDisparity_;
    int pan(int i) const;
};

}  // namespace scene
