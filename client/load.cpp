#include "client/load.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "client/changes.h"
#include "client/csv.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// A name that no earlier column has, not too long for any part of the system.
Text UniqueName(const qjVarList& columns, const std::string& written) {
  const Text wanted = CreateTranscoder(kUtf8)->Decode(written).substr(0, RowLayout::kLongestName);
  const Text stem = wanted.find_first_not_of(U' ') == wanted.npos ? U"column" : wanted;
  Text name = wanted == stem ? wanted : stem + FromAscii(std::to_string(columns.size() + 1));
  for (int copy = 2; columns.FindName(name); ++copy) {
    const Text number = FromAscii("_" + std::to_string(copy));
    name = stem.substr(0, RowLayout::kLongestName - number.size()) + number;
  }
  return name;
}

// Sends what threads have read in the order of the file. A thread that brings the next rows sends them, and
// all that wait behind them; the others read on.
class OrderedRows {
 public:
  using Rows = std::vector<std::byte>;

  using Send = std::function<void(std::span<const std::byte>)>;

  OrderedRows(Send target, std::size_t mostWaiting) : send(std::move(target)), room(mostWaiting) {}

  // Memory for the rows of a turn. Nothing when the upload has failed.
  std::optional<Rows> Begin(std::size_t turn) {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return turn < next + room || failure; });
    if (failure) return std::nullopt;
    if (spare.empty()) return Rows();
    Rows rows = std::move(spare.back());
    spare.pop_back();
    return rows;
  }

  void Add(std::size_t turn, Rows rows) {
    std::unique_lock guard(lock);
    waiting.emplace(turn, std::move(rows));
    if (isSending) return;
    isSending = true;
    for (auto first = waiting.begin(); first != waiting.end() && first->first == next;
         first = waiting.begin()) {
      Rows ready = std::move(first->second);
      waiting.erase(first);
      guard.unlock();
      send(ready);
      guard.lock();
      spare.push_back(std::move(ready));
      ++next;
      changed.notify_all();
    }
    isSending = false;
  }

  void Fail() {
    const std::lock_guard guard(lock);
    if (!failure) failure = std::current_exception();
    changed.notify_all();
  }
  void Check() const {
    if (failure) std::rethrow_exception(failure);
  }

 private:
  const Send send;
  const std::size_t room;
  std::mutex lock;
  std::condition_variable changed;
  std::size_t next = 0;
  bool isSending = false;
  std::map<std::size_t, Rows> waiting;
  std::vector<Rows> spare;
  std::exception_ptr failure;
};

// A file on its way to a table.
class CsvReader {
 public:
  explicit CsvReader(const std::string& path)
      : threadCount(static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u))),
        threads(CreatePuddle(threadCount)),
        file(path, *threads) {}

  CsvFile& File() { return file; }

  // Gives all rows away, laid out so, in their order; returns how many there are.
  std::int64_t SendRows(const std::vector<std::size_t>& offsets, std::size_t rowLength,
                        OrderedRows::Send send, const std::function<void(double)>& progress = {}) {
    const std::vector<CsvFile::Piece>& pieces = file.Pieces();
    OrderedRows ordered(std::move(send), 4 * static_cast<std::size_t>(threadCount));
    std::atomic<std::size_t> next = 0;
    threads->Run(threadCount, [&](int) {
      try {
        for (std::size_t turn; (turn = next++) < pieces.size();) {
          auto rows = ordered.Begin(turn);
          if (!rows) return;
          rows->resize(pieces[turn].rows * rowLength);
          file.Fill(pieces[turn], offsets, rowLength, rows->data());
          ordered.Add(turn, std::move(*rows));
          if (progress) progress(static_cast<double>(turn + 1) / static_cast<double>(pieces.size()));
        }
      } catch (...) {
        ordered.Fail();
      }
    });
    ordered.Check();
    std::int64_t rows = 0;
    for (const CsvFile::Piece& piece : pieces) rows += static_cast<std::int64_t>(piece.rows);
    return rows;
  }

 private:
  const int threadCount;
  const std::unique_ptr<QJPuddle> threads;
  CsvFile file;
};

const qjVar& FindColumn(const qjVarList& columns, const std::string& name, const std::string& table) {
  const qjVar* const column = columns.FindName(CreateTranscoder(kUtf8)->Decode(name));
  if (column) return *column;
  throw std::runtime_error("Table \"" + table + "\" has no column \"" + name + "\".");
}

// Those that the table keeps.
qjVarList AskColumns(const ServerAddress& server, const std::string& table) {
  qjVarList columns;
  for (const ColumnInfo& info : AskColumnInfo(server, table)) {
    if (info.record.offset < 0) continue;
    qjVar column;
    column.name = FieldText(info.record.name);
    column.type = info.record.type == QJPLIM_COLINFO::kNumeric ? qjVar::kNumeric : qjVar::kCharacter;
    column.length = info.record.length;
    columns.AddVar(std::move(column));
  }
  return columns;
}

}  // namespace

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const std::function<void(double)>& progress, const LoadOptions& options) {
  CsvReader reader(path);
  RowLayout layout;
  std::vector<std::size_t> offsets;
  for (const CsvFile::Column& column : reader.File().Columns()) {
    const Text name = UniqueName(*layout.Columns(), column.name);
    offsets.push_back(layout.RowLength());
    if (column.isNumeric) {
      layout.AddNumVar(name);
    } else {
      layout.AddChrVar(name, static_cast<std::int64_t>(column.width));
    }
  }
  TableUpload upload(server, table, *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                      .withLevels = options.withLevels,
                      .where = options.where});
  const auto send = [&](std::span<const std::byte> rows) { upload.Send(rows); };
  const std::int64_t rows = reader.SendRows(offsets, layout.RowLength(), send, progress);
  upload.Finish();
  return {options.where.empty() ? rows : AskTable(server, table).info.rows, offsets.size()};
}

LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table) {
  CsvReader reader(path);
  const qjVarList columns = AskColumns(server, table);
  RowFormat format{0};
  std::vector<std::size_t> offsets;
  std::size_t rowLength = 0;
  for (std::size_t i = 0; i < reader.File().Columns().size(); ++i) {
    const qjVar& column = FindColumn(columns, reader.File().Columns()[i].name, table);
    const auto width = static_cast<std::size_t>(column.length);
    reader.File().ReadAs(i, column.type == qjVar::kNumeric, width);
    format.columns.push_back(column.name);
    format.offsets.push_back(static_cast<std::int32_t>(rowLength));
    offsets.push_back(std::exchange(rowLength, rowLength + width));
  }
  format.rowLength = static_cast<std::int32_t>(rowLength);
  TableAppend target(server, table, format);
  const auto send = [&](std::span<const std::byte> rows) { target.Send(rows); };
  const std::int64_t rows = reader.SendRows(offsets, rowLength, send);
  target.Finish();
  return {rows, offsets.size()};
}

}  // namespace zolt
