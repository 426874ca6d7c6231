#include "engines/new_tables/repartition.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "engines/new_tables/copy.h"
#include "engines/new_tables/row_distributor.h"
#include "engines/new_tables/shuffle.h"
#include "groups/group_by.h"
#include "request/compressed_results.h"
#include "request/copied_columns.h"
#include "request/order_by.h"
#include "tables/unpadded_rows.h"

namespace zolt {
namespace {

bool IsMissing(const KeyColumn& key, const SelectedRows& rows, std::size_t i) {
  const char* const value = (key.place.isComputed ? rows.Computed(i) : rows.Row(i)) + key.place.offset;
  if (key.place.isText) {
    return std::all_of(value, value + key.place.length, [](char character) { return character == ' '; });
  }
  double number;
  std::memcpy(&number, value, sizeof number);
  return std::isnan(number);
}

// Rows that are only referenced until their new order is known, together with their computed values.
class RowsInPlace final : public ViewRows {
 public:
  RowsInPlace(const RowMap& itsMap, std::size_t itsComputedLength)
      : map(itsMap), computedLength(itsComputedLength) {}

  std::size_t ReferenceLength() const { return sizeof(char*) + computedLength; }

  void Refer(const char* row, const char* computed, std::byte* reference) const {
    std::memcpy(reference, &row, sizeof row);
    if (computedLength > 0) std::memcpy(reference + sizeof row, computed, computedLength);
  }

  // Rows may be anywhere in memory, so they are prefetched.
  void Fill(const FileBlock& block, std::byte* rows) const override {
    constexpr std::size_t kLine = 64, kAhead = 32;
    const std::byte* reference = block.stored.data();
    const std::byte* const end = reference + static_cast<std::size_t>(block.rows) * ReferenceLength();
    const std::byte* ahead = reference;
    for (; reference < end; reference += ReferenceLength()) {
      for (; ahead < end && ahead <= reference + kAhead * ReferenceLength(); ahead += ReferenceLength()) {
        __builtin_prefetch(RowOf(ahead));
        __builtin_prefetch(RowOf(ahead) + kLine);
      }
      const char* const computed = reinterpret_cast<const char*>(reference) + sizeof(char*);
      map.MakeRow(RowOf(reference), computed, reinterpret_cast<char*>(rows));
      rows += map.RowLength();
    }
  }

 private:
  static const char* RowOf(const std::byte* reference) {
    const char* row;
    std::memcpy(&row, reference, sizeof row);
    return row;
  }

  const RowMap map;
  const std::size_t computedLength;  // of the computed values that are needed
};

// Skips rows with missing keys. With a view only references are created.
class RowsWithKeys final : public RowMaker {
 public:
  RowsWithKeys(const std::vector<KeyColumn>& itsKeys, const RowMap& itsMap, const RowsInPlace* itsView)
      : map(itsMap), view(itsView), length(view ? view->ReferenceLength() : map.RowLength()) {
    std::ranges::copy_if(itsKeys, std::back_inserter(keys),
                         [](const KeyColumn& key) { return !key.keepsMissing; });
  }

  Status Make(const SelectedRows& rows, NewRows& made) override {
    std::byte* target;
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    std::size_t left = rows.Size();
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (std::ranges::any_of(keys, [&](const KeyColumn& key) { return IsMissing(key, rows, i); })) continue;
      const char* const computed = rows.computed ? rows.Computed(i) : nullptr;
      view ? view->Refer(rows.Row(i), computed, target)
           : map.MakeRow(rows.Row(i), computed, reinterpret_cast<char*>(target));
      target += length;
      --left;
    }
    made.Drop(left);
    return {};
  }

 private:
  const RowMap& map;
  const RowsInPlace* const view;
  const std::size_t length;
  std::vector<KeyColumn> keys;
};

Status AddOrder(RequestContext& ccx, const VisibleTable& visible, const OrderBy& wanted,
                CopiedColumns& copied, Text& order) {
  for (std::size_t i = 0; i < wanted.names.size(); ++i) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, visible, wanted.names[i], column));
    RETURN_IF_FAILED(copied.Add(visible, *column));
    ((order += wanted.directions[i] != 0 ? U'-' : U'+') += column->name) += U'\0';
  }
  return {};
}

// The layout of the new table, with the columns by which it is partitioned and ordered.
struct CopyPlan {
  explicit CopyPlan(RequestContext& ccx) : copied(ccx) {}

  CopiedColumns copied;
  Text partitionBy, orderBy;
};

