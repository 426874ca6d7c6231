#include "engines/aggregates/moment_sums.h"

#include <cmath>

#include "numeric/precision.h"

namespace zolt {

void MomentSums::MoveTo(double value) {
  const double d = shift - value;
  fourth += d * (4 * third + d * (6 * second + d * (4 * first + n * d)));
  third += d * (3 * second + d * (3 * first + n * d));
  second += d * (2 * first + n * d);
  first += n * d;
  shift = value;
}

void MomentSums::Merge(MomentSums other) {
  if (other.n == 0) return;
  if (n == 0) return void(*this = other);
  const double mean = (n * Mean() + other.n * other.Mean()) / (n + other.n);
  MoveTo(mean);
  other.MoveTo(mean);
  n += other.n;
  first += other.first;
  second += other.second;
  third += other.third;
  fourth += other.fourth;
}

MomentSums MomentSums::Centred() const {
  MomentSums centred = *this;
  if (n > 0) centred.MoveTo(Mean());
  return centred;
}

bool MomentSums::AreSpread() const {
  constexpr double kTolerance = 1000 * kRounding;
  const double deviation = std::sqrt(second / (n - 1));
  return std::isfinite(fourth) && deviation > 0 && deviation >= std::abs(shift) * kTolerance;
}

double MomentSums::Skewness() const {
  const MomentSums own = Centred();
  if (n <= 2 || !own.AreSpread()) return kMissing;
  const double variance = own.second / (n - 1);
  return n / (n - 1) / (n - 2) * (own.third / variance / std::sqrt(variance));
}

double MomentSums::Kurtosis() const {
  const MomentSums own = Centred();
  if (n <= 3 || !own.AreSpread()) return kMissing;
  const double variance = own.second / (n - 1);
  return n / (n - 1) * (n + 1) / (n - 2) / (n - 3) * (own.fourth / variance / variance) -
         3 * (n - 1) / (n - 2) * (n - 1) / (n - 3);
}

}  // namespace zolt
