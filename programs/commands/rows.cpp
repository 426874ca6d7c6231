// The rows of a table, and what programs make of them.
#include "client/rows.h"

#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "client/networks.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/mistakes.h"
#include "programs/commands/shown_rows.h"

namespace zolt {
namespace {

Text ReadProgram(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string text(std::istreambuf_iterator<char>(file), {});
  if (!file) throw std::runtime_error(path + " can't be read.");
  return Decode(text);
}

void AddHead(CLI::App& command, const ServerAddress& server) {
  struct Names {
    std::string table;
    Output output{.rows = 10};
  };
  const auto names = std::make_shared<Names>();
  command.add_option("table", names->table)->required();
  command.add_flag("--csv", names->output.isCsv, "Write lines for other programs");
  command.add_option("--rows", names->output.rows, "How many")->capture_default_str()->check(AtLeast(0));
  command.callback([&server, names] {
    Show(*OpenRows(server, {.rows = {names->table}, .count = names->output.Most()}), names->output.isCsv);
  });
}
const Command kHead("head", "Show the first rows of a table", AddHead);

void AddFetch(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::vector<std::string> columns, order;
    std::int64_t first = 1;
    bool formatted = false;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  command.add_option("columns", names->columns, "All columns by default");
  command.add_option("--order", names->order, "Columns to sort by: -price turns one round")
      ->delimiter(',')
      ->allow_extra_args(false);
  command.add_flag("--formatted", names->formatted, "Values as their formats show them, such as dates");
  command.add_option("--first", names->first, "Number of the first row")
      ->capture_default_str()
      ->check(AtLeast(1));
  names->output.AddTo(command);
  command.callback([&server, names] {
    const RowQuestion question{.rows = names->Selected(),
                               .columns = Decode(names->columns),
                               .first = names->first - 1,
                               .count = names->output.Most(),
                               .order = Decode(names->order),
                               .formatted = names->formatted};
    Show(*OpenRows(server, question), names->output.isCsv);
  });
}
const Command kFetch("fetch", "Show rows of a table", AddFetch);

void AddScore(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::string program, file, network, copy;
    std::vector<std::string> columns, variables;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("program", names->program, "ratio = a / b; if ratio > 2 then high = 1");
  what->add_option("--file", names->file, "The program is in a file");
  what->add_option("--network", names->network,
                   "Table with what zolt network has kept, in place of a program");
  const auto addList = [&](const char* name, std::vector<std::string>& list, const char* help) {
    command.add_option(name, list, help)->delimiter(',')->allow_extra_args(false);
  };
  addList("--keep", names->columns, "Columns of the table that are wanted, too");
  addList("--only", names->variables, "Variables that are wanted; all that get a value by default");
  command.add_option("--into", names->copy, "Make a table of this name instead of showing the rows");
  names->output.AddTo(command);
  command.callback([&server, names] {
    if (!names->network.empty()) {
      NetworkWish wish{.carried = Decode(names->columns), .model = names->network};
      wish.parameters.neuralFlags = ANNParms::kScore;
      const std::string scored = AskNetwork(server, names->Selected(), wish, true).made;
      if (!names->copy.empty()) return KeepTable(server, scored, names->copy);
      Show(*OpenRows(server, {.rows = {scored}}), names->output.isCsv, names->output.Most());
      return AskDrop(server, scored);
    }
    const ScoreQuestion question{names->Selected(),
                                 names->file.empty() ? Decode(names->program) : ReadProgram(names->file),
                                 Decode(names->columns), Decode(names->variables)};
    WarnOfProgram(server, names->table, question.program);
    if (names->copy.empty()) {
      return Show(*OpenScores(server, question), names->output.isCsv, names->output.Most());
    }
    KeepTable(server, AskScoredTable(server, question), names->copy);
  });
}
const Command kScore("score", "Run a program or a kept network over the rows of a table", AddScore);

}  // namespace
}  // namespace zolt
