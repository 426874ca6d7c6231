#include "engines/trees/growth.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "engines/trees/pruning.h"
#include "engines/trees/tree_grower.h"
#include "request/tables.h"
#include "scan/task_group.h"
#include "tables/memory_left.h"

namespace zolt {
namespace {

// Limits for the parts in which rows are counted.
struct PartLimits {
  std::size_t parts = 1;
  std::size_t cells = std::size_t{1} << 25;  // of all parts
};

// Grows several trees at once, so that they share each synchronization of the processes. Each process counts
// its rows for all columns of the open nodes, and evaluates some of the columns with the counts of all
// processes.
class Growth {
 public:
  Growth(RequestContext& request, const CodedRows& itsRows, std::span<TreeGrower> trees, PartLimits itsLimits,
         bool hasRandom)
      : ccx(request),
        taskGroup(request.Threads(), &request.Grid()),
        rows(itsRows),
        limits(itsLimits),
        isForest(hasRandom) {
    for (TreeGrower& tree : trees) growing.push_back(&tree);
  }

  Status Run() {
    while (!growing.empty()) {
      RETURN_IF_FAILED(Agreed(ccx, [this] { return taskGroup.Do([this] { return Grow(); }); }));
      RETURN_IF_FAILED(Agreed(ccx, [this] { return Finish(); }));
      std::erase_if(growing, [](const TreeGrower* tree) { return tree->OpenNodes() == 0; });
      RETURN_IF_FAILED(checkSocketConnection(ccx));
    }
    return {};
  }

 private:
  // A column that may split an open node of a tree.
  struct Candidate {
    std::size_t tree;
    TreeGrower::Candidate its;
  };

  Status Grow() {
    // Counts: evaluating so few takes less time than sending the results.
    constexpr std::size_t kFew = 10'000;
    RETURN_IF_FAILED(Count());
    const TaskGroup alone(ccx.Threads());
    const TaskGroup& evaluators = sums.size() < kFew ? alone : taskGroup;
    Distribute(static_cast<std::size_t>(evaluators.Size()));
    RETURN_IF_FAILED(AddUpOverGrid(evaluators));
    std::vector<TreeGrower::SplitQuality> qualities(candidates.size());
    RETURN_IF_FAILED(Evaluate(evaluators.Rank(), qualities));
    RETURN_IF_FAILED(evaluators.Agree());
    evaluators.ShareRange(std::span(qualities), firstCandidates);
    for (std::size_t tree = 0, first = 0; tree < growing.size(); ++tree) {
      growing[tree]->Choose(counts[tree], std::span(qualities).subspan(first));
      while (first < candidates.size() && candidates[first].tree == tree) ++first;
    }
    RETURN_IF_FAILED(ShareSplits(evaluators));
    return RunJobs(ccx.Threads(), growing.size(), growing.size(), [this](std::size_t tree) {
      growing[tree]->Split();
      return Status();
    });
  }

  // On a single process, trees with enough open nodes are finished independently of each other. This moment
  // doesn't depend on the number of threads, so that sums are reproducible.
  Status Finish() {
    constexpr std::size_t kSome = 16;
    if (!isForest || ccx.Grid().Size() > 1) return {};
    return RunJobs(ccx.Threads(), growing.size(), growing.size(), [this](std::size_t tree) {
      if (growing[tree]->OpenNodes() > kSome) growing[tree]->Finish();
      return Status();
    });
  }

  // Distributes the candidates evenly by counts.
  void Distribute(std::size_t evaluators) {
    candidates.clear();
    firstCandidates.assign(1, 0);
    firstCounts.assign(1, 0);
    for (std::size_t tree = 0; tree < growing.size(); ++tree) {
      const auto first = static_cast<std::size_t>(counts[tree].data() - sums.data());
      growing[tree]->ForEachCandidate([&](TreeGrower::Candidate its, std::size_t cells) {
        const std::size_t begin = first + cells;
        while (firstCounts.size() <= begin * evaluators / sums.size()) {
          firstCandidates.push_back(candidates.size());
          firstCounts.push_back(begin);
        }
        candidates.push_back({tree, its});
      });
    }
    firstCandidates.resize(evaluators + 1, candidates.size());
    firstCounts.resize(evaluators + 1, sums.size());
  }

