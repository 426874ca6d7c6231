// Table with examples of the messages that the journals of a request with groups can contain, from each
// thread.
#include <algorithm>

#include "actions/graphs/graph_tables.h"
#include "host/api/language.h"

namespace zolt {
namespace {

constexpr std::int64_t kTextWidth = 1024;  // bytes

// The messages of one thread. Their numbers identify the thread.
std::vector<JournalLine> MessagesOf(RequestContext& ccx, std::size_t thread, std::size_t threads) {
  // Only the column name is cut to this length, and only for the message that shows it.
  constexpr std::size_t kLongestName = 63;  // bytes
  const ServerTable& table = *ccx.visible.table;
  const std::unique_ptr<QJJournal> journal = ccx.instance.host.CreateJournal("hypgrpjour");
  // Spreads the numbers so that no two threads of a process share one. Thread 1 of 4 gets 1000 * 2
  // * 5 = 10000, and its messages then show 9544 and 9321.1.
  const auto number = static_cast<std::int64_t>(1000 * (thread + 1) * (threads + 1));
  const std::vector<const qjVar*> columns = AllColumns(ccx);
  // A table without columns gives an empty name, as front() must not be called on an empty vector.
  const std::string column = table.encoding->Encode(columns.empty() ? TextView() : columns.front()->name);
  const auto report = [&](Status status, MessageArguments arguments) {
    (void)journal->Report(StatusLevel::Error, status, arguments);
  };
  report(ZOLT_E_PROGRAM_INVALID, {});
  report(ZOLT_E_PROGRAM_ASSIGNS_INPUT, {table.encoding->Cut(column, kLongestName)});
  report(ZOLT_E_NO_CLASS_COLUMNS, {TextView(table.wideName)});
  report(ZOLT_E_BAD_PARM_VALUE, {number - 456, "IntParam"});
  report(ZOLT_E_PARAMETER_VALUE, {static_cast<double>(number) - 678.9, "DblParam"});
  return journal->Drain();
}

Status WriteMessages(RequestContext& ccx, const RowLayout& layout, const ServerTable& table) {
  const auto rank = static_cast<std::size_t>(ccx.Grid().Rank()),
             workerCount = static_cast<std::size_t>(ccx.Grid().Size() - 1), threads = ccx.Threads().Size();
  // With several processes the highest rank leaves here. A single process has a workerCount of 0
  // and goes on to write its own rows.
  if (workerCount > 0 && rank == workerCount) return {};
  RowWriter rows(layout);
  const auto add = [&](std::size_t process, std::size_t thread, const JournalLine& line) {
    const std::string text = table.encoding->Encode(line.text);
    rows.Add(static_cast<double>(process)).Add(static_cast<double>(thread));
    rows.Add(table.encoding->Cut(text, kTextWidth));
  };
  if (workerCount > 0) {  // the coordinator has no rows
    const std::vector<JournalLine> lines = MessagesOf(ccx, 0, 2);
    for (std::size_t i = rank; i < lines.size(); i += workerCount) add(workerCount, 0, lines[i]);
  }
  for (std::size_t thread = 0; thread < threads; ++thread) {
    for (const JournalLine& line : MessagesOf(ccx, thread, threads)) add(rank, thread, line);
  }
  return table.file->AddBufToFile(rows.Take());
}

}  // namespace

Status MakeJournalTable(RequestContext& ccx, TemporaryTable& newTable) {
  RowLayout layout;
  layout.AddNumVar(U"Rank");
  layout.AddNumVar(U"Thread");
  layout.AddChrVar(U"Text", kTextWidth);
  // Has to succeed first, because the next step dereferences newTable.table.
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable));
  return Agreed(ccx, [&] { return WriteMessages(ccx, layout, *newTable.table); });
}

}  // namespace zolt
