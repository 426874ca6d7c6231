// Reads the Arrow streams of tables, and nothing that others may put into one.
#include <cstring>
#include <limits>

#include "host/api/formats.h"
#include "host/api/results.h"
#include "host/extensions/results/arrow_generated.h"
#include "host/extensions/results/framing.h"

namespace zolt {
namespace {

using Facts = flatbuffers::Vector<flatbuffers::Offset<arrow::KeyValue>>;

Text Decode(const flatbuffers::String* text) {
  return text ? FromUtf8({text->c_str(), text->size()}) : Text();
}

Text FindFact(const Facts* metadata, std::string_view key) {
  if (!metadata) return {};
  for (const arrow::KeyValue* entry : *metadata) {
    if (entry->key() && entry->key()->string_view() == key) return Decode(entry->value());
  }
  return {};
}

// Takes the next message off the stream. Null when it is damaged or the stream ends.
const arrow::Message* TakeMessage(std::span<const std::byte>& stream) {
  MessagePrefix prefix;
  if (stream.size() < sizeof prefix) return nullptr;
  std::memcpy(&prefix, stream.data(), sizeof prefix);
  stream = stream.subspan(sizeof prefix);
  const auto length = static_cast<std::size_t>(prefix.length);
  if (prefix.mark != MessagePrefix::kMark || prefix.length <= 0 || length > stream.size()) return nullptr;
  if (length != Padded(length)) return nullptr;
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(stream.data());
  stream = stream.subspan(length);
  flatbuffers::Verifier verifier(bytes, length);
  return arrow::VerifyMessageBuffer(verifier) ? arrow::GetMessage(bytes) : nullptr;
}

bool AddColumns(const arrow::Schema& schema, QJTable& table) {
  if (!schema.fields()) return false;
  for (const arrow::Field* field : *schema.fields()) {
    const arrow::FloatingPoint* const number = field->type_as_FloatingPoint();
    const bool isKnown =
        number ? number->precision() == arrow::Precision::DOUBLE : field->type_as_Utf8() != nullptr;
    if (!isKnown) return false;
    const Text name = Decode(field->name());
    const Text label = FindFact(field->metadata(), "label");
    const double width = TextToNumber(FindFact(field->metadata(), "width")).value_or(0);
    if (!(width >= 0 && width <= std::numeric_limits<std::int32_t>::max())) return false;
    table.AddColumns(
        {{name, number ? CellType::Numeric : CellType::Character, label, static_cast<std::size_t>(width)}});
  }
  return true;
}

// The buffers of a batch, one after the other.
class Buffers {
 public:
  Buffers(const arrow::RecordBatch& itsBatch, std::span<const std::byte> itsBody)
      : batch(itsBatch), body(itsBody) {}

  void Skip() { ++next; }
  // Nothing when the next buffer isn't there or doesn't hold so many values.
  template <typename Value>
  std::optional<std::span<const Value>> Take(std::size_t count) {
    const auto bytes = Take();
    if (!bytes || count > bytes->size() / sizeof(Value)) return {};
    return std::span(reinterpret_cast<const Value*>(bytes->data()), count);
  }
  std::optional<std::span<const std::byte>> Take() {
    if (!batch.buffers() || next >= batch.buffers()->size()) return {};
    arrow::Buffer buffer;  // a damaged one may lie anywhere
    std::memcpy(&buffer, batch.buffers()->Data() + next++ * sizeof buffer, sizeof buffer);
    const auto offset = static_cast<std::uint64_t>(buffer.offset());
    const auto length = static_cast<std::uint64_t>(buffer.length());
    if (offset > body.size() || length > body.size() - offset || offset % 8 != 0) return {};
    return body.subspan(offset, length);
  }

 private:
  const arrow::RecordBatch& batch;
  const std::span<const std::byte> body;
  flatbuffers::uoffset_t next = 0;
};

std::optional<std::vector<std::string_view>> TakeTexts(Buffers& buffers, std::size_t rows) {
  const auto ends = buffers.Take<std::int32_t>(rows + 1);
  const auto bytes = buffers.Take();
  if (!ends || !bytes) return {};
  const std::string_view all(reinterpret_cast<const char*>(bytes->data()), bytes->size());
  std::vector<std::string_view> texts(rows);
  for (std::size_t i = 0; i < rows; ++i) {
    const std::int32_t begin = (*ends)[i], end = (*ends)[i + 1];
    if (begin < 0 || end < begin || static_cast<std::size_t>(end) > all.size()) return {};
    texts[i] = all.substr(static_cast<std::size_t>(begin), static_cast<std::size_t>(end - begin));
  }
  return texts;
}

// Missing numbers are what they are, whether or not the bitmap says so too.
bool AddRows(const arrow::RecordBatch& batch, std::span<const std::byte> body, QJTable& table) {
  const auto rows = static_cast<std::uint64_t>(batch.length());
  if (rows > (table.Columns().empty() ? 0 : body.size())) return false;
  Buffers buffers(batch, body);
  for (const QJTabColumn& column : table.Columns()) {
    buffers.Skip();
    if (column.IsNumeric()) {
      const auto numbers = buffers.Take<double>(rows);
      if (!numbers) return false;
      table.Add(*numbers);
    } else {
      const auto texts = TakeTexts(buffers, rows);
      if (!texts) return false;
      table.Add(*texts);
    }
  }
  table.EndRows(rows);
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
  if (!batch || !AddRows(*batch, stream, table)) return {};
  return table;
}

}  // namespace zolt
