/*
 * Narrows a table to the rows whose groups are selected by giving its blocks new row marks.
 * Threads first mark the rows of one block after another; then a second file is built from the
 * existing blocks and these marks. It replaces the file in `visible` only at the end, once the
 * processes have agreed on success.
 */
#include "groups/selected_group_rows.h"

#include <algorithm>
#include <atomic>

#include "groups/thread_groups.h"
#include "request/body.h"
#include "request/tables.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

using Marks = std::vector<std::shared_ptr<const RowMarks>>;

// Creates the row marks of each block, in which rows of other groups count as deleted.
Status MarkRows(RequestContext& ccx, const GroupBy& groupBy, const VisibleTable& visible, Marks& marks) {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
  const std::span<const TableFile::Place> places = visible.file->Blocks();
  marks.resize(places.size());
  // Hands each block number to a single thread, so threads write different elements of `marks` and
  // need no lock. The resize above must therefore come first.
  std::atomic<std::size_t> next = 0;
  return ccx.Threads().Run([&](PoolThread& thread) -> Status {
    RowReader reader(source);
    ThreadGroups groups(groupBy.keys, 1, groupBy.chosen.get());
    std::uint32_t ofRows[SelectedRows::kMost];
    for (std::size_t i; (i = next++) < places.size();) {
      const TableFile::Place& place = places[i];
      // Starts with all rows deleted, because the reader doesn't return rows that are already
      // hidden: they never reach the loop below and must stay hidden.
      std::vector<RowMark> ofBlock(static_cast<std::size_t>(place.block->rows), RowMark::Deleted);
      RETURN_IF_FAILED(reader.Open({&place, 0, place.block->rows}));
      while (const SelectedRows* rows = reader.Next()) {
        if (thread.MustStop()) return {};
        groups.Find(*rows, ofRows);
        for (std::size_t row = 0; row < rows->Size(); ++row) {
          if (ofRows[row] == kNoGroup) continue;
          // Marks are counted from the start of the block: with firstRow 5000, row number 5003
          // sets mark 3.
          ofBlock[static_cast<std::size_t>(rows->Number(row) - place.firstRow)] = RowMark::Live;
        }
      }
      marks[i] = RowMarks::Of(std::move(ofBlock));
    }
    return {};
  });
}

}  // namespace

bool SelectsGroups(const RequestContext& ccx) {
  return ccx.body.groups && !ccx.body.groups->tableName.empty();
}

Status KeepSelectedGroups(RequestContext& ccx, const GroupBy& groupBy, VisibleTable& visible) {
  std::shared_ptr<TableFile> selected;
  const Status made = Agreed(ccx, [&] {
    Marks marks;
    RETURN_IF_FAILED(MarkRows(ccx, groupBy, visible, marks));
    const TableFile& file = *visible.file;
    selected = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
    for (std::size_t i = 0; i < marks.size(); ++i) {
      const TableFile::Place& place = file.Blocks()[i];
      selected->ShareBlock(place.block, marks[i], place.numbers);
    }
    return Status();
  });
  // After a failure, `visible` still has its old file.
  RETURN_IF_FAILED(made);
  FinishFile(ccx, *selected);
  visible.file = selected;
  return {};
}

}  // namespace zolt
