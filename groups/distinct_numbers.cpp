#include "groups/distinct_numbers.h"

#include <algorithm>
#include <bit>

#include "groups/rows_per_group.h"

namespace zolt {
namespace {

class NumbersPerGroup : public RowsPerGroup {
 public:
  explicit NumbersPerGroup(std::span<const Levels> itsColumns)  // the caller's, which tell what is the same
      : RowsPerGroup(itsColumns.size()), columns(itsColumns) {}

  NumbersPerGroup Fresh() const { return NumbersPerGroup(columns); }
  void Keep(const SelectedRows& rows, char* const* places) const {
    char* next[SelectedRows::kMost];
    std::copy_n(places, rows.Size(), next);
    for (const Levels& column : columns) {
      column.Copy(rows, next);
      for (char*& place : std::span(next, rows.Size())) place += sizeof(double);
    }
  }

  void Count(std::size_t groups, ColumnsPerGroup<ValueCounts>& counts) {
    FindRows(groups);
    counts.Grow(groups);
    Effort effort;
    std::vector<std::uint64_t> some;
    for (std::uint32_t group = 0; group < groups; ++group) {
      for (std::size_t column = 0; column < columns.size(); ++column) {
        ValueCounts& its = counts[group][column];
        some.clear();
        ForRows(group, [&](std::span<const double> numbers) {
          const bool isMissing = IsMissing(numbers[column]);
          its.missing += isMissing;
          if (!isMissing || columns[column].Key().keepsMissing)
            some.push_back(std::bit_cast<std::uint64_t>(numbers[column]));
        });
        effort.Spend(kOfGroup + some.size());
        std::ranges::sort(some);
        its.distinct = static_cast<double>(std::unique(some.begin(), some.end()) - some.begin());
      }
    }
  }

 private:
  static constexpr std::size_t kOfGroup = 10;  // of effort

  std::span<const Levels> columns;
};

// How many groups there may be, as some rows from all over the table tell. None where nobody looks, since
// these rows would have to be unpacked.
Status ForeseeGroups(const RowSource& source, std::span<const KeyColumn> columns, std::size_t& count) {
  constexpr std::size_t kSamples = 16;
  const std::vector<Share> pieces = CutForGroups(source);
  RowReader reader(source);
  GroupKeys keys(columns);
  std::size_t seen = 0;  // rows
  count = 0;
  for (std::size_t i = 0; i < kSamples; ++i) {
    const Share& piece = pieces[i * pieces.size() / kSamples];
    if (piece.empty() || piece.front().place->block->compressed) return {};
    RETURN_IF_FAILED(reader.Open(piece.front()));
    std::uint32_t groups[SelectedRows::kMost];
    const SelectedRows* const rows = reader.Next();
    if (!rows) continue;
    keys.Find(*rows, groups);
    seen += rows->Size();
  }
  count = LikelyCount(keys.Size(), seen);
  return {};
}

}  // namespace

Status HaveFewRows(RequestContext& ccx, const Work& work, const GroupBy& groupBy,
                   std::span<const KeyColumn> values, std::size_t leastGroups, bool& areFew) {
  constexpr std::size_t kFewRows = 8, kFewColumns = 4;  // which wait in memory together
  const auto isNumber = [](const KeyColumn& key) { return key.byValue && !key.place.isText; };
  areFew = false;
  if (groupBy.keys.empty() || groupBy.chosen) return {};
  if (values.empty() || values.size() > kFewColumns || !std::ranges::all_of(values, isNumber)) return {};
  RowSource source;
  RETURN_IF_FAILED(FindRows(ccx, work, source));
  const auto rows = static_cast<std::size_t>(source.file ? source.file->LocalRows() : 0);
  if (rows < leastGroups) return {};
  const std::vector<KeyColumn> byValue = KeysByValue(groupBy);
  std::size_t groups;
  RETURN_IF_FAILED(ForeseeGroups(source, byValue.empty() ? groupBy.keys : byValue, groups));
  areFew = groups >= leastGroups && rows <= groups * kFewRows;
  return {};
}

Status CountNumbers(RequestContext& ccx, const Work& work, std::span<const KeyColumn> values,
                    GroupBy& groupBy, const ColumnsPerGroup<ValueCounts>& fresh, DistinctGroups& groups) {
  const std::vector<Levels> columns(values.begin(), values.end());
  Groups<NumbersPerGroup> found;
  RETURN_IF_FAILED(ScanGroups(ccx, work, groupBy, NumbersPerGroup(columns), found, GroupsAt::TheirOwner));
  return Agreed(ccx, [&] {
    const std::size_t count = found.partitions.size();
    groups = DistinctGroups(groupBy.keys, fresh, count);
    return RunJobs(ccx.Workers(), count, count, [&](std::size_t i) {
      auto& [keys, rows] = found.partitions[i];
      rows.Count(keys.Size(), groups.partitions[i].parts);
      groups.partitions[i].keys = std::move(keys);
      rows = rows.Fresh();
      return Status();
    });
  });
}

}  // namespace zolt
