// A growing tree: its open nodes, their rows, and the counts that splits are based on.
#pragma once

#include <bit>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "engines/trees/bootstrap.h"
#include "engines/trees/grown_tree.h"
#include "groups/serialization.h"

namespace zolt {

// The rows of a chunk that are in open nodes. Rows of the same node are in ascending order.
struct OpenRows {
  // Sorts by groups of 2^shift nodes. Returns the beginning of each group, then the end.
  std::vector<std::uint32_t> Sort(int shift, std::size_t groups);

  std::vector<std::uint32_t> rows;
  std::vector<std::int32_t> places;  // of their nodes in the list of open ones
  std::vector<std::uint8_t> drawn;   // how often; 255 is never reached
  static constexpr std::size_t kBytesPerRow = 9;
};

// Bitmap of bins of a column.
struct MarkedBins {
  static constexpr std::size_t kBins = 64;
  std::uint64_t bits = 0;

  void Merge(const MarkedBins& other) { bits |= other.bits; }
};

// Grows a tree in steps that processes perform together, see Growth.
class TreeGrower {
 public:
  TreeGrower(const TreeDesign& itsDesign, const TreeOptions& itsRules, const CodedRows& itsRows)
      : design(itsDesign), rules(itsRules), coded(itsRows), chunks(itsRows.chunks.size()) {
    tree.nodes.emplace_back();
    open = {{.node = 0}};
  }

  void UseAllRows();
  void DrawRows(const ForestOptions& forest, std::uint64_t seed, SampledRows& bits);
  void DrawColumns(const ForestOptions& itsForest, std::uint64_t seed) {
    forest = &itsForest;
    open.front().key = seed;
  }

  // Chooses the columns that may split each open node, at the beginning of a level.
  void ChooseColumns();
  // Small nodes have rows in few bins. If there are many such nodes, their rows first mark their bins, and
  // only marked bins get cells. Returns the number of words for the marks, or 0 if none are needed.
  std::size_t LayOutMarks();
  void Mark(std::size_t chunk, std::span<MarkedBins> marks);
  void TakeMarks(std::span<const MarkedBins> all);

  // Assigns cells to each open node and returns their number. The counts of the nodes themselves come first.
  std::size_t LayOut();
  std::size_t NodeCounts() const { return nodeCounts; }
  // Moves the rows of some chunks to the current open nodes and adds them to the counts.
  void Count(std::size_t begin, std::size_t end, std::span<double> counts);
  std::size_t OpenNodes() const { return open.size(); }

  // A column that may split an open node.
  struct Candidate {
    std::uint32_t place, tried;  // indices of the open node and of its tried column
  };
  // Calls visit(candidate, cells) for each candidate, with the index of its first cell.
  template <typename Visit>
  void ForEachCandidate(Visit visit) const {
    for (std::uint32_t place = 0; place < open.size(); ++place) {
      for (std::uint32_t i = 0; i < open[place].tried.size(); ++i)
        visit({place, i}, open[place].tried[i].cells);
    }
  }
  // Quality of the best split of a node by a column.
  struct SplitQuality {
    Merit merit{};
    std::uint32_t branches = 0, levels = 0;
    SplitStats statistics{};
  };
  SplitQuality Evaluate(Candidate candidate, std::span<const double> counts);
  // Chooses the best column of each node. `qualities` is in the order of the candidates.
  void Choose(std::span<const double> counts, std::span<const SplitQuality> qualities);
  // Serializes the split by a candidate, if it is the best one, for the processes that haven't evaluated it.
  void SerializeSplit(Candidate candidate, std::span<const double> counts,
                      std::vector<std::byte>& message) const;
  bool DeserializeSplit(Candidate candidate, std::span<const std::byte>& message);
  void Split();
  // Grows the rest of the tree. Requires all rows in this process.
  void Finish();

  GrownTree tree;

 private:
  using SomeLevels = std::vector<std::int32_t>;  // ascending
  static constexpr std::uint32_t kNoColumn = 0xFFFFFFFF;
  static constexpr std::size_t kRowsAhead = 12;  // prefetch distance
  static constexpr std::size_t kUnmarked = ~std::size_t{0};

  // The classes that rows of a node can have, usually few of them.
  struct SomeClasses {
    std::vector<std::uint32_t> placeOf{};  // of each class of the target, in a cell
    std::size_t count = 0;
  };
  // A column that may split a node, and the node's rows by its levels.
  struct TriedColumn {
    std::uint32_t column;
    std::size_t width;                    // of a cell
    std::size_t cells = 0;                // index of the first one
    const SomeLevels* present = nullptr;  // levels with cells; null: all, or the marked ones
    std::size_t marks = kUnmarked;        // index of the first one
    std::uint32_t marked = 0;             // number of marked bins; 0: no marks
    // The best split, in the process that has evaluated it.
    std::vector<std::int32_t> branchOf{}, binOf{};
    SomeLevels withRows{};  // bins with rows, for columns with ranges
    std::shared_ptr<const BinEdges> bins{};
    std::shared_ptr<const SomeLevels> found{};  // levels with rows, for columns with many levels
  };
  struct OpenNode {
    std::int32_t node;
    std::uint64_t key = 0;  // of its random numbers
    // Index of its own counts: distinct rows, then the levels of the target, then its sums.
    std::size_t counts = 0;
    std::vector<TriedColumn> tried{};
    std::uint32_t best = kNoColumn;                // of `tried`
    std::shared_ptr<const SomeClasses> classes{};  // that are counted in cells; null: all
    // By columns with many levels: the levels that rows of this node can have, usually few of them.
    std::map<std::uint32_t, std::shared_ptr<const SomeLevels>> present{};
    std::vector<std::int32_t> branchOf{};  // of each level of the best column
    std::vector<std::int32_t> binOf{};     // of its fine bins, if the node has its own bins
  };
  // The open nodes to which the rows of a node on the previous level move.
  struct RowRouting {
    std::int32_t column = -1;  // -1: all rows move to the same node
    std::vector<std::int32_t> places{};
  };

