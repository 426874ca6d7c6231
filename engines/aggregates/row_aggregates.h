// Aggregate states of each row of a group, for running totals up to each row.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engines/aggregates/aggregates.h"
#include "groups/axis.h"
#include "groups/serialization.h"

namespace zolt {

// Gives every row that has a group a state of its own in `states`, numbered by `count` across all
// groups. The list of a group refers to these states by index. It is in order of arrival, not of
// time; place and number are kept for ordering it.
class RowAggregates {
 public:
  // A row with its own state.
  struct Row {
    double place;         // on the axis
    std::int64_t number;  // row number in the whole table
    std::uint32_t part;   // index in `states`
  };

  // `itsTime` is the column with the axis.
  RowAggregates(Aggregates itsStates, const KeyColumn& itsTime)
      : states(std::move(itsStates)), time(itsTime.place), axis(itsTime.axis) {}

  // Reckons with one row per group; further rows take more.
  std::size_t BytesPerGroup() const { return sizeof rows.front() + sizeof(Row) + states.BytesPerGroup(); }
  // Makes room for lists only. The states grow with the rows, not with the groups.
  void Grow(std::size_t groups) {
    CheckCapacity(rows, groups);
    rows.resize(groups);
  }
  RowAggregates Fresh() const {
    RowAggregates fresh(states.Fresh(), {.place = time});
    fresh.axis = axis;
    return fresh;
  }

  // Passes row indices to `states` where it expects groups. With 5 rows so far, groups {2, none,
  // 2} become {5, none, 6}, and `count` becomes 7.
  void Add(const SelectedRows& added, const std::uint32_t* groups) {
    double values[SelectedRows::kMost];
    std::uint32_t numbers[SelectedRows::kMost];
    added.Gather(time, values);
    for (std::size_t i = 0; i < added.Size(); ++i) {
      numbers[i] = kNoGroup;
      if (groups[i] != kNoGroup) {
        numbers[i] = AddRow(groups[i], axis->PlaceOf(values[i]), added.GlobalRowNumber(i));
      }
    }
    // The new indices need room before anything is added to them.
    states.Grow(count);
    states.Add(added, numbers);
  }
  // Rows are appended with new indices and never combined, even at the same place. `other` must be
  // another object, since its list is read while this one grows.
  void Merge(std::uint32_t mine, const RowAggregates& other, std::uint32_t theirs) {
    for (const Row& row : other.rows[theirs]) {
      const std::uint32_t part = AddRow(mine, row.place, row.number);
      states.Grow(count);
      states.Merge(part, other.states, row.part);
    }
  }
  // Writes the number of rows, then place, number and state of each; Merge reads them in this
  // order.
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    Append(bytes, std::uint64_t{rows[group].size()});
    for (const Row& row : rows[group]) {
      Append(bytes, row.place);
      Append(bytes, row.number);
      states.Save(row.part, bytes);
    }
  }
  // After an error, the rows read so far remain in the group.
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    std::uint64_t left;
    if (!TakeValue(bytes, left)) return ZOLT_E_INVALID_OPTION;
    for (; left > 0; --left) {
      double place;
      std::int64_t number;
      if (!TakeValue(bytes, place) || !TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
      const std::uint32_t part = AddRow(group, place, number);
      states.Grow(count);
      RETURN_IF_FAILED(states.Merge(part, bytes));
    }
    return {};
  }
  const std::vector<Row>& operator[](std::uint32_t group) const { return rows[group]; }

  std::size_t Count() const { return count; }
  Aggregates states;

 private:
  // The group must exist already. Callers grow `states` to `count` before they use the returned
  // index.
  std::uint32_t AddRow(std::uint32_t group, double place, std::int64_t number) {
    rows[group].push_back({place, number, count});
    return count++;
  }

  ValueLocation time;
  std::shared_ptr<const Axis> axis;
  // Number of rows in all lists, and the index of the next one.
  std::uint32_t count = 0;
  std::vector<std::vector<Row>> rows;  // by group
};

}  // namespace zolt
