// Appends the rows of other tables to a table.
#include <algorithm>
#include <set>

#include "actions/changes/wire.h"
#include "engines/new_tables/adapt.h"
#include "engines/new_tables/change.h"
#include "engines/new_tables/copy.h"
#include "engines/new_tables/repartition.h"
#include "engines/new_tables/row_distributor.h"
#include "engines/new_tables/widen.h"
#include "request/columns.h"
#include "request/formulas.h"
#include "request/reply.h"
#include "request/source_keys.h"
#include "request/table_info.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/time/date_formats.h"
#include "tables/append.h"
#include "tables/columns/match_columns.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

// For our own client, texts may have different lengths, and columns of different types are reported later, by
// their names.
bool HasSamePartitions(const RequestContext& ccx, const ServerTable& a, const ServerTable& b) {
  const auto isSame = [&](const qjVar* one, const qjVar* other) {
    const bool areNumbers = one->type == qjVar::kNumeric && other->type == qjVar::kNumeric;
    const bool isAlike = one->type == other->type && hasSameFormatVV(*one, *other);
    return isSameVar(*one, *other) && (isAlike || (IsOurClient(ccx) && !areNumbers));
  };
  return std::ranges::equal(PartitionColumns(a), PartitionColumns(b), isSame);
}

// A column of a source, and the number of the target's column for its values.
struct ColumnPair {
  const qjVar* from;
  std::size_t to;
};
using ColumnPairs = std::vector<ColumnPair>;

// Our own client also matches names that were changed when a file was loaded.
ColumnPairs PairColumns(const ServerTable& source, const ServerTable& target) {
  const auto namesOf = [](const ServerTable& table) {
    std::vector<LabelledName> names;
    for (const qjVar& column : *table.columns) names.push_back({column.name, column.label});
    return names;
  };
  const std::vector<std::size_t> matches = MatchColumns(namesOf(source), namesOf(target));
  ColumnPairs pairs;
  for (std::size_t i = 0; i < matches.size(); ++i) {
    if (matches[i] < target.columns->size()) pairs.push_back({&(*source.columns)[i], matches[i]});
  }
  return pairs;
}

// Whether a column of a source has another type than the target's.
bool Differs(const ColumnPair& pair, const ServerTable& target) {
  const qjVar& mine = (*target.columns)[pair.to];
  return mine.offset >= 0 && !HasSameType(*pair.from, mine);
}

// Drops the pairs of `columns`, of the target, whose source has no values. Collective.
Status DropEmpty(RequestContext& ccx, const VisibleTable& source, const std::set<std::size_t>& columns,
                 ColumnPairs& pairs) {
  std::vector<const qjVar*> from;
  for (const ColumnPair& pair : pairs) {
    if (columns.contains(pair.to)) from.push_back(pair.from);
  }
  std::vector<char> areEmpty;
  RETURN_IF_FAILED(FindEmpty(ccx, source, from, areEmpty));
  auto isEmpty = areEmpty.begin();
  std::erase_if(pairs, [&](const ColumnPair& pair) { return columns.contains(pair.to) && *isEmpty++; });
  return {};
}

// Determines which columns the rows of the sources need in the target. The first source with values
// determines the type of a column that has none in the target. Drops pairs without values if their types
// differ. Collective.
Status FindWanted(RequestContext& ccx, std::vector<ColumnPairs>& pairs, qjVarList& wanted) {
  const ServerTable& target = *ccx.visible.table;
  std::set<std::size_t> different;  // columns of the target for which a source has another type
  for (const ColumnPairs& ofSource : pairs) {
    for (const ColumnPair& pair : ofSource) {
      if (Differs(pair, target)) different.insert(pair.to);
    }
  }
  std::vector<const qjVar*> mine;
  for (const std::size_t column : different) mine.push_back(&(*target.columns)[column]);
  std::vector<char> areUntyped;
  RETURN_IF_FAILED(FindUntyped(ccx, ccx.visible, mine, areUntyped));
  std::set<std::size_t> untyped;
  for (auto isUntyped = areUntyped.begin(); const std::size_t column : different) {
    if (*isUntyped++) untyped.insert(column);
  }
  for (std::size_t i = 0; i < pairs.size(); ++i) {
    const VisibleTable& source = ccx.furtherTables[i];
    RETURN_IF_FAILED(DropEmpty(ccx, source, different, pairs[i]));
    for (const ColumnPair& pair : pairs[i]) {
      const qjVar& old = (*target.columns)[pair.to];
      if (old.offset < 0) continue;
      qjVar column = RecodedColumn(*pair.from, *source.table->encoding, *target.encoding);
      const qjVar* const other = wanted.FindName(old.name);
      const qjVar& now = other ? *other : old;
      if (HasSameType(column, now)) {
        column.length = std::max(column.length, now.length);
      } else if (other || !untyped.contains(pair.to)) {
        const bool areDays = !untyped.contains(pair.to) && column.type == qjVar::kNumeric &&
                             now.type == qjVar::kNumeric && DatesOfFormat(column.format) == DateKind::None;
        if (areDays) continue;  // a column of dates also accepts numbers
        return ccx.journal->Report(
            ZOLT_E_VARS_DIFFER_BETWEEN_TABLES,
            {TextView(pair.from->name), TextView(target.wideName), TextView(source.table->wideName)});
      }
      column.name = old.name;
      column.role = 0;
      wanted.AddVar(std::move(column));
    }
  }
  return {};
}

