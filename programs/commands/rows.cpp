// The rows of a table, and what programs make of them.
#include "client/rows.h"

#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "client/derived.h"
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
    std::int64_t skipped = 0;
    bool formatted = false;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  AddList(command, "columns", names->columns, "All columns by default");
  AddList(command, "--order", names->order, "Columns to sort by: -price turns one round");
  command.add_flag("--formatted", names->formatted, "Values as their formats show them, such as dates");
  command.add_option("--skip", names->skipped, "How many to leave out before")->check(AtLeast(0));
  names->output.AddTo(command);
  command.callback([&server, names] {
    const RowQuestion question{.rows = names->Selected(),
                               .columns = Decode(names->columns),
                               .first = names->skipped,
                               .order = Decode(names->order),
                               .formatted = names->formatted};
    ShowRows(server, question, names->output);
  });
}
const Command kRows("rows", "Show rows of a table", AddRowsCommand, Topic::Rows,
                    "rows sales --where 'units > 30' --order -price", "head");

// A table tells which of the new columns are dates.
void ShowOrKeep(const ServerAddress& server, const std::string& made, const std::string& name,
                const Output& output) {
  if (!name.empty()) return KeepMade(server, made, name);
  const PassingTable passing(server, made);
  ShowRows(server, {.rows = {passing.Name()}}, output);
}

void AddPredict(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::string model, made;
    std::vector<std::string> columns;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  command
      .add_option("model", names->model,
                  "Table with what the --model of fit, tree, forest or network has kept")
      ->required();
  AddKeep(command, names->columns, "Columns of the table that come along; all by default");
  AddInto(command, names->made);
  names->output.AddTo(command);
  command.callback([&server, names] {
    ShowOrKeep(server, Predict(server, names->Selected(), names->model, Decode(names->columns)), names->made,
               names->output);
  });
}
const Command kPredict("predict", "What a kept model says about each row of a table", AddPredict,
                       Topic::Patterns, "predict sales guess --keep region");

void AddDerive(CLI::App& command, const ServerAddress& server) {
  struct Question : TableRows {
    std::string program, file, made;
    std::vector<std::string> columns, variables, lookups;
    Output output;
  };
  const auto question = std::make_shared<Question>();
  AddRows(command, *question);
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("program", question->program, "paid = units * price; if paid > 99 then large = 1");
  what->add_option("--read", question->file, "The program is in a file")->type_name("FILE");
  AddKeep(command, question->columns);
  AddList(command, "--only", question->variables,
          "Variables that are wanted; all that get a value by default");
  AddList(command, "--lookup", question->lookups, "Tables that the program looks up");
  AddInto(command, question->made);
  question->output.AddTo(command);
  command.callback([&server, question] {
    const std::string program = question->file.empty() ? question->program : ReadFile(question->file);
    Derivation derivation{
        .rows = question->Selected(),
        .columns = Decode(question->columns),
        .program = ReadText(server, question->table, program, Purpose::Program, question->lookups)};
    derivation.rows.furtherTables = question->lookups;
    const std::string made = question->variables.empty()
                                 ? AskDerive(server, derivation)
                                 : AskScoredTable(server, {derivation.rows, derivation.program,
                                                           derivation.columns, Decode(question->variables)});
    ShowOrKeep(server, made, question->made, question->output);
  });
}
const Command kDerive("derive", "Run a program for each row of a table: its variables are columns", AddDerive,
                      Topic::Rows, "derive sales 'revenue = units * price' --keep region");

}  // namespace
}  // namespace zolt
