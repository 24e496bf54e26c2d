// The fit behind the guided filters: in every window the result is a . guide + b, fitted to the source by least
// squares. A filter takes the coefficients' means over the windows, and applies them to the guide at full size.
//
// The filters of the library share these steps. What else they do differently stands in their rules.
#pragma once

#include <functional>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/task_pool.h"

struct GuidedFilterRules {
    // How 1 / x is worked out for the 3 x 3 inverse, or for the variance of a gray guide.
    enum Inverse {
        Double,
        Single,
        Estimate  // Arm's estimate with two refinements, where the columns come in fours; else single precision
    };

    // The mean over the window around each pixel, as floats, of a plane of uint8_t, uint16_t or float.
    std::function<cv::Mat(const cv::Mat& plane)> mean;
    Inverse inverse = Double;
    bool subtractOneByOne = false;  // b = mean - a0 m0 - a1 m1 - a2 m2; else the products are added up first
    ParallelEngine* pool = nullptr;
};

class GuidedFit {
public:
    // 1 or 3 planes of uint8_t. eps, in squared levels: how much contrast of the guide counts as an edge.
    GuidedFit(std::vector<cv::Mat> guide, float eps, GuidedFilterRules rules);

    struct Coefficients {
        std::vector<cv::Mat> a;  // a plane of floats for each one of the guide
        cv::Mat b;
    };
    // Fits a plane of uint8_t of the guide's size.
    Coefficients fit(const cv::Mat& source) const;

private:
    void invert();

    std::vector<cv::Mat> guide_, means_;
    std::vector<cv::Mat> inverse_;  // of the covariances: (0,0), (0,1), (0,2), (1,1), (1,2), (2,2)
    GuidedFilterRules rules_;
};
