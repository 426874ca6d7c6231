#include "request/program_log.h"

#include <algorithm>

#include "request/flags.h"
#include "request/wire.h"

namespace zolt {

void ProgramLog::Add(std::size_t thread, std::vector<JournalLine> messages) {
  const std::lock_guard guard(lock);
  for (JournalLine& message : messages) lines.push_back({thread, std::move(message.text)});
}

void CreateDebugTempTable(RequestContext& ccx) {
  const bool isWanted = ccx.header.flags2 & flag2::debugTable;
  if (isWanted && !ccx.programLog) ccx.programLog = std::make_unique<ProgramLog>();
}

void dumpLogToTempTable(RequestContext& ccx, QJJournal& journal, std::size_t thread) {
  if (ccx.programLog) ccx.programLog->Add(thread, journal.Drain());
}

Status CompileProgram(RequestContext& ccx, QJJournal& journal, const std::function<Status()>& step) {
  CreateDebugTempTable(ccx);
  const Status status = Supervise(ccx, step);
  const std::vector<JournalLine> lines = journal.Lines();
  if (status.Failed() && !lines.empty()) {
    // The client sees only the first message, which must be an error rather than a warning.
    const auto error = std::ranges::find(lines, StatusLevel::Error, &JournalLine::level);
    ccx.journal->Message(StatusLevel::Error, error == lines.end() ? lines.front().text : error->text);
  }
  dumpLogToTempTable(ccx, journal, 0);
  return status;
}

void PassOnFailure(RequestContext& ccx, const QJJournal& journal, TextView usual) {
  const std::vector<JournalLine> lines = journal.Lines();
  const bool isExplained = !lines.empty() && lines.back().level == StatusLevel::Error;
  ccx.journal->Message(StatusLevel::Error, isExplained ? TextView(lines.back().text) : usual);
}

}  // namespace zolt
