// Writes the keys of groups into rows that begin with their columns: a value and its text for each.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "groups/by_group.h"
#include "groups/period_start.h"
#include "tables/columns/row_layout.h"

namespace zolt {

struct RowOfGroup {
  GroupPlace group;
  double place;        // of its own, on an axis; missing: the label of its step
  const char* values;  // side by side, for which the texts of its keys stand; null: those of their levels
};

// Where the two columns of a key lie in such rows.
struct KeyFields {
  std::size_t value, text;  // offsets
  std::size_t width;        // of the text
};
std::vector<KeyFields> FieldsOfKeys(const RowLayout& layout, std::size_t keyCount);

class GroupKeyWriter {
 public:
  // All are the caller's. A column may have levels that know `smaller` values than those of the groups.
  GroupKeyWriter(std::span<const KeyColumn> itsKeys, std::span<const GroupKeys* const> itsPartitions,
                 std::span<const std::optional<Levels>> itsSmaller, const RowLayout& layout);

  // From now on dates are the beginnings of their periods.
  void StorePeriodStarts(const RowLayout& layout);

  // One column after the other: so the levels of many rows come from memory together.
  void Write(std::span<const RowOfGroup> groups, std::byte* rows) const;

 private:
  void CopyLevels(std::size_t column, std::span<const RowOfGroup> groups, char* row) const;
  void WriteEach(std::size_t column, std::span<const RowOfGroup> groups, char* row) const;

  const std::span<const KeyColumn> keys;
  const std::span<const GroupKeys* const> partitions;
  const std::span<const std::optional<Levels>> smaller;
  const std::size_t rowLength;
  const std::vector<KeyFields> fields;
  std::vector<std::vector<Levels::Arrays>> arrays;  // by column and partition; none of some columns
  std::vector<PeriodStart> starts;                  // by column
};

}  // namespace zolt
