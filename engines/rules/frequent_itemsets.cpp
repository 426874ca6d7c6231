#include "engines/rules/frequent_itemsets.h"

#include <algorithm>
#include <cmath>

#include "engines/rules/shared_search.h"
#include "runtime/text/strings.h"
#include "tables/memory_left.h"

namespace zolt {
namespace {

constexpr std::uint32_t kSetsOfChunk = 1024;

std::vector<SizeChunk> CutSets(const Itemsets& sets, std::uint32_t smallest, std::uint32_t largest) {
  return SplitBySize(smallest, largest, [&](std::uint32_t size) { return sets.Count(size); });
}

// Layout and rows of the table of rules, from sets with up to `largest` items.
class RuleTable {
 public:
  RuleTable(const RuleQuery& query, const Baskets& itsBaskets, std::uint32_t itsLargest)
      : baskets(itsBaskets),
        items(query.item, *baskets.items),
        largest(itsLargest),
        hasSetScore(query.columns.weights[kItemsetWeight].value.has_value()),
        hasScore(query.columns.weights[kRuleWeight].value.has_value()) {}

  RowLayout Layout() const {
    constexpr std::int64_t kWidestText = 32767;
    const std::int64_t width =
        largest * items.Width() + (largest > 1 ? kArrow.size() + kComma.size() * (largest - 2) : 0);
    RowLayout layout;
    for (const TextView name : {U"_SetSize_", U"_SetCount_", U"_SetSupport_"}) layout.AddNumVar(name);
    if (hasSetScore) layout.AddNumVar(U"_SetScore_");
    if (hasScore) layout.AddNumVar(U"_Score_");
    for (const TextView name : {U"_Confidence_", U"_ExpConf_", U"_Lift_", U"_NumLHS_", U"_NumRHS_"}) {
      layout.AddNumVar(name);
    }
    layout.AddChrVar(U"_Rule_", std::min(width, kWidestText));
    for (std::size_t i = 1; i <= largest + 1; ++i) items.AddColumn(layout, i, largest + 1);
    return layout;
  }

  // `having`: number of baskets that have all items of the rule. `text` is a buffer for its text.
  void Write(const Rule& rule, double having, const Weights& weights, std::string& text,
             RowWriter& row) const {
    const std::size_t left = rule.left.size(), right = rule.right.size();
    row.Add(static_cast<double>(left + right)).Add(having).Add(having * (1 / baskets.count));
    if (hasSetScore) row.Add(weights[kItemsetWeight].value);
    if (hasScore) row.Add(weights[kRuleWeight].value);
    row.Add(rule.confidence).Add(rule.expected).Add(rule.lift);
    row.Add(static_cast<double>(left)).Add(static_cast<double>(right));
    text.clear();
    for (const std::uint32_t item : rule.left) items.Append(item, text.empty() ? text : text += kComma);
    for (const std::uint32_t item : rule.right) {
      items.Append(item, text += item == rule.right.front() ? kArrow : kComma);
    }
    row.Add(text);
    for (const std::uint32_t item : rule.left) items.Write(item, row);
    items.WriteNone(row);
    for (const std::uint32_t item : rule.right) items.Write(item, row);
    for (std::size_t i = left + right; i < largest; ++i) items.WriteNone(row);
  }

 private:
  static constexpr std::string_view kArrow = " ==> ", kComma = ", ";

