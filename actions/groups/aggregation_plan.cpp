#include "actions/groups/aggregation_plan.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "engines/values/min_max.h"
#include "groups/group_selection.h"
#include "host/api/messages.h"
#include "runtime/time/interval_types.h"
#include "runtime/util/number_order.h"
#include "tables/partition_keys.h"
#include "tables/row_order.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr double kUsualPercentile = 95;

Text Letter(std::int32_t unit) { return unit == 0 ? Text() : Text(1, static_cast<QJChar>(unit)); }

bool IsGiven(double value) { return !IsMissing(value); }

// Orders the ends of a range. An empty range gets the smallest possible length.
void PutInOrder(double& begin, double& end) {
  constexpr double kShortest = 1.110223024625157e-13;
  if (CompareDoubleFuzzy(end, begin) > 0) return;
  const bool isPoint = CompareDoubleFuzzy(end, begin) == 0;
  const double length = kShortest * std::max(std::abs(begin), std::abs(end));
  std::swap(begin, end);
  if (isPoint) end = begin + length;
}

// Resets the part of a bin if it isn't inside the bin.
void CheckPart(double& offset, double& width, double bin) {
  if (IsGiven(offset) && (!(offset > 0) || CompareDoubleFuzzy(offset, bin) > 0)) offset = kMissing;
  const double begin = IsGiven(offset) ? offset : 0;
  if (IsGiven(width) && (!(width > 0) || CompareDoubleFuzzy(begin + width, bin) > 0)) width = kMissing;
}

void CheckPercentiles(std::vector<double>& percentiles) {
  if (percentiles.empty()) percentiles = {kUsualPercentile};
  for (double& each : percentiles) {
    if (IsMissing(each) || CompareDoubleFuzzy(each, 0) < 0 || CompareDoubleFuzzy(each, 100) > 0) {
      each = kUsualPercentile;
    }
  }
}

// Texts and formatted numbers, which have no sum.
bool IsTextLike(const FormattedColumn& column) {
  return column.column->type != qjVar::kNumeric || !column.format.name.empty();
}

std::uint32_t UsualAggregator(std::uint32_t requested, bool isText) {
  const Aggregator* const known = FindAggregator(requested);
  if (requested == 0 || (isText && known && known->ofNumbers))
    return isText ? aggregator::n : aggregator::sum;
  return requested;
}

// These parameters are only logged.
void CheckComparison(AggregateItem& item, bool isText) {
  const Aggregator* const own = FindAggregator(item.aggregator);
  const bool isOfText = isText && own->GivesValue() && item.aggregator != aggregator::mode;
  if (isOfText || item.compAggregator == 0) {
    item.compAggregator = UsualAggregator(item.compAggregator, isOfText);
  }
  if (!isOfText && item.compAggregator == aggregator::percentile) item.compPercentiles = {kUsualPercentile};
}

void CheckMissingType(AggregateItem& item, bool isText) {
  const bool isKnown = item.missingType >= 0 && item.missingType <= item.kGivenMissing;
  const bool givesText = isText && FindAggregator(item.aggregator)->GivesValue();
  if (!isKnown || (givesText && (item.missingType == 1 || item.missingType == 3))) item.missingType = 0;
  if (item.missingType != item.kGivenMissing) return;
  if (!givesText) return item.missingText.clear();
  item.doubleMissingValue = kMissing;
  if (item.missingText.empty()) item.missingType = 0;
}

