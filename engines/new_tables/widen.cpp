/*
 * Gives the stored columns of a table the type and length that other columns of the same names
 * need, and rewrites the rows to match. WidenColumns makes the new description with a file that
 * has no blocks yet; WidenTable then moves the rows into new blocks on several threads and
 * corrects the partitions. Their keys change along with the columns, but their block positions can
 * change just after the move, when it is known how many blocks each old one has become. FitRows
 * uses the same move for separate rows that are to go with a table.
 */
#include "engines/new_tables/widen.h"

#include <algorithm>
#include <new>
#include <numeric>
#include <utility>
#include <vector>

#include "request/formulas.h"
#include "runtime/time/date_formats.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"
#include "tables/partitions.h"
#include "threads/pool.h"

namespace zolt {
namespace {

using Places = std::vector<TableFile::Place>;

// A column with a negative offset has no place in the rows; it keeps its description and is not
// copied.
bool IsStored(const qjVar& column) { return column.offset >= 0; }

// Returns the column that a stored column must store the values of, too, or null if it can do so already.
const qjVar* FindUnfit(const qjVar& column, const qjVarList& wanted) {
  const qjVar* const other = IsStored(column) ? wanted.FindName(column.name) : nullptr;
  // For a column of length 8, a wanted one of the same type is unfit with length 20 but not with
  // length 5, so columns of the same type don't shrink.
  return other && (!HasSameType(column, *other) || other->length > column.length) ? other : nullptr;
}

// Formats that show whole texts are extended, too.
void Lengthen(qjVar& column, std::int64_t length) {
  // The widths are compared with the old length, so the length itself must change last. From 8 to
  // 20, a width of 8 becomes 20, while one of 5 stays.
  if (column.formatWidth == column.length) column.formatWidth = length;
  if (column.formatW == column.length) column.formatW = static_cast<std::int32_t>(length);
  column.length = length;
}

void Change(qjVar& column, const qjVar& wanted) {
  if (HasSameType(column, wanted)) return Lengthen(column, wanted.length);
  column.type = wanted.type;
  column.length = wanted.length;
  column.format = wanted.format;
  column.formatWidth = wanted.formatWidth;
  column.formatW = wanted.formatW;
  column.formatD = wanted.formatD;
}

// Each field of a key has the width of its column's format, padded with blanks.
std::string WidenKey(std::string_view key, const std::vector<const qjVar*>& from,
                     const std::vector<const qjVar*>& to) {
  std::string wide;
  // With widths that grow from 4 and 1 to 6 and 1, the first 4 characters get two blanks behind
  // them before the last one follows.
  for (std::size_t i = 0; i < from.size(); ++i) {
    const auto width = static_cast<std::size_t>(from[i]->formatWidth);
    wide += key.substr(0, width);
    wide.append(static_cast<std::size_t>(to[i]->formatWidth) - width, ' ');
    key.remove_prefix(width);
  }
  return wide;
}

void WidenPartitions(const ServerTable& old, ServerTable& table) {
  const auto from = PartitionColumns(old), to = PartitionColumns(table);
  auto index = std::make_shared<PartitionIndex>(*old.partitions);
  // The key and the order depend on lengths and offsets, so the table must have its new columns by
  // now. Block positions are still those of the old file.
  index->keyLength = PartitionKey(table).Length();
  index->order =
      std::make_shared<const RowOrder>(*table.columns, table.orderBy, old.partitions->order->TextOrder());
  for (Partition& partition : index->partitions) partition.key = WidenKey(partition.key, from, to);
  table.partitions = std::move(index);
}

RowMap MapRows(const ServerTable& from, const ServerTable& to) {
  std::vector<RowMap::Move> moves;
  for (const qjVar& column : *to.columns) {
    const qjVar* const source = IsStored(column) ? from.columns->FindName(column.name) : nullptr;
    // Values of another type are not copied.
    if (!source || !HasSameType(*source, column)) continue;
    const std::int64_t values = CountValues(*from.columns, *source, from.file->RowLength());
    // A column can have several values in a row, which one move covers: 3 values of 8 bytes make
    // 24.
    const auto length = static_cast<std::size_t>(std::min(source->length, column.length) * values);
    moves.push_back({false, source->offset, column.offset, length});
  }
  return {*to.columns, to.file->RowLength(), std::move(moves)};
}

// Longer rows may need more blocks, since each reader needs memory for a whole one.
Status MoveBlock(const TableFile::Place& place, const RowMap& map, const TableFile& target, Places& moved) {
  BlockReader reader;
  const FileBlock& block = *place.block;
  const auto* const rows = reinterpret_cast<const char*>(reader.ResolveView(block, target.Limit()));
  if (!rows) return ZOLT_E_NO_MEMORY;
  // The old row length comes from the block itself, which must have at least one row.
  const auto count = static_cast<std::size_t>(block.rows), length = block.bytes / count;
  // A row that is longer than the limit still gets a block of its own, and the loop goes on. If 3
  // rows fit, a block of 8 becomes blocks of 3, 3 and 2, and marks and numbers are divided in the
  // same way.
  const std::size_t most = std::max(TableFile::kMostPacked / map.RowLength(), std::size_t{1});
  const std::vector<RowMark> marks = place.CopyMarks();
  for (std::size_t begin = 0, end; begin < count; begin = end) {
    end = std::min(begin + most, count);
    const std::size_t bytes = (end - begin) * map.RowLength();
    RowMemory memory;
    RETURN_IF_FAILED(target.Limit().Take(bytes, memory));
    auto* next = reinterpret_cast<char*>(memory.data());
    for (std::size_t row = begin; row < end; ++row, next += map.RowLength()) {
      map.MakeRow(rows + row * length, nullptr, next);
    }
    moved.push_back(
        {.block = target.MakeBlock(std::move(memory), bytes),
         .firstRow = 0,
         .marks = RowMarks::Of({&marks[begin], &marks[begin] + (end - begin)}),
         .numbers = place.NumbersOf(static_cast<std::int64_t>(begin), static_cast<std::int64_t>(end))});
  }
  return {};
}

// Returns in `counts` the number of new blocks for each old one.
Status MoveRows(ThreadPool& pool, const RowMap& map, bool compress, std::shared_ptr<TableFile>& file,
                std::vector<std::size_t>& counts) {
  const std::shared_ptr<TableFile> old = file;
  const auto next = std::make_shared<TableFile>(map.RowLength(), old->Limit(), compress);
  next->globalRows = old->globalRows;
  // Each job fills the list of its own old block, so the order of the blocks doesn't depend on
  // which job ends first.
  std::vector<Places> moved(old->Blocks().size());
  RETURN_IF_FAILED(RunJobs(pool, moved.size(), moved.size(),
                           [&](std::size_t i) { return MoveBlock(old->Blocks()[i], map, *next, moved[i]); }));
  for (const Places& places : moved) {
    counts.push_back(places.size());
    for (const TableFile::Place& place : places) next->ShareBlock(place.block, place.marks, place.numbers);
  }
  file = next;
  return {};
}

void CountBlocks(const std::vector<std::size_t>& counts, PartitionIndex& index) {
  std::size_t firstBlock = 0;
  for (Partition& partition : index.partitions) {
    // The old position must be read before it is replaced below. For counts of 1, 3, 2 and 1 and
    // two partitions of 2 blocks, the new ones have 4 and 3 blocks and begin at 0 and 4.
    // Partitions must follow each other without gaps.
    const auto begin = counts.begin() + static_cast<std::ptrdiff_t>(partition.firstBlock);
    partition.blockCount =
        std::accumulate(begin, begin + static_cast<std::ptrdiff_t>(partition.blockCount), std::size_t{0});
    partition.firstBlock = std::exchange(firstBlock, firstBlock + partition.blockCount);
  }
}

}  // namespace

bool HasSameType(const qjVar& one, const qjVar& other) {
  const bool isNumeric = one.type == qjVar::kNumeric;
  if (isNumeric != (other.type == qjVar::kNumeric)) return false;
  // Numbers also need formats for which DatesOfFormat agrees; for other columns neither length nor
  // format matters.
  return !isNumeric || DatesOfFormat(one.format) == DatesOfFormat(other.format);
}

SharedTable WidenColumns(const SharedTable& table, const qjVarList& wanted) {
  const auto fits = [&](const qjVar& column) { return !FindUnfit(column, wanted); };
  // WidenTable compares pointers to learn that no column has changed, so the same table must come
  // back here.
  if (std::all_of(table->columns->begin(), table->columns->end(), fits)) return table;
  constexpr std::int64_t kAlignment = 8;
  auto wide = std::make_shared<ServerTable>(*table);
  auto columns = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  std::int64_t rowLength = 0;
  for (qjVar column : *table->columns) {
    if (IsStored(column)) {
      const std::int64_t values = CountValues(*table->columns, column, table->file->RowLength());
      if (const qjVar* const unfit = FindUnfit(column, wanted)) Change(column, *unfit);
      column.offset = static_cast<std::int32_t>(rowLength);
      // Rounds up to a multiple of 8, so 13 bytes take 16. Columns that fit get new offsets, too,
      // because those before them may have grown.
      rowLength += (column.length * values + kAlignment - 1) / kAlignment * kAlignment;
      // A row that is too long ends in an exception rather than a Status.
      if (std::cmp_greater(rowLength, RowLayout::kLongestRow)) throw std::bad_alloc();
    }
    columns->AddVar(std::move(column));
  }
  wide->columns = std::move(columns);
  wide->file = std::make_shared<TableFile>(static_cast<std::size_t>(rowLength), table->file->Limit(),
                                           table->file->IsCompressed());
  wide->file->globalRows = table->file->globalRows;
  if (wide->partitions) WidenPartitions(*table, *wide);
  return wide;
}

Status WidenTable(RequestContext& ccx, ServerTable& table, const qjVarList& wanted, bool compress) {
  const auto old = std::make_shared<const ServerTable>(table);
  const SharedTable wide = WidenColumns(old, wanted);
  if (wide == old && !compress) return {};
  std::vector<std::size_t> counts;
  std::shared_ptr<TableFile> rows = old->file;
  RETURN_IF_FAILED(
      MoveRows(ccx.Threads(), MapRows(*old, *wide), compress || rows->IsCompressed(), rows, counts));
  // The table changes only after the rows have been moved, so a failure until then leaves it as it
  // was.
  table = *wide;
  table.file = std::move(rows);
  if (table.partitions) {
    auto index = std::make_shared<PartitionIndex>(*table.partitions);
    CountBlocks(counts, *index);
    table.partitions = std::move(index);
  }
  // Columns may have moved within the row, so formulas are compiled again.
  return table.computed ? compileFormulas(ccx, table, table.computed->formulas) : Status();
}

Status FitRows(RequestContext& ccx, const ServerTable& from, const ServerTable& table,
               std::shared_ptr<TableFile>& rows) {
  const RowMap map = MapRows(from, table);
  // Rows stay compressed only if the table's file is compressed and has no partitions; plain rows
  // are not compressed here.
  const bool compress = rows->IsCompressed() && table.file->IsCompressed() && !table.partitions;
  if (map.CopiesWholeRows(rows->RowLength()) && compress == rows->IsCompressed()) return {};
  std::vector<std::size_t> counts;
  return MoveRows(ccx.Threads(), map, compress, rows, counts);
}

}  // namespace zolt
