// Layouts of all records that are sent over connections, as data for hosts that convert records between
// machines. A map is a list of words, one for each field: kind << 24 | flags << 16 | elements. Fields have
// their natural alignment.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "host/api/export.h"

namespace zolt {

// A type of fields: its letter in record_maps.def, and its code in a map.
struct FieldKind {
  char letter;
  std::uint32_t word;  // for one element
  std::size_t width;   // bytes
};

inline constexpr std::uint32_t kGroupBegin = 0x09000000;
inline constexpr std::uint32_t kGroupEnd = 0x0A000000;
inline constexpr FieldKind kFieldKinds[] = {
    {'i', 0x03000000, 4}, {'d', 0x05000000, 8}, {'c', 0x06400000, 1}, {'p', 0x08000000, 8},
    {'l', 0x19000000, 8}, {'k', 0x1E000000, 8}, {'u', 0x1F400000, 4},
};

// Calls `field` with the word of each field of a layout in the notation of record_maps.def.
template <typename Field>
constexpr void ForEachField(std::string_view layout, Field field) {
  const auto number = [&layout] {
    std::uint32_t value = 0;
    for (; !layout.empty() && layout[0] >= '0' && layout[0] <= '9'; layout.remove_prefix(1)) {
      value = value * 10 + static_cast<std::uint32_t>(layout[0] - '0');
    }
    return value;
  };
  while (!layout.empty()) {
    const char letter = layout[0];
    layout.remove_prefix(1);
    if (letter == '{') field(kGroupBegin | 1);
    if (letter == '}') field(kGroupEnd);
    for (const FieldKind& kind : kFieldKinds) {
      if (kind.letter != letter) continue;
      const std::uint32_t length = number();
      std::uint32_t repeat = 1;
      if (layout.starts_with('*')) {
        layout.remove_prefix(1);
        repeat = number();
      }
      for (; repeat > 0; --repeat) field(kind.word | (length == 0 ? 1 : length));
    }
  }
}

constexpr std::size_t CountFields(std::string_view layout) {
  std::size_t count = 0;
  ForEachField(layout, [&](std::uint32_t) { ++count; });
  return count;
}

template <std::size_t fields>
constexpr std::array<std::uint32_t, fields + 3> MakeRecordMap(std::string_view layout) {
  std::array<std::uint32_t, fields + 3> map{kGroupBegin};
  std::size_t next = 1;
  ForEachField(layout, [&](std::uint32_t word) { map[next++] = word; });
  map[next] = kGroupEnd;
  return map;
}

// Size of a record with this map in bytes.
std::size_t RecordSize(const std::uint32_t* map);

#define RECORD_MAP(name, size, layout) \
  ZOLT_EXPORT const std::array<std::uint32_t, CountFields(layout) + 3> name##_map;
#include "server/record_maps.def"
#undef RECORD_MAP

// Lists of one type, whose length depends on the transfer.
ZOLT_EXPORT const std::array<std::uint32_t, 2> intmap;
ZOLT_EXPORT const std::array<std::uint32_t, 2> dblmap;
ZOLT_EXPORT const std::array<std::uint32_t, 2> wchmap;
ZOLT_EXPORT const std::array<std::uint32_t, 2> chrmap;
ZOLT_EXPORT const std::array<std::uint32_t, 2> i64map;

}  // namespace zolt
