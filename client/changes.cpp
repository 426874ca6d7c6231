#include "client/changes.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "request/action_codes.h"
#include "request/table_info.h"
#include "request/wire.h"

namespace zolt {
namespace {

void WriteFormat(Connection& connection, const RowFormat& format, std::uint32_t options,
                 std::int32_t commitInterval = 0) {
  const Text names = JoinNames(format.columns);
  QJPLIM_APPEND_PARMS parameters{};
  parameters.nameCount = format.columns.empty() && options & parameters.kKeepsValues
                             ? parameters.kNoNames
                             : static_cast<std::int32_t>(format.columns.size());
  parameters.namesLength = static_cast<std::int32_t>(names.size());
  parameters.offsetCount = static_cast<std::int32_t>(format.offsets.size());
  parameters.rowLength = format.rowLength;
  parameters.commitInterval = commitInterval;
  parameters.options =
      options | (format.lengths.empty() ? 0 : QJPLIM_APPEND_PARMS::kLengths) |
      (format.formats.empty() ? 0 : QJPLIM_APPEND_PARMS::kFormats) |
      (format.isPadded ? QJPLIM_APPEND_PARMS::kPadded | QJPLIM_APPEND_PARMS::kCanCompress : 0);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Write(std::as_bytes(std::span(format.offsets)));
  connection.Write(std::as_bytes(std::span(format.lengths)));
  if (format.formats.empty()) return;
  for (const std::vector<Text>& formats : {format.formats, format.otherFormats}) {
    const Text list = JoinNames(formats);
    connection.Write(static_cast<std::int32_t>(list.size()));
    connection.WriteText(list);
  }
}

std::int64_t ReadUpdated(Connection& connection) {
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of values
  return connection.Read<std::int64_t>();
}

}  // namespace

QJPLIM_DELETEROWS AskDeleteRows(const ServerAddress& server, const Selection& rows, DeleteMode mode) {
  Connection connection(server);
  Ask(connection, action::deleteRows, rows, static_cast<std::int32_t>(mode));
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of records
  return connection.Read<QJPLIM_DELETEROWS>();
}

std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, TextView program,
                       const std::map<Text, std::int32_t>& longer, bool keepsValues) {
  RowFormat format{};
  for (const auto& [column, length] : longer) {
    format.columns.push_back(column);
    format.offsets.push_back(0);
    format.lengths.push_back(length);
  }
  Connection connection(server);
  Ask(connection, action::update, rows);
  WriteFormat(connection, format,
              QJPLIM_APPEND_PARMS::kProgram | (keepsValues ? QJPLIM_APPEND_PARMS::kKeepsValues : 0));
  connection.Write(static_cast<std::int32_t>(program.size()));
  connection.WriteText(program);
  return ReadUpdated(connection);
}

std::int64_t AskUpdate(const ServerAddress& server, const Selection& rows, const RowFormat& format,
                       std::span<const std::byte> row) {
  Connection connection(server);
  Ask(connection, action::update, rows);
  WriteFormat(connection, format, 0);
  connection.Write(row);
  return ReadUpdated(connection);
}

TableAppend::TableAppend(const ServerAddress& server, const std::string& table, const RowFormat& format,
                         std::int32_t commitInterval)
    : connection(server), rowLength(static_cast<std::size_t>(format.rowLength)) {
  Ask(connection, action::appendTable, {table});
  WriteFormat(connection, format, commitInterval == 0 ? 0 : QJPLIM_APPEND_PARMS::kCommitPeriodically,
              commitInterval);
  connection.Expect();
  areUntyped = connection.Read<std::vector<char>>(std::ssize(format.otherFormats));
}

void TableAppend::Send(std::span<const std::byte> rows) {
  constexpr std::size_t kChunk = std::size_t{4} << 20;  // bytes
  const std::size_t most = std::max(kChunk / rowLength, std::size_t{1}) * rowLength;
  while (!rows.empty()) {
    const auto chunk = rows.first(std::min(rows.size(), most));
    connection.Write(static_cast<std::int32_t>(chunk.size() / rowLength));
    connection.Write(chunk);
    connection.Expect();
    rows = rows.subspan(chunk.size());
  }
}

void TableAppend::SendCompressed(std::span<const std::byte> blocks) {
  while (!blocks.empty()) {
    std::array<std::int64_t, 2> sizes;  // of the stream and of its rows
    std::memcpy(sizes.data(), blocks.data(), sizeof sizes);
    const std::span stream = blocks.subspan(sizeof sizes, static_cast<std::size_t>(sizes[0]));
    connection.Write(static_cast<std::int32_t>(sizes[1] / static_cast<std::int64_t>(rowLength)));
    connection.Write(sizes[0]);
    connection.Write(stream);
    connection.Expect();
    blocks = blocks.subspan(sizeof sizes + stream.size());
  }
}

void TableAppend::Finish() {
  connection.Write(std::int32_t{0});
  connection.Expect();
}

std::int64_t AskAppendTables(const ServerAddress& server, const Selection& target,
                             std::span<const std::string> sources, std::int32_t options) {
  QJPLIM_ACTION header = MakeHeader(action::settables, target.table);
  header.subAction = options;
  Selection rows = target;
  rows.furtherTables.assign(sources.begin(), sources.end());
  Connection connection(server);
  const QJPLIM_MULTITABLE tables{};  // required even if empty
  Ask(connection, header, rows, &tables);
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of tables
  return connection.Read<QJPLIM_TABLEINFO>().rows;
}

}  // namespace zolt
