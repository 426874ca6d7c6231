// The command columns: lists columns, and adds or drops computed ones.
#include <algorithm>
#include <stdexcept>

#include "client/columns.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/tables.h"
#include "host/api/language.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// The variable before the first equals sign.
Text NameIn(TextView formula) {
  formula.remove_prefix(std::min(formula.find_first_not_of(U" \t\n"), formula.size()));
  const TextView name = TrimRight(formula.substr(0, formula.find(U'=')));
  const bool isQuoted = name.size() > 3 && (name.ends_with(U"'n") || name.ends_with(U"\"n")) &&
                        name.find(name.front(), 1) == name.size() - 2;
  if (isQuoted) return Text(name.substr(1, name.size() - 3));
  const auto isPart = [](QJChar each) { return each == U'_' || IsInClass(each, character::alnum); };
  if (name.empty() || !std::ranges::all_of(name, isPart)) {
    throw InvalidCommand("The program doesn't begin with an assignment. Name the new column with --only.");
  }
  return Text(name);
}

// Initializes the variable to missing, as computed columns start at 0 in each row.
Text WithoutZeros(const ServerAddress& server, const std::string& table, const Text& name,
                  const Text& formula) {
  const DateColumns known(server, table);
  std::vector<KnownColumn> columns(known.All().begin(), known.All().end());
  std::erase_if(columns, [&](const KnownColumn& column) { return IsSameName(column.name, name); });
  const SourceText written{formula, Purpose::Program, columns, AskEncoding(server, table)};
  return MayLeaveUnset(written, name) ? GenerateNLiteral(name) + U" = .;\n" + formula : formula;
}

// Replaces a computed column. The new formula may refer to the old value: r = r * 2. Restores the old column
// if the server refuses the new one.
void Replace(const ServerAddress& server, const std::string& table, const Text& name, Text formula) {
  const std::vector<TableFormula> formulas = AskFormulas(server, table);
  const auto isIt = [&](const TableFormula& each) { return IsSameName(each.column, name); };
  const auto old = std::ranges::find_if(formulas, isIt);
  if (old == formulas.end()) {
    return AskAddColumn(server, table, name, WithoutZeros(server, table, name, formula));
  }
  if (Mentions(TextView(formula).substr(std::min(formula.find(U'='), formula.size())),
               GenerateNLiteral(name))) {
    formula = old->program + U";\n" + formula;
  }
  formula = WithoutZeros(server, table, name, formula);
  AskRemoveColumn(server, table, old->column);
  try {
    AskAddColumn(server, table, name, formula);
  } catch (...) {
    AskAddColumn(server, table, old->column, old->program);
    throw;
  }
}

void CheckIsFree(const ServerAddress& server, const std::string& table, const Text& name) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const ColumnInfo* const column = FindColumn(columns, name);
  if (!column) return;
  const std::string there = table + " has a column " + WithoutControls(Encode(name)) + " already";
  const bool isComputed = column->record.offset < 0;
  if (!isComputed)
    throw std::runtime_error(there + ", which isn't computed. Use 'zolt update' to change its values.");
  if (!NewTableNames::mayReplace) {
    throw std::runtime_error(there + ". Use --replace to overwrite it.");
  }
}

void PrintColumns(const ServerAddress& server, const std::string& name) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, name);
  const bool haveLevels =
      std::ranges::any_of(columns, [](const ColumnInfo& column) { return column.record.isClass != 0; });
  std::vector<Heading> headings{{"Column"}, {"Type"}, {"Bytes", kNumbers}, {"Format"}, {"Label"}};
  if (haveLevels) headings.push_back({"Levels", kNumbers});
  TextTable table(headings);
  for (const auto& [record, label] : columns) {
    const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric;
    const Text column(FieldText(record.name));
    std::vector<std::string> cells{Encode(column), isNumeric ? "number" : "text",
                                   std::to_string(record.length), Encode(FieldText(record.formatName)),
                                   Encode(label)};
    if (haveLevels) {
      cells.push_back(record.isClass == 0
                          ? ""
                          : std::to_string(AskClassLevels(server, name, column).at(0).levels.size()));
    }
    table.AddRow(cells);
  }
  table.Print();
}

void AddColumns(CLI::App& command, const ServerAddress& server) {
  struct Arguments {
    std::string table, formula, name, dropped;
  };
  const auto arguments = std::make_shared<Arguments>();
  command.add_option("table", arguments->table, "Name of the table")->required();
  CLI::Option* const formula = command.add_option(
      "program", arguments->formula, "Formula of a computed column to add, such as 'ratio = a / b'");
  AddColumn(command, "--drop", arguments->dropped, "Drop this computed column")->excludes(formula);
  command
      .add_option("--only", arguments->name,
                  "Variable of the program that becomes the column; by default the first")
      ->needs(formula)
      ->type_name("VARIABLE");
  NewTableNames::AddReplace(command);
  command.callback([&server, arguments] {
    if (!arguments->dropped.empty()) {
      AskRemoveColumn(server, arguments->table, Decode(arguments->dropped));
      return PrintTableSize(server, arguments->table);
    }
    if (arguments->formula.empty()) return PrintColumns(server, arguments->table);
    const Text read = CheckInput(server, arguments->table, arguments->formula, Purpose::Program);
    const Text name = arguments->name.empty() ? NameIn(read) : Decode(arguments->name);
    if (name.size() > ColumnName::kLongest) {
      throw std::runtime_error("The name \"" + Encode(name) + "\" is too long: column names have up to " +
                               std::to_string(ColumnName::kLongest) + " characters.");
    }
    CheckIsFree(server, arguments->table, name);
    Replace(server, arguments->table, name, read);
    PrintTableSize(server, arguments->table);
  });
}
const Command kColumns("columns", "List the columns of a table, or add a computed column", AddColumns,
                       Topic::Tables, "columns sales 'tax = units * price * 0.2'", "column");

}  // namespace
}  // namespace zolt
