// Calibration data: as it comes, and as changes to the parameters of a sound container. What is accepted must then
// serve a capture without harm.
#include "calib/calibration_blob.h"
#include "gallery.h"

namespace {

struct Camera {
    Camera() {
        QVX_BKIM_Init(&handle, QVX_FULL);
        QVX_BKIM_SetRefocusEffectMode(handle, QVX_EFFECT_REFOCUS);
        const scene::Capture c = scene::render(scene::wallAndSquare(128, 96, 1, 8));
        main = scene::fromBgr(c.main, PIXFMT_NV21);
        aux = scene::fromBgr(c.aux, PIXFMT_NV21);
    }
    ~Camera() { QVX_BKIM_Uninit(&handle); }

    void tryOut(std::vector<uint8_t> bytes, int32_t orientation) {
        bytes.shrink_to_fit();
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        if (QVX_BKIM_SetCaliData(handle, &data) != QVX_OK) return;
        DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        param.orientation = orientation;
        QVX_BKIM_CalcDisparityData(handle, &main.desc, &aux.desc, &param);
    }

    StillContext* handle = nullptr;
    scene::Image main, aux;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Camera camera;
    if (size == 0) return 0;
    camera.tryOut({data, data + size}, 0);

    double P[64] = {90, 90, 64, 48, 0, 0, 0, 0, 12800, 9600, 90, 90, 64, 48, 0, 0, 0, 0, 12800, 9600};
    P[26] = -10, P[31] = 1;
    forEachChange(data + 1, size - 1, [&](uint8_t field, uint32_t value) {
        float number;
        std::memcpy(&number, &value, 4);
        P[field % 64] = number;
    });
    std::vector<uint8_t> block(kCaliBlobSize);
    const uint32_t length = (data[0] & 1 ? 64 : 32) * sizeof(double);
    caliWriteBlobOne(0xFFC1, reinterpret_cast<const uint8_t*>(P), length, block.data());
    camera.tryOut(block, data[0] & 2 ? 10 : 0);
    return 0;
}
