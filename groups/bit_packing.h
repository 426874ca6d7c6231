// Several values side by side in as few words as they need, without the bits that are the same in all rows.
// The first value is on top, so packed words follow each other as the values do.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace zolt {

// Which bits some values have.
struct SeenBits {
  std::uint64_t inAny = 0, inAll = ~std::uint64_t{0};

  void Add(std::uint64_t value) { Merge({value, value}); }
  void Merge(const SeenBits& other) {
    inAny |= other.inAny;
    inAll &= other.inAll;
  }
  static SeenBits Below(std::size_t count) { return {std::bit_ceil(count) - 1, 0}; }
};

class BitPacking {
 public:
  // Makes room for the next value.
  void Add(SeenBits seen) {
    Value& value = values.emplace_back(Value{seen.inAll & seen.inAny, {}});
    for (std::uint64_t differ = seen.inAny & ~seen.inAll; differ != 0;) {
      if (left == 0) ++words, left = kBits;
      const int above = std::countl_zero(differ), length = std::min(std::countl_one(differ << above), left);
      const Run run{~std::uint64_t{0} >> (kBits - length), words - 1, kBits - above - length, left -= length};
      value.runs.push_back(run);
      differ &= ~(run.mask << run.inValue);
    }
  }
  // What comes now begins with a word of its own.
  void EndWord() { left = 0; }
  std::size_t Words() const { return words; }

  // Value `i` of some rows, whose words are 0 at first. Those of a row lie side by side.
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
  // The same back, from rows that are `stride` words apart.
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

  struct Run {  // of bits side by side
    std::uint64_t mask;
    std::size_t word;
    int inValue, inWord;  // bits below it
  };
  struct Value {
    std::uint64_t same;  // bits in all rows
    std::vector<Run> runs;
  };

  std::vector<Value> values;
  std::size_t words = 0;
  int left = 0;  // bits of the last one
};

}  // namespace zolt
