// Intervals that cover a range of values, with round widths and edges where the caller leaves a choice.
#pragma once

#include <cstdint>

#include "host/api/missing.h"
#include "host/api/status.h"

namespace zolt {

// Where a point that the caller knows stands in its bin.
enum class BinAlignment : std::int32_t { Middle, LowerEdge, UpperEdge };

struct BinRequest {
  double minimum;
  double maximum;
  std::int64_t rows = 0;   // for an automatic number of bins
  std::int64_t count = 0;  // as many as wanted; 0: to be chosen, like a missing width or anchor
  double width = kMissing;
  double anchor = kMissing;
  BinAlignment alignment = BinAlignment::Middle;
  bool isRightClosed = false;  // (a, b] instead of [a, b)
  bool isExact = false;        // from the minimum on, whatever the numbers look like
};

struct Bins {
  double start = 0;  // of the first one
  double width = 1;
  std::int64_t count = 1;
  double anchor = 0;
  bool isRightClosed = false;

  double Edge(std::int64_t bin) const { return start + static_cast<double>(bin) * width; }
  // The value by which a bin is known.
  double Anchor(std::int64_t bin) const { return anchor + static_cast<double>(bin) * width; }
  // Values that differ from an edge by a rounding lie on it. Those outside the range fall into the nearest
  // bin. Not for missing ones.
  std::int64_t Find(double value) const;
};

// How far from an edge a value still counts as being there.
double jitter(double x);

// So that all values are covered. Fails with ZOLT_E_NO_BINS when there is no range.
Status SetBinning(const BinRequest& request, Bins& bins);

// A number of bins that suits so many rows, the middle of the first one and their width.
std::int64_t ComputeNBins(std::int64_t rows, double low, double high, double& anchor, double& width);

// Finds a round step that covers a range in at most `count` intervals. The range begins at a multiple of the
// step, or stays where it begins. False when there is none.
struct Scale {
  double low;
  double high;
  double step = 0;
};
bool ScaleIt(std::int64_t count, bool keepsLow, Scale& scale);

}  // namespace zolt
