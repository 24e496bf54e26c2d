// Input image: turns an image that the caller hands to a run into the network's first feature map.
#include "nn/layers/input_image.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nn/padding.h"
#include "nn/parallel.h"
#include "platform/log.h"
#include "platform/numeric.h"

namespace {

struct InputImageLayer final : InputImageRecord {
    uint32_t forward(int threads) override { return fill(output(), threads); }
};

struct PixelLayout {
    uint32_t format;
    int bytes;     // of a pixel
    int planes;    // that it becomes
    int order[4];  // which byte each plane takes; for gray, where red, green and blue are
    bool gray = false;
};

constexpr PixelLayout kLayouts[] = {
    {PIXEL_RGB, 3, 3, {0, 1, 2}},
    {PIXEL_BGR, 3, 3, {0, 1, 2}},
    {PIXEL_GRAY, 1, 1, {0}},
    {PIXEL_RGBA, 4, 4, {0, 1, 2, 3}},
    {PIXEL_TO_RGB | PIXEL_BGR, 3, 3, {2, 1, 0}},
    {PIXEL_TO_BGR | PIXEL_RGB, 3, 3, {2, 1, 0}},
    {PIXEL_TO_RGB | PIXEL_GRAY, 1, 3, {0, 0, 0}},
    {PIXEL_TO_BGR | PIXEL_GRAY, 1, 3, {0, 0, 0}},
    {PIXEL_TO_RGB | PIXEL_RGBA, 4, 3, {0, 1, 2}},
    {PIXEL_TO_BGR | PIXEL_RGBA, 4, 3, {2, 1, 0}},
    {PIXEL_TO_GRAY | PIXEL_RGB, 3, 1, {0, 1, 2}, true},
    {PIXEL_TO_GRAY | PIXEL_BGR, 3, 1, {2, 1, 0}, true},
    {PIXEL_TO_GRAY | PIXEL_RGBA, 4, 1, {0, 1, 2}, true},
};

const PixelLayout* findLayout(uint32_t format) {
    for (const PixelLayout& layout : kLayouts)
        if (layout.format == format) return &layout;
    return nullptr;
}

template <int Bytes>
void spread(const uint8_t* source, int32_t pixels, const PixelLayout& layout, const McnnTensorSlot& planes) {
    if (layout.gray) {
        const uint8_t *red = source + layout.order[0], *green = source + layout.order[1],
                      *blue = source + layout.order[2];
        float* to = planes.plane(0);
        for (int32_t i = 0; i < pixels; ++i)
            to[i] = float((77 * red[i * Bytes] + 150 * green[i * Bytes] + 29 * blue[i * Bytes]) >> 8);
        return;
    }
    for (int p = 0; p < layout.planes; ++p) {
        const uint8_t* from = source + layout.order[p];
        float* to = planes.plane(p);
        for (int32_t i = 0; i < pixels; ++i) to[i] = from[i * Bytes];
    }
}

// Which two values a resized one lies between, and their 11-bit weights.
struct ResizeTap {
    int32_t first;
    int16_t weight[2];
};

std::vector<ResizeTap> resizeTaps(int32_t from, int32_t to) {
    const auto weight = [](float part) { return saturateToInt<int16_t>(std::round(part * 2048.f)); };
    const double scale = double(from) / to;
    std::vector<ResizeTap> taps(to);
    for (int32_t i = 0; i < to; ++i) {
        const float at = float(scale * (i + 0.5) - 0.5);
        int32_t first = saturateToInt<int32_t>(at);
        float part = at - float(first);
        if (first >= from - 1) {
            first = from - 2;
            part = 1.f;
        }
        taps[i] = {first, {weight(1.f - part), weight(part)}};
    }
    return taps;
}

uint32_t mcSubMeanAndNorm(const InputImageRecord& record, const McnnTensorSlot& planes, int threads) {
    if (record.enMeanNormShape != 0) {
        mcnnLog("Mean Norm Data Shape Err: %d \n", record.enMeanNormShape);
        return 0x364;
    }
    const bool mean = record.iIsSubMean == 1, norm = record.iIsNorm == 1;
    if (!mean && !norm) return MCNN_OK;
    forChannels(threads, planes, 1, [&](int32_t c, int) {
        const float offset = mean ? record.pfMean[c] : 0.f;
        const float scale = norm ? record.pfNorm[c] : 1.f;
        float* values = planes.plane(c);
        for (int32_t i = 0; i < planes.planeSize(); ++i) values[i] = scale * (values[i] - offset);
    });
    return MCNN_OK;
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newInputImage() { return std::make_unique<InputImageLayer>(); }

uint32_t mcCvtPixelToPlanes(const uint8_t* source, int32_t width, int32_t height, uint32_t format,
                            const McnnTensorSlot& planes) {
    const PixelLayout* layout = findLayout(format);
    if (planes.iImgHgt != height || planes.iImgWth != width || !layout || layout->planes != planes.iImgChnl)
        return 0x244;
    if (!source || !planes.pfImgData) return 0x242;
    const auto spreadPixels = layout->bytes == 1 ? spread<1> : layout->bytes == 3 ? spread<3> : spread<4>;
    spreadPixels(source, width * height, *layout, planes);
    return MCNN_OK;
}

uint32_t mcResizeBilinearU8(const uint8_t* source, int32_t channels, int32_t width, int32_t height, uint8_t* to,
                            int32_t toWidth, int32_t toHeight) {
    if (!source || !to) return 0x262;
    if (channels != 1 && channels != 3 && channels != 4) {
        platformLog(LOG_PRIORITY_INFO, "MCNN:", "input_channel = %d : not implemented!", channels);
        return 0x264;
    }
    if (width < 2 || height < 2) return 0x264;
    const std::vector<ResizeTap> columns = resizeTaps(width, toWidth), rows = resizeTaps(height, toHeight);
    const int32_t length = toWidth * channels;
    std::vector<int16_t> buffers[2] = {std::vector<int16_t>(length), std::vector<int16_t>(length)};
    const auto resizeRow = [&](int32_t y, std::vector<int16_t>& row) {
        const uint8_t* from = source + size_t(y) * width * channels;
        for (int32_t x = 0; x < toWidth; ++x) {
            const ResizeTap& tap = columns[x];
            const uint8_t* pixel = from + size_t(tap.first) * channels;
            for (int32_t k = 0; k < channels; ++k) {
                const int value = (pixel[k] * tap.weight[0] + pixel[channels + k] * tap.weight[1]) >> 4;
                row[x * channels + k] = int16_t(std::clamp(value, -32768, 32767));
            }
        }
    };
    int32_t held = -2;  // the source row that buffers[0] holds; buffers[1] holds the next one
    for (int32_t y = 0; y < toHeight; ++y) {
        const ResizeTap& tap = rows[y];
        if (tap.first != held) {
            if (tap.first == held + 1)
                std::swap(buffers[0], buffers[1]);
            else
                resizeRow(tap.first, buffers[0]);
            resizeRow(tap.first + 1, buffers[1]);
            held = tap.first;
        }
        uint8_t* out = to + size_t(y) * length;
        for (int32_t i = 0; i < length; ++i) {
            const int sum = (buffers[0][i] * tap.weight[0] >> 16) + (buffers[1][i] * tap.weight[1] >> 16);
            out[i] = clampToByte((sum + 2) >> 2);
        }
    }
    return MCNN_OK;
}

void InputImageRecord::keepMeanAndNorm(const float* mean, const float* norm) {
    const int32_t lengths[] = {output().iImgChnl, output().planeSize(), output().iImgChnl * output().planeSize()};
    if (enMeanNormShape > 2 || (iIsSubMean == 1 && !mean) || (iIsNorm == 1 && !norm))
        refuse(MCNN_BAD_DESCRIPTION, "Input Image Mean/Norm Data Err \n");
    if (iIsSubMean == 1) pfMean.assign(mean, mean + lengths[enMeanNormShape]);
    if (iIsNorm == 1) pfNorm.assign(norm, norm + lengths[enMeanNormShape]);
}

uint32_t InputImageRecord::convert(const McnnTensorSlot& out) const {
    const bool sameSize = image_.iImgWth == out.iImgWth && image_.iImgHgt == out.iImgHgt;
    if (!image_.pvImgData) return 0x242;

    const bool packedFloats = takesPackedFloats && image_.enDataType == MCNN_FLOAT;
    if (packedFloats && enPixelFormat == PIXEL_RGB) {
        if (!sameSize || image_.iImgChnl != out.iImgChnl) return 0x244;
        const float* from = static_cast<const float*>(image_.pvImgData);
        for (int32_t i = 0; i < out.planeSize(); ++i)
            for (int32_t c = 0; c < out.iImgChnl; ++c) out.plane(c)[i] = *from++;
        return MCNN_OK;
    }
    if (enPixelFormat == PIXEL_R_G_B || (packedFloats && enPixelFormat == PIXEL_GRAY)) {
        if (!sameSize) {
            mcnnLog("Not Support PIXEL_R_G_B with resize.(InW:%d, OutW:%d, InH:%d, OutH:%d) \n", image_.iImgWth,
                    out.iImgWth, image_.iImgHgt, out.iImgHgt);
            return 0x244;
        }
        if (image_.iImgChnl < out.iImgChnl) return 0x244;
        const size_t size = size_t(out.planeSize());
        for (int32_t c = 0; c < out.iImgChnl; ++c) {
            if (image_.enDataType == MCNN_FLOAT)
                std::copy_n(static_cast<const float*>(image_.pvImgData) + c * size, size, out.plane(c));
            else if (image_.enDataType == MCNN_UINT8)
                std::copy_n(static_cast<const uint8_t*>(image_.pvImgData) + c * size, size, out.plane(c));
            else
                return 0x244;
        }
        return MCNN_OK;
    }

    const PixelLayout* layout = findLayout(enPixelFormat);
    if (!layout || layout->bytes != image_.iImgChnl) return 0x244;
    const uint8_t* pixels = static_cast<const uint8_t*>(image_.pvImgData);
    if (sameSize) return mcCvtPixelToPlanes(pixels, out.iImgWth, out.iImgHgt, enPixelFormat, out);
    const Scratch<uint8_t> resized(size_t(out.planeSize()) * image_.iImgChnl);
    if (!resized) return 0x262;
    const uint32_t status = mcResizeBilinearU8(pixels, image_.iImgChnl, image_.iImgWth, image_.iImgHgt, resized.data(),
                                               out.iImgWth, out.iImgHgt);
    return status != MCNN_OK ? status
                             : mcCvtPixelToPlanes(resized.data(), out.iImgWth, out.iImgHgt, enPixelFormat, out);
}

uint32_t InputImageRecord::fill(const McnnTensorSlot& out, int threads) const {
    uint32_t status = convert(out);
    if (status != MCNN_OK) return status;
    status = mcSubMeanAndNorm(*this, out, threads);
    if (status != MCNN_OK) mcnnLog("mcSubMeanAndNorm_neon Err: %x \n", status);
    return status;
}
