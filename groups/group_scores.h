// Scores by which groups are ranked: the number of their rows or a statistic of a column.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "groups/aggregate_states.h"
#include "host/api/missing.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// The values from which ScoreRule computes the score of a group.
struct Score {
  double rows = kMissing;  // or sum of weights; missing if no row has been counted
  double statistic = kMissing;
};

// Defines the score of a group and computes it. Rows have weight 1 or the value of a weight column. Rows with
// a missing value or a negative weight are ignored.
struct ScoreRule {
  enum Statistic : std::int32_t { Rows = 0x1, Sum = 0x8, Mean = 0x10, Minimum = 0x8000, Maximum = 0x10000 };
  enum Kind : std::int32_t { None = 0, ByRows = 1, ByStatistic = 2 };

  std::optional<ValueLocation> weight{};
  std::optional<ValueLocation> value{};
  std::int32_t statistic = Sum;
  std::int32_t kind = None;

  void Add(double rows, double value, Score& score) const;
  void Merge(const Score& other, Score& score) const;
  // The score by which groups are compared. A mean is the sum divided by the rows.
  double Of(const Score& score) const;
};

// Aggregate state with a Score for each group.
class ScorePerGroup {
 public:
  static constexpr bool kTakesAnyOrder = true;

  explicit ScorePerGroup(const ScoreRule& itsRule) : rule(&itsRule) {}  // owned by the caller

  std::size_t BytesPerGroup() const { return sizeof(Score); }
  void Grow(std::size_t groups) {
    CheckCapacity(scores, groups);
    scores.resize(groups);
  }
  ScorePerGroup Fresh() const { return ScorePerGroup(*rule); }
  void Add(const SelectedRows& rows, const std::uint32_t* groups);
  void Merge(std::uint32_t mine, const ScorePerGroup& other, std::uint32_t theirs) {
    rule->Merge(other.scores[theirs], scores[mine]);
  }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const { Append(bytes, scores[group]); }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);
  const Score& operator[](std::uint32_t group) const { return scores[group]; }

  // For buffered rows: their weight and value, if used.
  std::size_t BufferedLength() const {
    return (rule->weight.has_value() + rule->value.has_value()) * sizeof(double);
  }
  void BufferRows(const SelectedRows& rows, char* const* places) const;
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups);

 private:
  const ScoreRule* rule;
  AreaVector<Score> scores;  // may reuse the memory of buffered rows
};

}  // namespace zolt
