#include "engines/new_tables/model_rows.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "request/columns.h"
#include "runtime/process/process_items.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "scan/row_reader.h"
#include "scan/visible_rows.h"
#include "tables/columns/derived_format.h"

namespace zolt {
namespace {

Text Numbered(TextView name, std::size_t number) {
  return Text(name) + FromAscii(std::to_string(number)) + U'_';
}

}  // namespace

ModelRow::Column& ModelRow::Next(TextView name, bool isText, bool isNumbered) {
  if (next == columns.size()) {
    columns.push_back({Text(name), isText, isNumbered});
    if (IsRead()) Find(columns.back());
  }
  isWhole &= columns[next].name == name;  // otherwise the rows of a foreign table don't match
  return columns[next++];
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
  if (writer) {
    writer->Add(number);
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
  if (writer) {
    writer->Add(std::string_view(text));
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
  for (std::size_t i = from; writer && i < column.count; ++i) {
    column.isText ? writer->Add(std::string_view()) : writer->Add(number);
  }
}

// Writes a table with the rows of a model, after measuring its columns.
class ModelWriter {
 public:
  using Describe = std::function<void(std::size_t i, ModelRow& row)>;

  ModelWriter(const Transcoder& encoding, std::size_t itsCount, const Describe& itsDescribe,
              const qjVar* itsAnswer)
      : row(encoding, encoding, nullptr), count(itsCount), describe(itsDescribe), result(itsAnswer) {}

  RowLayout Measure() {
    for (std::size_t i = 0; i < count; ++i) Visit(i);
    RowLayout layout;
    for (const ModelRow::Column& column : row.columns) {
      for (std::size_t i = 0; i < column.count; ++i) {
        const Text name = column.isNumbered ? Numbered(column.name, i) : column.name;
        column.isText ? layout.AddChrVar(name, static_cast<std::int64_t>(column.width))
                      : layout.AddNumVar(name);
      }
    }
    if (result) layout.AddVar(DerivedNumberColumn(result, ValueRelation::Value), U"_Answer_");
    return layout;
  }

  // Each process writes consecutive rows.
  Status Write(const RowLayout& layout, ItemRange rows, TableFile& file) {
    constexpr std::size_t kRowsOfABlock = 4096;
    row.writer = &writer.emplace(layout);
    std::size_t waiting = 0;
    for (std::size_t i = rows.begin; i < rows.end; ++i) {
      Visit(i);
      if (++waiting < kRowsOfABlock) continue;
      RETURN_IF_FAILED(file.AddBufToFile(writer->Take()));
      waiting = 0;
    }
    return waiting > 0 ? file.AddBufToFile(writer->Take()) : Status();
  }

 private:
  void Visit(std::size_t i) {
    row.next = 0;
    describe(i, row);
    if (result && writer) writer->Add(0);
  }

  ModelRow row;
  std::optional<RowWriter> writer;
  const std::size_t count;
  const Describe& describe;
  const qjVar* const result;
};

// Reads the rows of a model's table.
class ModelReader {
 public:
  ModelReader(const VisibleTable& visible, const Transcoder& wanted)
      : row(*visible.table->encoding, wanted, &visible) {}

  bool Read(const char* bytes, const std::function<void(ModelRow& row)>& describe) {
    row.next = 0;
    row.bytes = bytes;
    describe(row);
    return row.isWhole;
  }

 private:
  ModelRow row;
};

Status SaveModel(RequestContext& ccx, std::size_t count, const ModelWriter::Describe& describe,
                 TextView result, TemporaryTable& newTable) {
  const qjVar* const predicted = ColumnsOf(ccx.visible).FindName(result);
  const bool isDate = predicted && DatesOfFormat(predicted->format) != DateKind::None;
  ModelWriter writer(*ccx.visible.table->encoding, count, describe, isDate ? predicted : nullptr);
  RowLayout layout;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return layout = writer.Measure(), Status(); }));
  RETURN_IF_FAILED(AddTempTable(ccx, layout, newTable));
  return Agreed(
      ccx, [&] { return writer.Write(layout, ItemsOfProcess(ccx.Grid(), count), *newTable.table->file); });
}

namespace {

// Consecutive rows of a table.
struct StoredChunk {
  std::int64_t number;  // of the first row in the whole table
  std::size_t bytes;
};

Status ReadRows(RequestContext& ccx, const VisibleTable& visible, std::vector<char>& rows,
                std::vector<StoredChunk>& chunks) {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
  if (!source.file) return {};
  const std::size_t length = source.file->RowLength();
  const double bytes = static_cast<double>(source.file->globalRows) * static_cast<double>(length);
  RETURN_IF_FAILED(source.file->Limit().CheckMemLimit(8 * bytes));  // models take more memory than their rows
  RowReader reader(source);
  for (const RowChunk& chunk : SplitIntoChunks(source)) {
    for (const BlockRowRange& run : chunk) {
      RETURN_IF_FAILED(reader.Open(run));
      while (const SelectedRows* batch = reader.Next()) {
        if (batch->Size() == 0) continue;
        const std::size_t before = rows.size();
        rows.resize(before + batch->Size() * length);
        batch->Copy(reinterpret_cast<std::byte*>(rows.data() + before));
        chunks.push_back({batch->GlobalRowNumber(0), rows.size() - before});
      }
    }
  }
  return {};
}

// Returns all rows of a table in order, in all processes.
Status ShareRows(RequestContext& ccx, const VisibleTable& visible, std::vector<char>& rows) {
  std::vector<char> mine;
  std::vector<StoredChunk> chunks;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadRows(ccx, visible, mine, chunks); }));
  const std::vector<std::vector<StoredChunk>> ofProcesses = GatherLists(ccx.Grid(), chunks);
  std::vector<std::vector<char>> parts(ofProcesses.size());
  std::vector<std::pair<std::int64_t, std::span<const char>>> inOrder;
  for (std::size_t rank = 0; rank < parts.size(); ++rank) {
    if (std::cmp_equal(rank, ccx.Grid().Rank())) parts[rank] = std::move(mine);
    BroadcastWhole(ccx.Grid(), static_cast<int>(rank), parts[rank]);
    std::span<const char> rest = parts[rank];
    for (const StoredChunk& chunk : ofProcesses[rank]) {
      inOrder.emplace_back(chunk.number, rest.first(chunk.bytes));
      rest = rest.subspan(chunk.bytes);
    }
  }
  std::ranges::stable_sort(inOrder, {}, [](const auto& chunk) { return chunk.first; });
  for (const auto& [number, chunk] : inOrder) rows.insert(rows.end(), chunk.begin(), chunk.end());
  return {};
}

}  // namespace

Status LoadModel(RequestContext& ccx, const VisibleTable& visible,
                 const std::function<void(ModelRow& row)>& describe) {
  std::vector<char> rows;
  RETURN_IF_FAILED(ShareRows(ccx, visible, rows));
  return Agreed(ccx, [&]() -> Status {
    ModelReader reader(visible, *ccx.visible.table->encoding);
    for (std::size_t i = 0; i < rows.size(); i += visible.table->file->RowLength()) {
      if (!reader.Read(&rows[i], describe)) return RefuseModel(ccx, visible);
    }
    return {};
  });
}

Status RefuseModel(RequestContext& ccx, const VisibleTable& visible) {
  return ccx.journal->Report(ZOLT_E_MODEL_TABLE_LAYOUT,
                             {TextView(visible.table->wideName), TextView(ccx.visible.table->wideName)});
}

}  // namespace zolt
