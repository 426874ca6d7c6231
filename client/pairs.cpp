#include "client/pairs.h"

#include "request/action_codes.h"

namespace zolt {
namespace {

ScatterAnswer ReadPlot(Connection& connection) {
  ScatterAnswer answer{};
  answer.plot = connection.Read<QJPLIM_SCATTERPLOT>();
  answer.points = connection.Read<std::vector<QJPLIM_POINT>>(answer.plot.points);
  answer.line = connection.Read<std::vector<QJPLIM_REGRESSION>>(connection.Read<std::int32_t>());
  answer.yLevels = SplitKeys(connection.Read<std::string>(answer.plot.yLevelBytes));
  answer.xLevels = SplitKeys(connection.Read<std::string>(answer.plot.xLevelBytes));
  return answer;
}

std::vector<ScatterAnswer> ReadPlots(Connection& connection) {
  connection.Expect();
  std::vector<ScatterAnswer> plots;
  for (auto count = connection.Read<std::int32_t>(); count > 0; --count)
    plots.push_back(ReadPlot(connection));
  return plots;
}

std::int32_t SmootherOf(const ScatterQuestion& question) {
  return question.withLine ? QJPLIM_SCATTERPLOT_PARMS::kLine : 0;
}

}  // namespace

std::vector<double> AskCorrelations(const ServerAddress& server, const Selection& rows,
                                    std::span<const Text> columns) {
  const Text names = JoinNames(columns);
  QJPLIM_CORR_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  Connection connection(server);
  Ask(connection, action::correlation, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Expect();
  const std::int32_t count = connection.Read<QJPLIM_CORR>().columns;
  return connection.Read<std::vector<double>>(count * (count + 1) / 2);
}

QJPLIM_REGRESSION AskRegression(const ServerAddress& server, const Selection& rows, TextView y, TextView x) {
  Selection both = rows;
  both.first = x;
  both.second = y;
  Connection connection(server);
  Ask(connection, action::regression, both);
  connection.Expect();
  return connection.Read<QJPLIM_REGRESSION>();
}

std::vector<QJPLIM_REG_CORR> AskCurves(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns, const CurveQuestion& question) {
  const Text names = JoinNames(columns);
  QJPLIM_REG_CORR_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  parameters.best = question.best;
  parameters.order = question.order;
  Selection selection = rows;
  if (question.withFirst) selection.by.flags |= flag::firstWithOthers;
  Connection connection(server);
  Ask(connection, action::regCorr, selection);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Expect();
  const auto count = connection.Read<std::int32_t>();
  return connection.Read<std::vector<QJPLIM_REG_CORR>>(count);
}

std::vector<ScatterAnswer> AskScatter(const ServerAddress& server, const Selection& rows,
                                      const ScatterQuestion& question) {
  QJPLIM_SCATTERPLOT_PARMS parameters{};
  FillField(parameters.yName, question.y.column);
  FillField(parameters.xName, question.x.column);
  FillField(parameters.category, question.category);
  FillField(parameters.weight, question.weight);
  FillField(parameters.yFormatName, question.y.format);
  FillField(parameters.xFormatName, question.x.format);
  parameters.yPixels = question.y.pixels;
  parameters.xPixels = question.x.pixels;
  parameters.yMin = question.y.lowest;
  parameters.yMax = question.y.highest;
  parameters.xMin = question.x.lowest;
  parameters.xMax = question.x.highest;
  parameters.smootherType = SmootherOf(question);
  parameters.aggregator = question.aggregator;
  Connection connection(server);
  Ask(connection, action::scatterPlot, rows);
  connection.Write(parameters);
  return ReadPlots(connection);
}

std::vector<ScatterAnswer> AskScatterMatrix(const ServerAddress& server, const Selection& rows,
                                            std::span<const Text> columns, const ScatterQuestion& question) {
  const Text names = JoinNames(columns);
  QJPLIM_SCATTERMATRIX_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  FillField(parameters.category, question.category);
  FillField(parameters.weight, question.weight);
  parameters.yPixels = question.y.pixels;
  parameters.xPixels = question.x.pixels;
  parameters.smootherType = SmootherOf(question);
  parameters.aggregator = question.aggregator;
  Connection connection(server);
  Ask(connection, action::scatterPlotMatrix, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Write(std::int64_t{0});  // no minima, no maxima
  return ReadPlots(connection);
}

}  // namespace zolt
