#include "engines/new_tables/derive.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <string>

#include "engines/new_tables/copy.h"
#include "engines/new_tables/repartition.h"
#include "request/body.h"
#include "request/columns.h"
#include "request/program_log.h"
#include "scan/row_counts.h"

namespace zolt {
namespace {

// Runs the client's program for each row of the source and collects the rows that it writes.
class DerivedRows final : public RowMaker {
 public:
  DerivedRows(RequestContext& request, const DeriveProgram& itsDerived, const RowMap& itsMap,
              PoolThread& itsThread)
      : ccx(request),
        derived(itsDerived),
        map(itsMap),
        thread(itsThread),
        journal(ccx.instance.host.CreateJournal("cmpJnl")),
        program(derived.program->CreateProgram({journal.get(), [this] { return WriteRow(); }})),
        writesRow(Find(U"__zolt_output")),
        isFirst(Find(U"__first_in_partition")),
        isLast(Find(U"__last_in_partition")),
        canRunTogether(derived.clearsRows && !writesRow && !isFirst && !isLast &&
                       !derived.program->HasOutputStatement() && !derived.program->NeedsRowOrder()),
        newRow(map.RowLength(), '\0') {}

  Status Begin(const RowSource& source, const RowChunk& rows) override {
    program->StartPass();
    isAtStart = true;
    last = derived.readsPartitions && isLast ? FindLastRow(source, rows) : -1;
    return {};
  }

  Status Make(const SelectedRows& rows, NewRows& made) override {
    target = &made;
    if (canRunTogether) {
      RETURN_IF_FAILED(RunBatch(rows));
    } else {
      for (std::size_t i = 0; i < rows.Size(); ++i) RETURN_IF_FAILED(Run(rows, i));
    }
    dumpLogToTempTable(ccx, *journal, thread.Index());
    return {};
  }

  std::string SaveState() const override {
    const std::string variables = program->SaveState();
    return (isAtStart ? '1' : '0') + newRow + variables;
  }
  void RestoreState(std::string_view kept) override {
    isAtStart = kept.front() == '1';
    newRow = kept.substr(1, newRow.size());
    program->RestoreState(kept.substr(1 + newRow.size()));
  }

 private:
  double* Find(TextView name) { return FindAutomatic(*derived.program, *program, name); }

  // Runs the program over a whole batch, for programs that write at most one row per input row.
  Status RunBatch(const SelectedRows& rows) {
    std::byte* first;
    RETURN_IF_FAILED(target->Add(rows.Size(), first));
    char* const made = reinterpret_cast<char*>(first);
    const std::size_t length = map.RowLength(), ofComputed = rows.computed ? rows.computedLength : 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      map.MakeRow(rows.Row(i), ofComputed > 0 ? rows.Computed(i) : nullptr, made + i * length);
    }
    ProgramArea areas[] = {{const_cast<char*>(rows.first), rows.rowLength, rows.denseColumns},
                           {const_cast<char*>(rows.computed), ofComputed},
                           {made, length}};
    if (rows.Size() < rows.count) {
      chosen.resize(rows.Size() * (rows.rowLength + ofComputed));
      char* const computed = chosen.data() + rows.Size() * rows.rowLength;
      rows.Copy(reinterpret_cast<std::byte*>(chosen.data()));
      for (std::size_t i = 0; ofComputed > 0 && i < rows.Size(); ++i) {
        std::memcpy(computed + i * ofComputed, rows.Computed(i), ofComputed);
      }
      areas[0] = {chosen.data(), rows.rowLength};
      areas[1] = {computed, ofComputed};
    }
    if (program->RunRows(areas, rows.Size()) == RowProgram::Result::Error) return Fail();
    DropDeleted(made, rows.Size());
    return {};
  }

  void DropDeleted(char* made, std::size_t count) {
    const std::span<const std::size_t> deleted = program->DeletedRows();
    if (deleted.empty()) return;
    const std::size_t length = map.RowLength();
    char* next = made + deleted[0] * length;
    for (std::size_t i = 0; i < deleted.size(); ++i) {
      const std::size_t begin = deleted[i] + 1, end = i + 1 < deleted.size() ? deleted[i + 1] : count;
      std::memmove(next, made + begin * length, (end - begin) * length);
      next += (end - begin) * length;
    }
    target->Drop(deleted.size());
  }

  Status Fail() {
    PassOnFailure(ccx, *journal, U"The program wrote outside the bounds of an array.");
    return ZOLT_E_INVALID_OPTION;
  }

