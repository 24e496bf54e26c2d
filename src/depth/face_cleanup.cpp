// Repairs the depth map around a subject whose face is known: the face tells how far the subject is, the mask tells
// what belongs to it.
#include "depth/face_cleanup.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

#include "depth/face_region.h"
#include "depth/histogram.h"
#include "platform/flood_fill.h"
#include "platform/min_max.h"
#include "platform/numeric.h"
#include "platform/status.h"
#include "platform/tones.h"
#include "stereo/stereo_stage.h"

namespace {

constexpr FaceGrowth kAround = {0.6f, 0.6f, 0.6f, 0.6f};

// Depths of a capture, in steps of its disparity map.
struct Depths {
    int32_t lowest, highest;  // without the outer hundredths
    int32_t face;             // the nearest face; 0 when no face has a depth
    int32_t frontLimit;       // what is nearer than this lies in front of the subject
    int32_t nearLimit;        // up to here things are near enough to be part of the subject
    float levels;             // pixels of disparity between lowest and highest
    int32_t nearestMoved;     // no face that moved between the two exposures is nearer; 0 when none did
};

// For the compiler to vectorise, loops over bytes keep their bounds and limits in variables of the row: a written byte
// might be anything else.

// The disparities where the mask lies within these limits.
DisparityHistogram countWhere(const CleanupImages& images, int32_t lowest, int32_t highest) {
    DisparityHistogram histogram;
    for (int32_t y = 0; y < images.mask.rows; ++y) {
        const uint8_t *mask = images.mask.ptr<uint8_t>(y), *d = images.disparity.ptr<uint8_t>(y);
        for (int32_t x = 0; x < images.mask.cols; ++x)
            if (mask[x] >= lowest && mask[x] <= highest) histogram.add(d[x]);
    }
    return histogram;
}

// How many steps of the map a pixel of disparity is, rounded.
int32_t stepsPerPixel(int32_t range) { return static_cast<int32_t>(255.0 / range + 0.5); }

constexpr int32_t kMoved = -1;  // instead of a face's depth

// Of somebody who moved up or down between the exposures, much has texture and yet no match, and what matches may be
// chance. A face that kept still has a match nearly everywhere, unless something moves before it.
int32_t faceDepth(const CleanupImages& images, const FaceRect& face, int32_t range) {
    DisparityHistogram histogram;
    uint32_t unmatched = 0;
    const int32_t left = std::max(face.left, 0), right = std::min(face.right, images.disparity.cols);
    for (int32_t y = std::max(face.top, 0); y < std::min(face.bottom, images.disparity.rows); ++y) {
        const uint8_t *d = images.disparity.ptr<uint8_t>(y), *texture = images.texture.ptr<uint8_t>(y);
        for (int32_t x = left; x < right; ++x) {
            histogram.add(d[x]);
            unmatched += (d[x] == 0) & (texture[x] > 15);
        }
    }
    return 4 * unmatched > histogram.total ? kMoved : histogram.mode(stepsPerPixel(range));
}

// Finds the nearest of the faces that kept still. Without any, the subject is taken to be where most of it matches, no
// nearer than its faces' size allows, but at least two and a half pixels before most of what is around it. False when
// those faces lie at different depths, only some of them have one, or those who moved look so much smaller or larger
// that they must be far behind the others or before them.
bool nearestFace(const CleanupImages& images, const BoxList& faces, int32_t range, Depths* found) {
    const int32_t step = stepsPerPixel(range);
    std::vector<int32_t> depths;
    int32_t stillHeight = 0, movedHeight = 0;  // of the largest
    for (const FaceRect* face = faces.boxes; face != faces.boxes + faces.count; ++face) {
        const int32_t depth = faceDepth(images, *face, range), height = face->bottom - face->top;
        if (depth != kMoved) depths.push_back(depth);
        int32_t& largest = depth == kMoved ? movedHeight : stillHeight;
        largest = std::max(largest, height);
    }
    // A phone's cameras lie less than a quarter of a face's height apart, which bounds its disparity.
    found->nearestMoved = movedHeight > 0 ? std::max(found->highest - step * movedHeight / 4, 1) : 0;
    const auto [smaller, larger] = std::minmax(movedHeight, stillHeight);
    if (smaller > 0 && 3 * smaller < 2 * larger) return false;
    if (depths.empty()) {
        DisparityHistogram matches = countWhere(images, 220, 255);
        std::fill_n(matches.count, found->nearestMoved, 0);
        const int32_t own = matches.mode(step), around = countWhere(images, 0, 0).mode(step);
        depths.push_back(std::clamp(around - 5 * step / 2, 1, own ? own : 255));
    }
    found->face = *std::min_element(depths.begin(), depths.end());
    return *std::max_element(depths.begin(), depths.end()) <= found->face + step;
}

// How far from its face the subject may reach, in steps of the map.
int32_t subjectReach(float levels, int32_t range) {
    const float sixth = (levels + 2) / 6;
    return static_cast<int32_t>(std::ceil((sixth > 1 ? sixth * 255 : 255) / static_cast<float>(range)));
}

// Sorts near pixels outside the mask by whether they touch the face's surroundings and whether they are more than
// slivers (FaceClass).
cv::Mat classifyNear(const CleanupImages& images, const FaceRect& face, int32_t limit) {
    const cv::Size size = images.mask.size();
    cv::Mat outside(size, CV_8UC1), solid(size, CV_8UC1), connected(size, CV_8UC1), work(size, CV_8UC1);
    ParallelEngine* pool = images.pool;
    forRows(pool, size.height, [&](int y) {
        const int32_t width = size.width;
        const uint8_t farthest = clampToByte(limit);
        const uint8_t *mask = images.mask.ptr<uint8_t>(y), *d = images.disparity.ptr<uint8_t>(y);
        uint8_t* __restrict a = outside.ptr<uint8_t>(y), * __restrict c = connected.ptr<uint8_t>(y);
        for (int32_t x = 0; x < width; ++x) {
            const bool near = (d[x] > 0) & (d[x] <= farthest);
            a[x] = (near & (mask[x] < 128)) ? 255 : 0;
            c[x] = (near | (mask[x] > 31)) ? 255 : 0;
        }
    });
    maxFilter(pool, outside, work, Window::Square3);
    minFilter(pool, work, solid, Window::Square3);
    minFilter(pool, solid, work, Window::Square5);
    minFilter(pool, work, solid, Window::Square3);
    maxFilter(pool, solid, work, Window::Square5);
    maxFilter(pool, work, solid, Window::Square3);
    const uint32_t status =
        imgFloodFill(connected.data, size.width, size.height, size.width, face.left + (face.right - face.left) / 2,
                     face.top + (face.bottom - face.top) / 2, 128, nullptr, 8);
    if (status == QVX_NO_MEMORY) throw std::bad_alloc();  // a face may well lie outside the picture

    cv::Mat classes(size, CV_8UC1);
    forRows(pool, size.height, [&](int y) {
        const uint8_t *a = outside.ptr<uint8_t>(y), *b = solid.ptr<uint8_t>(y), *c = connected.ptr<uint8_t>(y);
        uint8_t* __restrict out = classes.ptr<uint8_t>(y);
        const int32_t width = size.width;
        for (int32_t x = 0; x < width; ++x) {
            const uint8_t doubtful = b[x] ? kClassDoubtfulSolid : kClassDoubtful;
            const uint8_t sure = b[x] ? kClassSolid : kClassThin;
            out[x] = a[x] & (c[x] == 128 ? doubtful : sure);  // outside is 0 or 255
        }
    });
    return classes;
}

// Near pixels that the mask doesn't know, in places with little texture, are probably background.
void doubtNearPixels(CleanupImages& images, const cv::Mat& classes) {
    forRows(images.pool, classes.rows, [&](int y) {
        const uint8_t *kind = classes.ptr<uint8_t>(y), *texture = images.texture.ptr<uint8_t>(y);
        const uint8_t* mask = images.mask.ptr<uint8_t>(y);
        uint32_t* confidence = images.confidence.ptr<uint32_t>(y);
        for (int32_t x = 0; x < classes.cols; ++x) {
            if (texture[x] <= 15 && kind[x] == kClassDoubtful)
                confidence[x] = (confidence[x] * mask[x]) >> 7;
            else if (texture[x] <= 11 && kind[x] == kClassDoubtfulSolid)
                confidence[x] = (confidence[x] * std::max(texture[x] - 4, 0)) >> 3;
        }
    });
}

// Gaps of the mask inside the subject: 255 where a closing would fill it. Not in what lies in front of the subject: the
// network may have taken a part of that for somebody, too.
cv::Mat findMaskHoles(const CleanupImages& images, int32_t frontLimit) {
    cv::Mat closed = images.mask;
    for (const auto filter : {maxFilter, maxFilter, maxFilter, minFilter, minFilter, minFilter}) {
        cv::Mat next(closed.size(), CV_8UC1);
        filter(images.pool, closed, next, Window::Square7);
        closed = next;
    }
    cv::Mat holes(images.mask.size(), CV_8UC1);
    forRows(images.pool, holes.rows, [&](int y) {
        const uint8_t *mask = images.mask.ptr<uint8_t>(y), *c = closed.ptr<uint8_t>(y);
        const uint8_t* d = images.disparity.ptr<uint8_t>(y);
        uint8_t* __restrict hole = holes.ptr<uint8_t>(y);
        const int32_t width = holes.cols;
        for (int32_t x = 0; x < width; ++x) {
            const bool inFront = (d[x] > 0) & (d[x] < frontLimit);
            hole[x] = ((mask[x] < 96) & (c[x] - mask[x] > 63) & !inFront) ? 255 : 0;
        }
    });
    return holes;
}

// One row or column of the images.
struct Line {
    const uint8_t *hole, *mask;
    uint8_t* disparity;
    uint32_t* confidence;
    size_t holeStep, maskStep, disparityStep, confidenceStep;  // elements from one pixel to the next
    int32_t length;

