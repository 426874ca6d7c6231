// The commands of the client program. Each adds itself to the command line.
#pragma once

#include <CLI/CLI.hpp>
#include <string>
#include <vector>

#include "client/connection.h"
#include "client/load.h"
#include "client/selection.h"
#include "host/api/cipher.h"
#include "programs/commands/words.h"

namespace zolt {

void AddAppend(CLI::App& app, const ServerAddress& server);
void AddAssess(CLI::App& app, const ServerAddress& server);
void AddBoxPlot(CLI::App& app, const ServerAddress& server);
void AddColumn(CLI::App& app, const ServerAddress& server);
void AddColumns(CLI::App& app, const ServerAddress& server);
void AddCompress(CLI::App& app, const ServerAddress& server);
void AddCorrelation(CLI::App& app, const ServerAddress& server);
void AddCount(CLI::App& app, const ServerAddress& server);
void AddCrossTab(CLI::App& app, const ServerAddress& server);
void AddDensity(CLI::App& app, const ServerAddress& server);
void AddDerive(CLI::App& app, const ServerAddress& server);
void AddDistinct(CLI::App& app, const ServerAddress& server);
void AddDrop(CLI::App& app, const ServerAddress& server);
void AddExport(CLI::App& app, const ServerAddress& server);
void AddFetch(CLI::App& app, const ServerAddress& server);
void AddFit(CLI::App& app, const ServerAddress& server);
void AddForest(CLI::App& app, const ServerAddress& server);
void AddFrequency(CLI::App& app, const ServerAddress& server);
void AddGroups(CLI::App& app, const ServerAddress& server);
void AddHandOver(CLI::App& app, const ServerAddress& server);
void AddHead(CLI::App& app, const ServerAddress& server);
void AddHistogram(CLI::App& app, const ServerAddress& server);
void AddImport(CLI::App& app, const ServerAddress& server);
void AddInfo(CLI::App& app, const ServerAddress& server);
void AddJoin(CLI::App& app, const ServerAddress& server);
void AddLevels(CLI::App& app, const ServerAddress& server);
void AddLoad(CLI::App& app, const ServerAddress& server);
void AddOptimize(CLI::App& app, const ServerAddress& server);
void AddPartition(CLI::App& app, const ServerAddress& server);
void AddPercentiles(CLI::App& app, const ServerAddress& server);
void AddRegression(CLI::App& app, const ServerAddress& server);
void AddSave(CLI::App& app, const ServerAddress& server);
void AddScatter(CLI::App& app, const ServerAddress& server);
void AddScore(CLI::App& app, const ServerAddress& server);
void AddRowCommands(CLI::App& app, const ServerAddress& server);  // to delete, restore and purge them
void AddSmooth(CLI::App& app, const ServerAddress& server);
void AddStop(CLI::App& app, const ServerAddress& server);
void AddSummary(CLI::App& app, const ServerAddress& server);
void AddTables(CLI::App& app, const ServerAddress& server);
void AddTop(CLI::App& app, const ServerAddress& server);
void AddTree(CLI::App& app, const ServerAddress& server);
void AddUpdate(CLI::App& app, const ServerAddress& server);
void AddVersion(CLI::App& app, const ServerAddress& server);

// A table and, usually, some of its rows: what most commands are about.
struct TableRows {
  std::string table, where;

  Selection Selected(const std::vector<std::string>& by = {}) const;  // grouped by these columns
};
void AddRows(CLI::App& command, TableRows& rows);
void AddWhere(CLI::App& command, std::string& where);

// The option that names a file whose first line is a password: command lines can be seen by everybody.
CLI::Option* AddPassword(CLI::App& command, std::string& file);
Secret ReadPassword(const std::string& file);  // none without a file

// What people may want of a table that is made of a file.
struct TableOfFile : TableRows {
  std::string label;
  bool compress = false, withLevels = false;

  LoadOptions Options() const;
};
void AddTableOfFile(CLI::App& command, TableOfFile& table);
void PrintLoaded(const std::string& table, const LoadedFile& loaded);

// Thrown when people know already what has failed: of the processes of a grid only one says it.
struct AlreadyTold {};

// A date-time in seconds as people write it.
std::string DateTimeText(double dateTime);

}  // namespace zolt
