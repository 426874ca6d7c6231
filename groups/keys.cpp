/*
 * Numbers combinations of key values. A lookup turns each column's value into a level, then finds
 * the number of the row of levels, through a small direct table if it fits and otherwise through
 * the hash table in `combinations`; a single column skips this, since its levels are the groups.
 * Groups can also refer to levels shared between partitions, which lookups by value first replace
 * with own ones. `levels` and `byColumn` are scratch buffers, so an object serves one lookup at a
 * time.
 */
#include "groups/keys.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "groups/serialization.h"
#include "host/api/interruption.h"

namespace zolt {

// Column i takes the bits from shifts[i] up to shifts[i + 1]. With 5 and 100 levels the widths are
// 3 and 7 bits, the shifts 0, 3 and 10, and the table has 1024 entries. Nothing is rebuilt until a
// column outgrows its bits.
bool CombinationTable::HasRoom(std::span<const Levels> columns) {
  const auto bitsOf = [&](std::size_t column) {
    return static_cast<int>(std::bit_width(columns[column].Size()));
  };
  bool fits = !shifts.empty();
  for (std::size_t i = 0; fits && i < columns.size(); ++i) {
    fits = bitsOf(i) <= shifts[i + 1] - shifts[i];
  }
  if (fits) return !groups.empty();
  shifts.assign(1, 0);
  for (std::size_t i = 0; i < columns.size(); ++i) shifts.push_back(shifts.back() + bitsOf(i));
  // Old entries lie at places of the former layout, so all start again as unknown and are filled
  // from `combinations` on demand. Beyond kMostBits the table stays empty.
  groups.clear();
  if (shifts.back() <= kMostBits) groups.resize(std::size_t{1} << shifts.back(), kUnknown);
  return !groups.empty();
}

// Without columns the scratch buffer still gets room, so that AddGroup has an address to pass for
// its key of length zero.
GroupKeys::GroupKeys(std::span<const KeyColumn> keyColumns)
    : columns(keyColumns.begin(), keyColumns.end()),
      hidesValues(keyColumns.size() > 1 && std::ranges::any_of(keyColumns, &KeyColumn::HidesValue)),
      combinations(keyColumns.size() * sizeof(std::uint32_t)),
      levels(std::max(keyColumns.size(), std::size_t{1}) * SelectedRows::kMost) {}

GroupKeys::GroupKeys(std::vector<Levels> own, SharedLevels itsShared, std::vector<LevelOrder> itsOrder)
    : columns(std::move(own)),
      shared(std::move(itsShared)),
      order(std::move(itsOrder)),
      hidesValues(false),  // lookups switch to own levels first
      combinations(columns.size() * sizeof(std::uint32_t)) {}

GroupKeys GroupKeys::Fresh() const {
  std::vector<KeyColumn> keys;
  for (const Levels& each : columns) keys.push_back(each.Key());
  return GroupKeys(keys);
}

// Groups keep their numbers.
void GroupKeys::CopySharedLevels() {
  GroupKeys own = Fresh();
  // A fresh object numbers groups as they come, so taking them in ascending order keeps the
  // numbers.
  for (std::uint32_t group = 0; group < Size(); ++group) (void)own.Take(*this, group);
  *this = std::move(own);
}

void GroupKeys::Expect(std::size_t groups) {
  for (Levels& column : columns) column.Expect(groups / columns.size());
  if (columns.size() > 1) combinations.Reserve(groups);
}

std::size_t GroupKeys::Size() const {
  return columns.size() == 1 ? columns[0].Size() : std::max(combinations.Size(), listed.size());
}

void GroupKeys::Find(const SelectedRows& rows, std::uint32_t* groups) {
  // Shared groups may be stored as packed words, while the code below writes one 32-bit level per
  // column, so the switch must come first.
  Own();
  const std::size_t width = columns.size(), count = rows.Size();
  if (width == 1) return columns[0].Find(rows, groups);
  if (width == 0) return void(std::fill_n(groups, count, AddGroup()));
  if (hidesValues && FindComplete(rows, groups)) return;
  FindCombined(rows, groups);
}

bool GroupKeys::FindComplete(const SelectedRows& rows, std::uint32_t* groups) {
  bool isMissing[SelectedRows::kMost] = {};
  for (Levels& column : columns) column.FindMissing(rows, isMissing);
  std::uint16_t whole[SelectedRows::kMost], buffer[SelectedRows::kMost];
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    // Written for each row but kept only if the count advances, which saves a branch. If row 2 of
    // rows 0 to 3 misses a key, `whole` holds 0, 1, 3 and found[2] goes to groups[3].
    whole[count] = i;
    count += !isMissing[i];
  }
  if (count == rows.Size()) return false;
  std::uint32_t found[SelectedRows::kMost];
  if (count > 0) FindCombined(rows.Choose({whole, count}, buffer), found);
  std::fill_n(groups, rows.Size(), kNoGroup);
  for (std::size_t i = 0; i < count; ++i) groups[whole[i]] = found[i];
  return true;
}

