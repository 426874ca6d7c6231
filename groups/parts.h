// What is kept for each group.
//
// Usually that is one small object a group, a Part:
//
//   struct Largest {
//     ValuePlace column;
//     double value = kMissing;
//     void AddRow(const SelectedRows& rows, std::size_t i);
//     void Merge(const Largest& other);
//   };
//
// or a statistic of numbers for each of some columns, such as SummaryStats, in ColumnsPerGroup. Whoever can
// do better with many rows at once writes a class with the functions of these two. To merge a part that has
// had no rows changes nothing.
#pragma once

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "groups/bytes.h"
#include "groups/keys.h"

namespace zolt {

// Whether parts may be merged in another order than that of their rows.
template <typename Parts>
concept TakesAnyOrder = requires {
  requires Parts::kTakesAnyOrder;
};

// Some keep each value by itself: then rows may as well wait as they are.
template <typename Parts>
bool KeepsValues(const Parts& parts) {
  if constexpr (requires { parts.KeepsValues(); }) return parts.KeepsValues();
  return false;
}

struct RowCount {
  static constexpr bool kTakesAnyOrder = true;
  double rows = 0;
  void AddRow(const SelectedRows&, std::size_t) { ++rows; }
  void AddRows(double count) { rows += count; }
  void Merge(const RowCount& other) { rows += other.rows; }
};

namespace parts {

// Plain objects travel as they are; others have Save and Merge for bytes, as for MergeObjects.
template <typename Part>
void Save(const Part& part, std::vector<std::byte>& bytes) {
  if constexpr (std::is_trivially_copyable_v<Part>) {
    Append(bytes, part);
  } else {
    const std::size_t begin = bytes.size();
    Append(bytes, std::uint64_t{0});
    part.Save(bytes);
    const std::uint64_t length = bytes.size() - begin - sizeof length;
    std::memcpy(&bytes[begin], &length, sizeof length);
  }
}

template <typename Part>
Status Merge(std::span<const std::byte>& bytes, Part& part) {
  if constexpr (std::is_trivially_copyable_v<Part>) {
    Part other = part;
    if (!TakeValue(bytes, other)) return ZOLT_E_INVALID_OPTION;
    part.Merge(other);
    return {};
  } else {
    std::uint64_t length;
    if (!TakeValue(bytes, length) || length > bytes.size()) return ZOLT_E_INVALID_OPTION;
    return part.Merge(TakeBytes(bytes, length));
  }
}

}  // namespace parts

template <typename Part>
class PartPerGroup {
 public:
  static constexpr bool kTakesAnyOrder = TakesAnyOrder<Part>;

  PartPerGroup(Part asItBegins = {}) : fresh(std::move(asItBegins)) {}

  std::size_t BytesPerGroup() const { return sizeof(Part); }
  void Grow(std::size_t groups) {
    AskForRoom(parts, groups);
    parts.resize(groups, fresh);
  }
  PartPerGroup Fresh() const { return {fresh}; }
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (groups[i] != kNoGroup) parts[groups[i]].AddRow(rows, i);
    }
  }
  // For parts that only count rows.
  void AddRows(std::uint32_t group, double count) requires requires(Part part) { part.AddRows(count); }
  { parts[group].AddRows(count); }
  void Merge(std::uint32_t mine, const PartPerGroup& other, std::uint32_t theirs) {
    parts[mine].Merge(other.parts[theirs]);
  }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const { parts::Save(parts[group], bytes); }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    return parts::Merge(bytes, parts[group]);
  }
  const Part& operator[](std::uint32_t group) const { return parts[group]; }
  Part& operator[](std::uint32_t group) { return parts[group]; }

 private:
  Part fresh;
  AreaVector<Part> parts;
};

// When only the keys count.
class KeysAlone {
 public:
  static constexpr bool kTakesAnyOrder = true;

  std::size_t BytesPerGroup() const { return 0; }
  void Grow(std::size_t) {}
  KeysAlone Fresh() const { return {}; }
  void Add(const SelectedRows&, const std::uint32_t*) {}
  void Merge(std::uint32_t, const KeysAlone&, std::uint32_t) {}
  void Save(std::uint32_t, std::vector<std::byte>&) const {}
  Status Merge(std::uint32_t, std::span<const std::byte>&) { return {}; }

  std::size_t KeptLength() const { return 0; }
  void Keep(const SelectedRows&, char* const*) const {}
  void AddKept(const char*, std::size_t, std::span<const std::uint32_t>) {}
};

