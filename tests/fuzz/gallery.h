// A camera app that renders a small picture from whatever disparity data it is given.
#pragma once

#include <cstdlib>
#include <cstring>

#include "quorvex_velantra.h"
#include "support/scene.h"

// Sound data is too rare to be found by chance. So the targets start from some, and take the input as changes to
// it: a field's number and its new value, five bytes each.
template <class Change>
void forEachChange(const uint8_t* input, size_t size, Change change) {
    for (; size >= 5; input += 5, size -= 5) {
        uint32_t value;
        std::memcpy(&value, input + 1, sizeof value);
        change(input[0], value);
    }
}

class Gallery {
public:
    // Intensity 0 reads the data and renders nothing.
    explicit Gallery(int32_t intensity)
        : source(PIXFMT_NV21, 32, 24), result(PIXFMT_NV21, 32, 24), param{16, 12, intensity} {
        std::vector<uint8_t> calibration = scene::levelCalibration(32, 24);
        CaliData data = {calibration.data(), static_cast<uint32_t>(calibration.size())};
        if (QVX_BKIM_Init(&handle, QVX_RENDER_ONLY) || QVX_BKIM_SetCaliData(handle, &data) ||
            QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS))
            std::abort();
        for (int i = 0; i < 32 * 24; ++i) source.desc.plane[0][i] = static_cast<uint8_t>(i * 37);
    }
    ~Gallery() { QVX_BKIM_Uninit(&handle); }

    // The whole size of data belongs to the caller, and not a byte more.
    void process(const uint8_t* data, size_t size) {
        check([&] {
            return QVX_BKIM_Process(handle, data, static_cast<uint32_t>(size), &source.desc, &param, &result.desc);
        });
    }
    void process(const DepthImage& depth) {
        check([&] { return QVX_BKIM_GProcess(handle, &depth, &source.desc, &param, &result.desc); });
    }

private:
    template <class Render>
    void check(Render render) {
        QVX_BKIM_Reset(handle);
        const uint32_t status = render();
        const bool unchanged = std::memcmp(result.desc.plane[0], source.desc.plane[0], 32 * 24) == 0;
        if (status > QVX_NOT_READY || (status == QVX_NOT_READY && !unchanged) || !result.guardsIntact()) std::abort();
    }

    StillContext* handle = nullptr;
    scene::Image source, result;
    const RenderParam param;
};
