// Deletes, restores and purges rows.
#include <algorithm>
#include <atomic>
#include <vector>

#include "actions/changes/wire.h"
#include "engines/new_tables/change.h"
#include "request/grants.h"
#include "request/reply.h"
#include "request/wire.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

// Numbers of rows by their new mark, and of rows whose mark has changed.
struct Counts {
  std::atomic<std::int64_t> live = 0, deleted = 0, purged = 0, changed = 0;

  void Add(const TableFile::Place& place) {
    live += place.LiveRows();
    deleted += place.block->rows - place.LiveRows();
  }
  void Add(const std::vector<RowMark>& marks) {
    live += std::ranges::count(marks, RowMark::Live);
    deleted += std::ranges::count(marks, RowMark::Deleted);
    purged += std::ranges::count(marks, RowMark::Purged);
  }
};

// Computes the new mark of a selected row.
class Marker {
 public:
  explicit Marker(const RequestContext& ccx)
      : mode(static_cast<DeleteMode>(ccx.header.actionCount)), hasClause(!ccx.visible.where.empty()) {}

  RowMark operator()(RowMark mark) const {
    switch (mode) {
      case DeleteMode::Restore: return mark == RowMark::Deleted ? RowMark::Live : mark;
      // Without a clause, purges only rows that were deleted before, never the whole table.
      case DeleteMode::Purge: return hasClause || mark == RowMark::Deleted ? RowMark::Purged : mark;
      case DeleteMode::Delete: break;
    }
    return RowMark::Deleted;
  }
  bool ChangesLiveRows() const { return (*this)(RowMark::Live) != RowMark::Live; }

 private:
  const DeleteMode mode;
  const bool hasClause;
};

// Marks the selected rows of a block, and removes purged ones.
class BlockMarker final : public BlockChanger {
 public:
  BlockMarker(const RequestContext& ccx, const RowSource& source, Counts& total)
      : file(*ccx.visible.table->file), marker(ccx), reader(source), counts(total) {}

  Status Change(TableFile::Place& place) override {
    std::vector<RowMark> marks;  // empty if no mark changes, as in most blocks
    if (place.marks || marker.ChangesLiveRows()) RETURN_IF_FAILED(Mark(place, marks));
    if (marks.empty()) {
      counts.Add(place);
      return {};
    }
    counts.Add(marks);
    if (std::ranges::count(marks, RowMark::Purged)) return DropPurgedRows(*place.block, marks, file, place);
    place.marks = RowMarks::Of(std::move(marks));
    return {};
  }

 private:
  Status Mark(const TableFile::Place& place, std::vector<RowMark>& marks) {
    TableFile::Place all = place;  // including deleted rows
    all.marks = nullptr;
    std::int64_t changed = 0;
    RETURN_IF_FAILED(reader.Open({&all, 0, all.block->rows}));
    while (const SelectedRows* rows = reader.Next()) {
      if (marks.empty() && rows->Size() > 0) marks = place.CopyMarks();
      for (std::size_t i = 0; i < rows->Size(); ++i) {
        RowMark& mark = marks[static_cast<std::size_t>(rows->Number(i) - all.firstRow)];
        const RowMark next = marker(mark);
        changed += next != mark;
        mark = next;
      }
    }
    if (changed == 0) marks.clear();
    counts.changed += changed;
    return {};
  }

  const TableFile& file;
  const Marker marker;
  RowReader reader;
  Counts& counts;
};

Status MarkRows(RequestContext& ccx, ServerTable& next, Counts& counts) {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
  const auto begin = [&](PoolThread&) { return std::make_unique<BlockMarker>(ccx, source, counts); };
  return ChangeBlocks(ccx.Threads(), ccx.visible, begin, next);
}

// If row permissions hide rows, the client only gets the numbers of rows that it has changed.
void HideTotals(DeleteMode mode, QJPLIM_DELETEROWS& result) {
  result.rows = result.changed + result.restored;
  result.live = mode == DeleteMode::Restore ? result.rows : 0;
  result.deleted = mode == DeleteMode::Delete ? result.rows : 0;
  result.purged = mode == DeleteMode::Purge ? result.rows : 0;
}

}  // namespace

Status DeleteTheRows(RequestContext& ccx) {
  const auto next = std::make_shared<ServerTable>(*ccx.visible.table);
  Counts here;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MarkRows(ccx, *next, here); }));
  QJPLIM_DELETEROWS result{};
  result.live = ccx.Grid().Sum(here.live);
  result.deleted = ccx.Grid().Sum(here.deleted);
  result.purged = ccx.Grid().Sum(here.purged);
  result.rows = result.live + result.deleted + result.purged;
  const std::int64_t changed = ccx.Grid().Sum(here.changed);
  const auto mode = static_cast<DeleteMode>(ccx.header.actionCount);
  (mode == DeleteMode::Restore ? result.restored : result.changed) = changed;
  if (HidesRows(ccx.visible)) HideTotals(mode, result);
  next->purges += mode == DeleteMode::Purge;
  if (changed > 0) {
    RETURN_IF_FAILED(PublishRows(ccx, next));
    if (mode == DeleteMode::Purge) next->identity->orders.Clear();  // these refer to the rows, too
  }

  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{1});
  ccx.client.Write(result);
  return {};
}

}  // namespace zolt
