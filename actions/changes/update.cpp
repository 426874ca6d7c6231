// Updates columns of existing rows.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "actions/changes/client_rows.h"
#include "engines/new_tables/adapt.h"
#include "engines/new_tables/change.h"
#include "request/access.h"
#include "request/columns.h"
#include "request/finish_table.h"
#include "request/formulas.h"
#include "request/program_log.h"
#include "request/reply.h"
#include "request/tables.h"
#include "runtime/text/literals.h"
#include "scan/missing_value_filter.h"
#include "scan/visible_rows.h"
#include "tables/append.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

// Parameters of the request: new values, a program that computes them, or both.
struct NewValues : ClientRows {
  using ClientRows::ClientRows;
  std::vector<char> row;
  std::int32_t programLength = 0;
  Text program;

  void Describe(ParameterList& list) {
    ClientRows::Describe(list);
    list.Elements(row, rowLength);
    if (!(options & kProgram)) return;
    list.Record(programLength);
    list.Elements(program, programLength);
  }
};

// Changes to each row: first the values from the client are set, then the program runs.
struct Changes {
  const char* values;
  std::optional<RowMap> map;
  std::unique_ptr<ProgramCompiler> program;  // null: only the values
  // Columns that must not lose values because a calculation of the program has no result.
  std::vector<const qjVar*> guarded;
  std::vector<const qjVar*> kept;  // partition columns, whose new values are ignored
};

Status CheckColumns(RequestContext& ccx, const std::vector<const qjVar*>& columns) {
  const ServerTable& table = *ccx.visible.table;
  for (const qjVar* const column : columns) {
    if (IsPartitionColumn(table, *column)) {
      return ccx.journal->Report(ZOLT_E_UPDATE_PARTITION_VAR, {TextView(column->name)});
    }
    if (column->offset < 0) {
      return ccx.journal->Report(ZOLT_E_WRITE_COMPUTED_COLUMN,
                                 {TextView(column->name), TextView(table.wideName)});
    }
  }
  return {};
}

// Enlarges the columns for which our client gives longer lengths. Others see that with the new values.
// Collective.
Status MakeRoom(RequestContext& ccx, NewValues& newValues) {
  if (newValues.lengths.empty()) return {};
  const auto longer = std::make_shared<ServerTable>(*ccx.visible.table);
  qjVarList wanted;
  const Status found = Agreed(ccx, [&] {
    for (const qjVar* const column : newValues.columns) RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
    return newValues.FindLengths(ccx, wanted);
  });
  RETURN_IF_FAILED(found);
  RETURN_IF_FAILED(ExtendTexts(ccx, *longer, wanted));
  if (newValues.row.empty()) newValues.columns.clear();  // the program has the values
  FinishTable(ccx, *longer);
  return UseTableState(ccx, longer);
}

Status Prepare(RequestContext& ccx, const NewValues& newValues, Changes& changes) {
  const ServerTable& table = *ccx.visible.table;
  if (HasLevels(table)) return ZOLT_E_ROWS_ARE_FIXED;
  RETURN_IF_FAILED(CheckColumns(ccx, newValues.columns));
  std::vector<RowMap::Move> moves;
  if (!newValues.columns.empty()) RETURN_IF_FAILED(newValues.Map(ccx, table, moves));
  changes.values = newValues.row.data();
  changes.map.emplace(*table.columns, table.file->RowLength(), std::move(moves));
  if (newValues.program.empty()) return {};
  const bool keepsValues = newValues.isOurClient && newValues.options & NewValues::kKeepsValues;
  RETURN_IF_FAILED(CompileUpdate(ccx, newValues.program, keepsValues, changes.program));
  for (const qjVar& column : *table.columns) {
    const ProgramSymbol* const symbol = changes.program->FindSymbol(column.name);
    if (symbol && symbol->isAssigned && IsPartitionColumn(table, column)) changes.kept.push_back(&column);
    if (keepsValues && column.offset >= 0 && symbol && symbol->isAssigned) changes.guarded.push_back(&column);
  }
  return {};
}

// State that all threads share.
struct Update {
  const Changes& changes;
  const RowSource& source;
  const RowOrder* const order;  // null without partitions
  std::atomic<std::int64_t> rows = 0;
  // Number of values that each guarded column loses.
  std::vector<std::atomic<std::int64_t>> lost =
      std::vector<std::atomic<std::int64_t>>(changes.guarded.size());
  std::mutex lock{};
  std::map<std::int64_t, std::vector<std::byte>> moved{};  // by the first row of their block
};

