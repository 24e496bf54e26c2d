// Turns about one axis, in the sense that the rectification's angles have.
#pragma once

#include "kestrix/matrix3.h"

// R turns by angle (radians) about axis 'x', 'y' or 'z'; with derivative it's that turn's slope by the angle.
// QVX_BAD_ARGUMENT for another axis, R is then 0.
int32_t kxAxisRotation(char axis, bool derivative, KxMatrix3* R, double angle);
