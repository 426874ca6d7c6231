#pragma once

namespace zolt {

// The tail of a gamma or beta distribution over its slope, for large shapes: the lower tail for a negative
// zeta, else the upper one. `a` is the smaller shape, p the mean of the beta distribution and 0 for gamma,
// and a zeta^2 / 2 the deviance, which the slope's logarithm lacks of its largest value.
double LargeShapeRatio(double a, double p, double zeta);

}  // namespace zolt
