/*
 * Moves rows from the last process to the one that keeps them, as one block of records. All
 * processes must make the call together, as they agree on the status before and after the
 * transfer.
 */
#include "results/save.h"

#include <utility>

#include "request/tables.h"

namespace zolt {
namespace {

Status MakeRoom(RequestContext& ccx, std::size_t bytes, RowMemory& rows) {
  // Checked before the memory is taken, so that a limit is reported as a status.
  RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckMemLimit(static_cast<double>(bytes)));
  rows = RowMemory(bytes);
  return {};
}

Status MakeRecords(RequestContext& ccx, const QJTable& table, const ServerTable& temporary, RowMemory& rows) {
  const std::size_t rowLength = temporary.file->RowLength();
  RETURN_IF_FAILED(MakeRoom(ccx, table.Rows() * rowLength, rows));
  WriteRecords(table, 0, table.Rows(), {*temporary.columns, rowLength, *temporary.encoding}, rows.data());
  return {};
}

}  // namespace

Status SaveQJTabToTempTbl(RequestContext& ccx, const QJTable& table, ServerTable& temporary, int target) {
  constexpr int kTag = 0;
  Communicator& grid = ccx.Grid();
  const int source = grid.Size() - 1;
  // A single process is its own holder, whatever the target.
  const int holder = source == 0 ? source : target;
  const bool isSource = grid.Rank() == source;
  const bool isHolder = grid.Rank() == holder;

  std::uint64_t bytes = table.Rows() * temporary.file->RowLength();
  // All processes need the size of the source, so that they return early together or not at all.
  grid.Broadcast(bytes, source);
  if (holder < 0 || bytes == 0) return {};
  RowMemory rows;
  const Status ready = Agreed(ccx, [&] {
    if (isSource) return MakeRecords(ccx, table, temporary, rows);
    return isHolder ? MakeRoom(ccx, bytes, rows) : Status();
  });
  // Nobody sends or receives unless all have their buffers; otherwise one process could wait for
  // another that has failed.
  RETURN_IF_FAILED(ready);
  if (isSource && !isHolder) grid.Send({rows.data(), bytes}, holder, kTag);
  if (isHolder && !isSource) grid.Receive({rows.data(), bytes}, source, kTag);
  return Agreed(ccx,
                [&] { return isHolder ? temporary.file->AddBlockToFile(std::move(rows), bytes) : Status(); });
}

}  // namespace zolt