  const Baskets& baskets;
  const KeyWriter items;
  const std::uint32_t largest;
  const bool hasSetScore, hasScore;
};

}  // namespace

ResultLimit::ResultLimit(RequestContext& ccx, double share, double mostPatterns, double mostBytes) {
  constexpr double kOfPattern = 28;  // bytes that a set or sequence takes at least while they are collected
  constexpr double kEnough = 0x1p60;
  const double left = std::min(share * MemoryLeft(TablesOf(ccx).Limit()), kEnough);
  const auto leftForAll = static_cast<double>(ccx.Grid().Minimum(static_cast<std::int64_t>(left)));
  patterns = std::min(mostPatterns, leftForAll / kOfPattern);
  bytes = std::min(mostBytes, leftForAll * std::max(ccx.Grid().Size() - 1, 1));  // tables are distributed
}

bool IsCommon(const Baskets& baskets, std::uint32_t item) {
  constexpr double kShare = 0.9;
  return baskets.countsWith[item] >= kShare * baskets.count;
}

std::vector<SizeChunk> SplitBySize(std::uint32_t smallest, std::uint32_t largest,
                                   const std::function<std::size_t(std::uint32_t size)>& count) {
  std::vector<SizeChunk> chunks;
  for (std::uint32_t size = std::max(smallest, 1u); size <= largest; ++size) {
    const auto all = static_cast<std::uint32_t>(count(size));
    for (std::uint32_t begin = 0; begin < all; begin += kSetsOfChunk) {
      chunks.push_back({size, begin, std::min(begin + kSetsOfChunk, all)});
    }
  }
  return chunks;
}

void UpdateMaximum(std::atomic<std::uint32_t>& largest, std::uint32_t next) {
  std::uint32_t known = largest;
  while (known < next && !largest.compare_exchange_weak(known, next)) {
  }
}

void KeyWriter::AddColumn(RowLayout& layout, const qjVar& column) const {
  if (!its.IsFormatted()) return void(layout.AddRawVar(column));
  layout.AddFormattedVar(column, {.name = U"$", .width = static_cast<std::int32_t>(its.key.width)});
}

void KeyWriter::AddColumn(RowLayout& layout) const {
  its.IsFormatted() ? void(layout.AddChrVar(its.column->name, static_cast<std::int64_t>(its.key.width)))
                    : AddColumn(layout, *its.column);
}

void KeyWriter::AddColumn(RowLayout& layout, std::size_t number, std::size_t last) const {
  constexpr std::size_t kFormattedSuffix = 2;
  const std::size_t suffix = std::to_string(last).size() + (its.IsFormatted() ? kFormattedSuffix : 0);
  qjVar column = *its.column;
  column.name = column.name.substr(0, ColumnName::kLongest - suffix) + FromAscii(std::to_string(number));
  AddColumn(layout, column);
}

void KeyWriter::Write(std::uint32_t key, RowWriter& row) const {
  const std::string_view text = keys[key].text;
  its.IsNumber() ? row.Add(NumberOfKey(text)) : row.Add(its.isTrimmed ? TrimBlanks(text) : text);
}

void KeyWriter::WriteNone(RowWriter& row) const {
  its.IsNumber() ? row.Add(kMissing) : row.Add(std::string_view());
}

void KeyWriter::Append(std::uint32_t key, std::string& text) const {
  const std::size_t begin = text.size();
  const std::string_view bytes = keys[key].text;
  if (its.isTrimmed) return void(text += TrimBlanks(bytes));
  text.resize(begin + Width(), ' ');
  if (its.IsNumber()) {
    NumberToText(NumberOfKey(bytes), std::span(text).subspan(begin));
  } else {
    std::ranges::copy(bytes.substr(0, Width()), text.begin() + static_cast<std::ptrdiff_t>(begin));
  }
}

Status WriteTableChunks(RequestContext& ccx, const RowLayout* layout, Chunks whose, std::size_t chunks,
                        const TableChunkWriter& write, std::int64_t& count, TemporaryTable& newTable) {
  constexpr std::size_t kAtOnce = 64;
  if (layout) RETURN_IF_FAILED(AddTempTable(ccx, *layout, newTable));
  std::atomic<std::int64_t> rows = 0;
  const Status status = Agreed(ccx, [&]() -> Status {
    const bool areDistributed = whose == Chunks::SameForAll;
    const auto processes = areDistributed ? static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1)) : 1,
               mine = areDistributed ? static_cast<std::size_t>(ccx.Grid().Rank()) : 0;
    for (std::size_t first = mine; mine < processes && first < chunks; first += kAtOnce * processes) {
      const std::size_t some = std::min(kAtOnce, (chunks - first + processes - 1) / processes);
      std::vector<std::vector<std::byte>> written(some);
      RETURN_IF_FAILED(RunJobs(ccx.Threads(), some, some, [&](std::size_t i) {
        std::optional<RowWriter> writer;
        if (layout) writer.emplace(*layout);
        rows += write(first + i * processes, writer ? &*writer : nullptr);
        if (writer) written[i] = writer->Take();
        return Status();
      }));
      for (std::size_t i = 0; i < some; ++i) {
        constexpr std::size_t kMostRows = std::size_t{1} << 32;  // of a chunk
        const std::int64_t number =
            areDistributed ? static_cast<std::int64_t>((first + i * processes) * kMostRows) : -1;
        if (!written[i].empty()) RETURN_IF_FAILED(newTable.table->file->AddBufToFile(written[i], number));
      }
    }
    return {};
  });
  RETURN_IF_FAILED(status);
  count = ccx.Grid().Sum(rows);
  return {};
}

