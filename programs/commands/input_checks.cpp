#include "programs/commands/input_checks.h"

#include <algorithm>
#include <map>
#include <optional>
#include <stdexcept>

#include "client/columns.h"
#include "client/files.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_notes.h"
#include "programs/commands/terminal.h"
#include "programs/commands/time_steps.h"
#include "programs/commands/words.h"
#include "row_language/copied_formulas.h"
#include "row_language/lexer.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Whether a program uses this name, which is written as in programs.
bool IsRead(TextView program, TextView literal) try {
  using programs::Token;
  const Text name = programs::Lexer(literal).Current().text;
  for (programs::Lexer lexer(program); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    if (token.kind != Token::TextLiteral && IsSameName(token.text, name)) return true;
  }
  return false;
} catch (const programs::CompileError&) {  // the parser reports it
  return true;
}

// The columns of a table. Those without values are short texts, but get other types from appended rows, so
// these aren't known if the text uses them. They may have a type in the table from which rows are appended.
std::vector<KnownColumn> ColumnsFor(const ServerAddress& server, const std::string& table, TextView text,
                                    const std::vector<std::string>& sources) {
  std::vector<KnownColumn> columns = DateColumns(server, table).All();
  const DateColumns others = sources.empty() ? DateColumns() : DateColumns(server, sources.front());
  const Text folded = programs::FoldCase(text);
  for (KnownColumn& column : columns) {
    const bool mayBeEmpty =
        column.isText && column.length <= 1 && folded.find(programs::FoldCase(column.name)) != Text::npos;
    if (!mayBeEmpty || AskNumRows(server, TableRows{table, ""}.With({column.name})) > 0) continue;
    column.length = 0;
    if (const KnownColumn* const other = others.FindColumn(column.name)) column = *other;
  }
  return columns;
}

// Replaces the value of an option.
void Replace(CLI::Option& option, const std::vector<std::string>& words) {
  option.clear();
  option.add_result(words);
  option.run_callback();
}

// Model formulas separate names by spaces. Quotes a single argument with spaces that is the name of a column,
// and tells how to write a target with spaces.
void QuoteNamesInModel(CLI::App& command, const auto& hasColumn) {
  if (!TakesModel(command.get_name())) return;
  CLI::Option& option = *command.get_option("columns");
  const std::vector<std::string> words = option.results();
  const std::string target = NamesOfTarget(words);
  const bool mayBeName = words.size() == 1 && words.front().find(' ') != std::string::npos;
  if (mayBeName && hasColumn(words.front()))
    return Replace(option, {Encode(GenerateNLiteral(Decode(words.front())))});
  if (!target.empty() && hasColumn(target))
    throw InvalidCommand("Write the name before the equals sign in quotes: " + ForShell(ForList(target)));
}

// In lists of names, an argument that is itself the name of a column is this column, also if the name has a
// comma, and with a minus in front or a colon behind it: 'weight, net':mean without its quotes.
void QuoteNamesWithCommas(CLI::App& command, const auto& hasColumn) {
  const auto hasComma = [](const std::string& word) { return word.find(',') != word.npos; };
  for (CLI::Option* const option : command.get_options()) {
    std::vector<std::string> words = option->results();
    if (!TakesNames(*option) || std::ranges::none_of(words, hasComma)) continue;
    for (std::string& word : words) {
      const std::string name = word.substr(0, word.rfind(':'));
      const bool isReversed = hasComma(name) && word.starts_with('-') && hasColumn(word.substr(1));
      if (isReversed || (hasComma(name) && (hasColumn(name) || hasColumn(word))))
        word = (isReversed ? "-" : "") + ForList(word.substr(isReversed));
    }
    Replace(*option, words);
  }
}

}  // namespace

