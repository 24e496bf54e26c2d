/*
 * Builds an image pyramid whose levels are views into larger matrices, so code that looks a window
 * beyond the edge still reads valid memory. The loop stores a level, derives its gradients if
 * asked, then halves it. Each picture is written into its view first and its margin is filled from
 * it afterwards.
 */
#include "calib/optional/flow_images.h"

#include <opencv2/imgproc.hpp>

namespace {

cv::Mat viewWithMargin(const cv::Size& size, int type, const cv::Size& margin) {
    // The view shares ownership of the larger matrix, which therefore lives as long as the view
    // does.
    return cv::Mat(size + margin + margin, type)(cv::Rect(cv::Point(margin), size));
}

bool hasMargin(const cv::Mat& view, const cv::Size& margin) {
    cv::Size whole;
    cv::Point at;
    view.locateROI(whole, at);
    return at.x >= margin.width && at.y >= margin.height && at.x + view.cols + margin.width <= whole.width &&
           at.y + view.rows + margin.height <= whole.height;
}

// Copies the picture into its view, unless it is there already, and fills the margin.
void fill(const cv::Mat& picture, cv::Mat view, const cv::Size& margin, int border) {
    if ((border & ~cv::BORDER_ISOLATED) == cv::BORDER_TRANSPARENT) return picture.copyTo(view);
    // Only this by-value header grows; the caller's view keeps its size. The grown view already
    // has the size and type that copyMakeBorder needs, so it writes in place.
    view.adjustROI(margin.height, margin.height, margin.width, margin.width);
    cv::copyMakeBorder(picture, view, margin.height, margin.height, margin.width, margin.width, border);
}

void scharr(const cv::Mat& level, cv::Mat& pairs) {
    // BORDER_ISOLATED keeps the filter from reading the level's margin, so gradients at the edge
    // do not depend on pyrBorder.
    constexpr int kMirrored = cv::BORDER_REFLECT_101 | cv::BORDER_ISOLATED;
    cv::Mat slopes[2];
    cv::Scharr(level, slopes[0], CV_16S, 1, 0, 1, 0, kMirrored);
    cv::Scharr(level, slopes[1], CV_16S, 0, 1, 1, 0, kMirrored);
    cv::merge(slopes, 2, pairs);
}

}  // namespace

int32_t caliBuildFlowPyramid(ParallelEngine*, const cv::Mat& img, std::vector<cv::Mat>& pyramid,
                             const cv::Size& winSize, int32_t maxLevel, bool withDerivatives, int32_t pyrBorder,
                             int32_t derivBorder, bool tryReuseInputImage) {
    pyramid.clear();
    cv::Mat level = img;
    if (!tryReuseInputImage || (pyrBorder & cv::BORDER_ISOLATED) || !hasMargin(img, winSize)) {
        level = viewWithMargin(img.size(), CV_8U, winSize);
        fill(img, level, winSize, pyrBorder);
    }
    for (int32_t i = 0;; ++i) {
        // With derivatives, level i sits at index 2 * i and its gradients at 2 * i + 1.
        pyramid.push_back(level);
        if (withDerivatives) {
            cv::Mat pairs = viewWithMargin(level.size(), CV_16SC2, winSize);
            scharr(level, pairs);
            fill(pairs, pairs, winSize, derivBorder | cv::BORDER_ISOLATED);
            pyramid.push_back(pairs);
        }
        const cv::Size half((level.cols + 1) / 2, (level.rows + 1) / 2);
        // With a 21 x 21 window, 100 x 100 gives 50 and 25; the next would be 13, so 2 is
        // returned.
        if (i >= maxLevel || half.width <= winSize.width || half.height <= winSize.height) return i;
        cv::Mat smaller = viewWithMargin(half, CV_8U, winSize);
        cv::pyrDown(level, smaller, half);
        fill(smaller, smaller, winSize, pyrBorder | cv::BORDER_ISOLATED);
        level = smaller;
    }
}
