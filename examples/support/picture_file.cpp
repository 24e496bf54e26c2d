// Picture files, by way of OpenCV's readers and writers.
#include "support/picture_file.h"

#include <fstream>
#include <opencv2/imgcodecs.hpp>

cv::Mat readPicture(const std::string& path) {
    if (!std::ifstream(path)) return {};
    try {
        return cv::imread(path, cv::IMREAD_COLOR);
    } catch (const cv::Exception&) {
        return {};
    }
}

bool writePicture(const std::string& path, const cv::Mat& picture) {
    try {
        return cv::imwrite(path, picture);
    } catch (const cv::Exception&) {
        return false;
    }
}
