#include "engines/new_tables/known_rows.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "workers/pool.h"

namespace zolt {
namespace {

Status WriteRows(RequestContext& ccx, const RowLayout& layout, std::size_t begin, std::size_t end,
                 const std::function<void(std::size_t, RowWriter&)>& write, TableFile& file) {
  constexpr std::size_t kRowsOfABlock = 4096;
  std::vector<std::shared_ptr<const FileBlock>> blocks((end - begin + kRowsOfABlock - 1) / kRowsOfABlock);
  const auto writeBlock = [&](std::size_t block) -> Status {
    const std::size_t first = begin + block * kRowsOfABlock;
    RowWriter row(layout);
    for (std::size_t i = first; i < std::min(first + kRowsOfABlock, end); ++i) write(i, row);
    const std::vector<std::byte> bytes = row.Take();
    RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(bytes.size())));
    blocks[block] = file.MakeBlock(bytes);
    return {};
  };
  RETURN_IF_FAILED(RunJobs(ccx.Workers(), blocks.size(), blocks.size(), writeBlock));
  for (auto& block : blocks) file.ShareBlock(std::move(block));
  return {};
}

}  // namespace

Status MakeKnownRows(RequestContext& ccx, const RowLayout& layout, std::size_t count,
                     const std::function<void(std::size_t, RowWriter&)>& write, TemporaryTable& made) {
  RETURN_IF_FAILED(AddTempTable(ccx, layout, made));
  return Agreed(ccx, [&] {
    const auto holders = static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1)),
               mine = static_cast<std::size_t>(ccx.Grid().Rank());
    if (mine >= holders) return Status();
    const auto beginOf = [&](std::size_t holder) { return (count * holder + holders - 1) / holders; };
    return WriteRows(ccx, layout, beginOf(mine), beginOf(mine + 1), write, *made.table->file);
  });
}

}  // namespace zolt
