// How columns go together.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "actions/stats/plot_wire.h"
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

// The rows themselves, without those that have no value in any of the columns.
struct PointRows {
  QJPLIM_SCATTERPLOTREAL head;
  Text names;        // each ended by a NUL, that of the category last
  std::string rows;  // one after the other
};
PointRows AskPoints(const ServerAddress& server, const Selection& rows, std::span<const Text> columns = {},
                    TextView category = {}, TextView format = {});

// Rows as lines through an axis for each column.
struct LinesQuestion {
  std::vector<Text> columns{};
  std::int32_t bins = 0;                      // of columns with more values; 0: the server chooses
  std::int64_t leastRows = 0, mostRows = 0;   // of a line; 0: any number
  bool withRows = false, withLevels = false;  // how many rows each line has, and each level
  std::int32_t mostLines = 0;                 // 0: all
};
struct LinesAnswer {
  struct Axis {
    double lowest, highest;
    std::vector<std::string> levels;    // none: bins
    std::int32_t type;                  // 1: levels are doubles
    std::int64_t fewestRows, mostRows;  // of a level or a bin
  };
  QJPLIM_PARALLELCOORDINATES head{};
  std::vector<Axis> axes{};
  std::vector<std::int32_t> places{};  // line by line, one for each axis: a level or a bin
  std::vector<std::int64_t> rows{};
  std::vector<std::int64_t> levelRows{};  // axis by axis
};
// Nothing when there are no lines, or too many.
LinesAnswer AskLines(const ServerAddress& server, const Selection& rows, const LinesQuestion& question,
                     std::int64_t clientLevel = 2);

}  // namespace zolt
