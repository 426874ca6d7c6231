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

#include "client/administration.h"
#include "client/changes.h"
#include "client/collective_steps.h"
#include "client/columns.h"
#include "client/csv.h"
#include "client/parallel_upload.h"
#include "client/tables.h"
#include "host/api/formats.h"
#include "request/flags.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// The column name, or a default if the file has none.
Text NameOf(const CsvColumn& column, std::size_t position) {
  Text name = FromUtf8(column.name);
  const bool isBlank = name.find_first_not_of(U' ') == name.npos;
  return isBlank ? U"column" + FromAscii(std::to_string(position)) : name;
}

// Texts of this length are reported if their column has at least this size, both in bytes.
constexpr std::size_t kLongTextLength = 1000, kLargeColumn = std::size_t{16} << 20;
constexpr std::size_t kMaxBufferedBytes = std::size_t{256} << 20;  // of rows that wait for earlier ones

// Sends chunks of rows, which several threads add, in the order of the file. The thread that adds the next
// chunk sends it and all subsequent ones that are buffered; the other threads continue reading.
class OrderedRowSender {
 public:
  using Rows = std::vector<std::byte>;

  OrderedRowSender(const SendRows& target, std::size_t maxBufferedChunks)
      : send(target), maxBuffered(maxBufferedChunks) {}

  // Returns a buffer for a chunk, and waits if too many are buffered. Empty if the upload has failed.
  std::optional<Rows> Begin(std::size_t index) {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return index < nextIndex + maxBuffered || failure; });
    if (failure) return std::nullopt;
    if (emptyBuffers.empty()) return Rows();
    Rows rows = std::move(emptyBuffers.back());
    emptyBuffers.pop_back();
    return rows;
  }

  // Adds the chunk with this index.
  void Add(std::size_t index, Rows rows) {
    std::unique_lock guard(lock);
    buffered.emplace(index, std::move(rows));
    if (isSending) return;
    isSending = true;
    for (auto following = buffered.begin(); following != buffered.end() && following->first == nextIndex;
         following = buffered.begin()) {
      Rows ready = std::move(following->second);
      buffered.erase(following);
      guard.unlock();
      send(ready);
      guard.lock();
      emptyBuffers.push_back(std::move(ready));
      ++nextIndex;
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
  const SendRows& send;
  const std::size_t maxBuffered;
  std::mutex lock;
  std::condition_variable changed;
  std::size_t nextIndex = 0;
  bool isSending = false;
  std::map<std::size_t, Rows> buffered;
  std::vector<Rows> emptyBuffers;
  std::exception_ptr failure;
};

// Reads a CSV file in parallel and sends its rows.
class CsvReader {
 public:
  CsvReader(const std::string& path, const LoadOptions& options)
      : CsvReader(path, options, CreateLocalGrid()->World()) {}
  CsvReader(const std::string& path, const LoadOptions& options, Communicator& readers)
      : threadCount(static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u))),
        threads(CreatePuddle(threadCount)),
        file(path, *threads, readers, options.decimalMark) {}

  CsvFile& File() { return file; }
  LoadedFile Describe() const {
    LoadedFile loaded{file.RowCount(), file.Columns().size()};
    for (const CsvColumn& column : file.Columns()) {
      if (column.HasUnclearDates()) loaded.unclearDates.push_back(column.name);
      if (!column.oddText.empty() && !column.isNumeric && !column.isVerbatim)
        loaded.oddTexts.emplace_back(column.name, column.oddText);
      const bool isNumber = column.isNumeric && column.dates == DateKind::None && !column.isIgnored;
      if (column.hasUnclearMark && isNumber) loaded.unclearMarks.push_back(column.name);
      const auto bytes = static_cast<std::size_t>(loaded.rows) * column.width;
      if (!column.isNumeric && column.width >= kLongTextLength && bytes >= kLargeColumn &&
          column.width > loaded.longTextLength) {
        loaded.longColumn = column.name;
        loaded.longTextLength = column.width;
      }
      if (column.hasZones && column.dates == DateKind::DateTimes) loaded.leftZones.push_back(column.name);
      if (column.isNumeric || column.isVerbatim || column.isIgnored || !column.hasMissingWord) continue;
      (column.isWordMissing ? loaded.missingWords : loaded.textWords).push_back(column.name);
    }
    loaded.decimalMark = file.Mark();
    loaded.shortRows = file.ShortRowCount();
    loaded.firstShortRow = file.FirstShortRow();
    loaded.hasNumbersAsNames = std::ranges::all_of(file.Columns(), [](const CsvColumn& column) {
      return TextToNumber(std::string_view(column.name)).has_value();
    });
    return loaded;
  }

  // Sends the rows of this process in order, compressed by CompressRows if requested.
  void Send(const std::vector<std::size_t>& offsets, std::size_t rowLength, const SendRows& send,
            const ShowProgress& progress = {}, bool areCompressed = false) {
    const std::vector<CsvFile::Chunk>& chunks = file.Chunks();
    std::size_t maxChunkBytes = 1;  // bytes of rows in a chunk
    for (const CsvFile::Chunk& chunk : chunks)
      maxChunkBytes = std::max(maxChunkBytes, chunk.rows * rowLength);
    const std::size_t maxBufferedChunks =
        std::min(kMaxBufferedBytes / maxChunkBytes, 4 * static_cast<std::size_t>(threadCount));
    OrderedRowSender ordered(send, std::max(maxBufferedChunks, std::size_t{1}));
    std::atomic<std::size_t> nextIndex = 0;
    threads->Run(threadCount, [&](int) {
      try {
        OrderedRowSender::Rows plain;
        for (std::size_t index; (index = nextIndex++) < chunks.size();) {
          auto rows = ordered.Begin(index);
          if (!rows) return;
          OrderedRowSender::Rows& filled = areCompressed ? plain : *rows;
          filled.resize(chunks[index].rows * rowLength);
          file.Fill(chunks[index], offsets, rowLength, filled.data());
          if (areCompressed) *rows = CompressRows(plain, rowLength);
          ordered.Add(index, std::move(*rows));
          if (progress) progress(static_cast<double>(index + 1) / static_cast<double>(chunks.size()));
        }
      } catch (...) {
        ordered.Fail();
      }
    });
    ordered.Check();
  }

 private:
  const int threadCount;
  const std::unique_ptr<QJPuddle> threads;
  CsvFile file;
};