void LeaveOutFormulas(Text& program, std::span<const KnownColumn> columns) {
  const std::vector<CopiedFormula> formulas = FindCopiedFormulas(program);
  for (auto each = formulas.rbegin(); each != formulas.rend(); ++each) {  // which may use those before them
    const auto isIt = [&](const KnownColumn& column) {
      return IsSameName(GenerateNLiteral(column.name), each->column);
    };
    if (std::ranges::any_of(columns, isIt) || !IsRead(TextView(program).substr(each->end), each->column))
      program.erase(each->begin, each->end - each->begin);
  }
}

std::vector<Text> ColumnsOfOtherRows(const ServerAddress& server, const std::string& table) {
  const std::vector<KnownColumn> columns = DateColumns(server, table).All();
  if (std::ranges::none_of(columns, &KnownColumn::isComputed)) return {};
  std::vector<Text> found;
  for (const TableFormula& each : AskFormulas(server, table)) {
    const auto own = std::ranges::find(columns, each.column, &KnownColumn::name);
    // Formulas can use the columns before their own.
    const SourceText formula{
        each.program, Purpose::Program, {columns.begin(), own}, *CreateTranscoder(kUtf8)};
    if (UsesOtherRows(formula, each.column)) found.push_back(each.column);
  }
  return found;
}

std::vector<LinkedTable> DescribeLinked(const ServerAddress& server, const std::vector<std::string>& tables) {
  std::vector<LinkedTable> linked;
  for (const std::string& table : tables) {
    linked.push_back({.name = Decode(table), .rowLength = 0, .columns = {}, .chunks = {}});
    const DateColumns columns(server, table);
    for (const KnownColumn& column : columns.All()) {
      linked.back().columns.push_back({column.name, column.isText, 0, column.length, UnitOf(column)});
    }
  }
  return linked;
}

Text MarkLineBreaks(const Text& typed) try {
  programs::Lexer lexer(typed);
  for (; lexer.Current().kind != programs::Token::End; lexer.Next()) {
    if (lexer.Current().afterBreak) return typed;
  }
  Text marked = typed.substr(0, lexer.Passed());  // up to the last word, only texts have line breaks
  for (std::size_t at = 0; (at = marked.find(U'\n', at)) != marked.npos;)
    marked.replace(at, 1, programs::kLineBreak);
  return marked + typed.substr(lexer.Passed());
} catch (const programs::CompileError&) {  // the parser reports it
  return typed;
}

ParsedText ReadInput(const ServerAddress& server, const std::string& table, const std::string& text,
                     Purpose purpose, const std::vector<std::string>& lookups,
                     const std::vector<std::string>& sources) {
  Text decoded = MarkLineBreaks(Decode(text));
  const std::vector<KnownColumn> columns = ColumnsFor(server, table, decoded, sources);
  if (purpose == Purpose::Program) LeaveOutFormulas(decoded, columns);
  const Transcoder& usual = *CreateTranscoder(kUtf8);  // ASCII texts are identical in all encodings
  const Transcoder& encoding = IsAscii(text) ? usual : AskEncoding(server, table);
  ParsedText written({decoded, purpose, columns, encoding, DescribeLinked(server, lookups)});
  if (purpose != Purpose::Clause) CheckPartitions(server, table, written);
  return written;
}

void CheckPartitions(const ServerAddress& server, const std::string& table, const ParsedText& written) {
  if (!written.UsesAutomatic(U"__first_in_partition") && !written.UsesAutomatic(U"__last_in_partition"))
    return;
  if (AskTable(server, table).partitionBy.empty()) {
    throw std::runtime_error(table + " isn't partitioned. Partition a copy: zolt copy " + ForShell(table) +
                             " --by COLUMNS --into NEW");
  }
  if (written.Source().purpose != Purpose::Update) return;
  throw std::runtime_error(
      "An update can't find the first and last row of a partition. Mark them in a computed column, and use "
      "that: zolt columns " +
      ForShell(table) + " 'first = __first_in_partition'");
}

