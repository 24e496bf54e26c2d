// How a pair of nearly parallel cameras has to be turned so that each point of the scene lies on one row in both views.
//
// A model describes that by a few parameters: angles in radians about the cameras' axes (x right, y down, z ahead) and
// focal lengths f as exponents, f = 3^p * (width + height). For a set of matches it says by how many pixels each one
// misses its row, and how that changes with every parameter.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "calib/records.h"
#include "core/small_matrix.h"

struct RectifyLsqModel {
    virtual ~RectifyLsqModel() = default;
    // out has one entry (jacobian: one row) a residual already.
    virtual void residuals(const VecD& params, VecD& out) const = 0;
    virtual void jacobian(const VecD& params, MatD& out) const = 0;

    // How to solve for the parameters.
    double relTolerance = 1e-4;  // a smaller relative change of the squared error ends it
    double initialDamping = 1e-3;
    double dampingFactor = 10;
    std::function<bool(const VecD& trial)> allowed;  // may refuse a step before it is tried out

    // What the last solve did.
    int32_t iterations = 0;
    std::vector<uint32_t> droppedParams;  // without influence at the end
};

// One focal length for both cameras. Parameters: p0, p1 turn the first view about y and z; p2, p3, p4 the second about
// x, y and z; p5 focal exponent. The matches stay the caller's and must outlive the model.
struct RectifyModelSharedFocal : RectifyLsqModel {
    RectifyModelSharedFocal(const SelfCalibMatch* matches, int32_t count, int32_t width, int32_t height)
        : matches(matches), count(count), width(width), height(height) {}
    void residuals(const VecD& params, VecD& out) const override;
    void jacobian(const VecD& params, MatD& out) const override;

    const SelfCalibMatch* matches;
    int32_t count, width, height;
};

// Two focal lengths and a free principal point of the second camera. p0 to p4 as above, but the turns about y go the
// other way; p5, p6 focal exponents; p7, p8 second principal point in units of half the width and height. Nine more
// residuals pull the parameters towards their start.
struct RectifyModelTwoFocal : RectifyLsqModel {
    RectifyModelTwoFocal(const SelfCalibMatch* matches, int32_t count, int32_t width, int32_t height,
                         const VecD& weights, float focal1, float focal2);
    void residuals(const VecD& params, VecD& out) const override;
    void jacobian(const VecD& params, MatD& out) const override;

    const SelfCalibMatch* matches;
    int32_t count, width, height;
    VecD priorWeights;   // nine
    float priorMean[4];  // of p5 to p8
};

// The exponent of a focal length in pixels. NaN for one that isn't positive.
float rectifyFocalExponent(float focal, int32_t width, int32_t height);

// The views' rotations from a model's parameters: the first two for the shared model, "Std" for the other.
Mat3 caliRotFromAngles2(const VecD& params);
Mat3 caliRotFromAngles3(const VecD& params);
Mat3 caliRotFromAngles2Std(const VecD& params);
Mat3 caliRotFromAngles3Std(const VecD& params);

// d K^-1 / d p5 of the shared model's camera.
Mat3 caliInvKFocalDeriv(const RectifyModelSharedFocal& model, const VecD& params);

// The homographies that turn the views as a model's parameters say. Both get the first view's camera.
void rectifyTurnViews(const RectifyModelSharedFocal& model, const VecD& params, Mat3& h1, Mat3& h2);
void rectifyTurnViews(const RectifyModelTwoFocal& model, const VecD& params, Mat3& h1, Mat3& h2);

// Takes these homographies and brings the pictures back into the frame without moving rows apart: the first view's
// centre to the middle, the second one's to the middle column.
void caliCentreRectification(const RectifyModelSharedFocal& model, Mat3& h1, Mat3& h2, const VecD& params);
void caliCentreRectificationTwoFocal(const RectifyModelTwoFocal& model, Mat3& h1, Mat3& h2, const VecD& params);