Status MakeCopyPlan(RequestContext& ccx, const VisibleTable& visible, const Repartitioning& plan,
                    CopyPlan& copyPlan) {
  const std::vector<FormattedColumn>& keys = plan.groupBy.columns;
  for (const qjVar* const column : plan.columns) {
    const auto key = std::ranges::find(keys, column, &FormattedColumn::column);
    RETURN_IF_FAILED(copyPlan.copied.Add(visible, *column, key == keys.end() ? FormatRecord() : key->format));
  }
  for (const auto& [column, format] : keys) {
    RETURN_IF_FAILED(copyPlan.copied.Add(visible, *column, format));
    (copyPlan.partitionBy += column->name) += U'\0';
  }
  return keys.empty() ? Status() : AddOrder(ccx, visible, plan.order, copyPlan.copied, copyPlan.orderBy);
}

// Whether references to the rows can be sorted instead of the rows: unless these go to other processes, or
// are ordered by texts.
bool CanRefer(RequestContext& ccx, const CopyPlan& copyPlan, const ServerTable& table) {
  return !copyPlan.partitionBy.empty() && ccx.Grid().Size() == 1 &&
         RowOrder(*table.columns, copyPlan.orderBy, nullptr).HasCompleteKey();
}

// Returns a view that lets rows stay in place while references to them are sorted. Returns null if rows must
// be copied first, because they are in files or compressed blocks.
std::shared_ptr<const RowsInPlace> LeaveInPlace(const VisibleTable& visible, const CopyPlan& copyPlan,
                                                const ServerTable& table) {
  const auto stays = [](const TableFile::Place& place) {
    return !place.block->compressed && !place.block->stored.IsMapped();
  };
  if (!std::ranges::all_of(visible.file->Blocks(), stays)) return nullptr;
  std::size_t computed = 0;
  for (const RowMap::Move& move : copyPlan.copied.Moves()) {
    if (move.isComputed) computed = std::max(computed, static_cast<std::size_t>(move.from) + move.length);
  }
  auto view = std::make_shared<const RowsInPlace>(copyPlan.copied.Map(), computed);
  return 2 * view->ReferenceLength() <= table.file->RowLength() ? std::move(view) : nullptr;
}

// `newMaker` makes references for the view.
Status ReferToRows(RequestContext& ccx, const VisibleTable& visible, std::size_t referenceLength,
                   const std::shared_ptr<const ViewRows>& view,
                   const std::function<std::unique_ptr<RowMaker>(PoolThread&)>& newMaker,
                   ServerTable& table) {
  ServerTable references = table;
  references.file = std::make_shared<TableFile>(referenceLength, table.file->Limit());
  RETURN_IF_FAILED(MakeRows(ccx, visible, references, newMaker));
  return Agreed(ccx, [&] {
    for (const TableFile::Place& place : references.file->Blocks()) {
      const FileBlock& some = *place.block;
      const std::size_t bytes = static_cast<std::size_t>(some.rows) * table.file->RowLength();
      table.file->ShareBlock(
          std::make_shared<const FileBlock>(FileBlock{some.stored, some.rows, bytes, true, view}));
    }
    return Status();
  });
}

}  // namespace

Status CopiedColumns::Add(const VisibleTable& visible, const qjVar& column, const FormatRecord& format) {
  return IsCopied(column, layout, moves) ? CheckVarWithSig(ccx, visible, column)
                                         : AddAnyway(visible, column, format);
}

Status CopiedColumns::AddAnyway(const VisibleTable& visible, const qjVar& column,
                                const FormatRecord& format) {
  RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, column));
  moves.push_back(CopyColumn(*visible.table, column, layout, format, encoding));
  moves.back().recoding.unencodable = unencodable;
  return {};
}

Status CopiedColumns::AddKey(const VisibleTable& visible, const qjVar& column, const qjVar& compared) {
  RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, column));
  RowMap::Recoding recoding =
      RecodingOf(column, *visible.table->encoding, encoding ? *encoding : *visible.table->encoding);
  recoding.unencodable = RowMap::Unencodable::Substitute;
  const ValueLocation place = PlaceOf(column);
  qjVar key = column;
  key.length = compared.length;
  moves.push_back({.isComputed = place.isComputed,
                   .from = place.offset,
                   .to = layout.AddRawVar(key).offset,
                   .length = static_cast<std::size_t>(key.length),
                   .recoding = recoding});
  return {};
}

void CopiedColumns::AddEmpty(const VisibleTable& visible, const qjVar& column) {
  if (!layout.Columns()->FindName(column.name))
    (void)CopyColumn(*visible.table, column, layout, {}, encoding);
}