    bool isHole(int32_t i) const { return hole[i * holeStep] != 0; }
    uint8_t maskAt(int32_t i) const { return mask[i * maskStep]; }
    uint8_t& disparityAt(int32_t i) const { return disparity[i * disparityStep]; }
    uint32_t& confidenceAt(int32_t i) const { return confidence[i * confidenceStep]; }
    bool isBackground(int32_t i) const { return maskAt(i) == 0 && disparityAt(i) != 0; }
};

// Gives each run of holes the farther of the backgrounds before and after it. Without any background on the line it
// gets `fill`, unless the run itself shows something farther than the near limit.
void fillHolesOnLine(const Line& line, int32_t limit, uint8_t fill) {
    auto weight = [&](int32_t i) { return static_cast<uint32_t>((1572864.0f - 16384.0f * line.maskAt(i)) / 96.0f); };
    int32_t before = 0, after = 0;  // a disparity, 0 none yet; the position of the next background
    for (int32_t p = 0; p < line.length;) {
        if (!line.isHole(p)) {
            if (line.isBackground(p)) before = line.disparityAt(p);
            ++p;
            continue;
        }
        int32_t end = p + 1, most = 0;
        for (; end < line.length && line.isHole(end); ++end) most = std::max<int32_t>(most, line.disparityAt(end));
        after = std::max(after, end);
        while (after < line.length && (line.isHole(after) || !line.isBackground(after))) ++after;
        const int32_t next = after < line.length ? line.disparityAt(after) : 0;

        const bool lost = !before && !next && limit >= most;
        const uint8_t value = lost ? fill : static_cast<uint8_t>(std::max({before, next, most}));
        for (; p < end; ++p) {
            line.disparityAt(p) = value;
            line.confidenceAt(p) = lost ? 512 : weight(p);
            if (line.isBackground(p)) before = value;
        }
    }
}

// Along the rows for a face that is upright or upside down, else down the columns: across the body either way.
void fillMaskHoles(CleanupImages& images, const cv::Mat& holes, uint32_t faceCode, const Depths& depths) {
    if (faceCode < 1 || faceCode > 4) return;
    const float fill = static_cast<float>(depths.highest - depths.nearLimit) / 3 + depths.nearLimit + 0.5f;
    const uint8_t fillByte = clampToByte(static_cast<int32_t>(fill));
    cv::Mat &disparity = images.disparity, &confidence = images.confidence;
    const bool rows = uprightAngle(faceCode) % 180 == 0;
    forRows(images.pool, rows ? holes.rows : holes.cols, [&](int i) {
        const int32_t y = rows ? i : 0, x = rows ? 0 : i;
        fillHolesOnLine({holes.ptr<uint8_t>(y) + x, images.mask.ptr<uint8_t>(y) + x, disparity.ptr<uint8_t>(y) + x,
                         confidence.ptr<uint32_t>(y) + x, rows ? 1 : holes.step[0], rows ? 1 : images.mask.step[0],
                         rows ? 1 : disparity.step[0], rows ? 1 : confidence.step1(), rows ? holes.cols : holes.rows},
                        depths.nearLimit, fillByte);
    });
}

// 255 where the mask doesn't hang together with a face. The network may have taken other things for somebody, too.
cv::Mat apartFromFaces(const cv::Mat& mask, const BoxList& faces) {
    constexpr uint8_t kFound = 128;
    cv::Mat parts = mask > 31;
    for (int32_t i = 0; i < faces.count; ++i) {
        const FaceRect& face = faces.boxes[i];
        const cv::Rect box =
            cv::Rect({face.left, face.top}, cv::Point(face.right, face.bottom)) & cv::Rect({}, parts.size());
        if (box.empty()) continue;
        parts(box) = 255;
        const cv::Point middle = (box.tl() + box.br()) / 2;
        if (imgFloodFill(parts.data, parts.cols, parts.rows, parts.cols, middle.x, middle.y, kFound, nullptr, 8))
            throw std::bad_alloc();
    }
    return parts != kFound;
}

// Pulls the inside of the mask to the depth of the face.
void pullSubject(CleanupImages& images, const BoxList& faces, const Depths& depths, int32_t range) {
    cv::Mat inside(images.mask.size(), CV_8UC1);
    minFilter(images.pool, images.mask, inside, Window::Square3);
    inside.setTo(0, apartFromFaces(images.mask, faces));
    // With less than a pixel of depth in the picture, the subject is also set off from what is around it. With more it
    // stands out by itself, and whatever is in focus beside it, a dog or somebody whom the mask misses, would go soft.
    const bool setOff = depths.levels <= 1;
    const float onePixel = 255.0f / static_cast<float>(range);
    const int32_t nearer = static_cast<int32_t>(-onePixel * 1.5f);
    const int32_t limit = static_cast<int32_t>(static_cast<float>(depths.face) + 2 * onePixel + 1.5f);
    forRows(images.pool, inside.rows, [&](int y) {
        const uint8_t *m = inside.ptr<uint8_t>(y), *texture = images.texture.ptr<uint8_t>(y);
        uint8_t* d = images.disparity.ptr<uint8_t>(y);
        uint32_t* c = images.confidence.ptr<uint32_t>(y);
        for (int32_t x = 0; x < inside.cols; ++x) {
            // What surely lies nearer than somebody who moved can be isn't hers.
            if (d[x] > 0 && d[x] < depths.nearestMoved && stereoMatchedSurely(d[x], c[x])) continue;
            const uint32_t trust = 64u * m[x];
            // When somebody moved, the whole subject gets one depth, whatever was matched there.
            if (depths.nearestMoved && m[x] > 64) d[x] = static_cast<uint8_t>(depths.face), c[x] = trust;
            if (setOff) {
                if (m[x] < 65) continue;
                const int32_t offset = (std::clamp(m[x] - 32, 0, 128) * nearer) >> 7;
                const int32_t pulled = (d[x] ? std::min<int32_t>(d[x], depths.face) : depths.face) + offset;
                if (d[x] && pulled >= d[x]) continue;
                d[x] = static_cast<uint8_t>(std::max(pulled, 1));
                c[x] = trust;
            } else {
                if (m[x] < 225 || (d[x] != 0 && d[x] <= depths.face)) continue;
                if (d[x] > limit && texture[x] > 15) continue;
                c[x] = d[x] == 0 ? 1 : d[x] > limit ? trust : std::max(c[x], trust);
                d[x] = static_cast<uint8_t>(depths.face);
            }
        }
    });
}

}  // namespace

