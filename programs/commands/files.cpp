// Tables that outlive the server.
#include <strings.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <filesystem>

#include "client/files.h"
#include "host/api/folder.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

void AddSave(CLI::App& command, const ServerAddress& server) {
  struct Wishes : TableRows {
    std::string passwordFile;
    SaveRequest request;
  };
  const auto wishes = std::make_shared<Wishes>();
  AddRows(command, *wishes);
  command.add_option("path", wishes->request.path, "A file there, or a directory with / at its end");
  command.add_flag("--replace", wishes->request.replace, "Also if the file exists and is yours");
  CLI::Option* const csv = command.add_flag("--csv", wishes->request.csv, "As text for other programs");
  command.add_flag("--compress", wishes->request.compress, "Compress the rows")->excludes(csv);
  AddPassword(command, wishes->passwordFile)->excludes(csv);
  command.callback([&server, wishes] {
    wishes->request.password = ReadPassword(wishes->passwordFile);
    const SavedTableInfo saved = AskSave(server, wishes->Selected(), wishes->request);
    std::printf("%s saved in %s.\n", CountText(saved.rows, "row").c_str(),
                (wishes->request.csv ? saved.path : TableFileName(saved.path)).c_str());
  });
}
const Command kSave("save", "Save a table in the folder of the server, which is a grid", AddSave,
                    Topic::Tables);

bool EndsWith(const std::string& file, std::string_view ending) {
  const std::size_t length = std::min(file.size(), ending.size());
  return strcasecmp(file.c_str() + file.size() - length, std::string(ending).c_str()) == 0;
}

// Rows in a form that other programs read: whole, or the file isn't there.
void ExportRows(const ServerAddress& server, const Selection& rows, const std::string& file) {
  const std::filesystem::path target = std::filesystem::absolute(file);
  NewFile made;
  const mode_t rights = RightsToCopy(server, rows.table);
  const bool isOpen = Folder(target.parent_path())
                          .Create(target.filename().string(), Folder::Existing::Replace, rights, made)
                          .Ok() &&
                      dup2(made.File().Number(), STDOUT_FILENO) >= 0;
  if (!isOpen) throw std::runtime_error(file + " can't be written.");
  ShowRows(server, {.rows = rows});
  if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
    constexpr std::array<std::byte, 1 << 16> kMore{};  // fails, too, and tells why
    CheckWritten(made.File().WriteAt(made.File().Size(), kMore), file);
    throw std::runtime_error(file + " can't be written.");
  }
  CheckWritten(made.Keep(), file);
}

void AddExport(CLI::App& command, const ServerAddress& server) {
  struct Wishes : TableRows {
    std::string file;
  };
  const auto wishes = std::make_shared<Wishes>();
  AddRows(command, *wishes);
  command
      .add_option("file", wishes->file,
                  "With .csv or .arrow at its end for other programs; else with formulas and formats for "
                  "'zolt import'")
      ->required();
  NewNames::AddReplace(command);
  command.callback([&server, wishes] {
    if (!NewNames::mayReplace && std::filesystem::is_regular_file(wishes->file)) {
      throw std::runtime_error("There is a file " + wishes->file +
                               " already. --replace puts the new one in its place.");
    }
    const Selection rows = wishes->Selected();
    const bool isArrow = EndsWith(wishes->file, ".arrow") || EndsWith(wishes->file, ".arrows");
    if (!isArrow && !EndsWith(wishes->file, ".csv")) {
      ExportTable(server, rows.table, rows.where, wishes->file);
      const std::string ending = std::filesystem::path(wishes->file).extension();
      if (ending.empty() || ending == ".zolt") return;
      return void(std::fprintf(
          stderr, "%s is for 'zolt import'. Other programs read files that end in .csv or .arrow.\n",
          wishes->file.c_str()));
    }
    TextTable::form = isArrow ? TextTable::Form::Arrow : TextTable::Form::Csv;
    ExportRows(server, rows, wishes->file);
  });
}
const Command kExport("export", "Write a table to a file of yours", AddExport, Topic::Tables);

void AddImport(CLI::App& command, const ServerAddress& server) {
  struct Names {
    std::string file, table;
  };
  const auto names = std::make_shared<Names>();
  command.add_option("file", names->file)->required();
  NewNames::Add(command, command.add_option("table", names->table, "The name of the new table")->required());
  command.callback(
      [&server, names] { ImportTable(server, names->file, names->table, NewNames::mayReplace); });
}
const Command kImport("import", "Read a table from a file that export has written", AddImport, Topic::Tables);

}  // namespace
}  // namespace zolt
