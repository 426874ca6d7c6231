/*
 * Packs the codes of a row's key columns into one table index, where the group of that combination
 * and its count of rows are kept. FindPlaces computes the indices; when a column or its code
 * length changes, EndBlock adds the counts to their groups and starts new tables. Add and Find
 * look up groups just for combinations without one. Counts are complete only after Finish, which
 * ends the last block.
 */
#include "groups/code_counts.h"

#include <algorithm>
#include <bit>

#include "host/api/clones.h"

namespace zolt {
namespace {

constexpr int kMostBits = 16;  // of a table index; larger tables wouldn't fit the L1 cache
// Differs from kNoGroup, which is a valid result of a lookup and needn't be looked up again.
constexpr std::uint32_t kUnknown = kNoGroup - 1;

// Adds the codes of a column to the table indices, above the bits of previous columns. Returns the bits that
// occur in any code.
ZOLT_CLONES std::uint16_t AddColumn(const SelectedRows& rows, const CachedColumn::Code* codes, int shift,
                                    std::uint16_t* places) {
  CachedColumn::Code chosen[SelectedRows::kMost];
  if (rows.Size() < rows.count) {
    for (std::size_t i = 0; i < rows.Size(); ++i) chosen[i] = codes[rows.Place(i)];
    codes = chosen;
  }
  std::uint16_t all = 0;
  for (std::size_t i = 0; i < rows.Size(); ++i) {  // vectorized
    all |= codes[i];
    places[i] = static_cast<std::uint16_t>(places[i] | codes[i] << shift);
  }
  return all;
}

ZOLT_CLONES bool AreAllKnown(std::span<const std::uint32_t> groups) {
  std::uint32_t unknown = 0;
  for (const std::uint32_t group : groups) unknown |= group == kUnknown;  // vectorized
  return unknown == 0;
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

bool CodeCounts::AddCodes(const SelectedRows& rows, std::uint16_t* places) {
  std::fill_n(places, rows.Size(), std::uint16_t{0});
  bool areSame = true;
  int shift = 0;
  for (Column& column : columns) {
    const std::uint16_t all = AddColumn(rows, column.codes.first, shift, places);
    // The combined bits are as wide as the largest code, and widths never shrink, so blocks don't
    // end for smaller codes. With widths 3 and 2, codes 5 and 2 give index 5 + 2 * 8 = 21.
    const int bits = std::max(column.bits, static_cast<int>(std::bit_width(all)));
    areSame &= column.counted == column.codes.column && column.bits == bits;
    column.counted = column.codes.column;
    column.bits = bits;
    // The cap keeps the shift valid for many columns. Indices that lose bits here are never used,
    // since EndBlock then leaves the tables empty.
    shift = std::min(shift + bits, kMostBits + 1);
  }
  return areSame;
}

// The loop computes the indices at most twice: EndBlock sizes the tables by the new widths, and
// the same rows can't change them again.
bool CodeCounts::FindPlaces(const SelectedRows& rows, const ThreadGroups& groups, std::uint16_t* places) {
  if (!mayCount || !HasCodes(rows, groups.Keys())) return false;
  while (!AddCodes(rows, places)) EndBlock();
  // Once the combinations are too many, all later batches are refused at once.
  return mayCount = !counts.empty();
}

void CodeCounts::FindGroups(const SelectedRows& rows, std::span<const std::uint16_t> some,
                            const std::uint16_t* places, ThreadGroups& groups) {
  std::uint16_t buffer[SelectedRows::kMost];
  std::uint32_t found[SelectedRows::kMost];
  groups.Find(rows.Choose(some, buffer), found);
  for (std::size_t i = 0; i < some.size(); ++i) groupOf[places[some[i]]] = found[i];
}

bool CodeCounts::Add(const SelectedRows& rows, ThreadGroups& groups) {
  std::uint16_t places[SelectedRows::kMost], fresh[SelectedRows::kMost];
  if (!FindPlaces(rows, groups, places)) return false;
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    fresh[count] = i;
    // Only the first row of a combination advances the count; others are overwritten. Indices 7,
    // 7, 3 in an empty table leave rows 0 and 2.
    count += counts[places[i]]++ == 0;
  }
  if (count > 0) FindGroups(rows, {fresh, count}, places, groups);
  return true;
}

bool CodeCounts::Find(const SelectedRows& rows, ThreadGroups& groups, std::uint32_t* found) {
  std::uint16_t places[SelectedRows::kMost], fresh[SelectedRows::kMost];
  if (!FindPlaces(rows, groups, places)) return false;
  const std::uint32_t* const known = groupOf.data();
  const std::size_t size = rows.Size();
#pragma GCC unroll 4
  for (std::size_t i = 0; i < size; ++i) found[i] = known[places[i]];
  if (AreAllKnown({found, size})) return true;
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    fresh[count] = i;
    count += found[i] == kUnknown;
  }
  FindGroups(rows, {fresh, count}, places, groups);
  // Several rows may share a new combination; each reads the group that FindGroups has just
  // entered.
  for (std::size_t i = 0; i < count; ++i) found[fresh[i]] = known[places[fresh[i]]];
  return true;
}

void CodeCounts::EndBlock() {
  for (std::size_t place = 0; place < counts.size(); ++place) {
    const std::uint32_t group = groupOf[place];
    // A counted combination has had its lookup, so kUnknown can't get past this test and inflate
    // the list. Rows without a group are dropped.
    if (counts[place] == 0 || group == kNoGroup) continue;
    if (group >= ofGroups.size()) ofGroups.resize(group + 1u);
    ofGroups[group] += counts[place];
  }
  int bits = 0;
  for (const Column& column : columns) bits += column.bits;
  const std::size_t size = bits > kMostBits ? 0 : std::size_t{1} << bits;
  counts.assign(size, 0);
  groupOf.assign(size, kUnknown);
}

}  // namespace zolt
