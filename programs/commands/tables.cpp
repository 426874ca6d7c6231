// What the server holds, and the way in and out.
#include <cstdio>
#include <filesystem>
#include <map>

#include "client/files.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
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

void AddLoad(CLI::App& command, const ServerAddress& server) {
  struct Wishes : TableOfFile {
    std::string file, passwordFile;
    const CLI::Option* isNamed = nullptr;
  };
  const auto wishes = std::make_shared<Wishes>();
  command
      .add_option("file", wishes->file,
                  "A CSV file whose first line names the columns, or a saved table: its path in the folder "
                  "of the server, with .ulbhdat at its end")
      ->required();
  wishes->isNamed =
      command.add_option("table", wishes->table, "The name of a new table, or that of its file");
  AddTableOfFile(command, *wishes);
  AddPassword(command, wishes->passwordFile);
  command.callback([&server, wishes] {
    const LoadOptions options = wishes->Options();
    if (IsTableFile(wishes->file)) {
      if (!wishes->table.empty()) throw CLI::ValidationError("A saved table has the name of its file.");
      if (NewNames::mayReplace) {  // it couldn't come back
        throw CLI::ValidationError("--replace", "Saved tables take no other one's place: drop that first.");
      }
      const Secret password = ReadPassword(wishes->passwordFile);
      std::printf("%s is loaded.\n", AskLoad(server, wishes->file, password, options).c_str());
    } else if (wishes->isNamed->count() > 0 && wishes->table.empty()) {
      throw CLI::ValidationError("A new table needs a name.");
    } else {
      Load(server, wishes->file,
           wishes->table.empty() ? std::filesystem::path(wishes->file).stem().string() : wishes->table,
           options);
    }
  });
}
const Command kLoad("load", "Load a CSV file into a new table, or a table that was saved", AddLoad,
                    Topic::Tables);

void AddTables(CLI::App& command, const ServerAddress& server) {
  command.callback([&server] { PrintTables(AskTables(server), AskCopies(server)); });
}
const Command kTables("tables", "List the tables, and how many children of a grid have a copy", AddTables,
                      Topic::Tables);

void AddDrop(CLI::App& command, const ServerAddress& server) {
  const auto tables = std::make_shared<std::vector<std::string>>();
  AddList(command, "tables", *tables, "Of these names")->required();
  command.callback([&server, tables] {
    for (const std::string& table : *tables) AskDrop(server, table);
  });
}
const Command kDrop("drop", "Drop tables", AddDrop, Topic::Tables);

}  // namespace
}  // namespace zolt
