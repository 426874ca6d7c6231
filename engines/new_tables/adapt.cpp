#include "engines/new_tables/adapt.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <mutex>
#include <string_view>

#include "engines/new_tables/widen.h"
#include "request/columns.h"
#include "request/grants.h"
#include "request/source_keys.h"
#include "runtime/process/agree.h"
#include "runtime/text/strings.h"
#include "scan/missing_value_filter.h"
#include "tables/columns/computed.h"
#include "tables/columns/row_layout.h"
#include "tables/partitions.h"
#include "threads/pool.h"

namespace zolt {
namespace {

using Columns = std::vector<const qjVar*>;

constexpr std::int64_t kAll = std::numeric_limits<std::int64_t>::max();

bool IsText(const qjVar& column) { return column.offset >= 0 && column.type != qjVar::kNumeric; }

// Bytes of the values in a column, without missing ones and the padding of texts.
struct Content {
  std::int64_t longest = 0;
  std::int64_t total = 0;

  void Add(std::int64_t length) { Merge({length, length}); }
  void Merge(const Content& other) {
    longest = std::max(longest, other.longest);
    total += other.total;
  }
};

Content ContentOf(const TableFile::Place& place, const char* row, std::size_t rowLength, const qjVar& column,
                  std::int64_t enough) {
  Content content;
  const ValueLocation value = PlaceOf(column);
  const auto length = static_cast<std::size_t>(column.length);
  for (std::size_t i = 0; std::cmp_less(i, place.block->rows) && content.longest < enough;
       ++i, row += rowLength) {
    if (place.marks && place.marks->marks[i] == RowMark::Purged) continue;
    if (value.isText) {
      content.Add(std::ssize(TrimRight(std::string_view(row + column.offset, length))));
    } else if (HasValue(value, row, nullptr)) {
      content.Add(column.length);
    }
  }
  return content;
}

// Measures the stored values of columns. A value of `enough` bytes ends the search in its column. Collective.
Status Measure(RequestContext& ccx, const TableFile& file, const Columns& columns, std::int64_t enough,
               std::vector<Content>& contents) {
  contents.assign(columns.size(), {});
  std::mutex lock;
  const auto isDone = [&](std::size_t column) {
    const std::lock_guard guard(lock);
    return contents[column].longest >= enough;
  };
  const auto measure = [&](std::size_t block) -> Status {
    const TableFile::Place& place = file.Blocks()[block];
    BlockReader reader;
    const std::byte* rows = nullptr;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (isDone(i)) continue;
      if (!rows) rows = reader.ResolveView(*place.block, file.Limit());
      if (!rows) return ZOLT_E_NO_MEMORY;
      const Content found =
          ContentOf(place, reinterpret_cast<const char*>(rows), file.RowLength(), *columns[i], enough);
      const std::lock_guard guard(lock);
      contents[i].Merge(found);
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return RunJobs(ccx.Threads(), file.Blocks().size(), file.Blocks().size(), measure); }));
  std::vector<Content> all(columns.size());
  for (const std::vector<Content>& ofProcess : GatherLists(ccx.Grid(), contents)) {
    for (std::size_t i = 0; i < all.size(); ++i) all[i].Merge(ofProcess[i]);
  }
  contents = std::move(all);
  return {};
}

// Whether something depends on the type of the column.
bool IsUsed(const ServerTable& table, const qjVar& column) {
  if (IsPartitionColumn(table, column)) return true;
  for (TextView names = table.orderBy; !names.empty();) {
    if (IsSameName(TakeOrderedName(names).name, column.name)) return true;
  }
  const ProgramSymbol* const symbol =
      table.computed ? table.computed->program->FindSymbol(column.name) : nullptr;
  return symbol && (symbol->isRead || symbol->isAssigned);
}

// Lists the columns that must change for the new rows, with the type and length that they need. Collective.
Status FindWanted(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
                  const TableFile& rows, qjVarList& wanted) {
  Columns longer, retyped;
  for (const qjVar& column : *from.columns) {
    const qjVar* const mine = column.offset >= 0 ? table.columns->FindName(column.name) : nullptr;
    if (!mine) continue;
    if (!HasSameType(column, *mine)) {
      retyped.push_back(&column);
    } else if (column.length > mine->length) {
      longer.push_back(&column);
    }
  }
  if (longer.empty() && retyped.empty()) return {};
  Columns columns = longer;
  columns.insert(columns.end(), retyped.begin(), retyped.end());
  std::vector<Content> contents;
  RETURN_IF_FAILED(Measure(ccx, rows, columns, kAll, contents));
  Columns inTable;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const qjVar& column = *columns[i];
    if (contents[i].longest == 0) continue;
    wanted.AddVar(IsText(column) ? CharacterColumn(column.name, contents[i].longest) : column);
    if (i >= longer.size()) inTable.push_back(table.columns->FindName(column.name));
  }
  std::vector<char> areUntyped;
  RETURN_IF_FAILED(FindUntyped(ccx, ccx.visible, inTable, areUntyped));
  const auto typed = std::ranges::find(areUntyped, false);
  if (typed == areUntyped.end()) return {};
  return ReportChangedType(ccx, *inTable[static_cast<std::size_t>(typed - areUntyped.begin())]);
}