// Row layout of a new table for a file.
struct CsvLayout {
  explicit CsvLayout(const CsvFile& file) {
    for (const CsvColumn& column : file.Columns()) {
      const Text name = NameOf(column, offsets.size() + 1);
      offsets.push_back(table.RowLength());
      if (column.dates != DateKind::None) {
        const bool hasTimes = column.dates == DateKind::DateTimes;
        qjVar date = NumericColumn(name);
        date.format = hasTimes ? U"E8601DT" : U"E8601DA";
        date.formatD = column.timeDecimals;
        date.formatWidth = date.formatW = DateTextWidth(hasTimes, date.formatD);
        table.AddVar(std::move(date));
      } else if (column.isNumeric) {
        // Identifiers such as bar codes are shown with all digits. The format has a fixed width, so that
        // columns of different files match.
        constexpr std::int32_t kMaxDigits = 17;  // digits and sign of an integer
        qjVar number = NumericColumn(name);
        if (column.hasLongNumbers) number.formatWidth = number.formatW = kMaxDigits;
        table.AddVar(std::move(number));
      } else {
        table.AddChrVar(name, static_cast<std::int64_t>(column.width));
      }
    }
  }

  RowLayout table;
  std::vector<std::size_t> offsets;
};

CsvColumn& FindColumn(CsvFile& file, const std::string& name) {
  const auto column = std::ranges::find(file.Columns(), name, &CsvColumn::name);
  if (column == file.Columns().end()) throw std::runtime_error("The file has no column \"" + name + "\".");
  return *column;
}

void SetTypes(CsvFile& file, const LoadOptions& options) {
  constexpr std::pair<std::string_view, DateOrder> kOrders[] = {
      {":ymd", kYearFirst}, {":dmy", kDayFirst}, {":mdy", kMonthFirst}};
  for (const std::string& name : options.texts) FindColumn(file, name).ReadAsWritten();
  for (const std::string& name : options.dates) {
    const auto ends = [&](const auto& order) { return name.ends_with(order.first); };
    const auto order = std::ranges::find_if(kOrders, ends);
    if (order == std::end(kOrders)) {
      FindColumn(file, name).ReadAsDate();
    } else {
      FindColumn(file, name.substr(0, name.size() - order->first.size())).ReadAsDate(order->second);
    }
  }
}

// Refuses to replace a table by an empty file, whose column types are unknown.
void CheckHasRows(const ServerAddress& server, const CsvFile& file, std::string_view table,
                  const LoadOptions& options) {
  if (!options.mayReplace || file.RowCount() > 0 || !HasTable(server, table)) return;
  throw std::runtime_error("The file has no rows. Table " + std::string(table) + " was not changed.");
}

