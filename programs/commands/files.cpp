// Tables that outlive the server.
#include <strings.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <tuple>

#include "client/columns.h"
#include "client/files.h"
#include "host/api/folder.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

bool EndsWith(const std::string& file, std::string_view ending) {
  const std::size_t length = std::min(file.size(), ending.size());
  return strcasecmp(file.c_str() + file.size() - length, std::string(ending).c_str()) == 0;
}

// Rows in a form that other programs read: whole, or the file isn't there.
void ExportRows(const ServerAddress& server, const Selection& rows, const std::string& file,
                Existing existing) {
  NewFile made;
  BeginFile(server, rows.table, file, existing, made);
  if (dup2(made.File().Number(), STDOUT_FILENO) < 0) throw std::runtime_error(file + " can't be written.");
  ShowRows(server, {.rows = rows});
  if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
    constexpr std::array<std::byte, 1 << 16> kMore{};  // fails, too, and tells why
    CheckWritten(made.File().WriteAt(made.File().Size(), kMore), file);
    throw std::runtime_error(file + " can't be written.");
  }
  CheckWritten(made.Keep(), file);
}

// The extension chooses the form.
void SaveHere(const ServerAddress& server, const Selection& rows, const std::string& file) {
  const bool isArrow = EndsWith(file, ".arrow") || EndsWith(file, ".arrows");
  const bool isForOthers = isArrow || EndsWith(file, ".csv");
  if (!isForOthers && !EndsWith(file, ".zolt")) {
    const std::string save = "save " + rows.table + ' ' + file;
    throw WrittenWrongly(
        file + " has none of the extensions .zolt, .csv and .arrow. For a file here write: " + save +
        ".zolt\nFor one in the server's folder: " + save + " --on-server");
  }
  std::error_code ignored;
  if (!NewNames::mayReplace && std::filesystem::is_regular_file(file, ignored)) {
    throw std::runtime_error("There is a file " + file +
                             " already. --replace puts the new one in its place.");
  }
  const Existing existing = NewNames::mayReplace ? Existing::Replace : Existing::Refuse;
  if (isForOthers) {
    TextTable::form = isArrow ? TextTable::Form::Arrow : TextTable::Form::Csv;
    ExportRows(server, rows, file, existing);
  } else {
    ExportTable(server, rows.table, rows.where, file, existing);
  }
  PrintNote(file + ": " + CountText(AskNumRows(server, rows), "row") + ".");
}

// Files of the server have the columns that rows store.
void TellComputed(const ServerAddress& server, const std::string& table) {
  std::string names;
  for (const auto& [record, label] : AskColumnInfo(server, table)) {
    if (record.offset < 0) names += (names.empty() ? "" : ", ") + Encode(FieldText(record.name));
  }
  if (!names.empty()) {
    PrintNote("Computed columns are not saved there: " + names + ". A .zolt file has them.");
  }
}

SavedTableInfo SaveThere(const ServerAddress& server, const Selection& rows, const SaveRequest& options) {
  try {
    return AskSave(server, rows, options);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_FILE_EXISTS || options.replace) throw;
    throw std::runtime_error(std::string(failure.what()) + " --replace puts the new one in its place.");
  }
}

void AddSave(CLI::App& command, const ServerAddress& server) {
  struct Wishes : TableRows {
    std::string file, passwordFile;
    bool isOnServer = false, compress = false;
  };
  const auto wishes = std::make_shared<Wishes>();
  AddRows(command, *wishes);
  command.add_option(
      "file", wishes->file,
      "NAME.zolt, with formulas and formats, for 'zolt load'; NAME.csv or NAME.arrow for other "
      "programs");
  NewNames::AddReplace(command);
  CLI::Option* const onServer = command.add_flag(
      "--on-server", wishes->isOnServer,
      "In the folder of a grid, where all its processes write at once; / at the end names a directory");
  command.add_flag("--compress", wishes->compress, "Compress the rows there")->needs(onServer);
  AddPassword(command, wishes->passwordFile)->needs(onServer);
  command.callback([&server, wishes] {
    const auto& [rows, file, passwordFile, isOnServer, compress] =
        std::tie(static_cast<const TableRows&>(*wishes), wishes->file, wishes->passwordFile,
                 wishes->isOnServer, wishes->compress);
    if (!isOnServer) {
      if (file.empty()) throw WrittenWrongly("Where? Write: save " + rows.table + ' ' + rows.table + ".zolt");
      return SaveHere(server, rows.Selected(), file);
    }
    const bool isCsv = EndsWith(file, ".csv");
    const SavedTableInfo saved = SaveThere(server, rows.Selected(),
                                           {.path = isCsv ? file.substr(0, file.size() - 4) : file,
                                            .replace = NewNames::mayReplace,
                                            .compress = compress,
                                            .csv = isCsv,
                                            .password = ReadPassword(passwordFile)});
    PrintNote((isCsv ? saved.path : TableFileName(saved.path)) + ": " + CountText(saved.rows, "row") + ".");
    TellComputed(server, rows.table);
  });
}
const Command kSave("save", "Write a table to a file", AddSave, Topic::Tables, "save sales sales.csv");

}  // namespace
}  // namespace zolt
