// Finds sequences and lists them in a table.
#include <algorithm>

#include "actions/rules/lists.h"
#include "engines/rules/shared_search.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Relation of sequences to frequent itemsets.
enum Filter : std::int32_t { kEachItem, kAllItems, kNoFilter };

// IsExpected multiplies into `lift`, so it must start at 1 for each sequence.
struct Expectation {
  double probability = 1, lift = 1;  // expected values relative to the number of baskets
  double score = kMissing;
};

// The sequences in the baskets. Selects those that the client requests, and writes them to a table.
class SequenceList {
 public:
  SequenceList(const RuleQuery& itsQuery, const Baskets& itsBaskets, const FrequentItemsets& itsSets,
               ResultLimit& itsLimit)
      : query(itsQuery), baskets(itsBaskets), frequent(itsSets), limit(itsLimit) {}

  // Runs the search and keeps its result in `found` for List, which must be called afterwards.
  // `least` is kept too, because List needs it to propose a higher support.
  Status Find(RequestContext& ccx) {
    SequenceOptions options{.mostItems = query.sequMaxNumItems, .rules = query.RulesOfSequences()};
    if (!IsMissing(query.sequMinSupport)) options.leastCount = query.sequMinSupport;
    if (query.sequItemsetFilter != kNoFilter) {
      // With a filter, the search is restricted to items that are frequent on their own.
      // IsExpected would reject sequences with any other item anyway.
      options.items.resize(baskets.items->All().Size());
      for (std::uint32_t i = 0; i < frequent.sets.Count(1); ++i)
        options.items[frequent.sets.ItemAt({1, i})] = true;
    }
    least = LeastCount(options.leastCount);
    // The search needn't go on once there are more sequences than the table could have rows.
    options.mostSequences = std::min(limit.Patterns(), MostRows());
    options.failsEarly = limit.maySearchSmaller && HasManyCommonItems();
    const auto find = [&] { return FindSequences(ccx.Grid(), ccx.Threads(), baskets, options, found); };
    const Status status = Supervise(ccx, [&] { return AttemptCollective(ccx.Grid(), find); });
    // Stored before the status is checked, so that the caller gets it after a failure too.
    limit.higherSupport = found.higherLeast;
    if (status.Failed() || !limit.needsRarerItems || !HasOnlyCommonItems()) return status;
    // The search itself succeeded, but all pairs it found consist of common items while rarer ones
    // are needed. This is reported like a lack of memory, with 0 in place of a higher support.
    limit.higherSupport = 0;
    return ZOLT_E_MEMORY_LIMIT;
  }

  Status List(RequestContext& ccx, RuleResult& result) const;

 private:
  using Items = std::vector<SequenceItem>;

  bool HasManyCommonItems() const;
  bool HasOnlyCommonItems() const;
  bool IsWanted(std::uint32_t size, std::uint32_t number, Items& items, Expectation& expected) const;
  bool IsExpected(const Items& items, Expectation& expected) const;
  // Calls use(items, tally, expected) for the requested sequences in a chunk, and returns their number.
  template <typename Use>
  std::int64_t Visit(const SizeChunk& chunk, Use use) const;
  double MostRows() const;
  double HigherLeast() const;
  // The layout for sequences of up to `largest` items.
  RowLayout Layout(std::uint32_t largest) const;
  void Write(const Items& items, const Sequences::Tally& tally, const Expectation& expected,
             std::uint32_t largest, RowWriter& row) const;
  // Layout and Write both ask this, so that the column and its values are either both there or
  // both missing.
  bool HasSetScore() const {
    return query.sequItemsetFilter != kNoFilter && query.columns.weights[kItemsetWeight].value;
  }
  // All three have the width 3 that Layout reserves. PatternReader recognizes them when the table
  // is scored later, so both must change together.
  std::string_view Separator(SequenceItem next) const {
    return next.IsJoined() ? " & " : query.Has(query.kWithoutGaps) ? "-->" : "==>";
  }

