// Growth of random forests. On a grid, each worker process usually grows some of the trees alone, from the
// rows of all. This takes much less time and memory than growing them together, because deep in a tree there
// are more counts to exchange than rows.
#include <algorithm>
#include <cmath>
#include <memory>

#include "engines/trees/growth.h"
#include "engines/trees/tree_grower.h"
#include "request/single_process_context.h"
#include "request/tables.h"
#include "runtime/process/process_items.h"
#include "scan/task_group.h"
#include "sparse/move_records.h"
#include "tables/reserved_memory.h"

namespace zolt {
namespace {

std::size_t BytesOf(const CodedRows& rows) {
  std::size_t bytes = 0;
  for (const CodedChunk& chunk : rows.chunks) {
    std::visit([&](const auto& codes) { bytes += std::span(codes).size_bytes(); }, chunk.codes);
    bytes += std::span(chunk.target).size_bytes();
  }
  return bytes;
}

// Grows some of the trees in each process, without the others. The last process gets all trees.
class LoneGrowth {
 public:
  LoneGrowth(RequestContext& request, const TreeDesign& itsDesign, const CodedRows& itsRows,
             const TreeOptions& itsRules, const ForestOptions& itsForest)
      : ccx(request), design(itsDesign), rows(itsRows), rules(itsRules), forest(itsForest) {}

  // Returns whether to do so: if the trees may have more counts than rows, and if all rows fit into the
  // memory of each process that gets trees. Processes on the same machine share its memory.
  bool IsBetter() {
    constexpr std::size_t kToGrow = 128;  // bytes for each row, to number it and to grow a tree
    if (grid.Size() == 1) return false;
    const auto count = static_cast<std::size_t>(grid.Sum(static_cast<std::int64_t>(rows.Size()))),
               bytes = static_cast<std::size_t>(grid.Sum(static_cast<std::int64_t>(BytesOf(rows))));
    if (MostCounts(static_cast<double>(count)) < static_cast<double>(count)) return false;
    const Status status =
        room.Reserve(TablesOf(ccx).Limit(), own.begin < own.end ? bytes + count * kToGrow : 0);
    const bool isBetter = grid.Minimum(status.Ok()) == 1;
    if (!isBetter) room.Release();
    return isBetter;
  }

