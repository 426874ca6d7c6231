// Reader for table files that shares no code with the server, so that tests check the format independently.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "host/api/compression.h"

namespace zolt {

// The contents of a table file.
struct SavedTable {
  // The flags and display width stored with each column are skipped in ReadBlock, so they play no
  // part in comparisons.
  struct Column {
    std::u32string name, label, format;
    std::uint32_t type, offset, length, formatWidth, decimals;
    bool operator==(const Column&) const = default;
  };

  std::u32string label;
  std::vector<Column> columns;
  std::vector<std::u32string> partitionBy, orderBy;  // descending columns begin with "-"
  std::uint32_t encoding = 0, recordLength = 0;
  std::vector<std::string> rows;  // sorted, since the order of blocks is undefined
  // Also the index of the block being read, which CheckSums needs as a seed.
  std::size_t blocks = 0;

  // Leaves out recordLength, blocks and numbers, so files that spread the same rows over blocks
  // differently, or in another order, are equal.
  bool operator==(const SavedTable& other) const {
    return label == other.label && columns == other.columns && partitionBy == other.partitionBy &&
           orderBy == other.orderBy && encoding == other.encoding && rows == other.rows;
  }

  // Reads the whole file, then its blocks in order, and compares the totals in the first block
  // with what was found. A file too short for these fields fails the test and leaves the object
  // empty.
  explicit SavedTable(const std::string& path) {
    std::ifstream stream(path, std::ios::binary);
    const std::string file(std::istreambuf_iterator<char>(stream), {});
    EXPECT_GE(file.size(), 96u) << path;
    if (file.size() < 96) return;
    const auto blockSize = Number<std::uint64_t>(file, 0x28);
    for (std::size_t at = 0; at < file.size(); at += blockSize) ReadBlock(file.substr(at, blockSize));
    EXPECT_EQ(Number<std::uint64_t>(file, 0x38), rows.size());
    EXPECT_EQ(Number<std::uint32_t>(file, 0x40), blocks);
    // The numbers are distinct, so if there are as many as rows and the greatest is one less, none
    // is missing: for 3 rows, 0 1 2 passes and 0 1 3 fails.
    EXPECT_TRUE(numbers.empty() || (numbers.size() == rows.size() && *numbers.rbegin() == rows.size() - 1));
    std::ranges::sort(rows);
  }

 private:
  // Collected over all blocks, so that a number repeated in a later block is noticed.
  std::set<std::uint64_t> numbers;  // row numbers, if they are stored in the blocks

  // Reads a little-endian number whatever the byte order of the host: the bytes 01 02 00 00 give
  // 513. Throws std::out_of_range beyond the end of the bytes.
  template <typename Integer>
  static Integer Number(std::string_view bytes, std::size_t at) {
    Integer number = 0;
    for (std::size_t i = 0; i < sizeof number; ++i) {
      // The conversion to Integer comes before the shift, since an int could not hold the upper
      // bytes of a 64-bit number.
      number |= Integer{static_cast<unsigned char>(bytes.at(at + i))} << 8 * i;
    }
    return number;
  }

