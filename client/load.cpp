#include "client/load.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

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

// Lets threads send their rows in the order of the file.
class Turns {
 public:
  // False when another thread has failed.
  bool Wait(std::size_t turn) {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return current == turn || failure; });
    return !failure;
  }
  void Pass() {
    const std::lock_guard guard(lock);
    ++current;
    changed.notify_all();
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
  std::mutex lock;
  std::condition_variable changed;
  std::size_t current = 0;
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
  std::atomic<std::size_t> next = 0;
  Turns turns;
  threads->Run(threadCount, [&](int) {
    try {
      std::vector<std::byte> rows;
      for (std::size_t turn; (turn = next++) < pieces.size(); turns.Pass()) {
        rows.resize(pieces[turn].rows * rowLength);
        file.Fill(pieces[turn], offsets, rowLength, rows.data());
        if (!turns.Wait(turn)) return;
        upload.Send(rows);
        if (progress) progress(static_cast<double>(turn + 1) / static_cast<double>(pieces.size()));
      }
    } catch (...) {
      turns.Fail();
    }
  });
  turns.Check();
  upload.Finish();

  std::int64_t rows = 0;
  for (const CsvFile::Piece& piece : pieces) rows += static_cast<std::int64_t>(piece.rows);
  return {rows, offsets.size()};
}

}  // namespace zolt