  Status Run(const SelectedRows& rows, std::size_t i) {
    char* const row = const_cast<char*>(rows.Row(i));  // programs don't modify their inputs
    char* const computed = rows.computed ? const_cast<char*>(rows.Computed(i)) : nullptr;
    if (isAtStart || derived.clearsRows) {
      map.MakeRow(row, computed, newRow.data());
    } else {
      map.SetValues(row, computed, newRow.data());
    }
    if (writesRow) *writesRow = 0;
    if (isFirst) *isFirst = derived.readsPartitions && isAtStart;
    if (isLast) *isLast = rows.Number(i) == last;
    isAtStart = false;

    char* const areas[] = {row, computed, newRow.data()};
    const RowProgram::Result result = program->Run(areas);
    RETURN_IF_FAILED(failure);
    if (result == RowProgram::Result::Error) return Fail();
    if (result == RowProgram::Result::Normal && WritesAtEnd()) (void)WriteRow();
    return failure;
  }

  // Whether a row is written at the end of the program.
  bool WritesAtEnd() const {
    if (writesRow) return *writesRow == 1;
    if (derived.program->HasOutputStatement()) return false;
    return !isLast || !derived.isPartitioned || *isLast == 1;
  }

  bool WriteRow() {
    std::byte* place;
    KeepFirst(failure, target->Add(1, place));
    if (failure.Ok()) std::memcpy(place, newRow.data(), newRow.size());
    return failure.Ok();
  }

  RequestContext& ccx;
  const DeriveProgram& derived;
  const RowMap& map;
  PoolThread& thread;
  const std::unique_ptr<QJJournal> journal;
  const std::unique_ptr<RowProgram> program;
  double* const writesRow;  // automatic variables; null if the program doesn't use them
  double* const isFirst;
  double* const isLast;
  const bool canRunTogether;  // batches of rows
  std::vector<char> chosen;   // selected rows, followed by their computed values
  std::string newRow;
  NewRows* target = nullptr;
  Status failure;
  bool isAtStart = true;
  std::int64_t last = -1;  // row number of the partition's last row
};

// Programs that carry values from row to row need all rows in order.
RowDependency DependencyOf(const DeriveProgram& derived) {
  if (!derived.program->NeedsRowOrder() && derived.clearsRows) return RowDependency::None;
  if (derived.readsPartitions || derived.isPartitioned) return RowDependency::Partition;
  const auto isRetained = [](const ProgramSymbol* symbol) { return symbol->isRetained; };
  const bool carriesValues =
      derived.program->CarriesValues() || std::ranges::any_of(derived.program->Symbols(), isRetained);
  return carriesValues ? RowDependency::All : RowDependency::None;
}

// Copies the rows that the program looks up, as far as the request may see them. Texts get the encoding of
// the program.
Status LinkTable(RequestContext& ccx, const VisibleTable& visible, std::shared_ptr<TableFile>& rows,
                 LinkedTable& linked) {
  CopiedColumns copied(ccx, ccx.visible.table->encoding, RowMap::Unencodable::Substitute);
  const std::vector<const qjVar*> columns = AllColumns(visible);
  for (const qjVar* const column : columns) RETURN_IF_FAILED(copied.Add(visible, *column));
  RETURN_IF_FAILED(GatherRows(ccx, visible, copied.Map(), rows));
  linked = {.name = visible.table->wideName, .rowLength = rows->RowLength(), .columns = {}, .chunks = {}};
  for (const qjVar& column : *copied.Layout().Columns()) {
    const ValueLocation place = PlaceOf(column);
    const ProgramUnit unit = UnitOf(*columns[linked.columns.size()]);
    linked.columns.push_back({column.name, place.isText, place.offset, place.length, unit});
  }
  for (const TableFile::Place& place : rows->Blocks()) {
    linked.chunks.push_back({reinterpret_cast<const char*>(place.block->stored.data()),
                             static_cast<std::size_t>(place.block->rows)});
  }
  return {};
}

}  // namespace

Status DeriveRows(RequestContext& ccx, DeriveOptions options, TemporaryTable& made,
                  const std::function<void()>& begin) {
  std::vector<std::shared_ptr<TableFile>> linkedRows;
  for (const VisibleTable& further : ccx.furtherTables) {
    RETURN_IF_FAILED(LinkTable(ccx, further, linkedRows.emplace_back(), options.linked.emplace_back()));
  }
  DeriveProgram derived;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CompileDerive(ccx, options, derived); }));
  const bool isPartitionedLater = !ccx.body.groupNames.empty();
  const Rows rows = RowsLike(ccx, ccx.visible);
  RETURN_IF_FAILED(
      AddTempTable(ccx, derived.layout, made,
                   isPartitionedLater ? RowsToDistribute(rows, derived.layout.RowLength()) : rows));
  begin();
  if (derived.isPartitioned) made.table->partitionBy = ccx.visible.table->partitionBy;
  const RowMap map(*derived.layout.Columns(), derived.layout.RowLength(), derived.copies);
  const auto newMaker = [&](PoolThread& thread) {
    return std::make_unique<DerivedRows>(ccx, derived, map, thread);
  };
  return MakeRows(ccx, ccx.visible, *made.table, newMaker, DependencyOf(derived));
}

}  // namespace zolt
