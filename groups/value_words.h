// Converts key values to words that compare like their levels, for keys with so many levels that sorting rows
// is faster than numbering the levels.
#pragma once

#include <cstdint>

#include "groups/order.h"

namespace zolt {

class ValueWords {
 public:
  // The caller owns both arguments.
  ValueWords(const KeyColumn& itsKey, const LevelOrder& itsOrder);
  static bool CanHold(const KeyColumn& key);

  // The first words identify the level. If several values may have the same text, further words contain the
  // value.
  std::size_t OfLevel() const { return ofLevel; }
  std::size_t OfValue() const { return ofValue; }
  // Whether the words compare in the requested order; otherwise levels are sorted by the bytes of their
  // texts.
  bool IsInOrder() const;

  // Word i of a row is at words[i * count + row], where `count` is the number of rows.
  void Read(const SelectedRows& rows, std::uint64_t* words) const;
  // Restores a value in its stored form.
  void Restore(const std::uint64_t* words, std::size_t count, std::size_t row, char* value) const;

  static constexpr std::size_t kLongest = 64;  // maximum length of a value and its text in bytes

 private:
  void ReadNumbers(const SelectedRows& rows, std::uint64_t* words) const;

  const KeyColumn& key;
  const LevelOrder& order;
  const bool isNumber;  // whether levels are sorted numerically
  const std::size_t ofLevel, ofValue;
  const std::uint64_t inversion;  // mask that inverts the level words for descending order
};

}  // namespace zolt