Status CheckItem(RequestContext& ccx, const AggregateQuery& query, const FormattedColumn& column,
                 AggregateItem& item) {
  const bool isText = IsTextLike(column);
  item.aggregator = UsualAggregator(item.aggregator, isText);
  const Aggregator* const aggregator = FindAggregator(item.aggregator);
  if (!aggregator) return ccx.journal->Report(ZOLT_E_UNKNOWN_STATISTIC);
  if (isText) {
    item.rangeLow = item.rangeHigh = item.threshold = kMissing;
  } else {
    for (Text& text : item.texts) text.clear();
  }
  if (CompareDoubleFuzzy(item.rangeLow, item.rangeHigh) > 0 && IsGiven(item.rangeHigh)) {
    std::swap(item.rangeLow, item.rangeHigh);
  }
  Text &low = item.texts[0], &high = item.texts[1];
  const std::size_t shorter = std::min(low.size(), high.size());
  if (low.compare(0, shorter, high, 0, shorter) > 0) std::swap(low, high);
  if (item.aggregator == aggregator::percentile) CheckPercentiles(item.percentiles);
  CheckMissingType(item, isText);
  if (aggregator->needs == Aggregator::Edge && query.edgeName.empty()) {
    return ccx.journal->Report(ZOLT_E_EDGE_ID_MISSING, {aggregator->name});
  }
  CheckComparison(item, isText);
  return {};
}

Status FindItems(RequestContext& ccx, AggregateQuery& query, AggregatePlan& plan) {
  std::vector<const qjVar*> columns;
  Text formats;
  if (query.itemCount <= 0) {
    columns = AllColumns(ccx);
    query.statistics.resize(columns.size());
    for (AggregateItem& item : query.statistics) item.rangeLow = item.rangeHigh = item.threshold = kMissing;
  }
  for (std::size_t i = columns.size(); i < query.statistics.size(); ++i) {
    const AggregateItem& item = query.statistics[i];
    const TextView name = TrimRight(FieldText(item.varName));
    if (name.empty()) return ZOLT_E_NAME_EMPTY;
    RETURN_IF_FAILED(FindColumn(ccx, name, columns.emplace_back()));
    (formats += TrimRight(FieldText(item.formatName))) += U'\0';
  }
  if (columns.empty()) return ZOLT_E_VAR_NAME_MISSING;
  plan.columns = FormatColumns(columns, formats, false);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    RETURN_IF_FAILED(CheckItem(ccx, query, plan.columns[i], query.statistics[i]));
  }
  return {};
}

void CheckSteps(AggregateQuery& query) {
  if (query.idVarName[0] == 0) {
    query.intervalShift = query.windowShift = 0;
    query.dateReference = query.dateReference2 = kMissing;
    query.aggregateFlags &= ~(query.kNoFilling | query.kOfTime | query.kWindowToDate | query.kEachRow);
    return;
  }
  if (query.alignType < 0 || query.alignType > 2) query.alignType = 1;
  const auto clear = [](auto&... fields) { ((fields = kMissing), ...); };
  if (query.intervalName[0] != 0) {
    query.aggregateFlags |= query.kOfTime;
    clear(query.binStart, query.binEnd, query.subBinOffset, query.subBinWidth, query.windowBinStart,
          query.windowBinEnd, query.windowSubBinOffset, query.windowSubBinWidth);
  } else {
    query.aggregateFlags &= ~query.kOfTime;
    query.subIntervalName[0] = query.windowIntervalName[0] = query.windowSubIntervalName[0] = 0;
    PutInOrder(query.binStart, query.binEnd);
    CheckPart(query.subBinOffset, query.subBinWidth, query.binEnd - query.binStart);
    if (IsMissing(query.windowBinStart) || IsMissing(query.windowBinEnd)) {
      clear(query.windowBinStart, query.windowBinEnd);
    } else {
      PutInOrder(query.windowBinStart, query.windowBinEnd);
      CheckPart(query.windowSubBinOffset, query.windowSubBinWidth, query.windowBinEnd - query.windowBinStart);
    }
  }
  const bool hasWindows = query.windowIntervalName[0] != 0 || IsGiven(query.windowBinStart);
  if (!hasWindows) query.windowShift = 0;
  if (!(query.aggregateFlags & query.kOfTime)) clear(query.dateReference, query.dateReference2);
  if (!(query.aggregateFlags & query.kWindowToDate)) clear(query.dateReference2);
  if (query.aggregateFlags & query.kEachRow) query.aggregateFlags |= query.kNoFilling;
}

