// The command save.
#include <strings.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <tuple>

#include "client/columns.h"
#include "client/files.h"
#include "host/api/folder.h"
#include "host/api/language.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/text_table.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

bool EndsWith(const std::string& file, std::string_view ending) {
  const std::size_t length = std::min(file.size(), ending.size());
  return strcasecmp(file.c_str() + file.size() - length, std::string(ending).c_str()) == 0;
}

// Writes rows as CSV or Arrow. The file is created only if it is complete.
void ExportRows(const ServerAddress& server, const Selection& rows, const std::string& file,
                Existing existing) {
  NewFile made;
  BeginFile(server, rows.table, file, existing, made);
  if (dup2(made.File().Number(), STDOUT_FILENO) < 0) throw std::runtime_error(file + " can't be written.");
  ShowRows(server, {.rows = rows}, true);
  if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
    constexpr std::array<std::byte, 1 << 16> kMore{};  // repeats the failed write to get its error
    CheckWritten(made.File().WriteAt(made.File().Size(), kMore), file);
    throw std::runtime_error(file + " can't be written.");
  }
  CheckWritten(made.Commit(), file);
}

// The file has the formulas of computed columns, which run again when it is loaded.
void WarnOfOtherRows(const ServerAddress& server, const std::string& table) {
  const std::vector<Text> columns = ColumnsOfOtherRows(server, table);
  if (columns.empty()) return;
  PrintInfo("The file has the formula of " + WithoutControls(Encode(columns.front())) +
            ", whose values may depend on other rows. To keep the values, use 'zolt copy' with the same "
            "condition, and save the copy.");
}

// The deleted rows that a file lacks. With a condition, the user has chosen the rows.
std::int64_t CountDeleted(const ServerAddress& server, const Selection& rows) {
  return rows.where.empty() ? AskTable(server, rows.table).deletedRows : 0;
}

void PrintSaved(const std::string& file, std::int64_t rows, std::int64_t deleted) {
  PrintInfo(file + ": " + CountText(rows, "row") + ".");
  if (deleted > 0) PrintInfo("Omitted: " + CountText(deleted, "deleted row") + '.');
}

// Saves a file on this machine; the extension selects the format.
void SaveHere(const ServerAddress& server, const Selection& rows, const std::string& file) {
  const bool isArrow = EndsWith(file, ".arrow") || EndsWith(file, ".arrows");
  const bool isForOthers = isArrow || EndsWith(file, ".csv");
  if (!isForOthers && !EndsWith(file, ".zolt")) {
    throw InvalidCommand(
        file +
        " has an unknown extension: use .csv for spreadsheets, .zolt for 'zolt load', or .arrow. "
        "Only files in the server's folder (--on-server) need none.");
  }
  std::error_code ignored;
  if (!NewTableNames::mayReplace && std::filesystem::is_regular_file(file, ignored)) {
    throw std::runtime_error("There is a file " + file + " already. Use --replace to overwrite it.");
  }
  const Existing existing = NewTableNames::mayReplace ? Existing::Replace : Existing::Refuse;
  const std::int64_t count = AskNumRows(server, rows), deleted = CountDeleted(server, rows);
  if (isForOthers) {
    TextTable::form = isArrow ? TextTable::Form::Arrow : TextTable::Form::Csv;
    ArrowOutput::isFile = EndsWith(file, ".arrow");
    ExportRows(server, rows, file, existing);
  } else {
    if (!rows.where.empty()) WarnOfOtherRows(server, rows.table);
    ExportTable(server, rows.table, rows.where, file, existing);
  }
  PrintSaved(file, count, deleted);
}

// The usual name of a table's file on the server. 'zolt load NAME --on-server' creates the table HADOOP.NAME,
// whose file is found again if its name has no capitals.
std::string FileNameOf(const std::string& table) {
  constexpr std::string_view kPrefix = "hadoop.";
  std::string lower = table;
  LowerCaseText(lower, kUtf8);
  return lower.starts_with(kPrefix) ? lower.substr(kPrefix.size()) : table;
}

// Files of the server contain stored columns only. Returns the names of the others.
std::string NamesOfComputed(const ServerAddress& server, const std::string& table) {
  std::string names;
  for (const auto& [record, label] : AskColumnInfo(server, table)) {
    if (record.offset < 0) names += (names.empty() ? "" : ", ") + Encode(FieldText(record.name));
  }
  return names;
}

SavedTableInfo SaveThere(const ServerAddress& server, const Selection& rows, const SaveRequest& options) {
  try {
    return AskSave(server, rows, options);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_FILE_EXISTS) throw;
    throw std::runtime_error(options.replace
                                 ? "The server can't write " + options.path +
                                       ": another client may be saving it, or the name is invalid."
                                 : std::string(failure.what()) + " Use --replace to overwrite it.");
  }
}

void AddSave(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::string file, passwordFile;
    bool isOnServer = false, compress = false;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  command.add_option("file", arguments->file,
                     "File to write; with --on-server, by default named after the table. NAME.zolt keeps "
                     "formulas and formats for 'zolt load'; NAME.csv and NAME.arrow are for other programs");
  NewTableNames::AddReplace(command);
  CLI::Option* const onServer = command.add_flag(
      "--on-server", arguments->isOnServer,
      "Save in the folder that the option --files of zoltserver names; only for grids, whose processes all "
      "write at once. A name that ends with / is a subfolder for the file");
  command.add_flag("--compress", arguments->compress, "With --on-server, compress the file")->needs(onServer);
  AddPassword(command, arguments->passwordFile,
              "With --on-server, encrypt the saved table; the password is the first line of this file")
      ->needs(onServer);
  command.callback([&server, arguments] {
    const auto& [rows, file, passwordFile, isOnServer, compress] =
        std::tie(static_cast<const TableRows&>(*arguments), arguments->file, arguments->passwordFile,
                 arguments->isOnServer, arguments->compress);
    if (!isOnServer) {
      if (file.empty()) throw InvalidCommand("Missing argument: file. See 'zolt help save'.");
      return SaveHere(server, rows.Selected(), file);
    }
    const bool isCsv = EndsWith(file, ".csv");
    const std::string path = file.empty() ? FileNameOf(rows.table) : file;
    const std::string computed = NamesOfComputed(server, rows.table);
    const std::int64_t deleted = CountDeleted(server, rows.Selected());
    const SavedTableInfo saved = SaveThere(server, rows.Selected(),
                                           {.path = isCsv ? path.substr(0, path.size() - 4) : path,
                                            .replace = NewTableNames::mayReplace,
                                            .compress = compress,
                                            .csv = isCsv,
                                            .password = ReadPassword(passwordFile)});
    PrintSaved(isCsv ? saved.path : TableFileName(saved.path), saved.rows, deleted);
    if (!computed.empty()) {
      PrintInfo("Computed columns aren't saved on the server: " + computed +
                ". To save them, use a .zolt file.");
    }
  });
}
const Command kSave("save", "Write a table to a file", AddSave, Topic::Tables, "save sales sales.csv");

}  // namespace
}  // namespace zolt
