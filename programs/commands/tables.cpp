// The commands tables, load and drop.
#include <cstdio>
#include <filesystem>
#include <map>

#include "client/files.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/parallel_load.h"
#include "programs/commands/progress.h"
#include "programs/commands/row_notes.h"
#include "programs/commands/text_table.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

// Calls load(), which may replace a table, and explains a lack of memory for both versions.
template <typename Load>
void WithRoomForBoth(const ServerAddress& server, const std::string& table, Load load) {
  try {
    load();
  } catch (const RequestFailed& failure) {
    const bool isShort =
        failure.reply.status == ZOLT_E_MEMORY_LIMIT || failure.reply.status == ZOLT_E_NO_MEMORY;
    if (!isShort || !NewTableNames::mayReplace || !HasTable(server, table)) throw;
    throw std::runtime_error(std::string(failure.what()) + "\nThe old table " + WithoutControls(table) +
                             " was kept, as there isn't enough memory for both. To load the new one, first "
                             "drop the old one: zolt drop " +
                             ForShell(WithoutControls(table)));
  }
}

void Load(const ServerAddress& server, const std::string& file, const std::string& table,
          const LoadOptions& options) {
  NewTableNames::Check(server, {table});
  LoadedFile loaded;
  WithRoomForBoth(server, table, [&] {
    Progress progress;
    loaded = LoadCsv(
        server, file, table, [&](double part) { progress.Show(part); }, options);
  });
  PrintLoaded(table, loaded, options.compress);
  DescribeIfKept([&] {
    PrintNotes(server, table, Encode(options.where));
    if (options.compress) PrintMemory(server, table);
    PrintMissingKeys(server, table);
    PrintRenamedColumns(table, AskRenamedColumns(server, table));
  });
}

