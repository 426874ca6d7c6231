// Matches the transactions of a table against rules or sequences from an earlier request.
#include <algorithm>
#include <numeric>

#include "actions/rules/lists.h"
#include "engines/new_tables/model_rows.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_map.h"

namespace zolt {
namespace {

// Columns of a table of rules or sequences: items, and separators between the items of a sequence.
struct ListedColumns {
  // Both lists point into the columns given to FindItems, which must outlive them. For sequences,
  // separators[i - 1] stands between items[i - 1] and items[i]; for rules, the separators stay
  // empty.
  std::vector<const qjVar*> items, separators;
};

// For rules, the items are the columns after `_Rule_`. For sequences, they come before `_Sequ_`
// and take turns with their separators, so only the position tells the two apart.
ListedColumns FindItems(const qjVarList& columns, bool areRules) {
  // These are the columns that SequenceList::Layout puts before the first item. A statistic that
  // is added there but not here would be taken for an item and shift the roles of the columns
  // after it.
  static constexpr TextView kStatistics[] = {U"_ChainLength_", U"_Count_",    U"_Support_", U"_Probability_",
                                             U"_LiftProduct_", U"_SetScore_", U"_Score_"};
  ListedColumns found;
  bool isAfterText = false;
  for (const qjVar& column : columns) {
    if (areRules) {
      // The test comes before the update below, so `_Rule_` itself isn't taken for an item.
      if (isAfterText) found.items.push_back(&column);
      isAfterText |= column.name == U"_Rule_";
    } else {
      if (column.name == U"_Sequ_") break;
      if (std::ranges::count(kStatistics, TextView(column.name))) continue;
      // Equal sizes mean that an item is next: 0 and 0 give the first item, 1 and 0 the first
      // separator, 1 and 1 the second item. So there is a separator before each item but the
      // first.
      const bool isItem = found.items.size() == found.separators.size();
      (isItem ? found.items : found.separators).push_back(&column);
    }
  }
  return found;
}

// A rule or a sequence from its table.
struct Pattern {
  std::string text;
  std::vector<SequenceItem> items{};  // in rules, all are joined
  bool isPossible = true;             // false if no basket contains one of its items
  bool hasNoGaps = false;
};

// Reads patterns from the rows of their table.
class PatternReader {
 public:
  // The reader keeps references to the item, the keys and the columns, so the query, the baskets
  // and the columns must outlive it.
  PatternReader(const RuleQuery& query, const Baskets& itsBaskets, const ListedColumns& itsColumns)
      : areRules(query.Has(query.kScoreRules)),
        item(query.item),
        keys(itsBaskets.items->All()),
        columns(itsColumns) {}

  Pattern Read(ModelRow& row) const {
    Pattern pattern;
    std::int32_t left = 0, right = 0;
    if (areRules) {
      row.Value(U"_NumLHS_", left);
      row.Value(U"_NumRHS_", right);
    }
    row.Value(areRules ? U"_Rule_" : U"_Sequ_", pattern.text);
    row.Recode(pattern.text);
    std::vector<std::uint32_t> found;
    for (const qjVar* const column : columns.items) found.push_back(ReadItem(*column, row));
    std::vector<std::string> separators(columns.separators.size());
    for (std::size_t i = 0; i < separators.size(); ++i) row.Value(columns.separators[i]->name, separators[i]);

    const auto add = [&](std::uint32_t number, bool isJoined) {
      // An item without a key makes the pattern impossible, but reading goes on. What the mask
      // leaves of kNone doesn't matter, because both matchers skip impossible patterns.
      pattern.isPossible &= number != TextKeys::kNone;
      pattern.items.emplace_back(number & ~SequenceItem::kMostItems, isJoined);
    };
    if (areRules) {  // an empty column separates both sides
      // The sum is taken in 64 bits, so counts from the table can't overflow it. It must be less
      // than the number of columns because of the one between the sides: 2 and 1 items need at
      // least 4 columns, of which 0, 1 and 3 are used.
      row.Check(std::cmp_less(std::int64_t{left} + right, found.size()) && left > 0);
      for (std::size_t i = 0; i < found.size(); ++i) {
        if (std::cmp_less(i, left) || (std::cmp_greater(i, left) && std::cmp_less_equal(i, left + right)))
          add(found[i], true);
      }
      return pattern;
    }
    row.Check(!found.empty());
    for (std::size_t i = 0; i < found.size(); ++i) {
      // The first item has no separator and starts a new set. Trimming turns " & " into " &",
      // hence the comparison below. With the separators "==>", " & " and an empty one, A, B and C
      // are read, C is joined to B, and the loop ends.
      const std::string_view separator = i > 0 ? TrimRight(std::string_view(separators[i - 1])) : "==>";
      if (separator.empty()) break;
      pattern.hasNoGaps |= separator == "-->";
      add(found[i], separator == " &");
    }
    return pattern;
  }

