#include "engines/new_tables/in_row_order.h"

#include <span>
#include <vector>

#include "runtime/process/agree.h"
#include "tables/row_ranges.h"

namespace zolt {
namespace {

// Consecutive rows of this process, and the processes with the rows before and after them.
struct LocalRun {
  std::int64_t rows;
  int before = -1, next = -1;  // -1: none, or this process
};

// Collective.
std::vector<LocalRun> FindRuns(Communicator& grid, const TableFile& file) {
  std::vector<LocalRun> runs;
  const std::vector<PlacedRowRange> order = OrderRowRanges(grid, RowRangesOf(file, CountedRows::All));
  for (std::size_t i = 0; i < order.size(); ++i) {
    if (order[i].owner != grid.Rank()) continue;
    LocalRun& run = runs.emplace_back(LocalRun{order[i].rows});
    if (i > 0 && order[i - 1].owner != grid.Rank()) run.before = order[i - 1].owner;
    if (i + 1 < order.size() && order[i + 1].owner != grid.Rank()) run.next = order[i + 1].owner;
  }
  return runs;
}

// Waits for the state after the previous rows, processes the next ones, and passes the new state on. A
// process that has failed passes an empty message on, so that no other process waits forever. A process that
// only learns of the failure reports no status of its own; all agree on the status later.
Status TakeTurns(Communicator& grid, const TableFile& file, std::span<const LocalRun> runs, Status status,
                 OrderedBlockProcessor* processor) {
  constexpr int kTag = 0;
  std::vector<std::byte> message;
  std::size_t next = 0;  // block
  bool continues = true;
  for (const LocalRun& run : runs) {
    if (run.before >= 0) {
      KeepFirst(status, ReceiveWhole(grid, message, run.before, kTag));
      continues &= !message.empty();
    }
    std::string state;  // preceded by a mark, since an empty message means failure
    const auto processRun = [&]() -> Status {
      if (run.before >= 0) {
        processor->RestoreState({reinterpret_cast<const char*>(message.data()) + 1, message.size() - 1});
      }
      for (std::int64_t rows = run.rows; rows > 0; ++next) {
        rows -= file.Blocks()[next].block->rows;
        RETURN_IF_FAILED(processor->Process(next));
      }
      state = '+' + processor->SaveState();
      return {};
    };
    if (status.Ok() && continues) status = Attempt(processRun);
    if (run.next >= 0) SendWhole(grid, std::as_bytes(std::span(state)), run.next, kTag);
  }
  return status;
}

}  // namespace

Status ProcessInRowOrder(
    RequestContext& ccx, const TableFile& file,
    const std::function<Status(PoolThread& thread, std::unique_ptr<OrderedBlockProcessor>& processor)>&
        begin) {
  const std::vector<LocalRun> runs = FindRuns(ccx.Grid(), file);
  bool hasBegun = false;
  const Status status = Attempt([&] {
    return ccx.Threads().Run(1, [&](PoolThread& thread) {
      std::unique_ptr<OrderedBlockProcessor> processor;
      const Status begun = Attempt([&] { return begin(thread, processor); });
      hasBegun = true;
      return TakeTurns(ccx.Grid(), file, runs, begun, processor.get());
    });
  });
  return hasBegun ? status : TakeTurns(ccx.Grid(), file, runs, status, nullptr);
}

}  // namespace zolt
