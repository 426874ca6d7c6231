#include "server/record_maps.h"

#include <algorithm>

namespace zolt {
namespace {

std::size_t Aligned(std::size_t offset, std::size_t width) { return (offset + width - 1) / width * width; }

// Advances `word` to the end of its group. A nested group starts at a multiple of 8, like its widest members.
std::size_t GroupSize(const std::uint32_t*& word) {
  std::size_t size = 0;
  std::size_t widest = 1;
  for (; *word != kGroupEnd; ++word) {
    if ((*word & 0xFF000000) == kGroupBegin) {
      size = Aligned(size, 8) + GroupSize(++word);
      widest = 8;
      continue;
    }
    const auto* kind = std::ranges::find(kFieldKinds, *word & 0xFFFF0000, &FieldKind::word);
    size = Aligned(size, kind->width) + kind->width * (*word & 0xFFFF);
    widest = std::max(widest, kind->width);
  }
  return Aligned(size, widest);
}

}  // namespace

std::size_t RecordSize(const std::uint32_t* map) { return GroupSize(++map); }

#define RECORD_MAP(name, size, layout)                                            \
  constinit const std::array<std::uint32_t, CountFields(layout) + 3> name##_map = \
      MakeRecordMap<CountFields(layout)>(layout);
#include "server/record_maps.def"
#undef RECORD_MAP

constinit const std::array<std::uint32_t, 2> intmap{0x03000000};
constinit const std::array<std::uint32_t, 2> dblmap{0x05000000};
constinit const std::array<std::uint32_t, 2> wchmap{0x1F400000};
constinit const std::array<std::uint32_t, 2> chrmap{0x06000000};
constinit const std::array<std::uint32_t, 2> i64map{0x19000000};

}  // namespace zolt