void GroupKeys::FindCombined(const SelectedRows& rows, std::uint32_t* groups) {
  const std::size_t width = columns.size(), count = rows.Size();
  byColumn.resize(width * SelectedRows::kMost);
  for (std::size_t column = 0; column < width; ++column) {
    columns[column].Find(rows, &byColumn[column * SelectedRows::kMost]);
  }
  // Has to follow the lookups above, as these may add levels that need more bits in the table.
  if (table.HasRoom(columns)) return FindInTable(count, groups);
  for (std::size_t column = 0; column < width; ++column) {
    const std::uint32_t* const mine = &byColumn[column * SelectedRows::kMost];
    for (std::size_t i = 0; i < count; ++i) levels[i * width + column] = mine[i];
  }
  Combine(count, groups);
}

void GroupKeys::FindInTable(std::size_t rows, std::uint32_t* groups) {
  std::uint32_t places[SelectedRows::kMost] = {};
  for (std::size_t column = 0; column < columns.size(); ++column) {
    table.AddColumn(column, std::span(byColumn).subspan(column * SelectedRows::kMost, rows), places);
  }
  if (table.Find(std::span(places).first(rows), groups)) return;
  for (std::size_t i = 0; i < rows; ++i) {
    // Read again, since an earlier row of this batch may have just added the same combination.
    groups[i] = table[places[i]];
    if (groups[i] != table.kUnknown) continue;
    for (std::size_t column = 0; column < columns.size(); ++column) {
      levels[column] = byColumn[column * SelectedRows::kMost + i];
    }
    Combine(1, &groups[i]);
    // This also stores kNoGroup for a combination with a missing level, so the table settles the
    // next such row.
    table[places[i]] = groups[i];
  }
}

// The last column gets the lowest bits: 5 and 100 levels give {10, 7, 0}, where the first entry is
// the total.
std::vector<int> GroupKeys::ShiftsOfLevels() const {
  constexpr int kWord = 63;  // the 64th bit would allow shifts by the full width
  std::vector<int> all(columns.size() + 1);
  for (std::size_t i = columns.size(); i-- > 0;)
    all[i] = all[i + 1] + static_cast<int>(std::bit_width(Column(i).Size()));
  return all.front() > kWord ? std::vector<int>() : all;
}

bool GroupKeys::Pack() {
  const std::size_t width = columns.size(), size = combinations.Size();
  const auto bitsOf = [&](std::size_t column) {
    return static_cast<int>(std::bit_width((*shared)[column].Size()));
  };
  bool fits = !shifts.empty();
  for (std::size_t i = 0; fits && i < width; ++i) fits = bitsOf(i) <= shifts[i] - shifts[i + 1];
  // Groups once stored unpacked stay so; packing is tried anew only while there are none.
  if (fits || (shifts.empty() && size > 0)) return fits;

  std::vector<int> wider = ShiftsOfLevels();
  Numbering all(wider.empty() ? width * sizeof(std::uint32_t) : sizeof(std::uint64_t));
  // Level still decodes with the old `shifts`, so both members are replaced only after the loop.
  // Adding in ascending order keeps the numbers.
  for (std::uint32_t group = 0; group < size; ++group) {
    std::uint64_t word = 0;
    for (std::size_t i = 0; i < width; ++i) {
      levels[i] = Level(group, i);
      if (!wider.empty()) word |= std::uint64_t{levels[i]} << wider[i + 1];
    }
    (void)all.FindOrAdd(wider.empty() ? reinterpret_cast<const char*>(levels.data())
                                      : reinterpret_cast<const char*>(&word));
  }
  combinations = std::move(all);
  shifts = std::move(wider);
  return !shifts.empty();
}