Status FrequentItemsets::Find(RequestContext& ccx) {
  const double mostRows = baskets.rowsWith.empty() ? 0 : std::ranges::max(baskets.rowsWith);
  const double unit = query.Has(query.kFractions) ? mostRows : 1;
  least = query.Has(query.kFittingSupport) ? ChooseLeastCount(baskets, query.maxNumItems)
                                           : query.minSupport * unit;
  below = query.maxSupport * unit;
  const bool needsSets = query.sequItemsetFilter != 2 || query.Has(query.kRules);
  const std::int32_t most = needsSets ? query.maxNumItems : 1;
  const ItemsetOptions options{least, most, limit.Patterns()};
  const auto find = [&] { return FindItemsets(ccx.Grid(), ccx.Threads(), baskets, options, sets); };
  const Status status = Supervise(ccx, [&] { return AttemptCollective(ccx.Grid(), find); });
  limit.higherSupport = sets.higherLeast;
  if (status.Failed() || !limit.needsRarerItems || most == 1 || !HasOnlyCommonItems()) return status;
  limit.higherSupport = 0;
  return ZOLT_E_MEMORY_LIMIT;
}

// Larger sets contain such pairs.
bool FrequentItemsets::HasOnlyCommonItems() const {
  std::vector<std::uint32_t> items;
  const auto isCommon = [this](std::uint32_t item) { return IsCommon(baskets, item); };
  for (Itemset pair{2, 0}; pair.place < sets.Count(2); ++pair.place) {
    sets.ItemsOf(pair, items);
    if (!std::ranges::all_of(items, isCommon)) return false;
  }
  return sets.Count(2) > 0;
}

bool FrequentItemsets::IsReported(Itemset set) const {
  return IsWithin(sets.CountOf(set), kMissing, below) &&
         IsWithin(sets.WeightsOf(set)[kItemsetWeight].value, query.minScore, query.maxScore);
}

std::uint32_t FrequentItemsets::LargestReported() const {
  for (std::uint32_t size = sets.LargestSize(); size > 0; --size) {
    for (std::uint32_t place = 0; place < sets.Count(size); ++place) {
      if (IsReported({size, place})) return size;
    }
  }
  return 0;
}

// Items that no basket has aren't in any set, and the empty set has no item.
bool FrequentItemsets::HasWantedItem(Itemset set) const {
  if (!query.HasKey()) return true;
  std::vector<std::uint32_t> items;
  sets.ItemsOf(set, items);
  const TextKeys& keys = baskets.items->All();
  return std::ranges::any_of(items, [&](std::uint32_t item) { return keys[item].text == query.key; });
}

Status FrequentItemsets::List(RequestContext& ccx, RuleResult& result) const {
  const std::uint32_t largest = result.itemsets.largest = LargestReported();
  const auto smallest = static_cast<std::uint32_t>(query.minNumItems);
  const bool hasEmptySet = smallest == 0 && !query.HasKey() && IsWithin(baskets.count, least, below) &&
                           IsMissing(query.minScore) && IsMissing(query.maxScore);
  if (sets.LargestSize() == 0 || (largest == 0 && !hasEmptySet) || largest < smallest) return {};
  const bool hasScore = query.columns.weights[kItemsetWeight].value.has_value();
  const KeyWriter items(query.item, *baskets.items);
  RowLayout layout;
  for (const TextView name : {U"_SetSize_", U"_Count_", U"_Support_"}) layout.AddNumVar(name);
  if (hasScore) layout.AddNumVar(U"_Score_");
  for (std::size_t i = 1; i <= largest; ++i) items.AddColumn(layout, i, largest);

  const std::vector<SizeChunk> chunks = CutSets(sets, smallest, largest);
  const auto write = [&](std::size_t number, RowWriter* rows) {
    std::int64_t count = 0;
    std::vector<std::uint32_t> its;
    const auto add = [&](std::uint32_t size, double having, double score) {
      ++count;
      if (!rows) return;
      rows->Add(size).Add(having).Add(having * (1 / baskets.count));
      if (hasScore) rows->Add(score);
      for (std::size_t i = 0; i < largest; ++i) {
        i < its.size() ? items.Write(its[its.size() - 1 - i], *rows) : items.WriteNone(*rows);
      }
    };
    if (number == 0 && hasEmptySet) add(0, baskets.count, kMissing);
    if (number >= chunks.size()) return count;
    Effort effort;
    const SizeChunk chunk = chunks[number];
    for (Itemset set{chunk.size, chunk.begin}; set.place < chunk.end; ++set.place) {
      effort.Spend(20);
      if (!IsReported(set) || !HasWantedItem(set)) continue;
      sets.ItemsOf(set, its);
      add(set.size, sets.CountOf(set), sets.WeightsOf(set)[kItemsetWeight].value);
    }
    return count;
  };
  const RowLayout* const wanted = query.Has(query.kItemsetTable) ? &layout : nullptr;
  return WriteTableChunks(ccx, wanted, Chunks::SameForAll, std::max(chunks.size(), std::size_t{1}), write,
                          result.itemsets.count, result.stored[kItemsets]);
}