  // Bitwise CRC-32.
  static std::uint32_t SumOf(std::string_view bytes, std::uint32_t sum = 0) {
    // Undoes the final inversion of an earlier call, so passing its result as the sum continues
    // that checksum.
    sum = ~sum;
    for (const char byte : bytes) {
      sum ^= static_cast<unsigned char>(byte);
      for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    return ~sum;
  }

  // Must run once per block, in file order. The used bytes end where the rows end, so the padding
  // is in neither sum.
  void CheckSums(std::string_view block, std::size_t header, std::size_t used) {
    std::string first(block.substr(0, header));
    const auto sum = Number<std::uint32_t>(first, 0x48);
    // The header's sum was computed while its own field was zero. The sum of the rows at 0x44
    // stays in place and is covered too.
    first.replace(0x48, sizeof sum, sizeof sum, '\0');
    // The seed is the block's index from 0, so blocks that have changed places fail.
    EXPECT_EQ(sum, SumOf(first, static_cast<std::uint32_t>(blocks)));
    EXPECT_EQ(Number<std::uint32_t>(first, 0x44), SumOf(block.substr(header, used - header)));
    ++blocks;
  }

  // Each block repeats the description of the table, which replaces that of the block before; only
  // rows and numbers accumulate.
  void ReadBlock(const std::string& block) {
    EXPECT_EQ(block.substr(0, 8), "ULBHDAT ");
    const auto number = [&](std::size_t place) { return Number<std::uint32_t>(block, place); };
    EXPECT_EQ(number(8), 1u);
    const std::size_t header = number(12), count = number(20), flags = number(32);
    recordLength = number(16);
    encoding = number(36);
    std::size_t at = 0x5C;
    // Returns the number at the current place and moves 4 bytes on, so the order of the calls
    // below is the order of the fields.
    const auto next = [&] { return number(std::exchange(at, at + 4)); };
    const auto text = [&](std::size_t characters) {
      std::u32string read;
      for (; characters > 0; --characters) read += static_cast<char32_t>(next());
      return read;
    };
    // Names store their length in bytes, 12 for three characters, whereas the table's label stores
    // its length in characters.
    const auto name = [&] { return text(next() / 4); };
    label = text(next());
    columns.clear();
    for (std::size_t i = 1; i <= count; ++i) {
      Column column;
      column.name = name();
      EXPECT_EQ(next(), i);
      column.label = name();
      column.type = next();
      column.offset = next();
      column.length = next();
      next();  // flags
      column.format = name();
      column.formatWidth = next();
      column.decimals = next();
      next();  // display width
      columns.push_back(column);
    }
    for (auto* list : {&partitionBy, &orderBy}) {
      list->clear();
      // Without this flag the lists are not stored at all, not even as counts of zero, so nothing
      // may be read.
      for (auto names = flags & 4 ? next() : 0; names > 0; --names) {
        // Has to be read in a statement of its own, before the name that follows it.
        const bool isDescending = next() == 0x1000;
        list->push_back((isDescending ? U"-" : U"") + name());
      }
    }
    // The header ends at a multiple of 8 unless row runs follow, which start at a multiple of 16.
    // If the lists end at 100, a header of 104 has no runs; in a longer one they start at 112.
    if (header != (at + 7) / 8 * 8)
      CheckRuns(block.substr((at + 15) / 16 * 16, header - (at + 15) / 16 * 16));
    ReadRows(block, header, flags & 8);
  }

  // If several processes have written the table, each block contains the row numbers of its rows, as runs of
  // consecutive ones.
  void CheckRuns(const std::string& room) {
    EXPECT_EQ(room.substr(0, 8), "ROW RUNS");
    EXPECT_EQ(room.size() % 16, 0u);
    for (auto left = Number<std::uint64_t>(room, 8); left > 0; --left) {
      // Entry 0 holds the tag and the number of runs, so the runs are entries 1 to left, read from
      // the last to the first.
      const auto first = Number<std::uint64_t>(room, 16 * left),
                 count = Number<std::uint64_t>(room, 16 * left + 8);
      for (std::uint64_t row = first; row < first + count; ++row)
        EXPECT_TRUE(numbers.insert(row).second) << row;
    }
  }

  void ReadRows(const std::string& block, std::size_t header, bool isCompressed) {
    std::size_t at = header;
    const auto count = Number<std::uint64_t>(block, 24);
    std::string area = isCompressed ? "" : block.substr(at, count * recordLength);
    if (!isCompressed) at += area.size();
    // Each chunk is its compressed size, its uncompressed size and its data. A compressed size of
    // 0 ends the list and has no second number after it.
    while (isCompressed) {
      const auto bytes = Number<std::uint64_t>(block, std::exchange(at, at + 8));
      if (bytes == 0) break;
      std::string chunk(Number<std::uint64_t>(block, std::exchange(at, at + 8)), '\0');
      EXPECT_TRUE(Uncompress(std::as_bytes(std::span(block).subspan(at, bytes)),
                             std::as_writable_bytes(std::span(chunk))));
      area += chunk;
      at += bytes;
    }
    // For compressed rows, the end includes the 8 bytes of the closing zero.
    EXPECT_EQ(Number<std::uint64_t>(block, 0x30), at);
    CheckSums(block, header, at);
    EXPECT_EQ(block.find_first_not_of('\0', at), std::string::npos);  // no uninitialized memory of the server
    EXPECT_EQ(area.size(), count * recordLength);
    for (std::size_t row = 0; row < area.size(); row += recordLength) {
      rows.push_back(area.substr(row, recordLength));
    }
  }
};

}  // namespace zolt