Text CheckInput(const ParsedText& written) {
  // The server reports that the table doesn't exist.
  if (written.Source().columns.empty()) return written.Source().text;
  if (const std::optional<Text> mistake = written.FindMistake())
    throw std::runtime_error(WithoutControls(Encode(*mistake)));
  return WithNumbers(written);
}

void CheckIsQuoted(std::span<const char* const> words) {
  static const std::map<std::string, std::string> kOperators{
      {"=", "="}, {"==", "="}, {"!=", "<>"}, {"~=", "~="}, {"^=", "^="}};
  const auto isWhere = [](std::string_view word) { return word.substr(0, word.find('=')) == "--where"; };
  std::vector<std::string> rest(std::ranges::find_if(words, isWhere), words.end());
  if (!rest.empty() && rest[0] != "--where")
    rest.insert(rest.begin() + 1, rest[0].substr(8));  // --where=region
  const bool isSplit =
      rest.size() > 3 && rest[1].find_first_of("[({") == std::string::npos && kOperators.contains(rest[2]);
  if (!isSplit) return;
  const std::string quoted = '\'' + Encode(DupSingleQuote(Decode(rest[3]))) + '\'',
                    value = TextToNumber(rest[3]) ? rest[3] : quoted,
                    whole = WithoutControls(rest[1] + ' ' + kOperators.at(rest[2]) + ' ' + value);
  throw InvalidCommand("The condition is only \"" + WithoutControls(rest[1]) +
                       "\". Put all of it in quotes, and texts in single quotes: --where \"" + whole + '"');
}

std::vector<std::string> WordsOf(const CLI::App& command, const char* option) {
  const CLI::Option* const found = command.get_option_no_throw(option);
  return found ? found->results() : std::vector<std::string>();
}

void CheckArguments(const ServerAddress& server, CLI::App& command) {
  if (!command.get_subcommands().empty()) return CheckArguments(server, *command.get_subcommands().front());
  NewTableNames::Check(server, NewTableNames::In(command));
  const auto names = [&](const char* option) { return SplitList(WordsOf(command, option)); };
  const std::string action = command.get_name();
  std::vector<std::string> table = WordsOf(command, "table");
  if (table.empty()) table = WordsOf(command, "ratings");  // of a new recommender
  if (table.empty() || action == "load") return;           // whose condition is about the file
  std::vector<ColumnInfo> all;                             // only requested if they are needed
  const auto hasColumn = [&](const std::string& name) {
    if (all.empty()) all = AskColumnInfo(server, table.front());
    return FindColumn(all, Decode(name)) != nullptr;
  };
  QuoteNamesInModel(command, hasColumn);
  QuoteNamesWithCommas(command, hasColumn);
  const std::vector<std::string> clause = WordsOf(command, "--where");
  std::vector<std::string> by = names("--by"), columns = names("--keep");
  std::ranges::copy(names("--class"), std::back_inserter(columns));
  if (!clause.empty()) {
    const std::vector<std::string> sources = names("--from");
    const ParsedText written = ReadInput(server, table.front(), clause.front(), Purpose::Clause, {}, sources);
    const Text read = CheckInput(written);
    Replace(*command.get_option("--where"), {Encode(read)});
    std::optional<ParsedText> update;
    if (action == "update" && WordsOf(command, "--force").empty())
      update = ReadInput(server, table.front(), WordsOf(command, "program").front(), Purpose::Update);
    for (const std::string& source : sources) PrintNotes(server, {source, read}, written);
    if (sources.empty() && action != "restore-rows")
      PrintNotes(server, {table.front(), read}, written, update ? &*update : nullptr);
  }
  if (std::ranges::any_of(by, [](const std::string& group) { return group.find(':') != group.npos; })) {
    const DateColumns known(server, table.front());
    for (std::string& group : by) group = WithFormat(group, known);
    Replace(*command.get_option("--by"), {JoinList(by)});
  }
  for (const std::string& name : columns) {
    if (!hasColumn(name)) throw std::runtime_error(NoColumn(name, all));
  }
}

}  // namespace zolt
