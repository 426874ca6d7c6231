// Reads damaged result tables. The input selects the bytes of a valid stream to change.
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "host/api/results.h"

namespace {

using namespace zolt;

std::vector<std::byte> BytesOf(const QJTable& table) {
  std::vector<std::byte> bytes;
  TableBlob(table).Write(
      [&](std::span<const std::byte> chunk) { bytes.insert(bytes.end(), chunk.begin(), chunk.end()); });
  return bytes;
}

std::vector<std::byte> MakeStream() {
  QJTable table(U"Table");
  table.label = U"Label";
  table.AddColumns({{U"T", CellType::Character, U"Text", 8}, {U"N"}, {U"M"}});
  table.AddRow("one", 1, kMissing);
  table.AddRow(U"größer", 2, 3);
  return BytesOf(table);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::vector<std::byte> sound = MakeStream();
  std::vector<std::byte> stream = sound;
  for (; size >= 3; data += 3, size -= 3) {
    stream[static_cast<std::size_t>(data[0] << 8 | data[1]) % stream.size()] = std::byte(data[2]);
  }
  const auto table = ReadTableBlob(stream);
  if (!table) return 0;
  // A table that could be read can be written and read again.
  const auto again = ReadTableBlob(BytesOf(*table));
  if (!again || again->Rows() != table->Rows() || again->Columns().size() != table->Columns().size()) {
    std::abort();
  }
  return 0;
}
