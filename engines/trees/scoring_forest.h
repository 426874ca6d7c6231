// Scores rows of any table with finished trees. Values that are unknown in a node follow the nearest interval
// of numbers, or otherwise the largest branch.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "engines/trees/tree_model.h"
#include "engines/values/level_map.h"
#include "host/api/missing.h"
#include "scan/row_reader.h"

namespace zolt {

// Sets the columns of the nodes to their indices in the request. Returns ZOLT_E_VAR_NOT_FOUND or, for a
// column of another type, ZOLT_E_VAR_TYPE, with a message in the journal.
Status CheckScoringTable(RequestContext& ccx, const TreeDesign& design, Forest& forest);

// Forest in a form for fast scoring, for the columns of one request. Shared by all threads.
class ScoringForest {
 public:
  ScoringForest(const Forest& itsForest, std::vector<KeyColumn> itsColumns, std::size_t itsTarget,
                bool itsSkipsMissing, bool itsStopsAtMissing);

  const Forest& forest;
  const std::vector<KeyColumn> columns;
  const std::size_t target;   // equals the number of columns if rows have no target
  const bool skipsMissing;    // rows with a missing value aren't scored
  const bool stopsAtMissing;  // these rows then end at the node that needs the value, not in a leaf

  bool HasTarget() const { return target < columns.size(); }

 private:
  friend class LeafFinder;

  struct Range {
    double lower, upper;
    std::int32_t child;
  };
  // A level of a column, numbered in `levels`.
  struct Branch {
    std::int32_t level, child;
  };
  // A node, with its branches arranged for lookups.
  struct Step {
    std::int32_t column = -1;  // -1: a leaf
    bool isNominal = false;
    std::int32_t largest = -1;    // child with most rows; -1: none has rows
    std::vector<Range> ranges{};  // ascending
    // Lower and upper end of all ranges, and the children there.
    double low = std::numeric_limits<double>::infinity(), high = -low;
    std::int32_t lowest = -1, highest = -1;
    std::vector<Branch> branches{};  // ascending
  };

  std::int32_t ByNumber(const Step& step, double value) const;
  static std::int32_t ByLevel(const Step& step, std::int32_t level);

  std::vector<std::vector<Step>> trees;
  std::vector<bool> isNominal, isRead;  // by column: read as levels, read as numbers
  BinEdges targetBins;
  std::vector<LevelMap> levels;  // by column: the levels that split any node
  LevelMap targetLevels;
};

// Finds the leaves of rows. Not thread-safe.
class LeafFinder {
 public:
  explicit LeafFinder(const ScoringForest& shared);

  // The node where the path of a row ends.
  struct End {
    std::int32_t node = 0;
    bool isLeaf = false;
    bool isEvaluated = true;  // no required value was missing
  };

  void Read(const SelectedRows& rows);
  End Walk(std::size_t tree, std::size_t row);

  // The value of the target in the row.
  bool HasTarget(std::size_t row) const { return !isMissing[row]; }
  double Target(std::size_t row) const {
    return scoringForest.HasTarget() ? numbers[scoringForest.target][row] : kMissing;
  }
  // Index in the levels that the trees predict; kUnknown for any other value.
  static constexpr std::int32_t kUnknown = -4;
  std::int32_t TargetLevel(std::size_t row) const { return targetLevels[row]; }
  const BinEdges& TargetBins() const { return scoringForest.targetBins; }
  std::string_view TargetText(std::size_t row) const {
    return levels[scoringForest.target]->Text(found[scoringForest.target][row]);
  }

 private:
  using Numbers = std::array<double, SelectedRows::kMost>;
  using Places = std::array<std::uint32_t, SelectedRows::kMost>;

  void ReadTarget(const SelectedRows& rows);
  // Returns the number that the forest gives to a level of the rows, or kUnknown. `known` caches the numbers.
  std::int32_t Find(const LevelMap& ofForest, std::size_t column, std::uint32_t level,
                    std::vector<std::int32_t>& known) const;
  bool IsMissingLevel(std::size_t column, std::uint32_t level) const;

  const ScoringForest& scoringForest;
  std::vector<std::optional<Levels>> levels;
  std::vector<Places> found;
  std::vector<Numbers> numbers;
  // By level of the rows: its number in the splits on each column, and as a class.
  std::vector<std::vector<std::int32_t>> splitLevels;
  std::vector<std::int32_t> levelOfTarget;
  std::array<bool, SelectedRows::kMost> isMissing{};
  std::array<std::int32_t, SelectedRows::kMost> targetLevels{};
};

}  // namespace zolt
