/*
 * Reports an optimum as a list of tables: the starts, the steps if they are wanted, the
 * convergence, the fit, the estimates and the constraints if there are some. MakeTables creates
 * each table with its name and the key of the partition, and a function then adds columns and rows
 * to it. The report gives names and settings, the optimum the numbers; they are matched by
 * position, so their lists must have the same order and length.
 */
#include "results/optimum_tables.h"

#include <cmath>

#include "host/api/missing.h"
#include "numeric/statistics/parameter_test.h"

namespace zolt {
namespace {

void AddStarts(const OptimumReport& report, const Optimum& found, QJTable& table) {
  // A column for each parameter, then the objective. Each start needs as many values as there are
  // parameters, or its cells would be in the wrong columns.
  std::vector<cDesc> columns;
  for (const Text& parameter : report.parameters) columns.push_back({parameter});
  columns.push_back({U"Objective"});
  table.AddColumns(columns);
  for (const auto& [x, value] : found.starts) {
    for (const double each : x) table.Add(each);
    table.Add(value);
    table.EndRow();
  }
}

// Interprets the function as a log likelihood.
void AddStatistics(const OptimumReport& report, const Optimum& found, QJTable& table) {
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value"}});
  // A search that didn't converge has no deviance to report. The criteria are still constructed,
  // but from a missing value.
  const double deviance = NewtonSearch::IsConverged(found.end) ? 2 * found.value : kMissing;
  const FitCriteria criteria(deviance, static_cast<double>(report.parameters.size()),
                             static_cast<double>(found.rows));
  table.AddRow(ZOLT_T_MODELTAB_90D, deviance);
  table.AddRow(ZOLT_T_RESULTTAB_88D, criteria.aic);
  table.AddRow(ZOLT_T_RESULTTAB_88E, criteria.aicc);
  table.AddRow(ZOLT_T_RESULTTAB_88F, criteria.bic);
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
  // The covariance holds a triangle row by row, so row i ends with its diagonal element. As i
  // grows before it is added, the diagonal is at 0, 2, 5, 9 and so on.
  for (std::size_t i = 0, diagonal = 0; i < report.parameters.size(); ++i, diagonal += i + 1) {
    // Without covariances the estimates are still shown, with missing standard errors.
    const double error = found.covariance.empty() ? kMissing : std::sqrt(found.covariance[diagonal]);
    const ParameterTest test = TestParameter(found.estimates[i], error, kMissing, report.alpha);
    table.AddRow(report.parameters[i], found.estimates[i], error, test.statistic, test.probability,
                 test.lower, test.upper, report.alpha);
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
  // The reference is good only until the next table is added, which can move the others in memory.
  // So each table has to be filled before begin is called again.
  const auto begin = [&](TextView name) -> QJTable& {
    return tables.emplace_back(MakeQJTab(ccx, name, {.partitionKey = partitionKey}));
  };
  AddStarts(report, found, begin(U"Parameters"));
  if (report.hasHistory) AddSteps(found.steps, begin(U"IterHistory"));
  AddConvergence(ConvStatusMsg(found.end, report.technique, report.limits), begin(U"ConvergenceStatus"));
  AddStatistics(report, found, begin(U"FitStatistics"));
  AddEstimates(report, found, begin(U"ParameterEstimates"));
  if (!report.constraints.empty()) AddConstraints(report, found, begin(U"Constraints"));
  return tables;
}

}  // namespace zolt
