// The commands rows, predict and derive.
#include "client/rows.h"

#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>

#include "client/columns.h"
#include "client/derived.h"
#include "client/tables.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/predictions.h"
#include "programs/commands/row_notes.h"
#include "programs/commands/row_output.h"
#include "programs/commands/scoped_table.h"
#include "programs/option_checks.h"

namespace zolt {
namespace {

std::string ReadFile(const std::string& path) {
  static std::map<std::string, std::string> known;  // a pipe can't be read again if the command starts over
  const auto [found, isNew] = known.try_emplace(path);
  if (!isNew) return found->second;
  std::ifstream file(path, std::ios::binary);
  found->second.assign(std::istreambuf_iterator<char>(file), {});
  if (!file) throw std::runtime_error(path + " can't be read.");
  return found->second;
}

void AddRowsCommand(CLI::App& command, const ServerAddress& server) {
  struct Names : TableRows {
    std::vector<std::string> columns;
    std::vector<Grouping::Order> order;
    std::int64_t skipped = 0;
    bool formatted = false;
    Output output;
  };
  const auto names = std::make_shared<Names>();
  AddRows(command, *names);
  AddList(command, "columns", names->columns, "Columns to show; all by default");
  AddOrder(command, names->order, "Sort by these columns; -price sorts in descending order");
  command.add_flag("--formatted", names->formatted, "Show values in the display formats of their columns");
  command.add_option("--skip", names->skipped, "Number of rows to skip")->check(AtLeast(0));
  names->output.AddTo(command);
  command.callback([&server, names] {
    TakeMinus(server, names->table, names->order);
    NoteSortedTexts(server, names->table, names->order);
    const RowRequest request{.rows = names->Selected(),
                             .columns = Decode(names->columns),
                             .first = names->skipped,
                             .order = names->order,
                             .formatted = names->formatted};
    ShowRows(server, request, names->output);
  });
}
const Command kRows("rows", "Show rows", AddRowsCommand, Topic::Rows,
                    "rows sales --where 'units > 30' --order -price", "head");

// Prints a temporary table, or gives it its final name. Date formats are known from the table only.
void ShowOrKeep(const ServerAddress& server, const std::string& made, const std::string& name,
                const Output& output) {
  if (!name.empty()) return SaveResult(server, made, name);
  const ScopedTable passing(server, made);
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
                  "Table in which fit, tree, forest or network saved a model with --model")
      ->required();
  AddKeep(command, names->columns, "Columns of the table to include in the result; all by default");
  AddInto(command, names->made);
  names->output.AddTo(command);
  command.callback([&server, names] {
    ShowOrKeep(server, Predict(server, names->Selected(), names->model, Decode(names->columns)), names->made,
               names->output);
  });
}
const Command kPredict("predict", "Apply a saved model to each row", AddPredict, Topic::Models,
                       "predict sales regions --keep region");

// Runs a program for its variables. If it reads the position of a row in its partition, the server adds the
// columns of the partition, which aren't wanted here.
std::string Derive(const ServerAddress& server, const Derivation& derivation,
                   const std::vector<Text>& variables) {
  std::vector<Text> wanted = variables;
  wanted.insert(wanted.end(), derivation.columns.begin(), derivation.columns.end());
  std::string made =
      AskScoredTable(server, {derivation.rows, derivation.program, derivation.columns, variables});
  if (AskColumnInfo(server, made).size() <= wanted.size()) return made;
  const ScopedTable whole(server, std::move(made));
  return AskPartition(server, {whole.Name()}, wanted);
}

std::string Derive(const ServerAddress& server, const Derivation& derivation) {
  try {
    return AskDerive(server, derivation);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_PROGRAM_WITHOUT_OUTPUT || derivation.columns.empty()) throw;
  }
  // The program only selects rows, so the columns of the table are all results.
  return Derive(server, {.rows = derivation.rows, .program = derivation.program}, derivation.columns);
}

void AddDerive(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::string program, file, made;
    std::vector<std::string> columns, variables, lookups;
    Output output;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option(
      "program", arguments->program,
      "Program, such as 'paid = units * price; if paid > 99 then large = 1' ('zolt help clauses' "
      "explains the language)");
  what->add_option("--read", arguments->file, "Read the program from a file")->type_name("FILE");
  AddKeep(command, arguments->columns);
  AddList(command, "--only", arguments->variables,
          "Variables to include in the result; by default all that are assigned");
  AddList(command, "--lookup", arguments->lookups, "Tables that the program reads with lookup()");
  AddInto(command, arguments->made);
  arguments->output.AddTo(command);
  command.callback([&server, arguments] {
    const std::string program = BindScoreCode(
        server, arguments->table, arguments->file.empty() ? arguments->program : ReadFile(arguments->file));
    const ParsedText written =
        ReadInput(server, arguments->table, program, Purpose::Program, arguments->lookups);
    Derivation derivation{
        .rows = arguments->Selected(), .columns = Decode(arguments->columns), .program = CheckInput(written)};
    derivation.rows.furtherTables = arguments->lookups;
    const std::vector<Text> results = Decode(arguments->variables);
    PrintNotes(server, derivation.rows, written);
    const std::string made =
        results.empty() ? Derive(server, derivation) : Derive(server, derivation, results);
    ShowOrKeep(server, made, arguments->made, arguments->output);
  });
}
const Command kDerive("derive", "Run a program for each row and return its variables as columns", AddDerive,
                      Topic::Rows, "derive sales 'paid = units * price' --keep region");

}  // namespace
}  // namespace zolt
