// Changes to the rows of tables. Failures are thrown, as by a connection.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "actions/changes/wire.h"
#include "client/selection.h"

namespace zolt {

QJPLIM_DELETEROWS AskDeleteRows(const ServerAddress& server, const Selection& rows,
                                DeleteMode mode = DeleteMode::Delete);

// How a client lays out rows. Without columns they have all stored ones, where the table has them.
struct RowFormat {
  std::int32_t rowLength;  // bytes
  std::vector<Text> columns{};
  std::vector<std::int32_t> offsets{};  // one for each of them
  // Of their values, for new rows. A table gets longer columns for longer texts.
  std::vector<std::int32_t> lengths{};
};

// Give rows new values: by a program such as `price = price * 2`, or those that `row` has. Return how many
// rows have got them.
std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, TextView program);
std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, const RowFormat& format,
                       std::span<const std::byte> row);

// Rows on their way into a table that is there.
class TableAppend {
 public:
  // `commitInterval`: after so many rows, or seconds when it is negative, others see what has come.
  TableAppend(const ServerAddress& server, const std::string& table, const RowFormat& format,
              std::int32_t commitInterval = 0);

  void Send(std::span<const std::byte> rows);
  void Finish();  // now they are in the table for good

 private:
  Connection connection;
  const std::size_t rowLength;
};

// Appends rows of other tables, by the names of their columns. The clause is about the rows as they will be.
// Returns how many rows the table has then.
std::int64_t AskAppendTables(const ServerAddress& server, const Selection& target,
                             std::span<const std::string> sources, std::int32_t options = 0);

}  // namespace zolt