// Returns the target with the names that the columns of the source have.
ServerTable WithNamesOf(const ColumnPairs& pairs, const ServerTable& target) {
  std::vector<Text> names(target.columns->size());
  for (const ColumnPair& pair : pairs) names[pair.to] = pair.from->name;
  auto columns = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  for (std::size_t i = 0; i < names.size(); ++i) {
    qjVar column = (*target.columns)[i];
    column.name = std::move(names[i]);
    columns->AddVar(std::move(column));
  }
  ServerTable renamed = target;
  renamed.columns = std::move(columns);
  return renamed;
}

// Collects rows in the layout of `itsTarget`, the table with adapted columns. Applies the request's clause to
// them there.
class Collector {
 public:
  Collector(RequestContext& request, const ServerTable& itsTarget, TableFile& file)
      : ccx(request), target(itsTarget), added(file) {
    for (const TableFile::Place& place : ccx.visible.table->file->Blocks())
      known.insert(place.block->stored.data());
  }

  // Without pairs, columns are matched by name.
  Status Add(const VisibleTable& source, const ColumnPairs* pairs = nullptr) {
    TableFile rows(added.RowLength(), added.Limit(), added.IsCompressed());
    RETURN_IF_FAILED(Take(source, pairs, rows));
    for (const TableFile::Place& place : rows.Blocks()) {
      const auto [begin, end] = place.numbers;
      added.ShareBlock(place.block, nullptr, RowRange{begin + rowsBefore, end + rowsBefore});
    }
    rowsBefore += source.file->globalRows;
    return {};
  }

 private:
  Status Take(const VisibleTable& source, const ColumnPairs* pairs, TableFile& rows) {
    std::vector<RowMap::Move> moves;
    RETURN_IF_FAILED(MapColumns(ccx, source, pairs ? WithNamesOf(*pairs, target) : target, moves));
    const RowMap map(*target.columns, rows.RowLength(), std::move(moves));
    if (!ccx.visible.clause) {
      return CanShare(source, map) ? Share(source, rows) : CollectRows(ccx, source, map, rows);
    }
    const auto all = std::make_shared<TableFile>(rows.RowLength(), rows.Limit());
    RETURN_IF_FAILED(CollectRows(ccx, source, map, *all));
    return Select(all, rows);
  }

  // A file must not contain the same memory twice.
  bool CanShare(const VisibleTable& source, const RowMap& map) const {
    const auto isPlain = [&](const TableFile::Place& place) {
      return !place.block->compressed && !place.marks && !known.contains(place.block->stored.data());
    };
    return !source.clause && map.CopiesWholeRows(source.file->RowLength()) &&
           std::ranges::all_of(source.file->Blocks(), isPlain);
  }

  Status Share(const VisibleTable& source, TableFile& rows) {
    for (const TableFile::Place& place : source.file->Blocks()) {
      known.insert(place.block->stored.data());
      rows.ShareBlock(place.block, nullptr, place.numbers);
    }
    return {};
  }

