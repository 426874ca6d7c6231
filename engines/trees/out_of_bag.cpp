// Out-of-bag errors: predictions for the rows that are missing in the samples of some trees.
#include <algorithm>
#include <cmath>

#include "engines/trees/flat_tree.h"
#include "engines/trees/tree_model.h"
#include "groups/serialization.h"
#include "runtime/process/process_items.h"
#include "scan/task_group.h"

namespace zolt {
namespace {

// A tree that predicts from coded rows.
class CodedTree {
 public:
  CodedTree() = default;
  CodedTree(const TreeDesign& design, const GrownTree& tree) {
    nodes.Reserve(tree.nodes.size());
    ReserveMemory(results, tree.nodes.size());
    for (const GrownNode& node : tree.nodes) {
      const auto likeliest = std::ranges::max_element(node.shares) - node.shares.begin();
      results.push_back(design.isRegression ? node.mean : static_cast<double>(likeliest));
      node.children.empty() ? nodes.AddLeaf() : AddSplit(design, tree, node);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, results);
    nodes.Save(bytes);
  }
  bool Load(std::span<const std::byte>& bytes) { return TakeValue(bytes, results) && nodes.Load(bytes); }

  template <typename Code>
  void FindLeaves(const Code* codes, std::size_t width, std::span<const std::uint32_t> rows,
                  std::vector<std::int32_t>& leaves, std::vector<std::uint32_t>& active) const {
    struct Rows {
      double Value(std::size_t i, std::uint32_t column) const { return codes[rows[i] * width + column]; }
      bool PassMissing(std::size_t) const { return false; }  // missing values have codes, too

      const Code* codes;
      std::size_t width;
      std::span<const std::uint32_t> rows;
    };
    leaves.resize(rows.size());
    nodes.FindLeaves(Rows{codes, width, rows}, leaves, active);
  }
  double PredictionOf(std::int32_t leaf) const { return results[static_cast<std::size_t>(leaf)]; }

 private:
  void AddSplit(const TreeDesign& design, const GrownTree& tree, const GrownNode& node) {
    const auto column = static_cast<std::uint32_t>(node.column);
    const bool hasRanges = design.HasRanges(column);
    std::int32_t largest = node.children.front();
    std::vector<FlatTree::LevelRange> ranges;
    for (const std::int32_t child : node.children) {
      const GrownNode& there = tree.At(child);
      if (there.rows > tree.At(largest).rows) largest = child;
      const std::span<const std::int32_t> levels = tree.LevelsOf(design, there);
      if (hasRanges) {
        ranges.push_back({levels.front(), levels.back() + 1, child});
      } else {
        for (const std::int32_t level : levels) ranges.push_back({level, level + 1, child});
      }
    }
    const TreeColumn& of = design.columns[column];
    nodes.AddSplit(column, largest, ranges, of.Levels(), !of.isNominal);
  }

  AreaVector<double> results;  // of the nodes
  FlatTree nodes;
};

// The votes of the trees so far for one row.
struct Votes {
  double sum = 0;
  double count = 0;
  std::int32_t winner = 0;
  double score = 0;  // 1 if correct, or the squared error
};

// Evaluates the predictions of growing forests: of the first tree, the first two trees and so on.
class OutOfBagEvaluation {
 public:
  OutOfBagEvaluation(const TreeDesign& itsDesign, std::span<const CodedTree> itsTrees,
                     std::span<const SampledRows> itsDrawn)
      : design(itsDesign), trees(itsTrees), drawn(itsDrawn), sums(2 * trees.size()) {}

  void Add(const CodedChunk& chunk, std::size_t number, std::size_t width) {
    std::visit([&](const auto& codes) { AddRows(codes.data(), chunk, number, width); }, chunk.codes);
  }

  // For the first tree, the first two and so on: the number of evaluated rows, and of the correct ones or the
  // sum of squared errors.
  std::vector<double>& Sums() { return sums; }

 private:
  // Rows for each tree before the next one, so that they stay in the cache.
  static constexpr std::size_t kAtOnce = 2048;
  static constexpr std::size_t kMostCounts = 1024 * 1024;  // limits the rows if there are many classes

