#include "client/pairs.h"

namespace zolt {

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

}  // namespace zolt
