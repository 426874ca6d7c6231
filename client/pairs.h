// How columns go together.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "actions/stats/wire.h"
#include "client/selection.h"
#include "host/api/missing.h"

namespace zolt {

// Row by row, each up to the diagonal. Of all numeric columns when none is named.
std::vector<double> AskCorrelations(const ServerAddress& server, const Selection& rows,
                                    std::span<const Text> columns = {});

// A straight line.
QJPLIM_REGRESSION AskRegression(const ServerAddress& server, const Selection& rows, TextView y, TextView x);

struct CurveQuestion {
  std::int32_t order = 1;  // a negative one is the highest that is tried
  std::int32_t best = 0;   // so many pairs by their R-square; 0: all
  bool withFirst = false;  // the first column on each of the others, instead of all pairs
};
std::vector<QJPLIM_REG_CORR> AskCurves(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns = {},
                                       const CurveQuestion& question = {});

struct ScatterQuestion {
  struct Axis {
    Text column{};
    Text format{};
    std::int32_t pixels = 0;
    double lowest = kMissing, highest = kMissing;
  };
  Axis y{}, x{};
  Text category{}, weight{};
  std::int32_t aggregator = 0;
  bool withLine = false;
};
struct ScatterAnswer {
  QJPLIM_SCATTERPLOT plot;
  std::vector<QJPLIM_POINT> points;
  std::vector<QJPLIM_REGRESSION> line;  // if there is one
  std::vector<std::string> yLevels, xLevels;
};
// Nothing when a column has no values.
std::vector<ScatterAnswer> AskScatter(const ServerAddress& server, const Selection& rows,
                                      const ScatterQuestion& question);
// Of each two columns; those of the question's axes count for their bins alone.
std::vector<ScatterAnswer> AskScatterMatrix(const ServerAddress& server, const Selection& rows,
                                            std::span<const Text> columns, const ScatterQuestion& question);

}  // namespace zolt
