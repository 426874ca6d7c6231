// Commands that change the rows of a table.
#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "client/changes.h"
#include "client/columns.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/load_arguments.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"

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
  if (!IsSingleValue(Decode(rows.where))) return;
  throw InvalidCommand("The condition is only \"" + WithoutControls(rows.where) +
                       "\". Put all of it in quotes, because the shell takes < and > for itself: --where "
                       "'units < 2'");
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

// Checks that the columns of source tables fit into the target table, as for rows from a file.
class SourceCheck {
 public:
  SourceCheck(const ServerAddress& itsServer, const TableRows& itsTarget)
      : server(itsServer),
        target(itsTarget),
        columns(AskColumnInfo(server, target.table)),
        encoding(AskEncoding(server, target.table)) {}

  void Check(const std::string& source) const {
    const bool canCut = &AskEncoding(server, source) == &encoding;  // otherwise the server checks the length
    for (const auto& [its, label] : AskColumnInfo(server, source)) {
      const TextView name = FieldText(its.name);
      const auto isSame = [&](const ColumnInfo& each) {
        return IsSameName(FieldText(each.record.name), name);
      };
      const auto column = std::ranges::find_if(columns, isSame);
      if (column == columns.end()) {
        Refuse(source + " has a column \"" + Encode(name) + "\", which " + target.table + " lacks.");
      }
      const QJPLIM_COLINFO& mine = column->record;
      if (its.type == QJPLIM_COLINFO::kNumeric) CheckDates(its, mine, source);
      const bool mayBeCut = canCut && its.type != QJPLIM_COLINFO::kNumeric && its.length > mine.length;
      if (mayBeCut && mine.type != QJPLIM_COLINFO::kNumeric) CheckTexts(source, Text(name), mine.length);
    }
  }

 private:
  [[noreturn]] static void Refuse(const std::string& reason) {
    throw std::runtime_error(reason + " Nothing was changed.");
  }

  void CheckDates(const QJPLIM_COLINFO& its, const QJPLIM_COLINFO& mine, const std::string& source) const {
    const auto kindOf = [](const QJPLIM_COLINFO& column) {
      return DatesOfFormat(FieldText(column.formatName));
    };
    const auto wordOf = [&](const QJPLIM_COLINFO& column) {
      const DateKind kind = kindOf(column);
      return kind == DateKind::None ? "numbers" : kind == DateKind::Dates ? "dates" : "times";
    };
    // Plain numbers are accepted for dates.
    if (kindOf(its) == DateKind::None || kindOf(its) == kindOf(mine)) return;
    Refuse("Column \"" + Encode(FieldText(its.name)) + "\" of " + source + " has " + wordOf(its) +
           ", that of " + target.table + ' ' + wordOf(mine) + '.');
  }

  void CheckTexts(const std::string& source, const Text& column, std::int32_t room) const {
    const Text clause = target.where.empty() ? Text() : U'(' + Decode(target.where) + U") and ";
    const Text mayBeLonger = clause + U"length(" + GenerateNLiteral(column) + U") > " +
                             FromAscii(std::to_string(room / encoding.MostBytes()));
    const auto rows = OpenRows(server, {.rows = {source, mayBeLonger}, .columns = {column}});
    while (const char* const row = rows->Next()) {
      const std::string text(RowStream::TextOf(row, rows->Columns()[0]));
      if (std::cmp_less_equal(encoding.Encode(Decode(text)).size(), room)) continue;
      Refuse("\"" + WithoutControls(text) + "\" of " + source + " doesn't fit into column \"" +
             Encode(column) + "\", which holds " + CountText(room, "byte") + ".");
    }
  }

  const ServerAddress& server;
  const TableRows& target;
  const std::vector<ColumnInfo> columns;  // of the target
  const Transcoder& encoding;
};

void AppendFrom(const ServerAddress& server, const TableRows& rows, const std::vector<std::string>& sources,
                std::int32_t options) {
  const SourceCheck check(server, rows);
  for (const std::string& source : sources) check.Check(source);
  (void)AskAppendTables(server, rows.Selected(), sources, options);
  PrintTableSize(server, rows.table);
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
  auto* from = AddList(*what, "--from", arguments->sources, "Tables whose rows to append");
  AddFileFormat(command, arguments->format);
  for (const char* const ofFiles : {"--date", "--decimal"}) from->excludes(command.get_option(ofFiles));
  command.add_flag("--move", arguments->moves, "Drop the tables of --from afterwards")
      ->needs(from)
      ->excludes("--where");  // rows that don't match would be lost
  command.callback([&server, arguments] {
    const auto& [rows, file, format, sources, moves] = *arguments;
    if (!sources.empty()) return AppendFrom(server, rows, sources, moves ? append::dropSources : 0);
    if (!rows.where.empty()) throw InvalidCommand("--where requires --from: it can't select rows of a file.");
    const LoadedFile added = AppendCsv(server, file, rows.table, format.Options());
    PrintCount(rows.table, added.rows, "added");
    PrintGaps(added);
  });
}
const Command kAppend("append", "Append rows from a CSV file or from other tables", AddAppend, Topic::Tables,
                      "append sales programs/sample.csv");

void AddUpdate(CLI::App& command, const ServerAddress& server) {
  const auto rows = std::make_shared<TableRows>();
  const auto program = std::make_shared<std::string>();
  AddRows(command, *rows);
  command.add_option("program", *program, "Assignments to columns, such as 'price = price * 2'")->required();
  command.callback([&command, &server, rows, program] {
    CheckClause(command, *rows);
    const Text read = CheckInput(server, rows->table, *program, Purpose::Update);
    PrintCount(rows->table, AskUpdate(server, rows->Selected(), read), "updated");
  });
}
const Command kUpdate("update", "Change values in rows", AddUpdate, Topic::Rows,
                      "update sales 'price = price * 2' --where 'units < 3'");

}  // namespace
}  // namespace zolt
