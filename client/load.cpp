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

#include "client/csv.h"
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

  OrderedRows(TableUpload& target, std::size_t mostWaiting) : upload(target), room(mostWaiting) {}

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
      upload.Send(ready);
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
  TableUpload& upload;
  const std::size_t room;
  std::mutex lock;
  std::condition_variable changed;
  std::size_t next = 0;
  bool isSending = false;
  std::map<std::size_t, Rows> waiting;
  std::vector<Rows> spare;
  std::exception_ptr failure;
};

}  // namespace

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const std::function<void(double)>& progress) {
  const int threadCount = static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u));
  const auto threads = CreatePuddle(threadCount);
  const CsvFile file(path, *threads);

  RowLayout layout;
  std::vector<std::size_t> offsets;
  for (const CsvFile::Column& column : file.Columns()) {
    const Text name = UniqueName(*layout.Columns(), column.name);
    offsets.push_back(layout.RowLength());
    if (column.isNumeric) {
      layout.AddNumVar(name);
    } else {
      layout.AddChrVar(name, static_cast<std::int64_t>(column.width));
    }
  }
  const std::size_t rowLength = layout.RowLength();
  TableUpload upload(server, table, *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(rowLength)});

  const std::vector<CsvFile::Piece>& pieces = file.Pieces();
  OrderedRows ordered(upload, 4 * static_cast<std::size_t>(threadCount));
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
  upload.Finish();

  std::int64_t rows = 0;
  for (const CsvFile::Piece& piece : pieces) rows += static_cast<std::int64_t>(piece.rows);
  return {rows, offsets.size()};
}

}  // namespace zolt
