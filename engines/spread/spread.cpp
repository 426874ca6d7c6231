/*
 * Copies the columns that a request needs into a temporary table and spreads its rows over the
 * processes. SpreadRows makes a plan of columns and keys, creates the table and fills it, then
 * sends rows to the owners of their partitions, or just balances them if there are no keys.
 * MapColumns matches columns with those of an existing table, and GatherRows collects rows in a
 * file and shares it. Steps that can fail in one process alone mostly run inside Agreed, ahead of
 * steps that involve the others.
 */
#include "engines/spread/spread.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "engines/new_tables/copy.h"
#include "engines/spread/dealer.h"
#include "engines/spread/exchange.h"
#include "groups/group_by.h"

namespace zolt {
namespace {

// Text is missing if it is all spaces, a number if it is NaN. The number is copied out because its
// offset in the row need not be aligned for a double.
bool IsMissing(const KeyColumn& key, const SelectedRows& rows, std::size_t i) {
  const char* const value = (key.place.isComputed ? rows.Computed(i) : rows.Row(i)) + key.place.offset;
  if (key.place.isText) {
    return std::all_of(value, value + key.place.length, [](char character) { return character == ' '; });
  }
  double number;
  std::memcpy(&number, value, sizeof number);
  return std::isnan(number);
}

// Leaves out rows that have no key.
class RowsWithKeys final : public RowMaker {
 public:
  // Only keys that do not keep missing values are tested later. The map is held by reference and
  // must outlive this object.
  RowsWithKeys(const std::vector<KeyColumn>& itsKeys, const RowMap& itsMap) : map(itsMap) {
    std::ranges::copy_if(itsKeys, std::back_inserter(keys),
                         [](const KeyColumn& key) { return !key.keepsMissing; });
  }

  Status Make(const SelectedRows& rows, NewRows& made) override {
    std::byte* target;
    // Room is taken for all rows and the rest given back: of 100 rows with 3 missing keys, 97 are
    // written without gaps and Drop returns 3.
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    std::size_t left = rows.Size();
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (std::ranges::any_of(keys, [&](const KeyColumn& key) { return IsMissing(key, rows, i); })) continue;
      map.MakeRow(rows.Row(i), rows.computed ? rows.Computed(i) : nullptr, reinterpret_cast<char*>(target));
      target += map.RowLength();
      --left;
    }
    made.Drop(left);
    return {};
  }

 private:
  const RowMap& map;
  std::vector<KeyColumn> keys;
};

// Each entry is a sign, a name and a zero character, so `age` with direction 0 and `size` with 1
// become "+age" and "-size". The columns are copied too, since sorting the new table needs them.
Status AddOrder(RequestContext& ccx, const Work& work, const OrderBy& wanted, CopiedColumns& copied,
                Text& order) {
  for (std::size_t i = 0; i < wanted.names.size(); ++i) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, work, wanted.names[i], column));
    RETURN_IF_FAILED(copied.Add(work, *column));
    ((order += wanted.directions[i] != 0 ? U'-' : U'+') += column->name) += U'\0';
  }
  return {};
}

struct Plan {
  explicit Plan(RequestContext& ccx) : copied(ccx) {}

  CopiedColumns copied;
  Text partitionBy, orderBy;
};

Status MakePlan(RequestContext& ccx, const Work& work, const Spread& spread, Plan& plan) {
  const std::vector<FormattedColumn>& keys = spread.groupBy.columns;
  for (const qjVar* const column : spread.columns) {
    // A selected column that is also a key takes the key's format here, because a second Add of
    // the same name leaves the first format in force.
    const auto key = std::ranges::find(keys, column, &FormattedColumn::column);
    RETURN_IF_FAILED(plan.copied.Add(work, *column, key == keys.end() ? FormatRecord() : key->format));
  }
  for (const auto& [column, format] : keys) {
    RETURN_IF_FAILED(plan.copied.Add(work, *column, format));
    (plan.partitionBy += column->name) += U'\0';
  }
  // Without keys the wanted order is ignored and both texts stay empty.
  return keys.empty() ? Status() : AddOrder(ccx, work, spread.order, plan.copied, plan.orderBy);
}

Status PackRows(std::shared_ptr<TableFile>& rows) {
  const auto packed = std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), true);
  for (const TableFile::Place& place : rows->Blocks()) {
    // The old file is replaced only after all blocks are added, so a failure leaves `rows` as it
    // was.
    RETURN_IF_FAILED(packed->AddBlockToFile(place.block->stored, place.block->bytes));
  }
  rows = packed;
  return {};
}

}  // namespace

