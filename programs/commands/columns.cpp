// The columns of a table, and those that it works out from its others.
#include <algorithm>
#include <stdexcept>

#include "client/columns.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/tables.h"
#include "host/api/language.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/mistakes.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// Most formulas begin with the name of their column.
Text NameIn(TextView formula) {
  formula.remove_prefix(std::min(formula.find_first_not_of(U" \t\n"), formula.size()));
  const TextView name = TrimRight(formula.substr(0, formula.find(U'=')));
  const bool isQuoted = name.size() > 3 && (name.ends_with(U"'n") || name.ends_with(U"\"n")) &&
                        name.find(name.front(), 1) == name.size() - 2;
  if (isQuoted) return Text(name.substr(1, name.size() - 3));
  const auto isPart = [](QJChar each) { return each == U'_' || IsInClass(each, character::alnum); };
  if (name.empty() || !std::ranges::all_of(name, isPart)) {
    throw WrittenWrongly("Which variable of the program is the column? Tell it with --only.");
  }
  return Text(name);
}

// A computed column begins each row with 0, which would count as a value where the formula gives it none.
Text WithoutZeros(const ServerAddress& server, const std::string& table, const Text& name,
                  const Text& formula) {
  const DateColumns known(server, table);
  std::vector<KnownColumn> columns(known.All().begin(), known.All().end());
  std::erase_if(columns, [&](const KnownColumn& column) { return IsSameName(column.name, name); });
  const WrittenText written{formula, Purpose::Program, columns, AskEncoding(server, table)};
  return MaySkip(written, name) ? GenerateNLiteral(name) + U" = .;\n" + formula : formula;
}

// The column that is there comes back when the server refuses the new one, which may go on from it: r = r
// * 2.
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
  if (!isComputed) throw std::runtime_error(there + ", with values of its own: 'zolt update' changes them.");
  if (!NewNames::mayReplace) {
    throw std::runtime_error(there + ". --replace puts the new one in its place.");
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
  struct Question {
    std::string table, formula, name, dropped;
  };
  const auto question = std::make_shared<Question>();
  command.add_option("table", question->table)->required();
  CLI::Option* const formula = command.add_option(
      "program", question->formula, "Adds a column that is worked out from others: ratio = a / b");
  command.add_option("--drop", question->dropped, "Name of such a column")->excludes(formula);
  command.add_option("--only", question->name, "The variable that is wanted, if not the first")
      ->needs(formula);
  NewNames::AddReplace(command);
  command.callback([&server, question] {
    if (!question->dropped.empty()) {
      AskRemoveColumn(server, question->table, Decode(question->dropped));
      return TellTable(server, question->table);
    }
    if (question->formula.empty()) return PrintColumns(server, question->table);
    const Text read = ReadText(server, question->table, question->formula, Purpose::Program);
    const Text name = question->name.empty() ? NameIn(read) : Decode(question->name);
    if (name.size() > ColumnName::kLongest) {
      throw std::runtime_error("The name \"" + Encode(name) + "\" is too long: columns have up to " +
                               std::to_string(ColumnName::kLongest) + " characters there.");
    }
    CheckIsFree(server, question->table, name);
    Replace(server, question->table, name, read);
    TellTable(server, question->table);
  });
}
const Command kColumns("columns", "Describe the columns of a table, or work out another one", AddColumns,
                       Topic::Tables, "columns sales 'revenue = units * price'", "column");

}  // namespace
}  // namespace zolt