  // Puts the rows into a temporary table first, because the clause can refer to formulas of the target.
  Status Select(const std::shared_ptr<TableFile>& all, TableFile& rows) {
    const auto table = std::make_shared<ServerTable>(target);
    table->file = all;
    table->partitions = nullptr;
    if (table->computed) RETURN_IF_FAILED(compileFormulas(ccx, *table, table->computed->formulas));
    VisibleTable visible = WholeTable(table);
    visible.grant = ccx.visible.grant;
    visible.computed = ccx.visible.computed;
    RETURN_IF_FAILED(ChooseRows(ccx, visible, ccx.visible.where));
    std::vector<RowMap::Move> moves;
    RETURN_IF_FAILED(MapColumns(ccx, visible, target, moves));
    return CollectRows(ccx, visible, {*target.columns, rows.RowLength(), std::move(moves)}, rows);
  }

  RequestContext& ccx;
  const ServerTable& target;
  TableFile& added;
  std::int64_t rowsBefore = 0;       // rows of previous sources, over all processes
  std::set<const std::byte*> known;  // memory that the target or the new rows contain already
};

Status CheckTables(RequestContext& ccx, bool keepsPartitions) {
  const ServerTable& target = *ccx.visible.table;
  if (ccx.furtherTables.empty()) return ZOLT_E_INVALID_OPTION;
  if (HasLevels(target)) return ZOLT_E_ROWS_ARE_FIXED;
  const auto isSame = [&](const VisibleTable& source) {
    return HasSamePartitions(ccx, *source.table, target);
  };
  const bool fits = !keepsPartitions || !target.partitions || std::ranges::all_of(ccx.furtherTables, isSame);
  return fits ? Status() : ccx.journal->Report(ZOLT_E_PARTITIONS_DIFFER);
}

// `pairs`: the matching columns of each source; empty for other clients.
Status Collect(RequestContext& ccx, bool replaces, const ServerTable& layout,
               const std::vector<ColumnPairs>& pairs, ServerTable& next, TableFile& added) {
  Collector collector(ccx, layout, added);
  if (replaces) {
    VisibleTable own = ccx.visible;
    own.clause = nullptr;        // applied later, as for the other tables
    own.file = own.table->file;  // including other partitions if the request names one
    RETURN_IF_FAILED(collector.Add(own));
    next.file = std::make_shared<TableFile>(next.file->RowLength(), added.Limit(), next.file->IsCompressed());
    if (next.partitions) {
      auto none = std::make_shared<PartitionIndex>(*next.partitions);
      none->partitions.clear();
      next.partitions = std::move(none);
    }
  }
  for (std::size_t i = 0; i < ccx.furtherTables.size(); ++i) {
    RETURN_IF_FAILED(collector.Add(ccx.furtherTables[i], pairs.empty() ? nullptr : &pairs[i]));
  }
  return {};
}

// Source tables that are dropped when the target has their rows. They are hidden meanwhile, because rows that
// were added to them would be lost. If the request fails, they are published again.
class LeavingSources {
 public:
  explicit LeavingSources(RequestContext& request) : ccx(request) {}
  ~LeavingSources() { Publish(); }
  LeavingSources(const LeavingSources&) = delete;
  LeavingSources& operator=(const LeavingSources&) = delete;

