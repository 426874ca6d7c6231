// Changes to the rows of tables. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "actions/changes/wire.h"
#include "client/selection.h"

namespace zolt {

QJPLIM_DELETEROWS AskDeleteRows(const ServerAddress& server, const Selection& rows,
                                DeleteMode mode = DeleteMode::Delete);

// Layout of rows that a client sends. Without `columns`, rows have all stored columns, as in the table.
struct RowFormat {
  std::int32_t rowLength;  // bytes
  std::vector<Text> columns{};
  std::vector<std::int32_t> offsets{};  // of each column
  // Lengths of the values, for appended rows. The table enlarges its columns for longer texts.
  std::vector<std::int32_t> lengths{};
  // For appended rows: the formats of the table's columns, such as $ or E8601DA, as the client knows them. If
  // another client has changed a type, the rows are refused.
  std::vector<Text> formats{};
  // The formats of values that have another type in the client's file, or empty names. The table takes this
  // type if the column has no values yet.
  std::vector<Text> otherFormats{};
  bool isPadded = false;  // the rows consist mostly of padding, so the server compresses them
};

// Updates rows by a program such as `price = price * 2`, or with the values in `row`. Returns the number of
// updated rows. `longer` has the new lengths of columns that are too short for the results of the program.
// With `keepsValues`, fails if a column would lose a value because a calculation has no result. Previous
// servers can't check that, and refuse the request with ZOLT_E_FORMAT_INVALID.
std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, TextView program,
                       const std::map<Text, std::int32_t>& longer = {}, bool keepsValues = true);
std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, const RowFormat& format,
                       std::span<const std::byte> row);

// Appends rows to an existing table.
class TableAppend {
 public:
  // `commitInterval`: number of rows, or if negative of seconds, after which appended rows become visible.
  TableAppend(const ServerAddress& server, const std::string& table, const RowFormat& format,
              std::int32_t commitInterval = 0);

  // Whether the column has no values yet, so that the new ones must have the type of the other format.
  bool IsUntyped(std::size_t column) const { return (areUntyped[column] & 1) != 0; }
  void Send(std::span<const std::byte> rows);
  // Whether the server wants padded rows to be compressed. Previous servers don't.
  bool TakesStreams() const {
    return !areUntyped.empty() && (areUntyped.front() & QJPLIM_APPEND_PARMS::kTakesStreams) != 0;
  }
  void SendCompressed(std::span<const std::byte> blocks);  // made by CompressRows
  void Finish();                                           // commits the rows

 private:
  Connection connection;
  const std::size_t rowLength;
  std::vector<char> areUntyped;
};

// Appends rows of other tables, matching columns by name. The condition applies to the appended rows. Returns
// the new number of rows.
std::int64_t AskAppendTables(const ServerAddress& server, const Selection& target,
                             std::span<const std::string> sources, std::int32_t options = 0);

}  // namespace zolt
