#pragma once

namespace zolt {

// The tail of a gamma or beta distribution divided by its slope, for large shapes: the lower tail for a
// negative zeta, else the upper one. `a` is the smaller shape, `p` the mean of the beta distribution, or 0
// for gamma, and a zeta^2 / 2 the deviance, by which the log slope is below its maximum.
double LargeShapeRatio(double a, double p, double zeta);

}  // namespace zolt