// The size of the rows in all processes without the padding of long texts. Collective.
Status FindContent(RequestContext& ccx, const ServerTable& layout, const TableFile& rows,
                   const Columns& texts, std::int64_t& bytes) {
  std::vector<Content> contents;
  RETURN_IF_FAILED(Measure(ccx, rows, texts, kAll, contents));
  const std::int64_t count = ccx.Grid().Sum(rows.LocalRows());
  bytes += count * static_cast<std::int64_t>(layout.file->RowLength());
  for (std::size_t i = 0; i < texts.size(); ++i) bytes -= count * texts[i]->length - contents[i].total;
  return {};
}

// Whether long texts make the table so large that it should be compressed. Checked only when the table gets
// large or longer rows. Collective.
Status FindPadding(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
                   const TableFile& rows, const qjVarList& wanted, bool& isMostlyPadding) {
  constexpr std::int64_t kLongText = 1000, kLargeTable = std::int64_t{128} << 20;  // bytes
  constexpr std::int64_t kMinRatio = 16;  // to the size of the values
  const auto longTexts = [](const qjVarList& columns) {
    Columns found;
    for (const qjVar& column : columns) {
      if (IsText(column) && column.length >= kLongText) found.push_back(&column);
    }
    return found;
  };
  const Columns old = longTexts(*table.columns), added = longTexts(*from.columns);
  // Rows can't be appended to tables that are both ordered and compressed.
  if ((old.empty() && added.empty()) || table.file->IsCompressed() || !table.orderBy.empty()) return {};
  const std::int64_t before = table.file->globalRows * static_cast<std::int64_t>(table.file->RowLength());
  std::int64_t rowLength = 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const SharedTable wide = WidenColumns(std::make_shared<const ServerTable>(table), wanted);
    rowLength = static_cast<std::int64_t>(wide->file->RowLength());
    return Status();
  }));
  const std::int64_t bytes = (table.file->globalRows + ccx.Grid().Sum(rows.LocalRows())) * rowLength;
  if (bytes <= kLargeTable || (wanted.empty() && before > kLargeTable)) return {};
  std::int64_t content = 0;
  RETURN_IF_FAILED(FindContent(ccx, table, *table.file, old, content));
  RETURN_IF_FAILED(FindContent(ccx, from, rows, added, content));
  isMostlyPadding = bytes / kMinRatio > content;
  return {};
}

}  // namespace

Status FindEmpty(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 std::vector<char>& areEmpty) {
  const ServerTable& table = *visible.table;
  areEmpty.assign(columns.size(), false);
  if (columns.empty() || !IsOurClient(ccx)) return {};
  // Only the process that talks to the client knows its rights.
  const bool isSecret = HidesSome(visible) || !ChangersMayRead(ccx, table);
  if (ccx.Grid().Maximum(isSecret)) return {};
  Columns single;  // stored columns with one value in each row
  std::ranges::copy_if(columns, std::back_inserter(single), [&](const qjVar* column) {
    return column->offset >= 0 && CountValues(*table.columns, *column, table.file->RowLength()) == 1;
  });
  std::vector<Content> contents;
  RETURN_IF_FAILED(Measure(ccx, *table.file, single, 1, contents));
  for (std::size_t i = 0, next = 0; next < single.size(); ++i) {
    if (columns[i] == single[next]) areEmpty[i] = contents[next++].longest == 0;
  }
  return {};
}

Status FindUntyped(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                   std::vector<char>& areUntyped) {
  RETURN_IF_FAILED(FindEmpty(ccx, visible, columns, areUntyped));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (IsUsed(*visible.table, *columns[i])) areUntyped[i] = false;
  }
  return {};
}

Status ReportChangedType(RequestContext& ccx, const qjVar& column) {
  ccx.journal->Message(
      StatusLevel::Error,
      U"Column \"" + column.name + U"\" has got values of another type meanwhile. Append the rows again.");
  return ZOLT_E_VARS_DIFFER_BETWEEN_TABLES;
}

Status AdaptTable(RequestContext& ccx, const ServerTable& from, ServerTable& table,
                  std::shared_ptr<TableFile>& rows) {
  qjVarList wanted;
  bool isMostlyPadding = false;
  RETURN_IF_FAILED(FindWanted(ccx, from, table, *rows, wanted));
  if (IsOurClient(ccx)) RETURN_IF_FAILED(FindPadding(ccx, from, table, *rows, wanted, isMostlyPadding));
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(WidenTable(ccx, table, wanted, isMostlyPadding));
    return FitRows(ccx, from, table, rows);
  });
}

Status ExtendTexts(RequestContext& ccx, ServerTable& table, const qjVarList& wanted) {
  SharedTable wide;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    wide = WidenColumns(std::make_shared<const ServerTable>(table), wanted);
    return Status();
  }));
  bool isMostlyPadding = false;
  const TableFile noRows(wide->file->RowLength(), table.file->Limit());
  RETURN_IF_FAILED(FindPadding(ccx, *wide, table, noRows, wanted, isMostlyPadding));
  return Agreed(ccx, [&] { return WidenTable(ccx, table, wanted, isMostlyPadding); });
}

}  // namespace zolt
