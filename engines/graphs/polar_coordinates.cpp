#include "engines/graphs/polar_coordinates.h"

#include <cmath>

namespace zolt {
namespace {

// Clients compare angles with stored ones, so the precision of this constant must not change.
constexpr double kPi = 3.14159265359;

// The arctangent, between 0 and a quarter turn. In the plane an approximation with an error below 0.003 is
// used.
double AngleOf(double opposite, double adjacent, bool isFlat) {
  constexpr double kBend = 0.596227;
  const double ratio = opposite / adjacent;
  if (!isFlat) return std::atan(ratio);
  if (std::isinf(ratio * ratio)) return kPi / 2;
  return kPi / 2 * (ratio * ratio + kBend * ratio) / (ratio * ratio + 2 * kBend * ratio + 1);
}

double BearingOf(double x, double y, bool isFlat) {
  if (x == 0) return y < 0 ? kPi : 0;
  if (y == 0) return x < 0 ? 1.5 * kPi : kPi / 2;
  const double angle = AngleOf(std::abs(x), std::abs(y), isFlat);
  if (x > 0) return y > 0 ? angle : kPi - angle;
  return y < 0 ? kPi + angle : 2 * kPi - angle;
}

}  // namespace

void ToPolarCoordinates(const AngleOptions& options, std::span<Point> places) {
  Point middle{};
  for (const Point& place : places) {
    for (std::size_t k = 0; k < 3; ++k) middle[k] += place[k];
  }
  for (double& part : middle) part /= static_cast<double>(places.size());
  const double unit = options.inRadians ? 1 : 360 / (2 * kPi), half = options.inRadians ? kPi : 180;
  for (Point& place : places) {
    const auto [x, y, z] = Point{place[0] - middle[0], place[1] - middle[1], place[2] - middle[2]};
    const double distance = std::hypot(x, y, z);
    double bearing = BearingOf(x, y, options.isFlat) * unit;
    if (options.isTopLeft) bearing = bearing <= half ? half - bearing : 3 * half - bearing;
    place = {distance, bearing, z == 0 ? 0 : std::asin(z / distance) * unit};
  }
}

}  // namespace zolt