// Estimates the number of rules from some of the sets.
Status FrequentItemsets::CheckRules(RequestContext& ccx, std::size_t chunks, const TableChunkWriter& write,
                                    const RowLayout& layout) const {
  constexpr std::size_t kMostSamples = 64;
  constexpr double kCertain = 0.75;  // part of the estimate
  const double most = limit.Rows(layout);
  const bool hasSingleItems = query.ruleMaxNumRHS == 2;  // on the right side
  const double ofSet = hasSingleItems ? sets.LargestSize() : std::exp2(sets.LargestSize());
  if (ofSet * kSetsOfChunk * static_cast<double>(chunks) <= most) return {};
  const std::size_t samples = std::min(chunks, kMostSamples);
  std::atomic<std::int64_t> rules = 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    return RunJobs(ccx.Threads(), samples, samples,
                   [&](std::size_t i) { return rules += write(i * chunks / samples, nullptr), Status(); });
  }));
  const double all = static_cast<double>(rules) * static_cast<double>(chunks) / static_cast<double>(samples);
  if (kCertain * all <= most) return {};
  CountBins counts;
  for (std::uint32_t size = 2; size <= sets.LargestSize(); ++size) {
    for (std::uint32_t place = 0; place < sets.Count(size); ++place) {
      counts.Add(static_cast<std::uint32_t>(sets.CountOf({size, place})));
    }
  }
  limit.higherSupport = HigherLeast(counts, counts.From(LeastCount(least)), LeastCount(least));
  return ZOLT_E_MEMORY_LIMIT;
}

Status FrequentItemsets::ListRules(RequestContext& ccx, RuleResult& result) const {
  const std::uint32_t largest = LargestReported();
  const auto smallest = static_cast<std::uint32_t>(query.minNumItems);
  if (largest == 0 || largest < smallest) return {};
  const RuleTable table(query, baskets, largest);
  const RuleOptions options{query.ruleMinConf,
                            query.ruleMaxConf,
                            query.ruleMinNumLHS,
                            query.ruleMaxNumLHS,
                            query.ruleMinNumRHS,
                            query.ruleMaxNumRHS,
                            query.Has(query.kShortestRules)};
  const std::vector<SizeChunk> chunks = CutSets(sets, smallest, largest);
  std::atomic<std::uint32_t> largestWithRule = 0;
  const auto write = [&](std::size_t number, RowWriter* rows) {
    const SizeChunk chunk = chunks[number];
    std::int64_t count = 0;
    RuleFinder finder(sets, baskets.count, options);
    std::string text;
    for (Itemset set{chunk.size, chunk.begin}; set.place < chunk.end; ++set.place) {
      const Weights& weights = sets.WeightsOf(set);
      if (!IsReported(set) || !HasWantedItem(set) ||
          !IsWithin(weights[kRuleWeight].value, query.ruleMinScore, query.ruleMaxScore)) {
        continue;
      }
      const std::vector<Rule>& rules = finder.Of(set);
      count += static_cast<std::int64_t>(rules.size());
      if (!rows) continue;
      for (const Rule& rule : rules) table.Write(rule, sets.CountOf(set), weights, text, *rows);
    }
    if (count > 0) UpdateMaximum(largestWithRule, chunk.size);
    return count;
  };
  const RowLayout layout = table.Layout();
  const RowLayout* const wanted = query.Has(query.kRuleTable) ? &layout : nullptr;
  if (wanted) RETURN_IF_FAILED(CheckRules(ccx, chunks.size(), write, layout));
  RETURN_IF_FAILED(WriteTableChunks(ccx, wanted, Chunks::SameForAll, chunks.size(), write, result.rules.count,
                                    result.stored[kRules]));
  result.rules.largest = static_cast<std::uint32_t>(ccx.Grid().Maximum(largestWithRule));
  return {};
}

}  // namespace zolt
