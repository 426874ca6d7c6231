#include "programs/commands/messages.h"

#include <cstdio>
#include <unordered_set>

#include "programs/commands/elapsed_time.h"
#include "programs/commands/text_table.h"

namespace zolt {

void PrintMessage(const std::string& text) {
  std::fprintf(TextTable::IsForPeople() ? stdout : stderr, "%s\n", Wrap(text).c_str());
}

void PrintInfo(const std::string& text) {
  // Also by an earlier attempt, if the command has started over.
  static std::unordered_set<std::string> printed;
  if (text.empty() || !printed.insert(text).second) return;
  ElapsedTime::End();
  (void)std::fflush(stdout);  // write errors are reported at the end
  std::fprintf(stderr, "%s\n", Wrap(text).c_str());
}

void PrintGap() {
  if (TextTable::form != TextTable::Form::Arrow) std::puts("");
}

}  // namespace zolt
