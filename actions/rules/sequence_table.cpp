// Finds sequences and lists them in a table.
#include <algorithm>

#include "actions/rules/lists.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Relation of sequences to frequent itemsets.
enum Filter : std::int32_t { kEachItem, kAllItems, kNoFilter };

struct Expectation {
  double probability = 1, lift = 1;  // expected values relative to the number of baskets
  double score = kMissing;
};

class SequenceList {
 public:
  SequenceList(const ArmQuestion& itsQuestion, const Baskets& itsBaskets, const FoundItemsets& itsSets)
      : question(itsQuestion), baskets(itsBaskets), frequent(itsSets) {}

  Status Find(RequestContext& ccx) {
    SequenceWish wish{.mostItems = question.sequMaxNumItems, .rules = question.RulesOfSequences()};
    if (!IsMissing(question.sequMinSupport)) wish.leastCount = question.sequMinSupport;
    if (question.sequItemsetFilter != kNoFilter) {
      wish.items.resize(baskets.items->All().Size());
      for (std::uint32_t i = 0; i < frequent.sets.Count(1); ++i)
        wish.items[frequent.sets.ItemAt({1, i})] = true;
    }
    const auto find = [&] { return FindSequences(ccx.Grid(), ccx.Workers(), baskets, wish, found); };
    return Supervise(ccx, [&] { return AttemptTogether(ccx.Grid(), find); });
  }

  Status List(RequestContext& ccx, ArmAnswer& answer) const;

 private:
  using Items = std::vector<SequenceItem>;

  bool IsWanted(std::uint32_t size, std::uint32_t number, Items& items, Expectation& expected) const;
  bool IsExpected(const Items& items, Expectation& expected) const;
  // Calls use(items, tally, expected) for the requested sequences in a chunk, and returns their number.
  template <typename Use>
  std::int64_t Visit(const SizedPiece& piece, Use use) const;
  // The layout for sequences of up to `largest` items.
  RowLayout Layout(std::uint32_t largest) const;
  void Write(const Items& items, const Sequences::Tally& tally, const Expectation& expected,
             std::uint32_t largest, RowWriter& row) const;
  bool HasSetScore() const {
    return question.sequItemsetFilter != kNoFilter && question.columns.weights[kItemsetWeight].value;
  }
  std::string_view Separator(SequenceItem next) const {
    return next.IsJoined() ? " & " : question.Has(question.kWithoutGaps) ? "-->" : "==>";
  }

  const ArmQuestion& question;
  const Baskets& baskets;
  const FoundItemsets& frequent;
  Sequences found;
};

bool SequenceList::IsExpected(const Items& items, Expectation& expected) const {
  if (question.sequItemsetFilter == kNoFilter) return true;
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
  distinct.erase(std::unique(distinct.begin(), distinct.end()), distinct.end());
  const bool areAll = question.sequItemsetFilter != kEachItem;
  Itemset set;
  if (!frequent.sets.Find(std::span(distinct).last(areAll ? distinct.size() : 1), set)) return false;
  expected.probability = (areAll ? frequent.sets.CountOf(set) : rarest) / baskets.count;
  const Weights& weights = frequent.sets.WeightsOf(set);
  expected.score = weights[kItemsetWeight].value;
  return frequent.IsReported(set) &&
         IsWithin(weights[kSequenceWeight].value, question.sequMinScore, question.sequMaxScore);
}

bool SequenceList::IsWanted(std::uint32_t size, std::uint32_t number, Items& items,
                            Expectation& expected) const {
  const auto [count, score] = found.TallyOf(size, number);
  if (count == 0 || !IsWithin(count, question.sequMinSupport, question.sequMaxSupport) ||
      !IsWithin(score, question.sequMinScore, question.sequMaxScore)) {
    return false;
  }
  found.tree.ItemsOf(size, number, items);
  const auto isKey = [&](SequenceItem each) {
    return baskets.items->All()[each.Item()].text == question.key;
  };
  expected = {};
  return (!question.HasKey() || std::ranges::any_of(items, isKey)) && IsExpected(items, expected);
}

