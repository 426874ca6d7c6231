/*
 * Each request function opens its own connection, sends the selection and a parameter record, and
 * then reads the reply in the order in which the server sends it. Nothing is kept between calls,
 * so requests are independent of each other. Sizes of later parts come from counts read earlier,
 * which makes the order of the reads part of the protocol. The scatter plot requests share one
 * reader for their replies; the other requests read theirs directly.
 */
#include "client/pairs.h"

#include "client/column_field.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// The head must be read first, because it holds the number of points and the byte lengths of both
// level lists. The regression line differs: its count comes in the stream, just before its
// records. Level texts are converted to UTF-8 as one block and split afterwards, those of y before
// those of x.
ScatterResult ReadPlot(Connection& connection) {
  ScatterResult result{};
  result.plot = connection.Read<QJPLIM_SCATTERPLOT>();
  result.points = connection.Read<std::vector<QJPLIM_POINT>>(result.plot.points);
  result.line = connection.Read<std::vector<QJPLIM_REGRESSION>>(connection.Read<std::int32_t>());
  result.yLevels = SplitTexts(connection.InUtf8(connection.Read<std::string>(result.plot.yLevelBytes)));
  result.xLevels = SplitTexts(connection.InUtf8(connection.Read<std::string>(result.plot.xLevelBytes)));
  return result;
}

// The reply starts with a status, then the number of plots. A count of zero gives an empty vector,
// which is how a caller learns that there was nothing to plot.
std::vector<ScatterResult> ReadPlots(Connection& connection) {
  connection.Expect();
  std::vector<ScatterResult> plots;
  for (auto count = connection.Read<std::int32_t>(); count > 0; --count)
    plots.push_back(ReadPlot(connection));
  return plots;
}

std::int32_t SmootherOf(const ScatterRequest& query) {
  return query.withLine ? QJPLIM_SCATTERPLOT_PARMS::kLine : 0;
}

}  // namespace

// The server reports how many columns it used, which matters if `columns` is empty and the choice
// is left to it. The triangle includes the diagonal: for 3 columns, 3 * 4 / 2 = 6 values are read,
// in the order (1,1), (2,1), (2,2), (3,1), (3,2), (3,3).
std::vector<double> AskCorrelations(const ServerAddress& server, const Selection& rows,
                                    std::span<const Text> columns) {
  Connection connection(server);
  Ask(connection, action::correlation, rows);
  WriteWithNames(connection, QJPLIM_CORR_PARMS{}, columns);
  connection.Expect();
  const std::int32_t count = connection.Read<QJPLIM_CORR>().columns;
  return connection.Read<std::vector<double>>(count * (count + 1) / 2);
}

QJPLIM_REGRESSION AskRegression(const ServerAddress& server, const Selection& rows, TextView y, TextView x) {
  // The columns travel in the selection instead of a parameter record. Mind the order: x goes into
  // `first` and y into `second`, the reverse of this function's arguments. The copy leaves the
  // caller's selection unchanged.
  Selection both = rows;
  both.first = x;
  both.second = y;
  Connection connection(server);
  Ask(connection, action::regression, both);
  connection.Expect();
  return connection.Read<QJPLIM_REGRESSION>();
}

std::vector<QJPLIM_REG_CORR> AskCurves(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns, const CurveRequest& query) {
  QJPLIM_REG_CORR_PARMS parameters{};
  parameters.best = query.best;
  parameters.order = query.order;
  Selection selection = rows;
  // The flag belongs to the selection, so it must be set before Ask sends that. For columns A, B
  // and C it requests the pairs A-B and A-C, but not B-C.
  if (query.withFirst) selection.by.flags |= flag::firstWithOthers;
  Connection connection(server);
  Ask(connection, action::regCorr, selection);
  WriteWithNames(connection, parameters, columns);
  connection.Expect();
  // The number of curves is taken from the reply, since it depends on `best` and on the columns
  // that the server used.
  const auto count = connection.Read<std::int32_t>();
  return connection.Read<std::vector<QJPLIM_REG_CORR>>(count);
}

std::vector<ScatterResult> AskScatter(const ServerAddress& server, const Selection& rows,
                                      const ScatterRequest& query) {
  QJPLIM_SCATTERPLOT_PARMS parameters{};
  FillColumn(parameters.yName, query.y.column);
  FillColumn(parameters.xName, query.x.column);
  FillColumn(parameters.category, query.category);
  FillColumn(parameters.weight, query.weight);
  FillField(parameters.yFormatName, query.y.format);
  FillField(parameters.xFormatName, query.x.format);
  parameters.yPixels = query.y.pixels;
  parameters.xPixels = query.x.pixels;
  // Limits that the caller didn't set are kMissing and are sent as such; they aren't replaced by
  // zero, which would be a real limit.
  parameters.yMin = query.y.lowest;
  parameters.yMax = query.y.highest;
  parameters.xMin = query.x.lowest;
  parameters.xMax = query.x.highest;
  parameters.smootherType = SmootherOf(query);
  parameters.aggregator = query.aggregator;
  Connection connection(server);
  Ask(connection, action::scatterPlot, rows);
  connection.Write(parameters);
  return ReadPlots(connection);
}