  const RuleQuery& query;
  const Baskets& baskets;
  const FrequentItemsets& frequent;
  ResultLimit& limit;
  std::uint32_t least = 1;  // number of baskets
  Sequences found;
};

// Whether sequences of four items are mostly those of common ones, whatever their support.
bool SequenceList::HasManyCommonItems() const {
  // Fifty items already allow 50 * 50 * 50 * 50 = 6,250,000 orders of four, even without joined
  // items.
  constexpr std::uint32_t kMany = 50;
  std::uint32_t count = 0;
  for (std::uint32_t item = 0; item < baskets.countsWith.size(); ++item) count += IsCommon(baskets, item);
  return count >= kMany;
}

// Longer sequences contain such pairs.
bool SequenceList::HasOnlyCommonItems() const {
  Items items;
  const auto isCommon = [this](SequenceItem each) { return IsCommon(baskets, each.Item()); };
  for (std::uint32_t pair = 0; pair < found.tree.Count(2); ++pair) {
    found.tree.ItemsOf(2, pair, items);
    if (!std::ranges::all_of(items, isCommon)) return false;
  }
  // Without any pair the loop finds no rarer item either, but that says nothing about the items.
  return found.tree.Count(2) > 0;
}

// Compares a sequence with the itemsets of its items and fills in the expected values. These may
// be partly changed when it returns false. Of 1000 baskets, let A be in 200 and B in 100: lift
// becomes 0.2 * 0.1 = 0.02, and with kEachItem the probability is that of the rarer item, 0.1.
bool SequenceList::IsExpected(const Items& items, Expectation& expected) const {
  if (query.sequItemsetFilter == kNoFilter) return true;
  std::vector<std::uint32_t> distinct;
  double rarest = baskets.count;
  for (const SequenceItem each : items) {
    Itemset single;
    if (!frequent.sets.Extend(single, each.Item())) return false;
    distinct.push_back(each.Item());
    rarest = std::min(rarest, frequent.sets.CountOf(single));
    expected.lift *= frequent.sets.CountOf(single) / baskets.count;
  }
  std::ranges::sort(distinct);
  // A sequence can repeat an item, as in A==>A, but an itemset has it once. The lift above does
  // count each repetition.
  distinct.erase(std::unique(distinct.begin(), distinct.end()), distinct.end());
  const bool areAll = query.sequItemsetFilter != kEachItem;
  Itemset set;
  // With kEachItem, only the item with the highest number is looked up, so the score and the
  // checks below are those of this single item. With kAllItems, they belong to the set of all
  // items.
  if (!frequent.sets.Find(std::span(distinct).last(areAll ? distinct.size() : 1), set)) return false;
  expected.probability = (areAll ? frequent.sets.CountOf(set) : rarest) / baskets.count;
  const Weights& weights = frequent.sets.WeightsOf(set);
  expected.score = weights[kItemsetWeight].value;
  return frequent.IsReported(set) &&
         IsWithin(weights[kSequenceWeight].value, query.sequMinScore, query.sequMaxScore);
}

// Tests the count and score first, because they need no walk through the tree. `items` and
// `expected` are only meaningful if the result is true.
bool SequenceList::IsWanted(std::uint32_t size, std::uint32_t number, Items& items,
                            Expectation& expected) const {
  const auto [count, score] = found.TallyOf(size, number);
  if (count == 0 || !IsWithin(count, query.sequMinSupport, query.sequMaxSupport) ||
      !IsWithin(score, query.sequMinScore, query.sequMaxScore)) {
    return false;
  }
  found.tree.ItemsOf(size, number, items);
  const auto isKey = [&](SequenceItem each) { return baskets.items->All()[each.Item()].text == query.key; };
  // The caller reuses the object for many sequences, so the products of the previous one must be
  // removed.
  expected = {};
  return (!query.HasKey() || std::ranges::any_of(items, isKey)) && IsExpected(items, expected);
}