  Status Hide() {
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      sources.reserve(ccx.furtherTables.size());
      return Status();
    }));
    const VisibleTable* missing = nullptr;
    {
      const auto tables = LockTables(ccx);
      for (const VisibleTable& visible : ccx.furtherTables) {
        if (missing || visible.table->identity == ccx.visible.table->identity ||
            Find(visible) != sources.end())
          continue;
        SharedTable last = tables->Remove(*visible.table);
        if (!last) {
          missing = &visible;
          continue;
        }
        Source& source = sources.emplace_back(std::move(last));
        (void)tables->Reserve(source.table->name, source.name);  // always free, because the list is locked
      }
    }
    return Agreed(ccx, [&] {
      if (!missing) return ReadLastStates();
      // Another request may have moved its rows to another table.
      return ccx.journal->Report(ZOLT_E_TABLE_NOT_FOUND, {TextView(missing->table->wideName)});
    });
  }
  // Under the lock of all processes, so that other requests don't find a table in some of
  // them only.
  void Restore() {
    const auto tables = LockTables(ccx);
    Publish();
  }
  void Drop() {
    const auto tables = LockTables(ccx);
    for (Source& source : sources) source.name.reset();  // frees the rows after the lock
  }

 private:
  struct Source {
    explicit Source(SharedTable last) : table(std::move(last)) {}

    TableList::Reservation name;
    SharedTable table;
  };

  std::vector<Source>::iterator Find(const VisibleTable& visible) {
    return std::ranges::find_if(
        sources, [&](const Source& source) { return source.table->identity == visible.table->identity; });
  }

  void Publish() {
    for (Source& source : sources) {
      if (source.name) TablesOf(ccx).list.Publish(std::move(source.name), std::move(source.table));
    }
  }

  Status ReadLastStates() {
    for (VisibleTable& visible : ccx.furtherTables) {
      const auto last = Find(visible);
      if (last == sources.end() || last->table == visible.table) continue;
      const ServerTable &checked = *visible.table, &now = *last->table;
      const bool isSameRight = RightToReadAndChange(ccx, checked).key == RightToReadAndChange(ccx, now).key;
      if (!isSameRight || !MayReadAndChange(ccx, now)) {
        return ccx.journal->Report(ZOLT_E_NOT_AUTHORIZED, {TextView(now.wideName)});
      }
      ccx.sources.push_back(KeysToRead(now));
      visible.table = last->table;
      visible.file = visible.table->file;
      RETURN_IF_FAILED(ChooseRows(ccx, visible, {}));
    }
    return {};
  }

  RequestContext& ccx;
  std::vector<Source> sources;
};

// Whether to collect the new rows compressed: for a compressed table, if long texts of a compressed source
// make all rows much longer, or if the rows of a source are much shorter than the table's.
bool KeepsCompressed(const std::vector<VisibleTable>& sources, const ServerTable& target,
                     std::size_t rowLength) {
  constexpr std::size_t kMuch = 16;
  const auto isShort = [&](const TableFile& rows) { return rowLength / kMuch > rows.RowLength(); };
  const auto isPadded = [&](const VisibleTable& source) {
    return isShort(*source.file) || (source.file->IsCompressed() && isShort(*target.file));
  };
  return target.file->IsCompressed() || std::ranges::any_of(sources, isPadded);
}

Status AppendAll(RequestContext& ccx, LeavingSources& leaving) {
  const std::int32_t options = ccx.header.subAction;
  const bool replaces = options & append::replaceRows;
  const bool keepsPartitions = !(options & append::dropPartitioning);
  if (options & append::dropSources) RETURN_IF_FAILED(leaving.Hide());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckTables(ccx, keepsPartitions); }));
  const auto next = std::make_shared<ServerTable>(*ccx.visible.table);
  if (!keepsPartitions) {
    next->partitionBy.clear();
    next->orderBy.clear();
    next->partitions = nullptr;
  }
  std::vector<ColumnPairs> pairs;
  qjVarList wanted;
  // Columns that the request computes refer to the present layout.
  const bool adapts = IsOurClient(ccx) && !ccx.visible.computed;
  for (const VisibleTable& source : ccx.furtherTables) {
    if (!adapts) break;
    pairs.push_back(PairColumns(*source.table, *next));
  }
  RETURN_IF_FAILED(FindWanted(ccx, pairs, wanted));
  SharedTable layout;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    layout = WidenColumns(ccx.visible.table, wanted);
    return Status();
  }));
  const std::size_t rowLength = layout->file->RowLength();
  const bool compress = adapts && !next->partitions && KeepsCompressed(ccx.furtherTables, *next, rowLength);
  auto added = std::make_shared<TableFile>(rowLength, next->file->Limit(), compress);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Collect(ccx, replaces, *layout, pairs, *next, *added); }));
  RETURN_IF_FAILED(AdaptTable(ccx, *layout, *next, added));
  if (next->partitions) RETURN_IF_FAILED(SendToPartitionOwners(ccx, *next, added));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AppendRows(ccx.Threads(), *next, added); }));
  RETURN_IF_FAILED(PublishRows(ccx, next));
  if (options & append::dropSources) leaving.Drop();

  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{1});
  WriteTableInfo(ccx.client, *next);
  return {};
}

}  // namespace

Status AppendTables(RequestContext& ccx) {
  LeavingSources leaving(ccx);
  const Status status = AppendAll(ccx, leaving);
  if (status.Failed()) leaving.Restore();
  return status;
}

}  // namespace zolt
