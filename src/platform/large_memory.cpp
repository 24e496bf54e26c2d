// The bridge from OpenCV's images to the library's memory.
#include "platform/large_memory.h"

#include <memory>

namespace {

class ImageMemory : public cv::MatAllocator {
public:
    cv::UMatData* allocate(int dims, const int* sizes, int type, void*, size_t* step, cv::AccessFlag,
                           cv::UMatUsageFlags) const override {
        auto image = std::make_unique<cv::UMatData>(this);
        image->size = CV_ELEM_SIZE(type);
        for (int i = dims - 1; i >= 0; --i) {
            step[i] = image->size;
            image->size *= size_t(sizes[i]);
        }
        image->data = image->origdata = static_cast<uint8_t*>(MMemAlloc(nullptr, image->size));
        if (!image->data) throw std::bad_alloc();
        return image.release();
    }
    bool allocate(cv::UMatData* image, cv::AccessFlag, cv::UMatUsageFlags) const override { return image; }
    void deallocate(cv::UMatData* image) const override {
        MMemFree(nullptr, image->origdata);
        delete image;
    }
};

}  // namespace

cv::Mat newImage(cv::Size size, int type) {
    static ImageMemory* const memory = new ImageMemory;  // lasts longer than any image
    cv::Mat image;
    image.allocator = memory;
    image.create(size, type);
    return image;
}
