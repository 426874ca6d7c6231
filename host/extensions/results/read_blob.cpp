// Reads the Arrow streams that TableBlob writes. Other Arrow features aren't supported.
#include <algorithm>
#include <cstring>
#include <limits>

#include "host/api/formats.h"
#include "host/api/results.h"
#include "host/extensions/results/arrow_generated.h"
#include "host/extensions/results/framing.h"

namespace zolt {
namespace {

using Facts = flatbuffers::Vector<flatbuffers::Offset<arrow::KeyValue>>;

// FlatBuffers gives null for a field that was left out; it becomes an empty text.
Text Decode(const flatbuffers::String* text) {
  return text ? FromUtf8({text->c_str(), text->size()}) : Text();
}

// The first entry with the key counts. A missing one gives an empty text, which fits Describe, as
// that omits empty values.
Text FindFact(const Facts* metadata, std::string_view key) {
  if (!metadata) return {};
  for (const arrow::KeyValue* entry : *metadata) {
    if (entry->key() && entry->key()->string_view() == key) return Decode(entry->value());
  }
  return {};
}

// Removes the next message from the stream. Returns null at the end of the stream or if it is damaged.
const arrow::Message* TakeMessage(std::span<const std::byte>& stream) {
  MessagePrefix prefix;
  if (stream.size() < sizeof prefix) return nullptr;
  std::memcpy(&prefix, stream.data(), sizeof prefix);
  stream = stream.subspan(sizeof prefix);
  // A negative length becomes huge here, but the test of the sign below rejects it. That test also
  // stops at the length of 0 that ends a stream.
  const auto length = static_cast<std::size_t>(prefix.length);
  if (prefix.mark != MessagePrefix::kMark || prefix.length <= 0 || length > stream.size()) return nullptr;
  // With 8 bytes of prefix and a multiple of 8 behind it, whatever follows the message keeps its
  // alignment relative to the beginning of the stream.
  if (length != Padded(length)) return nullptr;
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(stream.data());
  // Moved on before the message is verified. After a record batch the stream thus begins with its
  // body.
  stream = stream.subspan(length);
  flatbuffers::Verifier verifier(bytes, length);
  // The message isn't copied: it points into the stream and is valid only as long as those bytes
  // are.
  return arrow::VerifyMessageBuffer(verifier) ? arrow::GetMessage(bytes) : nullptr;
}

bool AddColumns(const arrow::Schema& schema, QJTable& table) {
  if (!schema.fields()) return false;
  for (const arrow::Field* field : *schema.fields()) {
    const arrow::FloatingPoint* const number = field->type_as_FloatingPoint();
    const bool isKnown =
        number ? number->precision() == arrow::Precision::DOUBLE : field->type_as_Utf8() != nullptr;
    // Columns before this one are already in the table then, so the caller has to drop it on
    // failure.
    if (!isKnown) return false;
    const Text name = Decode(field->name());
    const Text label = FindFact(field->metadata(), "label");
    const double width = TextToNumber(FindFact(field->metadata(), "width")).value_or(0);
    // Written as a negation so that a width that isn't a number fails as well.
    if (!(width >= 0 && width <= std::numeric_limits<std::int32_t>::max())) return false;
    table.AddColumns(
        {{name, number ? CellType::Numeric : CellType::Character, label, static_cast<std::size_t>(width)}});
  }
  return true;
}

// The buffers of a record batch in their order.
class Buffers {
 public:
  Buffers(const arrow::RecordBatch& itsBatch, std::span<const std::byte> itsBody)
      : batch(itsBatch), body(itsBody) {}

  void Skip() { ++next; }
  // Returns nothing if the next buffer is missing or contains fewer values.
  template <typename Value>
  std::optional<std::span<const Value>> Take(std::size_t count) {
    const auto bytes = Take();
    // Dividing the size instead of multiplying the count can't overflow; 17 bytes hold two
    // doubles.
    if (!bytes || count > bytes->size() / sizeof(Value)) return {};
    return std::span(reinterpret_cast<const Value*>(bytes->data()), count);
  }
  std::optional<std::span<const std::byte>> Take() {
    if (!batch.buffers() || next >= batch.buffers()->size()) return {};
    arrow::Buffer buffer;  // copied, as damaged data may be unaligned
    std::memcpy(&buffer, batch.buffers()->Data() + next++ * sizeof buffer, sizeof buffer);
    // Negative values become huge ones and fail the test below.
    const auto offset = static_cast<std::uint64_t>(buffer.offset());
    const auto length = static_cast<std::uint64_t>(buffer.length());
    // The subtraction can't wrap around, because the offset was compared first. In a body of 64
    // bytes, offset 56 leaves room for at most 8.
    if (offset > body.size() || length > body.size() - offset || offset % 8 != 0) return {};
    return body.subspan(offset, length);
  }

