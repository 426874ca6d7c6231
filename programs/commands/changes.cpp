// Commands that change the rows of a table.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <stdexcept>
#include <utility>

#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/load_arguments.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_notes.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/terminal.h"
#include "row_language/lexer.h"
#include "row_language/mistakes.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "tables/columns/column_name.h"
#include "tables/columns/match_columns.h"

namespace zolt {
namespace {

void PrintCount(const std::string& table, std::int64_t count, const char* whatHappened) {
  PrintInfo(WithoutControls(table) + ": " + CountText(count, "row") + ' ' + whatHappened + '.');
}

void PrintCount(const std::string& table, std::int64_t count, std::int64_t all, const char* ofWhat,
                const char* whatHappened) {
  PrintInfo(WithoutControls(table) + ": " + std::to_string(count) + " of " + CountText(all, ofWhat) + ' ' +
            whatHappened + '.');
}

// An empty condition, for example from an empty shell variable, must not select all rows.
void CheckClause(const CLI::App& command, const TableRows& rows) {
  if (command.count("--where") == 0) return;
  if (Trimmed(rows.where).empty()) {
    throw InvalidCommand("The condition of --where is empty. To use all rows, leave --where out.");
  }
}

void AddDelete(CLI::App& command, const ServerAddress& server) {
  struct DeletedRows : TableRows {
    bool all = false;
  };
  const auto rows = std::make_shared<DeletedRows>();
  AddRows(command, *rows);
  command.add_flag("--all", rows->all, "Delete all rows")->excludes("--where");
  command.callback([&command, &server, rows] {
    CheckClause(command, *rows);
    if (rows->where.empty() && !rows->all)
      throw InvalidCommand("Choose rows with --where, or delete all with --all.");
    const QJPLIM_DELETEROWS result = AskDeleteRows(server, rows->Selected());
    PrintCount(rows->table, result.changed, result.changed + result.live, "row", "deleted");
  });
}
const Command kDeleteRows("delete-rows", "Delete rows; they can be restored until they are purged", AddDelete,
                          Topic::Rows, "delete-rows sales --where 'units < 2'");

void AddRestore(CLI::App& command, const ServerAddress& server) {
  const auto rows = std::make_shared<TableRows>();
  AddRows(command, *rows);
  command.callback([&command, &server, rows] {
    CheckClause(command, *rows);
    const QJPLIM_DELETEROWS result = AskDeleteRows(server, rows->Selected(), DeleteMode::Restore);
    PrintCount(rows->table, result.restored, result.restored + result.deleted, "deleted row", "restored");
  });
}
const Command kRestoreRows("restore-rows", "Restore deleted rows", AddRestore, Topic::Rows,
                           "restore-rows sales");

void AddPurge(CLI::App& command, const ServerAddress& server) {
  const auto table = std::make_shared<std::string>();
  command.add_option("table", *table, "Name of the table")->required();
  command.callback([&server, table] {
    PrintCount(*table, AskDeleteRows(server, {*table}, DeleteMode::Purge).changed, "purged");
  });
}
const Command kPurgeRows("purge-rows", "Remove the deleted rows permanently", AddPurge, Topic::Rows,
                         "purge-rows sales");

bool HasDates(const ColumnInfo& column) {
  return DatesOfFormat(FieldText(column.record.formatName)) != DateKind::None;
}

QJPLIM_VARINFO AskRange(const ServerAddress& server, const Selection& rows, const Text& column) {
  try {
    return AskSummary(server, rows, std::span(&column, 1)).at(0);
  } catch (const RequestFailed&) {
    // The condition may be about columns that only the target has, such as computed ones.
    if (rows.where.empty()) throw;
    return AskRange(server, {rows.table}, column);
  }
}

// Programs often return dates as plain numbers, which can be appended to dates. But the year 2024 would
// become a day in 1965, and the price 12 one in 1960.
void CheckNumbers(const ServerAddress& server, const Selection& added, const Text& numbers,
                  const std::string& table, const Text& dates, DateKind kind) {
  constexpr double kNear = 20 * 365.25;  // days
  const QJPLIM_VARINFO column = AskRange(server, added, numbers);
  const Text hasValue = U"not missing(" + GenerateNLiteral(dates) + U")";
  const bool isEmpty =  // then the column takes the type of the numbers
      IsMissing(column.max) || AskNumRows(server, {table, hasValue}) == 0;
  if (isEmpty) return;
  const QJPLIM_VARINFO known = AskSummary(server, {table}, std::span(&dates, 1)).at(0);
  const double near = kind == DateKind::DateTimes ? kNear * kDayLength : kNear;
  if (column.max >= known.min - near && column.max <= known.max + near) return;
  throw std::runtime_error('"' + WithoutControls(Encode(dates)) + "\" contains dates in " + table +
                           ", but numbers such as " + ReadableNumber(column.max) + " in " + added.table +
                           ". Nothing was changed.");
}

// A program that divides 21 and 4.1 by 100. The result is only equal to 0.041 if it is rounded.
Text DivideBy100(const ServerAddress& server, const std::string& table, const Text& column) {
  constexpr std::size_t kLongest = 10;
  Text unit = U"1";  // of all values
  const auto hasOthers = [&] {
    return AskNumRows(server, {table, U"not missing(" + column + U") and " + column + U" ne round(" + column +
                                          U", " + unit + U")"}) > 0;
  };
  while (unit.size() < kLongest && hasOthers()) unit = unit == U"1" ? U"0.1" : U"0.0" + unit.substr(2);
  const Text share = column + U" / 100";
  const bool isExact = unit == U"1" || unit.size() == kLongest;
  return column + U" = " + (isExact ? share : U"round(" + share + U", 0.00" + unit.substr(2) + U")");
}

// Refuses to mix percentages such as 45%, which is 0.45, with numbers such as 21. Tables of other versions
// have percentages, too, but don't say so.
void CheckPercentages(const ServerAddress& server, const std::string& added, const ColumnInfo& column,
                      const std::string& table, const ColumnInfo& target) {
  const auto arePercentages = [](const ColumnInfo& its) {
    return IsPercentage(FieldText(its.record.formatName), its.record.formatDecimals);
  };
  if (arePercentages(column) == arePercentages(target)) return;
  std::pair percentages(added, Text(FieldText(column.record.name))),
      numbers(table, Text(FieldText(target.record.name)));
  if (arePercentages(target)) std::swap(percentages, numbers);
  const auto& [its, name] = numbers;
  if (AreMostlyShares(server, its, name, AskLargest(server, percentages.first, percentages.second))) return;
  const std::string program = Encode(DivideBy100(server, its, GenerateNLiteral(name)));
  throw std::runtime_error('"' + WithoutControls(Encode(name)) + "\" contains percentages in " +
                           percentages.first + ", where 21% is 0.21, but other numbers in " + its +
                           ". Nothing was changed. If these are percentages, write: zolt update " +
                           ForShell(its) + ' ' + WithoutControls(ForShell(program)));
}

// Refuses tables with further columns, like files, and numbers for dates or percentages. Returns the columns
// that `table` computes.
std::vector<Text> CheckColumns(const ServerAddress& server, const std::string& table,
                               const Selection& added) {
  const auto namesOf = [](const std::vector<ColumnInfo>& columns) {
    std::vector<LabelledName> names;
    for (const auto& [record, label] : columns) names.push_back({Text(FieldText(record.name)), label});
    return names;
  };
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, added.table),
                                known = AskColumnInfo(server, table);
  const std::vector<LabelledName> names = namesOf(columns), knownNames = namesOf(known);
  const std::vector<std::size_t> matches = MatchColumns(names, knownNames);
  const auto missing = std::ranges::find(matches, known.size());
  if (missing != matches.end()) {
    const LabelledName& name = names[static_cast<std::size_t>(missing - matches.begin())];
    throw std::runtime_error(added.table + " has a column \"" + Encode(name.Whole()) + "\", which " + table +
                             " lacks. Nothing was changed.");
  }
  std::vector<Text> computed;
  for (std::size_t i = 0; i < matches.size(); ++i) {
    const ColumnInfo& target = known[matches[i]];
    const Text& name = knownNames[matches[i]].name;
    const bool isNumeric = columns[i].record.type == QJPLIM_COLINFO::kNumeric;
    if (target.record.offset < 0) {
      computed.push_back(name);
    } else if (isNumeric && HasDates(target) && !HasDates(columns[i])) {
      CheckNumbers(server, added, names[i].name, table, name,
                   DatesOfFormat(FieldText(target.record.formatName)));
    } else if (isNumeric && target.record.type == QJPLIM_COLINFO::kNumeric && !HasDates(target)) {
      CheckPercentages(server, added.table, columns[i], table, target);
    }
  }
  return computed;
}

// Fails if new rows have other values in computed columns than the formulas give: the table doesn't store
// them. `append` adds the rows to a copy of the table. The condition selects the rows that are appended.
void CheckComputed(const ServerAddress& server, const std::string& table, std::vector<Text> computed,
                   const Text& where, const std::function<void(const std::string& copy)>& append) {
  const auto contains = [](const std::vector<Text>& names, TextView wanted) {
    return std::ranges::any_of(names, [&](const Text& name) { return IsSameName(name, wanted); });
  };
  if (computed.empty()) return;
  // Running totals, for example, also depend on the rows that the table has.
  const std::vector<Text> others = ColumnsOfOtherRows(server, table);
  std::erase_if(computed, [&](const Text& name) {
    if (!contains(others, name)) return false;
    PrintInfo("Not appended: values of " + WithoutControls(Encode(name)) + ", which " +
              WithoutControls(table) + " computes from row to row.");
    return true;
  });
  if (computed.empty()) return;
  const ScopedTable copy(server, AskPartition(server, {table, U"0"}));  // it stores all columns
  append(copy.Name());

  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  Derivation renamed{.rows = {copy.Name()}};
  for (const ColumnInfo& column : columns) {
    if (column.record.offset >= 0) renamed.columns.emplace_back(FieldText(column.record.name));
  }
  std::vector<Text> given;
  for (const Text& name : computed) {
    given.push_back(UniqueName(
        U"given", [&](TextView wanted) { return FindColumn(columns, wanted) || contains(given, wanted); }));
    renamed.program += given.back() + U" = " + GenerateNLiteral(name) + U"; ";
  }
  const ScopedTable both(server, AskDerive(server, renamed));
  for (const auto& [name, program] : AskFormulas(server, table)) {
    AskAddColumn(server, both.Name(), name, program);
  }
  const std::vector<ColumnInfo> checked = AskColumnInfo(server, both.Name());
  const auto isText = [&](const Text& name) {
    return FindColumn(checked, name)->record.type != QJPLIM_COLINFO::kNumeric;
  };
  for (std::size_t i = 0; i < computed.size(); ++i) {
    const Text name = GenerateNLiteral(computed[i]);
    Text differs = U"not missing(" + given[i] + U") or not missing(" + name + U")";  // of another type
    if (isText(given[i]) && isText(computed[i])) {
      differs = given[i] + U" ~= " + name;
    } else if (!isText(given[i]) && !isText(computed[i])) {
      differs = U"missing(" + given[i] + U") ~= missing(" + name + U") or abs(" + given[i] + U" - " + name +
                U") > 1e-9 * abs(" + name + U")";  // files have about 15 digits
    }
    const Text selected = where.empty() ? differs : U"(" + where + U") and (" + differs + U")";
    const std::int64_t count = AskNumRows(server, {both.Name(), selected});
    if (count == 0) continue;
    std::vector<std::string> all;
    for (const ColumnInfo& column : columns) all.push_back(Encode(FieldText(column.record.name)));
    throw std::runtime_error(
        '"' + WithoutControls(Encode(computed[i])) + "\" is computed in " + table + ", but " +
        CountText(count, "new row") + (count == 1 ? " has" : " have") +
        " other values there, which would be lost. Nothing was changed. Leave the column out, or store such "
        "values in a copy of the table: zolt copy " +
        ForShell(table) + " --keep " + ForShell(JoinList(all)) + " --into " + ForShell(table + "2"));
  }
}

// If a computed column of so many bytes is too short for its texts, returns the message with a command that
// enlarges it.
std::string AdviseLongerFormula(const std::string& table, const TableFormula& formula, std::int64_t bytes,
                                const RequestFailed& failure) {
  constexpr std::int64_t kLonger = 5;  // times
  const std::string message = failure.what();
  const std::size_t ofPrograms = message.find(" To enlarge it, begin the program");
  if (ofPrograms == message.npos) return message;
  const std::string name = Encode(GenerateNLiteral(formula.column));
  return message.substr(0, ofPrograms) + " Nothing was appended. To enlarge it, write: zolt columns " +
         ForShell(table) + ' ' +
         ForShell("length " + name + " $" + std::to_string(kLonger * bytes) + "; " +
                  Encode(formula.program)) +
         " --only " + ForShell(ForList(Encode(formula.column))) + " --replace";
}

// Fails if a computed column joins texts from row to row, and the new rows make them too long. The server
// would cut them. `append` adds the rows to a copy of the table.
void CheckJoinedTexts(const ServerAddress& server, const std::string& table,
                      const std::function<void(const std::string& copy)>& append) {
  const std::vector<Text> running = ColumnsOfOtherRows(server, table);
  if (running.empty()) return;
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const auto isText = [&](const Text& name) {
    return FindColumn(columns, name)->record.type != QJPLIM_COLINFO::kNumeric;
  };
  if (std::ranges::none_of(running, isText)) return;
  Selection rows{table};
  const Text partitionBy = AskTable(server, table).partitionBy;
  for (TextView names = partitionBy; !names.empty();) rows.by.columns.emplace_back(TakeName(names));
  rows.by.withMissing = true;
  std::vector<Text> stored;
  for (const ColumnInfo& column : columns) {
    if (column.record.offset >= 0) stored.emplace_back(FieldText(column.record.name));
  }
  const ScopedTable copy(server, AskPartition(server, rows, stored));
  const std::vector<TableFormula> formulas = AskFormulas(server, table);
  const auto addColumns = [&] {
    for (const TableFormula& formula : formulas) {
      try {
        AskAddColumn(server, copy.Name(), formula.column, formula.program);
      } catch (const RequestFailed& failure) {
        throw std::runtime_error(
            AdviseLongerFormula(table, formula, FindColumn(columns, formula.column)->record.length, failure));
      }
    }
  };
  addColumns();  // the condition may use them
  append(copy.Name());
  for (auto formula = formulas.rbegin(); formula != formulas.rend(); ++formula) {
    AskRemoveColumn(server, copy.Name(), formula->column);
  }
  addColumns();  // fails if a text is too long now
}

struct LongestText {
  std::string column;
  std::int64_t bytes = 0;
};
LongestText FindLongestText(const std::vector<ColumnInfo>& columns) {
  LongestText longest;
  for (const auto& [column, label] : columns) {
    const bool isLonger = column.type != QJPLIM_COLINFO::kNumeric && column.length > longest.bytes;
    if (isLonger) longest = {Encode(FieldText(column.name)), column.length};
  }
  return longest;
}

// Appends rows, and tells if the table has been compressed because of a long text. `append` gets whether the
// table has computed columns, which need further checks.
template <typename Append>
void AppendTo(const ServerAddress& server, const std::string& table, Append append) {
  constexpr std::int64_t kLongText = 1000;  // bytes
  // Asking for the size takes long if the server has tables with many partitions.
  const auto isCompressed = [&](const LongestText& longest) {
    return longest.bytes >= kLongText && AskCompressedSize(server, table).plainBytes > 0;
  };
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const bool wasCompressed = isCompressed(FindLongestText(columns));
  append(std::ranges::any_of(columns, [](const ColumnInfo& column) { return column.record.offset < 0; }));
  DescribeIfKept([&] {
    const LongestText longest = FindLongestText(AskColumnInfo(server, table));
    if (!wasCompressed && isCompressed(longest)) PrintLongText(longest.column, longest.bytes, true);
  });
}

void AppendFile(const ServerAddress& server, const std::string& table, const std::string& file,
                const FileFormat& format, bool hasComputed) {
  const auto append = [&](const std::string& copy) {
    AppendCsv(server, file, copy, format.Options(), {}, table);
  };
  if (hasComputed) CheckJoinedTexts(server, table, append);
  const auto check = [&](const std::vector<Text>& computed) {
    CheckComputed(server, table, computed, {}, append);
  };
  const LoadedFile added = AppendCsv(server, file, table, format.Options(), check);
  PrintCount(table, added.rows, "added");
  PrintGaps(table, added);
}

void AppendFrom(const ServerAddress& server, const TableRows& rows, const std::vector<std::string>& sources,
                std::int32_t options, bool hasComputed) {
  Selection added = rows.Selected();
  for (const std::string& source : sources) {
    added.table = source;
    CheckComputed(
        server, rows.table, CheckColumns(server, rows.table, added), added.where,
        [&](const std::string& copy) { (void)AskAppendTables(server, {copy}, std::span(&source, 1), 0); });
  }
  if (hasComputed) {
    CheckJoinedTexts(server, rows.table, [&](const std::string& copy) {
      (void)AskAppendTables(server, {copy, added.where}, sources, 0);
    });
  }
  // Rows that only some users can read limit the access to the whole table.
  const auto askAccess = [&] { return PermissionsToCopy(server, rows.table, getegid()); };
  const mode_t access = askAccess();
  (void)AskAppendTables(server, rows.Selected(), sources, options);
  DescribeIfKept([&] {
    PrintTableSize(server, rows.table);
    if (askAccess() == access) return;
    PrintInfo("Fewer users can read " + WithoutControls(rows.table) +
              " now: only those who can read all appended tables.");
  });
}

void AddAppend(CLI::App& command, const ServerAddress& server) {
  struct Arguments {
    TableRows rows;
    std::string file;
    FileFormat format;
    std::vector<std::string> sources;
    bool moves = false;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, arguments->rows);
  command.get_option("--where")->description("With --from, append only rows that match a condition");
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("file", arguments->file, "CSV file whose first line names columns of the table");
  AddFileFormat(command, arguments->format);
  auto* from = AddList(*what, "--from", arguments->sources, "Tables whose rows to append");
  for (const char* const ofFiles : {"--date", "--number", "--decimal"})
    from->excludes(command.get_option(ofFiles));
  command.add_flag("--move", arguments->moves, "Drop the tables of --from afterwards")
      ->needs(from)
      ->excludes("--where");  // rows that don't match would be lost
  command.callback([&server, arguments] {
    const auto& [rows, file, format, sources, moves] = *arguments;
    if (sources.empty() && !rows.where.empty())
      throw InvalidCommand("--where requires --from: it can't select rows of a file.");
    AppendTo(server, rows.table, [&](bool hasComputed) {
      if (sources.empty()) return AppendFile(server, rows.table, file, format, hasComputed);
      AppendFrom(server, rows, sources, moves ? append::dropSources : 0, hasComputed);
    });
  });
}
const Command kAppend("append", "Append rows from a CSV file or from other tables", AddAppend, Topic::Tables,
                      "append sales programs/sample.csv");

// Returns the column in a message such as 'A value doesn't fit into "region", which holds 5 bytes.' Null for
// other messages, also those about variables.
const KnownColumn* FindShortColumn(const std::vector<KnownColumn>& columns, const Text& message) {
  const Text told = programs::FoldCase(message.substr(0, message.rfind(U"\", which holds ")));
  const KnownColumn* found = nullptr;
  for (const KnownColumn& column : columns) {
    const bool isIt = told.ends_with(programs::FoldCase(U'"' + column.name));
    if (isIt && (!found || found->name.size() < column.name.size())) found = &column;  // a"b rather than b
  }
  return found;
}

// Fails if a program clears a column in some of the rows, but not in all, as `price = .` does. Updates a copy
// of the rows to find out.
void CheckKeepsValues(const ServerAddress& server, const Selection& rows, TextView program) {
  const ScopedTable copy(server, AskDerive(server, {.rows = rows, .keepsPartitions = true}));
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, copy.Name());
  const auto countMissing = [&] {
    std::vector<std::int64_t> counts;
    for (const ColumnInfo& column : columns) {
      counts.push_back(AskNumMissing(server, {copy.Name()}, {Text(FieldText(column.record.name))}));
    }
    return counts;
  };
  const std::vector<std::int64_t> before = countMissing();
  const std::int64_t updated = AskUpdate(server, {copy.Name()}, program, {}, false);
  const std::vector<std::int64_t> after = countMissing();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (after[i] <= before[i] || after[i] == updated) continue;
    const Text name(FieldText(columns[i].record.name));
    const bool isNumeric = columns[i].record.type == QJPLIM_COLINFO::kNumeric;
    throw std::runtime_error('"' + WithoutControls(Encode(name)) + "\" would lose its value in " +
                             CountText(after[i] - before[i], "row") +
                             ", because the program has no result there. Nothing was changed. To clear "
                             "values, select only their rows with --where, and write a missing value: " +
                             Encode(GenerateNLiteral(name)) + (isNumeric ? " = ." : " = ''"));
  }
}