// Changes the selected rows of a block. Each thread has its own.
class BlockUpdater final : public BlockChanger {
 public:
  BlockUpdater(RequestContext& request, Update& itsUpdate, PoolThread& itsThread)
      : ccx(request),
        update(itsUpdate),
        changes(update.changes),
        file(*ccx.visible.table->file),
        thread(itsThread),
        reader(update.source),
        journal(ccx.instance.host.CreateJournal("cmpJnl")) {
    if (!changes.program) return;
    program = changes.program->CreateProgram({journal.get(), [] { return true; }});
  }

  Status Change(TableFile::Place& place) override {
    const TableFile::Place old = place;
    RowMemory copy;
    std::vector<std::byte> rowsToMove;
    std::vector<RowMark> marks;  // empty if no row moves
    std::int64_t changed = 0;
    RETURN_IF_FAILED(reader.Open({&old, 0, old.block->rows}));
    while (const SelectedRows* rows = reader.Next()) {
      if (thread.MustStop()) return {};
      if (rows->Size() == 0) continue;
      RETURN_IF_FAILED(ChangeRows(*rows));
      changed += static_cast<std::int64_t>(rows->Size());
      const auto number = [&](std::size_t i) {
        return static_cast<std::size_t>(rows->Number(i) - old.firstRow);
      };
      if (!copy) RETURN_IF_FAILED(CopyBlock(*old.block, rows->Row(0) - number(0) * file.RowLength(), copy));
      for (std::size_t i = 0; i < rows->Size(); ++i) {
        std::byte* const row = copy.data() + number(i) * file.RowLength();
        const std::span next = std::span(newRows).subspan(i * file.RowLength(), file.RowLength());
        if (Moves(row, next.data())) {
          if (marks.empty()) marks = old.CopyMarks();
          marks[number(i)] = RowMark::Purged;
          rowsToMove.insert(rowsToMove.end(), next.begin(), next.end());
        } else {
          std::ranges::copy(next, row);
        }
      }
    }
    if (program) dumpLogToTempTable(ccx, *journal, thread.Index());
    if (changed == 0) return {};
    update.rows += changed;
    if (marks.empty()) {
      place.block = file.MakeBlock(std::move(copy), old.block->bytes);
      return {};
    }
    {
      const std::lock_guard guard(update.lock);
      update.moved.emplace(old.firstRow, std::move(rowsToMove));
    }
    return DropPurgedRows({std::move(copy), old.block->rows, old.block->bytes}, marks, file, place);
  }
  std::string SaveState() const override { return program->SaveState(); }
  void RestoreState(std::string_view stored) override { program->RestoreState(stored); }

 private:
  Status CopyBlock(const FileBlock& block, const char* rows, RowMemory& copy) const {
    RETURN_IF_FAILED(file.Limit().Take(block.bytes, copy));
    std::memcpy(copy.data(), rows, block.bytes);
    return {};
  }

  // Whether the row gets another place in the order of the table. Equal rows keep theirs.
  bool Moves(const std::byte* old, const std::byte* next) const {
    return update.order && ((*update.order)(old, next) || (*update.order)(next, old));
  }

  char* NewRow(std::size_t i) { return reinterpret_cast<char*>(newRows.data()) + i * file.RowLength(); }

