// Writes the keys of groups into result rows, which begin with two columns for each key: a value and its
// text.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "groups/group_by.h"
#include "groups/grouped_states.h"
#include "groups/period_start.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// A result row whose keys are to be written.
struct RowOfGroup {
  GroupPlace group;
  double place;        // its own value on an axis; missing: the label of its step
  const char* values;  // concatenated key values that the texts represent; null: the values of the levels
};

// Location of the two columns of a key in result rows.
struct KeyFields {
  std::size_t value, text;  // offsets
  std::size_t width;        // of the text column
};
std::vector<KeyFields> FieldsOfKeys(const RowLayout& layout, std::size_t keyCount);

// Writes the keys of many rows at once.
class GroupKeyWriter {
 public:
  // All arguments are owned by the caller. `itsSmaller` may contain, for each column, levels that know
  // smaller values than those of the groups.
  GroupKeyWriter(std::span<const KeyColumn> itsKeys, std::span<const GroupKeys* const> itsPartitions,
                 std::span<const std::optional<Levels>> itsSmaller, const RowLayout& layout);

  // From now on keys are stored as this client wants them: see PeriodStart.
  void StoreFor(const RequestContext& ccx, const GroupBy& groupBy);

  // Writes column by column, so that cache misses on the levels of many rows overlap.
  void Write(std::span<const RowOfGroup> groups, std::byte* rows) const;

 private:
  void CopyLevels(std::size_t column, std::span<const RowOfGroup> groups, char* row) const;
  void WriteEach(std::size_t column, std::span<const RowOfGroup> groups, char* row) const;

  const std::span<const KeyColumn> keys;
  const std::span<const GroupKeys* const> partitions;
  const std::span<const std::optional<Levels>> smaller;
  const std::size_t rowLength;
  const std::vector<KeyFields> fields;
  // By column and partition; empty for columns that can't be copied directly.
  std::vector<std::vector<Levels::Arrays>> arrays;
  std::vector<PeriodStart> starts;  // by column
  bool arePlain = false;            // see HasPlainKeys
};

}  // namespace zolt
