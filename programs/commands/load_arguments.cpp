#include "programs/commands/load_arguments.h"

#include <cstdio>
#include <filesystem>
#include <map>

#include "client/csv_column.h"
#include "client/tables.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"

namespace zolt {

LoadOptions FileFormat::Options() const {
  if (!decimalMark.empty() && decimalMark != "." && decimalMark != ",") {
    throw InvalidCommand("The decimal mark can only be a point or a comma: use --decimal . or --decimal ,");
  }
  return {.dates = dates, .numbers = numbers, .decimalMark = decimalMark.empty() ? '\0' : decimalMark[0]};
}

void AddFileFormat(CLI::App& command, FileFormat& format) {
  AddList(command, "--date", format.dates,
          "Columns to read as dates. Append :dmy or :mdy for the order of day and month, as in birthday:dmy");
  AddList(command, "--number", format.numbers, "Columns to read as numbers; other texts are missing values");
  command
      .add_option("--decimal", format.decimalMark,
                  "Decimal mark of the numbers, a point or a comma; by default detected")
      ->type_name("MARK");
}

LoadOptions LoadArguments::Options() const {
  LoadOptions options = FileFormat::Options();
  options.texts = texts;
  options.where = MarkLineBreaks(Decode(where));
  options.readWhere = [written = options.where](const qjVarList& columns) {
    SourceText source{.text = written,
                      .purpose = Purpose::Clause,
                      .columns = DescribeColumns(columns),
                      .encoding = *CreateTranscoder(kUtf8)};
    return CheckInput(ParsedText(std::move(source)));
  };
  options.withLevels = withLevels;
  options.compress = compress;
  options.label = Decode(label);
  options.mayReplace = NewTableNames::mayReplace;
  return options;
}

std::string LoadArguments::TableName(const std::string& file) const {
  return table.empty() ? std::filesystem::path(file).stem().string() : table;
}

void AddLoadArguments(CLI::App& command, LoadArguments& table) {
  AddWhere(command, table.where);
  command.add_option("--label", table.label, "Description of the table");
  AddList(command, "--text", table.texts, "Columns to read as text, even if they look like numbers or dates");
  AddFileFormat(command, table);
  NewTableNames::AddReplace(command);
  command.add_flag("--compress", table.compress, "Store the rows compressed");
  command.add_flag("--levels", table.withLevels,
                   "Store the distinct values of text columns for clients that request them; 'zolt columns' "
                   "shows their number. Rows can't be appended to the table then");
}

void PrintGaps(const std::string& table, const LoadedFile& loaded) {
  const auto tell = [](const std::vector<std::string>& columns, const std::string& what,
                       const char* explanation = "") {
    if (columns.empty()) return;
    std::string names;
    for (const std::string& name : columns) names += (names.empty() ? "" : ", ") + WithoutControls(name);
    std::fprintf(stderr, "%s %s%s.\n", what.c_str(), names.c_str(), explanation);
  };
  if (loaded.skippedLines > 0) {
    std::fprintf(stderr, "%s above the column names %s skipped%s \"%s\".\n",
                 CountText(loaded.skippedLines, "line").c_str(), loaded.skippedLines == 1 ? "was" : "were",
                 loaded.skippedLines == 1 ? ":" : ", first", WithoutControls(loaded.title).c_str());
  }
  std::vector<std::string> numbers;
  for (const auto& [column, text, isAmongNumbers] : loaded.oddTexts) {
    std::fprintf(stderr, "%s was read as text because of %s.\n", WithoutControls(column).c_str(),
                 WithoutControls(text).c_str());
    if (isAmongNumbers) numbers.push_back(WithoutControls(column));
  }
  if (!numbers.empty()) std::fprintf(stderr, "%s\n", SuggestNumbers(JoinList(numbers)).c_str());
  for (const auto& [column, count, first] : loaded.lostTexts) {
    std::fprintf(stderr, "%s: %s became %s %s.\n", WithoutControls(column).c_str(),
                 CountText(count, "text").c_str(), count == 1 ? "a missing value," : "missing values, first",
                 WithoutControls(first).c_str());
  }
  std::map<std::string, std::vector<std::string>> symbols;
  for (const auto& [column, symbol] : loaded.symbols) symbols[symbol].push_back(column);
  for (const auto& [symbol, columns] : symbols) {
    tell(columns, symbol == kPercent ? "In conditions and formulas, write 5% as 0.05 for"
                                     : "The sign " + symbol + " was left out in");
  }
  tell(loaded.lostDigits, "Long numbers lost their last digits in");
  tell(loaded.accounts, "Numbers such as (12.50) or 12.50- were read as negative in");
  tell(loaded.missingWords, "Unquoted NA was read as a missing value in");
  tell(loaded.textWords, "NA was read as text in");
  tell(loaded.absentColumns,
       "The file doesn't have these columns, whose values are missing in the new rows:");
  if (loaded.shortRows > 0) {
    std::fprintf(stderr, "%s fewer fields than columns, first in %s: the other values are missing.\n",
                 (CountText(loaded.shortRows, "row") + (loaded.shortRows == 1 ? " has" : " have")).c_str(),
                 loaded.firstShortRow.c_str());
  }
  for (const std::string& each : loaded.leftZones) {
    std::fprintf(stderr, "Times in \"%s\" were read as local times; their time zones were ignored.\n",
                 WithoutControls(each).c_str());
  }
  std::string times, program;
  for (const std::string& each : loaded.unsortedTimes) {
    const std::string name = '\'' + Encode(DupSingleQuote(Decode(each))) + "'n";
    times += (times.empty() ? "" : ", ") + WithoutControls(each);
    program += (program.empty() ? "" : "; ") + ("if index(" + name + ", ':') = 2 then ") + name +
               " = '0' || " + name;
  }
  if (!times.empty()) {
    const std::string command = "zolt update " + ForShell(table) + ' ' + ForShell(program);
    std::fprintf(stderr,
                 "Times in %s are texts, so 10:00 comes before 9:05. To sort them, write 09:05, also in "
                 "conditions: %s\n",
                 times.c_str(), WithoutControls(command).c_str());
  }
  tell(loaded.mixedTimes,
       "Texts don't sort times such as 59.40 and 1:00.32, 8:15 AM and 1:45 PM, or 38:15 and 101:00, in");
  if (!loaded.lostZeros.empty()) {
    std::fprintf(stderr,
                 "Numbers such as 3.10 were read as 3.1. If they are codes, load the table with --text %s.\n",
                 WithoutControls(ForShell(JoinList(loaded.lostZeros))).c_str());
  }
  if (!loaded.compactDates.empty()) {
    std::fprintf(stderr, "Numbers such as 20240131 and 10.2024 may be dates. To read them, use --date %s.\n",
                 WithoutControls(ForShell(JoinList(loaded.compactDates))).c_str());
  }
  for (const auto& [column, orders] : loaded.unclearDates) {
    const std::string name = WithoutControls(column);
    std::fprintf(stderr, "\"%s\" was read as text, but may contain dates. To read them, use %s.\n",
                 name.c_str(), SuggestOrders(name, orders).c_str());
  }
  tell(loaded.commaTexts, "Values such as 1,5 or 1.500.000 were read as text in",
       loaded.unclearMarks.contains('.') ? "" : ". To read decimal commas, use --decimal ','");
  for (const auto& [mark, columns] : loaded.unclearMarks) {
    const bool hasPoint = mark == '.';
    tell(columns, hasPoint ? "The decimal mark is ambiguous, so a point was assumed in"
                           : "The decimal mark is ambiguous, so a comma was assumed in");
    std::fprintf(stderr, "To read decimal %s, %suse --decimal '%c'.\n", hasPoint ? "commas" : "points",
                 loaded.isAppended ? "delete the new rows, and " : "", hasPoint ? ',' : '.');
  }
}

void PrintLongText(const std::string& column, std::int64_t bytes, bool isCompressed) {
  std::fprintf(stderr, "The longest text in %s has %s; every row takes as much memory. %s\n",
               WithoutControls(column).c_str(), CountText(bytes, "byte").c_str(),
               isCompressed ? "The rows are stored compressed." : "Use --compress to save memory.");
}

void PrintLoaded(const std::string& table, const LoadedFile& loaded, bool isCompressed) {
  PrintInfo(WithoutControls(table) + ": " + (loaded.rows < 0 ? "" : CountText(loaded.rows, "row") + ", ") +
            CountText(static_cast<std::int64_t>(loaded.columns), "column") + ".");
  if (loaded.hasValuesAsNames) {
    std::fputs("The first line contains values, which were taken for column names.\n", stderr);
  }
  if (loaded.hasOneName) {
    std::fputs("Only the first column has a name. If this is a title, delete its line.\n", stderr);
  }
  if (loaded.hasExtraFields) {
    std::fputs(
        "Rows have one field more than there are column names. If values such as 1,200 have commas, put them "
        "in quotes.\n",
        stderr);
  }
  if (loaded.longTextLength > 0 && !isCompressed) {
    PrintLongText(loaded.longColumn, static_cast<std::int64_t>(loaded.longTextLength), loaded.isCompressed);
  }
  PrintGaps(table, loaded);
}

void PrintMissingKeys(const ServerAddress& server, const std::string& table) {
  if (server.keys.empty()) return;
  try {
    CheckMayChange(server, table);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_NOT_AUTHORIZED) throw;
    std::fprintf(stderr,
                 "Only the server's user can change or drop %s, as its access keys can't be stored in %s.\n",
                 WithoutControls(table).c_str(), server.keys.c_str());
  }
}

}  // namespace zolt