  // All processes get the counts of the nodes, and each process those of the columns that it evaluates.
  Status AddUpOverGrid(const TaskGroup& evaluators) {
    std::vector<double> own;
    for (std::size_t tree = 0; !evaluators.IsAlone() && tree < growing.size(); ++tree) {
      const std::span<double> its = counts[tree].first(growing[tree]->NodeCounts());
      own.insert(own.end(), its.begin(), its.end());
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    if (evaluators.IsAlone()) return AddOverGrid(ccx.Grid(), sums), Status();
    AddOverGrid(ccx.Grid(), own);
    evaluators.ReduceScatter(sums, firstCounts);
    for (std::size_t tree = 0, first = 0; tree < growing.size(); ++tree) {
      const std::size_t size = growing[tree]->NodeCounts();
      std::ranges::copy(std::span(own).subspan(first, size), counts[tree].begin());
      first += size;
    }
    return {};
  }

  Status Evaluate(int rank, std::span<TreeGrower::SplitQuality> qualities) {
    const std::size_t begin = firstCandidates[static_cast<std::size_t>(rank)],
                      end = firstCandidates[static_cast<std::size_t>(rank) + 1];
    return RunJobs(ccx.Threads(), end - begin, end - begin, [&](std::size_t i) {
      const auto& [tree, its] = candidates[begin + i];
      qualities[begin + i] = growing[tree]->Evaluate(its, counts[tree]);
      return Status();
    });
  }

  // Broadcasts how the best columns split their nodes.
  Status ShareSplits(const TaskGroup& evaluators) {
    std::vector<std::byte> message;
    const auto rank = static_cast<std::size_t>(evaluators.Rank());
    for (std::size_t i = firstCandidates[rank]; i < firstCandidates[rank + 1]; ++i) {
      const auto& [tree, its] = candidates[i];
      growing[tree]->SerializeSplit(its, counts[tree], message);
    }
    RETURN_IF_FAILED(evaluators.Gather(message));
    std::span<const std::byte> rest = message;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
      const auto& [tree, its] = candidates[i];
      if (!growing[tree]->DeserializeSplit(its, rest)) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }

  // Counts parts of the rows separately. Their number doesn't depend on the number of threads, so sums don't
  // either.
  Status Count() {
    constexpr std::size_t kMostCells = 0x7FFFFFFF;
    for (TreeGrower* const tree : growing) tree->ChooseColumns();
    RETURN_IF_FAILED(MarkBins());
    std::vector<std::size_t> cells;
    for (TreeGrower* const tree : growing) cells.push_back(tree->LayOut());
    const std::size_t most = *std::ranges::max_element(cells);
    if (most >= kMostCells) return ZOLT_E_DTREE_LEVEL_TOO_LARGE;
    const std::size_t parts = std::clamp(limits.cells / most, std::size_t{1}, limits.parts);
    const auto bytes = static_cast<double>(parts * growing.size() * most * sizeof(double));
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(bytes));
    MakeRoom(cells);
    // The first part is counted directly in the result.
    const std::size_t trees = growing.size();
    std::vector<std::vector<double>> further((parts - 1) * trees);
    const auto count = [&](std::size_t job) {
      const std::size_t tree = job % trees, part = job / trees, chunks = rows.chunks.size();
      if (part > 0) further[job - trees].resize(cells[tree]);
      const std::span<double> into = part > 0 ? further[job - trees] : counts[tree];
      if (part == 0) std::ranges::fill(into, 0);
      growing[tree]->Count(chunks * part / parts, chunks * (part + 1) / parts, into);
      return Status();
    };
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), parts * trees, parts * trees, count));
    return parts > 1 ? AddUp(further) : Status();
  }

  // Marks the bins that need cells, for trees whose nodes have become small.
  Status MarkBins() {
    std::vector<std::size_t> begins{0};
    for (TreeGrower* const tree : growing) begins.push_back(begins.back() + tree->LayOutMarks());
    const std::size_t size = begins.back(), chunks = rows.chunks.size();
    if (size == 0) return {};
    RETURN_IF_FAILED(
        TablesOf(ccx).Limit().CheckTemporaryMemory(static_cast<double>(2 * size * sizeof(MarkedBins))));
    std::vector<MarkedBins> marks(size);
    const auto marksOf = [&](std::size_t tree) {
      return std::span(marks).subspan(begins[tree], begins[tree + 1] - begins[tree]);
    };
    const std::size_t jobs = growing.size() * chunks;
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), jobs, jobs, [&](std::size_t job) {
      const std::size_t tree = job % growing.size();
      if (!marksOf(tree).empty()) growing[tree]->Mark(job / growing.size(), marksOf(tree));
      return Status();
    }));
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(marks));
    for (std::size_t tree = 0; tree < growing.size(); ++tree) {
      if (!marksOf(tree).empty()) growing[tree]->TakeMarks(marksOf(tree));
    }
    return {};
  }

  // Allocates the counts of all trees, one after the other. Reuses the memory of the previous level. Spare
  // memory, which takes no pages until it is used, avoids most allocations.
  void MakeRoom(std::span<const std::size_t> cells) {
    constexpr std::size_t kMostSpare = std::size_t{1} << 25;
    const std::size_t size = std::accumulate(cells.begin(), cells.end(), std::size_t{0});
    if (size * sizeof(double) > room.size()) {
      room = {};
      room = RowMemory((size + std::min(size, kMostSpare)) * sizeof(double));
    }
    sums = {reinterpret_cast<double*>(room.data()), size};
    counts.clear();
    for (std::span<double> rest = sums; const std::size_t its : cells) {
      counts.push_back(rest.first(its));
      rest = rest.subspan(its);
    }
  }

  Status AddUp(std::span<const std::vector<double>> further) {
    const std::size_t trees = growing.size(), slices = ccx.Threads().Size();
    return RunJobs(ccx.Threads(), slices * trees, slices, [&](std::size_t job) {
      const std::size_t tree = job / slices, slice = job % slices, size = counts[tree].size();
      for (std::size_t i = size * slice / slices; i < size * (slice + 1) / slices; ++i) {
        double sum = counts[tree][i];
        for (std::size_t list = tree; list < further.size(); list += trees) sum += further[list][i];
        counts[tree][i] = sum;
      }
      return Status();
    });
  }

  RequestContext& ccx;
  const TaskGroup taskGroup;
  const CodedRows& rows;
  const PartLimits limits;
  const bool isForest;
  std::vector<TreeGrower*> growing;
  RowMemory room;                         // in huge pages
  std::span<double> sums;                 // over the rows
  std::vector<std::span<double>> counts;  // of each tree, in `sums`
  std::vector<Candidate> candidates;
  std::vector<std::size_t> firstCandidates, firstCounts;  // of each process, then the end
};

