// Tables that outlive the server.
#include <cstdio>

#include "client/files.h"
#include "programs/commands/command.h"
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
  command.add_flag("--replace", wishes->request.replace, "Also if the file exists");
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
const Command kSave("save", "Save a table in the folder of the server, which is a grid", AddSave);

void AddExport(CLI::App& command, const ServerAddress& server) {
  struct Wishes : TableRows {
    std::string file;
  };
  const auto wishes = std::make_shared<Wishes>();
  AddRows(command, *wishes);
  command.add_option("file", wishes->file)->required();
  command.callback([&server, wishes] {
    const Selection rows = wishes->Selected();
    ExportTable(server, rows.table, rows.where, wishes->file);
  });
}
const Command kExport("export", "Write a table to a file of yours, with its formulas", AddExport);

void AddImport(CLI::App& command, const ServerAddress& server) {
  struct Names {
    std::string file, table;
  };
  const auto names = std::make_shared<Names>();
  command.add_option("file", names->file)->required();
  command.add_option("table", names->table, "The name of the new table")->required();
  command.callback([&server, names] { ImportTable(server, names->file, names->table); });
}
const Command kImport("import", "Read a table from a file that export has written", AddImport);

}  // namespace
}  // namespace zolt
