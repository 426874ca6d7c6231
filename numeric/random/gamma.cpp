// Gamma variates and others derived from them: Cheng's rejection method for shapes above 1, a two-piece
// method below.
#include <cmath>

#include "numeric/random/draw.h"

namespace zolt {
namespace {

double DrawAboveOne(ZrandStream& stream, const GammaSetup& setup) {
  for (Attempts attempts;; attempts.Spend()) {
    const double u1 = Uniform(stream);
    const double u2 = Uniform(stream);
    const double v = setup.spread * std::log(u1 / (1 - u1));
    const double x = setup.shape * std::exp(v);
    // For shape 2 and u1 = 0.5, v is 0 and x is 2. Both sides then contain -log 4, so any u2 below
    // 1 is accepted.
    if (setup.base + setup.slope * v - x >= std::log(u1 * u1 * u2)) return x;
  }
}

double DrawBelowOne(ZrandStream& stream, const GammaSetup& setup) {
  for (Attempts attempts;; attempts.Spend()) {
    const double u1 = Uniform(stream);
    const double u2 = Uniform(stream);
    const double u3 = Uniform(stream);
    if (u1 > setup.left) {
      const double logarithm = std::log(u2);
      // The candidate x is a shifted exponential variate above 0.5. It is accepted with
      // probability (x / 0.5)^(shape - 1), which is at most 1 because the shape is below 1.
      if (std::pow(1 - 2 * logarithm, setup.shape - 1) >= u3) return 0.5 - logarithm;
    } else {
      const double x = 0.5 * std::pow(u2, 1 / setup.shape);
      if (std::exp(-x) >= u3) return x;
    }
  }
}

}  // namespace

// Only the members for one method are set, so the caller must choose the method by the same
// comparison with 1.
GammaSetup::GammaSetup(double s) : shape(s) {
  if (shape > 1) {
    spread = 1 / std::sqrt(2 * shape - 1);
    base = shape - 1.3862943611198906;
    slope = shape + 1 / spread;
  } else {
    // The share of the piece below 0.5 in the area under both envelopes: about 0.622 for shape
    // 0.5.
    left = 0.5 / (0.5 + 0.606530659712633 * shape);
  }
}

double DrawGAMMA(ZrandStream& stream, double shape) {
  // Written as a negation so that NaN gives a missing value too.
  if (!(shape > 0)) return kMissing;
  if (shape == 1) return DrawEXPONENTIAL(stream);
  const GammaSetup& setup = Prepare(stream.variates.gamma, shape);
  return shape > 1 ? DrawAboveOne(stream, setup) : DrawBelowOne(stream, setup);
}

double DrawERLANG(ZrandStream& stream, std::int32_t k) { return k > 0 ? DrawGAMMA(stream, k) : 0; }

double DrawCHISQUARE(ZrandStream& stream, double df) { return 2 * DrawGAMMA(stream, df / 2); }

double DrawT(ZrandStream& stream, double df) {
  if (!(df >= 0.1)) return kMissing;
  // Separate statements fix the order of the two draws, which a single expression would leave
  // open.
  const double z = DrawNORMAL(stream);
  const double g = DrawGAMMA(stream, df / 2);
  return z / std::sqrt(2 * g / df);
}

}  // namespace zolt
