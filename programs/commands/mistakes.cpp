#include "programs/commands/mistakes.h"

#include <cstdio>

#include "client/statistics.h"
#include "host/api/mistakes.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"

namespace zolt {

std::vector<std::string> AskMistakes(const ServerAddress& server, const std::string& table,
                                     TextView program) {
  std::vector<KnownColumn> columns;
  try {
    for (const ColumnInfo& info : AskColumnInfo(server, table)) {
      const bool isText = info.record.type != QJPLIM_COLINFO::kNumeric;
      columns.push_back({Text(FieldText(info.record.name)), isText, info.record.length});
    }
  } catch (const std::runtime_error&) {
    return {};
  }
  std::vector<std::string> mistakes;
  for (const Text& mistake : FindMistakes(program, columns, *CreateTranscoder(kUtf8))) {
    mistakes.push_back(WithoutControls(Encode(mistake)));
  }
  return mistakes;
}

void WarnOfProgram(const ServerAddress& server, const std::string& table, TextView program) {
  for (const std::string& mistake : AskMistakes(server, table, program)) {
    std::fprintf(stderr, "Warning: %s\n", mistake.c_str());
  }
}

void WarnOfClause(const ServerAddress& server, const CLI::App& command) {
  const CLI::Option* const clause = command.get_option_no_throw("--where");
  const CLI::Option* const table = command.get_option_no_throw("table");
  if (!clause || !table || clause->empty() || table->empty()) return;
  WarnOfProgram(server, table->results().front(), U"_where_ = (" + Decode(clause->results().front()) + U")");
}

}  // namespace zolt
