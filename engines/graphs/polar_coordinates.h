// Polar coordinates of points relative to their centroid.
#pragma once

#include <span>

#include "engines/graphs/layouts.h"

namespace zolt {

struct AngleOptions {
  bool isFlat = true;
  bool inRadians = false;  // instead of degrees
  bool isTopLeft = false;  // the second axis points down
};

// Replaces each point by its distance from the centroid, its bearing from the second axis towards the first,
// and in three dimensions its elevation.
void ToPolarCoordinates(const AngleOptions& options, std::span<Point> places);

}  // namespace zolt
