#include "engines/aggregates/value_tally.h"

#include "groups/scan_groups.h"
#include "runtime/util/number_order.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

ValueTally TallyOf(const ByGroup<PartPerGroup<RowCount>>& values, bool areTexts) {
  const auto& [keys, counts] = values;
  ValueTally all;
  Effort effort;
  for (std::uint32_t value = 0; value < keys.Size(); ++value) {
    effort.Spend(2);
    const std::uint32_t level = keys.Level(value, 0);
    if (keys.Column(0).IsMissingLevel(level)) {
      ++all.missing;
      continue;
    }
    ValueTally one{.present = 1, .times = counts[value].rows};
    areTexts ? void(one.text = keys.Text(value, 0)) : void(one.number = keys.Column(0).Number(level));
    all.Merge(one);
  }
  return all;
}

}  // namespace

void ValueTally::Merge(const ValueTally& other) {
  const int order = CompareDoubleFuzzy(other.number, number);
  const bool isSmaller = order < 0 || (order == 0 && other.text < text);
  if (other.times > times || (other.times == times && isSmaller)) {
    times = other.times;
    number = other.number;
    text = other.text;
  }
  present += other.present;
  missing += other.missing;
}
void ValueTally::Save(std::vector<std::byte>& bytes) const {
  for (const double each : {present, missing, times, number}) Append(bytes, each);
  Append(bytes, std::string_view(text));
}
Status ValueTally::Merge(std::span<const std::byte> bytes) {
  ValueTally other;
  for (double* const each : {&other.present, &other.missing, &other.times, &other.number}) {
    if (!TakeValue(bytes, *each)) return ZOLT_E_INVALID_OPTION;
  }
  other.text.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  Merge(other);
  return {};
}

Status TallyValues(RequestContext& ccx, const FormattedColumn& column, bool keepsMissing, ValueTally& found) {
  using Values = PartPerGroup<RowCount>;
  GroupBy byValue;
  byValue.options.keepsMissing = keepsMissing;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return byValue.AddValues(ccx, ccx.work, column); }));
  Groups<Values> values;
  RETURN_IF_FAILED(ScanGroups(ccx, ccx.work, byValue, Values(), values, GroupsAt::TheirOwner));
  const bool areTexts = !byValue.keys[0].byValue || byValue.keys[0].place.isText;
  constexpr std::size_t kWorthAWorker = 4096;
  std::vector<ValueTally> tallies(values.partitions.size());
  const auto tally = [&](std::size_t i) {
    tallies[i] = TallyOf(values.partitions[i], areTexts);
    return Status();
  };
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return RunJobs(ccx.Workers(), tallies.size(), values.Size() / kWorthAWorker, tally); }));
  for (const ValueTally& each : tallies) found.Merge(each);
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), found));
  if (ccx.Grid().Rank() < ccx.Grid().Size() - 1) found = {};
  return ShareObject(ccx.Grid(), found);
}

}  // namespace zolt