// `steps` gets the options of a time axis.
Status MakeAxis(const AggregateQuery& query, double first, double last, TimeSteps& steps,
                std::shared_ptr<const Axis>& axis) {
  static constexpr Alignment kAlignments[] = {Alignment::Middle, Alignment::Beginning, Alignment::End};
  const Alignment label = kAlignments[query.alignType];
  if (!(query.aggregateFlags & query.kOfTime)) {
    if (IsMissing(query.binStart) || IsMissing(query.binEnd)) return ZOLT_E_BIN_INTERVAL;
    return MakeNumberAxis({.begin = query.binStart,
                           .end = query.binEnd,
                           .first = first,
                           .last = last,
                           .label = label,
                           .windowBegin = query.windowBinStart,
                           .windowEnd = query.windowBinEnd,
                           .binShift = query.intervalShift,
                           .windowShift = query.windowShift,
                           .partOffset = query.subBinOffset,
                           .partWidth = query.subBinWidth},
                          axis);
  }
  steps = {.first = first,
           .last = last,
           .label = label,
           .intervalShift = query.intervalShift,
           .windowShift = query.windowShift,
           .intervalToDate = query.dateReference,
           .windowToDate = query.dateReference2};
  RETURN_IF_FAILED(ParseInterval(FieldText(query.intervalName), steps.interval));
  RETURN_IF_FAILED(ParseInterval(FieldText(query.subIntervalName), steps.intervalUnit));
  RETURN_IF_FAILED(ParseInterval(FieldText(query.windowIntervalName), steps.window));
  RETURN_IF_FAILED(ParseInterval(FieldText(query.windowSubIntervalName), steps.windowUnit));
  return MakeTimeAxis(steps, axis);
}

// Returns whether the groups are the partitions of the table, and their rows are ordered by time.
bool IsInOrder(const ServerTable& table, const GroupBy& groupBy, const qjVar& time) {
  const std::vector<const qjVar*> keys = PartitionColumns(table);
  if (keys.empty() || keys.size() != groupBy.columns.size()) return false;
  const std::vector<FormattedColumn> own = FormatColumns(keys, {}, true);
  for (std::size_t i = 0; i < keys.size(); ++i) {
    const auto& [column, format] = groupBy.columns[i];
    const FormatRecord& its = own[i].format;
    const auto textOf = [](const FormatRecord& record) { return std::tie(record.name, record.w, record.d); };
    if (column != keys[i] || textOf(format) != textOf(its)) return false;
  }
  TextView order = table.orderBy;
  const auto [name, isDescending] = TakeOrderedName(order);
  // The request can have a column of its own with this name.
  const qjVar* const first = table.columns->FindName(name);
  return first && first->offset == time.offset && !isDescending && order.empty();
}

// Our own client gets groups as long as they have rows: what follows isn't known, such as the payments for
// claims of the last year. Other clients get all steps of the axis that windows reach.
void ChooseWindows(AggregateQuery& query, bool isInOrder, bool isGrouped, bool isOurClient, const Axis& axis,
                   AggregatePlan& plan) {
  std::uint32_t& flags = query.aggregateFlags;
  if (isInOrder) {
    flags |= query.kNoFilling;
    if (flags & (query.kOwnPlace | query.kWithoutRow)) flags |= query.kEachRow;
  } else {
    flags &= ~(query.kInOrder | query.kOwnPlace | query.kWithoutRow | query.kPartWindows);
  }
  if (flags & query.kNoFilling) plan.gaps = Gaps::Leave;
  const bool ofRows = (flags & query.kEachRow) != 0;
  const bool haveOwnRange = isOurClient && isGrouped && !isInOrder && !ofRows && plan.gaps == Gaps::Leave;
  plan.window = {.kind = ofRows && !isInOrder ? WindowRule::InStep : WindowRule::None,
                 .beginsWithSeries = isInOrder || haveOwnRange,
                 .endsWithSeries = haveOwnRange,
                 .withPartial = (flags & query.kPartWindows) != 0 || (ofRows && !isInOrder),
                 .withoutItself = (flags & query.kWithoutRow) != 0,
                 .leavesIncompleteOut = isOurClient};
  // Our own client requests running totals of all steps without specifying a window.
  if (axis.WindowLength() == 0 && !(isOurClient && flags & query.kWindowToDate)) return;
  plan.window.kind = flags & query.kWindowToDate ? WindowRule::ToDate : WindowRule::Moving;
}