 private:
  const arrow::RecordBatch& batch;
  const std::span<const std::byte> body;
  flatbuffers::uoffset_t next = 0;
};

// The cells of a column inside a message.
struct BlobColumn {
  std::span<const double> numbers{};
  std::span<const std::int32_t> ends{};
  std::string_view texts{};

  bool Take(Buffers& buffers, bool isNumeric, std::size_t rows) {
    // The order must be that of TableBlob: the bitmap, then either the numbers or the ends and the
    // texts.
    buffers.Skip();
    if (isNumeric) {
      const auto all = buffers.Take<double>(rows);
      if (all) numbers = *all;
      return all.has_value();
    }
    const auto itsEnds = buffers.Take<std::int32_t>(rows + 1);
    const auto bytes = buffers.Take();
    if (!itsEnds || !bytes) return false;
    ends = *itsEnds;
    texts = {reinterpret_cast<const char*>(bytes->data()), bytes->size()};
    // A first end of at least 0, ascending order and a last end within the texts together keep
    // each cell inside them, so AddTo needs no tests.
    return rows == 0 || (ends.front() >= 0 && std::ranges::is_sorted(ends) &&
                         static_cast<std::size_t>(ends.back()) <= texts.size());
  }
  void AddTo(QJTable& table, std::size_t first, std::span<std::string_view> room) const {
    // Only columns of numbers have no ends; one of texts has at least one, even without rows.
    if (ends.empty()) return table.Add(numbers.subspan(first, room.size()));
    for (std::size_t i = 0; i < room.size(); ++i) {
      room[i] = {texts.data() + ends[first + i], texts.data() + ends[first + i + 1]};
    }
    table.Add(room);
  }
};

// The bitmap is ignored, because missing numbers can be recognized by their values.
bool AddRows(const arrow::RecordBatch& batch, std::span<const std::byte> body, QJTable& table) {
  constexpr std::size_t kAtOnce = 4096;
  const auto rows = static_cast<std::uint64_t>(batch.length());
  // Each column needs at least 4 bytes a row, so more rows than bytes can't be right. This also
  // catches negative counts and keeps rows + 1 from overflowing.
  if (rows > (table.Columns().empty() ? 0 : body.size())) return false;
  Buffers buffers(batch, body);
  std::vector<BlobColumn> columns;
  for (const QJTabColumn& column : table.Columns()) {
    // All columns are checked before the first row is added.
    if (!columns.emplace_back().Take(buffers, column.IsNumeric(), rows)) return false;
  }
  std::vector<std::string_view> room;
  // Every column gets the same rows before EndRows closes them: 10000 rows are added as 4096, 4096
  // and 1808.
  for (std::size_t first = 0; first < rows; first += room.size()) {
    room.resize(std::min<std::size_t>(rows - first, kAtOnce));
    for (const BlobColumn& column : columns) column.AddTo(table, first, room);
    table.EndRows(room.size());
  }
  return true;
}

}  // namespace

std::optional<QJTable> ReadTableBlob(std::span<const std::byte> stream) {
  const arrow::Message* message = TakeMessage(stream);
  const arrow::Schema* const schema = message ? message->header_as_Schema() : nullptr;
  if (!schema) return {};
  QJTable table(FindFact(schema->metadata(), "name"));
  table.label = FindFact(schema->metadata(), "label");
  if (const Text notes = FindFact(schema->metadata(), "notes"); !notes.empty()) table.notes.push_back(notes);
  if (!AddColumns(*schema, table)) return {};

  message = TakeMessage(stream);
  const arrow::RecordBatch* const batch = message ? message->header_as_RecordBatch() : nullptr;
  // Here the stream holds what follows the second message, which is the body that the offsets of
  // the batch refer to.
  if (!batch || !AddRows(*batch, stream, table)) return {};
  return table;
}

}  // namespace zolt
