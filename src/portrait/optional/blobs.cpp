// Lines, windows and connected regions of masks.
#include "portrait/optional/blobs.h"

#include <algorithm>
#include <memory>
#include <opencv2/imgproc.hpp>

#include "platform/flood_fill.h"
#include "portrait/optional/mask_tools.h"

namespace {

// A view of the caller's memory. cv::Mat takes no const pointer, hence the cast; views of a const
// source are for reading only.
cv::Mat header(const uint8_t* data, int32_t width, int32_t height, int32_t pitch, int32_t channels = 1) {
    return cv::Mat(height, width, CV_8UC(channels), const_cast<uint8_t*>(data), size_t(pitch));
}

// Calls body(x, y) for every pixel that has the value when its turn comes.
template <class Body>
void forPixelsOf(uint8_t* plane, int32_t width, int32_t height, int32_t pitch, uint8_t value, Body&& body) {
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            if (plane[int64_t(y) * pitch + x] == value) body(x, y);
}

}  // namespace

uint32_t pmaskDrawLine(uint8_t* plane, int32_t width, int32_t height, int32_t pitch, int32_t channels, int32_t x0,
                       int32_t y0, int32_t x1, int32_t y1, const uint8_t* colour, uint8_t thickness) {
    if (!plane || !colour || thickness == 0) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        cv::Scalar value;
        // cv::Scalar holds four values, so channels must not exceed 4.
        for (int c = 0; c < channels; ++c) value[c] = colour[c];
        cv::Mat image = header(plane, width, height, pitch, channels);
        cv::line(image, {x0, y0}, {x1, y1}, value, thickness, cv::LINE_8);
        return QVX_OK;
    });
}

uint32_t pmaskMorphology(MHandle, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, int32_t channels,
                         uint8_t* dst, int32_t radius, int dilate) {
    if (!src || !dst || radius == 0) return QVX_BAD_ARGUMENT;
    if (width < 1 || channels < 1 || channels > 4 || radius < 0) return QVX_NO_MEMORY;
    return guarded([&]() -> uint32_t {
        // Odd sides give the window a centre pixel: radius 2 makes it 5 x 5.
        const cv::Mat window = cv::Mat::ones(2 * radius + 1, 2 * radius + 1, CV_8UC1);
        // out already has the size and type of the result, so OpenCV writes into dst. With the
        // default border value, pixels outside the image never win, and a window at the edge is
        // decided by those inside.
        cv::Mat out = header(dst, width, height, pitch, channels);
        (dilate ? cv::dilate : cv::erode)(header(src, width, height, pitch, channels), out, window, cv::Point(-1, -1),
                                          1, cv::BORDER_CONSTANT, cv::morphologyDefaultBorderValue());
        return QVX_OK;
    });
}

uint32_t pmaskConfidenceMap(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, int32_t k,
                            uint8_t* dst) {
    uint8_t table[256];
    // The squared distance from 128, scaled to bytes: 0 gives 255, 192 gives 63 and 255 gives 251.
    // The lower limit of 1 keeps the confidence from ever being 0.
    for (int v = 0; v < 256; ++v) table[v] = uint8_t(std::max((v - 128) * (v - 128) * 255 >> 14, 1));
    for (int32_t y = 0; y < height; ++y) applyTable(table, src + int64_t(y) * pitch, width, dst + int64_t(y) * pitch);
    // Taking the smallest value of each window spreads low confidence outwards from the gray
    // parts. k is halved into a radius of at least 1: k of 3 gives 1, k of 9 gives 4.
    return pmaskMorphology(memory, dst, width, height, pitch, 1, dst, k < 4 ? 1 : k >> 1, 0);
}

