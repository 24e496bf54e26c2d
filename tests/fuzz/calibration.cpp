// Calibration data: as it comes, and as changes to the parameters of a sound container. What is accepted must then
// serve a capture without harm.
#include "calib/optional/calibration_tools.h"
#include "gallery.h"

namespace {

class Camera {
public:
    Camera(int width, int height) : width_(width), height_(height) {
        QVX_BKIM_Init(&handle_, QVX_FULL);
        QVX_BKIM_SetRefocusEffectMode(handle_, QVX_EFFECT_REFOCUS);
        const scene::Capture c = scene::render(scene::wallAndSquare(width, height, 1, 6));
        main_ = scene::fromBgr(c.main, PIXFMT_NV21);
        aux_ = scene::fromBgr(c.aux, PIXFMT_NV21);
    }
    ~Camera() { QVX_BKIM_Uninit(&handle_); }

    void tryOut(std::vector<uint8_t> bytes, int32_t orientation) {
        bytes.shrink_to_fit();
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        if (QVX_BKIM_SetCaliData(handle_, &data) != QVX_OK) return;
        DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        param.orientation = orientation;
        QVX_BKIM_CalcDisparityData(handle_, &main_.desc, &aux_.desc, &param);
    }

    // A container for this camera, with changes.
    std::vector<uint8_t> container(size_t parameters, const uint8_t* changes, size_t size) const {
        double P[64] = {};
        for (double* p : {P, P + 10}) {
            p[0] = p[1] = 0.7 * width_;
            p[2] = 0.5 * width_, p[3] = 0.5 * height_;
            p[8] = 100.0 * width_, p[9] = 100.0 * height_;
        }
        P[26] = -10, P[31] = 1;
        forEachChange(changes, size, [&](uint8_t field, uint32_t value) {
            float number;
            std::memcpy(&number, &value, 4);
            P[field % 64] = number;
        });
        std::vector<uint8_t> block(kCaliBlobSize);
        caliWriteBlobOne(0xFFC1, reinterpret_cast<const uint8_t*>(P), uint32_t(parameters * sizeof(double)),
                         block.data());
        return block;
    }

private:
    const int width_, height_;
    StillContext* handle_ = nullptr;
    scene::Image main_, aux_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Pictures of the first are too small to be matched, and soon done with; now and then one goes the whole road.
    static Camera quick(64, 48), thorough(96, 72);
    if (size == 0) return 0;
    quick.tryOut({data, data + size}, 0);
    Camera& camera = data[0] % 16 == 0 ? thorough : quick;
    camera.tryOut(camera.container(data[0] & 128 ? 64 : 32, data + 1, size - 1), data[0] & 64 ? 10 : 0);
    return 0;
}