// Texts have no number that could be added; they are 0 or missing.
void GatherValues(const SelectedRows& rows, const ValuePlace& column, double* values);
// The same as SelectedRows::Numbers gives them.
inline std::span<const double> ValuesOf(const SelectedRows& rows, const ValuePlace& column, double* room) {
  if (!column.isText) return rows.Numbers(column, room);
  GatherValues(rows, column, room);
  return {room, rows.Size()};
}
// Those of a row side by side, behind an offset in a place of its own.
void KeepValues(const SelectedRows& rows, std::span<const ValuePlace> columns, char* const* places,
                std::size_t offset = 0);
// Those of one column again, from places that are `stride` bytes apart: as many as there is room for.
inline std::span<const double> KeptValues(const char* first, std::size_t stride, std::span<double> room) {
  for (double& value : room) std::memcpy(&value, first, sizeof value), first += stride;
  return room;
}

template <typename Statistic>
class ColumnsPerGroup {
 public:
  static constexpr bool kTakesAnyOrder = true;

  ColumnsPerGroup(std::span<const ValuePlace> itsColumns) : columns(itsColumns) {}  // the caller's

  std::size_t BytesPerGroup() const { return columns.size() * sizeof(Statistic); }
  void Grow(std::size_t groups) {
    AskForRoom(statistics, groups * columns.size());
    statistics.resize(groups * columns.size());
  }
  // For those who know how many will come: else there is soon room for twice as many.
  void Reserve(std::size_t groups) {
    AskForRoom(statistics, groups * columns.size());
    statistics.reserve(groups * columns.size());
  }
  ColumnsPerGroup Fresh() const { return {columns}; }

  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    double room[SelectedRows::kMost];
    const bool isOnlyGroup = statistics.size() == columns.size() &&
                             std::all_of(groups, groups + rows.Size(), [](auto i) { return i == 0; });
    for (std::size_t column = 0; column < columns.size(); ++column) {
      const std::span<const double> values = ValuesOf(rows, columns[column], room);
      isOnlyGroup ? statistics[column].Add(values) : AddColumn(values, groups, column);
    }
  }

  // Rows that wait for those who have their groups: their values side by side, those of the next row `stride`
  // bytes further. Where most groups have few rows, this takes less room and time than statistics that would
  // have to be merged.
  std::size_t KeptLength() const { return columns.size() * sizeof(double); }
  void Keep(const SelectedRows& rows, char* const* places) const { KeepValues(rows, columns, places); }
  void AddKept(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    constexpr std::size_t kAhead = 8;
    for (std::size_t i = 0; i < groups.size(); ++i, rows += stride) {
      if (i + kAhead < groups.size()) __builtin_prefetch((*this)[groups[i + kAhead]].data(), 1);
      const char* at = rows;
      for (Statistic& statistic : (*this)[groups[i]]) {
        double value;
        std::memcpy(&value, at, sizeof value);
        statistic.Add(value);
        at += sizeof value;
      }
    }
  }
  void Merge(std::uint32_t mine, const ColumnsPerGroup& other, std::uint32_t theirs) {
    for (std::size_t i = 0; i < columns.size(); ++i) (*this)[mine][i].Merge(other[theirs][i]);
  }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    for (const Statistic& statistic : (*this)[group]) parts::Save(statistic, bytes);
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    for (Statistic& statistic : (*this)[group]) RETURN_IF_FAILED(parts::Merge(bytes, statistic));
    return {};
  }

  // Of a group, one a column.
  std::span<const Statistic> operator[](std::uint32_t group) const {
    return {statistics.data() + group * columns.size(), columns.size()};
  }
  std::span<Statistic> operator[](std::uint32_t group) {
    return {statistics.data() + group * columns.size(), columns.size()};
  }

 private:
  void AddColumn(std::span<const double> values, const std::uint32_t* groups, std::size_t column) {
    Statistic* const first = statistics.data();  // null while no row has a group
    const std::size_t stride = columns.size();
    if constexpr (requires { &Statistic::AddEach; }) {
      if (first) Statistic::AddEach(values, groups, first + column, stride);
    } else {
      for (std::size_t i = 0; i < values.size(); ++i) {
        if (groups[i] != kNoGroup) first[groups[i] * stride + column].Add(values[i]);
      }
    }
  }

  std::span<const ValuePlace> columns;
  AreaVector<Statistic> statistics;
};

}  // namespace zolt