  Status Run(std::vector<GrownTree>& trees) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return all = rows, Status(); }));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      const TaskGroup processes(ccx.Threads(), &grid);
      return processes.Do([&] { return GatherRows(processes); });
    }));
    room.Release();  // from here on, each step checks the limit itself
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      trees.resize(static_cast<std::size_t>(forest.trees));
      return own.begin < own.end ? Grow(std::span(trees).subspan(own.begin)) : Status();
    }));
    all = {};
    return SendToLast(trees);
  }

 private:
  // Estimates the number of counts in the lowest level of a tree.
  double MostCounts(double allRows) const {
    std::size_t levels = 0;
    for (const TreeColumn& column : design.columns) levels = std::max(levels, column.Levels());
    const double nodes =
        std::min(std::pow(rules.split.mostBranches, rules.mostLevels - 1), allRows / rules.split.leastRows);
    return nodes * forest.columnsPerNode * static_cast<double>(levels * design.CellWidth());
  }

  // Adds the rows of the other processes to `all`, or removes all rows if this process gets no trees.
  Status GatherRows(const TaskGroup& processes) {
    const std::vector<ItemRange> treesOf = GatherOverGrid(grid, own);
    const std::size_t type = all.chunks.empty() ? 0 : all.chunks.front().codes.index();
    CodedChunk none;
    switch (grid.Maximum(static_cast<std::int64_t>(type))) {
      case 1: none.codes.emplace<1>(); break;
      case 2: none.codes.emplace<2>(); break;
      default: break;
    }
    all.chunks.resize(static_cast<std::size_t>(grid.Maximum(std::ssize(all.chunks))), none);
    for (CodedChunk& chunk : all.chunks) {
      const auto gather = [&](auto& codes) {
        const Status status = Gather(processes, treesOf, codes);
        chunk.rows = codes.size() / all.columns;
        return status;
      };
      RETURN_IF_FAILED(std::visit(gather, chunk.codes));
      RETURN_IF_FAILED(Gather(processes, treesOf, chunk.target));
    }
    return {};
  }

  // Concatenates the values of all processes, for those that get trees.
  template <typename Value>
  Status Gather(const TaskGroup& processes, std::span<const ItemRange> treesOf,
                std::vector<Value>& values) const {
    RETURN_IF_FAILED(processes.Agree());
    const std::vector<std::size_t> begins = processes.BeginsOf(values.size());
    std::vector<Value> found(own.begin < own.end ? begins.back() : 0);
    std::vector<Communicator::Bytes> out(treesOf.size());
    std::vector<Communicator::Room> in(treesOf.size());
    for (std::size_t i = 0; i < treesOf.size(); ++i) {
      if (treesOf[i].begin < treesOf[i].end) out[i] = std::as_bytes(std::span(values));
      if (found.empty()) continue;
      in[i] = std::as_writable_bytes(std::span(found).subspan(begins[i], begins[i + 1] - begins[i]));
    }
    RETURN_IF_FAILED(processes.Exchange(out, in));
    values = std::move(found);
    return {};
  }

  Status Grow(std::span<GrownTree> trees) {
    const std::unique_ptr<RequestContext> alone = MakeSingleProcessContext(ccx);
    ForestOptions some = forest;
    some.trees = static_cast<std::int32_t>(own.end - own.begin);
    some.seed += own.begin;
    std::vector<GrownTree> grown;
    std::vector<SampledRows> drawn;
    const Status status = GrowForestTogether(*alone, design, all, rules, some, grown, drawn);
    if (status.Failed() && alone->journal->HasMessages()) {
      ccx.journal->Message(StatusLevel::Error, alone->journal->Lines().front().text);
    }
    std::ranges::move(grown, trees.begin());
    return status;
  }

  // Sends one tree of each process at a time, which limits the memory for messages.
  Status SendToLast(std::span<GrownTree> trees) {
    const auto members = static_cast<std::size_t>(grid.Size());
    const std::int64_t turns = grid.Maximum(static_cast<std::int64_t>(own.end - own.begin));
    for (std::size_t next = own.begin; next < own.begin + static_cast<std::size_t>(turns); ++next) {
      std::vector<std::vector<std::byte>> messages(members);
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        if (next >= own.end) return Status();
        Append(messages.back(), std::uint64_t{next});
        trees[next].Save(design, messages.back());
        return Status();
      }));
      RETURN_IF_FAILED(ExchangeLists(grid, messages));
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        return RunJobs(ccx.Threads(), members, members, [&](std::size_t i) -> Status {
          std::span<const std::byte> message = messages[i];
          std::uint64_t tree;
          if (message.empty()) return {};
          const bool isWhole =
              TakeValue(message, tree) && tree < trees.size() && trees[tree].Load(design, message);
          return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
        });
      }));
    }
    return {};
  }

  RequestContext& ccx;
  const TreeDesign& design;
  const CodedRows& rows;
  const TreeOptions& rules;
  const ForestOptions& forest;
  Communicator& grid = ccx.Grid();
  const ItemRange own = ItemsOfProcess(grid, static_cast<std::size_t>(forest.trees));
  ReservedMemory room;  // for `all` and the growth
  CodedRows all;        // rows of all processes
};

}  // namespace

Status BuildRandomForest(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                         const TreeOptions& rules, const ForestOptions& forest, std::vector<GrownTree>& trees,
                         std::vector<SampledRows>& drawn) {
  LoneGrowth growth(ccx, design, rows, rules, forest);
  if (!growth.IsBetter()) return GrowForestTogether(ccx, design, rows, rules, forest, trees, drawn);
  RETURN_IF_FAILED(growth.Run(trees));
  drawn.resize(forest.fraction > 0 ? trees.size() : 0);
  if (drawn.empty()) return {};
  // Each process needs the samples of its own rows for all trees.
  RETURN_IF_FAILED(NumberRows(ccx, design, rows));
  return Agreed(ccx, [&] {
    return RunJobs(ccx.Threads(), drawn.size(), drawn.size(), [&](std::size_t i) {
      TreeGrower(design, rules, rows).DrawRows(forest, forest.seed + i, drawn[i]);
      return Status();
    });
  });
}

}  // namespace zolt
