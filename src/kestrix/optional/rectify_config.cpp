// The rectification file and the rotations of calibrated cameras.
#include "kestrix/optional/rectify_config.h"

#include <cmath>
#include <cstdio>
#include <memory>

#include "platform/numeric.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

bool readMatrix(FILE* file, KxMatrix3& m) {
    for (int i = 0; i < 9; ++i)
        if (std::fscanf(file, "%lf", m.data() + i) != 1) return false;
    return true;
}

void writeMatrix(FILE* file, const KxMatrix3& m) {
    for (int i = 0; i < 9; ++i) std::fprintf(file, i < 8 ? "%.12f " : "%.12f\n", m.data()[i]);
}

// By mat3Inverse.
bool canBeUndone(const KxMatrix3& h) { return h.allFinite() && std::abs(h.determinant()) > 2.220446049250313e-16; }

int32_t refuse(const char* message) {
    std::puts(message);
    return 0;
}

KxMatrix3 camera(double fx, double fy, double cx, double cy) {
    KxMatrix3 k;
    k << fx, 0, cx, 0, fy, cy, 0, 0, 1;
    return k;
}

}  // namespace

int32_t kxReadRectifyConfig(const char* path, KxDepthContext* ctx) {
    const File file(std::fopen(path, "r"), std::fclose);
    if (!file) return refuse("failed to open the config file!");
    int width = 0, height = 0, low = 0, high = 0;
    KxMatrix3 main, aux;
    if (std::fscanf(file.get(), "%d %d", &width, &height) != 2)
        return refuse("reading the size of the used rectified image failed!");
    if (!readMatrix(file.get(), main)) return refuse("reading the homography transformation of the left image failed!");
    if (!readMatrix(file.get(), aux)) return refuse("reading the homography transformation of the right image failed!");
    if (std::fscanf(file.get(), "%d %d", &low, &high) != 2) return 0;
    if (high < low) std::swap(low, high);

    if (width != ctx->workWidth || height != ctx->workHeight) {
        const int scale = ctx->workHeight > 0 ? height / ctx->workHeight : 0;
        if (scale < 1 || int64_t(ctx->workHeight) * width / ctx->workWidth != height)
            return refuse("reading the homograph transformation of the right image failed!");
        const Vec3 grow(scale, scale, 1), shrink = grow.cwiseInverse();
        main = grow.asDiagonal() * main * shrink.asDiagonal();
        aux = grow.asDiagonal() * aux * shrink.asDiagonal();
        low = saturateToInt<int>(double(scale) * low);
        high = saturateToInt<int>(double(scale) * high);
    }
    constexpr int kFarthest = 16000;  // the widest frame
    if (!canBeUndone(main) || !canBeUndone(aux) || low < -kFarthest || high > kFarthest)
        return refuse("the config file holds no rectification!");
    ctx->mainHomography = main;
    ctx->auxHomography = aux;
    ctx->disparityMin = low;
    ctx->disparityMax = high;
    return 1;
}

int32_t kxWriteRectifyConfig(const char* path, const KxDepthContext* ctx) {
    File file(std::fopen(path, "wt"), std::fclose);
    if (!file) return 0;
    std::fprintf(file.get(), "%d %d\n", ctx->workWidth, ctx->workHeight);
    writeMatrix(file.get(), ctx->mainHomography);
    writeMatrix(file.get(), ctx->auxHomography);
    std::fprintf(file.get(), "%d %d\n", ctx->disparityMin, ctx->disparityMax);
    const bool written = !std::ferror(file.get());
    return std::fclose(file.release()) == 0 && written;
}

void kxRodriguesToMatrix(const float* r, KxMatrix3* R) {
    const Eigen::Vector3f v(r[0], r[1], r[2]);
    *R = rodrigues(v.cast<double>()).transpose().cast<float>().cast<double>();
}

int32_t kxRotationSetup(KxMatrix3* mainH, KxMatrix3* auxH, const KxCameraParams* params, int32_t W, int32_t H, float fx,
                        float fy) {
    *mainH = *auxH = KxMatrix3::Identity();
    if (!params) return 0;
    const double t0 = params->translation[0], t1 = params->translation[1], t2 = params->translation[2];
    // std::hypot rounds differently on Arm and x86.
    const double across = std::sqrt(t0 * t0 + t1 * t1), length = std::sqrt(across * across + t2 * t2);
    if (!(across > 0)) return 0;  // one camera behind the other: nothing to turn them to
    // The baseline becomes the x axis.
    KxMatrix3 tilt, roll;
    tilt << across / length, 0, t2 / length, 0, 1, 0, -t2 / length, 0, across / length;
    roll << t0 / across, t1 / across, 0, -t1 / across, t0 / across, 0, 0, 0, 1;
    const KxMatrix3 level = camera(fx, fy, W / 2, H / 2) * roll * tilt;
    KxMatrix3 between;
    kxRodriguesToMatrix(params->rotation, &between);
    *mainH = level * mat3Inverse(camera(params->fxMain, params->fyMain, params->cxMain, params->cyMain));
    *auxH = level * between * mat3Inverse(camera(params->fxAux, params->fyAux, params->cxAux, params->cyAux));
    return 0;
}
