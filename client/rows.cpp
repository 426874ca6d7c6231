#include "client/rows.h"

#include <algorithm>
#include <cstring>

#include "actions/rows/wire.h"
#include "request/action_codes.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

QJPLIM_FETCH_PARMS Parameters(const RowQuestion& question, const Text& names) {
  QJPLIM_FETCH_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(question.columns.size());
  parameters.nameChars = static_cast<std::int32_t>(names.size());
  parameters.from = question.first;
  const std::int64_t most = std::numeric_limits<std::int64_t>::max() - question.first;
  parameters.to = question.first + std::min(question.count, most) - 1;
  return parameters;
}

}  // namespace

RowStream::RowStream(const ServerAddress& server, const RowQuestion& question) : connection(server) {
  const Text list = JoinNames(question.columns);
  Ask(connection, action::fetchRows, question.rows);
  connection.Write(Parameters(question, list));
  connection.WriteText(list);
  connection.Expect();
  const auto answer = connection.Read<QJPLIM_FETCH>();
  const Text names = connection.Read<Text>(answer.nameChars);
  const auto offsets = connection.Read<std::vector<std::int32_t>>(answer.columnCount);
  const auto widths = connection.Read<std::vector<std::int32_t>>(answer.columnCount);
  const auto types = connection.Read<std::vector<std::int32_t>>(answer.columnCount);
  TextView rest = names;
  for (std::size_t i = 0; i < offsets.size(); ++i) {
    columns.push_back({Text(TakeName(rest)), types[i] != QJPLIM_FETCH::kNumeric,
                       static_cast<std::size_t>(offsets[i]), static_cast<std::size_t>(widths[i])});
  }
}

const char* RowStream::Next() {
  const auto length = connection.Read<std::int32_t>();
  if (length == 0) {
    connection.Expect();
    return nullptr;
  }
  row.resize(static_cast<std::size_t>(length));
  connection.Read(std::as_writable_bytes(std::span(row)));
  return row.data();
}

double RowStream::Number(const char* row, const Column& column) {
  double number;
  std::memcpy(&number, row + column.offset, sizeof number);
  return number;
}

std::string_view RowStream::TextOf(const char* row, const Column& column) {
  return TrimRight(std::string_view(row + column.offset, column.width));
}

QJTable AskRows(const ServerAddress& server, const RowQuestion& question) {
  RowStream rows(server, question);
  QJTable table(U"Rows");
  std::vector<cDesc> descriptions;
  for (const RowStream::Column& column : rows.Columns()) {
    descriptions.push_back({column.name, column.isText ? CellType::Character : CellType::Numeric});
  }
  table.AddColumns(descriptions);
  while (const char* const row = rows.Next()) {
    for (const RowStream::Column& column : rows.Columns()) {
      column.isText ? table.Add(RowStream::TextOf(row, column)) : table.Add(RowStream::Number(row, column));
    }
    table.EndRow();
  }
  return table;
}

}  // namespace zolt