// The first Add of a name decides its format. Later ones only check the column and add no second
// copy.
Status CopiedColumns::Add(const Work& work, const qjVar& column, const FormatRecord& format) {
  const bool isThere = layout.Columns()->FindName(column.name);
  return isThere ? CheckVarWithSig(ccx, work, column) : AddAnyway(work, column, format);
}

Status CopiedColumns::AddAnyway(const Work& work, const qjVar& column, const FormatRecord& format) {
  RETURN_IF_FAILED(CheckVarWithSig(ccx, work, column));
  const ValuePlace from = PlaceOf(column);
  const qjVar& copy = layout.AddRawVar(column, format);
  moves.push_back({from.isComputed, from.offset, copy.offset, static_cast<std::size_t>(from.length)});
  return {};
}

Status SpreadRows(RequestContext& ccx, const Work& work, const Spread& spread, Rows rows,
                  TemporaryTable& made, const std::function<void()>& begin) {
  Plan plan(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakePlan(ccx, work, spread, plan); }));
  RETURN_IF_FAILED(AddTempTable(ccx, plan.copied.Layout(), made));
  // Called once the plan and the table stand but before any row is read, and not at all if either
  // failed.
  begin();
  ServerTable& table = *made.table;
  const RowMap map = plan.copied.Map();
  const std::vector<KeyColumn>& keys = spread.groupBy.keys;
  // With no keys this test is true as well, so only keys that refuse missing values pay for the
  // look at each row.
  RETURN_IF_FAILED(
      std::ranges::all_of(keys, &KeyColumn::keepsMissing)
          ? CopyRows(ccx, work, table, map)
          : MakeRows(ccx, work, table, [&](Worker&) { return std::make_unique<RowsWithKeys>(keys, map); }));
  // Must be set before SpreadPartitions, which works out the partition key from the table.
  table.partitionBy = plan.partitionBy;
  table.orderBy = plan.orderBy;
  if (!keys.empty()) return SpreadPartitions(ccx, table, rows);
  RETURN_IF_FAILED(BalanceRows(ccx, table.file));
  return rows == Rows::Plain ? Status() : Agreed(ccx, [&] { return PackRows(table.file); });
}

Status SpreadPartitions(RequestContext& ccx, ServerTable& table, Rows rows) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  // The key is checked before any row travels. Partitioning comes after the exchange, when the
  // rows of a partition are together in one process.
  RETURN_IF_FAILED(SendHome(ccx, table, table.file));
  return Agreed(ccx, [&] { return PartitionTable(ccx, table, rows == Rows::Compressed); });
}

Status MapColumns(RequestContext& ccx, const Work& work, const std::vector<const qjVar*>& columns,
                  const ServerTable& target, std::vector<RowMap::Move>& moves) {
  for (const qjVar* const from : columns) {
    const qjVar* const to = target.columns->FindName(from->name);
    // Columns that the target lacks are skipped without an error.
    if (!to) continue;
    if (from->type != to->type) {
      return ccx.journal->Report(
          ZOLT_E_VARS_DIFFER_BETWEEN_TABLES,
          {TextView(from->name), TextView(target.wideName), TextView(work.table->wideName)});
    }
    // A negative offset marks a column that is computed instead of stored. It may meet another
    // computed column, but a stored value cannot be written to it.
    if (to->offset < 0) {
      if (from->offset < 0) continue;  // the target works it out again
      return ccx.journal->Report(ZOLT_E_WRITE_COMPUTED_COLUMN,
                                 {TextView(from->name), TextView(target.wideName)});
    }
    RETURN_IF_FAILED(CheckVarWithSig(ccx, work, *from));
    const ValuePlace place = PlaceOf(*from);
    // The shorter length counts: 8 characters for a column of 5 lose the last 3, and for a column
    // of 12 this move fills only the first 8.
    moves.push_back({place.isComputed, place.offset, to->offset,
                     static_cast<std::size_t>(std::min(from->length, to->length))});
  }
  return {};
}

Status MapColumns(RequestContext& ccx, const Work& work, const ServerTable& target,
                  std::vector<RowMap::Move>& moves) {
  std::vector<const qjVar*> all;
  for (const qjVar& column : *work.table->columns) all.push_back(&column);
  return MapColumns(ccx, work, all, target, moves);
}

Status GatherRows(RequestContext& ccx, const Work& work, const RowMap& map,
                  std::shared_ptr<TableFile>& rows) {
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    rows = std::make_shared<TableFile>(map.RowLength(), TablesOf(ccx).Limit());
    return CollectRows(ccx, work, map, *rows);
  }));
  // Reached only if every process has collected its rows, since sharing needs them all.
  return ShareRows(ccx, rows);
}

}  // namespace zolt