void SequenceList::Write(const Items& items, const Sequences::Tally& tally, const Expectation& expected,
                         std::uint32_t largest, RowWriter& row) const {
  const KeyWriter columns(question.item, *baskets.items);
  const double support = tally.count * (1 / baskets.count);
  const auto chain = std::ranges::count_if(items, [](SequenceItem each) { return !each.IsJoined(); });
  row.Add(static_cast<double>(chain)).Add(tally.count).Add(support);
  if (question.sequItemsetFilter != kNoFilter) {
    row.Add(support / expected.probability).Add(support / expected.lift);
  }
  if (HasSetScore()) row.Add(expected.score);
  if (question.columns.weights[kSequenceWeight].value) row.Add(tally.score);
  std::string text;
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

template <typename Use>
std::int64_t SequenceList::Visit(const SizedPiece& piece, Use use) const {
  Items items;
  Expectation expected;
  Effort effort;
  std::int64_t count = 0;
  for (std::uint32_t i = piece.begin; i < piece.end; ++i) {
    effort.Spend(20);
    if (!IsWanted(piece.size, i, items, expected)) continue;
    ++count;
    use(items, found.TallyOf(piece.size, i), expected);
  }
  return count;
}

RowLayout SequenceList::Layout(std::uint32_t largest) const {
  const KeyWriter columns(question.item, *baskets.items);
  RowLayout layout;
  for (const TextView name : {U"_ChainLength_", U"_Count_", U"_Support_"}) layout.AddNumVar(name);
  if (question.sequItemsetFilter != kNoFilter) {
    layout.AddNumVar(U"_Probability_");
    layout.AddNumVar(U"_LiftProduct_");
  }
  if (HasSetScore()) layout.AddNumVar(U"_SetScore_");
  if (question.columns.weights[kSequenceWeight].value) layout.AddNumVar(U"_Score_");
  const std::size_t digits = std::to_string(largest).size();
  const bool isPadded = question.clientLevel < 4 || question.Has(question.kPaddedNumbers);
  for (std::size_t i = 1; i <= largest; ++i) {
    if (i > 1) {
      std::string number = std::to_string(i - 1);
      if (isPadded) number.insert(0, digits - number.size(), '0');
      layout.AddChrVar(U"_Separator" + FromAscii(number) + U"_", 3);
    }
    columns.AddColumn(layout, i, largest);
  }
  constexpr std::size_t kWidestText = 32767;
  const std::size_t width = largest * columns.Width() + 3 * (std::size_t{largest} - 1);
  layout.AddChrVar(U"_Sequ_", static_cast<std::int64_t>(std::min(width, kWidestText)));
  return layout;
}

// All sequences must be counted first, because the longest one determines the number of columns.
Status SequenceList::List(RequestContext& ccx, ArmAnswer& answer) const {
  const std::vector<SizedPiece> pieces = CutBySize(
      static_cast<std::uint32_t>(question.sequMinNumItems), static_cast<std::uint32_t>(found.levels.size()),
      [this](std::uint32_t size) { return found.levels[size - 1].counts.size(); });
  std::atomic<std::uint32_t> largest = 0;
  const auto measure = [&](std::size_t piece, RowWriter*) {
    return Visit(pieces[piece], [&](const Items& items, const Sequences::Tally&, const Expectation&) {
      KeepLargest(largest, static_cast<std::uint32_t>(items.size()));
    });
  };
  TemporaryTable& made = answer.kept[kSequences];
  RETURN_IF_FAILED(
      ListPieces(ccx, nullptr, Pieces::SameForAll, pieces.size(), measure, answer.sequences.count, made));
  const auto last = static_cast<std::uint32_t>(ccx.Grid().Maximum(largest));
  answer.sequences.largest = last;
  if (answer.sequences.count == 0 || !question.Has(question.kSequenceTable)) return {};

  const RowLayout layout = Layout(last);
  const auto write = [&](std::size_t piece, RowWriter* rows) {
    return Visit(pieces[piece],
                 [&](const Items& items, const Sequences::Tally& tally, const Expectation& expected) {
                   Write(items, tally, expected, last, *rows);
                 });
  };
  return ListPieces(ccx, &layout, Pieces::SameForAll, pieces.size(), write, answer.sequences.count, made);
}

}  // namespace

Status ListSequences(RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                     const FoundItemsets& frequent, ArmAnswer& answer) {
  SequenceList sequences(question, baskets, frequent);
  RETURN_IF_FAILED(sequences.Find(ccx));
  return sequences.List(ccx, answer);
}

}  // namespace zolt