 private:
  // Depending on the client, items can be numbers in the other table and texts here, or vice versa. Numbers
  // as texts can have another width there.
  std::uint32_t ReadItem(const qjVar& column, ModelRow& row) const {
    // Which of the two forms is looked up depends on the item of this request, not on the type of
    // the column that is read.
    std::string text;
    std::optional<double> number;
    if (column.type == qjVar::kNumeric) {
      row.Value(column.name, number.emplace());
      text.resize(item.Width());
      NumberToText(*number, text);
    } else {
      row.Value(column.name, text);
      row.Recode(text);
      if (item.IsNumber()) number = TextToNumber(text);
    }
    if (!item.IsNumber()) {
      std::string_view its = TrimRight(std::string_view(text));
      // Such keys are numbers aligned at the right, so the leading blanks are made anew: "   12"
      // becomes "      12" if the keys here have width 8. Longer text isn't cut. For blank text,
      // min() keeps the prefix within the empty view.
      const bool isAtTheRight = item.column->type == qjVar::kNumeric && !item.key.format;
      if (!isAtTheRight) return keys.Find({its});
      its.remove_prefix(std::min(its.find_first_not_of(' '), its.size()));
      const std::size_t room = std::max(item.key.width, its.size());
      return keys.Find({std::string(room - its.size(), ' ').append(its)});
    }
    // Only text that couldn't be converted gets here without a number.
    if (!number) return TextKeys::kNone;
    const std::array<char, 8> key = KeyOfNumber(*number);
    return keys.Find({{key.data(), key.size()}});
  }

  const bool areRules;
  const KeyedColumn& item;
  const TextKeys& keys;
  const ListedColumns& columns;
};

// Finds the rules whose items a basket contains. Each rule is only checked for baskets with its rarest item.
class RuleMatcher {
 public:
  // Sequences are also matched here, as plain sets of items, if the baskets have no times.
  RuleMatcher(const std::vector<Pattern>& patterns, const Baskets& baskets)
      : byRarest(baskets.countsWith.size()) {
    for (std::uint32_t i = 0; i < patterns.size(); ++i) {
      // Impossible patterns get an entry too, so that an index in `items` is also the index of the
      // pattern.
      std::vector<std::uint32_t>& its = items.emplace_back();
      for (const SequenceItem each : patterns[i].items) its.push_back(each.Item());
      if (!patterns[i].isPossible) continue;
      const auto count = [&](std::uint32_t item) { return baskets.countsWith[item]; };
      // With items in 900, 40 and 300 baskets, the rule is listed under the second one and checked
      // for 40 baskets instead of 900. Each rule is listed once, so Match can't find it twice.
      // There must be at least one item.
      byRarest[*std::ranges::min_element(its, {}, count)].push_back(i);
    }
  }

  // The basket must be in ascending order, both for the binary search and for skipping repeated
  // items. Matches are appended to `found`, so the caller has to clear it.
  void Match(std::span<const std::uint32_t> basket, std::vector<std::uint32_t>& found) const {
    const auto has = [&](std::uint32_t item) { return std::ranges::binary_search(basket, item); };
    for (std::size_t i = 0; i < basket.size(); ++i) {
      if (i > 0 && basket[i] == basket[i - 1]) continue;
      for (const std::uint32_t rule : byRarest[basket[i]]) {
        if (std::ranges::all_of(items[rule], has)) found.push_back(rule);
      }
    }
    std::ranges::sort(found);
  }