Status AddSteps(RequestContext& ccx, AggregateQuery& query, GroupBy& groupBy, AggregatePlan& plan) {
  CheckSteps(query);
  const TextView format = TrimRight(FieldText(query.idFormatName));
  const TextView name = TrimRight(FieldText(query.idVarName));
  if (name.empty()) return format.empty() ? Status() : ZOLT_E_FORMATS_WITHOUT_NAMES;
  RETURN_IF_FAILED(FindNumericColumn(ccx, name, plan.time));
  double first = query.idStart, last = query.idEnd;
  RETURN_IF_FAILED(FindEnds(ccx, ccx.visible, *plan.time, first, last));
  if (IsMissing(first) || IsMissing(last)) return ccx.journal->Report(ZOLT_E_ID_VAR_EMPTY, {name});
  std::shared_ptr<const Axis> axis;
  TimeSteps steps;
  RETURN_IF_FAILED(MakeAxis(query, first, last, steps, axis));
  const bool isInOrder =
      query.aggregateFlags & query.kInOrder && IsInOrder(*ccx.visible.table, groupBy, *plan.time);
  ChooseWindows(query, isInOrder, !groupBy.keys.empty(), IsOurClient(ccx), *axis, plan);
  if (IsOurClient(ccx) && plan.window.kind == WindowRule::Moving) {
    plan.window.calendar = CalendarWindows::Create(*axis, steps);
  }
  return groupBy.AddSteps(ccx, ccx.visible, FormatColumns({plan.time}, Text(format) + U'\0', true)[0],
                          std::move(axis));
}

// Shares columns between items with the same format and bounds.
class SharedColumns {
 public:
  explicit SharedColumns(RequestContext& request) : ccx(request) {}

  Status Find(const FormattedColumn& column, const AggregateItem& item, bool hasAnyMode,
              std::shared_ptr<const AggregatedColumn>& found) {
    const auto bits = [](double value) { return std::bit_cast<std::uint64_t>(value); };
    auto& shared = known[{column.column, column.format.name, column.format.w, column.format.d,
                          bits(item.rangeLow), bits(item.rangeHigh), item.texts[0], item.texts[1]}];
    if (!shared) {
      GroupBy alone;
      RETURN_IF_FAILED(alone.Add(ccx, ccx.visible, column));
      alone.DropTrailingBlanks();
      AggregatedColumn made{.column = std::move(alone.keys.front()),
                            .isText = IsTextLike(column),
                            .lowest = item.rangeLow,
                            .highest = item.rangeHigh,
                            .lowestText = Encode(item.texts[0]),
                            .highestText = Encode(item.texts[1]),
                            .keepsMissing = KeepsMissing(ccx),
                            .hasAnyMode = hasAnyMode,
                            .hasExactSums = IsOurClient(ccx)};
      made.column.keepsMissing = true;  // needed for counting
      shared = std::make_shared<const AggregatedColumn>(std::move(made));
    }
    found = shared;
    return {};
  }
  std::string Encode(const Text& text) const { return ccx.visible.table->encoding->EncodeToCompare(text); }

 private:
  using Key =
      std::tuple<const qjVar*, Text, std::int32_t, std::int32_t, std::uint64_t, std::uint64_t, Text, Text>;

  RequestContext& ccx;
  std::map<Key, std::shared_ptr<const AggregatedColumn>> known;
};

