#include "programs/commands/mistakes.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "client/statistics.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"

namespace zolt {

std::vector<std::string> AskMistakes(const ServerAddress& server, const std::string& table, TextView program,
                                     Results results) {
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
  for (const Text& mistake : FindMistakes(program, columns, *CreateTranscoder(kUtf8), results)) {
    mistakes.push_back(WithoutControls(Encode(mistake)));
  }
  return mistakes;
}

void WarnOfProgram(const ServerAddress& server, const std::string& table, TextView program) {
  for (const std::string& mistake : AskMistakes(server, table, program)) {
    std::fprintf(stderr, "Warning: %s\n", mistake.c_str());
  }
}

Text ReadProgram(const ServerAddress& server, const std::string& table, const std::string& program) {
  const Text read = DateColumns(server, table).WithNumbers(Decode(program));
  WarnOfProgram(server, table, read);
  return read;
}

namespace {

Text AsProgram(TextView clause) { return U"_where_ = (" + Text(clause) + U")"; }

// As if people had written that.
void Replace(CLI::Option& option, const std::string& words) {
  option.clear();
  option.add_result(words);
  option.run_callback();
}

}  // namespace

void CheckWords(const ServerAddress& server, CLI::App& command) {
  const auto words = [&](const char* option) {
    const CLI::Option* const found = command.get_option_no_throw(option);
    return found ? found->results() : std::vector<std::string>();
  };
  const std::vector<std::string> table = words("table"), clause = words("--where"), columns = words("--keep"),
                                 by = words("--by");
  if (table.empty()) return;
  if (!clause.empty()) {
    const Text read = DateColumns(server, table.front()).WithNumbers(Decode(clause.front()));
    WarnOfProgram(server, table.front(), AsProgram(read));
    Replace(*command.get_option("--where"), Encode(read));
  }
  if (!by.empty() && by.front().find(':') != std::string::npos) {
    const DateColumns dates(server, table.front());
    std::string groups;
    for (const std::string& group : SplitList(by.front())) {
      groups += (groups.empty() ? "'" : ",'") + WithFormat(group, dates) + '\'';
    }
    Replace(*command.get_option("--by"), groups);
  }
  if (columns.empty()) return;
  const std::vector<ColumnInfo> known = AskColumnInfo(server, table.front());
  for (const std::string& name : SplitList(columns.front())) {
    const auto isIt = [wanted = Decode(name)](const ColumnInfo& each) {
      return IsSameName(FieldText(each.record.name), wanted);
    };
    if (std::ranges::any_of(known, isIt)) continue;
    throw std::runtime_error(table.front() + " has no column \"" + name + "\".");
  }
}

void CheckClause(const ServerAddress& server, const std::string& table, const std::string& clause) {
  if (clause.empty() || AskMistakes(server, table, AsProgram(Decode(clause))).empty()) return;
  throw std::runtime_error("Nothing was changed.");
}

}  // namespace zolt