 private:
  std::vector<std::vector<std::uint32_t>> items, byRarest;
};

// Finds the sequences that occur in a basket.
class SequenceMatcher {
 public:
  explicit SequenceMatcher(const std::vector<Pattern>& patterns) {
    for (std::uint32_t i = 0; i < patterns.size(); ++i) {
      if (!patterns[i].isPossible) continue;
      std::uint32_t size = 0, number = 0;
      // Patterns with the same beginning share its nodes. For A==>B and A==>B==>C, the second adds
      // only one node, and the two patterns end at sizes 2 and 3. Numbers are counted per size, so
      // a node is known by both values.
      for (const SequenceItem item : patterns[i].items) number = tree.FindOrAdd(size++, number, item);
      if (ends.size() < size) ends.resize(size);
      if (ends[size - 1].size() <= number) ends[size - 1].resize(number + 1);
      ends[size - 1][number].push_back(i);
    }
  }

  // Follows only those steps of the enumerator that continue a prefix in the tree. The number that
  // is returned for a prefix is the one its extensions are looked up with.
  void Match(const SparseRow<Purchase>& basket, SequenceEnumerator& enumerator,
             std::vector<std::uint32_t>& found) const {
    enumerator.Run(basket, [&](const SequenceEnumerator::Step& step) {
      const std::uint32_t number = tree.Find(step.size, step.number, step.next);
      if (number != SequenceTree::kNone && step.counts) AddEnding(step.size, number, found);
      return number;
    });
    // A sequence can occur several times in a basket. Sorting must come first, since unique() only
    // removes equal neighbours.
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
  }

  const SequenceTree& Tree() const { return tree; }
  // Adds the patterns whose last item is at index `place` of the prefix with this number.
  void AddEnding(std::uint32_t place, std::uint32_t number, std::vector<std::uint32_t>& found) const {
    // The list for a size reaches only to the highest number at which a pattern ends, so a prefix
    // that is merely part of longer patterns can lie beyond it.
    if (number >= ends[place].size()) return;
    const std::vector<std::uint32_t>& its = ends[place][number];
    found.insert(found.end(), its.begin(), its.end());
  }

 private:
  SequenceTree tree;
  std::vector<std::vector<std::vector<std::uint32_t>>> ends;  // patterns, by size and number
};

// Alternative to SequenceMatcher for requests where only the order of items matters. For each prefix of a
// pattern it has the list of events in the basket where the prefix can end, so the time doesn't depend on how
// often it occurs. Not thread-safe.
class OrderMatcher {
 public:
  explicit OrderMatcher(const SequenceMatcher& itsPatterns) : patterns(itsPatterns) {}

  // Searches depth first, with the prefixes still to be extended in `open`. Each prefix in the
  // tree is reached by one parent and one item, so no pattern is found twice and sorting is enough
  // at the end.
  void Match(const SparseRow<Purchase>& basket, SequenceEnumerator& enumerator,
             std::vector<std::uint32_t>& found) {
    const std::span<const SequenceEnumerator::Event> events = enumerator.Read(basket);
    byItem.resize(events.size());
    std::iota(byItem.begin(), byItem.end(), 0u);
    // The index as second key keeps the events of an item in ascending order, which ExtendPrefix
    // relies on.
    std::ranges::sort(byItem, {}, [&](std::uint32_t i) { return std::pair(events[i].item, i); });
    reached.clear();
    open.assign(1, Beginning());
    while (!open.empty()) {
      // This must be a copy, because ExtendPrefix adds to `open` while it still uses the prefix.
      const Beginning from = open.back();
      open.pop_back();
      // Works because the last prefix added is taken first. If two prefixes have the ranges 0 to 2
      // and 2 to 5, the second is extended from 5 on; when the first is taken, cutting to 2 drops
      // the second and all that came from it.
      reached.resize(from.end);  // removes the events of prefixes that are done
      ForItems(events, [&](std::span<const std::uint32_t> its) {
        ExtendPrefix(enumerator, events, from, its, false, found);
        // The first item of a pattern is never joined, so the empty prefix has no such extension.
        if (from.size > 0) ExtendPrefix(enumerator, events, from, its, true, found);
      });
    }
    std::ranges::sort(found);
  }

