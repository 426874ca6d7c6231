#include "groups/code_counts.h"

#include <algorithm>
#include <bit>

namespace zolt {
namespace {

constexpr int kMostBits = 13;  // of a place: the counts stay in a near cache

// Puts codes into places, behind those that are there. Returns the bits that any of them has.
std::uint16_t AddCodes(const SelectedRows& rows, const BlockColumn::Code* codes, int shift,
                       std::uint16_t* places) {
  BlockColumn::Code chosen[SelectedRows::kMost];
  if (rows.Size() < rows.count) {
    for (std::size_t i = 0; i < rows.Size(); ++i) chosen[i] = codes[rows.Place(i)];
    codes = chosen;
  }
  std::uint16_t all = 0;
  for (std::size_t i = 0; i < rows.Size(); ++i) {  // on vectors
    all |= codes[i];
    places[i] = static_cast<std::uint16_t>(places[i] | codes[i] << shift);
  }
  return all;
}

}  // namespace

bool CodeCounts::HasCodes(const SelectedRows& rows, const GroupKeys& keys) {
  columns.resize(keys.ColumnCount());
  for (std::size_t i = 0; i < columns.size(); ++i) {
    columns[i].codes = rows.Codes(keys.Column(i).Key().place);
    if (!columns[i].codes.first) return false;
  }
  return !columns.empty();
}

bool CodeCounts::FindPlaces(const SelectedRows& rows, std::uint16_t* places) {
  std::fill_n(places, rows.Size(), std::uint16_t{0});
  bool areSame = true;
  int shift = 0;
  for (Column& column : columns) {
    const std::uint16_t all = AddCodes(rows, column.codes.first, shift, places);
    const int bits = std::max(column.bits, static_cast<int>(std::bit_width(all)));
    areSame &= column.counted == column.codes.column && column.bits == bits;
    column.counted = column.codes.column;
    column.bits = bits;
    shift = std::min(shift + bits, kMostBits + 1);
  }
  return areSame;
}

bool CodeCounts::Add(const SelectedRows& rows, WorkerGroups& groups) {
  std::uint16_t places[SelectedRows::kMost];
  if (!mayCount || !HasCodes(rows, groups.Keys())) return false;
  while (!FindPlaces(rows, places)) EndBlock();
  if (counts.empty()) return mayCount = false;

  std::uint16_t fresh[SelectedRows::kMost], room[SelectedRows::kMost];
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    fresh[count] = i;
    count += counts[places[i]]++ == 0;
  }
  if (count == 0) return true;
  std::uint32_t found[SelectedRows::kMost];
  groups.Find(rows.Choose({fresh, count}, room), found);
  for (std::size_t i = 0; i < count; ++i) groupOf[places[fresh[i]]] = found[i];
  return true;
}

void CodeCounts::EndBlock() {
  for (std::size_t place = 0; place < counts.size(); ++place) {
    const std::uint32_t group = groupOf[place];
    if (counts[place] == 0 || group == kNoGroup) continue;
    if (group >= ofGroups.size()) ofGroups.resize(group + 1u);
    ofGroups[group] += counts[place];
  }
  int bits = 0;
  for (const Column& column : columns) bits += column.bits;
  const std::size_t size = bits > kMostBits ? 0 : std::size_t{1} << bits;
  counts.assign(size, 0);
  groupOf.resize(size);
}

}  // namespace zolt
