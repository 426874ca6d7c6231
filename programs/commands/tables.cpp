// What the server holds, and the way in and out.
#include <cstdio>
#include <filesystem>
#include <map>

#include "client/files.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/hand_over.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

void Load(const ServerAddress& server, const std::string& file, const std::string& table,
          const LoadOptions& options) {
  NewNames::Check(server, {table});
  LoadedFile loaded;
  {
    Progress progress;
    loaded = LoadCsv(
        server, file, table, [&](double part) { progress.Show(part); }, options);
  }
  PrintLoaded(table, loaded, options.compress);
  if (options.compress) TellSizes(server, table);
  TellNames(server, table);
}

void PrintTables(const std::vector<TableDescription>& tables, const std::map<std::string, int>& copies) {
  if (tables.empty() && TextTable::IsForPeople()) return PrintRemark("The server holds no tables.");
  std::vector<Heading> headings = {{"Table"}, {"Rows", kNumbers}, {"Columns", kNumbers}, {"Modified"}};
  if (!copies.empty()) headings.push_back({"Copies", kNumbers});
  TextTable lines(headings);
  for (const TableDescription& table : tables) {
    std::vector<std::string> cells = {table.name, std::to_string(table.info.rows),
                                      std::to_string(table.info.columns), DateTimeText(table.info.modified)};
    const auto found = copies.find(table.name);
    if (!copies.empty()) cells.push_back(std::to_string(found == copies.end() ? 0 : found->second));
    lines.AddRow(cells);
  }
  lines.Print();
}

void LoadSaved(const ServerAddress& server, const FileToLoad& wishes) {
  if (!wishes.table.empty())
    throw WrittenWrongly("A table that the server has saved has the name of its file.");
  NewNames::Check(server, {TableNameOf(WithoutExtension(wishes.path), kUtf8)});
  TellTable(server, AskLoad(server, wishes.path, ReadPassword(wishes.passwordFile), wishes.Options()));
}

// Calls load() for a table that may have to replace another one: both need memory for a moment.
template <typename Load>
void WithRoomForBoth(const ServerAddress& server, const std::string& table, Load load) {
  try {
    load();
  } catch (const RequestFailed& failure) {
    const bool isShort =
        failure.reply.status == ZOLT_E_MEMORY_LIMIT || failure.reply.status == ZOLT_E_NO_MEMORY;
    if (!isShort || !NewNames::mayReplace || !HasTable(server, table)) throw;
    throw std::runtime_error(
        std::string(failure.what()) + "\nThe old table " + WithoutControls(table) +
        " stays: there is no room for both. To load the new one without it, drop it first: zolt drop " +
        WithoutControls(table));
  }
}

void AddLoad(CLI::App& command, const ServerAddress& server) {
  struct Wishes : FileToLoad {
    bool isOnServer = false;
  };
  const auto wishes = std::make_shared<Wishes>();
  command
      .add_option("file", wishes->path,
                  "A CSV file whose first line names the columns, or one that 'zolt save' has written. Under "
                  "mpiexec all processes read it, of which the server needs as many")
      ->required();
  const CLI::Option* const name =
      command.add_option("table", wishes->table, "The name of a new table, or that of its file");
  AddTableOfFile(command, *wishes);
  command.add_flag("--on-server", wishes->isOnServer,
                   "The file is in the folder where the server saves tables");
  command
      .add_option("--files", wishes->folder, "Under mpiexec the folder where a server has saved the table")
      ->type_name("FOLDER");
  AddPassword(command, wishes->passwordFile);
  command.callback([&server, wishes, name] {
    if (name->count() > 0 && wishes->table.empty()) throw WrittenWrongly("A new table needs a name.");
    if (IsUnderMpi()) return HandOver(server, *wishes);
    if (wishes->isOnServer || IsTableFile(wishes->path)) {
      const std::string table = TableNameOf(WithoutExtension(wishes->path), kUtf8);
      return WithRoomForBoth(server, table, [&] { LoadSaved(server, *wishes); });
    }
    const std::string table = wishes->TableName(wishes->path);
    WithRoomForBoth(server, table, [&] {
      if (!IsExported(wishes->path)) return Load(server, wishes->path, table, wishes->Options());
      if (!wishes->where.empty()) throw WrittenWrongly("--where chooses rows of CSV files only.");
      NewNames::Check(server, {table});
      ImportTable(server, wishes->path, table, NewNames::mayReplace);
      TellTable(server, table);
    });
  });
}
const Command kLoad("load", "Load a file into a new table", AddLoad, Topic::Tables, "load sales.csv sales");

void AddTables(CLI::App& command, const ServerAddress& server) {
  command.callback([&server] { PrintTables(AskTables(server), AskCopies(server)); });
}
const Command kTables("tables", "List the tables, and how many children of a grid have a copy", AddTables,
                      Topic::Tables, "tables");

void AddDrop(CLI::App& command, const ServerAddress& server) {
  const auto tables = std::make_shared<std::vector<std::string>>();
  AddList(command, "tables", *tables, "Of these names")->required();
  command.callback([&server, tables] {
    for (const std::string& table : *tables) {
      AskDrop(server, table);
      PrintNote(WithoutControls(table) + ": dropped.");
    }
  });
}
const Command kDrop("drop", "Drop tables", AddDrop, Topic::Tables, "drop large");

}  // namespace
}  // namespace zolt
