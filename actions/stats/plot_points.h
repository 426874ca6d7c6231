// Points of scatter plots. Each point represents the rows that have the same levels or bins in two columns,
// with their number or a statistic of their weights.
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

// An axis of a plot, with levels or bins.
struct PlotAxis {
  FormattedColumn column{};
  bool hasFormat = false;  // in the request, or character column
  bool isClass = false;    // class column without a format in the request
  std::int32_t pixels = 0;
  double lowest = kMissing, highest = kMissing;  // range of the bins
  bool hasValues = true;                         // false after none was found

  LevelList levels{};
  std::optional<Bins> bins{};  // empty without values

  bool HasLevels() const { return hasFormat || isClass; }
  std::size_t Size() const {
    return levels ? levels->Size() : bins ? static_cast<std::size_t>(bins->count) : 0;
  }
  double ValueAt(std::size_t place) const {
    return levels ? static_cast<double>(place) : bins->Anchor(static_cast<std::int64_t>(place));
  }
};

// A scatter plot of two columns.
struct Plot {
  const PlotAxis* y;
  const PlotAxis* x;
  std::vector<QJPLIM_POINT> points{};  // sorted by y, then by x
  std::optional<QJPLIM_REGRESSION> line{};
};

// Options for all plots of a request.
struct PlotStyle {
  std::optional<PlotAxis> category{};  // each cell has a separate point for each of its levels
  const qjVar* weight = nullptr;
  std::int32_t aggregator = 0;                                    // of the weights
  std::int64_t limit = std::numeric_limits<std::int64_t>::max();  // of points
  bool withLines = false;
  std::int64_t tableRows = 0;  // visible rows, which determine the number of bins
};

// Computes the points of all plots in one pass, in the process that talks to the client. Returns
// ZOLT_W_GROUP_LIMIT if a plot reaches the limit of points. Collective.
Status FindPoints(RequestContext& ccx, const PlotStyle& style, std::vector<Plot>& plots);

}  // namespace zolt
