#include "row_language/messages.h"

#include <algorithm>
#include <string>

namespace zolt::programs {

std::string PositionFormatter::Describe(std::size_t position) {
  if (position < at) *this = PositionFormatter(text);
  for (; at < position && at < text.size(); ++at) {
    if (text[at] != '\n') continue;
    ++line;
    lineStart = at + 1;
  }
  return "Line " + std::to_string(line) + ", column " + std::to_string(position - lineStart + 1) + ": ";
}

void Report(QJJournal* journal, StatusLevel level, PositionFormatter& places, std::size_t position,
            TextView message) {
  if (journal == nullptr) return;
  journal->Message(level, FromAscii(places.Describe(position)) + Text(message) + U'.');
}

}  // namespace zolt::programs
