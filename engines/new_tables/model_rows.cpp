#include "engines/new_tables/model_rows.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <span>
#include <utility>

#include "groups/serialization.h"
#include "host/api/fast_compression.h"
#include "request/columns.h"
#include "runtime/process/process_items.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "scan/scan.h"
#include "tables/columns/derived_format.h"
#include "tables/rows_to_store.h"
#include "threads/pool.h"

namespace zolt {
namespace {

Text Numbered(TextView name, std::size_t number) {
  return Text(name) + FromAscii(std::to_string(number)) + U'_';
}

}  // namespace

// Writes some rows of a model in blocks. They are short, because threads that read compressed blocks need
// memory for whole ones.
class ModelBlocks {
 public:
  static constexpr std::size_t kBytes = std::size_t{1} << 20;

  ModelBlocks(const RowLayout& layout, const TableFile& itsFile, std::size_t itsDates)
      : writer(layout), file(itsFile), dates(itsDates) {}

  void FinishRow() {
    for (std::size_t i = 0; i < dates; ++i) writer.Add(0);
    if (++rows * file.RowLength() >= kBytes) FinishBlock();
  }
  Status Finish(std::vector<std::shared_ptr<const FileBlock>>& made) {
    if (rows > 0) FinishBlock();
    made = std::move(blocks);
    return status;
  }

  RowWriter writer;

 private:
  void FinishBlock() {
    const std::span<const std::byte> block = writer.View();
    rows = 0;
    if (status.Ok()) status = Store(PackQuickly(block), file, blocks.emplace_back());
  }
  RowsToStore PackQuickly(std::span<const std::byte> block) {
    std::size_t length = 0;
    if (file.IsCompressed() && block.size() <= TableFile::kMostPacked) {
      packed.resize(block.size() - 1);
      length = CompressEmptyColumns(block, packed);
    }
    return length > 0 ? RowsToStore{std::span(packed).first(length), block.size()} : Pack(block, file);
  }

  const TableFile& file;
  const std::size_t dates;  // number of the columns that only show a format
  std::size_t rows = 0;     // of the current block
  std::vector<std::byte> packed;
  std::vector<std::shared_ptr<const FileBlock>> blocks;
  Status status;
};

ModelRow::Column& ModelRow::Next(TextView name, bool isText, bool isNumbered) {
  if (next == columns.size()) {
    columns.push_back({Text(name), isText, isNumbered});
    if (IsRead()) Find(columns.back());
  }
  isWhole &= columns[next].name == name;  // otherwise the rows of a foreign table don't match
  return columns[next++];
}

void ModelRow::Finish() {
  next = 0;
  effort.Spend(columns.size());
  blocks ? blocks->FinishRow() : void(++rows);
}

// Takes the measures of further rows.
void ModelRow::Merge(const ModelRow& other) {
  rows += other.rows;
  if (columns.empty()) columns = other.columns;
  for (std::size_t i = 0; i < other.columns.size(); ++i) {
    columns[i].count = std::max(columns[i].count, other.columns[i].count);
    columns[i].width = std::max(columns[i].width, other.columns[i].width);
  }
}

void ModelRow::Save(std::vector<std::byte>& message) const {
  Append(message, rows);
  for (const Column& column : columns) {
    Append(message, std::vector(column.name.begin(), column.name.end()));
    Append(message, column.isText);
    Append(message, column.isNumbered);
    Append(message, column.count);
    Append(message, column.width);
  }
}

bool ModelRow::Load(std::span<const std::byte> message) {
  columns.clear();
  isWhole = TakeValue(message, rows);
  while (isWhole && !message.empty()) {
    Column& column = columns.emplace_back();
    std::vector<QJChar> name;
    isWhole = TakeValue(message, name) && TakeValue(message, column.isText) &&
              TakeValue(message, column.isNumbered) && TakeValue(message, column.count) &&
              TakeValue(message, column.width);
    column.name.assign(name.begin(), name.end());
  }
  return isWhole;
}

void ModelRow::Find(Column& column) const {
  for (std::size_t i = 0; i == 0 || column.isNumbered; ++i) {
    const Text name = column.isNumbered ? Numbered(column.name, i) : column.name;
    const qjVar* const found = table->table->columns->FindName(name);
    if (!found || !IsGranted(*table, *found) || (found->type != qjVar::kNumeric) != column.isText) return;
    const ValueLocation place = zolt::PlaceOf(*found);
    if (place.isComputed) return;
    column.places.push_back(place);
  }
}

const char* ModelRow::PlaceOf(const Column& column, std::size_t i) {
  isWhole &= i < column.places.size();
  return isWhole ? bytes + column.places[i].offset : nullptr;
}

void ModelRow::Handle(Column& column, std::size_t i, double& number) {
  if (blocks) {
    blocks->writer.Add(number);
  } else if (!IsRead()) {
    column.count = std::max(column.count, i + 1);
  } else if (const char* const place = PlaceOf(column, i)) {
    std::memcpy(&number, place, sizeof number);
  }
}

void ModelRow::Handle(Column& column, std::size_t i, std::int32_t& number, std::int32_t least) {
  double value = number;
  Handle(column, i, value);
  const bool fits = value >= least && value < std::numeric_limits<std::int32_t>::max();
  isWhole &= fits || !IsRead();
  if (IsRead()) number = fits ? static_cast<std::int32_t>(value) : 0;
}

void ModelRow::Handle(Column& column, std::size_t i, std::string& text) {
  if (blocks) {
    blocks->writer.Add(std::string_view(text));
  } else if (!IsRead()) {
    column.count = std::max(column.count, i + 1);
    column.width = std::max(column.width, text.size());
  } else if (const char* const place = PlaceOf(column, i)) {
    text.assign(place, static_cast<std::size_t>(column.places[i].length));
  }
}

void ModelRow::Handle(Column& column, std::size_t i, Text& text) {
  std::string encoded = IsRead() ? std::string() : encoding.Encode(text);
  Handle(column, i, encoded);
  if (IsRead()) text = encoding.Decode(TrimRight(encoded));
}

void ModelRow::Recode(std::string& text) const {
  if (&wanted == &encoding) return;
  const std::size_t length = Recoded(text.size());
  text = wanted.EncodeToCompare(encoding.Decode(text));
  text.resize(length, ' ');
}

void ModelRow::Fill(const Column& column, std::size_t from, double number) {
  for (std::size_t i = from; blocks && i < column.count; ++i) {
    column.isText ? blocks->writer.Add(std::string_view()) : blocks->writer.Add(number);
  }
}

// Writes a table with the rows of a model, after measuring its columns.
class ModelWriter {
 public:
  using Describe = std::function<void(std::size_t part, ModelRow& row)>;