// Orders the items: those that need only sums of the same numeric column come first and are adjacent.
std::vector<std::size_t> OrderOfItems(const AggregateQuery& query, const AggregatePlan& plan) {
  using Column = std::tuple<TextView, std::uint64_t, std::uint64_t>;
  std::map<Column, std::map<std::uint32_t, std::size_t>> sums;
  for (std::size_t i = 0; i < query.statistics.size(); ++i) {
    const AggregateItem& item = query.statistics[i];
    if (IsTextLike(plan.columns[i]) || FindAggregator(item.aggregator)->needs != Aggregator::Sums) continue;
    sums[{plan.columns[i].column->name, std::bit_cast<std::uint64_t>(item.rangeLow),
          std::bit_cast<std::uint64_t>(item.rangeHigh)}]
        .try_emplace(item.aggregator, i);
  }
  std::vector<std::size_t> order;
  for (const auto& [column, items] : sums) {
    if (items.size() < 2) continue;
    for (const std::uint32_t code : SumsInOrder()) {
      if (const auto found = items.find(code); found != items.end()) order.push_back(found->second);
    }
  }
  std::vector<bool> isOrdered(query.statistics.size());
  for (const std::size_t i : order) isOrdered[i] = true;
  for (std::size_t i = 0; i < isOrdered.size(); ++i) {
    if (!isOrdered[i]) order.push_back(i);
  }
  return order;
}

double PercentageOf(std::uint32_t quartile) {
  return quartile == aggregator::q1   ? 25
         : quartile == aggregator::q2 ? 50
         : quartile == aggregator::q3 ? 75
                                      : kMissing;
}

Status ChooseResults(RequestContext& ccx, AggregateQuery& query, bool isGrouped, AggregatePlan& plan) {
  std::optional<ValueLocation> edge;
  if (!query.edgeName.empty()) {
    const qjVar* column = nullptr;
    RETURN_IF_FAILED(FindNumericColumn(ccx, TrimRight(query.edgeName), column));
    edge = PlaceOf(*column);
  }

  SharedColumns shared(ccx);
  std::map<std::pair<TextView, std::uint32_t>, int> uses;
  const bool hasAnyMode = (query.aggregateFlags & query.kAnyMode) != 0;
  for (const std::size_t i : OrderOfItems(query, plan)) {
    AggregateItem& item = query.statistics[i];
    const Aggregator* const aggregator = FindAggregator(item.aggregator);
    // Without groups, statistics of distinct values don't support bounds.
    if (!isGrouped && aggregator->needs == Aggregator::Values) {
      item.rangeLow = item.rangeHigh = kMissing;
      item.texts[0].clear();
      item.texts[1].clear();
    }
    const FormattedColumn& column = plan.columns[i];
    Aggregate wanted{.column = {},
                     .aggregator = item.aggregator,
                     .threshold = item.threshold,
                     .thresholdText = shared.Encode(item.texts[2]),
                     .edge = edge,
                     .usesTableOrder = IsOurClient(ccx)};
    RETURN_IF_FAILED(shared.Find(column, item, hasAnyMode, wanted.column));
    AggregateColumn result{.place = plan.wanted.size(),
                           .item = i,
                           .aggregator = aggregator,
                           .percentage = PercentageOf(item.aggregator),
                           .use = uses[{column.column->name, item.aggregator}]++,
                           .isText = aggregator->GivesValue() && wanted.column->isText};
    if (item.missingType == item.kGivenMissing) {
      result.missingValue = {item.doubleMissingValue, shared.Encode(item.missingText)};
    }
    plan.wanted.push_back(std::move(wanted));
    if (item.aggregator != aggregator::percentile) {
      plan.results.push_back(result);
      continue;
    }
    for (const double percentage : item.percentiles) {
      ++result.inList;
      result.percentage = percentage;
      plan.results.push_back(result);
    }
  }
  if (TextView names = query.generalTexts[1]; IsOurClient(ccx) && !names.empty()) {
    std::ranges::stable_sort(plan.results, {}, &AggregateColumn::item);
    for (AggregateColumn& result : plan.results) result.name = Text(TakeName(names));
  }
  AggregateItem all{};
  all.rangeLow = all.rangeHigh = kMissing;
  for (std::size_t i = 0; i < plan.smallest.size(); ++i) {
    Aggregate wanted{.column = {}, .aggregator = aggregator::first};
    const FormattedColumn column = FormatColumns({plan.smallest[i]}, {}, false)[0];
    RETURN_IF_FAILED(shared.Find(column, all, hasAnyMode, wanted.column));
    plan.results.push_back(
        {.place = plan.wanted.size(), .item = i, .aggregator = nullptr, .isText = wanted.column->isText});
    plan.wanted.push_back(std::move(wanted));
  }
  return {};
}

}  // namespace

