#include "scan/visible_rows.h"

#include <algorithm>
#include <atomic>
#include <span>
#include <utility>

#include "request/program_log.h"
#include "request/tables.h"
#include "scan/row_counts.h"
#include "tables/partitions.h"
#include "tables/reserved_memory.h"
#include "tables/table.h"
#include "threads/pool.h"

namespace zolt {
namespace {

using Values = std::shared_ptr<const ComputedValues>;

// Programs don't modify their inputs.
char* Writable(const char* address) { return const_cast<char*>(address); }

// Runs the program of computed columns on one thread.
class ColumnProgram {
 public:
  ColumnProgram(RequestContext& request, const ComputedColumns& itsColumns, PoolThread& itsThread)
      : ccx(request),
        columns(itsColumns),
        thread(itsThread),
        journal(ccx.instance.host.CreateJournal("cmpJnl")),
        program(columns.program->CreateProgram({journal.get(), [] { return true; }})),
        firstInPartition(Find(U"__first_in_partition")),
        lastInPartition(Find(U"__last_in_partition")) {
    if (double* const number = Find(U"__threadid")) *number = static_cast<double>(thread.Index());
    if (double* const number = Find(U"__rankid")) *number = ccx.Grid().Rank();
  }

  // Begins a sequence of consecutive rows: a partition, or a range of rows of an unpartitioned table.
  void Start(const RowSource& source, const RowChunk& rows, bool arePartition) {
    program->StartPass();
    isAtStart = arePartition;
    last = arePartition && lastInPartition ? FindLastRow(source, rows) : -1;
  }

  Status Run(const SelectedRows& rows, char* values);

 private:
  double* Find(TextView name) { return FindAutomatic(*columns.program, *program, name); }
  RowProgram::Result RunEach(const SelectedRows& rows, char* values);

  RequestContext& ccx;
  const ComputedColumns& columns;
  PoolThread& thread;
  const std::unique_ptr<QJJournal> journal;
  const std::unique_ptr<RowProgram> program;
  double* const firstInPartition;
  double* const lastInPartition;
  bool isAtStart = false;  // whether the next row is the first one of a partition
  std::int64_t last = -1;
};

Status ColumnProgram::Run(const SelectedRows& rows, char* values) {
  columns.InitializeRows(rows, values);
  const bool inBulk = rows.Size() == rows.count && !firstInPartition && !lastInPartition;
  const ProgramArea areas[] = {{Writable(rows.first), rows.rowLength}, {values, columns.RowLength()}};
  const RowProgram::Result result = inBulk ? program->RunRows(areas, rows.count) : RunEach(rows, values);
  if (result == RowProgram::Result::Error) {
    PassOnFailure(ccx, *journal, U"A computed column wrote outside the bounds of an array.");
    return ZOLT_E_PROGRAM_FAILED;
  }
  // Programs stored with the table write no log for the request, which might not be allowed to see all rows.
  if (&columns == ccx.visible.computed.get()) dumpLogToTempTable(ccx, *journal, thread.Index());
  return {};
}

RowProgram::Result ColumnProgram::RunEach(const SelectedRows& rows, char* values) {
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const std::size_t place = rows.Place(i);
    if (firstInPartition) *firstInPartition = std::exchange(isAtStart, false);
    if (lastInPartition) *lastInPartition = rows.Number(i) == last;
    char* const areas[] = {Writable(rows.Row(i)), values + place * columns.RowLength()};
    if (program->Run(areas) == RowProgram::Result::Error) return RowProgram::Result::Error;
  }
  return RowProgram::Result::Normal;
}

RowChunk WholeBlocks(std::span<const TableFile::Place> places) {
  RowChunk rows;
  for (const TableFile::Place& place : places) rows.push_back({&place, 0, place.block->rows});
  return rows;
}

// Removes the rows at the beginning of each block that already have values.
void RemoveComputedRows(const TableFile& file, const std::vector<std::int64_t>& firstRows,
                        std::vector<RowChunk>& chunks) {
  for (RowChunk& chunk : chunks) {
    for (BlockRowRange& run : chunk) {
      const auto block = static_cast<std::size_t>(run.place - file.Blocks().data());
      run.begin = std::max(run.begin, firstRows[block]);
    }
    std::erase_if(chunk, [](const BlockRowRange& run) { return run.begin >= run.end; });
  }
  std::erase_if(chunks, [](const RowChunk& chunk) { return chunk.empty(); });
}

Status RunPrograms(RequestContext& ccx, const ComputedColumns& columns, const RowSource& source,
                   const std::vector<RowChunk>& chunks, bool arePartitions, const ComputedValues& target,
                   ReservedMemory& reserved) {
  std::atomic<std::size_t> next = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    RowReader reader(source);
    ColumnProgram program(ccx, columns, thread);
    for (std::size_t chunk; (chunk = next++) < chunks.size();) {
      program.Start(source, chunks[chunk], arePartitions);
      for (const BlockRowRange& run : chunks[chunk]) {
        RETURN_IF_FAILED(reader.Open(run));
        char* values = target.Of(run.place->block) + static_cast<std::size_t>(run.begin) * target.RowLength();
        while (const SelectedRows* rows = reader.Next()) {
          if (thread.MustStop()) return {};
          const std::size_t bytes = rows->count * target.RowLength();
          RETURN_IF_FAILED(reserved.Take(source.file->Limit(), bytes));
          RETURN_IF_FAILED(program.Run(*rows, values));
          values += bytes;
        }
      }
    }
    return {};
  };
  return ccx.Threads().Run(std::min(chunks.size(), ccx.Threads().Size()), task);
}

