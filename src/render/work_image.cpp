// Memory for working images, and the image primitives on them.
#include "render/work_image.h"

#include "platform/resize.h"
#include "platform/scale.h"

namespace {

// Sets up the memory that a render's images share, and copies or resizes pixels between them. A
// missing memory manager and a failed resize step both surface as std::bad_alloc.
void require(uint32_t status) {
    if (status != QVX_OK) throw std::bad_alloc();  // the only way these primitives fail on sound planes
}

}  // namespace

WorkMemory::WorkMemory(size_t bytes) : block_(bytes), manager_(MMemMgrCreate(block_.data(), bytes)) {
    if (!manager_) throw std::bad_alloc();
}

WorkImage::WorkImage(MHandle memory, int rows, int cols, int type) {
    // Rounds the row up to a multiple of 64 bytes: 100 two-byte pixels take 200 bytes, so the step
    // is 256.
    const size_t step = (size_t(cols) * CV_ELEM_SIZE(type) + 63) & ~size_t(63);
    memory_ = Buffer<uint8_t>(step * size_t(rows), memory);
    // The header only points into memory_ and counts no references, so the pixels go when memory_
    // does.
    cv::Mat::operator=(cv::Mat(rows, cols, type, memory_.data(), step));
}

void copyImage(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    const size_t bytes = size_t(src.cols) * src.elemSize();
    forRows(pool, src.rows, [&](int y) { MMemCpy(dst.ptr(y), src.ptr(y), bytes); });
}

void fitMap(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    if (src.size() == dst.size()) {
        copyImage(pool, src, dst);
    } else if (dst.cols == 2 * src.cols && dst.rows == 2 * src.rows && src.channels() == 1) {
        imgDouble(pool, src, dst);
    } else {
        ResizeTables tables;
        require(imgBuildResizeTables(src.cols, src.rows, uint32_t(src.channels()), dst.cols, dst.rows, &tables));
        require(imgResizeBilinearBands(pool, 8, &src, &dst, &tables));
    }
}