void AggregateQuery::Describe(ParameterList& list) {
  constexpr std::int32_t kMostItems = 1'000'000;
  list.Record<AggregateParms>(*this);
  if (!list.Check(itemCount <= kMostItems)) return;
  list.Together([&] {
    for (std::int32_t i = 0; i < itemCount; ++i) {
      if (std::cmp_equal(statistics.size(), i)) statistics.emplace_back();
      AggregateItem& item = statistics[static_cast<std::size_t>(i)];
      list.Record<AggItemParms>(item);
      list.Elements(item.percentiles, item.percentileCount);
      list.Elements(item.missingText, item.stringMissingLength);
      for (std::size_t text = 0; text < std::size(item.texts); ++text) {
        list.Elements(item.texts[text], item.textLengths[text]);
      }
      if (!list.Check()) itemCount = i;  // the client hasn't sent the others
    }
  });
  list.Elements(edgeName, edgeIdLength);
  for (std::size_t i = 0; i < std::size(generalTexts); ++i) list.Elements(generalTexts[i], textLengths[i]);

  list.Item("idVarName=", idVarName);
  list.Item("idFormatName=", idFormatName);
  list.Item("intervalName=", intervalName);
  list.Item("subIntervalName=", subIntervalName);
  list.Item("binStart=", binStart);
  list.Item("binEnd=", binEnd);
  list.Item("subBinOffset=", subBinOffset);
  list.Item("subBinWidth=", subBinWidth);
  list.Item("alignType=", alignType);
  list.Item("idStart=", idStart);
  list.Item("idEnd=", idEnd);
  list.Item("idStartUnits=", Letter(idStartUnits));
  list.Item("idEndUnits=", Letter(idEndUnits));
  list.Item("windowBeforeName=", windowBeforeName);
  list.Item("windowAfterName=", windowAfterName);
  list.Item("windowBeforeBin=", windowBeforeBin);
  list.Item("windowAfterBin=", windowAfterBin);
  list.Item("windowIntervalName=", windowIntervalName);
  list.Item("windowSubIntervalName=", windowSubIntervalName);
  list.Item("windowBinStart=", windowBinStart);
  list.Item("windowBinEnd=", windowBinEnd);
  list.Item("windowSubBinOffset=", windowSubBinOffset);
  list.Item("windowSubBinWidth=", windowSubBinWidth);
  list.Item("idOffset=", idOffset);
  list.Item("idOffsetIntervalName=", idOffsetIntervalName);
  list.Item("idOffsetBinStart=", idOffsetBinStart);
  list.Item("idOffsetBinEnd=", idOffsetBinEnd);
  list.Item("partialToDateName=", partialToDateName);
  list.Item("aggregateFlags=", aggregateFlags);
  list.Item("edgeIdVarName=", edgeName);
  for (const AggregateItem& item : statistics) {
    list.Item("varName=", item.varName);
    list.Item("formatName=", item.formatName);
    list.Item("aggregator=", item.aggregator);
    for (const double each : item.percentiles) list.Item("percentiles=", each);
    list.Item("missingType=", item.missingType);
    list.Item("doubleMissingValue=", item.doubleMissingValue);
    list.Item("stringMissingValue=", item.missingText);
    list.Item("aggregateFlags=", item.aggregateFlags);
    list.Item("compAggregator=", item.compAggregator);
    for (const double each : item.compPercentiles) list.Item("compPercentiles=", each);
  }
}

Status PlanAggregation(RequestContext& ccx, AggregateQuery& query, GroupBy& groupBy, AggregatePlan& plan) {
  RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
  groupBy.DropTrailingBlanks();
  RETURN_IF_FAILED(FindItems(ccx, query, plan));
  RETURN_IF_FAILED(AddSteps(ccx, query, groupBy, plan));
  const bool isGrouped = !groupBy.keys.empty();
  if (isGrouped) RETURN_IF_FAILED(AddColumns(ccx, query.generalTexts[0], plan.smallest));
  return ChooseResults(ccx, query, isGrouped, plan);
}

}  // namespace zolt
