// One tree while it grows: its open nodes, the rows in them, and what is counted to split them.
#pragma once

#include <bit>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "engines/trees/bootstrap.h"
#include "engines/trees/growth.h"
#include "groups/bytes.h"

namespace zolt {

// The rows of one piece that are still in open nodes. Those of a node ascend.
struct OpenRows {
  // Into groups of 2^shift nodes. Tells where each group begins, then the end.
  std::vector<std::uint32_t> Sort(int shift, std::size_t groups);

  std::vector<std::uint32_t> rows;
  std::vector<std::int32_t> places;  // of their nodes among the open ones
  std::vector<std::uint8_t> drawn;   // how often; 255 times doesn't happen
};

// Some of the bins of a column.
struct MarkedBins {
  static constexpr std::size_t kBins = 64;
  std::uint64_t bits = 0;

  void Merge(const MarkedBins& other) { bits |= other.bits; }
};

class TreeGrower {
 public:
  TreeGrower(const TreeDesign& itsDesign, const TreeRules& itsRules, const CodedRows& itsRows)
      : design(itsDesign), rules(itsRules), coded(itsRows), pieces(itsRows.pieces.size()) {
    tree.nodes.emplace_back();
    open = {{.node = 0}};
  }

  void TakeAllRows();
  void DrawRows(const ForestRules& forest, std::uint64_t seed, DrawnRows& bits);
  void DrawColumns(const ForestRules& itsForest, std::uint64_t seed) {
    forest = &itsForest;
    open.front().key = seed;
  }

  // Chooses the columns that may split each open node, at the beginning of a level.
  void ChooseColumns();
  // Most bins of small nodes are empty. Where there are many such nodes, their rows first mark the bins that
  // they are in, and only these get cells. Says how many words the marks take; 0: none are needed.
  std::size_t LayOutMarks();
  void Mark(std::size_t piece, std::span<MarkedBins> marks);
  void TakeMarks(std::span<const MarkedBins> all);

  // Gives each open node its cells and says how many there are. The nodes' own counts come first.
  std::size_t LayOut();
  std::size_t OwnCounts() const { return ownCounts; }
  // Moves the rows of some pieces to the open nodes and adds them to the counts.
  void Count(std::size_t begin, std::size_t end, std::span<double> counts);
  std::size_t OpenNodes() const { return open.size(); }

  // Calls visit(candidate, cells) for each column that may split an open node, with the place of its cells.
  struct Candidate {
    std::uint32_t place, tried;
  };
  template <typename Visit>
  void ForEachCandidate(Visit visit) const {
    for (std::uint32_t place = 0; place < open.size(); ++place) {
      for (std::uint32_t i = 0; i < open[place].tried.size(); ++i)
        visit({place, i}, open[place].tried[i].cells);
    }
  }
  // How well a column could split a node.
  struct Judged {
    Merit merit{};
    std::uint32_t branches = 0, levels = 0;
    SplitStats statistics{};
  };
  Judged Judge(Candidate candidate, std::span<const double> counts);
  // Takes the best column of each node. They are in the order of the candidates.
  void Choose(std::span<const double> counts, std::span<const Judged> judged);
  // What the others must know of a candidate that they haven't judged.
  void Tell(Candidate candidate, std::span<const double> counts, std::vector<std::byte>& told) const;
  bool Hear(Candidate candidate, std::span<const std::byte>& told);
  void Split();
  // Grows the rest of the tree, where this process has all rows.
  void Finish();

  GrownTree tree;

 private:
  using SomeLevels = std::vector<std::int32_t>;  // ascending
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr std::size_t kRowsAhead = 12;  // whose codes are fetched
  static constexpr std::size_t kUnmarked = ~std::size_t{0};

