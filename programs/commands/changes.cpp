// Changes to the rows of a table.
#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "client/changes.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "programs/commands/command.h"
#include "programs/commands/mistakes.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

void PrintCount(std::int64_t count, const char* whatHappened) {
  std::printf("%s %s.\n", CountText(count, "row").c_str(), whatHappened);
}

Command::Add Marking(DeleteMode mode, const char* whatHappened) {
  struct MarkedRows : TableRows {
    bool all = false;
  };
  return [mode, whatHappened](CLI::App& command, const ServerAddress& server) {
    const auto rows = std::make_shared<MarkedRows>();
    AddRows(command, *rows);
    if (mode == DeleteMode::Delete) command.add_flag("--all", rows->all, "All rows");
    command.callback([&server, rows, mode, whatHappened] {
      if (mode == DeleteMode::Delete && rows->where.empty() && !rows->all) {
        throw std::runtime_error("Which rows? Tell it with --where, or say --all.");
      }
      const QJPLIM_DELETEROWS result = AskDeleteRows(server, rows->Selected(), mode);
      PrintCount(result.changed + result.restored, whatHappened);
    });
  };
}
const Command kDeleteRows("delete-rows", "Delete rows of a table", Marking(DeleteMode::Delete, "deleted"),
                          Topic::Rows);
const Command kRestoreRows("restore-rows", "Bring deleted rows back",
                           Marking(DeleteMode::Restore, "restored"), Topic::Rows);
const Command kPurgeRows("purge-rows", "Remove rows for good: without a clause those that are deleted",
                         Marking(DeleteMode::Purge, "purged"), Topic::Rows);

// The server cuts texts that are too long for the table.
void CheckTextsFit(const ServerAddress& server, const TableRows& chosen, const std::string& source) {
  constexpr int kLongest = 4;  // bytes of a character
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, chosen.table);
  const Text clause = chosen.where.empty() ? Text() : U'(' + Decode(chosen.where) + U") and ";
  for (const auto& [its, label] : AskColumnInfo(server, source)) {
    const TextView name = FieldText(its.name);
    const auto column = std::ranges::find_if(columns, [&](const ColumnInfo& each) {
      return IsSameName(FieldText(each.record.name), name) && each.record.type != QJPLIM_COLINFO::kNumeric;
    });
    if (its.type == QJPLIM_COLINFO::kNumeric || column == columns.end()) continue;
    const auto room = static_cast<std::size_t>(column->record.length);
    if (static_cast<std::size_t>(its.length) <= room) continue;
    const Text mayBeLonger = clause + U"length(" + GenerateNLiteral(Text(name)) + U") > " +
                             FromAscii(std::to_string(room / kLongest));
    const auto rows = OpenRows(server, {.rows = {source, mayBeLonger}, .columns = {Text(name)}});
    while (const char* const row = rows->Next()) {
      const std::string text(RowStream::TextOf(row, rows->Columns()[0]));
      if (text.size() <= room) continue;
      throw std::runtime_error("\"" + WithoutControls(text) + "\" of " + source + " doesn't fit into \"" +
                               Encode(name) + "\", which has room for " +
                               CountText(column->record.length, "byte") + ". Nothing was changed.");
    }
  }
}

void AppendFrom(const ServerAddress& server, const TableRows& rows, const std::vector<std::string>& sources,
                std::int32_t options) {
  for (const std::string& source : sources) CheckTextsFit(server, rows, source);
  const std::int64_t count = AskAppendTables(server, rows.Selected(), sources, options);
  std::printf("%s has %s now.\n", rows.table.c_str(), CountText(count, "row").c_str());
}

void AddAppend(CLI::App& command, const ServerAddress& server) {
  struct Question {
    TableRows rows;
    std::string file;
    std::vector<std::string> sources;
    bool drops = false;
  };
  const auto question = std::make_shared<Question>();
  AddRows(command, question->rows);
  auto* what = command.add_option_group("what")->require_option(1);
  what->add_option("file", question->file, "Its first line names columns of the table");
  auto* from = AddList(*what, "--from", question->sources, "Other tables");
  command.add_flag("--drop", question->drops, "Drop them afterwards")->needs(from);
  command.callback([&server, question] {
    const auto& [rows, file, sources, drops] = *question;
    if (!sources.empty()) return AppendFrom(server, rows, sources, drops ? append::dropSources : 0);
    if (!rows.where.empty()) throw std::runtime_error("--where chooses rows of other tables only.");
    PrintCount(AppendCsv(server, file, rows.table).rows, "added");
  });
}
const Command kAppend("append", "Add rows of a CSV file, or of other tables, to a table", AddAppend,
                      Topic::Tables);

void AddUpdate(CLI::App& command, const ServerAddress& server) {
  const auto rows = std::make_shared<TableRows>();
  const auto program = std::make_shared<std::string>();
  AddRows(command, *rows);
  command.add_option("program", *program, "price = price * 2")->required();
  command.callback([&server, rows, program] {
    const Text read = ReadText(server, rows->table, *program, Purpose::Update);
    PrintCount(AskUpdate(server, rows->Selected(), read), "updated");
  });
}
const Command kUpdate("update", "Give columns of rows new values", AddUpdate, Topic::Rows);

}  // namespace
}  // namespace zolt
