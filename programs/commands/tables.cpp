// What the server holds, and the way in and out.
#include <cstdio>

#include "client/files.h"
#include "client/load.h"
#include "client/tables.h"
#include "host/api/formats.h"
#include "programs/commands/command.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

void Load(const ServerAddress& server, const std::string& file, const std::string& table,
          const LoadOptions& options) {
  LoadedFile loaded;
  {
    Progress progress;
    loaded = LoadCsv(
        server, file, table, [&](double part) { progress.Show(part); }, options);
  }
  PrintLoaded(table, loaded);
}

void PrintTables(const std::vector<TableDescription>& tables) {
  if (tables.empty()) return static_cast<void>(std::puts("The server holds no tables."));
  TextTable lines({{"Table"}, {"Rows", kNumbers}, {"Columns", kNumbers}, {"Modified"}});
  for (const TableDescription& table : tables) {
    lines.AddRow({table.name, std::to_string(table.info.rows), std::to_string(table.info.columns),
                  DateTimeText(table.info.modified)});
  }
  lines.Print();
}

}  // namespace

void PrintLoaded(const std::string& table, const LoadedFile& loaded) {
  std::printf("%s has %s of %s.\n", table.c_str(), CountText(loaded.rows, "row").c_str(),
              CountText(static_cast<std::int64_t>(loaded.columns), "column").c_str());
}

std::string DateTimeText(double dateTime) { return FormatDateTime(dateTime, 19).value_or(""); }

LoadOptions TableOfFile::Options() const {
  return {.where = Decode(where), .withLevels = withLevels, .compress = compress, .label = Decode(label)};
}

void AddTableOfFile(CLI::App& command, TableOfFile& table) {
  AddWhere(command, table.where);
  command.add_option("--label", table.label, "What the table is about");
  command.add_flag("--compress", table.compress, "Keep the rows compressed");
  command.add_flag("--levels", table.withLevels,
                   "Keep the levels of the text columns; the table then takes no more rows");
}

void AddLoad(CLI::App& app, const ServerAddress& server) {
  struct Wishes : TableOfFile {
    std::string file, passwordFile;
  };
  const auto wishes = std::make_shared<Wishes>();
  CLI::App* command =
      app.add_subcommand("load", "Load a CSV file into a new table, or a table that was saved");
  command
      ->add_option("file", wishes->file,
                   "A CSV file whose first line names the columns, or a saved table: its path in the folder "
                   "of the server, with .ulbhdat at its end")
      ->required();
  command->add_option("table", wishes->table, "The name of a new table; a saved one has that of its file");
  AddTableOfFile(*command, *wishes);
  AddPassword(*command, wishes->passwordFile);
  command->callback([&server, wishes] {
    const LoadOptions options = wishes->Options();
    if (IsTableFile(wishes->file)) {
      if (!wishes->table.empty()) throw CLI::ValidationError("A saved table has the name of its file.");
      const Secret password = ReadPassword(wishes->passwordFile);
      std::printf("%s is loaded.\n", AskLoad(server, wishes->file, password, options).c_str());
    } else if (wishes->table.empty()) {
      throw CLI::ValidationError("A new table needs a name.");
    } else {
      Load(server, wishes->file, wishes->table, options);
    }
  });
}

void AddTables(CLI::App& app, const ServerAddress& server) {
  app.add_subcommand("tables", "List the tables")->callback([&server] { PrintTables(AskTables(server)); });
}

void AddDrop(CLI::App& app, const ServerAddress& server) {
  const auto table = std::make_shared<std::string>();
  CLI::App* command = app.add_subcommand("drop", "Drop a table");
  command->add_option("table", *table)->required();
  command->callback([&server, table] { AskDrop(server, *table); });
}

}  // namespace zolt
