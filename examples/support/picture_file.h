// Pictures on disk.
#pragma once

#include <opencv2/core.hpp>
#include <string>

// 8-bit BGR; an empty picture when the file can't be read.
cv::Mat readPicture(const std::string& path);
// PNG or JPEG by the name's ending, from gray or BGR. False when it can't be written; no part of it is left then.
bool writePicture(const std::string& path, const cv::Mat& picture);