std::vector<ScatterResult> AskScatterMatrix(const ServerAddress& server, const Selection& rows,
                                            std::span<const Text> columns, const ScatterRequest& query) {
  // Columns are sent as a list of names after the record, so the names and formats of the axes in
  // `query` are left out. The pixels and the smoother apply to the whole matrix.
  QJPLIM_SCATTERMATRIX_PARMS parameters{};
  FillColumn(parameters.category, query.category);
  FillColumn(parameters.weight, query.weight);
  parameters.yPixels = query.y.pixels;
  parameters.xPixels = query.x.pixels;
  parameters.smootherType = SmootherOf(query);
  parameters.aggregator = query.aggregator;
  Connection connection(server);
  Ask(connection, action::scatterPlotMatrix, rows);
  WriteWithNames(connection, parameters, columns);
  // This count is part of the request even though no limits are sent. Without it the server would
  // still wait for data while this side waits for the reply.
  connection.Write(std::int64_t{0});  // number of minima and maxima
  return ReadPlots(connection);
}

PointRows AskPoints(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                    TextView category, TextView format) {
  // Without a format, the text is empty and its length is 0. The length in `options` must be that
  // of the joined text, because the server needs it to find the end of the names.
  const Text formats = format.empty() ? Text() : JoinNames({{Text(format)}});
  QJPLIM_SCATTERPLOTREAL_PARMS parameters{};
  FillColumn(parameters.category, category);
  QJPLIM_MULTITABLE options{};
  options.formatNamesLength = static_cast<std::int32_t>(formats.size());
  Connection connection(server);
  Ask(connection, MakeHeader(action::realScatterPlot, rows.table), rows, &options, formats);
  WriteWithNames(connection, parameters, columns);
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of results
  // The head comes first, as it gives the lengths of the names and of the rows.
  PointRows result{connection.Read<QJPLIM_SCATTERPLOTREAL>(), {}, {}};
  result.names = connection.Read<Text>(result.head.nameChars);
  // One factor is widened before the multiplication, so that the product is computed in 64 bits.
  // For example, 3,000,000 rows of 800 bytes are 2,400,000,000 bytes, more than a 32-bit integer
  // can hold.
  result.rows = connection.Read<std::string>(std::int64_t{result.head.rows} * result.head.rowLength);
  return result;
}

ParallelCoordinatesResult AskParallelCoordinates(const ServerAddress& server, const Selection& rows,
                                                 const ParallelCoordinatesRequest& query,
                                                 std::int64_t clientLevel) {
  QJPLIM_PARALLELCOORDINATES_PARMS parameters{};
  parameters.bins = query.bins;
  parameters.leastRows = query.leastRows;
  parameters.mostRows = query.mostRows;
  parameters.wantsLineRows = query.withRows;
  parameters.wantsLevelRows = query.withLevels;
  parameters.mostLines = query.mostLines;
  // The header is made here and not by Ask because the client level must be in it before it is
  // sent. The level also affects the layout of the reply below.
  QJPLIM_ACTION header = MakeHeader(action::parallelCoord, rows.table);
  header.clientLevel = clientLevel;
  Connection connection(server);
  Ask(connection, header, rows);
  WriteWithNames(connection, parameters, query.columns);
  connection.Expect();
  ParallelCoordinatesResult result;
  // A count of zero ends the reply, so nothing more may be read. The caller gets a result with a
  // zeroed head and no axes.
  if (connection.Read<std::int32_t>() == 0) return result;
  result.head = connection.Read<QJPLIM_PARALLELCOORDINATES>();
  const std::int64_t columns = result.head.columns;
  result.places = connection.Read<std::vector<std::int32_t>>(result.head.lines * columns);
  const auto minima = connection.Read<std::vector<double>>(columns);
  const auto maxima = connection.Read<std::vector<double>>(columns);
  // Both start as zeros, which the axes keep if the reply has no rows per level.
  std::vector<std::int64_t> fewest(query.columns.size()), most = fewest;
  // Flags in the head of the reply, not those of the request, decide which optional parts are
  // read.
  if (result.head.hasLineRows) result.rows = connection.Read<std::vector<std::int64_t>>(result.head.lines);
  if (result.head.hasLevelRows) {
    const std::int64_t levels = clientLevel < 2 ? result.head.bins * columns : result.head.leastRows;
    result.levelRows = connection.Read<std::vector<std::int64_t>>(levels);
    fewest = connection.Read<std::vector<std::int64_t>>(columns);
    most = connection.Read<std::vector<std::int64_t>>(columns);
  }
  // These arrays describe the level values that end the reply: bytes per value, type, and number
  // of values for each column.
  const auto widths = connection.Read<std::vector<std::int32_t>>(columns);
  const auto types = connection.Read<std::vector<std::int32_t>>(columns);
  const auto counts = connection.Read<std::vector<std::int32_t>>(columns);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    ParallelCoordinatesResult::Axis& axis = result.axes.emplace_back();
    axis.lowest = minima[i];
    axis.highest = maxima[i];
    axis.type = types[i];
    axis.fewestRows = fewest[i];
    axis.mostRows = most[i];
    // Values follow axis by axis, each with the fixed width of its column. A count of 0 reads
    // nothing and leaves `levels` empty, the sign for bins. Only texts are converted; conversion
    // would damage the bytes of a double.
    for (int level = 0; level < counts[i]; ++level) {
      const std::string text = connection.Read<std::string>(widths[i]);
      axis.levels.push_back(types[i] ? text : connection.InUtf8(text));  // numeric levels are doubles
    }
  }
  return result;
}

}  // namespace zolt
