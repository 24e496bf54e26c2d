// The two rectification models: residuals, their exact derivatives, and the homographies that follow.
//
// A match fits when its two rays, turned by the views' rotations, have the same ratio of y to z. As a fundamental
// matrix that is F = (R1 * K1^-1)^T * E * (R2 * K2^-1), E being the cross product with the x axis. The residual is the
// Sampson distance: how far, to first order, the two points are from satisfying it.
#include "calib/self_model.h"

#include <cmath>

namespace {

// A parameter vector first becomes a Views: two rotations, two inverse cameras and the camera that
// both results share. Fitting multiplies these into F through sameRow and scores the matches with
// Sampson; rectifying multiplies the same pieces into homographies, as they are in turnViews,
// levelled and shifted in centre. What an index of p means is spread over firstRotation,
// secondRotation, viewsOf and the slopes arrays. Column k of a jacobian has to stay the derivative
// by p[k], so these places change together.
constexpr double kLn3 = 1.0986122886681098;
constexpr double kHalfPi = 1.5707963267948966;

enum Axis { X, Y, Z };

Mat3 turn(Axis axis, double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    Mat3 m;
    if (axis == X) m << 1, 0, 0, 0, c, -s, 0, s, c;
    if (axis == Y) m << c, 0, s, 0, 1, 0, -s, 0, c;
    if (axis == Z) m << c, -s, 0, s, c, 0, 0, 0, 1;
    return m;
}

// Its derivative by the angle: a quarter turn further, with nothing left on the axis.
Mat3 turnSlope(Axis axis, double angle) {
    Mat3 m = turn(axis, angle + kHalfPi);
    m(axis, axis) = 0;
    return m;
}

// The rotations of both models differ in the sense of the turn about y. With `by` the derivative by that parameter.
Mat3 firstRotation(const VecD& p, double ySense, int by = -1) {
    // The angle is ySense * p[0], so by the chain rule its slope carries ySense as a factor too.
    if (by == 0) return turn(Z, p[1]) * turnSlope(Y, ySense * p[0]) * ySense;
    if (by == 1) return turnSlope(Z, p[1]) * turn(Y, ySense * p[0]);
    return turn(Z, p[1]) * turn(Y, ySense * p[0]);
}

// The turn about x acts first, then y, then z. Each parameter sits in one factor alone, so a
// derivative swaps just that factor. The default of -1 matches no index and gives the plain
// rotation.
Mat3 secondRotation(const VecD& p, double ySense, int by = -1) {
    const Mat3 z = by == 4 ? turnSlope(Z, p[4]) : turn(Z, p[4]);
    const Mat3 y = by == 3 ? Mat3(turnSlope(Y, ySense * p[3]) * ySense) : turn(Y, ySense * p[3]);
    const Mat3 x = by == 2 ? turnSlope(X, p[2]) : turn(X, p[2]);
    return z * y * x;
}

// For 1920 x 1080 the exponent 0 gives 3000 pixels and -1 gives 1000. Equal steps of the exponent
// scale the focal length by equal factors.
double focalOf(double exponent, int width, int height) { return std::pow(3.0, exponent) * (width + height); }

Mat3 camera(double f, double cx, double cy) {
    Mat3 k;
    k << f, 0, cx, 0, f, cy, 0, 0, 1;
    return k;
}

Mat3 inverseCamera(double f, double cx, double cy) {
    Mat3 k;
    k << 1 / f, 0, -cx / f, 0, 1 / f, -cy / f, 0, 0, 1;
    return k;
}

// Of inverseCamera, by the focal exponent.
Mat3 inverseCameraSlope(double f, double cx, double cy) {
    Mat3 k;
    // f grows by ln 3 * f per unit of the exponent, so 1 / f changes by -ln 3 / f. The constant
    // last row becomes 0.
    k << -kLn3 / f, 0, kLn3 * cx / f, 0, -kLn3 / f, kLn3 * cy / f, 0, 0, 0;
    return k;
}

struct Views {
    double focal, cx, cy;  // of the camera that both views end up with
    Mat3 r1, r2, inverse1, inverse2;
};

Views viewsOf(const RectifyModelSharedFocal& m, const VecD& p) {
    const double f = focalOf(p[5], m.width, m.height), cx = m.width * 0.5, cy = m.height * 0.5;
    const Mat3 inverse = inverseCamera(f, cx, cy);
    return {f, cx, cy, caliRotFromAngles2(p), caliRotFromAngles3(p), inverse, inverse};
}

Views viewsOf(const RectifyModelTwoFocal& m, const VecD& p) {
    // p[7] and p[8] scale half the size: at width 1920, p[7] = 1.1 puts the second centre at 1056,
    // and 1 leaves it in the middle.
    const double f = focalOf(p[5], m.width, m.height), cx = m.width * 0.5, cy = m.height * 0.5;
    // clang-format off
    return {f, cx, cy, caliRotFromAngles2Std(p), caliRotFromAngles3Std(p), inverseCamera(f, cx, cy),
            inverseCamera(focalOf(p[6], m.width, m.height), p[7] * cx, p[8] * cy)};
    // clang-format on
}

// a^T * E * b
Mat3 sameRow(const Mat3& a, const Mat3& b) { return a.row(2).transpose() * b.row(1) - a.row(1).transpose() * b.row(2); }

// One match against F.
struct Sampson {
    // a is the line in the first view on which m1 should lie, b the line in the second view for
    // m2. Members are initialised in the order declared here, so a and b must stay ahead of value
    // and length.
    Vec3 m1, m2, a, b;
    double value, length;
    Sampson(const SelfCalibMatch& m, const Mat3& F)
        : m1(m.x1, m.y1, 1), m2(m.x2, m.y2, 1), a(F * m2), b(F.transpose() * m1), value(m1.dot(a)),
          length(std::sqrt(a[0] * a[0] + a[1] * a[1] + b[0] * b[0] + b[1] * b[1])) {}