// Compresses the table if a single long text makes all rows long, as they then consist mostly of padding.
UploadOptions MakeUpload(const LoadOptions& options, const CsvFile& file, std::size_t rowLength) {
  constexpr std::size_t kLargeTable = std::size_t{128} << 20;  // bytes
  constexpr std::size_t kMinRatio = 16;                        // to the size of the file
  const std::size_t bytes = static_cast<std::size_t>(file.RowCount()) * rowLength;
  UploadOptions upload = MakeUpload(options, rowLength);
  upload.compress |= bytes > kLargeTable && bytes / kMinRatio > file.Size();
  return upload;
}

// Describes the file, and the table that was created from it.
LoadedFile DescribeLoaded(const CsvReader& reader, const ServerAddress& server, std::string_view table,
                          const LoadOptions& options, const UploadOptions& upload) {
  LoadedFile loaded = reader.Describe();
  loaded.isCompressed = upload.compress && !options.compress;
  if (!options.where.empty()) loaded.rows = AskTable(server, table).info.rows;
  return loaded;
}

// Matches the columns of a file with those of an existing table. Names that were changed when the table was
// loaded are found by their labels.
class TableColumns {
 public:
  TableColumns(const ServerAddress& server, const std::string& tableName)
      : table(tableName), columns(AskColumnInfo(server, table)), areMatched(columns.size()) {}

  // Returns the column for one of the file. Throws if there is none, or if another one of the file has it.
  const QJPLIM_COLINFO& Match(const Text& name) {
    const auto hasName = [&](const ColumnInfo& each) { return FieldText(each.record.name) == name; };
    const auto hasLabel = [&](const ColumnInfo& each) {
      return each.label == name && IsShortenedFrom(FieldText(each.record.name), name);
    };
    const auto hasSimilarName = [&](const ColumnInfo& each) {
      return IsSameName(FieldText(each.record.name), name);
    };
    std::size_t found = Find(hasName);
    if (found == columns.size()) found = Find(hasLabel);
    if (found == columns.size()) found = Find(hasSimilarName);
    if (found == columns.size()) {
      const bool isMatched = std::ranges::any_of(columns, hasSimilarName);  // by another one of the file
      throw std::runtime_error("Table \"" + table + "\" has no " + (isMatched ? "second " : "") +
                               "column \"" + ToUtf8(name) + "\".");
    }
    areMatched[found] = true;
    return columns[found].record;
  }

  // Stored columns that the file doesn't have.
  std::vector<std::string> MissingInFile() const {
    std::vector<std::string> names;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const auto& [record, label] = columns[i];
      if (!areMatched[i] && record.offset >= 0) names.push_back(ToUtf8(FieldText(record.name)));
    }
    return names;
  }

 private:
  template <typename Is>
  std::size_t Find(Is is) const {
    std::size_t i = 0;
    while (i < columns.size() && (areMatched[i] || !is(columns[i]))) ++i;
    return i;
  }

  const std::string table;
  const std::vector<ColumnInfo> columns;
  std::vector<bool> areMatched;
};

// Row layout for appending a file to an existing table.
struct AppendedRows {
  explicit AppendedRows(const CsvFile& file) {
    for (const CsvColumn& column : file.Columns()) {
      const std::size_t length = column.isIgnored ? 0 : column.isNumeric ? sizeof(double) : column.width;
      lengths.push_back(length);
      offsets.push_back(std::exchange(rowLength, rowLength + length));
    }
  }

  std::vector<std::size_t> offsets, lengths;
  std::size_t rowLength = 0;
};

// Measures the texts in the encoding of the table, which may be shorter than UTF-8, so that columns aren't
// enlarged unnecessarily.
void MeasureTexts(CsvReader& reader) {
  const AppendedRows layout(reader.File());
  std::vector<std::size_t> widths(layout.offsets.size(), 1);
  reader.Send(layout.offsets, layout.rowLength, [&](std::span<const std::byte> rows) {
    for (; !rows.empty(); rows = rows.subspan(layout.rowLength)) {
      const auto* const row = reinterpret_cast<const char*>(rows.data());
      for (std::size_t i = 0; i < widths.size(); ++i) {
        widths[i] = std::max(widths[i], TrimRight({row + layout.offsets[i], layout.lengths[i]}).size());
      }
    }
  });
  for (std::size_t i = 0; i < widths.size(); ++i) {
    CsvColumn& column = reader.File().Columns()[i];
    if (!column.isNumeric) column.width = widths[i];
  }
}

