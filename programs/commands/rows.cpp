// The rows of a table, and what programs make of them.
#include "client/rows.h"

#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/mistakes.h"
#include "programs/commands/passing_table.h"
#include "programs/commands/predictions.h"
#include "programs/commands/shown_rows.h"

namespace zolt {
namespace {

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string text(std::istreambuf_iterator<char>(file), {});
  if (!file) throw std::runtime_error(path + " can't be read.");
  return text;
}

void AddRowsCommand(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::vector<std::string> columns, order;
    std::int64_t first = 1;
    bool formatted = false;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  command.alias("head");
  AddRows(command, *names);
  AddList(command, "columns", names->columns, "All columns by default");
  AddList(command, "--order", names->order, "Columns to sort by: -price turns one round");
  command.add_flag("--formatted", names->formatted, "Values as their formats show them, such as dates");
  command.add_option("--first", names->first, "Number of the first row")
      ->capture_default_str()
      ->check(AtLeast(1));
  names->output.AddTo(command);
  command.callback([&server, names] {
    const RowQuestion question{.rows = names->Selected(),
                               .columns = Decode(names->columns),
                               .first = names->first - 1,
                               .order = Decode(names->order),
                               .formatted = names->formatted};
    ShowRows(server, question, names->output);
  });
}
const Command kRows("rows", "Show rows of a table", AddRowsCommand, Topic::Rows);

void AddScore(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::string program, file, model, copy;
    std::vector<std::string> columns, variables;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("program", names->program, "ratio = a / b; if ratio > 2 then high = 1");
  what->add_option("--file", names->file, "The program is in a file");
  CLI::Option* const model =
      what->add_option("--model", names->model,
                       "Table with what the --model of fit, tree, forest or network has kept")
          ->type_name("TABLE");
  AddKeep(command, names->columns, "Columns of the table that come along; with a model all by default");
  AddList(command, "--only", names->variables, "Variables that are wanted; all that get a value by default")
      ->excludes(model);
  AddInto(command, names->copy);
  names->output.AddTo(command);
  command.callback([&server, names] {
    // A table tells which of the new columns are dates.
    const auto show = [&](const std::string& made) {
      if (!names->copy.empty()) return KeepMade(server, made, names->copy);
      const PassingTable scored(server, made);
      ShowRows(server, {.rows = {scored.Name()}}, names->output);
    };
    if (!names->model.empty()) {
      return show(Predict(server, names->Selected(), names->model, Decode(names->columns)));
    }
    const std::string program = names->file.empty() ? names->program : ReadFile(names->file);
    const ScoreQuestion question{names->Selected(), ReadText(server, names->table, program, Purpose::Program),
                                 Decode(names->columns), Decode(names->variables)};
    show(AskScoredTable(server, question));
  });
}
const Command kScore("score", "Predict with a kept model, or run a program, for each row of a table",
                     AddScore, Topic::Rows);

}  // namespace
}  // namespace zolt
