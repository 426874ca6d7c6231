/*
 * Stores messages in memory and hands each to the attached writer, if there is one, as it arrives.
 * Both forms of Report render the status and end in Message, and they return the status unchanged
 * so that callers can report and return it in one statement.
 */
#include "host/kernel/journal.h"

#include <iterator>
#include <utility>

namespace zolt {
namespace {

// Plain lines can contain their level as a prefix: %1z, %2z or %3z.
JournalLine MakeLine(StatusLevel level, TextView text) {
  const bool marked = level == StatusLevel::Plain && text.size() >= 3 && text[0] == '%' && text[1] >= '1' &&
                      text[1] <= '3' && text[2] == 'z';
  if (!marked) return {level, Text(text)};
  // The digit counts against the level: %1z becomes level 4 and %3z level 2. The three characters
  // of the prefix are removed.
  return {static_cast<StatusLevel>(5 - (text[1] - '0')), Text(text.substr(3))};
}

}  // namespace

void Journal::Message(StatusLevel level, TextView text) {
  if (level == StatusLevel::Silent) return;
  JournalLine line = MakeLine(level, text);
  const std::lock_guard guard(lock);
  // Called under the lock, so the writer gets lines in the order in which they are stored. It must
  // not use this journal, whose mutex isn't recursive.
  if (writer) writer(line);
  if (lines.size() == kMostLines) lines.pop_front();
  lines.push_back(std::move(line));
}

Status Journal::Report(Status status, MessageArguments arguments) {
  return Report(GetMessageLevel(status), status, arguments);
}

Status Journal::Report(StatusLevel level, Status status, MessageArguments arguments) {
  if (level != StatusLevel::Silent) Message(level, RenderMessage(status, arguments));
  return status;
}

bool Journal::HasMessages() const {
  const std::lock_guard guard(lock);
  return !lines.empty();
}

std::vector<JournalLine> Journal::Lines() const {
  const std::lock_guard guard(lock);
  return {lines.begin(), lines.end()};
}

void Journal::Clear() {
  const std::lock_guard guard(lock);
  lines.clear();
}

std::vector<JournalLine> Journal::Drain() {
  const std::lock_guard guard(lock);
  // Taking the lines and emptying the journal under one lock loses none. With Lines and then
  // Clear, a line added in between would vanish.
  const auto drained = std::exchange(lines, {});
  return {drained.begin(), drained.end()};
}

void Journal::Attach(std::function<void(const JournalLine&)> newWriter) {
  const std::lock_guard guard(lock);
  writer = std::move(newWriter);
}

}  // namespace zolt