// Values must be added in the order in which Layout adds the columns.
void SequenceList::Write(const Items& items, const Sequences::Tally& tally, const Expectation& expected,
                         std::uint32_t largest, RowWriter& row) const {
  const KeyWriter columns(query.item, *baskets.items);
  const double support = tally.count * (1 / baskets.count);
  // Counts the sets, each of which begins with an item that isn't joined: A & B==>C has the length
  // 2.
  const auto chain = std::ranges::count_if(items, [](SequenceItem each) { return !each.IsJoined(); });
  row.Add(static_cast<double>(chain)).Add(tally.count).Add(support);
  if (query.sequItemsetFilter != kNoFilter) {
    // If the sequence is in 50 of 1000 baskets, and 0.1 and 0.02 are expected, these are 0.05 /
    // 0.1 = 0.5 and 0.05 / 0.02 = 2.5.
    row.Add(support / expected.probability).Add(support / expected.lift);
  }
  if (HasSetScore()) row.Add(expected.score);
  if (query.columns.weights[kSequenceWeight].value) row.Add(tally.score);
  std::string text;
  // Runs to the longest sequence and not to the end of this one, so that each row fills all
  // columns. With `largest` 4, a sequence of two items gets two more empty separators and items.
  // PatternReader takes the first empty separator as the end.
  for (std::size_t i = 0; i < largest; ++i) {
    const bool isThere = i < items.size();
    const std::string_view separator = isThere && i > 0 ? Separator(items[i]) : "";
    if (i > 0) row.Add(separator);
    if (!isThere) {
      columns.WriteNone(row);
      continue;
    }
    columns.Write(items[i].Item(), row);
    columns.Append(items[i].Item(), text += separator);
  }
  row.Add(text);
}

// List calls this twice for each chunk, first to count and then to write, and both passes select
// with IsWanted. Whatever `use` does must not change that selection.
template <typename Use>
std::int64_t SequenceList::Visit(const SizeChunk& chunk, Use use) const {
  Items items;
  Expectation expected;
  Effort effort;
  std::int64_t count = 0;
  for (std::uint32_t i = chunk.begin; i < chunk.end; ++i) {
    effort.Spend(20);
    if (!IsWanted(chunk.size, i, items, expected)) continue;
    ++count;
    use(items, found.TallyOf(chunk.size, i), expected);
  }
  return count;
}

// `largest` must be at least 1, or the width of the separators below would wrap around.
RowLayout SequenceList::Layout(std::uint32_t largest) const {
  const KeyWriter columns(query.item, *baskets.items);
  RowLayout layout;
  for (const TextView name : {U"_ChainLength_", U"_Count_", U"_Support_"}) layout.AddNumVar(name);
  if (query.sequItemsetFilter != kNoFilter) {
    layout.AddNumVar(U"_Probability_");
    layout.AddNumVar(U"_LiftProduct_");
  }
  if (HasSetScore()) layout.AddNumVar(U"_SetScore_");
  if (query.columns.weights[kSequenceWeight].value) layout.AddNumVar(U"_Score_");
  const std::size_t digits = std::to_string(largest).size();
  const bool isPadded = query.clientLevel < 4 || query.Has(query.kPaddedNumbers);
  for (std::size_t i = 1; i <= largest; ++i) {
    if (i > 1) {
      std::string number = std::to_string(i - 1);
      // With 12 items, the first separator is `_Separator01_`; without padding it is
      // `_Separator1_`. The number is below `largest`, so it never has more digits.
      if (isPadded) number.insert(0, digits - number.size(), '0');
      layout.AddChrVar(U"_Separator" + FromAscii(number) + U"_", 3);
    }
    columns.AddColumn(layout, i, largest);
  }
  constexpr std::size_t kWidestText = 32767;
  // Four items of width 10 need 4 * 10 + 3 * 3 = 49 characters.
  const std::size_t width = largest * columns.Width() + 3 * (std::size_t{largest} - 1);
  layout.AddChrVar(U"_Sequ_", static_cast<std::int64_t>(std::min(width, kWidestText)));
  return layout;
}

