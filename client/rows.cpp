#include "client/rows.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "actions/rows/wire.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

void WriteParameters(Connection& connection, const RowQuestion& question) {
  const Text names = JoinNames(question.columns), formats = JoinNames(question.formats);
  const std::int64_t most = std::numeric_limits<std::int64_t>::max() - question.first;
  QJPLIM_FETCH_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(question.columns.size());
  parameters.nameChars = static_cast<std::int32_t>(names.size());
  parameters.formatChars = static_cast<std::int32_t>(formats.size());
  parameters.from = question.first;
  parameters.to = question.first + std::min(question.count, most) - 1;
  if (question.formatted) parameters.flags |= parameters.kFormatted;
  if (question.keptOrder != 0) parameters.flags |= parameters.kKeptOrder;
  connection.Write(parameters);
  connection.WriteText(formats);
  if (question.keptOrder != 0) connection.Write(question.keptOrder);
  connection.WriteText(names);
}

class FetchedRows final : public RowStream {
 public:
  FetchedRows(const ServerAddress& server, const RowQuestion& question) : connection(server) {
    Selection rows = question.rows;
    for (const Text& order : question.order) rows.by.order.push_back(OrderOf(order));
    Ask(connection, action::fetchRows, rows);
    WriteParameters(connection, question);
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

  const char* Next() override {
    const auto length = connection.Read<std::int32_t>();
    if (length == 0) {
      connection.Expect();
      return nullptr;
    }
    row.resize(static_cast<std::size_t>(length));
    connection.Read(std::as_writable_bytes(std::span(row)));
    return row.data();
  }

 private:
  Connection connection;
};

// Asks and returns when the server has made the rows.
void Ask(Connection& connection, const ScoreQuestion& question, std::uint32_t flags2) {
  const Text columns = JoinNames(question.columns), variables = JoinNames(question.variables);
  QJPLIM_SCORE_PARMS parameters{};
  parameters.columnCount = static_cast<std::int32_t>(question.columns.size());
  parameters.columnChars = static_cast<std::int32_t>(columns.size());
  parameters.variableCount = static_cast<std::int32_t>(question.variables.size());
  parameters.variableChars = static_cast<std::int32_t>(variables.size());
  parameters.programChars = static_cast<std::int32_t>(question.program.size());
  QJPLIM_ACTION header = MakeHeader(action::score, question.rows.table);
  header.flags2 |= flag2::clearRows | flags2;
  Ask(connection, header, question.rows);
  connection.Write(parameters);
  for (const Text& text : {question.program, columns, variables}) connection.WriteText(text);
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // how many results follow: one
}

class ScoredRows final : public RowStream {
 public:
  ScoredRows(const ServerAddress& server, const ScoreQuestion& question) : connection(server) {
    Ask(connection, question, 0);
    const auto answer = connection.Read<ScoreHeader>();
    for (const ScoreColumn& column : connection.Read<std::vector<ScoreColumn>>(answer.columnCount)) {
      columns.push_back({Text(FieldText(column.name)), column.type != QJPLIM_FETCH::kNumeric,
                         static_cast<std::size_t>(column.offset), static_cast<std::size_t>(column.length)});
    }
    row.resize(static_cast<std::size_t>(answer.recordLength));
    left = answer.rowCount;
  }

  const char* Next() override {
    if (left-- == 0) return nullptr;
    connection.Read(std::as_writable_bytes(std::span(row)));
    return row.data();
  }

 private:
  Connection connection;
  std::int32_t left;
};

bool IsUtf8(std::string_view text) {
  unsigned char all = 0;
  for (const char each : text) all |= static_cast<unsigned char>(each);
  if (all < 0x80) return true;
  const auto length = static_cast<std::int32_t>(text.size());
  for (std::int32_t at = 0; at < length;) {
    UChar32 character;
    U8_NEXT(text.data(), at, length, character);
    if (character < 0) return false;
  }
  return true;
}

}  // namespace

