// A single turn is a view's rotation with the other two angles at 0.
#include "kestrix/optional/axis_rotation.h"

#include "calib/self_model.h"
#include "platform/status.h"

int32_t kxAxisRotation(char axis, bool derivative, KxMatrix3* R, double angle) {
    R->setZero();
    if (axis < 'x' || axis > 'z') return QVX_BAD_ARGUMENT;
    constexpr double kQuarterTurn = 1.5707963267948966;
    const int i = axis - 'x';
    VecD angles = VecD::Zero(5);  // the second view's are the last three: about x, y and z
    angles[2 + i] = derivative ? angle + kQuarterTurn : angle;
    *R = caliRotFromAngles3(angles);
    if (derivative) (*R)(i, i) = 0;
    return QVX_OK;
}
