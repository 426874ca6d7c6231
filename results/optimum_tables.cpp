#include "results/optimum_tables.h"

#include <algorithm>
#include <cmath>

#include "host/api/messages.h"
#include "host/api/missing.h"
#include "numeric/statistics/parameter_test.h"

namespace zolt {
namespace {

void AddStarts(const OptimumReport& report, const Optimum& found, QJTable& table) {
  std::vector<cDesc> columns;
  for (const Text& parameter : report.parameters) columns.push_back({parameter});
  columns.push_back({U"Objective"});
  table.AddColumns(columns);
  std::vector<double> column(found.starts.size());
  const auto add = [&](auto value) {
    std::ranges::transform(found.starts, column.begin(), value);
    table.Add(std::span(std::as_const(column)));
  };
  if (column.empty()) return;
  for (std::size_t i = 0; i < report.parameters.size(); ++i) {
    add([i](const Optimum::Start& start) { return start.x[i]; });
  }
  add([](const Optimum::Start& start) { return start.value; });
  table.EndRows(column.size());
}

void AddConvergence(const OptimumReport& report, const Optimum& found, QJTable& table) {
  table.AddColumns({{U"Reason", CellType::Character, U"Reason"}, {U"Status", CellType::Numeric, U"Status"}});
  const auto [reason, status] = ConvStatusMsg(found.end, report.technique, report.limits);
  table.AddRow(TextView(reason), status);
}

// The function as the logarithm of a likelihood.
void AddStatistics(const OptimumReport& report, const Optimum& found, QJTable& table) {
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value"}});
  const auto n = static_cast<double>(found.rows), p = static_cast<double>(report.parameters.size());
  const double deviance = found.end >= 0 && found.end != NewtonSearch::kRunning ? 2 * found.value : kMissing;
  const auto criterion = [&](double penalty) { return IsMissing(deviance) ? kMissing : deviance + penalty; };
  const double enough = std::max(p + 2, n);
  table.AddRow(TextView(U"Objective"), deviance);
  table.AddRow(ZOLT_T_RESULTTAB_88D, criterion(2 * p));
  table.AddRow(ZOLT_T_RESULTTAB_88E, criterion(2 * enough * p / (enough - 1 - p)));
  table.AddRow(ZOLT_T_RESULTTAB_88F, n > 0 ? criterion(p * std::log(n)) : kMissing);
}

void AddEstimates(const OptimumReport& report, const Optimum& found, QJTable& table) {
  table.AddColumns({{U"Parameter", CellType::Character, U"Parameter"},
                    {U"Estimate", CellType::Numeric, U"Estimate"},
                    {U"StdErr", CellType::Numeric, U"Standard error"},
                    {U"zValue", CellType::Numeric, U"z value"},
                    {U"Probz", CellType::Numeric, U"Pr > |z|"},
                    {U"Lower", CellType::Numeric, U"Lower limit"},
                    {U"Upper", CellType::Numeric, U"Upper limit"},
                    {U"Alpha", CellType::Numeric, U"Alpha"}});
  for (std::size_t i = 0, diagonal = 0; i < report.parameters.size(); ++i, diagonal += i + 1) {
    const double error = found.covariance.empty() ? kMissing : std::sqrt(found.covariance[diagonal]);
    const ParameterTest test = TestParameter(found.estimates[i], error, kMissing, report.alpha);
    table.AddRow(report.parameters[i], found.estimates[i], error, test.statistic, test.probability, test.lower,
                 test.upper, report.alpha);
  }
}

void AddConstraints(const OptimumReport& report, const Optimum& found, QJTable& table) {
  table.AddColumns({{U"Constraint", CellType::Character, U"Constraint"}, {U"Active"}});
  for (std::size_t i = 0; i < report.constraints.size(); ++i) {
    table.AddRow(std::string_view(report.constraints[i]), found.isActive[i] ? 1 : 0);
  }
}

}  // namespace

std::vector<QJTable> MakeTables(const RequestContext& ccx, std::string_view partitionKey,
                                const OptimumReport& report, const Optimum& found) {
  std::vector<QJTable> tables;
  const auto begin = [&](TextView name) -> QJTable& {
    return tables.emplace_back(MakeQJTab(ccx, name, {.partitionKey = partitionKey}));
  };
  AddStarts(report, found, begin(U"Parameters"));
  if (report.hasHistory) AddSteps(found.steps, begin(U"IterHistory"));
  AddConvergence(report, found, begin(U"ConvergenceStatus"));
  AddStatistics(report, found, begin(U"FitStatistics"));
  AddEstimates(report, found, begin(U"ParameterEstimates"));
  if (!report.constraints.empty()) AddConstraints(report, found, begin(U"Constraints"));
  return tables;
}

}  // namespace zolt
