/*
 * Turns the sort columns of a row into one string of bytes that can be compared without knowing
 * the columns. Write appends the columns in turn, numbers as 8 bytes and texts through WriteText,
 * and inverts the bytes of descending ones. DropBehind goes the opposite way: it decodes a number
 * from the beginning of a key and filters rows by it before their keys are written.
 */
#include "engines/sort/sort_key.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "host/api/clones.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

void WriteNumber(const char* from, std::string& key) {
  double value;
  std::memcpy(&value, from, sizeof value);
  // Stores the most significant byte first, since keys are compared from their first byte on.
  const std::uint64_t bytes = __builtin_bswap64(OrderWord(value));
  key.append(reinterpret_cast<const char*>(&bytes), sizeof bytes);
}

// A range of numbers, possibly including missing values.
struct Range {
  double lowest, highest;
  bool hasMissing;
};

// Usually no value is in the range, so that is checked first.
ZOLT_CLONES std::size_t FindIn(Range range, const double* values, std::size_t count, std::uint16_t* found) {
  const auto isIn = [=](double value) {
    return static_cast<std::uint64_t>(
        (static_cast<int>(value >= range.lowest) & static_cast<int>(value <= range.highest)) |
        (static_cast<int>(range.hasMissing) & static_cast<int>(value != value)));
  };
  std::uint64_t areAny = 0;
  for (std::size_t i = 0; i < count; ++i) areAny |= isIn(values[i]);
  std::size_t size = 0;
  for (std::size_t i = 0; areAny != 0 && i < count; ++i) {
    // Writes each index without a branch; the next one overwrites it unless `size` advances.
    // Values 5, 1, 7 with `highest` = 3 give found[0] = 1 and size 1. `found` needs room for
    // `count` indices.
    found[size] = static_cast<std::uint16_t>(i);
    size += isIn(values[i]);
  }
  return size;
}

}  // namespace

SortKey::SortKey(std::vector<Criterion> sortColumns, std::shared_ptr<const Collator> collator)
    : columns(std::move(sortColumns)), textOrder(std::move(collator)) {
  const auto isText = [](const Criterion& column) { return column.format || column.value.isText; };
  for (const Criterion& column : columns) {
    valueBytes += column.format ? column.width : static_cast<std::size_t>(column.value.length);
  }
  // A collator adds bytes of its own to texts. A number of 8 bytes and a text of 12 give length 20
  // without a collator, but 0 with one.
  if (!textOrder || std::ranges::none_of(columns, isText)) length = valueBytes;
}

void SortKey::Write(const char* row, const char* computed, std::string& key) const {
  for (const Criterion& column : columns) {
    const ValueLocation& value = column.value;
    const char* const from = (value.isComputed ? computed : row) + value.offset;
    const std::string_view bytes(from, static_cast<std::size_t>(value.length));
    const std::size_t begin = key.size();
    if (column.format) {
      std::string text(column.width, ' ');
      if (value.isText) {
        column.format->Write(bytes, text);
      } else {
        double number;
        std::memcpy(&number, from, sizeof number);
        column.format->Write(number, text);
      }
      WriteText(text, key);
    } else if (value.isText) {
      WriteText(bytes, key);
    } else {
      WriteNumber(from, key);
    }
    if (!column.isDescending) continue;
    // Starts at `begin` to leave earlier columns alone. 0x01 and 0x02 become 0xFE and 0xFD, which
    // reverses their order.
    for (std::size_t i = begin; i < key.size(); ++i) key[i] = static_cast<char>(~key[i]);
  }
}

SelectedRows SortKey::DropBehind(std::uint64_t last, const SelectedRows& rows, std::uint16_t* room) const {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  if (columns.empty() || columns[0].format || columns[0].value.isText) return rows;
  const auto& [column, isDescending, format, width] = columns[0];
  // This works only for an unformatted number in the first column, whose word fills the first 8
  // bytes of the key.
  const double limit = NumberOfWord(isDescending ? ~last : last);
  if (isDescending && IsMissing(limit)) return rows;  // some missing values come first
  double values[SelectedRows::kMost];
  rows.Gather(column, values);
  std::uint16_t found[SelectedRows::kMost];
  // The limit itself is included, since later columns may decide. Ascending with limit 5 keeps 5
  // and missing values but drops 6; descending keeps 5 and 9 but drops 4 and missing values.
  const Range wanted = isDescending ? Range{limit, kInfinity, false} : Range{-kInfinity, limit, true};
  return rows.Choose({found, FindIn(wanted, values, rows.Size(), found)}, room);
}

void SortKey::WriteText(std::string_view text, std::string& key) const {
  if (textOrder) textOrder->AppendKey(text, key);
  // Orders texts by their bytes if the collator gives them equal keys.
  key += text;
}

}  // namespace zolt