// Works through the sample rows in batches of kMost. If levels fit a word, each row stores its
// group's word at the group's place, in any order. Otherwise a group is appended only when its
// number is the next one, so the first rows of groups must come in ascending order.
void GroupKeys::List(std::size_t count, std::span<const std::uint32_t> ofRows, const ReadLevels& read) {
  const std::size_t width = columns.size();
  shifts = ShiftsOfLevels();
  CheckCapacity(listed, count);
  shifts.empty() ? levels.resize(width * SelectedRows::kMost) : listed.resize(count);
  std::uint64_t some[SelectedRows::kMost], words[SelectedRows::kMost];
  for (std::size_t first = 0, rows; first < ofRows.size(); first += rows) {
    rows = std::min(std::size(some), ofRows.size() - first);
    std::fill_n(words, rows, std::uint64_t{0});
    for (std::size_t column = 0; column < width; ++column) {
      read(column, first, {some, rows});
      if (shifts.empty()) {
        for (std::size_t i = 0; i < rows; ++i)
          levels[i * width + column] = static_cast<std::uint32_t>(some[i]);
      } else {
        const int shift = shifts[column + 1];
        for (std::size_t i = 0; i < rows; ++i) words[i] |= some[i] << shift;
      }
    }
    for (std::size_t i = 0; i < rows; ++i) {
      if (!shifts.empty()) {
        listed[ofRows[first + i]] = words[i];
      } else if (ofRows[first + i] == combinations.Size()) {
        combinations.List(reinterpret_cast<const char*>(&levels[i * width]));
      }
    }
  }
}

void GroupKeys::FindWords(std::span<const std::uint64_t> words, std::uint32_t* groups) {
  const auto keyOf = [&](std::size_t i) { return reinterpret_cast<const char*>(&words[i]); };
  if (combinations.FindMany(words.size(), keyOf, groups)) return;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (groups[i] == kNoGroup) groups[i] = combinations.FindOrAdd(keyOf(i));
  }
}

// After FindMany, kNoGroup means either a new combination or a missing level. Only the former is
// added; a row with kNone in some column keeps kNoGroup.
void GroupKeys::Combine(std::size_t count, std::uint32_t* groups) {
  const std::size_t width = columns.size();
  const auto keyOf = [&](std::size_t i) { return reinterpret_cast<const char*>(&levels[i * width]); };
  if (combinations.FindMany(count, keyOf, groups)) return;
  for (std::size_t i = 0; i < count; ++i) {
    if (groups[i] != kNoGroup) continue;
    const std::uint32_t* const first = &levels[i * width];
    if (std::find(first, first + width, Numbering::kNone) == first + width) {
      groups[i] = combinations.FindOrAdd(keyOf(i));
    }
  }
}

std::uint32_t GroupKeys::Take(const GroupKeys& other, std::uint32_t group) {
  Own();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    levels[i] = columns[i].Take(other.Column(i), other.Level(group, i));
  }
  return AddGroup();
}

bool GroupKeys::TakeExact(const GroupKeys& values) {
  if (values.shared) return false;  // shared levels are converted once for all partitions
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (!columns[i].TakeExact(values.Column(i))) return false;
  }
  // Combinations consist of level numbers, so they can be copied as they are once each column has
  // kept its numbers.
  combinations = values.combinations;
  return true;
}

