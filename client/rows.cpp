#include "client/rows.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "actions/rows/wire.h"
#include "client/results.h"
#include "client/tables.h"
#include "host/api/compression.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"

namespace zolt {
namespace {

void WriteParameters(Connection& connection, const RowRequest& query) {
  const Text names = JoinNames(query.columns), formats = JoinNames(query.formats);
  const std::int64_t most = std::numeric_limits<std::int64_t>::max() - query.first;
  QJPLIM_FETCH_PARMS parameters{};
  parameters.nameCount = static_cast<std::int32_t>(query.columns.size());
  parameters.nameChars = static_cast<std::int32_t>(names.size());
  parameters.formatChars = static_cast<std::int32_t>(formats.size());
  parameters.from = query.first;
  parameters.to = query.first + std::min(query.count, most) - 1;
  parameters.flags = parameters.kCompressed;
  if (query.formatted) parameters.flags |= parameters.kFormatted;
  if (query.storedOrder != 0) parameters.flags |= parameters.kStoredOrder;
  connection.Write(parameters);
  connection.WriteText(formats);
  if (query.storedOrder != 0) connection.Write(query.storedOrder);
  connection.WriteText(names);
}

// Ignores errors, which the request for the rows reports, too.
const Transcoder& EncodingOf(const ServerAddress& server, const std::string& table) {
  try {
    return AskEncoding(server, table);
  } catch (const RequestFailed&) {
    return *CreateTranscoder(kUtf8);
  }
}

// Receives rows, and converts them to UTF-8 if the table has another encoding.
class RecodedRows : public RowStream {
 protected:
  // Requests the encoding first: the server may not accept a second request while rows are waiting.
  RecodedRows(const ServerAddress& server, const std::string& table)
      : from(EncodingOf(server, table)), connection(server) {}

  // Checks the columns, which must be complete, and maps them to their places in the converted row.
  void PrepareRecoding() {
    for (const auto& [name, isText, offset, width] : columns) {
      constexpr std::size_t kMost = std::numeric_limits<std::int32_t>::max();  // larger values were negative
      if (offset > kMost || width > kMost || (!isText && width != sizeof(double))) ThrowUnexpectedFormat();
      minimumLength = std::max(minimumLength, offset + width);
    }
    if (std::ranges::none_of(columns, &Column::isText) || from.Id() == kUtf8) return;
    const Transcoder& to = *CreateTranscoder(kUtf8);
    RowLayout layout;
    std::vector<RowMap::Move> moves;
    for (auto& [name, isText, offset, width] : columns) {
      const auto bytes = static_cast<std::int64_t>(width);
      const qjVar sent = isText ? CharacterColumn(name, bytes) : NumericColumn(name);
      const qjVar& recoded = layout.AddVar(RecodedColumn(sent, from, to));
      const auto length = static_cast<std::size_t>(recoded.length);
      moves.push_back({.isComputed = false,
                       .from = static_cast<std::int64_t>(offset),
                       .to = recoded.offset,
                       .length = length,
                       .recoding = RecodingOf(sent, from, to)});
      offset = static_cast<std::size_t>(recoded.offset);
      width = length;
    }
    map.emplace(*layout.Columns(), layout.RowLength(), std::move(moves));
  }

  [[noreturn]] static void ThrowUnexpectedFormat() {
    throw std::runtime_error("The server sent rows in an unexpected format.");
  }

  const char* Read(std::size_t length) {
    if (length < minimumLength) ThrowUnexpectedFormat();
    std::vector<char>& sent = map ? received : row;
    sent.resize(length);
    ReadBytes(std::as_writable_bytes(std::span(sent)));
    if (map) {
      row.resize(map->RowLength());
      map->MakeRow(sent.data(), nullptr, row.data());
    }
    return row.data();
  }

  virtual void ReadBytes(std::span<std::byte> target) { connection.Read(target); }

  const Transcoder& from;
  Connection connection;

 private:
  std::size_t minimumLength = 0;  // minimum length of a row
  std::optional<RowMap> map;
  std::vector<char> received;  // a row in the encoding of the server
};

class FetchedRows final : public RecodedRows {
 public:
  FetchedRows(const ServerAddress& server, const RowRequest& query) : RecodedRows(server, query.rows.table) {
    Selection rows = query.rows;
    rows.by.order = query.order;
    Ask(connection, action::fetchRows, rows);
    WriteParameters(connection, query);
    connection.Expect();
    const auto reply = connection.Read<QJPLIM_FETCH>();
    const Text names = connection.Read<Text>(reply.nameChars);
    const auto offsets = connection.Read<std::vector<std::int32_t>>(reply.columnCount);
    const auto widths = connection.Read<std::vector<std::int32_t>>(reply.columnCount);
    const auto types = connection.Read<std::vector<std::int32_t>>(reply.columnCount);
    if (!query.columns.empty() && query.columns.size() != offsets.size()) ThrowUnexpectedFormat();
    TextView rest = names;
    for (std::size_t i = 0; i < offsets.size(); ++i) {
      columns.push_back({Text(TakeName(rest)), types[i] != QJPLIM_FETCH::kNumeric,
                         static_cast<std::size_t>(offsets[i]), static_cast<std::size_t>(widths[i])});
    }
    PrepareRecoding();
  }

  const char* Next() override {
    std::int32_t length;
    const std::span bytes = std::as_writable_bytes(std::span(&length, 1));
    ReadBytes(bytes);
    if (length < 0) {
      Uncompress(static_cast<std::size_t>(-std::int64_t{length}));
      ReadBytes(bytes);
    }
    if (length > 0) return Read(static_cast<std::size_t>(length));
    connection.Expect();
    return nullptr;
  }