uint32_t pmaskRemoveSmallRegions(MHandle, uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                 int32_t maxHoleArea, int32_t maxRegionArea, uint8_t connectivity) {
    return guarded([&]() -> uint32_t {
        uint32_t status = QVX_OK;
        // A region gets `seen` first, so that it is measured once; a small one then becomes `other`.
        const auto sweep = [&](uint8_t value, uint8_t seen, uint8_t other, int32_t maxArea) {
            if (maxArea < 1) return;
            forPixelsOf(plane, width, height, pitch, value, [&](int32_t x, int32_t y) {
                FloodFillRegion region;
                const auto fill = [&](uint8_t to) {
                    const uint32_t filled = imgFloodFill(plane, width, height, pitch, x, y, to, &region, connectivity);
                    if (filled != QVX_OK) status = filled;
                };
                fill(seen);
                if (status == QVX_OK && int64_t(region.area) <= maxArea) fill(other);
            });
        };
        // White goes first, so a white speck that turns black counts towards the hole around it in
        // the second sweep. Kept regions wait as 254 and 1, which keeps a filled hole apart from
        // white still to be measured; the last loop turns them back into 255 and 0.
        sweep(255, 254, 0, maxRegionArea);
        sweep(0, 1, 254, maxHoleArea);
        for (int32_t y = 0; y < height; ++y) {
            uint8_t* row = plane + int64_t(y) * pitch;
            for (int32_t x = 0; x < width; ++x) row[x] = row[x] == 254 ? 255 : row[x] == 1 ? 0 : row[x];
        }
        return status;
    });
}

uint32_t pmaskLabelBlobs(MHandle, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, uint8_t* labels,
                         int32_t labelPitch, int32_t minArea, PortraitBlobList* out) {
    if (!out) return QVX_BAD_ARGUMENT;
    out->count = 0;
    // Labelling repaints this copy. Grays other than 0 and 255 would be copied too and read as
    // labels, so src must have only those two.
    uint32_t status = pmaskCopyPlane(src, uint32_t(width), height, pitch, 1, labels, labelPitch);
    if (status != QVX_OK) return status;
    return guarded([&]() -> uint32_t {
        // Labels stop at 254, so a numbered blob never looks like white that is still to be
        // visited.
        uint8_t label = 1;
        forPixelsOf(labels, width, height, labelPitch, 255, [&](int32_t x, int32_t y) {
            FloodFillRegion region;
            if (status == QVX_OK) status = imgFloodFill(labels, width, height, labelPitch, x, y, label, &region, 4);
            if (status != QVX_OK) return;
            // A small blob is painted back to 0, and its number goes to the next one. Connectivity
            // is 4, so blobs that touch only at a corner are measured separately.
            if (int64_t(region.area) < minArea) {
                status = imgFloodFill(labels, width, height, labelPitch, x, y, 0, nullptr, 4);
                return;
            }
            out->area[label - 1] = int32_t(region.area);
            out->box[label - 1] = {region.minX, region.minY, region.maxX, region.maxY};
            // From the 254th blob on, all use label 254 and overwrite the last entry of the list.
            // The count then stays at 253 and leaves that shared entry out.
            if (label < 254) ++label;
        });
        out->count = label - 1;
        return status;
    });
}

uint32_t pmaskKeepMainBlobs(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch,
                            int twoLevel, uint8_t* dst, int32_t dstPitch) {
    uint32_t status = pmaskCopyPlane(src, uint32_t(width), height, pitch, 1, dst, dstPitch);
    if (status != QVX_OK) return status;
    return guarded([&]() -> uint32_t {
        // Labels live in a scratch plane whose pitch is its width, while dst starts as a plain
        // copy of src. Only pixels of rejected blobs are changed in it, so grays elsewhere
        // survive.
        ScratchMask labels(memory, width, height);
        uint8_t* label = labels.desc.plane[0];
        pmaskCopyPlane(src, uint32_t(width), height, pitch, 1, label, width);
        if (!twoLevel) pmaskBinarize(&labels.desc, 128);
        const auto blobs = std::make_unique<PortraitBlobList>();
        // Labelled in place. At 640 x 480 the smallest area is 3072 pixels; blobs below it lose
        // their label and therefore stay in dst as they were.
        status = pmaskLabelBlobs(memory, label, width, height, width, label, width, int32_t(0.01 * width * height),
                                 blobs.get());
        // An empty list has no largest element to read, so it counts as 0.
        const int32_t largest = blobs->count ? *std::max_element(blobs->area, blobs->area + blobs->count) : 0;
        for (int32_t i = 0; i < blobs->count; ++i) {
            // With a largest blob of 10000 pixels, one of 3333 is cleared and one of 3334 stays.
            // The largest always passes its own test.
            if (blobs->area[i] > largest / 3) continue;
            const FaceRect& box = blobs->box[i];
            // The box limits the search, but other blobs may reach into it, so each pixel's label
            // is compared as well.
            for (int32_t y = box.top; y <= box.bottom; ++y)
                for (int32_t x = box.left; x <= box.right; ++x)
                    if (label[int64_t(y) * width + x] == i + 1) dst[int64_t(y) * dstPitch + x] = 0;
        }
        return status;
    });
}
