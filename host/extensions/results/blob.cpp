// Serializes tables as Arrow streams, and the index of Arrow files.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "host/api/arrow_files.h"
#include "host/api/results.h"
#include "host/extensions/results/arrow_generated.h"
#include "host/extensions/results/framing.h"

// Numbers, ends and message prefixes are written as they lie in memory, so the byte order of the
// host becomes that of the stream.
static_assert(std::endian::native == std::endian::little, "streams say that they are");

namespace zolt {
namespace {

using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;
using Metadata = Offset<flatbuffers::Vector<Offset<arrow::KeyValue>>>;

// Omits empty values.
Metadata Describe(FlatBufferBuilder& builder,
                  std::initializer_list<std::pair<const char*, std::string>> facts) {
  std::vector<Offset<arrow::KeyValue>> entries;
  for (const auto& [key, value] : facts) {
    if (!value.empty()) entries.push_back(arrow::CreateKeyValueDirect(builder, key, value.c_str()));
  }
  return builder.CreateVector(entries);
}

Offset<arrow::Field> DescribeColumn(FlatBufferBuilder& builder, const QJTabColumn& column) {
  // FlatBuffers can't build a string or a table inside another one, so all that the field refers
  // to is created before CreateField.
  const auto name = builder.CreateString(ToUtf8(column.Name()));
  // An empty width makes Describe leave the entry out; AddColumns then reads it as 0.
  const std::string width = column.IsNumeric() ? "" : std::to_string(column.Width());
  const Metadata metadata = Describe(builder, {{"label", ToUtf8(column.Label())}, {"width", width}});
  const auto children = builder.CreateVector(std::vector<Offset<arrow::Field>>());
  if (column.IsNumeric()) {
    const auto type = arrow::CreateFloatingPoint(builder, arrow::Precision::DOUBLE).Union();
    return arrow::CreateField(builder, name, true, arrow::Type::FloatingPoint, type, children, metadata);
  }
  const auto type = arrow::CreateUtf8(builder).Union();
  return arrow::CreateField(builder, name, true, arrow::Type::Utf8, type, children, metadata);
}

constexpr std::int16_t kVersion = 4;  // version 5 of the format

// Precedes a message by its length and pads it to a multiple of 8.
std::string Frame(FlatBufferBuilder& builder, arrow::Header type, Offset<void> header,
                  std::int64_t bodyLength) {
  builder.Finish(arrow::CreateMessage(builder, kVersion, type, header, bodyLength));
  // The prefix itself has 8 bytes, so the frame stays a multiple of 8: 205 bytes of metadata give
  // a length of 208 and, after the resize below, a frame of 216 bytes with zeros at its end.
  const MessagePrefix prefix{.length = static_cast<std::int32_t>(Padded(builder.GetSize()))};
  std::string message(reinterpret_cast<const char*>(&prefix), sizeof prefix);
  message.append(reinterpret_cast<const char*>(builder.GetBufferPointer()), builder.GetSize());
  message.resize(Padded(message.size()));
  return message;
}

Offset<arrow::Schema> DescribeTable(FlatBufferBuilder& builder, const QJTable& table) {
  std::vector<Offset<arrow::Field>> fields;
  for (const QJTabColumn& column : table.Columns()) fields.push_back(DescribeColumn(builder, column));
  Text notes;
  // Joined by line breaks, several notes come back from ReadTableBlob as a single one.
  for (const Text& note : table.notes) (notes += notes.empty() ? U"" : U"\n") += note;
  const Metadata metadata = Describe(
      builder, {{"name", ToUtf8(table.Name())}, {"label", ToUtf8(table.label)}, {"notes", ToUtf8(notes)}});
  return arrow::CreateSchema(builder, 0, builder.CreateVector(fields), metadata);
}

std::string FrameSchema(const QJTable& table) {
  FlatBufferBuilder builder;
  return Frame(builder, arrow::Header::Schema, DescribeTable(builder, table).Union(), 0);
}

void WriteZeros(std::size_t count, const TableBlob::Writer& write) {
  // Padding never takes more than 7 bytes, so 8 suffice; a larger count would go beyond the array.
  static constexpr std::array<std::byte, 8> kZeros{};
  if (count > 0) write(std::span(kZeros).first(count));
}

// One bit for each number; the first one is the lowest bit of its byte.
void WriteBitmap(std::span<const double> numbers, const TableBlob::Writer& write) {
  std::array<std::byte, 1024> bits;
  while (!numbers.empty()) {
    // Each part but the last fills all 1024 bytes, so no part ends inside a byte. 10000 numbers
    // are written as 8192 and 1808, which take 1024 and 226 bytes.
    const auto part = numbers.first(std::min(numbers.size(), 8 * bits.size()));
    numbers = numbers.subspan(part.size());
    std::fill(bits.begin(), bits.end(), std::byte{0});
    for (std::size_t i = 0; i < part.size(); ++i) {
      // A set bit means that the number is there: number 10 has bit 2 of byte 1.
      bits[i / 8] |= std::byte(!IsMissing(part[i]) << i % 8);
    }
    write(std::span(bits).first((part.size() + 7) / 8));
  }
}

}  // namespace

TableBlob::TableBlob(const QJTable& table, Part part) {
  // Without rows each column still adds its buffers, so the stream stays a complete one of an
  // empty table.
  const std::size_t rows = part == Part::Columns ? 0 : table.Rows();
  std::vector<arrow::FieldNode> nodes;
  for (const QJTabColumn& column : table.Columns()) {
    std::int64_t nulls = 0;
    if (column.IsNumeric()) {
      const std::span<const double> numbers = column.Numbers().first(rows);
      nulls = std::ranges::count_if(numbers, IsMissing);
      // A column without missing numbers gets an empty bitmap, which the format allows when the
      // count of nulls is 0.
      body.push_back({.numbers = nulls > 0 ? numbers : std::span<const double>()});
      body.push_back({.bytes = std::as_bytes(numbers)});
    } else {
      // There is one end more than rows: row i lies between ends i and i + 1.
      const std::span<const std::int32_t> ends = column.Ends().first(rows + 1);
      // Holds the place of the bitmap, which readers expect before the ends; texts are never
      // counted as null.
      body.push_back({});
      body.push_back({.bytes = std::as_bytes(ends)});
      body.push_back({.bytes = std::as_bytes(
                          std::span(column.Texts().substr(0, static_cast<std::size_t>(ends.back()))))});
    }
    nodes.emplace_back(static_cast<std::int64_t>(rows), nulls);
  }

  std::vector<arrow::Buffer> buffers;
  std::size_t length = 0;
  for (const Buffer& buffer : body) {
    // Lengths are noted without padding, offsets with it: buffers of 12 and 5 bytes begin at 0 and
    // 16, and the body is 24 bytes long.
    buffers.emplace_back(static_cast<std::int64_t>(length), static_cast<std::int64_t>(buffer.Length()));
    length += Padded(buffer.Length());
  }
  FlatBufferBuilder builder;
  const auto batch =
      arrow::CreateRecordBatchDirect(builder, static_cast<std::int64_t>(rows), &nodes, &buffers);
  head = FrameSchema(table) +
         Frame(builder, arrow::Header::RecordBatch, batch.Union(), static_cast<std::int64_t>(length));
}

// Has to count just what Write writes, including padding and the prefix that ends the stream.
std::size_t TableBlob::Length() const {
  std::size_t length = head.size() + sizeof(MessagePrefix);
  for (const Buffer& buffer : body) length += Padded(buffer.Length());
  return length;
}

void TableBlob::Write(const Writer& write) const {
  write(std::as_bytes(std::span(head)));
  for (const Buffer& buffer : body) {
    if (!buffer.bytes.empty()) write(buffer.bytes);
    // The constructor fills either the bytes or the numbers of a buffer, so at most one of these
    // two calls writes anything.
    WriteBitmap(buffer.numbers, write);
    WriteZeros(Padded(buffer.Length()) - buffer.Length(), write);
  }
  const MessagePrefix end{.length = 0};
  write(std::as_bytes(std::span(&end, 1)));
}

std::string EndArrowFile(const QJTable& table, std::span<const ArrowBatch> batches) {
  FlatBufferBuilder builder;
  std::vector<arrow::Block> blocks;
  for (const auto& [offset, headLength, bodyLength] : batches) {
    blocks.emplace_back(offset, headLength, bodyLength);
  }
  const std::vector<arrow::Block> none;
  // The schema is an argument and therefore complete before the footer is begun, as FlatBuffers
  // demands.
  builder.Finish(arrow::CreateFooterDirect(builder, kVersion, DescribeTable(builder, table), &none, &blocks));
  const auto length = static_cast<std::int32_t>(builder.GetSize());
  std::string end(reinterpret_cast<const char*>(builder.GetBufferPointer()), builder.GetSize());
  // Readers go backwards from the end of the file: first the mark, then the 4 bytes of the length,
  // which tell where the footer begins.
  end.append(reinterpret_cast<const char*>(&length), sizeof length);
  return end += "ARROW1";
}

}  // namespace zolt
