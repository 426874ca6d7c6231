// Where places lie as seen from their middle.
#pragma once

#include <span>

#include "engines/graphs/layouts.h"

namespace zolt {

struct AngleOptions {
  bool isFlat = true;
  bool inRadians = false;  // instead of degrees
  bool isTopLeft = false;  // the second axis points down
};

// Turns each place into its distance, its bearing from the second axis towards the first one, and in space
// the angle by which it is raised.
void SeeFromMiddle(const AngleOptions& options, std::span<Point> places);

}  // namespace zolt