void PrintTables(const std::vector<TableDescription>& tables, const std::map<std::string, int>& copies) {
  if (tables.empty() && TextTable::IsForPeople()) return PrintMessage("The server has no tables.");
  std::vector<Heading> headings = {{"Table"}, {"Rows", kNumbers}, {"Columns", kNumbers}, {"Modified"}};
  if (!copies.empty()) headings.push_back({"Replicas", kNumbers});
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

// The columns of a saved table have their types.
void CheckHasNoTypes(const LoadArguments& arguments) {
  const char* const option = !arguments.texts.empty()         ? "--text"
                             : !arguments.dates.empty()       ? "--date"
                             : !arguments.numbers.empty()     ? "--number"
                             : !arguments.decimalMark.empty() ? "--decimal"
                                                              : nullptr;
  if (option) throw InvalidCommand(std::string(option) + " can only be used with CSV files.");
}

void LoadSaved(const ServerAddress& server, const FileToLoad& arguments) {
  CheckHasNoTypes(arguments);
  if (!arguments.table.empty())
    throw InvalidCommand("A table from the server's folder is named after its file: leave out the name.");
  const std::string name = TableNameOf(WithoutExtension(arguments.path), kUtf8);
  if (HasDates(Decode(arguments.where))) {
    throw InvalidCommand(
        "The types of the columns aren't known before the file is loaded, so --where can't contain dates or "
        "functions of dates. First load the whole table, then select rows: zolt copy " +
        ForShell(name) + " --where CONDITION --into NEW");
  }
  NewTableNames::Check(server, {name});
  const Secret password = ReadPassword(arguments.passwordFile);
  WithRoomForBoth(server, name,
                  [&] { (void)AskLoad(server, arguments.path, password, arguments.Options()); });
  DescribeIfKept([&] {
    PrintTableSize(server, name);
    PrintMissingKeys(server, name);
  });
}

// A .zolt file is loaded as it was saved.
void CheckOptions(const LoadArguments& arguments, const std::string& table) {
  if (!arguments.where.empty()) throw InvalidCommand("--where can only select rows of CSV files.");
  if (arguments.compress) {
    throw InvalidCommand(
        "--compress can only be used with CSV files. First load the table, then copy it: zolt copy " +
        ForShell(table) + " --compress --into NEW");
  }
  CheckHasNoTypes(arguments);
  const char* const option = !arguments.label.empty() ? "--label"
                             : arguments.withLevels   ? "--levels"
                                                      : nullptr;
  if (option) throw InvalidCommand(std::string(option) + " can only be used with CSV files.");
}

// With two files, 'zolt load *.csv' would name the table of the first one after the second one.
void CheckNamesNoFile(const FileToLoad& arguments) {
  const std::filesystem::path file = arguments.path, name = arguments.table;
  std::error_code ignored;
  const bool isFile = name.has_extension() && std::filesystem::is_regular_file(name, ignored);
  if (!isFile || name == file || name == file.filename()) return;
  throw InvalidCommand(WithoutControls(arguments.table) +
                       " is a file, not a name for the table. Load one file at a time.");
}

void AddLoad(CLI::App& command, const ServerAddress& server) {
  struct Arguments : FileToLoad {
    bool isOnServer = false;
  };
  const auto arguments = std::make_shared<Arguments>();
  command
      .add_option(
          "file", arguments->path,
          "CSV file whose first line names the columns, or a file written by 'zolt save', except .arrow "
          "and .arrows files. Under mpiexec, all processes read it in parallel, for a grid with as many "
          "processes")
      ->required();
  const CLI::Option* const name =
      command.add_option("table", arguments->table, "Name of the new table; by default that of the file");
  AddLoadArguments(command, *arguments);
  command.add_flag(
      "--on-server", arguments->isOnServer,
      "Load the file from the folder that the option --files of zoltserver names; only for grids");
  command
      .add_option("--files", arguments->folder,
                  "Under mpiexec, load a table that 'zolt save --on-server' saved in this folder")
      ->type_name("FOLDER");
  AddPassword(command, arguments->passwordFile,
              "Decrypt the saved table; the password is the first line of this file");
  command.callback([&server, arguments, name] {
    if (name->count() > 0 && arguments->table.empty())
      throw InvalidCommand("The name of the new table is empty.");
    CheckNamesNoFile(*arguments);
    if (IsUnderMpi()) return LoadInParallel(server, *arguments);
    if (arguments->isOnServer || IsTableFile(arguments->path)) return LoadSaved(server, *arguments);
    if (!arguments->passwordFile.empty()) {
      throw InvalidCommand("--password requires a file that was saved with --on-server.");
    }
    const std::string table = arguments->TableName(arguments->path);
    if (!IsExported(arguments->path)) return Load(server, arguments->path, table, arguments->Options());
    CheckOptions(*arguments, table);
    NewTableNames::Check(server, {table});
    WithRoomForBoth(server, table,
                    [&] { ImportTable(server, arguments->path, table, NewTableNames::mayReplace); });
    DescribeIfKept([&] {
      PrintTableSize(server, table);
      PrintMissingKeys(server, table);
    });
  });
}
const Command kLoad("load", "Load a file into a new table", AddLoad, Topic::Tables,
                    "load programs/sample.csv orders");

void AddTables(CLI::App& command, const ServerAddress& server) {
  command.callback([&server] { PrintTables(AskTables(server), AskReplicaCounts(server)); });
}
const Command kTables("tables", "List tables", AddTables, Topic::Tables, "tables");

void AddDrop(CLI::App& command, const ServerAddress& server) {
  const auto tables = std::make_shared<std::vector<std::string>>();
  AddList(command, "tables", *tables, "Names of the tables")->required();
  command.callback([&server, tables] {
    for (const std::string& table : *tables) {
      AskDrop(server, table);
      PrintInfo(WithoutControls(table) + ": dropped.");
    }
  });
}
const Command kDrop("drop", "Drop tables", AddDrop, Topic::Tables, "drop large");

}  // namespace
}  // namespace zolt
