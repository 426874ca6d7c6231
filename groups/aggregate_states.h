// Aggregate states of groups.
//
// Usually there is a small object for each group, the state:
//
//   struct Largest {
//     ValueLocation column;
//     double value = kMissing;
//     void AddRow(const SelectedRows& rows, std::size_t i);
//     void Merge(const Largest& other);
//   };
//
// or a statistic such as SummaryStats for each of some columns, in ColumnsPerGroup. A class with the
// functions of StatePerGroup or ColumnsPerGroup can process many rows at once more efficiently. Merging a
// state without rows must have no effect.
#pragma once

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "groups/keys.h"
#include "groups/serialization.h"

namespace zolt {

// Whether states may be merged in any order, not only in the order of their rows.
template <typename States>
concept TakesAnyOrder = requires {
  requires States::kTakesAnyOrder;
};

// Whether states store each value separately; then buffering rows needs no more memory than aggregating them.
template <typename States>
bool StoresValues(const States& states) {
  if constexpr (requires { states.StoresValues(); }) return states.StoresValues();
  return false;
}

// Counts the rows of a group.
struct RowCount {
  static constexpr bool kTakesAnyOrder = true;
  double rows = 0;
  void AddRow(const SelectedRows&, std::size_t) { ++rows; }
  void AddRows(double count) { rows += count; }
  void Merge(const RowCount& other) { rows += other.rows; }
};

namespace states {

// Serialization: plain objects are copied; other types must have Save and Merge as for MergeObjects.
template <typename State>
void Save(const State& part, std::vector<std::byte>& bytes) {
  if constexpr (std::is_trivially_copyable_v<State>) {
    Append(bytes, part);
  } else {
    const std::size_t begin = bytes.size();
    Append(bytes, std::uint64_t{0});
    part.Save(bytes);
    const std::uint64_t length = bytes.size() - begin - sizeof length;
    std::memcpy(&bytes[begin], &length, sizeof length);
  }
}

template <typename State>
Status Merge(std::span<const std::byte>& bytes, State& part) {
  if constexpr (std::is_trivially_copyable_v<State>) {
    State other = part;
    if (!TakeValue(bytes, other)) return ZOLT_E_INVALID_OPTION;
    part.Merge(other);
    return {};
  } else {
    std::uint64_t length;
    if (!TakeValue(bytes, length) || length > bytes.size()) return ZOLT_E_INVALID_OPTION;
    return part.Merge(TakeBytes(bytes, length));
  }
}

}  // namespace states

// One object of type State for each group.
template <typename State>
class StatePerGroup {
 public:
  static constexpr bool kTakesAnyOrder = TakesAnyOrder<State>;

  StatePerGroup(State initialState = {}) : fresh(std::move(initialState)) {}

  std::size_t BytesPerGroup() const { return sizeof(State); }
  void Grow(std::size_t groups) {
    CheckCapacity(states, groups);
    states.resize(groups, fresh);
  }
  StatePerGroup Fresh() const { return {fresh}; }  // the same without groups
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (groups[i] != kNoGroup) states[groups[i]].AddRow(rows, i);
    }
  }
  // For states that only count rows.
  void AddRows(std::uint32_t group, double count) requires requires(State part) { part.AddRows(count); }
  { states[group].AddRows(count); }
  void Merge(std::uint32_t mine, const StatePerGroup& other, std::uint32_t theirs) {
    states[mine].Merge(other.states[theirs]);
  }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const { states::Save(states[group], bytes); }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    return states::Merge(bytes, states[group]);
  }
  const State& operator[](std::uint32_t group) const { return states[group]; }
  State& operator[](std::uint32_t group) { return states[group]; }

 private:
  State fresh;  // initial state of each group
  AreaVector<State> states;
};

// For groupings without aggregates.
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

  std::size_t BufferedLength() const { return 0; }
  void BufferRows(const SelectedRows&, char* const*) const {}
  void AddBuffered(const char*, std::size_t, std::span<const std::uint32_t>) {}
};

// The values of a numeric column. Texts are 0, or missing if they are blank.
void GatherValues(const SelectedRows& rows, const ValueLocation& column, double* values);
// The same without copying if possible, like SelectedRows::Numbers.
inline std::span<const double> ValuesOf(const SelectedRows& rows, const ValueLocation& column,
                                        double* buffer) {
  if (!column.isText) return rows.Numbers(column, buffer);
  GatherValues(rows, column, buffer);
  return {buffer, rows.Size()};
}
// Appends the values of each row to its buffer, after `offset` bytes.
void BufferValues(const SelectedRows& rows, std::span<const ValueLocation> columns, char* const* places,
                  std::size_t offset = 0);
// Reads buffered values of one column, `stride` bytes apart, until `buffer` is full.
inline std::span<const double> BufferedValues(const char* first, std::size_t stride,
                                              std::span<double> buffer) {
  for (double& value : buffer) std::memcpy(&value, first, sizeof value), first += stride;
  return buffer;
}

// One object of type Statistic for each group and column.
template <typename Statistic>
class ColumnsPerGroup {
 public:
  static constexpr bool kTakesAnyOrder = true;

  ColumnsPerGroup(std::span<const ValueLocation> itsColumns) : columns(itsColumns) {}  // owned by the caller

  std::size_t BytesPerGroup() const { return columns.size() * sizeof(Statistic); }
  void Grow(std::size_t groups) {
    CheckCapacity(statistics, groups * columns.size());
    statistics.resize(groups * columns.size());
  }
  // Avoids overallocation if the number of groups is known.
  void Reserve(std::size_t groups) { ReserveMemory(statistics, groups * columns.size()); }
  ColumnsPerGroup Fresh() const { return {columns}; }

  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    double buffer[SelectedRows::kMost];
    const bool isOnlyGroup = statistics.size() == columns.size() &&
                             std::all_of(groups, groups + rows.Size(), [](auto i) { return i == 0; });
    for (std::size_t column = 0; column < columns.size(); ++column) {
      const std::span<const double> values = ValuesOf(rows, columns[column], buffer);
      isOnlyGroup ? statistics[column].Add(values) : AddColumn(values, groups, column);
    }
  }

  // Buffered rows, which are added when their groups are known: the values of a row are adjacent, those of
  // the next row `stride` bytes further. If most groups have few rows, this takes less memory and time than
  // merging statistics.
  std::size_t BufferedLength() const { return columns.size() * sizeof(double); }
  void BufferRows(const SelectedRows& rows, char* const* places) const {
    BufferValues(rows, columns, places);
  }
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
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
    for (const Statistic& statistic : (*this)[group]) states::Save(statistic, bytes);
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    for (Statistic& statistic : (*this)[group]) RETURN_IF_FAILED(states::Merge(bytes, statistic));
    return {};
  }

  // The statistics of a group, one per column.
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

  std::span<const ValueLocation> columns;
  AreaVector<Statistic> statistics;
};

}  // namespace zolt