 private:
  struct Beginning {
    std::uint32_t size = 0, number = 0;
    std::size_t begin = 0, end = 0;  // range in `reached`, in ascending order
  };

  template <typename Use>
  void ForItems(std::span<const SequenceEnumerator::Event> events, Use use) const {
    for (auto next = byItem.begin(); next != byItem.end();) {
      const auto begin = next;
      while (next != byItem.end() && events[*next].item == events[*begin].item) ++next;
      use(std::span(begin, next));
    }
  }

  // Extends the prefix by one of the events `its`, which all have the same item.
  void ExtendPrefix(const SequenceEnumerator& enumerator, std::span<const SequenceEnumerator::Event> events,
                    const Beginning& from, std::span<const std::uint32_t> its, bool isJoined,
                    std::vector<std::uint32_t>& found) {
    const SequenceItem next(events[its.front()].item, isJoined);
    const std::uint32_t number = patterns.Tree().Find(from.size, from.number, next);
    if (number == SequenceTree::kNone) return;
    effort.Spend(5 * (its.size() + 1));
    const std::size_t begin = reached.size();
    // Both lists ascend, so this position only moves forward and one pass over each is enough. It
    // stops after the last end of the prefix that is earlier than the event, so an event can't
    // follow itself.
    std::size_t before = from.begin;
    for (const std::uint32_t event : its) {
      while (before < from.end && reached[before] < event) ++before;
      if (from.size > 0 && before == from.begin) continue;
      // For an item in a later set, the first end of the prefix has the largest distance; for one in the same
      // set, the last end before the event is the nearest.
      const bool fits =
          from.size == 0 || (isJoined ? enumerator.AreTogether(events[reached[before - 1]], events[event])
                                      : !enumerator.AreTogether(events[reached[from.begin]], events[event]));
      if (fits) reached.push_back(event);
    }
    // The longer prefix doesn't occur in the basket. It isn't added to `open`, which also rules
    // out everything that begins with it.
    if (reached.size() == begin) return;
    patterns.AddEnding(from.size, number, found);
    open.push_back({from.size + 1, number, begin, reached.size()});
  }