  ModelWriter(ThreadPool& itsThreads, const Transcoder& encoding, std::size_t count,
              const Describe& itsDescribe, std::vector<qjVar> itsDates)
      : threads(itsThreads),
        row(encoding, encoding, nullptr),
        rowsOf(count),
        describe(itsDescribe),
        dates(std::move(itsDates)) {}

  // Measures the parts of this process, and describes their columns to the others.
  Status Measure(ItemRange parts, std::vector<std::byte>& bytes) {
    const std::size_t count = parts.end - parts.begin, slices = std::min(threads.Size(), count);
    std::vector<ModelRow> measured(slices, row);
    RETURN_IF_FAILED(RunJobs(threads, slices, slices, [&](std::size_t slice) {
      for (std::size_t i = count * slice / slices; i < count * (slice + 1) / slices; ++i) {
        const std::size_t part = parts.begin + i, before = measured[slice].rows;
        describe(part, measured[slice]);
        rowsOf[part] = measured[slice].rows - before;
      }
      return Status();
    }));
    for (const ModelRow& its : measured) row.Merge(its);
    row.Save(bytes);
    return {};
  }

  // Chooses a layout for the parts of all processes.
  Status LayOut(std::span<const std::vector<std::byte>> measures, Rows rows, RowLayout& layout) {
    row.rows = 0;
    for (const std::vector<std::byte>& bytes : measures) {
      ModelRow its = row;
      if (!its.Load(bytes)) return ZOLT_E_INVALID_OPTION;
      row.Merge(its);
    }
    for (const ModelRow::Column& column : row.columns) {
      for (std::size_t i = 0; i < column.count; ++i) {
        const Text name = column.isNumbered ? Numbered(column.name, i) : column.name;
        column.isText ? layout.AddChrVar(name, static_cast<std::int64_t>(column.width))
                      : layout.AddNumVar(name);
      }
    }
    for (const qjVar& each : dates) layout.AddVar(each);
    return CheckModelSize(static_cast<double>(row.rows), layout.RowLength(), rows);
  }

  // Each process writes consecutive parts.
  Status Write(const RowLayout& layout, ItemRange parts, TableFile& file) {
    std::vector<std::size_t> begins{parts.begin};  // of the parts that one job writes
    for (std::size_t i = parts.begin, rows = 0; i < parts.end; ++i) {
      rows += rowsOf[i];
      if (i + 1 < parts.end && rows * layout.RowLength() < ModelBlocks::kBytes) continue;
      begins.push_back(i + 1);
      rows = 0;
    }
    std::vector<std::vector<std::shared_ptr<const FileBlock>>> written(begins.size() - 1);
    RETURN_IF_FAILED(RunJobs(threads, written.size(), written.size(), [&](std::size_t job) {
      ModelBlocks blocks(layout, file, dates.size());
      ModelRow mine = row;
      mine.blocks = &blocks;
      for (std::size_t i = begins[job]; i < begins[job + 1]; ++i) describe(i, mine);
      return blocks.Finish(written[job]);
    }));
    for (auto& blocks : written) {
      for (auto& block : blocks) file.ShareBlock(std::move(block));
    }
    return {};
  }