// `file` contains all rows of the table or those of one partition.
Status Compute(RequestContext& ccx, const ServerTable& table, const ComputedColumns& columns,
               const std::shared_ptr<const TableFile>& file, Values& values) {
  values = columns.CachedValues();
  if (values && values->BelongTo(file)) return {};
  RowSource source;
  if (columns.ofTable) RETURN_IF_FAILED(Compute(ccx, table, *columns.ofTable, table.file, source.computed));
  source.where = columns.visible.get();

  const bool hasOrder = columns.program->NeedsRowOrder();  // then values of a block depend on other blocks
  if (hasOrder) values = nullptr;
  std::int64_t newRows = 0;
  for (const TableFile::Place& place : file->Blocks()) {
    newRows += place.block->rows - (values ? values->RowsOf(*place.block) : 0);
  }
  const MemoryLimit& limit = TablesOf(ccx).Limit();
  ReservedMemory reserved;  // slow programs take long to fill it
  RETURN_IF_FAILED(reserved.Reserve(limit, static_cast<std::size_t>(newRows) * columns.RowLength()));

  auto newValues = std::make_shared<ComputedValues>(file, columns.RowLength());
  TableFile missing(file->RowLength(), limit);  // without deletion marks: deleted rows may be restored later
  std::vector<std::int64_t> firstMissing;       // first row without values in each block of `missing`
  for (const TableFile::Place& place : file->Blocks()) {
    const std::int64_t known = newValues->Add(place.block, values.get());
    if (known == place.block->rows) continue;
    missing.ShareBlock(place.block);
    firstMissing.push_back(known);
  }
  source.file = &missing;
  const bool byPartition = hasOrder && table.partitions;
  std::vector<RowChunk> chunks = hasOrder ? WholePartitions(table, missing) : SplitIntoChunks(source);
  RemoveComputedRows(missing, firstMissing, chunks);
  ccx.client.StopReading();  // also if only other processes have rows, so that the client can cancel
  if (newRows > 0)
    RETURN_IF_FAILED(RunPrograms(ccx, columns, source, chunks, byPartition, *newValues, reserved));
  values = std::move(newValues);
  columns.Store(values);
  return {};
}

// Whether row readers can compute the columns on the fly: the program can't fail and the values need little
// memory.
bool CanComputeOnTheFly(const ComputedColumns& columns) {
  constexpr std::size_t kLongestRow = 4096;
  return columns.program->IsPure() && columns.RowLength() <= kLongestRow;
}

}  // namespace

std::vector<RowChunk> WholePartitions(const ServerTable& table, const TableFile& file) {
  const std::span blocks = file.Blocks();
  if (!table.partitions || blocks.size() != table.file->Blocks().size()) return {WholeBlocks(blocks)};
  std::vector<RowChunk> ranges;
  for (const Partition& partition : table.partitions->partitions) {
    ranges.push_back(WholeBlocks(blocks.subspan(partition.firstBlock, partition.blockCount)));
  }
  return ranges;
}

Status OpenVisibleRows(RequestContext& ccx, const VisibleTable& visible, RowSource& rows) {
  const ServerTable& table = *visible.table;
  rows = {visible.file.get(), visible.clause.get()};
  if (visible.computed && !CanComputeOnTheFly(*visible.computed)) {
    return Compute(ccx, table, *visible.computed, visible.file, rows.computed);
  }
  rows.fresh = visible.computed.get();
  const bool areWanted = !visible.needsComputedColumns || *visible.needsComputedColumns;
  if (table.computed && areWanted) return Compute(ccx, table, *table.computed, table.file, rows.computed);
  return {};
}

Status ComputeColumns(RequestContext& ccx, const ServerTable& table) {
  Values values;
  return table.computed ? Compute(ccx, table, *table.computed, table.file, values) : Status();
}

}  // namespace zolt
