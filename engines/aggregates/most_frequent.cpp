/*
 * Finds a mode by grouping all rows by value and counting each group. FindIn picks the best value
 * of each partition, and MostFrequent::Merge reduces these to one, first within a process and then
 * across processes. The numbers of distinct values are added up on the way, which is right only
 * because no value is in two partitions.
 */
#include "engines/aggregates/most_frequent.h"

#include <algorithm>

#include "groups/scan_groups.h"
#include "host/api/language.h"
#include "runtime/util/number_order.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Number of occurrences of each value, as aggregate states.
class OccurrenceCounts {
 public:
  // Adding up counts gives the same result in any order.
  static constexpr bool kTakesAnyOrder = true;

  std::size_t BytesPerGroup() const { return sizeof(double); }
  void Grow(std::size_t values) {
    CheckCapacity(times, values);
    times.resize(values);
  }
  OccurrenceCounts Fresh() const { return {}; }
  // Rows without a group are skipped here. AddBuffered has no such check, so each of its indices
  // must be that of a group.
  void Add(const SelectedRows& rows, const std::uint32_t* values) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (values[i] != kNoGroup) ++times[values[i]];
    }
  }
  // A count needs nothing of a row but its group, so no bytes are buffered.
  std::size_t BufferedLength() const { return 0; }
  void BufferRows(const SelectedRows&, char* const*) const {}
  void AddBuffered(const char*, std::size_t, std::span<const std::uint32_t> values) {
    for (const std::uint32_t value : values) ++times[value];
  }
  void Merge(std::uint32_t mine, const OccurrenceCounts& other, std::uint32_t theirs) {
    times[mine] += other.times[theirs];
  }
  void Save(std::uint32_t value, std::vector<std::byte>& bytes) const { Append(bytes, times[value]); }
  // Takes its eight bytes off the front of `bytes`, so that the next state can be read from there.
  // Too few bytes are an error.
  Status Merge(std::uint32_t value, std::span<const std::byte>& bytes) {
    double theirs;
    if (!TakeValue(bytes, theirs)) return ZOLT_E_INVALID_OPTION;
    times[value] += theirs;
    return {};
  }
  double operator[](std::uint32_t value) const { return times[value]; }

 private:
  AreaVector<double> times;
};

// Finds the mode among the values of a partition.
MostFrequent FindIn(const GroupedStates<OccurrenceCounts>& values, bool areTexts) {
  const auto& [keys, times] = values;
  MostFrequent best;
  Effort effort;
  for (std::uint32_t value = 0; value < keys.Size(); ++value) {
    effort.Spend(1);
    // Equal counts must go on to Merge, which settles ties. With counts 3, 5 and 5, the second
    // value replaces the first, and the third wins only if it is smaller than the second.
    if (times[value] < best.times) continue;
    MostFrequent next{.times = times[value]};
    const std::uint32_t level = keys.Level(value, 0);
    areTexts ? void(next.text = keys.Text(value, 0)) : void(next.number = keys.Column(0).Number(level));
    best.Merge(next);
  }
  // Set last: the candidates carry 0 values, so merging them has counted nothing.
  best.values = static_cast<double>(keys.Size());
  return best;
}

}  // namespace

void MostFrequent::Merge(const MostFrequent& other) {
  // Added up first, because the assignment below overwrites `values` as well.
  const double all = values + other.values;
  const int order = CompareDoubleFuzzy(other.number, number);
  const bool isSmaller = order < 0 || (order == 0 && CompareBytes(other.text, text) < 0);
  if (other.times > times || (other.times == times && isSmaller)) *this = other;
  values = all;
}
void MostFrequent::Save(std::vector<std::byte>& bytes) const {
  for (const double each : {values, times, number}) Append(bytes, each);
  // The text has no length of its own and must stay last: reading takes all remaining bytes for
  // it.
  Append(bytes, std::string_view(text));
}
Status MostFrequent::Merge(std::span<const std::byte> bytes) {
  MostFrequent other;
  for (double* const each : {&other.values, &other.times, &other.number}) {
    if (!TakeValue(bytes, *each)) return ZOLT_E_INVALID_OPTION;
  }
  other.text.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  Merge(other);
  return {};
}

// `found` must come in empty, as the partitions are merged into what it already has.
Status FindMostFrequent(RequestContext& ccx, const FormattedColumn& column, MostFrequent& found) {
  GroupBy byValue;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return byValue.AddValues(ccx, ccx.visible, column); }));
  Groups<OccurrenceCounts> values;
  RETURN_IF_FAILED(ScanGroups(ccx, ccx.visible, byValue, OccurrenceCounts(), values, GroupsAt::Owners));
  const bool areTexts = !byValue.keys[0].byValue || byValue.keys[0].place.isText;
  constexpr std::size_t kWorthAThread = 4096;
  std::vector<MostFrequent> ofPartitions(values.partitions.size());
  const auto find = [&](std::size_t i) {
    // Each job writes only to its own slot, so no lock is needed. Merging waits until all jobs are
    // done.
    ofPartitions[i] = FindIn(values.partitions[i], areTexts);
    return Status();
  };
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return RunJobs(ccx.Threads(), ofPartitions.size(), values.Size() / kWorthAThread, find); }));
  for (const MostFrequent& each : ofPartitions) found.Merge(each);
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), found));
  // Only the last process goes into the broadcast with a result; the others drop their partial
  // ones.
  if (ccx.Grid().Rank() < ccx.Grid().Size() - 1) found = {};
  return BroadcastObject(ccx.Grid(), found);
}

}  // namespace zolt