 private:
  ThreadPool& threads;
  ModelRow row;
  std::vector<std::size_t> rowsOf;  // number of rows by part
  const Describe& describe;
  const std::vector<qjVar> dates;
};

// Reads the rows of a model's table.
class ModelReader {
 public:
  ModelReader(const VisibleTable& visible, const Transcoder& wanted)
      : row(*visible.table->encoding, wanted, &visible) {}

  template <typename Describe>
  bool Read(const char* bytes, const Describe& describe) {
    row.next = 0;
    row.bytes = bytes;
    describe(row);
    return row.isWhole;
  }

 private:
  ModelRow row;
};

Status SaveModel(RequestContext& ccx, std::size_t count, const ModelWriter::Describe& describe,
                 const ModelColumns& columns, Rows rows, TemporaryTable& newTable) {
  std::vector<qjVar> dates;
  const auto addDates = [&](TextView column, const Text& name, const Text& label) {
    const qjVar* const found = ColumnsOf(ccx.visible).FindName(column);
    if (!found || DatesOfFormat(found->format) == DateKind::None) return;
    dates.push_back(DerivedNumberColumn(found, ValueRelation::Value));
    dates.back().name = name;
    dates.back().label = label;
  };
  addDates(columns.result, U"_Answer_", {});
  const std::size_t answers = dates.size();
  for (const Text& input : columns.inputs) {
    if (IsOurClient(ccx)) addDates(input, Numbered(U"_Input", dates.size() - answers), input);
  }
  ModelWriter writer(ccx.Threads(), *ccx.visible.table->encoding, count, describe, std::move(dates));
  RowLayout layout;
  const ItemRange own = ItemsOfProcess(ccx.Grid(), count);
  std::vector<std::byte> measures;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return writer.Measure(own, measures); }));
  const std::vector<std::vector<std::byte>> ofAll = GatherLists(ccx.Grid(), measures);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return writer.LayOut(ofAll, rows, layout); }));
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable, rows));
  return Agreed(ccx, [&] { return writer.Write(layout, own, *newTable.table->file); });
}

namespace {

// Scan accumulator that reads the rows of a model.
struct ModelPass {
  const std::function<void(PoolThread& thread, ModelRow& row)>& describe;
  PerThread<ModelReader>& readers;
  const VisibleTable& visible;
  const Transcoder& wanted;
  PoolThread* thread = nullptr;

  void Begin(PoolThread& its) { thread = &its; }
  Status Add(const SelectedRows& rows) {
    ModelReader& reader = readers.Of(*thread, visible, wanted);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const bool isWhole = reader.Read(rows.Row(i), [&](ModelRow& row) { describe(*thread, row); });
      if (!isWhole) return ZOLT_E_MODEL_TABLE_LAYOUT;
    }
    return {};
  }
  void Merge(const ModelPass&) {}
};

// Reads the rows of a table, which all processes get in order.
class SharedRows {
 public:
  SharedRows(RequestContext& request, const VisibleTable& itsVisible)
      : ccx(request), visible(itsVisible), readers(ccx.Threads()) {}