// Adds an explanation if a long text makes the table too large.
[[noreturn]] void ExplainSize(const RequestFailed& failure, const CsvFile& file) {
  const CsvColumn& longest = *std::ranges::max_element(
      file.Columns(), {}, [](const CsvColumn& column) { return column.isNumeric ? 0 : column.width; });
  if (failure.reply.status != ZOLT_E_MEMORY_LIMIT || longest.isNumeric || longest.width < kLongTextLength)
    throw failure;
  StatusReply reply = failure.reply;
  reply.message = FromUtf8(std::string(failure.what()) + " The longest text in column \"" + longest.name +
                           "\" has " + std::to_string(longest.width) +
                           " bytes; every row takes as much memory. Use --compress to save memory.");
  throw RequestFailed(std::move(reply));
}

}  // namespace

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const ShowProgress& progress, const LoadOptions& options) {
  CsvReader reader(path, options);
  SetTypes(reader.File(), options);
  const CsvLayout layout(reader.File());
  UploadOptions upload = MakeUpload(options, reader.File(), layout.table.RowLength());
  CheckHasRows(server, reader.File(), table, options);
  // On a grid, the coordinator distributes uncompressed rows.
  const bool compresses = upload.compress && AskServer(server).machines.size() == 1;
  if (compresses) upload.flags |= upload::compressed;
  TableUpload target(server, table, *layout.table.Columns(), upload);
  const auto send = [&](std::span<const std::byte> rows) {
    compresses ? target.SendCompressed(rows) : target.Send(rows);
  };
  try {
    reader.Send(layout.offsets, layout.table.RowLength(), send, progress, compresses);
    target.Finish();
  } catch (const RequestFailed& failure) {
    ExplainSize(failure, reader.File());
  }
  return DescribeLoaded(reader, server, table, options, upload);
}

LoadedFile LoadCsvInParallel(Communicator& grid, const ServerAddress& server, const std::string& path,
                             std::string_view table, const ShowProgress& progress,
                             const LoadOptions& options) {
  CsvReader reader(path, options, grid);
  SetTypes(reader.File(), options);
  const CsvLayout layout(reader.File());
  const auto sendRows = [&](const SendRows& send) {
    reader.Send(layout.offsets, layout.table.RowLength(), send, progress);
    reader.File().CheckIsUnchanged();  // other processes may have read it earlier
  };
  RunCollectively(grid, [&] {
    if (grid.Rank() + 1 == grid.Size()) CheckHasRows(server, reader.File(), table, options);
  });
  const UploadOptions upload = MakeUpload(options, reader.File(), layout.table.RowLength());
  UploadInParallel(grid, server, table, {*layout.table.Columns(), upload, sendRows});
  return DescribeLoaded(reader, server, table, options, upload);
}

LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table,
                     const LoadOptions& options) {
  CsvReader reader(path, options);
  SetTypes(reader.File(), options);
  TableColumns columns(server, table);
  const Transcoder& encoding = AskEncoding(server, table);
  RowFormat format{0};
  for (std::size_t i = 0; i < reader.File().Columns().size(); ++i) {
    CsvColumn& fields = reader.File().Columns()[i];
    const QJPLIM_COLINFO& column = columns.Match(NameOf(fields, i + 1));
    const bool isNumeric = column.type == QJPLIM_COLINFO::kNumeric;
    fields.isIgnored = column.offset < 0;  // a computed column
    if (fields.isIgnored) continue;
    if (encoding.Id() != kUtf8) fields.encoding = &encoding;
    fields.ReadAs(isNumeric, isNumeric ? DatesOfFormat(FieldText(column.formatName)) : DateKind::None);
    format.columns.emplace_back(FieldText(column.name));
  }
  if (format.columns.empty())
    throw std::runtime_error("All columns of the file are computed columns of the table.");
  if (encoding.Id() != kUtf8) MeasureTexts(reader);
  const AppendedRows layout(reader.File());
  for (std::size_t i = 0; i < layout.offsets.size(); ++i) {
    if (reader.File().Columns()[i].isIgnored) continue;
    format.offsets.push_back(static_cast<std::int32_t>(layout.offsets[i]));
    format.lengths.push_back(static_cast<std::int32_t>(layout.lengths[i]));
  }
  format.rowLength = static_cast<std::int32_t>(layout.rowLength);
  TableAppend target(server, table, format);
  const auto send = [&](std::span<const std::byte> rows) { target.Send(rows); };
  reader.Send(layout.offsets, layout.rowLength, send);
  target.Finish();
  LoadedFile appended = reader.Describe();
  appended.absentColumns = columns.MissingInFile();
  return appended;
}

}  // namespace zolt