// Counting few values takes less time than adding up more cells. Sums of integers are exact in any order, so
// for these the parts may depend on the number of threads.
PartLimits LimitParts(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows, std::size_t most,
                      bool areWeighted) {
  constexpr std::size_t kFewCells = std::size_t{1} << 20;
  const std::size_t values = rows.Size() * rows.columns, cells = PartLimits{}.cells;
  if (!design.HasWholeCounts() || areWeighted)
    return {most, std::min(cells, std::max(4 * values, kFewCells))};
  return {std::min(most, 2 * ccx.Threads().Size() - 1), std::min(cells, values)};
}

}  // namespace

Status BuildDecisionTree(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                         const TreeOptions& rules, GrownTree& tree) {
  std::vector<TreeGrower> growing;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return growing.emplace_back(design, rules, rows).UseAllRows(), Status(); }));
  const PartLimits limits =
      LimitParts(ccx, design, rows, std::max(rows.chunks.size(), std::size_t{1}), false);
  RETURN_IF_FAILED(Growth(ccx, rows, growing, limits, false).Run());
  return Agreed(ccx, [&] {
    tree = std::move(growing.front().tree);
    PruneDTree(design, rules, tree);
    return Status();
  });
}

Status GrowForestTogether(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                          const TreeOptions& rules, const ForestOptions& forest,
                          std::vector<GrownTree>& trees, std::vector<SampledRows>& drawn) {
  const auto count = static_cast<std::size_t>(forest.trees);
  const auto most =
      ccx.Grid().Maximum(static_cast<std::int64_t>(std::max(2 * ccx.Threads().Size(), std::size_t{16})));
  const PartLimits limits = LimitParts(
      ccx, design, rows, std::max(rows.chunks.size() / count, std::size_t{1}), !forest.weights.empty());
  trees.resize(count);
  drawn.resize(forest.fraction > 0 ? count : 0);
  if (!drawn.empty()) RETURN_IF_FAILED(NumberRows(ccx, design, rows));
  // Trees that grow together share each pass, but their counts must fit into memory, beside the finished
  // trees. Deep trees have counts for nearly each value of each row in the columns that are tried.
  const double values = static_cast<double>(rows.all) * forest.columnsPerNode,
               bytes = values * static_cast<double>(design.CellWidth() * sizeof(double));
  const auto countTogether = [&] {
    if (!design.hasFrequencyBins) return most;
    // Processes on the same machine share its memory.
    const auto sharing = std::ranges::count(ccx.instance.hosts, ccx.instance.grid.ProcessorName());
    const double fitting =
        MemoryLeft(TablesOf(ccx).Limit()) / bytes / static_cast<double>(std::max(sharing, std::ptrdiff_t{1}));
    return ccx.Grid().Minimum(fitting < static_cast<double>(most) ? static_cast<std::int64_t>(fitting)
                                                                  : most);
  };
  for (std::size_t begin = 0, size; begin < count; begin += size) {
    size = std::min(static_cast<std::size_t>(std::max(countTogether(), std::int64_t{1})), count - begin);
    std::vector<TreeGrower> growing;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t i = 0; i < size; ++i) growing.emplace_back(design, rules, rows);
      return RunJobs(ccx.Threads(), size, size, [&](std::size_t i) {
        const std::uint64_t seed = forest.seed + begin + i;
        if (drawn.empty() || rows.Size() == 0) {
          growing[i].UseAllRows();
        } else {
          growing[i].DrawRows(forest, seed, drawn[begin + i]);
        }
        growing[i].DrawColumns(forest, seed);
        return Status();
      });
    }));
    RETURN_IF_FAILED(Growth(ccx, rows, growing, limits, true).Run());
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      return RunJobs(ccx.Threads(), size, size, [&](std::size_t i) {
        trees[begin + i] = std::move(growing[i].tree);
        PruneDTree(design, rules, trees[begin + i]);
        return Status();
      });
    }));
  }
  return {};
}

}  // namespace zolt