  // Calls use(rows) for consecutive rows.
  template <typename Use>
  Status ForEach(Use use) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return Open(); }));
    const std::vector<Range> all = FindOrder();
    std::vector<std::vector<std::byte>> rows(std::min(kTogether, all.size()));
    for (std::size_t begin = 0; begin < all.size(); begin += kTogether) {
      if (begin > 0) RETURN_IF_FAILED(checkSocketConnection(ccx));
      const auto some = std::span(all).subspan(begin, std::min(kTogether, all.size() - begin));
      rows.resize(some.size());
      RETURN_IF_FAILED(Agreed(ccx, [&] { return Read(some, rows); }));
      for (std::size_t i = 0; i < some.size() && ccx.Grid().Size() > 1; ++i) {
        BroadcastWhole(ccx.Grid(), some[i].rank, rows[i]);
      }
      const auto useAll = [&]() -> Status {
        for (const std::vector<std::byte>& each : rows) RETURN_IF_FAILED(use(each));
        return {};
      };
      RETURN_IF_FAILED(Agreed(ccx, useAll));
    }
    return {};
  }

 private:
  static constexpr std::size_t kTogether = 16;  // ranges that threads read at once

  // Consecutive rows in one process.
  struct Range {
    std::int64_t number;  // of the first row in the whole table
    std::int32_t rank;
    std::uint32_t place;  // in the ranges of that process
  };

  Status Open() {
    RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
    if (source.file) ranges = SplitBlocks(*source.file);
    return {};
  }
  std::vector<Range> FindOrder() {
    std::vector<Range> mine, all;
    for (const BlockRowRange& range : ranges) {
      const std::int64_t number = source.file->GlobalRowNumber(range.place->firstRow + range.begin);
      mine.push_back({number, ccx.Grid().Rank(), static_cast<std::uint32_t>(mine.size())});
    }
    for (const std::vector<Range>& its : GatherLists(ccx.Grid(), mine)) {
      all.insert(all.end(), its.begin(), its.end());
    }
    std::ranges::stable_sort(all, {}, &Range::number);
    return all;
  }
  Status Read(std::span<const Range> some, std::vector<std::vector<std::byte>>& rows) {
    std::atomic<std::size_t> next = 0;
    return ccx.Threads().Run(std::min(some.size(), ccx.Threads().Size()), [&](PoolThread& thread) -> Status {
      for (std::size_t i; (i = next++) < some.size() && !thread.MustStop();) {
        if (some[i].rank != ccx.Grid().Rank()) continue;
        RowReader& reader = readers.Of(thread, source);
        const BlockRowRange& range = ranges[some[i].place];
        RETURN_IF_FAILED(reader.Open(range));
        rows[i].clear();
        rows[i].reserve(static_cast<std::size_t>(range.end - range.begin) * source.file->RowLength());
        while (const SelectedRows* const batch = reader.Next()) {
          const std::size_t before = rows[i].size();
          rows[i].resize(before + batch->Size() * source.file->RowLength());
          batch->Copy(rows[i].data() + before);
        }
      }
      return {};
    });
  }

  RequestContext& ccx;
  const VisibleTable& visible;
  PerThread<RowReader> readers;
  RowSource source;
  std::vector<BlockRowRange> ranges;  // of this process
};

// `bytesOfRow`: memory for each row of the loaded model, which contains no padding.
Status CheckMemoryFor(RequestContext& ccx, const VisibleTable& visible, double bytesOfRow) {
  const TableFile& file = *visible.table->file;
  const auto rows = static_cast<double>(file.globalRows);
  const Rows kind = file.IsCompressed() ? Rows::Compressed : Rows::Plain;
  RETURN_IF_FAILED(CheckModelSize(rows, file.RowLength(), kind));
  return Agreed(ccx, [&] { return TablesOf(ccx).Limit().CheckTemporaryMemory(rows * bytesOfRow); });
}

}  // namespace

Status ScanModel(RequestContext& ccx, const VisibleTable& visible,
                 const std::function<void(PoolThread& thread, ModelRow& row)>& describe) {
  RETURN_IF_FAILED(CheckMemoryFor(ccx, visible, 256));
  PerThread<ModelReader> readers(ccx.Threads());
  ModelPass pass{describe, readers, visible, *ccx.visible.table->encoding};
  const Status status = RowScan(ccx, visible, {.leastRows = 1000}).Run(pass);
  return status == ZOLT_E_MODEL_TABLE_LAYOUT ? RefuseModel(ccx, visible) : status;
}

Status LoadModel(RequestContext& ccx, const VisibleTable& visible,
                 const std::function<void(ModelRow& row)>& describe) {
  RETURN_IF_FAILED(CheckMemoryFor(ccx, visible, 1024));
  const std::size_t length = visible.table->file->RowLength();
  ModelReader reader(visible, *ccx.visible.table->encoding);
  return SharedRows(ccx, visible).ForEach([&](std::span<const std::byte> some) -> Status {
    for (; !some.empty(); some = some.subspan(length)) {
      if (!reader.Read(reinterpret_cast<const char*>(some.data()), describe))
        return RefuseModel(ccx, visible);
    }
    return {};
  });
}

Status CheckModelSize(double count, std::size_t rowLength, Rows rows) {
  const double mostBytes = rows == Rows::Compressed ? 1e11 : 5e10;  // plain rows fill as much memory
  return count * static_cast<double>(rowLength) > mostBytes ? ZOLT_E_MODEL_TOO_LARGE : Status();
}

Status RefuseModel(RequestContext& ccx, const VisibleTable& visible) {
  return ccx.journal->Report(ZOLT_E_MODEL_TABLE_LAYOUT,
                             {TextView(visible.table->wideName), TextView(ccx.visible.table->wideName)});
}

}  // namespace zolt
