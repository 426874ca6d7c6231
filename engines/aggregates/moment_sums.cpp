/*
 * Maintains scaled power sums that can be moved to another centre without seeing the values again.
 * Merge brings two sets to one scale and one centre before adding them. Skewness and Kurtosis work
 * on a centred copy, so the sums can go on growing after a query.
 */
#include "engines/aggregates/moment_sums.h"

#include <algorithm>
#include <cmath>

#include "numeric/linear/constant_columns.h"

namespace zolt {

// Reduces the scale for a value whose powers would overflow. Returns its deviation, which is NaN for infinite
// values.
double MomentSums::Widen(double value) {
  const double largest = std::max(std::abs(value), std::abs(shift));
  if (std::isfinite(largest)) ScaleBy(ScaleFor(largest));
  // Each is scaled before the subtraction, as 1e308 minus -1e308 would overflow.
  return value * scale - shift * scale;
}

void MomentSums::ScaleBy(double smaller) {
  const double ratio = smaller / scale, square = ratio * ratio;
  first *= ratio;
  second *= square;
  third *= square * ratio;
  fourth *= square * square;
  scale = smaller;
}

// Binomial expansion of the sums of (x + d)^k. The highest power goes first because it needs the
// old lower sums. Deviations 1 and 3 with d = -2 take `second` from 10 to 2 and `first` from 4 to
// 0.
void MomentSums::MoveBy(double d) {
  fourth += d * (4 * third + d * (6 * second + d * (4 * first + n * d)));
  third += d * (3 * second + d * (3 * first + n * d));
  second += d * (2 * first + n * d);
  first += n * d;
}

void MomentSums::MoveTo(double value) {
  MoveBy(shift * scale - value * scale);
  shift = value;
}

void MomentSums::Merge(MomentSums other) {
  if (other.n == 0) return;
  if (n == 0) return void(*this = other);
  const double share = n / (n + other.n), mean = share * Mean() + (1 - share) * other.Mean();
  if (other.scale < scale) ScaleBy(other.scale);
  if (scale < other.scale) other.ScaleBy(scale);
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
  if (n == 0) return centred;
  centred.MoveTo(Mean());
  centred.MoveBy(-centred.first / n);  // the mean is rounded to the precision of the values
  return centred;
}

bool MomentSums::AreSpread() const {
  // Needs centred sums and n > 1. Deviation and shift are compared in the same scale.
  const double deviation = std::sqrt(second / (n - 1));
  return std::isfinite(fourth) && deviation > 0 && !IsRoundingError(deviation, shift * scale);
}

double MomentSums::Skewness() const {
  const MomentSums own = Centred();
  if (n <= 2 || !own.AreSpread()) return kMissing;
  const double variance = own.second / (n - 1);
  // The scale cancels out. Values 1, 2 and 6 give 3 / 2 / 1 * (18 / 7 / sqrt(7)), about 1.46.
  return n / (n - 1) / (n - 2) * (own.third / variance / std::sqrt(variance));
}

double MomentSums::Kurtosis() const {
  const MomentSums own = Centred();
  if (n <= 3 || !own.AreSpread()) return kMissing;
  const double variance = own.second / (n - 1);
  // Values 1, 2, 3 and 4 give 12.3 - 13.5 = -1.2.
  return n / (n - 1) * (n + 1) / (n - 2) / (n - 3) * (own.fourth / variance / variance) -
         3 * (n - 1) / (n - 2) * (n - 1) / (n - 3);
}

}  // namespace zolt
