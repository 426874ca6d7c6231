// Grows the lower levels of a tree in one process. The rows of a node are contiguous, and are counted for one
// column after another, so that all counts stay in the cache.
#include <algorithm>
#include <bit>
#include <iterator>
#include <limits>
#include <numeric>
#include <set>
#include <utility>

#include "engines/trees/tree_grower.h"
#include "host/api/interruption.h"

namespace zolt {

template <typename Code>
class TreeGrower::NodeByNode {
 public:
  explicit NodeByNode(TreeGrower& itsGrower) : grower(itsGrower), design(itsGrower.design) {
    std::size_t most = 0;
    for (std::size_t column = 0; column < design.columns.size(); ++column) {
      if (design.HasRanges(column)) most = std::max(most, design.columns[column].Levels());
    }
    cells.resize(most * design.CellWidth());
    marks.resize(most > 0 ? WordsFor(most) : 0);
    CollectRows();
  }

  void Run() {
    while (!next.empty()) {
      while (!next.empty()) {
        const PendingNode pending = std::move(next.back());
        next.pop_back();
        Grow(pending);
      }
      TryAgain();
    }
    grower.open.clear();  // a last node that no column could split
  }

 private:
  struct Row {
    std::uint32_t row;
    std::uint16_t chunk;
    std::uint8_t drawn;
  };
  struct CountedRow {
    const Code* codes;
    double weight, number;
    std::size_t place;  // of its class in a cell
  };

  // An open node with its rows.
  struct PendingNode {
    OpenNode node;
    std::int32_t level;
    std::size_t begin, end;
  };

  // Checks the memory limit before a buffer grows.
  template <typename Item>
  static void MakeRoom(AreaVector<Item>& buffer, std::size_t count) {
    buffer.clear();
    if (count <= buffer.capacity()) return;
    CheckInterruption(count * sizeof(Item));
    buffer.reserve(count);
  }

  const Code* CodesOf(const Row& row) const { return codes[row.chunk] + row.row * grower.coded.columns; }

  void CollectRows() {
    grower.MoveRows();
    std::vector<std::size_t> begins(grower.open.size() + 1);
    for (const OpenRows& chunk : grower.chunks) {
      for (const std::int32_t openNode : chunk.places) ++begins[static_cast<std::size_t>(openNode) + 1];
    }
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    MakeRoom(rows, begins.back());
    rows.resize(begins.back());
    for (std::size_t i = 0; i < grower.open.size(); ++i) {
      next.push_back({std::move(grower.open[i]), grower.level, begins[i], begins[i + 1]});
    }
    for (std::size_t i = 0; i < grower.chunks.size(); ++i) {
      const OpenRows chunk = std::exchange(grower.chunks[i], {});
      codes.push_back(std::get<std::vector<Code>>(grower.coded.chunks[i].codes).data());
      for (std::size_t k = 0; k < chunk.rows.size(); ++k) {
        rows[begins[static_cast<std::size_t>(chunk.places[k])]++] = {
            chunk.rows[k], static_cast<std::uint16_t>(i), chunk.drawn[k]};
      }
    }
  }

  void Grow(const PendingNode& pending) {
    grower.level = pending.level;
    grower.open.assign(1, pending.node);
    OpenNode& openNode = grower.open.front();
    grower.ChooseColumns();
    effort.Spend((pending.end - pending.begin) * (1 + openNode.tried.size()));
    ReadRows(std::span(rows).subspan(pending.begin, pending.end - pending.begin));
    Choose(openNode);
    const std::size_t nodes = grower.tree.nodes.size();
    grower.SplitNodes();
    if (grower.open.empty()) return;
    if (grower.tree.nodes.size() == nodes) {
      retried.push_back({std::move(grower.open.front()), pending.level + 1, pending.begin, pending.end});
      return;
    }
    splitLevels.insert(pending.level);
    MoveRows(pending);
  }

  // Nodes that no column could split try other columns on the next level, if any node was split on this one.
  void TryAgain() {
    std::int32_t level = std::numeric_limits<std::int32_t>::max();
    for (const PendingNode& pending : retried) level = std::min(level, pending.level);
    if (!splitLevels.contains(level - 1)) return;
    const auto first = std::partition(retried.begin(), retried.end(),
                                      [&](const PendingNode& pending) { return pending.level != level; });
    std::move(first, retried.end(), std::back_inserter(next));
    retried.erase(first, retried.end());
  }

  void ReadRows(std::span<const Row> ofNode) {
    const std::vector<double>& weights = grower.forest->weights;
    const std::size_t targetLevels = grower.targetLevels;
    own.assign(1 + targetLevels + kSums, 0);
    MakeRoom(counted, ofNode.size());
    for (std::size_t i = 0; i < ofNode.size(); ++i) {
      if (i + kRowsAhead < ofNode.size()) __builtin_prefetch(CodesOf(ofNode[i + kRowsAhead]));
      const Row& row = ofNode[i];
      const Code* const its = CodesOf(row);
      const std::size_t target = its[design.target];
      const std::vector<double>& numbers = grower.coded.chunks[row.chunk].target;
      const double weight = weights.empty() ? row.drawn : row.drawn * weights[target],
                   number = numbers.empty() ? static_cast<double>(target) : numbers[row.row];
      ++own[0];
      own[1 + target] += weight;
      if (!numbers.empty() && !IsMissing(number)) AddNumber(number, weight, &own[1 + targetLevels]);
      if (design.isRegression && IsMissing(number)) continue;
      counted.push_back({its, weight, number, PlaceOf(grower.open.front(), target)});
    }
  }
  void Add(const CountedRow& row, double* cell) const {
    design.isRegression ? AddNumber(row.number, row.weight, cell) : void(cell[row.place] += row.weight);
  }