  // For numeric targets: count, sum and sum of squares.
  static constexpr std::size_t kSums = 3;
  static void AddNumber(double number, double weight, double* sums) {
    sums[0] += weight;
    sums[1] += weight * number;
    sums[2] += weight * number * number;
  }

  bool HasManyLevels(std::size_t column) const {
    return design.columns[column].isNominal && design.columns[column].Levels() >= kManyLevels;
  }
  std::size_t CellsOf(const TriedColumn& tried) const {
    const std::size_t levels = tried.present      ? tried.present->size()
                               : tried.marked > 0 ? tried.marked
                                                  : design.columns[tried.column].Levels();
    return levels * tried.width;
  }
  std::size_t CellOf(const TriedColumn& tried, std::size_t code, std::size_t width) const {
    if (tried.present) {
      const auto place = std::ranges::lower_bound(*tried.present, static_cast<std::int32_t>(code));
      code = static_cast<std::size_t>(place - tried.present->begin());
    } else if (tried.marked > 0) {
      const std::size_t word = tried.marks + code / MarkedBins::kBins;
      const std::uint64_t before = marks[word].bits & ((std::uint64_t{1} << code % MarkedBins::kBins) - 1);
      code = markedBefore[word] + static_cast<std::size_t>(std::popcount(before));
    }
    return tried.cells + code * width;
  }
  static std::size_t PlaceOf(const OpenNode& node, std::size_t ofClass) {
    return node.classes ? node.classes->placeOf[ofClass] : ofClass;
  }
  static std::size_t LevelOf(const TriedColumn& tried, std::size_t i) {
    return tried.present ? static_cast<std::size_t>((*tried.present)[i]) : i;
  }
  static std::size_t WordsFor(std::size_t bins) { return (bins - 1) / MarkedBins::kBins + 1; }

  bool IsLastLevel() const { return level >= rules.mostLevels; }
  void ChooseColumns(OpenNode& node);
  SomeLevels BinsWithRows(const TriedColumn& tried, std::span<const double> cells,
                          std::vector<double>& ofThese) const;
  SomeLevels SpreadBranches(const TriedColumn& tried) const;
  SomeLevels BranchesOf(const TriedColumn& tried) const {
    return design.HasRanges(tried.column) ? SpreadBranches(tried) : tried.branchOf;
  }
  SplitQuality Evaluate(const OpenNode& openNode, TriedColumn& tried, std::span<const double> cells) const;
  void ChooseBest(OpenNode& openNode, std::span<const double> counts,
                  std::span<const SplitQuality> qualities);
  void ApplyBestSplit(OpenNode& openNode, SomeLevels branchOf, SomeLevels binOf,
                      std::shared_ptr<const BinEdges> bins);
  void MoveRows();
  template <typename Use>
  void MoveRows(std::size_t chunk, Use use);
  void AddRows(std::size_t chunk, std::size_t begin, std::size_t end, std::span<double> counts) const;
  template <typename Code>
  void AddRow(const Code* code, std::size_t chunk, std::size_t i, std::span<double> counts) const;
  void Describe(const OpenNode& openNode, std::span<const double> counts);
  std::vector<double> NodeBins(TriedColumn& tried, std::span<const double> cells) const;
  bool IsDivisible(const GrownNode& node) const;
  bool MaySplit(const GrownNode& node) const;
  bool IsWorthIt(const GrownNode& parent) const;
  SomeLevels FindPresent(const TriedColumn& tried, std::span<const double> counts) const;
  std::shared_ptr<const SomeClasses> FindClasses(const OpenNode& openNode) const;
  void SplitNodes();
  static std::vector<SomeLevels> LevelsOfBranches(const SomeLevels& branchOf, bool areRanges,
                                                  const SomeLevels* withRows);
  void AddChildren(const OpenNode& openNode, std::vector<OpenNode>& next);

  template <typename Code>
  class NodeByNode;

  const TreeDesign& design;
  const TreeOptions& rules;
  const CodedRows& coded;
  const std::size_t targetLevels = design.TargetLevels();
  const ForestOptions* forest = nullptr;
  std::vector<OpenRows> chunks;
  std::vector<OpenNode> open;
  std::size_t nodeCounts = 0;
  std::vector<MarkedBins> marks;            // of the columns of open nodes
  std::vector<std::uint32_t> markedBefore;  // number of marked bins of the same column before each word
  std::vector<RowRouting> routings;         // empty on the first level
  std::int32_t level = 1;
};

}  // namespace zolt