  template <typename Code>
  void AddRows(const Code* codes, const CodedChunk& chunk, std::size_t number, std::size_t width) {
    const std::size_t classes = design.isRegression ? 1 : design.TargetLevels();
    const std::size_t atOnce =
        std::clamp(kMostCounts / std::max(classes, std::size_t{1}), std::size_t{1}, kAtOnce);
    std::vector<std::uint32_t> unknown(atOnce);  // rows that aren't in the tree's sample
    std::vector<std::int32_t> leaves;
    std::vector<std::uint32_t> active;
    std::vector<std::int32_t> counts(design.isRegression ? 0 : atOnce * classes);
    std::vector<std::size_t> counted;  // indices of nonzero counts
    for (std::size_t begin = 0; begin < chunk.rows; begin += atOnce) {
      const std::size_t size = std::min(atOnce, chunk.rows - begin);
      std::vector<Votes> votes(size);
      for (const std::size_t count : counted) counts[count] = 0;
      counted.clear();
      double evaluated = 0, sum = 0;
      for (std::size_t tree = 0; tree < trees.size(); ++tree) {
        const std::vector<std::uint64_t>& known = drawn[tree][number];
        std::size_t count = 0;
        for (std::size_t row = begin; row < begin + size; ++row) {
          unknown[count] = static_cast<std::uint32_t>(row);
          count += ~known[row / 64] >> row % 64 & 1;
        }
        trees[tree].FindLeaves(codes, width, std::span(unknown).first(count), leaves, active);
        for (std::size_t i = 0; i < count; ++i) {
          const std::size_t row = unknown[i], place = row - begin;
          const double truth = TruthOf(chunk, row, codes + row * width),
                       result = trees[tree].PredictionOf(leaves[i]);
          if (IsMissing(truth) || IsMissing(result)) continue;
          Votes& vote = votes[place];
          evaluated += vote.count == 0;
          ++vote.count;
          vote.sum += result;
          if (!design.isRegression) {
            const std::size_t index = place * classes + static_cast<std::size_t>(result);
            if (counts[index] == 0) counted.push_back(index);
            Count(&counts[place * classes], static_cast<std::int32_t>(result), vote.winner);
          }
          const double error = vote.sum / vote.count - truth;
          const double score =
              design.isRegression ? error * error : vote.winner == static_cast<std::int32_t>(truth);
          sum += score - vote.score;
          vote.score = score;
        }
        sums[2 * tree] += evaluated;
        sums[2 * tree + 1] += sum;
      }
    }
  }
  // The winner has most votes; among equals it is the first level.
  static void Count(std::int32_t* counts, std::int32_t level, std::int32_t& winner) {
    ++counts[level];
    if (counts[level] > counts[winner] || (counts[level] == counts[winner] && level < winner)) winner = level;
  }
  template <typename Code>
  double TruthOf(const CodedChunk& chunk, std::size_t row, const Code* code) const {
    if (!design.isRegression || chunk.target.empty()) return static_cast<double>(code[design.target]);
    return chunk.target[row] + design.Shift();
  }

  const TreeDesign& design;
  const std::span<const CodedTree> trees;
  const std::span<const SampledRows> drawn;
  std::vector<double> sums;
};

// Prepares the trees. Each process has those of ItemsOfProcess. It gets the others if it has rows.
Status CodeTrees(RequestContext& ccx, const TreeDesign& design, std::span<const GrownTree> trees,
                 bool hasRows, std::vector<CodedTree>& coded) {
  const TaskGroup processes(ccx.Threads(), &ccx.Grid());
  const ItemRange own = ItemsOfProcess(ccx.Grid(), trees.size());
  std::vector<std::byte> bytes;  // of all trees in their order
  const auto prepare = [&]() -> Status {
    coded.resize(trees.size());
    const std::size_t count = own.end - own.begin;
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), count, count, [&](std::size_t i) {
      coded[own.begin + i] = CodedTree(design, trees[own.begin + i]);
      return Status();
    }));
    if (processes.IsAlone()) return {};
    for (std::size_t i = own.begin; i < own.end; ++i) coded[i].Save(bytes);
    RETURN_IF_FAILED(processes.Gather(bytes));
    if (!hasRows) return {};
    std::span<const std::byte> rest = bytes;
    for (CodedTree& tree : coded) {
      if (!tree.Load(rest)) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  };
  return Agreed(ccx, [&] { return processes.Do(prepare); });
}

}  // namespace

Status FindOutOfBagErrors(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                          std::span<const GrownTree> trees, std::span<const SampledRows> drawn,
                          std::vector<double>& errors) {
  std::vector<double> sums(2 * trees.size());
  std::vector<CodedTree> coded;
  if (!drawn.empty()) RETURN_IF_FAILED(CodeTrees(ccx, design, trees, rows.Size() > 0, coded));
  const auto evaluate = [&]() -> Status {
    if (drawn.empty() || rows.Size() == 0) return {};
    std::vector<OutOfBagEvaluation> parts(rows.chunks.size(), OutOfBagEvaluation(design, coded, drawn));
    const auto add = [&](std::size_t i) {
      parts[i].Add(rows.chunks[i], i, rows.columns);
      return Status();
    };
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), parts.size(), parts.size(), add));
    for (OutOfBagEvaluation& part : parts)
      std::ranges::transform(sums, part.Sums(), sums.begin(), std::plus());
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, evaluate));
  AddOverGrid(ccx.Grid(), sums);
  errors.clear();
  for (std::size_t i = 0; i < sums.size(); i += 2) {
    const double share = sums[i + 1] / sums[i];
    errors.push_back(sums[i] == 0          ? kMissing
                     : design.isRegression ? std::sqrt(std::max(share, 0.0))
                                           : 1 - share);
  }
  return {};
}

}  // namespace zolt
