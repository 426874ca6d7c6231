/*
 * Turns the outcome of an iterative search into rows and texts for clients, and computes
 * information criteria. ConvStatusMsg() maps the numeric end code to a message and a status class,
 * which AddConvergence() writes as a single row; AddSteps() writes the history with one row per
 * step.
 */
#include "results/convergence.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "host/api/formats.h"
#include "host/api/messages.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

Status NameOf(std::int32_t technique) {
  switch (technique) {
    case 1: return ZOLT_T_OPTIM_897;
    case 2: return ZOLT_T_OPTIM_898;
    case 3: return ZOLT_T_OPTIM_899;
    case 4: return ZOLT_T_OPTIM_89A;
    case 9: return ZOLT_T_OPTIM_89B;
    case 10: return ZOLT_T_OPTIM_89C;
    case 11: return ZOLT_T_OPTIM_89D;
    case 13: return ZOLT_T_OPTIM_89E;
    case 14: return ZOLT_T_OPTIM_89F;
    // An empty status means an unknown technique; ConvStatusMsg() then uses an empty name.
    default: return {};
  }
}

}  // namespace

void AddSteps(std::span<const NewtonSearch::Step> steps, QJTable& table) {
  table.AddColumns({{U"Iteration", CellType::Numeric, U"Iteration"},
                    {U"Evaluations", CellType::Numeric, U"Evaluations"},
                    {U"Objective", CellType::Numeric, U"Objective"},
                    {U"Change", CellType::Numeric, U"Change"},
                    {U"MaxGrad", CellType::Numeric, U"Largest gradient"}});
  for (const auto& [number, evaluations, value, change, gradient] : steps) {
    table.AddRow(number, evaluations, value, change, gradient);
  }
}

// `reason` and `status` are the names of the columns, not their contents; the labels stay the same
// whatever names the caller chooses.
void AddConvergence(const Convergence& found, QJTable& table, TextView reason, TextView status) {
  table.AddColumns({{reason, CellType::Character, U"Reason"}, {status, CellType::Numeric, U"Status"}});
  table.AddRow(TextView(found.reason), found.status);
}

FitCriteria::FitCriteria(double deviance, double parameters, double rows) {
  const auto add = [&](double penalty) { return IsMissing(deviance) ? kMissing : deviance + penalty; };
  // Keeps the divisor of the corrected criterion at 1 or more when there are few rows. With 3
  // parameters and 4 rows, 5 is used, and the penalty is 6 * 5 / (5 - 1 - 3) = 30; with 100 rows
  // it is 600 / 96 = 6.25.
  const double enough = std::max(rows, parameters + 2);
  aic = add(2 * parameters);
  aicc = add(2 * parameters * enough / (enough - 1 - parameters));
  // The logarithm needs a positive number of rows, so otherwise this criterion is missing even if
  // the deviance is known.
  bic = rows > 0 ? add(parameters * std::log(rows)) : kMissing;
}

Convergence ConvStatusMsg(std::int32_t end, std::int32_t technique, const SearchLimits& limits) {
  constexpr std::array<std::string_view, 9> kCriteria{"ABSCONV", "ABSFCONV", "ABSGCONV", "ABSXCONV", "FCONV",
                                                      "GCONV",   "XCONV",    "FCONV2",   "GCONV2"};
  constexpr std::int32_t kFirstRule = 101, kLastRule = 108;
  const Status known = NameOf(technique);
  const std::string_view name = known.Failed() ? GetMessageText(known) : std::string_view();
  // Codes 1 to 9 select a criterion by position: 5 is FCONV and reports limits.value, 6 is GCONV
  // and reports limits.gradient. Code 10 is past the array and is handled by the switch.
  if (end >= 1 && end <= std::ssize(kCriteria)) {
    const std::string_view criterion = kCriteria[static_cast<std::size_t>(end) - 1];
    const double limit = criterion.starts_with('G') ? limits.gradient : limits.value;
    const std::string text = NumberToText(limit, 12);
    return {RenderMessage(ZOLT_T_OPTIM_8B4, {criterion, std::string_view(text)}), 0};
  }
  if (end >= kFirstRule && end <= kLastRule) return {RenderMessage(ZOLT_T_OPTIM_8A5), 0};
  switch (end) {
    case 0:
      // For technique 1, ending with code 0 counts as converged, with the same text as code -12.
      // For others it gets the same result as an unknown code.
      return {RenderMessage(technique == 1 ? ZOLT_T_OPTIM_8A3 : ZOLT_T_OPTIM_8B3), technique == 1 ? 0 : 2};
    case 10: return {RenderMessage(ZOLT_T_OPTIM_8A1), 0};
    case NewtonSearch::kRunning: return {RenderMessage(ZOLT_T_OPTIM_8B6, {name}), 2};
    case -1: return {RenderMessage(ZOLT_T_OPTIM_8A6), 3};
    case -2: return {RenderMessage(ZOLT_T_OPTIM_8A7), 3};
    case -3: return {RenderMessage(ZOLT_T_OPTIM_8A8), 3};
    case -4: return {RenderMessage(ZOLT_T_OPTIM_8A9), 3};
    case -5: return {RenderMessage(ZOLT_T_OPTIM_8AA), 1};
    case -8: return {RenderMessage(ZOLT_T_OPTIM_8B2, {name, limits.mostSteps, limits.mostEvaluations}), 2};
    case -9: return {RenderMessage(ZOLT_T_OPTIM_8B1, {limits.seconds}), 2};
    case -10: return {RenderMessage(ZOLT_T_OPTIM_8AF), 3};
    case -11: return {RenderMessage(ZOLT_T_OPTIM_8B0), 3};
    case -12: return {RenderMessage(ZOLT_T_OPTIM_8A3), 0};
    default: return {RenderMessage(ZOLT_T_OPTIM_8B3), 2};
  }
}

}  // namespace zolt
