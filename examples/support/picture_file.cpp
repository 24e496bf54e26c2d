// Picture files, by way of OpenCV's readers and writers.
#include "support/picture_file.h"

#include <cstdio>
#include <fstream>
#include <opencv2/imgcodecs.hpp>
#include <vector>

cv::Mat readPicture(const std::string& path) {
    // Missing and undecodable files both give an empty picture, so callers test for empty().
    if (!std::ifstream(path)) return {};
    try {
        return cv::imread(path, cv::IMREAD_COLOR);
    } catch (const cv::Exception&) {
        return {};
    }
}

bool writePicture(const std::string& path, const cv::Mat& picture) {
    std::vector<uchar> bytes;
    try {
        // The ending picks the format. Encoding in memory first leaves an existing file untouched
        // if it fails; a path without a dot makes substr throw, which also gives false.
        if (!cv::imencode(path.substr(path.rfind('.')), picture, bytes)) return false;
    } catch (const std::exception&) {
        return false;
    }
    std::ofstream file(path, std::ios::binary);
    if (!file) return false;
    file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    // Closing flushes the last bytes, so the stream is tested after it.
    file.close();
    if (!file) std::remove(path.c_str());  // the disk is full
    return bool(file);
}
