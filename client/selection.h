// Selection and grouping of rows, which most requests have in common.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/connection.h"
#include "request/flags.h"

namespace zolt {

struct QJPLIM_MULTITABLE;

// Grouping columns, and the order of the groups.
struct Grouping {
  struct Order {
    Text column;  // a requested column or a grouping column
    bool isDescending = false;
    std::int32_t aggregator = 0;  // statistic of the column; 0: the number of values
  };

  // Uses the groups that a table lists, instead of columns and formats, ranked by their scores.
  struct Chosen {
    std::string table{};
    std::int32_t most = 0;  // 0: all
    bool isLargest = true;
  };

  std::vector<Text> columns{};
  std::vector<Text> formats{};  // such as MONYY7.; empty: that of the column
  std::vector<Order> order{};
  std::int32_t most = 0;        // maximum number of groups; 0: all
  bool withMissing = false;     // missing values are groups, too
  std::int32_t mergeLimit = 0;  // minimum number of distinct values for which numbers are binned; 0: never
  std::int32_t bins = 0;        // number of bins; 0: chosen by the server
  std::uint32_t flags = 0;      // further flags of the header, such as flag::levelsByValue
  std::uint32_t flags2 = 0;
  Chosen chosen{};
};

// Rows of a table; all rows if the condition is empty.
struct Selection {
  std::string table;
  Text where{};
  // Temporary computed columns, and the program that computes them.
  std::vector<Text> columns{};
  Text program{};
  Grouping by{};
  std::vector<std::string> furtherTables{};  // additional tables of the request
  // For requests about one or two columns.
  Text first{};
  Text second{};
  bool asOtherClient = false;  // disables behaviour that the server has for this client only
};
// Requests that the result is saved as a temporary table.
inline Selection AsTable(Selection rows) {
  rows.by.flags2 |= flag2::resultAsTable;
  return rows;
}

// Sends a request, authenticates for the table, and returns when the server has accepted it. The meaning of
// `actionCount` depends on the action.
void Ask(Connection& connection, std::int32_t action, const Selection& rows, std::int32_t actionCount = 0);
// The same with a complete header. Some actions have their options in `options`.
void Ask(Connection& connection, QJPLIM_ACTION header, const Selection& rows,
         const QJPLIM_MULTITABLE* options = nullptr, const Text& optionFormats = {});

// Reads the names of the grouping columns, which some replies start with if `by.chosen` is set.
std::vector<Text> ReadGroupNames(Connection& connection);

// Concatenates names, each terminated by NUL.
Text JoinNames(std::span<const Text> names);
// Writes parameters with the number and length of column names, followed by the names.
template <typename Parameters>
void WriteWithNames(Connection& connection, Parameters parameters, std::span<const Text> columns) {
  const Text names = JoinNames(columns);
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  connection.Write(parameters);
  connection.WriteText(names);
}
// The same as SplitTexts, but reuses the strings in `texts`.
void SplitKeys(std::string_view keys, std::vector<std::string>& texts);

}  // namespace zolt
