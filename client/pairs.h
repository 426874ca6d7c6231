// Relations between columns: correlations, regression curves and plots.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "actions/stats/plot_wire.h"
#include "actions/stats/wire.h"
#include "client/selection.h"
#include "host/api/missing.h"

namespace zolt {

// The lower triangle of the correlation matrix, row by row. By default of all numeric columns.
std::vector<double> AskCorrelations(const ServerAddress& server, const Selection& rows,
                                    std::span<const Text> columns = {});

// Simple linear regression.
QJPLIM_REGRESSION AskRegression(const ServerAddress& server, const Selection& rows, TextView y, TextView x);

// Options for polynomial regressions.
struct CurveRequest {
  std::int32_t order = 1;  // polynomial order; if negative, the highest to try
  std::int32_t best = 0;   // number of pairs with the highest R-square; 0: all
  bool withFirst = false;  // regresses the first column on each of the others, instead of all pairs
};
std::vector<QJPLIM_REG_CORR> AskCurves(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns = {}, const CurveRequest& query = {});

struct ScatterRequest {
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
struct ScatterResult {
  QJPLIM_SCATTERPLOT plot;
  std::vector<QJPLIM_POINT> points;
  std::vector<QJPLIM_REGRESSION> line;  // empty or one
  std::vector<std::string> yLevels, xLevels;
};
// Empty if a column has no values.
std::vector<ScatterResult> AskScatter(const ServerAddress& server, const Selection& rows,
                                      const ScatterRequest& query);
// Plots all pairs of columns. Of the axes in `query`, only the number of pixels is used.
std::vector<ScatterResult> AskScatterMatrix(const ServerAddress& server, const Selection& rows,
                                            std::span<const Text> columns, const ScatterRequest& query);

// The rows themselves, except for those without a value in any of the columns.
struct PointRows {
  QJPLIM_SCATTERPLOTREAL head;
  Text names;        // each terminated by NUL; that of the category is last
  std::string rows;  // concatenated
};
PointRows AskPoints(const ServerAddress& server, const Selection& rows, std::span<const Text> columns = {},
                    TextView category = {}, TextView format = {});

// Parallel coordinates: rows are lines through an axis for each column.
struct ParallelCoordinatesRequest {
  std::vector<Text> columns{};
  std::int32_t bins = 0;                     // for columns with more values; 0: chosen by the server
  std::int64_t leastRows = 0, mostRows = 0;  // bounds for the rows of a line; 0: none
  // Also return the number of rows of each line, and of each level.
  bool withRows = false, withLevels = false;
  std::int32_t mostLines = 0;  // 0: unlimited
};
struct ParallelCoordinatesResult {
  struct Axis {
    double lowest, highest;
    std::vector<std::string> levels;    // empty: bins
    std::int32_t type;                  // 1: levels are doubles
    std::int64_t fewestRows, mostRows;  // of a level or bin
  };
  QJPLIM_PARALLELCOORDINATES head{};
  std::vector<Axis> axes{};
  std::vector<std::int32_t> places{};  // for each line, the level or bin on each axis
  std::vector<std::int64_t> rows{};
  std::vector<std::int64_t> levelRows{};  // for each axis
};
// Empty if there are no lines, or too many.
ParallelCoordinatesResult AskParallelCoordinates(const ServerAddress& server, const Selection& rows,
                                                 const ParallelCoordinatesRequest& query,
                                                 std::int64_t clientLevel = 2);

}  // namespace zolt