  const SequenceMatcher& patterns;
  std::vector<std::uint32_t> byItem;  // event indices, sorted by item
  std::vector<std::uint32_t> reached;
  std::vector<Beginning> open;
  Effort effort;
};

Status LoadPatterns(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets, const qjVar*& text,
                    std::vector<Pattern>& patterns) {
  const bool areRules = query.Has(query.kScoreRules);
  const VisibleTable& listed = ccx.furtherTables.front();
  // Declared outside the function below because the reader refers to it while the rows are loaded.
  ListedColumns columns;
  const Status status = Agreed(ccx, [&]() -> Status {
    constexpr std::int64_t kWidest = 32766;
    text = listed.table->columns->FindName(areRules ? U"_Rule_" : U"_Sequ_");
    if (query.Has(query.kScoreItemsets) || !text || text->type == qjVar::kNumeric) {
      return RefuseModel(ccx, listed);
    }
    if (text->length > kWidest) return areRules ? ZOLT_E_ARM_RULES_TOO_WIDE : ZOLT_E_ARM_SEQUENCES_TOO_WIDE;
    columns = FindItems(*listed.table->columns, areRules);
    std::vector<const qjVar*> read{text};
    read.insert(read.end(), columns.items.begin(), columns.items.end());
    read.insert(read.end(), columns.separators.begin(), columns.separators.end());
    for (const TextView name : {U"_NumLHS_", U"_NumRHS_"}) {
      const qjVar* const sides = areRules ? listed.table->columns->FindName(name) : nullptr;
      if (sides) read.push_back(sides);
    }
    // Only columns that are read are checked, so others in the table can have any form.
    for (const qjVar* const column : read) RETURN_IF_FAILED(CheckVarWithSig(ccx, listed, *column));
    return {};
  });
  RETURN_IF_FAILED(status);
  const PatternReader reader(query, baskets, columns);
  RETURN_IF_FAILED(LoadModel(ccx, listed, [&](ModelRow& row) { patterns.push_back(reader.Read(row)); }));
  return patterns.empty() ? RefuseModel(ccx, listed) : Status();
}

}  // namespace

// Loads the patterns, builds one matcher from them, and then writes a row with transaction and
// pattern for each match. Baskets without a match get no row.
Status ScoreBaskets(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets, RuleResult& result) {
  if (ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  const qjVar* text = nullptr;
  std::vector<Pattern> patterns;
  RETURN_IF_FAILED(LoadPatterns(ccx, query, baskets, text, patterns));
  const bool areRules = query.Has(query.kScoreRules);
  (areRules ? result.rules : result.sequences).count = static_cast<std::int64_t>(patterns.size());

  // Without times, all items must be in the basket.
  const auto* const timed = areRules || !query.Has(query.kSequences)
                                ? nullptr
                                : std::get_if<SparseMatrix<Purchase>>(&baskets.matrix);
  // Exactly one of the two is filled, depending on `timed`. After that they are only read, so all
  // chunks can share them.
  std::optional<RuleMatcher> rules;
  std::optional<SequenceMatcher> sequences;
  SequenceRules order = query.RulesOfSequences();
  const auto prepare = [&] {
    timed ? void(sequences.emplace(patterns)) : void(rules.emplace(patterns, baskets));
    // There is one setting for all patterns, so a single "-->" makes the whole table match without
    // gaps.
    order.withoutGaps |= std::ranges::any_of(patterns, &Pattern::hasNoGaps);
    return Status();
  };
  RETURN_IF_FAILED(Agreed(ccx, prepare));

  const KeyWriter transactions(query.transaction, *baskets.names);
  RowLayout layout;
  transactions.AddColumn(layout);
  const ServerTable &listed = *ccx.furtherTables.front().table, &scored = *ccx.visible.table;
  // Recoding can change the length of the text, so the column gets the length it has in the
  // encoding of the scored table.
  layout.AddChrVar(text->name, RecodedColumn(*text, *listed.encoding, *scored.encoding).length);
  constexpr std::uint32_t kRowsPerChunk = 1024;
  const auto write = [&](const auto& matrix, std::size_t chunk, RowWriter* rows) {
    SequenceEnumerator enumerator(order, baskets.columns);
    std::optional<OrderMatcher> orders;
    // Created for each chunk, as it changes its own lists while it matches.
    if (timed && order.OnlyOrderMatters()) orders.emplace(*sequences);
    std::vector<std::uint32_t> found;
    std::int64_t count = 0;
    const auto begin = static_cast<std::uint32_t>(chunk) * kRowsPerChunk;
    for (std::uint32_t i = begin; i < std::min(begin + kRowsPerChunk, matrix.Rows()); ++i) {
      found.clear();
      if (orders) {
        orders->Match((*timed)[i], enumerator, found);
      } else if (timed) {
        sequences->Match((*timed)[i], enumerator, found);
      } else {
        rules->Match(matrix[i].columns, found);
      }
      count += static_cast<std::int64_t>(found.size());
      for (const std::uint32_t pattern : found) {
        transactions.Write(i, *rows);
        rows->Add(patterns[pattern].text);
      }
    }
    return count;
  };
  std::int64_t count = 0;
  return std::visit(
      [&](const auto& matrix) {
        // Rounds up, so 2500 baskets give 3 chunks, the last with 452. The sum is formed in
        // std::size_t to keep it from overflowing 32 bits.
        const std::size_t chunks = (std::size_t{matrix.Rows()} + kRowsPerChunk - 1) / kRowsPerChunk;
        return WriteTableChunks(
            ccx, &layout, Chunks::OfEachProcess, chunks,
            [&](std::size_t chunk, RowWriter* rows) { return write(matrix, chunk, rows); }, count,
            result.stored[kScored]);
      },
      baskets.matrix);
}

}  // namespace zolt