  void Choose(OpenNode& openNode) {
    openNode.counts = 0;
    qualities.clear();
    for (TriedColumn& tried : openNode.tried) {
      qualities.push_back(design.HasRanges(tried.column) ? EvaluateRanges(openNode, tried)
                                                         : EvaluateLevels(openNode, tried));
    }
    grower.ChooseBest(openNode, own, qualities);
    if (openNode.best != kNoColumn) {
      TriedColumn& best = openNode.tried[openNode.best];
      grower.ApplyBestSplit(openNode, grower.BranchesOf(best), std::move(best.binOf), best.bins);
    }
    std::erase_if(openNode.tried, [](const TriedColumn& tried) { return !tried.found; });
  }

  // Reads and clears only bins with rows, because small nodes have few of them.
  SplitQuality EvaluateRanges(const OpenNode& openNode, TriedColumn& tried) {
    const std::size_t width = tried.width;
    for (const CountedRow& row : counted) {
      const std::size_t bin = row.codes[tried.column];
      marks[bin / MarkedBins::kBins] |= std::uint64_t{1} << bin % MarkedBins::kBins;
      Add(row, &cells[bin * width]);
    }
    found.clear();
    for (std::size_t word = 0; word < marks.size(); ++word) {
      for (std::uint64_t bits = std::exchange(marks[word], 0); bits != 0; bits &= bits - 1) {
        const std::size_t bin = word * MarkedBins::kBins + static_cast<std::size_t>(std::countr_zero(bits));
        tried.withRows.push_back(static_cast<std::int32_t>(bin));
        for (std::size_t i = 0; i < width; ++i) found.push_back(std::exchange(cells[bin * width + i], 0));
      }
    }
    return grower.Evaluate(openNode, tried, found);
  }
  SplitQuality EvaluateLevels(const OpenNode& openNode, TriedColumn& tried) {
    tried.cells = 0;
    found.assign(grower.CellsOf(tried), 0);
    if (tried.present) {  // faster than a search for each row
      placeOf.resize(std::max(placeOf.size(), design.columns[tried.column].Levels()));
      for (std::uint32_t i = 0; i < tried.present->size(); ++i) placeOf[LevelOf(tried, i)] = i;
    }
    for (const CountedRow& row : counted) {
      const std::size_t level = row.codes[tried.column];
      Add(row, &found[(tried.present ? placeOf[level] : level) * tried.width]);
    }
    if (grower.HasManyLevels(tried.column)) {
      tried.found = std::make_shared<const SomeLevels>(grower.FindPresent(tried, found));
    }
    return grower.Evaluate(openNode, tried, found);
  }

  // Makes the rows of each child contiguous.
  void MoveRows(const PendingNode& pending) {
    const RowRouting& routing = grower.routings.front();
    std::vector<std::size_t> begins(grower.open.size() + 1);
    MakeRoom(moved, pending.end - pending.begin);
    moved.assign(rows.begin() + static_cast<std::ptrdiff_t>(pending.begin),
                 rows.begin() + static_cast<std::ptrdiff_t>(pending.end));
    MakeRoom(places, moved.size());
    for (const Row& row : moved) {
      places.push_back(routing.places[CodesOf(row)[routing.column]]);
      if (places.back() >= 0) ++begins[static_cast<std::size_t>(places.back()) + 1];
    }
    begins.front() = pending.begin;
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    for (std::size_t i = 0; i < grower.open.size(); ++i) {
      next.push_back({std::move(grower.open[i]), pending.level + 1, begins[i], begins[i + 1]});
    }
    for (std::size_t i = 0; i < moved.size(); ++i) {
      if (places[i] >= 0) rows[begins[static_cast<std::size_t>(places[i])]++] = moved[i];
    }
  }

  TreeGrower& grower;
  const TreeDesign& design;
  std::vector<const Code*> codes;  // by chunk
  AreaVector<Row> rows;
  std::vector<PendingNode> next, retried;
  std::set<std::int32_t> splitLevels;
  Effort effort;

  // Buffers for one node:
  AreaVector<Row> moved;
  AreaVector<std::int32_t> places;
  AreaVector<CountedRow> counted;
  std::vector<double> own;
  std::vector<SplitQuality> qualities;
  // Buffers for one of its columns:
  std::vector<double> cells, found;
  std::vector<std::uint64_t> marks;    // bins with rows
  std::vector<std::uint32_t> placeOf;  // of each level, in the list of those that the node can have
};

void TreeGrower::Finish() {
  if (coded.chunks.empty()) return;
  std::visit([this]<typename Code>(const std::vector<Code>&) { NodeByNode<Code>(*this).Run(); },
             coded.chunks.front().codes);
}

}  // namespace zolt
