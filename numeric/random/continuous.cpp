/*
 * Turns uniform numbers into continuous variates, either by inverting a distribution function or
 * by rejecting points outside a disc. Shape, scale and mode parameters that are out of range or
 * NaN yield kMissing.
 */
#include <cmath>

#include "numeric/random/draw.h"

namespace zolt {

// Marsaglia's polar method, which generates two variates at a time.
double DrawNORMAL(ZrandStream& stream) {
  VariateState& cached = stream.variates;
  // Hands out the second variate of the previous pair, so such a call doesn't advance the engine.
  if (cached.spareReady) {
    cached.spareReady = false;
    return cached.spare;
  }
  for (Attempts attempts;; attempts.Spend()) {
    const double x = 2 * Uniform(stream) - 1;
    const double y = 2 * Uniform(stream) - 1;
    const double s = x * x + y * y;
    // Points outside the unit disc are rejected, and so is its center, where log(s) / s is
    // undefined.
    if (s >= 1 || s == 0) continue;
    const double factor = std::sqrt(-2 * std::log(s) / s);
    cached.spare = y * factor;
    cached.spareReady = true;
    return x * factor;
  }
}

double DrawLOGNORMAL(ZrandStream& stream) { return std::exp(DrawNORMAL(stream)); }

// The ratio of the coordinates of a random point in a disc.
double DrawCAUCHY(ZrandStream& stream) {
  for (Attempts attempts;; attempts.Spend()) {
    const double x = Uniform(stream) - 0.5;
    const double y = Uniform(stream) - 0.5;
    if (x * x + y * y <= 0.25 && y != 0) return x / y;
  }
}

double DrawEXPONENTIAL(ZrandStream& stream) { return -std::log(Uniform(stream)); }

double DrawWEIBULL(ZrandStream& stream, double shape, double scale) {
  if (!(shape > 0 && scale > 0)) return kMissing;
  return scale * std::pow(-std::log(Uniform(stream)), 1 / shape);
}

double DrawTRIANGLE(ZrandStream& stream, double mode) {
  if (!(mode >= 0 && mode <= 1)) return kMissing;
  const double u = Uniform(stream);
  // Both branches meet at the mode: for mode = 0.25 and u = 0.25 each gives 0.25.
  return u > mode ? 1 - std::sqrt((1 - mode) * (1 - u)) : std::sqrt(mode * u);
}

}  // namespace zolt