// Updates rows, and enlarges columns that are too short for the new texts.
std::int64_t UpdateRows(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                        TextView program) {
  constexpr std::int32_t kUsual = 16;  // bytes
  const TableSnapshot before = server.snapshot ? *server.snapshot : TableSnapshot();
  std::map<Text, std::int32_t> longer;
  std::string last;
  for (bool isPrevious = false;;) {  // a previous server neither keeps values nor enlarges columns
    try {
      if (isPrevious) CheckKeepsValues(server, rows, program);
      return AskUpdate(server, rows, program, longer, !isPrevious);
    } catch (const RequestFailed& failure) {
      const KnownColumn* const column = FindShortColumn(written.Source().columns, failure.reply.message);
      const bool isRepeated = std::exchange(last, failure.what()) == failure.what();
      if (isPrevious || isRepeated || (!column && failure.reply.status != ZOLT_E_FORMAT_INVALID)) throw;
      isPrevious = !column;
      if (column) {
        std::int32_t& length = longer[column->name];
        length = std::max(2 * std::max(length, column->length), kUsual);
      }
      if (server.snapshot) *server.snapshot = before;
    }
  }
}

void AddUpdate(CLI::App& command, const ServerAddress& server) {
  struct UpdatedRows : TableRows {
    std::string program;
    bool force = false;
  };
  const auto rows = std::make_shared<UpdatedRows>();
  AddRows(command, *rows);
  command.add_option("program", rows->program, "Assignments to columns, such as 'price = price * 2'")
      ->required();
  command.add_flag("--force", rows->force, "Change the rows even if other ones may be meant");
  command.callback([&command, &server, rows] {
    CheckClause(command, *rows);
    const ParsedText written = ReadInput(server, rows->table, rows->program, Purpose::Update);
    const Text read = CheckInput(written);
    PrintNotes(server, rows->Selected(), written, rows->force ? nullptr : &written);
    const std::int64_t count = UpdateRows(server, rows->Selected(), written, read);
    PrintCount(rows->table, count, "updated");
  });
}
const Command kUpdate("update", "Change values in rows", AddUpdate, Topic::Rows,
                      "update sales 'price = price * 2' --where 'units < 3'");

}  // namespace
}  // namespace zolt
