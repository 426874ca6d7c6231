// An independent reader of Arrow streams and files.
#pragma once

#include <flatbuffers/flatbuffers.h>
#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <span>
#include <sstream>
#include <utility>

namespace zolt {

// Reads streams only by the field numbers of the published format, and formats them like common libraries:
// the table's metadata, then the name, type, metadata and values of each column, and the bits of missing
// numbers.
class ArrowReader {
 public:
  explicit ArrowReader(std::span<const std::byte> bytes) : stream(bytes) {
    while (ReadMessage()) continue;
  }
  // Reads a file by its index. `bytes` must begin at a multiple of 8.
  static ArrowReader OfFile(std::span<const std::byte> bytes) {
    const std::string_view file(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    EXPECT_TRUE(file.starts_with("ARROW1") && file.ends_with("ARROW1"));
    std::int32_t length;
    // From the back, a file has 6 bytes of magic text, the 4-byte footer length, then the footer.
    // With 1000 bytes and a footer of 200, the length is at 990 and the footer starts at 790.
    const std::size_t end = file.size() - 6 - sizeof length;
    std::memcpy(&length, file.data() + end, sizeof length);
    const Table& footer = *flatbuffers::GetRoot<Table>(file.data() + end - static_cast<std::size_t>(length));
    ArrowReader reader;
    // ReadBatch needs the columns, and the blocks lead only to batches, so the footer's schema
    // must be read first.
    reader.ReadSchema(Get<Table>(footer, 1));
    for (const Block* const block : Get<List<const Block*>>(footer, 3)) {
      // A block spans one message, prefix and body included, so an empty stream afterwards shows
      // that the index and the message agree on its size.
      reader.stream = bytes.subspan(static_cast<std::size_t>(block->offset),
                                    static_cast<std::size_t>(block->head + block->body));
      EXPECT_TRUE(reader.ReadMessage());
      EXPECT_TRUE(reader.stream.empty());
    }
    return reader;
  }

  std::string Shown() const { return shown.str(); }

 private:
  using Table = flatbuffers::Table;
  template <typename Element>
  using List = flatbuffers::Vector<Element>;
  using Tables = List<flatbuffers::Offset<Table>>;

  enum Header { kSchema = 1, kBatch = 3 };
  enum Type { kNumber = 3, kText = 5 };
  struct Node {
    std::int64_t length, missing;
  };
  struct Buffer {
    std::int64_t offset, length;
  };
  // Read in place from the file, so the layout matters: alignment leaves 4 bytes after `head` and
  // puts `body` at 16.
  struct Block {
    std::int64_t offset;
    std::int32_t head;
    std::int64_t body;
  };

  ArrowReader() = default;

  // Gives the place in a vtable, which starts with two 16-bit sizes and then has 16 bits per
  // field: field 3 is at 4 + 2 * 3 = 10.
  static constexpr flatbuffers::voffset_t Field(int number) {
    return static_cast<flatbuffers::voffset_t>(4 + 2 * number);
  }
  template <typename Value>
  static Value Number(const Table& table, int field) {
    return table.GetField<Value>(Field(field), 0);
  }
  // The field must be present, even for an empty list, because an absent one has a null pointer.
  template <typename Part>
  static const Part& Get(const Table& table, int field) {
    return *table.GetPointer<const Part*>(Field(field));
  }
  template <typename Value>
  Value Take() {
    Value value;
    std::memcpy(&value, stream.data(), sizeof value);
    stream = stream.subspan(sizeof value);
    return value;
  }

  // Takes one message off the front of the stream. Length zero is the end mark: it gives false if
  // nothing follows, and otherwise the next call reads on, so streams can be joined.
  bool ReadMessage() {
    EXPECT_EQ(Take<std::uint32_t>(), 0xFFFFFFFFu);
    const auto length = Take<std::uint32_t>();
    EXPECT_EQ(length % 8, 0u);
    if (length == 0) return !stream.empty();
    const Table& message = *flatbuffers::GetRoot<Table>(stream.data());
    stream = stream.subspan(length);
    const auto body = stream.first(static_cast<std::size_t>(Number<std::int64_t>(message, 3)));
    stream = stream.subspan(body.size());
    const Table& header = Get<Table>(message, 2);
    Number<std::uint8_t>(message, 1) == kSchema ? ReadSchema(header) : ReadBatch(header, body);
    return true;
  }

  void ReadSchema(const Table& schema) {
    // Points into the bytes being read, which must therefore outlive the reading of the last
    // batch.
    columns = &Get<Tables>(schema, 1);
    ShowFacts(Get<Tables>(schema, 2));
    shown << '\n';
  }

  void ReadBatch(const Table& batch, std::span<const std::byte> body) {
    const auto& nodes = Get<List<const Node*>>(batch, 1);
    const auto& buffers = Get<List<const Buffer*>>(batch, 2);
    // Columns share one list of buffers, so the order of taking matters: a number takes two and a
    // text three. A number followed by a text uses 0 and 1, then 2, 3 and 4.
    flatbuffers::uoffset_t next = 0;
    const auto take = [&] {
      const Buffer& buffer = *buffers.Get(next++);
      return body.subspan(static_cast<std::size_t>(buffer.offset), static_cast<std::size_t>(buffer.length));
    };
    for (flatbuffers::uoffset_t i = 0; i < columns->size(); ++i) {
      const Table& column = *columns->Get(i);
      const auto type = Number<std::uint8_t>(column, 2);
      shown << "[\"" << Get<flatbuffers::String>(column, 0).str() << "\","
            << (type == kText ? "Utf8" : "Float64");
      ShowFacts(Get<Tables>(column, 6));
      const Node& node = *nodes.Get(i);
      // Texts take their bitmap too, though it is not shown; otherwise the later buffers would
      // shift. Declarators are evaluated in order, so `known` gets the earlier buffer.
      const std::span<const std::byte> known = take(), first = take();
      type == kText ? ShowTexts(node, first, take()) : ShowNumbers(node, known, first);
    }
  }

  void ShowFacts(const Tables& facts) {
    shown << '{';
    for (const Table* const fact : facts) {
      shown << Get<flatbuffers::String>(*fact, 0).str() << ':' << Get<flatbuffers::String>(*fact, 1).str()
            << ';';
    }
    shown << '}';
  }

  void ShowTexts(const Node& node, std::span<const std::byte> ends, std::span<const std::byte> texts) {
    const std::string_view all(reinterpret_cast<const char*>(texts.data()), texts.size());
    for (std::int64_t row = 0; row < node.length; ++row) {
      std::int32_t place[2];
      // A text lies between two neighbouring offsets: 0, 2, 2, 5 into "abcde" give "ab", "" and
      // "cde".
      std::memcpy(place, ends.data() + row * 4, sizeof place);
      shown << ' ' << '"'
            << all.substr(static_cast<std::size_t>(place[0]), static_cast<std::size_t>(place[1] - place[0]))
            << '"';
    }
    shown << "]\n";
  }

  void ShowNumbers(const Node& node, std::span<const std::byte> known, std::span<const std::byte> numbers) {
    // A separate stream, because `std::hex` stays set and the bits must come after the closing
    // bracket.
    std::ostringstream kinds;
    for (std::size_t row = 0; std::cmp_less(row, node.length); ++row) {
      std::uint64_t bits;
      std::memcpy(&bits, numbers.data() + row * 8, sizeof bits);
      // Without a bitmap, no number is missing. Bits count from the lowest, so row 10 is bit 2 of
      // byte 1.
      const bool isKnown = known.empty() || (known[row / 8] >> row % 8 & std::byte{1}) != std::byte{};
      isKnown ? shown << ' ' << std::bit_cast<double>(bits) : shown << " null";
      if (!isKnown) kinds << ' ' << std::hex << bits;
    }
    shown << "]" << kinds.str() << '\n';
  }

  std::span<const std::byte> stream;
  const Tables* columns = nullptr;
  std::ostringstream shown;
};

}  // namespace zolt
