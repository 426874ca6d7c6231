// Which rows an action works on, and what it finds in them.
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

// By what rows are grouped, and in which order the groups are wanted.
struct Grouping {
  struct Order {
    Text column;  // one of those that the question is about, or a key
    bool isDescending = false;
    std::int32_t aggregator = 0;  // which statistic of the column; 0: the number of its values
  };

  // Groups that a table lists, in the place of columns and formats. The largest or smallest scores count.
  struct Chosen {
    std::string table{};
    std::int32_t most = 0;  // 0: all
    bool isLargest = true;
  };

  std::vector<Text> columns{};
  std::vector<Text> formats{};  // such as MONYY7.; a column without one has its own
  std::vector<Order> order{};
  std::int32_t most = 0;        // of the groups in their order; 0: all
  bool withMissing = false;     // missing values form groups, too
  std::int32_t mergeLimit = 0;  // numbers with as many values are divided into bins; 0: none are
  std::int32_t bins = 0;        // how many; 0: the server chooses
  std::uint32_t flags = 0;      // more of the header's, such as flag::levelsByValue
  std::uint32_t flags2 = 0;
  Chosen chosen{};
};

// As people write it: -price turns the order round.
Grouping::Order OrderOf(const Text& column);

// Rows of a table: all of them without a clause.
struct Selection {
  std::string table;
  Text where{};
  // Columns that exist for this question alone, and the program that works them out.
  std::vector<Text> columns{};
  Text program{};
  Grouping by{};
  std::vector<std::string> furtherTables{};  // that the request uses beside its own
  // For questions about one or two columns.
  Text first{};
  Text second{};
  bool asOtherClient = false;  // the server leaves out what only this client expects
};
// The same rows for a question whose answer stays with the server as a table.
inline Selection AsTable(Selection rows) {
  rows.by.flags2 |= flag2::resultAsTable;
  return rows;
}

// Asks for an action, proves the right to the table and returns when the server lets the request go on.
// `actionCount` says more about some actions.
void Ask(Connection& connection, std::int32_t action, const Selection& rows, std::int32_t actionCount = 0);
// For headers that say more. Some actions take options in a record that names further tables for others.
void Ask(Connection& connection, QJPLIM_ACTION header, const Selection& rows,
         const QJPLIM_MULTITABLE* options = nullptr, const Text& optionFormats = {});

// The names of the columns that make the groups. Some answers begin with them when a table has given the
// groups.
std::vector<Text> ReadGroupNames(Connection& connection);

// As requests name columns: each name ended by a NUL.
Text JoinNames(std::span<const Text> names);
// Parameters that count the names of columns, and these behind them.
template <typename Parameters>
void WriteWithNames(Connection& connection, Parameters parameters, std::span<const Text> columns) {
  const Text names = JoinNames(columns);
  parameters.varNameCount = static_cast<std::int32_t>(columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  connection.Write(parameters);
  connection.WriteText(names);
}
// As SplitTexts, but into the strings of the last group, for those who read many.
void SplitKeys(std::string_view keys, std::vector<std::string>& texts);

}  // namespace zolt
