#include "request/program_log.h"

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

void PassOnFailure(RequestContext& ccx, const QJJournal& journal, TextView usual) {
  const std::vector<JournalLine> lines = journal.Lines();
  const bool isExplained = !lines.empty() && lines.back().level == StatusLevel::Error;
  ccx.journal->Message(StatusLevel::Error, isExplained ? TextView(lines.back().text) : usual);
}

}  // namespace zolt