 private:
  void ReadBytes(std::span<std::byte> target) override {
    if (unread.empty()) return connection.Read(target);
    if (target.size() > unread.size()) ThrowUnexpectedFormat();
    std::ranges::copy(unread.first(target.size()), target.begin());
    unread = unread.subspan(target.size());
  }

  void Uncompress(std::size_t length) {
    constexpr std::size_t kMaxRatio = 1100;  // maximum compression ratio
    const auto size = connection.Read<std::int32_t>();
    if (size <= 0 || static_cast<std::size_t>(size) / kMaxRatio > length) ThrowUnexpectedFormat();
    stream.resize(length);
    connection.Read(stream);
    if (std::cmp_not_equal(records.size(), size)) {
      uncompressor.Forget();
      records.resize(static_cast<std::size_t>(size));
    }
    if (!uncompressor.Uncompress(stream, records)) ThrowUnexpectedFormat();
    unread = records;
  }

  std::vector<std::byte> stream, records;  // compressed and uncompressed
  std::span<const std::byte> unread;       // the rest of `records`
  Uncompressor uncompressor;
};

// Sends the request and returns when the server has computed the rows.
void Ask(Connection& connection, const ScoreRequest& query, std::uint32_t flags2) {
  const Text columns = JoinNames(query.columns), variables = JoinNames(query.variables);
  QJPLIM_SCORE_PARMS parameters{};
  parameters.columnCount = static_cast<std::int32_t>(query.columns.size());
  parameters.columnChars = static_cast<std::int32_t>(columns.size());
  parameters.variableCount = static_cast<std::int32_t>(query.variables.size());
  parameters.variableChars = static_cast<std::int32_t>(variables.size());
  parameters.programChars = static_cast<std::int32_t>(query.program.size());
  QJPLIM_ACTION header = MakeHeader(action::score, query.rows.table);
  header.flags2 |= flag2::clearRows | flags2;
  Ask(connection, header, query.rows);
  connection.Write(parameters);
  for (const Text& text : {query.program, columns, variables}) connection.WriteText(text);
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of results
}

class ScoredRows final : public RecodedRows {
 public:
  ScoredRows(const ServerAddress& server, const ScoreRequest& query) : RecodedRows(server, query.rows.table) {
    Ask(connection, query, 0);
    const auto reply = connection.Read<ScoreHeader>();
    for (const ScoreColumn& column : connection.Read<std::vector<ScoreColumn>>(reply.columnCount)) {
      columns.push_back({Text(FieldText(column.name)), column.type != QJPLIM_FETCH::kNumeric,
                         static_cast<std::size_t>(column.offset), static_cast<std::size_t>(column.length)});
    }
    length = static_cast<std::size_t>(reply.recordLength);
    left = reply.rowCount;
    PrepareRecoding();
  }

  const char* Next() override { return left-- == 0 ? nullptr : Read(length); }

 private:
  std::size_t length;
  std::int32_t left;
};

}  // namespace

std::unique_ptr<RowStream> OpenRows(const ServerAddress& server, const RowRequest& query) {
  return std::make_unique<FetchedRows>(server, query);
}

std::unique_ptr<RowStream> OpenScores(const ServerAddress& server, const ScoreRequest& query) {
  return std::make_unique<ScoredRows>(server, query);
}

std::string AskScoredTable(const ServerAddress& server, const ScoreRequest& query) {
  Connection connection(server);
  Ask(connection, query, flag2::resultAsTable);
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
                          const std::vector<Grouping::Order>& order) {
  constexpr std::int32_t kDone = 100;
  std::vector<Text> names;
  std::vector<std::int8_t> directions;
  for (const auto& [column, isDescending, aggregator] : order) {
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
    const Status status(static_cast<std::uint32_t>(progress));  // if sorting hasn't started
    if (progress < 0) throw RequestFailed(connection.ReadMessage(status));
  }
  connection.Expect();
  return connection.Read<std::int32_t>();
}

QJTable Collect(RowStream& rows, std::int64_t most) {
  QJTable table(U"Rows");
  std::vector<cDesc> descriptions;
  for (const RowStream::Column& column : rows.Columns()) {
    const CellType type = column.isText ? CellType::Character : CellType::Numeric;
    descriptions.push_back({column.name, type, column.name});  // result tables may show other headings
  }
  table.AddColumns(descriptions);
  for (const char* row; most-- > 0 && (row = rows.Next()) != nullptr;) {
    for (const RowStream::Column& column : rows.Columns()) {
      if (!column.isText) {
        table.Add(RowStream::Number(row, column));
      } else {
        table.Add(RowStream::TextOf(row, column));
      }
    }
    table.EndRow();
  }
  return table;
}

QJTable AskRows(const ServerAddress& server, const RowRequest& query) {
  return Collect(*OpenRows(server, query));
}

QJTable AskRows(const ServerAddress& server, const RowRequest& query, const Shape& shape) {
  QJTable rows = AskRows(server, query);
  CheckShape(rows, shape);
  return rows;
}

std::map<std::string, int> AskReplicaCounts(const ServerAddress& server) {
  const QJTable processes = AskRows(server, {.rows = {"_T_TABLEMEMORY"}});
  std::map<std::string, int> copies;
  constexpr TextView kBytes = U"ChildSMPTableMemory";
  const bool areThere = std::ranges::count(processes.Columns(), kBytes, &QJTabColumn::Name) > 0;
  if (!areThere) return copies;  // a server of one process
  const QJTabColumn& tables = ColumnNamed(processes, U"Tablename", CellType::Character);
  const std::span<const double> bytes = NumbersNamed(processes, kBytes);
  for (std::size_t i = 0; i < processes.Rows(); ++i) {
    if (bytes[i] > 0) ++copies[std::string(tables.TextAt(i))];
  }
  return copies;
}

}  // namespace zolt
