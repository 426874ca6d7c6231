// Binning of a range of values, with round widths and edges unless the caller specifies them.
#pragma once

#include <cstdint>

#include "host/api/missing.h"
#include "host/api/status.h"

namespace zolt {

// Values that differ from an edge between intervals only by rounding errors are on this edge, and belong to
// the interval above it. The errors are those of differences such as 1000.005 - 1000 in steps of 0.001, but
// less than a cent in steps of 100 million, and at least those of the `largest` value. Returns the maximum
// distance from the edge, relative to the width.
double EdgeTolerance(double width, double largest);

// The position of the anchor within its bin.
enum class BinAlignment : std::int32_t { Middle, LowerEdge, UpperEdge };

// The range of the values, and what the caller specifies about the bins.
struct BinRequest {
  double minimum;
  double maximum;
  std::int64_t rows = 0;   // for an automatic number of bins
  std::int64_t count = 0;  // number of bins; 0 chooses it, like a missing width or anchor
  double width = kMissing;
  double anchor = kMissing;
  BinAlignment alignment = BinAlignment::Middle;
  bool isRightClosed = false;  // (a, b] instead of [a, b)
  bool isExact = false;        // begins exactly at the minimum, without rounding
};

// Bins of equal width.
struct Bins {
  double start = 0;  // lower edge of the first bin
  double width = 1;
  std::int64_t count = 1;
  double anchor = 0;
  bool isRightClosed = false;

  double Edge(std::int64_t bin) const { return start + static_cast<double>(bin) * width; }
  // The value that represents a bin.
  double Anchor(std::int64_t bin) const { return anchor + static_cast<double>(bin) * width; }
  // Values that differ from an edge only by rounding errors count as being on it. Values outside the range
  // belong to the nearest bin. Not for missing values.
  std::int64_t Find(double value) const;
};

// The tolerance for values at an edge.
double jitter(double x);

// Covers all values with bins. Fails with ZOLT_E_NO_BINS without a range.
Status SetBinning(const BinRequest& request, Bins& bins);

// A suitable number of bins for this number of rows, the centre of the first bin and their width.
std::int64_t ComputeNBins(std::int64_t rows, double low, double high, double& anchor, double& width);

// Finds a round step that covers the range in at most `count` intervals. The range is extended to begin at a
// multiple of the step unless `keepsLow` is set. Returns false if there is none.
struct Scale {
  double low;
  double high;
  double step = 0;
};
bool ScaleIt(std::int64_t count, bool keepsLow, Scale& scale);

}  // namespace zolt