std::uint32_t GroupKeys::AtStep(std::uint32_t group, double step) {
  Own();
  const std::size_t last = columns.size() - 1;
  for (std::size_t i = 0; i < last; ++i) levels[i] = Level(group, i);
  const char* const bytes = reinterpret_cast<const char*>(&step);
  levels[last] = columns[last].Add(bytes, bytes);
  return AddGroup();
}

// Skipping axes keeps all steps of a group together. PlaceOf scales the upper half of the hash, so
// 0x80000000 there gives partition 8 of 16.
std::size_t GroupKeys::PartitionOf(std::uint32_t group, std::size_t columnCount,
                                   std::size_t partitions) const {
  std::uint64_t hash = 0;
  for (std::size_t i = 0; i < columnCount; ++i) {
    if (!columns[i].Key().axis) hash = Column(i).AddToHash(Column(i).Identity(Level(group, i)), hash);
  }
  return PlaceOf(hash, partitions);
}

std::size_t GroupKeys::PartitionOf(const GroupKeys& other, std::uint32_t group, std::size_t partitions) {
  std::uint64_t hash = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].Key().axis) continue;
    hash = columns[i].AddToHash(columns[i].IdentityOf(other.Column(i), other.Level(group, i)), hash);
  }
  return PlaceOf(hash, partitions);
}

bool GroupKeys::CanBuffer() const {
  // all_of is true for an empty list, hence the first test: without columns there is no key to
  // buffer.
  return !columns.empty() && std::ranges::all_of(columns, &Levels::CanCopy);
}

std::size_t GroupKeys::CopiedLength() const {
  std::size_t length = 0;
  for (const Levels& column : columns) length += column.RawLength();
  return length;
}

void GroupKeys::Copy(const SelectedRows& rows, char** places) const {
  for (const Levels& column : columns) {
    column.Copy(rows, places);
    // The next column's bytes go right behind, the layout that HashOfCopied and FindCopied step
    // through. Columns of 8 and 4 bytes make a key of 12.
    for (std::size_t i = 0; i < rows.Size(); ++i) places[i] += column.RawLength();
  }
}

void GroupKeys::FindPartitions(const SelectedRows& rows, std::size_t partitions,
                               std::uint16_t* ofRows) const {
  std::uint64_t hashes[SelectedRows::kMost] = {};
  bool isMissing[SelectedRows::kMost] = {};
  for (const Levels& column : columns) column.AddToHashes(rows, hashes, isMissing);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    ofRows[i] = isMissing[i] ? kNoPartition : PlaceOf(hashes[i], partitions);
  }
}

std::uint64_t GroupKeys::HashOfCopied(const char* key) const {
  std::uint64_t hash = 0;
  for (const Levels& column : columns) {
    hash = JoinHashes(hash, HashOfKey({key, column.RawLength()}, 0));
    key += column.RawLength();
  }
  return hash;
}

// `groups` first serves as a buffer for each column's levels. `keys` moves on to the next column
// while the stride stays that of whole keys; `count` must not exceed kMost, for which `levels` has
// room.
void GroupKeys::FindCopied(const char* keys, std::size_t stride, std::size_t count, std::uint32_t* groups) {
  Own();
  const std::size_t width = columns.size();
  if (width == 1) return columns[0].FindCopied(keys, stride, count, groups);
  for (std::size_t column = 0; column < width; ++column) {
    columns[column].FindCopied(keys, stride, count, groups);
    keys += columns[column].RawLength();
    for (std::size_t i = 0; i < count; ++i) levels[i * width + column] = groups[i];
  }
  Combine(count, groups);
}

void GroupKeys::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  for (std::size_t i = 0; i < columns.size(); ++i) {
    Column(i).Save(Level(group, i), bytes);
  }
}

// Reads columns in the order in which Save writes them. The first one without a level ends the
// call before a combination is added, though earlier columns have already been loaded.
std::uint32_t GroupKeys::Load(std::span<const std::byte>& bytes) {
  Own();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    levels[i] = columns[i].Load(bytes);
    if (levels[i] == Numbering::kNone) return kNoGroup;
  }
  return AddGroup();
}

}  // namespace zolt