// The limit for the rows of the table if it has one for each sequence of several items.
double SequenceList::MostRows() const {
  // True only if no later filter can drop a sequence, so that each one found becomes a row. The
  // layout for two items is then the narrowest possible, and its limit can't be too low for longer
  // ones.
  const bool areAllListed = query.Has(query.kSequenceTable) && query.sequMinNumItems <= 2 &&
                            query.sequItemsetFilter != kAllItems && !query.HasKey() &&
                            !query.columns.HasWeights() && IsMissing(query.sequMaxSupport) &&
                            IsMissing(query.maxSupport);
  return areAllListed ? limit.Rows(Layout(2)) : limit.Patterns();
}

double SequenceList::HigherLeast() const {
  CountBins counts;
  // Skips the first level, which has the single items.
  for (const Sequences::Level& level : std::span(found.levels).subspan(1)) {
    for (const std::uint32_t count : level.counts) counts.Add(count);
  }
  // The namespace is needed because this method hides the function of the same name.
  return zolt::HigherLeast(counts, counts.From(least), least);
}

// All sequences must be counted first, because the longest one determines the number of columns.
Status SequenceList::List(RequestContext& ccx, RuleResult& result) const {
  const std::vector<SizeChunk> chunks = SplitBySize(
      static_cast<std::uint32_t>(query.sequMinNumItems), static_cast<std::uint32_t>(found.levels.size()),
      [this](std::uint32_t size) { return found.levels[size - 1].counts.size(); });
  // Atomic because chunks can be measured at the same time.
  std::atomic<std::uint32_t> largest = 0;
  const auto measure = [&](std::size_t chunk, RowWriter*) {
    return Visit(chunks[chunk], [&](const Items& items, const Sequences::Tally&, const Expectation&) {
      UpdateMaximum(largest, static_cast<std::uint32_t>(items.size()));
    });
  };
  TemporaryTable& newTable = result.stored[kSequences];
  // Without a layout, this pass only counts the sequences and finds the longest.
  RETURN_IF_FAILED(WriteTableChunks(ccx, nullptr, Chunks::SameForAll, chunks.size(), measure,
                                    result.sequences.count, newTable));
  // The longest sequence may have been seen by another process, and all must agree on the columns.
  const auto last = static_cast<std::uint32_t>(ccx.Grid().Maximum(largest));
  result.sequences.largest = last;
  // The count and the largest size are already in the result here, so they are reported even if no
  // table is requested.
  if (result.sequences.count == 0 || !query.Has(query.kSequenceTable)) return {};

  const RowLayout layout = Layout(last);
  // The exact check, now that the width of the rows is known. The limit in Find could only assume
  // two items.
  if (static_cast<double>(result.sequences.count) > limit.Rows(layout)) {
    limit.higherSupport = HigherLeast();
    return ZOLT_E_MEMORY_LIMIT;
  }
  const auto write = [&](std::size_t chunk, RowWriter* rows) {
    return Visit(chunks[chunk],
                 [&](const Items& items, const Sequences::Tally& tally, const Expectation& expected) {
                   Write(items, tally, expected, last, *rows);
                 });
  };
  return WriteTableChunks(ccx, &layout, Chunks::SameForAll, chunks.size(), write, result.sequences.count,
                          newTable);
}

}  // namespace

Status ListSequences(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets,
                     const FrequentItemsets& frequent, ResultLimit& limit, RuleResult& result) {
  SequenceList sequences(query, baskets, frequent, limit);
  RETURN_IF_FAILED(sequences.Find(ccx));
  return sequences.List(ccx, result);
}

}  // namespace zolt
