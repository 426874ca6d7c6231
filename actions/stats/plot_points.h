// The points of plots: cells into which the values of two columns fall together, and how many rows or how
// much weight each has.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "actions/stats/plot_wire.h"
#include "actions/stats/wire.h"
#include "groups/list_levels.h"
#include "host/api/missing.h"
#include "request/columns.h"

namespace zolt {

// Where the values of a column stand in a plot: each at its level, or in a bin.
struct PlotAxis {
  FormattedColumn column{};
  bool hasFormat = false;  // of the request, or of a text
  bool isClass = false;    // without a format of the request
  std::int32_t pixels = 0;
  double lowest = kMissing, highest = kMissing;  // of the values in bins
  bool hasValues = true;                         // as far as anybody has looked

  LevelList levels{};
  std::optional<Bins> bins{};  // none without values

  bool HasLevels() const { return hasFormat || isClass; }
  std::size_t Size() const {
    return levels ? levels->Size() : bins ? static_cast<std::size_t>(bins->count) : 0;
  }
  double ValueAt(std::size_t place) const {
    return levels ? static_cast<double>(place) : bins->Anchor(static_cast<std::int64_t>(place));
  }
};

struct Plot {
  const PlotAxis* y;
  const PlotAxis* x;
  std::vector<QJPLIM_POINT> points{};  // by their places on the vertical axis, then by those on the other one
  std::optional<QJPLIM_REGRESSION> line{};
};

// What all plots of a request have in common.
struct PlotStyle {
  std::optional<PlotAxis> category{};  // cells have a point for each of its levels
  const qjVar* weight = nullptr;
  std::int32_t aggregator = 0;                                    // of the weights
  std::int64_t limit = std::numeric_limits<std::int64_t>::max();  // of points
  bool withLines = false;
  std::int64_t tableRows = 0;  // as far as the request may know, for the number of bins
};

// Finds the points of all plots together, where the client is talked to. Fails with ZOLT_W_GROUP_LIMIT when
// a plot has as many as the limit. Collective.
Status FindPoints(RequestContext& ccx, const PlotStyle& style, std::vector<Plot>& plots);

}  // namespace zolt