Status RepartitionRows(RequestContext& ccx, const VisibleTable& visible, const Repartitioning& plan,
                       Rows rows, TemporaryTable& made, const std::function<void()>& begin) {
  CopyPlan copyPlan(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeCopyPlan(ccx, visible, plan, copyPlan); }));
  const RowMap map = copyPlan.copied.Map();
  const std::vector<KeyColumn>& keys = plan.groupBy.keys;
  // Rows that stay in their blocks, and very long ones, are compressed one block after the other, so there
  // needn't be memory for all of them uncompressed.
  const bool keepsBlocks =
      keys.empty() && ccx.Grid().Size() < 3 && map.RowLength() <= visible.file->RowLength();
  const Rows copies = keepsBlocks ? rows : RowsToDistribute(rows, map.RowLength());
  RETURN_IF_FAILED(AddTempTable(ccx, copyPlan.copied.Layout(), made, copies));
  begin();
  ServerTable& table = *made.table;
  const auto inPlace = CanRefer(ccx, copyPlan, table) ? LeaveInPlace(visible, copyPlan, table) : nullptr;
  const auto rowsWithKeys = [&](PoolThread&) {
    return std::make_unique<RowsWithKeys>(keys, map, inPlace.get());
  };
  if (inPlace) {
    RETURN_IF_FAILED(ReferToRows(ccx, visible, inPlace->ReferenceLength(), inPlace, rowsWithKeys, table));
  } else if (std::ranges::all_of(keys, &KeyColumn::keepsMissing)) {
    RETURN_IF_FAILED(CopyRows(ccx, visible, table, map));
  } else {
    RETURN_IF_FAILED(MakeRows(ccx, visible, table, rowsWithKeys));
  }
  table.partitionBy = copyPlan.partitionBy;
  table.orderBy = copyPlan.orderBy;
  if (!keys.empty()) return RepartitionTable(ccx, table, rows);
  RETURN_IF_FAILED(BalanceRows(ccx, table.file));
  const bool isDone = rows == Rows::Plain || table.file->IsCompressed();
  return isDone ? Status() : Agreed(ccx, [&] { return CompressRows(table.file); });
}

Rows RowsToDistribute(Rows rows, std::size_t rowLength) {
  return UnpaddedRows::AreWorthwhile(rowLength) ? rows : Rows::Plain;
}

Status RepartitionTable(RequestContext& ccx, ServerTable& table, Rows rows) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  const bool compress = rows == Rows::Compressed || table.file->IsCompressed();
  RETURN_IF_FAILED(SendToPartitionOwners(ccx, table, table.file));
  return Agreed(ccx, [&] {
    const auto isStream = [](const TableFile::Place& place) { return place.block->IsStream(); };
    if (std::ranges::any_of(table.file->Blocks(), isStream)) {
      RETURN_IF_FAILED(Supervise(ccx, [&] { return Unpad(ccx.Threads(), table.file); }));
    }
    return PartitionTable(ccx, table, compress);
  });
}

Status MapColumns(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                  const ServerTable& target, std::vector<RowMap::Move>& moves) {
  for (const qjVar* const from : columns) {
    const qjVar* const to = target.columns->FindName(from->name);
    if (!to) continue;
    if (from->offset < 0 && to->offset < 0) continue;  // the target recomputes it
    RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, *from));
    if (from->type != to->type) {
      return ccx.journal->Report(
          ZOLT_E_VARS_DIFFER_BETWEEN_TABLES,
          {TextView(from->name), TextView(target.wideName), TextView(visible.table->wideName)});
    }
    if (to->offset < 0) {
      return ccx.journal->Report(ZOLT_E_WRITE_COMPUTED_COLUMN,
                                 {TextView(from->name), TextView(target.wideName)});
    }
    const ValueLocation place = PlaceOf(*from);
    const RowMap::Recoding recoding = RecodingOf(*from, *visible.table->encoding, *target.encoding);
    const std::size_t its = BytesInRow(*visible.table, *from), room = BytesInRow(target, *to);
    moves.push_back({.isComputed = place.isComputed,
                     .from = place.offset,
                     .to = to->offset,
                     .length = recoding.from ? room : std::min(its, room),
                     .recoding = recoding});
  }
  return {};
}

Status MapColumns(RequestContext& ccx, const VisibleTable& visible, const ServerTable& target,
                  std::vector<RowMap::Move>& moves) {
  std::vector<const qjVar*> all;
  for (const qjVar& column : *visible.table->columns) all.push_back(&column);
  return MapColumns(ccx, visible, all, target, moves);
}

Status GatherRows(RequestContext& ccx, const VisibleTable& visible, const RowMap& map,
                  std::shared_ptr<TableFile>& rows, Rows kind) {
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    rows = std::make_shared<TableFile>(map.RowLength(), TablesOf(ccx).Limit(), kind == Rows::Compressed);
    return CollectRows(ccx, visible, map, *rows);
  }));
  return ShareRows(ccx, rows);
}

}  // namespace zolt