std::string InUtf8(std::string text) {
  if (IsUtf8(text)) return text;
  std::string changed;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
    changed += IsUtf8(line) ? std::string(line) : ToUtf8(CreateTranscoder(kWindows1252)->Decode(line));
    rest.remove_prefix(line.size());
  }
  return changed;
}

std::unique_ptr<RowStream> OpenRows(const ServerAddress& server, const RowQuestion& question) {
  return std::make_unique<FetchedRows>(server, question);
}

std::unique_ptr<RowStream> OpenScores(const ServerAddress& server, const ScoreQuestion& question) {
  return std::make_unique<ScoredRows>(server, question);
}

std::string AskScoredTable(const ServerAddress& server, const ScoreQuestion& question) {
  Connection connection(server);
  Ask(connection, question, flag2::resultAsTable);
  return ReadIdentity(connection);
}

double RowStream::Number(const char* row, const Column& column) {
  double number;
  std::memcpy(&number, row + column.offset, sizeof number);
  return number;
}

std::string_view RowStream::TextOf(const char* row, const Column& column) {
  return TrimRight(std::string_view(row + column.offset, column.width));
}

std::int32_t AskSortOrder(const ServerAddress& server, const Selection& rows,
                          const std::vector<Text>& order) {
  constexpr std::int32_t kDone = 100;
  std::vector<Text> names;
  std::vector<std::int8_t> directions;
  for (const Text& each : order) {
    const auto [column, isDescending, aggregator] = OrderOf(each);
    names.push_back(column);
    directions.push_back(isDescending);
  }
  const Text list = JoinNames(names);
  QJPLIM_SORT_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(names.size());
  parameters.nameChars = static_cast<std::int32_t>(list.size());
  Connection connection(server);
  Ask(connection, action::addSortOrder, rows);
  connection.Write(parameters);
  connection.WriteText(list);
  connection.Write(std::as_bytes(std::span(directions)));
  for (std::int32_t progress; (progress = connection.Read<std::int32_t>()) != kDone;) {
    const Status status(static_cast<std::uint32_t>(progress));  // when nothing has begun
    if (progress < 0) throw RequestFailed(connection.ReadMessage(status));
  }
  connection.Expect();
  return connection.Read<std::int32_t>();
}

QJTable Collect(RowStream& rows, std::int64_t most) {
  QJTable table(U"Rows");
  std::vector<cDesc> descriptions;
  for (const RowStream::Column& column : rows.Columns()) {
    descriptions.push_back({column.name, column.isText ? CellType::Character : CellType::Numeric});
  }
  table.AddColumns(descriptions);
  for (const char* row; most-- > 0 && (row = rows.Next()) != nullptr;) {
    for (const RowStream::Column& column : rows.Columns()) {
      if (!column.isText) {
        table.Add(RowStream::Number(row, column));
      } else if (const std::string_view text = RowStream::TextOf(row, column); IsUtf8(text)) {
        table.Add(text);
      } else {
        table.Add(InUtf8(std::string(text)));
      }
    }
    table.EndRow();
  }
  return table;
}

QJTable AskRows(const ServerAddress& server, const RowQuestion& question) {
  return Collect(*OpenRows(server, question));
}

std::map<std::string, int> AskCopies(const ServerAddress& server) {
  const QJTable processes = AskRows(server, {.rows = {"_T_TABLEMEMORY"}});
  const auto find = [&](TextView name) {
    return std::ranges::find(processes.Columns(), name, &QJTabColumn::Name);
  };
  const auto table = find(U"Tablename"), bytes = find(U"ChildSMPTableMemory");
  std::map<std::string, int> copies;
  if (bytes == processes.Columns().end()) return copies;  // a server of one process
  for (std::size_t i = 0; i < processes.Rows(); ++i) {
    if (bytes->Numbers()[i] > 0) ++copies[std::string(table->TextAt(i))];
  }
  return copies;
}

}  // namespace zolt