  struct Tried {
    std::uint32_t column;
    std::size_t cells = 0;                // where they begin
    const SomeLevels* present = nullptr;  // that have cells; null: all, or those with marks
    std::size_t marks = kUnmarked;        // where these begin
    std::uint32_t marked = 0;             // bins; 0: there are no marks
    // The best split, where it was judged.
    std::vector<std::int32_t> branchOf{}, binOf{};
    SomeLevels withRows{};  // the bins that have the branches, where these are ranges
    std::shared_ptr<const BinEdges> bins{};
    std::shared_ptr<const SomeLevels> found{};  // that have rows, of many
  };
  struct OpenNode {
    std::int32_t node;
    std::uint64_t key = 0;  // of what is drawn for it
    // Where its own counts begin: distinct rows, then the levels of the target, then its sums.
    std::size_t counts = 0;
    std::vector<Tried> tried{};
    std::uint32_t best = kNone;  // of them
    // By columns with many levels: those that rows here can have. Most are in other nodes.
    std::map<std::uint32_t, std::shared_ptr<const SomeLevels>> present{};
    std::vector<std::int32_t> branchOf{};  // of each level of the best column
    std::vector<std::int32_t> binOf{};     // of its fine bins, where the node has bins of its own
  };
  // Where the rows of a node go that was open on the last level.
  struct Way {
    std::int32_t column = -1;  // -1: all go to the same place
    std::vector<std::int32_t> places{};
  };

  // Of numbers: how many, their sum and that of their squares.
  static constexpr std::size_t kSums = 3;
  static void AddNumber(double number, double weight, double* sums) {
    sums[0] += weight;
    sums[1] += weight * number;
    sums[2] += weight * number * number;
  }

  bool HasManyLevels(std::size_t column) const {
    return design.columns[column].isNominal && design.columns[column].Levels() >= kManyLevels;
  }
  std::size_t CellsOf(const Tried& tried) const {
    const std::size_t levels = tried.present      ? tried.present->size()
                               : tried.marked > 0 ? tried.marked
                                                  : design.columns[tried.column].Levels();
    return levels * design.CellWidth();
  }
  std::size_t CellOf(const Tried& tried, std::size_t code, std::size_t width) const {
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
  static std::size_t LevelOf(const Tried& tried, std::size_t i) {
    return tried.present ? static_cast<std::size_t>((*tried.present)[i]) : i;
  }
  static std::size_t WordsFor(std::size_t bins) { return (bins - 1) / MarkedBins::kBins + 1; }

  bool IsLastLevel() const { return level >= rules.mostLevels; }
  void ChooseColumns(OpenNode& node);
  SomeLevels BinsWithRows(const Tried& tried, std::span<const double> cells,
                          std::vector<double>& ofThese) const;
  SomeLevels SpreadBranches(const Tried& tried) const;
  SomeLevels BranchesOf(const Tried& tried) const {
    return design.HasRanges(tried.column) ? SpreadBranches(tried) : tried.branchOf;
  }
  Judged Judge(const OpenNode& place, Tried& tried, std::span<const double> cells) const;
  void ChooseBest(OpenNode& place, std::span<const double> counts, std::span<const Judged> judged);
  void TakeBest(OpenNode& place, SomeLevels branchOf, SomeLevels binOf, std::shared_ptr<const BinEdges> bins);
  void MoveRows();
  template <typename Use>
  void MoveRows(std::size_t piece, Use use);
  void AddRows(std::size_t piece, std::size_t begin, std::size_t end, std::span<double> counts) const;
  template <typename Code>
  void AddRow(const Code* code, std::size_t piece, std::size_t i, std::span<double> counts) const;
  void Describe(const OpenNode& place, std::span<const double> counts);
  std::vector<double> NodeBins(std::size_t column, std::span<const double> cells,
                               std::shared_ptr<const BinEdges>& bins, std::vector<std::int32_t>& binOf) const;
  bool IsDivisible(const GrownNode& node) const;
  bool MaySplit(const GrownNode& node) const;
  bool IsWorthIt(const GrownNode& parent) const;
  SomeLevels FindPresent(const Tried& tried, std::span<const double> counts) const;
  void SplitNodes();
  void AddChildren(const OpenNode& place, std::vector<OpenNode>& next);

  template <typename Code>
  class NodeByNode;

  const TreeDesign& design;
  const TreeRules& rules;
  const CodedRows& coded;
  const std::size_t targetLevels = design.TargetLevels();
  const ForestRules* forest = nullptr;
  std::vector<OpenRows> pieces;
  std::vector<OpenNode> open;
  std::size_t ownCounts = 0;
  std::vector<MarkedBins> marks;            // of the columns of open nodes
  std::vector<std::uint32_t> markedBefore;  // bins of the same column, in the words before each one
  std::vector<Way> ways;                    // none on the first level
  std::int32_t level = 1;
};

}  // namespace zolt
