// Scores rows of any table with finished trees. Values that are unknown in a node follow the nearest interval
// of numbers, or otherwise the largest branch.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "engines/trees/flat_forest.h"
#include "scan/row_reader.h"

namespace zolt {

// Finds the columns of the trees in the request. Returns ZOLT_E_VAR_NOT_FOUND or, for a column of another
// type, ZOLT_E_VAR_TYPE, with a message in the journal.
Status CheckScoringTable(RequestContext& ccx, const TreeDesign& design, FlatForest& forest);

// A forest with the columns of one request. Shared by all threads.
class ScoringForest {
 public:
  ScoringForest(const FlatForest& itsForest, std::vector<KeyColumn> itsColumns, std::size_t itsTarget,
                bool itsSkipsMissing, bool itsStopsAtMissing);

  const FlatForest& forest;
  const std::vector<KeyColumn> columns;
  const std::size_t target;   // equals the number of columns if rows have no target
  const bool skipsMissing;    // rows with a missing value aren't scored
  const bool stopsAtMissing;  // these rows then end at the node that needs the value, not in a leaf
  // Tells which rows need a level that no node knows. Only without skipsMissing.
  bool notesUnknown = false;

  bool HasTarget() const { return target < columns.size(); }

 private:
  friend class LeafFinder;

  BinEdges targetBins;
  LevelMap targetLevels;
};

// Finds the leaves of rows. Not thread-safe.
class LeafFinder {
 public:
  explicit LeafFinder(const ScoringForest& shared);

  void Read(const SelectedRows& rows);
  // Chooses rows by their ascending indices. From then on, EndOf may be called for them, in this order.
  void Choose(std::span<const std::uint32_t> rows);

  // The node where the path of a row ends.
  struct End {
    std::int32_t node = 0;
    bool isLeaf = false;
    bool isEvaluated = true;  // no required value was missing
    bool isUnknown = false;   // some node needed a level that none knows
  };
  const End& EndOf(std::size_t tree, std::size_t row) {
    while (row >= nextRow) FindLeaves();
    return ends[tree * together.size() + placeOf[row]];
  }

  // The value of the target in the row.
  bool HasTarget(std::size_t row) const { return !isMissing[row]; }
  double Target(std::size_t row) const { return scoringForest.HasTarget() ? targets[row] : kMissing; }
  // Index in the levels that the trees predict; kUnknown for any other value.
  static constexpr std::int32_t kUnknown = -4;
  std::int32_t TargetLevel(std::size_t row) const { return targetLevels[row]; }
  const BinEdges& TargetBins() const { return scoringForest.targetBins; }
  std::string_view TargetText(std::size_t row) const { return classes->Text(classOf[row]); }

 private:
  using Numbers = std::array<double, SelectedRows::kMost>;
  using Places = std::array<std::uint32_t, SelectedRows::kMost>;

  // A column that splits nodes.
  struct Input {
    std::optional<Levels> levels{};  // in the rows
    std::vector<double> numberOf{};  // in the forest, by these levels
    Numbers values{};                // of the rows: numbers, or those of levels
  };

  void ReadLevels(const SelectedRows& rows, const FlatForest::Column& column, Input& input) const;
  void ReadTarget(const SelectedRows& rows);
  void FindLeaves();  // of the next rows

  const ScoringForest& scoringForest;
  std::vector<Input> inputs;  // by column of the forest

  Numbers targets{};
  std::optional<Levels> classes;      // in the rows
  std::vector<std::int32_t> levelOf;  // in the forest, by these classes
  Places classOf{};
  std::array<bool, SelectedRows::kMost> isMissing{};
  std::array<std::int32_t, SelectedRows::kMost> targetLevels{};

  std::vector<std::uint32_t> chosen;
  std::span<const std::uint32_t> together;  // those of them whose leaves were found last
  std::size_t nextRow = 0;                  // the first one after these
  Places placeOf{};                         // in `together`, by row
  std::vector<End> ends;                    // by tree and place
  std::vector<std::int32_t> leaves;
  std::vector<std::uint32_t> active;
  std::array<bool, SelectedRows::kMost> lacksValue{};  // by place
};

}  // namespace zolt