  // Puts the updated rows into `newRows`.
  Status ChangeRows(const SelectedRows& rows) {
    newRows.resize(rows.Size() * file.RowLength());
    rows.Copy(newRows.data());
    for (std::size_t i = 0; i < rows.Size(); ++i) changes.map->SetValues(changes.values, nullptr, NewRow(i));
    if (!program) return {};
    const std::size_t length = rows.computed ? rows.computedLength : 0;
    computed.resize(rows.Size() * length);
    for (std::size_t i = 0; length > 0 && i < rows.Size(); ++i) {
      std::memcpy(computed.data() + i * length, rows.Computed(i), length);
    }
    const ProgramArea areas[] = {{NewRow(0), file.RowLength()}, {computed.data(), length}};
    if (program->RunRows(areas, rows.Size()) == RowProgram::Result::Error) {
      PassOnFailure(ccx, *journal, U"The program wrote outside the bounds of an array.");
      return ZOLT_E_PROGRAM_FAILED;
    }
    for (const qjVar* const column : changes.kept) {
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        std::memcpy(NewRow(i) + column->offset, rows.Row(i) + column->offset, column->length);
      }
    }
    for (std::size_t i = 0; i < changes.guarded.size(); ++i) {
      update.lost[i] += CountLost(PlaceOf(*changes.guarded[i]), rows);
    }
    return {};
  }

  // Counts the values of a column for which the program has no result. Where there was none before, it is an
  // ordinary missing value.
  std::int64_t CountLost(const ValueLocation& column, const SelectedRows& rows) {
    std::int64_t lost = 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      char* const value = NewRow(i) + column.offset;
      double number = 0;
      if (!column.isText) std::memcpy(&number, value, sizeof number);
      const bool isMarked =
          column.isText ? *value == 0 && rows.Row(i)[column.offset] != 0 : IsNoResult(number);
      if (!isMarked) continue;
      lost += HasValue(column, rows.Row(i), nullptr);
      column.isText ? std::memset(value, ' ', 1) : std::memcpy(value, &kMissing, sizeof kMissing);
    }
    return lost;
  }

  RequestContext& ccx;
  Update& update;
  const Changes& changes;
  const TableFile& file;
  PoolThread& thread;
  RowReader reader;
  const std::unique_ptr<QJJournal> journal;
  std::unique_ptr<RowProgram> program;
  std::vector<std::byte> newRows;  // of a batch, one after the other
  std::vector<char> computed;      // their computed values
};

// Fails if a column would lose values. Collective.
Status CheckLost(RequestContext& ccx, const Update& update) {
  Status status;
  for (std::size_t i = 0; i < update.lost.size(); ++i) {
    const std::int64_t lost = ccx.Grid().Sum(update.lost[i]);
    if (lost == 0 || status.Failed()) continue;
    const qjVar& column = *update.changes.guarded[i];
    status = ZOLT_E_PROGRAM_FAILED;
    ccx.journal->Message(StatusLevel::Error,
                         U'"' + column.name + U"\" would lose its value in " +
                             FromAscii(std::to_string(lost)) + (lost == 1 ? U" row" : U" rows") +
                             U", because the calculation has no result there. Nothing was changed. To clear "
                             U"values, write a missing value: " +
                             GenerateNLiteral(column.name) +
                             (column.type == qjVar::kNumeric ? U" = ." : U" = ''"));
  }
  return status;
}

// Collective.
Status UpdateRows(RequestContext& ccx, const Changes& changes, ServerTable& next, std::int64_t& updated) {
  RowSource source;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, source); }));
  Update update{changes, source, next.partitions ? next.partitions->order.get() : nullptr};
  const auto begin = [&](PoolThread& thread) { return std::make_unique<BlockUpdater>(ccx, update, thread); };
  const bool inOrder = changes.program && changes.program->NeedsRowOrder();
  if (inOrder) RETURN_IF_FAILED(ChangeInOrder(ccx, ccx.visible, begin, next));
  const Status changed = Agreed(ccx, [&]() -> Status {
    if (!inOrder) RETURN_IF_FAILED(ChangeBlocks(ccx.Threads(), ccx.visible, begin, next));
    if (update.moved.empty()) return {};
    const auto moved = std::make_shared<TableFile>(next.file->RowLength(), next.file->Limit());
    for (const auto& [firstRow, rows] : update.moved) RETURN_IF_FAILED(moved->AddBufToFile(rows));
    return AppendRows(ccx.Threads(), next, moved);
  });
  updated = ccx.Grid().Sum(update.rows);
  const Status lost = CheckLost(ccx, update);
  return changed.Failed() ? changed : lost;
}

}  // namespace

Status UpdateTableData(RequestContext& ccx) {
  Parameters<NewValues> newValues(ccx, NewValues(ccx.header));
  RETURN_IF_FAILED(newValues.Read());
  RETURN_IF_FAILED(MakeRoom(ccx, newValues));
  Changes changes;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, newValues, changes); }));
  const auto next = std::make_shared<ServerTable>(*ccx.visible.table);
  std::int64_t updated = 0;
  RETURN_IF_FAILED(UpdateRows(ccx, changes, *next, updated));
  if (updated > 0) RETURN_IF_FAILED(PublishRows(ccx, next));

  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{1});
  ccx.client.Write(updated);
  ccx.client.Write(std::int32_t{0});  // the status of the request, which other clients read
  return {};
}

}  // namespace zolt
