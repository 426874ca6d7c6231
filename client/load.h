// Loads CSV files into tables.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/connection.h"
#include "client/tables.h"
#include "host/api/grid.h"

namespace zolt {

// What a CSV file contained and how it was read, for messages to the user.
struct LoadedFile {
  std::int64_t rows;  // number of rows in the table; -1 if another client has dropped it at once
  std::size_t columns;
  // Columns read as text, see CsvColumn::HasUnclearDates, with the orders of day, month and year in which
  // they are dates.
  std::vector<std::pair<std::string, std::uint8_t>> unclearDates{};
  std::vector<std::string> compactDates{};   // columns read as numbers that may be dates such as 20240131
  std::vector<std::string> lostDigits{};     // columns with numbers of more digits than can be stored
  std::vector<std::string> accounts{};       // columns with negative numbers such as (1,250) and 12.50-
  std::vector<std::string> leftZones{};      // columns whose time zones were ignored
  std::vector<std::string> unsortedTimes{};  // columns with texts such as 9:05 and 10:00
  std::vector<std::string> mixedTimes{};     // columns with texts such as 59.40 and 1:00.32
  std::vector<std::string> lostZeros{};  // columns with numbers such as 3.10 and 3.1, which may be chapters
  bool hasValuesAsNames = false;         // the file may not have a header line
  std::int64_t skippedLines = 0;         // above the names
  std::string title{};                   // the first of these
  bool hasOneName = false;               // of several columns, which may be a title, too
  bool hasExtraFields = false;           // one more than there are names, perhaps as some values have commas
  // Columns read as text because of a few texts among numbers or dates, or codes that may be numbers.
  struct OddText {
    std::string column, text;  // the first text, with its line
    bool isAmongNumbers;
  };
  std::vector<OddText> oddTexts{};
  // Columns of LoadOptions::numbers with other texts, and those with Inf or dates such as 0000-00-00, which
  // became missing values.
  struct LostTexts {
    std::string column;
    std::int64_t count;
    std::string first;  // with its line
  };
  std::vector<LostTexts> lostTexts{};
  // Columns with amounts, percentages or thousands such as 14 072, and their signs, which were left out.
  std::vector<std::pair<std::string, std::string>> symbols{};
  // The column with the longest text, if this text makes the table very large, and its length in bytes.
  std::string longColumn{};
  std::size_t longTextLength = 0;
  bool isCompressed = false;  // compressed for this reason, although not requested
  // Text columns in which unquoted NA was read as a missing value, and as text.
  std::vector<std::string> missingWords{}, textWords{};
  std::int64_t shortRows = 0;  // with fewer fields than columns
  std::string firstShortRow{};
  bool isAppended = false;                   // to a table
  std::vector<std::string> absentColumns{};  // columns of the table that the appended file lacks
  // Columns whose numbers depend on the decimal mark, which no number determines, by the assumed mark.
  std::map<char, std::vector<std::string>> unclearMarks{};
  std::vector<std::string> commaTexts{};  // columns read as text that may contain decimal commas
};

using ShowProgress = std::function<void(double fraction)>;  // from 0 to 1

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const ShowProgress& progress = {}, const LoadOptions& options = {});

// The same from all processes of a grid that can access the file, to a server with the same number of
// processes; see client/parallel_upload.h.
LoadedFile LoadCsvInParallel(Communicator& grid, const ServerAddress& server, const std::string& path,
                             std::string_view table, const ShowProgress& progress = {},
                             const LoadOptions& options = {});

// Appends the rows of a file to a table with the same column names: all or none. The table enlarges its text
// columns if needed, and columns without values get the type of the new ones. Of the options only those about
// dates, numbers and the decimal mark are used. What the file leaves open, such as the decimal mark, the
// values of the table tell; those of `example`, if it is an empty copy of this table. Values of computed
// columns are left out, unless `check` throws, which gets the names of these columns in the table.
using CheckComputedColumns = std::function<void(const std::vector<Text>& computed)>;
LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table,
                     const LoadOptions& options = {}, const CheckComputedColumns& check = {},
                     const std::string& example = {});

}  // namespace zolt
