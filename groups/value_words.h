// The values of a key as words that compare as its levels follow each other: for keys with so many levels
// that sorting rows is less work than numbering these.
#pragma once

#include <cstdint>

#include "groups/order.h"

namespace zolt {

class ValueWords {
 public:
  // Both are the caller's.
  ValueWords(const KeyColumn& itsKey, const LevelOrder& itsOrder);
  static bool CanHold(const KeyColumn& key);

  // The first words tell the levels apart. Where many values have one text, others tell the value.
  std::size_t OfLevel() const { return ofLevel; }
  std::size_t OfValue() const { return ofValue; }
  // Otherwise levels are in the order of the bytes of their texts, and another one is wanted.
  bool IsInOrder() const;

  // Word i of a row is words[i * count + row], where there are `count` rows.
  void Read(const SelectedRows& rows, std::uint64_t* words) const;
  // Gives the value back, as rows keep it.
  void Restore(const std::uint64_t* words, std::size_t count, std::size_t row, char* value) const;

  static constexpr std::size_t kLongest = 64;  // bytes of a value, and of its text

 private:
  void ReadNumbers(const SelectedRows& rows, std::uint64_t* words) const;

  const KeyColumn& key;
  const LevelOrder& order;
  const bool isNumber;  // that orders the levels
  const std::size_t ofLevel, ofValue;
  const std::uint64_t turned;  // bits of the words of levels
};

}  // namespace zolt
