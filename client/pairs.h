// How columns go together.
#pragma once

#include <span>
#include <vector>

#include "actions/stats/wire.h"
#include "client/selection.h"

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

}  // namespace zolt
