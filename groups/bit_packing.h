// Packs the values of a row into as few 64-bit words as possible, omitting bits that are equal in all rows.
// The first value occupies the highest bits, so packed words sort like the values.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace zolt {

// Which bits are set in any or in all of some values.
struct SeenBits {
  std::uint64_t inAny = 0, inAll = ~std::uint64_t{0};

  void Add(std::uint64_t value) { Merge({value, value}); }
  void Merge(const SeenBits& other) {
    inAny |= other.inAny;
    inAll &= other.inAll;
  }
  static SeenBits Below(std::size_t count) { return {std::bit_ceil(count) - 1, 0}; }
};

// The layout of packed rows. All values must be added before rows are packed.
class BitPacking {
 public:
  // Reserves bits for the next value.
  void Add(SeenBits seen) {
    Value& value = values.emplace_back(Value{seen.inAll & seen.inAny, {}});
    for (std::uint64_t differ = seen.inAny & ~seen.inAll; differ != 0;) {
      if (unused == 0) ++words, unused = kBits;
      const int above = std::countl_zero(differ), length = std::min(std::countl_one(differ << above), unused);
      const Run run{~std::uint64_t{0} >> (kBits - length), words - 1, kBits - above - length,
                    unused -= length};
      value.runs.push_back(run);
      differ &= ~(run.mask << run.inValue);
    }
  }
  // The next value begins a new word.
  void EndWord() { unused = 0; }
  std::size_t Words() const { return words; }

  // Packs value `i` of some rows. The words must be 0 initially; those of a row are adjacent.
  template <typename ValueOf>
  void Pack(std::size_t i, std::size_t rows, ValueOf valueOf, std::uint64_t* packed) const {
    const std::size_t stride = words;
    for (const Run run : values[i].runs) {
      for (std::size_t row = 0; row < rows; ++row) {
        packed[row * stride + run.word] |= (std::uint64_t{valueOf(row)} >> run.inValue & run.mask)
                                           << run.inWord;
      }
    }
  }
  // The inverse, for rows that are `stride` words apart.
  void Unpack(std::size_t i, const std::uint64_t* packed, std::size_t stride,
              std::span<std::uint64_t> ofRows) const {
    std::ranges::fill(ofRows, values[i].same);
    for (const Run run : values[i].runs) {
      for (std::size_t row = 0; row < ofRows.size(); ++row) {
        ofRows[row] |= (packed[row * stride + run.word] >> run.inWord & run.mask) << run.inValue;
      }
    }
  }

 private:
  static constexpr int kBits = 64;

  // Adjacent bits of a value that are copied to a word together.
  struct Run {
    std::uint64_t mask;
    std::size_t word;
    int inValue, inWord;  // shifts
  };
  // How one value is packed.
  struct Value {
    std::uint64_t same;  // bits that are equal in all rows
    std::vector<Run> runs;
  };

  std::vector<Value> values;
  std::size_t words = 0;
  int unused = 0;  // unused bits in the last word
};

}  // namespace zolt
