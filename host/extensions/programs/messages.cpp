#include "host/extensions/programs/messages.h"

#include <algorithm>
#include <string>

namespace zolt::programs {

void Report(QJJournal* journal, StatusLevel level, TextView source, std::size_t position, TextView message) {
  if (journal == nullptr) return;
  const TextView before = source.substr(0, position);
  const auto line = std::count(before.begin(), before.end(), U'\n') + 1;
  const std::size_t column = position - (before.rfind('\n') + 1) + 1;
  const std::string place = "Line " + std::to_string(line) + ", column " + std::to_string(column) + ": ";
  journal->Message(level, FromAscii(place) + Text(message) + U'.');
}

}  // namespace zolt::programs
