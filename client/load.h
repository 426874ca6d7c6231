// Puts the rows of a file into a table of the server.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/connection.h"
#include "client/tables.h"
#include "host/api/grid.h"

namespace zolt {

struct LoadedFile {
  std::int64_t rows;  // that the table has taken
  std::size_t columns;
  std::vector<std::string> unclearDates{};  // columns that stay texts, see CsvColumn::HasUnclearDates
  std::vector<std::string> leftZones{};     // columns whose times have lost theirs
  bool hasNumbersAsNames = false;           // the first line may have been a row
  // Texts among many numbers, which have made texts of these: the first one and its line.
  std::vector<std::pair<std::string, std::string>> oddTexts{};
  // Where all rows take as many bytes as one long text, and much memory: the column, and the bytes of each.
  std::string longColumn{};
  std::size_t longest = 0;
  bool isPacked = false;  // for that reason, though nobody has asked for it
  // Text columns in which NA without quotes is a missing value, and those in which it is a text.
  std::vector<std::string> missingWords{}, textWords{};
  std::int64_t shortRows = 0;  // with fewer fields than there are columns; the rest is missing
  std::string firstShortRow{};
  std::vector<std::string> absentColumns{};  // of the table that rows were added to
};

using ShowProgress = std::function<void(double part)>;  // of the file that is on its way, from 0 to 1

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const ShowProgress& progress = {}, const LoadOptions& options = {});

// The same from all processes of a grid, which reach the file, to a server of as many; see
// client/hand_over.h.
LoadedFile HandOverCsv(Communicator& grid, const ServerAddress& server, const std::string& path,
                       std::string_view table, const ShowProgress& progress = {},
                       const LoadOptions& options = {});

// Adds the rows of a file to a table that has columns of these names: all at once, or none of them. The table
// gets longer text columns for longer texts.
LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table);

}  // namespace zolt
