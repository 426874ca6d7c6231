#include "engines/new_tables/known_rows.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "tables/rows_to_store.h"
#include "threads/pool.h"

namespace zolt {
namespace {

Status WriteRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                 const std::function<void(std::size_t, RowWriter&)>& write, TableFile& file) {
  constexpr std::size_t kMostRows = 4096, kBytes = std::size_t{4} << 20;
  const std::size_t rowsOfBlock = std::clamp(kBytes / layout.RowLength(), std::size_t{1}, kMostRows);
  std::vector<std::shared_ptr<const FileBlock>> blocks((count + rowsOfBlock - 1) / rowsOfBlock);
  const auto writeBlock = [&](std::size_t block) -> Status {
    const std::size_t first = block * rowsOfBlock;
    RowWriter row(layout);
    for (std::size_t i = first; i < std::min(first + rowsOfBlock, count); ++i) write(i, row);
    const std::vector<std::byte> bytes = row.Take();
    return Store(Pack(bytes, file), file, blocks[block]);
  };
  RETURN_IF_FAILED(RunJobs(ccx.Threads(), blocks.size(), blocks.size(), writeBlock));
  for (auto& block : blocks) file.ShareBlock(std::move(block));
  return {};
}

}  // namespace

Status MakeOwnRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                   const std::function<void(std::size_t, RowWriter&)>& write, TemporaryTable& newTable) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable, RowsLike(ccx, ccx.visible)));
  return Agreed(ccx, [&] { return WriteRows(ccx, layout, count, write, *newTable.table->file); });
}

Status MakeKnownRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                     const std::function<void(std::size_t, RowWriter&)>& write, TemporaryTable& newTable) {
  const auto processes = static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1)),
             mine = static_cast<std::size_t>(ccx.Grid().Rank());
  const auto beginOf = [&](std::size_t process) {
    return (count * std::min(process, processes) + processes - 1) / processes;
  };
  const std::size_t begin = beginOf(mine);
  return MakeOwnRows(
      ccx, layout, beginOf(mine + 1) - begin, [&](std::size_t i, RowWriter& row) { write(begin + i, row); },
      newTable);
}

}  // namespace zolt