uint32_t dispPostFaces(CleanupImages& images, const BoxList& faces, const BoxList& detectorBoxes,
                       int32_t disparityRange) {
    if (faces.count < 1 || detectorBoxes.count > faces.count) return QVX_OK;
    return guarded([&]() -> uint32_t {
        uint32_t lo = 255, hi = 0;
        imgKnownPercentileRange(&images.disparity, &lo, &hi, 10);
        Depths depths = {static_cast<int32_t>(lo), static_cast<int32_t>(hi), 0, 0, 0, 0, 0};
        if (!nearestFace(images, faces, disparityRange, &depths)) return QVX_OK;
        depths.levels =
            static_cast<float>(depths.highest + 1 - depths.lowest) * static_cast<float>(disparityRange) / 255;
        const int32_t reach = subjectReach(depths.levels, disparityRange);
        depths.frontLimit = depths.face - reach;
        depths.nearLimit = std::max(countWhere(images, 220, 255).high(50), depths.face + reach);

        const FaceRect& face = faces.boxes[0];
        const uint32_t code = faces.values[0];
        const cv::Mat classes = classifyNear(images, face, depths.nearLimit);
        doubtNearPixels(images, classes);

        FaceRect inner, outer;
        dispFaceRegion(face, code, &inner, 31, &outer, images.mask.rows, images.mask.cols, kAround);
        const uint32_t status = dispRepairAroundFace(images, classes, outer);
        if (status != QVX_OK) return status;
        fillMaskHoles(images, findMaskHoles(images, depths.frontLimit), code, depths);
        // A face without any depth (flat, or against the light) says nothing about the subject's.
        if (depths.face) pullSubject(images, faces, depths, disparityRange);
        return QVX_OK;
    });
}