    double residual() const { return value / length; }

    // By a parameter of which F has the derivative G.
    double slope(const Mat3& G) const {
        // Quotient rule on value / length. The points are fixed, so only F changes, and G takes
        // its place in both lines. Of the second line the first two entries are enough, as length
        // uses no others.
        const Vec3 ga = G * m2;
        const double gb0 = G.col(0).dot(m1), gb1 = G.col(1).dot(m1);
        return m1.dot(ga) / length -
               value * (a[0] * ga[0] + a[1] * ga[1] + b[0] * gb0 + b[1] * gb1) / (length * length * length);
    }
};

// Writes the first model.count entries only; the two-focal model puts its priors behind them.
template <class Model>
void matchResiduals(const Model& model, const VecD& params, VecD& out) {
    const Views v = viewsOf(model, params);
    const Mat3 F = sameRow(v.r1 * v.inverse1, v.r2 * v.inverse2);
    for (int i = 0; i < model.count; ++i) out[i] = Sampson(model.matches[i], F).residual();
}

template <class Model, size_t N>
void matchJacobian(const Model& model, const Mat3& F, const Mat3 (&slopes)[N], MatD& out) {
    for (int i = 0; i < model.count; ++i) {
        const Sampson match(model.matches[i], F);
        for (size_t k = 0; k < N; ++k) out(i, k) = match.slope(slopes[k]);
    }
}

// What both models' centring shares.
void centre(const Views& v, Mat3& h1, Mat3& h2) {
    // h1 is read before it is replaced: it must already hold the turned view's homography, so
    // turnViews comes first.
    double x = v.cx, y = v.cy;
    caliMapPointH(h1, x, y);
    // Turns the ray through the first view's centre back to the middle row: 100 pixels low at a
    // focal length of 1000 gives about 0.0997 radians. Both views get this same turn about x,
    // which keeps equal ratios of y to z equal, so common rows stay common.
    const Mat3 level = turn(X, std::atan2(y - v.cy, v.focal));
    auto centred = [&](const Mat3& rotation, const Mat3& inverse) {
        const Mat3 turned = level * rotation * inverse;
        Mat3 k = camera(v.focal, v.cx, v.cy);
        const Mat3 h = k * turned;
        double cx = v.cx, cy = v.cy;
        caliMapPointH(h, cx, cy);
        // Shifts columns only, so rows are untouched. With a middle of 960 and a centre that lands
        // on 1000, the entry becomes 920 and the centre moves to 960.
        k(0, 2) = 2 * v.cx - cx;
        return Mat3(k * turned);
    };
    h1 = centred(v.r1, v.inverse1);
    h2 = centred(v.r2, v.inverse2);
}

void turnViews(const Views& v, Mat3& h1, Mat3& h2) {
    // One camera for both views: with different ones, equal ratios of y to z would land on
    // different rows.
    const Mat3 k = camera(v.focal, v.cx, v.cy);
    h1 = k * v.r1 * v.inverse1;
    h2 = k * v.r2 * v.inverse2;
}

}  // namespace

float rectifyFocalExponent(float focal, int32_t width, int32_t height) {
    // Inverse of focalOf, in single precision: 1000 pixels at 1920 x 1080 are a third of 3000,
    // hence -1.
    return std::log(focal / static_cast<float>(width + height)) / 1.0986123f;
}

// The sense of y here, -1 for the shared model and 1 for the other, must agree with what that
// model's jacobian passes.
Mat3 caliRotFromAngles2(const VecD& p) { return firstRotation(p, -1); }
Mat3 caliRotFromAngles3(const VecD& p) { return secondRotation(p, -1); }
Mat3 caliRotFromAngles2Std(const VecD& p) { return firstRotation(p, 1); }
Mat3 caliRotFromAngles3Std(const VecD& p) { return secondRotation(p, 1); }

