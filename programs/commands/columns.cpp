// The command columns: lists columns, and adds or drops computed ones.
#include <algorithm>
#include <stdexcept>

#include "client/columns.h"
#include "client/files.h"
#include "client/frequencies.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/predictions.h"
#include "programs/commands/row_notes.h"
#include "programs/commands/text_table.h"
#include "row_language/checks/analyzed_text.h"
#include "row_language/lexer.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// The variable with whose assignment a program begins, or the only one that it assigns. Otherwise empty.
Text NameIn(const SourceText& program) {
  using programs::Token;
  try {
    const programs::Lexer lexer(program.text);
    const Token& first = lexer.Current();
    const bool isName = first.kind == Token::Name || first.kind == Token::QuotedName;
    if (isName && lexer.Peek().Is("=")) return first.text;
  } catch (const programs::CompileError&) {  // the server reports it
    return {};
  }
  const programs::AnalyzedText analysis(program);
  const auto symbolOf = [](const programs::NodePair& assignment) { return assignment.first->symbol; };
  const std::vector<programs::NodePair>& all = analysis.Assignments();
  const programs::Symbol* const symbol = all.empty() ? nullptr : symbolOf(all[0]);
  const bool isOnly = symbol && std::ranges::count(all, symbol, symbolOf) == std::ssize(all);
  return isOnly ? symbol->name : Text();
}

// Appends a formula that uses the old values of its column to the old formula.
Text Extend(const Text& name, const SourceText& formula, const Text& old) {
  SourceText first = formula;
  first.text = old;
  if (CanFollow(formula, first, name)) return old + U";\n" + formula.text;
  throw std::runtime_error("The new formula uses the old values of \"" + WithoutControls(Encode(name)) +
                           "\", but can't be combined with the old formula:\n" + Encode(old));
}

// Adds or replaces a computed column.
void SetFormula(const ServerAddress& server, const std::string& table, const Text& name, SourceText formula,
                bool usesOldValues) {
  Text& program = formula.text;
  if (usesOldValues) {
    const std::vector<TableFormula> formulas = AskFormulas(server, table);
    const auto isIt = [&](const TableFormula& each) { return IsSameName(each.column, name); };
    const auto old = std::ranges::find_if(formulas, isIt);
    if (old != formulas.end()) program = Extend(name, formula, old->program);
  }
  // Computed columns start at 0 in each row.
  const bool readsUnset = FindUseOfOldValues(formula, {name, false, sizeof(double)}) == OldValues::Used;
  if (readsUnset || MayLeaveUnset(formula, name)) program.insert(0, GenerateNLiteral(name) + U" = .;\n");
  AskAddColumn(server, table, name, program, NewTableNames::mayReplace, usesOldValues || readsUnset);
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

// Adds a computed column, or replaces it. The new formula may use the old values: r = r * 2.
void Compute(const ServerAddress& server, const std::string& table, const Text& program, Text name) {
  std::vector<KnownColumn> columns = DateColumns(server, table).All();
  const Transcoder& encoding =  // ASCII texts are identical in all
      IsAscii(Encode(program)) ? *CreateTranscoder(kUtf8) : AskEncoding(server, table);
  if (name.empty()) {
    SourceText own{program, Purpose::Program, columns, encoding};
    LeaveOutFormulas(own.text, columns);
    name = NameIn(own);
  }
  const auto isOther = [&](const KnownColumn& column) { return !IsSameName(column.name, name); };
  const auto old = std::ranges::stable_partition(columns, isOther).begin();
  SourceText formula{program, Purpose::Program, {columns.begin(), old}, encoding};
  const OldValues use = old == columns.end() ? OldValues::Unused : FindUseOfOldValues(formula, *old);
  SourceText checked = formula;
  if (use != OldValues::Unused) checked.columns = columns;
  checked.isStored = true;
  LeaveOutFormulas(checked.text, checked.columns);
  const ParsedText written(std::move(checked));
  CheckPartitions(server, table, written);
  const Text read = CheckInput(written);
  if (name.empty()) {
    throw InvalidCommand(
        "The program doesn't begin with an assignment, such as tax = price * 0.2. If it assigns "
        "the new column later, name it with --only.");
  }
  if (name.size() > ColumnName::kLongest) {
    throw std::runtime_error("The name \"" + Encode(name) + "\" is too long: column names have up to " +
                             std::to_string(ColumnName::kLongest) + " characters.");
  }
  CheckIsFree(server, table, name);
  if (use == OldValues::Converted) {
    const std::string shown = '"' + WithoutControls(Encode(name)) + '"';
    throw std::runtime_error("The new formula uses the old values of " + shown + ", but turns " +
                             (old->isText ? "texts into numbers" : "numbers into texts") +
                             ". Give the new column another name.");
  }
  PrintNotes(server, {table}, written);
  formula.text = read;
  SetFormula(server, table, name, formula, use == OldValues::Used);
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
    const TextView format = FieldText(record.formatName);
    std::vector<std::string> cells{
        Encode(column), isNumeric ? "number" : "text", std::to_string(record.length),
        IsPercentage(format, record.formatDecimals) ? "PERCENT" : Encode(format), Encode(label)};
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
  AddColumn(command, "--only", arguments->name,
            "Variable of the program that becomes the column; by default the first")
      ->needs(formula)
      ->type_name("VARIABLE");
  NewTableNames::AddReplace(command);
  command.callback([&server, arguments] {
    if (!arguments->dropped.empty()) {
      AskRemoveColumn(server, arguments->table, Decode(arguments->dropped));
      return DescribeIfKept([&] { PrintTableSize(server, arguments->table); });
    }
    if (arguments->formula.empty()) return PrintColumns(server, arguments->table);
    const Text name = Decode(arguments->name);
    const std::string program = BindScoreCode(server, arguments->table, arguments->formula, {name});
    Compute(server, arguments->table, MarkLineBreaks(Decode(program)), name);
    DescribeIfKept([&] { PrintTableSize(server, arguments->table); });
  });
}
const Command kColumns("columns", "List the columns of a table, or add a computed column", AddColumns,
                       Topic::Tables, "columns sales 'tax = units * price * 0.2'", "column");

}  // namespace
}  // namespace zolt
