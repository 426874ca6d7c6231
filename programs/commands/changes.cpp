// Commands that change the rows of a table.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "client/changes.h"
#include "client/columns.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/load_arguments.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/text_table.h"
#include "row_language/mistakes.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "tables/columns/match_columns.h"

namespace zolt {
namespace {

void PrintCount(const std::string& table, std::int64_t count, const char* whatHappened) {
  PrintInfo(WithoutControls(table) + ": " + CountText(count, "row") + ' ' + whatHappened + '.');
}

// An empty condition, for example from an empty shell variable, must not select all rows, nor must the rest
// of a condition without quotes.
void CheckClause(const CLI::App& command, const TableRows& rows) {
  if (command.count("--where") == 0) return;
  if (Trimmed(rows.where).empty()) {
    throw InvalidCommand("The condition of --where is empty. To use all rows, leave --where out.");
  }
  if (IsSingleValue(Decode(rows.where))) RefuseSingleValue(rows.where);
}

Command::Add Marking(DeleteMode mode, const char* whatHappened) {
  struct MarkedRows : TableRows {
    bool all = false;
  };
  return [mode, whatHappened](CLI::App& command, const ServerAddress& server) {
    const auto rows = std::make_shared<MarkedRows>();
    AddRows(command, *rows);
    if (mode == DeleteMode::Delete) {
      command.add_flag("--all", rows->all, "Delete all rows")->excludes("--where");
    }
    command.callback([&command, &server, rows, mode, whatHappened] {
      CheckClause(command, *rows);
      if (mode == DeleteMode::Delete && rows->where.empty() && !rows->all) {
        throw InvalidCommand("Choose rows with --where, or delete all with --all.");
      }
      const QJPLIM_DELETEROWS result = AskDeleteRows(server, rows->Selected(), mode);
      PrintCount(rows->table, result.changed + result.restored, whatHappened);
    });
  };
}
const Command kDeleteRows("delete-rows", "Delete rows; they can be restored until they are purged",
                          Marking(DeleteMode::Delete, "deleted"), Topic::Rows,
                          "delete-rows sales --where 'units < 2'");
const Command kRestoreRows("restore-rows", "Restore deleted rows", Marking(DeleteMode::Restore, "restored"),
                           Topic::Rows, "restore-rows sales");
const Command kPurgeRows("purge-rows",
                         "Remove rows permanently: the deleted ones, or with --where all that match",
                         Marking(DeleteMode::Purge, "purged"), Topic::Rows, "purge-rows sales");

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
// become a day in 1965.
void CheckNumbers(const ServerAddress& server, const Selection& added, const Text& numbers,
                  const std::string& table, const Text& dates) {
  const QJPLIM_VARINFO column = AskRange(server, added, numbers);
  if (!LooksLikeDate(column.min) || !LooksLikeDate(column.max)) return;
  const Text hasValue = U"not missing(" + GenerateNLiteral(dates) + U")";
  if (AskNumRows(server, {table, hasValue}) == 0) return;  // then the column takes the type of the numbers
  throw std::runtime_error('"' + WithoutControls(Encode(dates)) + "\" contains dates in " + table +
                           ", but numbers such as " + ReadableNumber(column.max) + " in " + added.table +
                           ". Nothing was changed.");
}

// Refuses tables with further columns, like files, and numbers for dates.
void CheckColumns(const ServerAddress& server, const std::string& table, const Selection& added) {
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
  for (std::size_t i = 0; i < matches.size(); ++i) {
    const ColumnInfo& target = known[matches[i]];
    const bool isNumeric = columns[i].record.type == QJPLIM_COLINFO::kNumeric,
               isStored = target.record.offset >= 0;
    if (isNumeric && isStored && HasDates(target) && !HasDates(columns[i])) {
      CheckNumbers(server, added, names[i].name, table, knownNames[matches[i]].name);
    }
  }
}

struct LongestText {
  std::string column;
  std::int64_t bytes = 0;
};
LongestText FindLongestText(const ServerAddress& server, const std::string& table) {
  LongestText longest;
  for (const auto& [column, label] : AskColumnInfo(server, table)) {
    const bool isLonger = column.type != QJPLIM_COLINFO::kNumeric && column.length > longest.bytes;
    if (isLonger) longest = {Encode(FieldText(column.name)), column.length};
  }
  return longest;
}

// Appends rows, and tells if the table has been compressed because of a long text.
template <typename Append>
void AppendTo(const ServerAddress& server, const std::string& table, Append append) {
  constexpr std::int64_t kLongText = 1000;  // bytes
  // Asking for the size takes long if the server has tables with many partitions.
  const auto isCompressed = [&](const LongestText& longest) {
    return longest.bytes >= kLongText && AskCompressedSize(server, table).plainBytes > 0;
  };
  const bool wasCompressed = isCompressed(FindLongestText(server, table));
  append();
  DescribeIfKept([&] {
    const LongestText longest = FindLongestText(server, table);
    if (!wasCompressed && isCompressed(longest)) PrintLongText(longest.column, longest.bytes, true);
  });
}

void AppendFile(const ServerAddress& server, const std::string& table, const std::string& file,
                const FileFormat& format) {
  const LoadedFile added = AppendCsv(server, file, table, format.Options());
  PrintCount(table, added.rows, "added");
  PrintGaps(table, added);
}

void AppendFrom(const ServerAddress& server, const TableRows& rows, const std::vector<std::string>& sources,
                std::int32_t options) {
  Selection added = rows.Selected();
  for (const std::string& source : sources) {
    added.table = source;
    CheckColumns(server, rows.table, added);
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
    AppendTo(server, rows.table, [&] {
      if (sources.empty()) return AppendFile(server, rows.table, file, format);
      AppendFrom(server, rows, sources, moves ? append::dropSources : 0);
    });
  });
}
const Command kAppend("append", "Append rows from a CSV file or from other tables", AddAppend, Topic::Tables,
                      "append sales programs/sample.csv");

// If a message such as '"Northern" doesn't fit into "region", which holds 5 bytes.' refuses a text, returns a
// command that copies the table with a longer column.
std::string AdviseLongerColumn(const ServerAddress& server, const std::string& table,
                               const std::string& message) {
  constexpr std::string_view kRefusal = "doesn't fit into \"", kLength = "\", which holds ";
  constexpr std::int64_t kUsual = 30;  // bytes
  const std::size_t refusal = message.rfind(kRefusal), end = message.rfind(kLength);
  if (refusal == message.npos || end == message.npos) return "";
  const std::size_t begin = refusal + kRefusal.size();
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const ColumnInfo* const column = FindColumn(columns, Decode(message.substr(begin, end - begin)));
  if (!column) return "";
  std::vector<std::string> others;
  for (const ColumnInfo& each : columns) {
    if (&each != column) others.push_back(Encode(FieldText(each.record.name)));
  }
  std::string longer = "longer";
  while (FindColumn(columns, Decode(longer))) longer += '2';
  const std::string program =
      "length " + longer + " $" + std::to_string(std::max(std::int64_t{2} * column->record.length, kUsual)) +
      "; " + longer + " = " + Encode(GenerateNLiteral(FieldText(column->record.name)));
  return " To store longer texts, copy the table: zolt derive " + ForShell(table) + ' ' + ForShell(program) +
         (others.empty() ? "" : " --keep " + ForShell(JoinList(others))) + " --into " + ForShell(table + "2");
}

void AddUpdate(CLI::App& command, const ServerAddress& server) {
  const auto rows = std::make_shared<TableRows>();
  const auto program = std::make_shared<std::string>();
  AddRows(command, *rows);
  command.add_option("program", *program, "Assignments to columns, such as 'price = price * 2'")->required();
  command.callback([&command, &server, rows, program] {
    CheckClause(command, *rows);
    try {
      const ParsedText written = ReadInput(server, rows->table, *program, Purpose::Update);
      const Text read = CheckInput(written);
      PrintNotes(server, rows->Selected(), written);
      PrintCount(rows->table, AskUpdate(server, rows->Selected(), read), "updated");
    } catch (const std::runtime_error& error) {
      const std::string advice = AdviseLongerColumn(server, rows->table, error.what());
      if (advice.empty()) throw;
      throw std::runtime_error(error.what() + advice);
    }
  });
}
const Command kUpdate("update", "Change values in rows", AddUpdate, Topic::Rows,
                      "update sales 'price = price * 2' --where 'units < 3'");

}  // namespace
}  // namespace zolt