Mat3 caliInvKFocalDeriv(const RectifyModelSharedFocal& m, const VecD& p) {
    return inverseCameraSlope(focalOf(p[5], m.width, m.height), m.width * 0.5, m.height * 0.5);
}

void RectifyModelSharedFocal::residuals(const VecD& params, VecD& out) const { matchResiduals(*this, params, out); }

void RectifyModelSharedFocal::jacobian(const VecD& p, MatD& out) const {
    const Views v = viewsOf(*this, p);
    const Mat3 a = v.r1 * v.inverse1, b = v.r2 * v.inverse2, byFocal = caliInvKFocalDeriv(*this, p);
    // sameRow is linear in each argument, so a slope replaces one of them by its derivative. The
    // focal exponent is in both cameras and therefore needs the sum of two terms.
    const Mat3 slopes[] = {
        // clang-format off
        sameRow(firstRotation(p, -1, 0) * v.inverse1, b),
        sameRow(firstRotation(p, -1, 1) * v.inverse1, b),
        sameRow(a, secondRotation(p, -1, 2) * v.inverse2),
        sameRow(a, secondRotation(p, -1, 3) * v.inverse2),
        sameRow(a, secondRotation(p, -1, 4) * v.inverse2),
        sameRow(v.r1 * byFocal, b) + sameRow(a, v.r2 * byFocal),
    };
    // clang-format on
    matchJacobian(*this, sameRow(a, b), slopes, out);
}

RectifyModelTwoFocal::RectifyModelTwoFocal(const SelfCalibMatch* matches, int32_t count, int32_t width, int32_t height,
                                           const VecD& weights, float focal1, float focal2)
    : matches(matches), count(count), width(width), height(height),
      priorWeights(weights), priorMean{rectifyFocalExponent(focal1, width, height),
                                       rectifyFocalExponent(focal2, width, height), 1, 1} {}

void RectifyModelTwoFocal::residuals(const VecD& params, VecD& out) const {
    matchResiduals(*this, params, out);
    // The angles are pulled to 0, the rest to priorMean. With a weight of 10, p[7] = 1.1 adds a
    // residual of 1, as much as a match that is a pixel off. out needs count + 9 entries.
    for (int k = 0; k < 9; ++k) out[count + k] = priorWeights[k] * (params[k] - (k < 5 ? 0 : priorMean[k - 5]));
}

void RectifyModelTwoFocal::jacobian(const VecD& p, MatD& out) const {
    const Views v = viewsOf(*this, p);
    const Mat3 a = v.r1 * v.inverse1, b = v.r2 * v.inverse2;
    const double f2 = focalOf(p[6], width, height), cx = width * 0.5, cy = height * 0.5;
    Mat3 byCentreX = Mat3::Zero(), byCentreY = Mat3::Zero();
    // The inverse camera holds -p[7] * cx / f2 here, so p[7] drops out of its slope.
    byCentreX(0, 2) = -cx / f2;
    byCentreY(1, 2) = -cy / f2;
    const Mat3 slopes[] = {
        sameRow(firstRotation(p, 1, 0) * v.inverse1, b),
        sameRow(firstRotation(p, 1, 1) * v.inverse1, b),
        sameRow(a, secondRotation(p, 1, 2) * v.inverse2),
        sameRow(a, secondRotation(p, 1, 3) * v.inverse2),
        sameRow(a, secondRotation(p, 1, 4) * v.inverse2),
        sameRow(v.r1 * inverseCameraSlope(v.focal, cx, cy), b),
        sameRow(a, v.r2 * inverseCameraSlope(f2, p[7] * cx, p[8] * cy)),
        sameRow(a, v.r2 * byCentreX),
        sameRow(a, v.r2 * byCentreY),
    };
    matchJacobian(*this, sameRow(a, b), slopes, out);
    // Each prior depends on its own parameter alone, hence a diagonal block below the matches'
    // rows.
    out.bottomRows(9) = priorWeights.asDiagonal();
}

void rectifyTurnViews(const RectifyModelSharedFocal& model, const VecD& params, Mat3& h1, Mat3& h2) {
    turnViews(viewsOf(model, params), h1, h2);
}

void rectifyTurnViews(const RectifyModelTwoFocal& model, const VecD& params, Mat3& h1, Mat3& h2) {
    turnViews(viewsOf(model, params), h1, h2);
}

// h1 must come from rectifyTurnViews with the same parameters; what h2 holds is not read.
void caliCentreRectification(const RectifyModelSharedFocal& model, Mat3& h1, Mat3& h2, const VecD& params) {
    centre(viewsOf(model, params), h1, h2);
}

void caliCentreRectificationTwoFocal(const RectifyModelTwoFocal& model, Mat3& h1, Mat3& h2, const VecD& params) {
    centre(viewsOf(model, params), h1, h2);
}
