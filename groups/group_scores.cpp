#include "groups/group_scores.h"

#include <algorithm>
#include <bit>

namespace zolt {
namespace {

// Only the missing value itself: infinity - infinity must remain a NaN in sums.
bool IsNoValue(double value) { return std::bit_cast<std::uint64_t>(value) == kMissingBits; }

// Returns the number that isn't missing, or both(a, b) if neither is.
template <typename Both>
double Combine(double a, double b, Both both) {
  if (IsNoValue(a)) return b;
  return IsNoValue(b) ? a : both(a, b);
}
double Add(double a, double b) {
  return Combine(a, b, [](double x, double y) { return x + y; });
}

double CombineStatistics(std::int32_t statistic, double a, double b) {
  return Combine(a, b, [statistic](double x, double y) {
    return statistic == ScoreRule::Minimum   ? std::min(x, y)
           : statistic == ScoreRule::Maximum ? std::max(x, y)
                                             : x + y;
  });
}

void Gather(const SelectedRows& rows, const std::optional<ValueLocation>& column, double otherwise,
            double* values) {
  column ? rows.Gather(*column, values) : void(std::fill_n(values, rows.Size(), otherwise));
}

}  // namespace

void ScoreRule::Add(double rows, double number, Score& score) const {
  if (!(rows >= 0) || IsMissing(number)) {
    if (statistic == Rows) score.statistic = CombineStatistics(statistic, score.statistic, 0);
    return;
  }
  score.rows = zolt::Add(score.rows, rows);
  const double contribution = statistic == Rows                              ? rows
                              : statistic == Minimum || statistic == Maximum ? number
                                                                             : rows * number;
  // An infinite number with weight 0 doesn't contribute.
  score.statistic =
      CombineStatistics(statistic, score.statistic, IsMissing(contribution) ? kMissing : contribution);
}

void ScoreRule::Merge(const Score& other, Score& score) const {
  score.rows = zolt::Add(score.rows, other.rows);
  score.statistic = CombineStatistics(statistic, score.statistic, other.statistic);
}

double ScoreRule::Of(const Score& score) const {
  if (kind == None) return 0;
  if (kind == ByRows) return score.rows;
  double number = score.statistic;
  if (statistic == Mean) number = score.rows > 0 ? number / score.rows : kMissing;
  return IsMissing(number) ? kMissing : number;
}

void ScorePerGroup::Add(const SelectedRows& rows, const std::uint32_t* groups) {
  double weights[SelectedRows::kMost], values[SelectedRows::kMost];
  Gather(rows, rule->weight, 1, weights);
  Gather(rows, rule->value, 0, values);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (groups[i] != kNoGroup) rule->Add(weights[i], values[i], scores[groups[i]]);
  }
}

Status ScorePerGroup::Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
  Score other;
  if (!TakeValue(bytes, other)) return ZOLT_E_INVALID_OPTION;
  rule->Merge(other, scores[group]);
  return {};
}

void ScorePerGroup::BufferRows(const SelectedRows& rows, char* const* places) const {
  std::vector<ValueLocation> columns;
  for (const auto& column : {rule->weight, rule->value}) {
    if (column) columns.push_back(*column);
  }
  BufferValues(rows, columns, places);
}

void ScorePerGroup::AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
  const std::size_t behindWeight = rule->weight ? sizeof(double) : 0;
  for (const std::uint32_t group : groups) {
    double weight = 1, value = 0;
    if (rule->weight) std::memcpy(&weight, rows, sizeof weight);
    if (rule->value) std::memcpy(&value, rows + behindWeight, sizeof value);
    rule->Add(weight, value, scores[group]);
    rows += stride;
  }
}

}  // namespace zolt
