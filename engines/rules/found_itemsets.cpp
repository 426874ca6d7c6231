#include "engines/rules/found_itemsets.h"

#include <algorithm>

#include "runtime/text/strings.h"

namespace zolt {
namespace {

std::vector<SizedPiece> CutSets(const Itemsets& sets, std::uint32_t smallest, std::uint32_t largest) {
  return CutBySize(smallest, largest, [&](std::uint32_t size) { return sets.Count(size); });
}

// Layout and rows of the table of rules, from sets with up to `largest` items.
class RuleTable {
 public:
  RuleTable(const ArmQuestion& question, const Baskets& itsBaskets, std::uint32_t itsLargest)
      : baskets(itsBaskets),
        items(question.item, *baskets.items),
        largest(itsLargest),
        hasSetScore(question.columns.weights[kItemsetWeight].value.has_value()),
        hasScore(question.columns.weights[kRuleWeight].value.has_value()) {}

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

std::vector<SizedPiece> CutBySize(std::uint32_t smallest, std::uint32_t largest,
                                  const std::function<std::size_t(std::uint32_t size)>& count) {
  constexpr std::uint32_t kOfAPiece = 1024;
  std::vector<SizedPiece> pieces;
  for (std::uint32_t size = std::max(smallest, 1u); size <= largest; ++size) {
    const auto all = static_cast<std::uint32_t>(count(size));
    for (std::uint32_t begin = 0; begin < all; begin += kOfAPiece) {
      pieces.push_back({size, begin, std::min(begin + kOfAPiece, all)});
    }
  }
  return pieces;
}

void KeepLargest(std::atomic<std::uint32_t>& largest, std::uint32_t next) {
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
  its.IsNumber() ? row.Add(NumberOfKey(text)) : row.Add(text);
}

void KeyWriter::WriteNone(RowWriter& row) const {
  its.IsNumber() ? row.Add(kMissing) : row.Add(std::string_view());
}

void KeyWriter::Append(std::uint32_t key, std::string& text) const {
  const std::size_t begin = text.size();
  const std::string_view bytes = keys[key].text;
  text.resize(begin + Width(), ' ');
  if (its.IsNumber()) {
    NumberToText(NumberOfKey(bytes), std::span(text).subspan(begin));
  } else {
    std::ranges::copy(bytes.substr(0, Width()), text.begin() + static_cast<std::ptrdiff_t>(begin));
  }
}

Status ListPieces(RequestContext& ccx, const RowLayout* layout, Pieces whose, std::size_t pieces,
                  const PieceWriter& write, std::int64_t& count, TemporaryTable& made) {
  constexpr std::size_t kAtOnce = 64;
  if (layout) RETURN_IF_FAILED(AddTempTable(ccx, *layout, made));
  std::atomic<std::int64_t> rows = 0;
  const Status status = Agreed(ccx, [&]() -> Status {
    const bool areDealt = whose == Pieces::SameForAll;
    const auto holders = areDealt ? static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1)) : 1,
               mine = areDealt ? static_cast<std::size_t>(ccx.Grid().Rank()) : 0;
    for (std::size_t first = mine; mine < holders && first < pieces; first += kAtOnce * holders) {
      const std::size_t some = std::min(kAtOnce, (pieces - first + holders - 1) / holders);
      std::vector<std::vector<std::byte>> written(some);
      RETURN_IF_FAILED(RunJobs(ccx.Workers(), some, some, [&](std::size_t i) {
        std::optional<RowWriter> writer;
        if (layout) writer.emplace(*layout);
        rows += write(first + i * holders, writer ? &*writer : nullptr);
        if (writer) written[i] = writer->Take();
        return Status();
      }));
      for (std::size_t i = 0; i < some; ++i) {
        constexpr std::size_t kMostRows = std::size_t{1} << 32;  // of a chunk
        const std::int64_t number =
            areDealt ? static_cast<std::int64_t>((first + i * holders) * kMostRows) : -1;
        if (!written[i].empty()) RETURN_IF_FAILED(made.table->file->AddBufToFile(written[i], number));
      }
    }
    return {};
  });
  RETURN_IF_FAILED(status);
  count = ccx.Grid().Sum(rows);
  return {};
}

Status FoundItemsets::Find(RequestContext& ccx) {
  const double mostRows = baskets.rowsWith.empty() ? 0 : std::ranges::max(baskets.rowsWith);
  const double unit = question.Has(question.kShares) ? mostRows : 1;
  least = question.Has(question.kFittingSupport) ? ChooseLeastCount(baskets, question.maxNumItems)
                                                 : question.minSupport * unit;
  below = question.maxSupport * unit;
  const bool needsSets = question.sequItemsetFilter != 2 || question.Has(question.kRules);
  const std::int32_t most = needsSets ? question.maxNumItems : 1;
  const auto find = [&] { return FindItemsets(ccx.Grid(), ccx.Workers(), baskets, {least, most}, sets); };
  return Supervise(ccx, [&] { return AttemptTogether(ccx.Grid(), find); });
}

bool FoundItemsets::IsReported(Itemset set) const {
  return IsWithin(sets.CountOf(set), kMissing, below) &&
         IsWithin(sets.WeightsOf(set)[kItemsetWeight].value, question.minScore, question.maxScore);
}

std::uint32_t FoundItemsets::LargestReported() const {
  for (std::uint32_t size = sets.LargestSize(); size > 0; --size) {
    for (std::uint32_t place = 0; place < sets.Count(size); ++place) {
      if (IsReported({size, place})) return size;
    }
  }
  return 0;
}

// Items that no basket has aren't in any set, and the empty set has no item.
bool FoundItemsets::HasWantedItem(Itemset set) const {
  if (!question.HasKey()) return true;
  std::vector<std::uint32_t> items;
  sets.ItemsOf(set, items);
  const TextKeys& keys = baskets.items->All();
  return std::ranges::any_of(items, [&](std::uint32_t item) { return keys[item].text == question.key; });
}

Status FoundItemsets::List(RequestContext& ccx, ArmAnswer& answer) const {
  const std::uint32_t largest = answer.itemsets.largest = LargestReported();
  const auto smallest = static_cast<std::uint32_t>(question.minNumItems);
  const bool hasEmptySet = smallest == 0 && !question.HasKey() && IsWithin(baskets.count, least, below) &&
                           IsMissing(question.minScore) && IsMissing(question.maxScore);
  if (sets.LargestSize() == 0 || (largest == 0 && !hasEmptySet) || largest < smallest) return {};
  const bool hasScore = question.columns.weights[kItemsetWeight].value.has_value();
  const KeyWriter items(question.item, *baskets.items);
  RowLayout layout;
  for (const TextView name : {U"_SetSize_", U"_Count_", U"_Support_"}) layout.AddNumVar(name);
  if (hasScore) layout.AddNumVar(U"_Score_");
  for (std::size_t i = 1; i <= largest; ++i) items.AddColumn(layout, i, largest);

  const std::vector<SizedPiece> pieces = CutSets(sets, smallest, largest);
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
    if (number >= pieces.size()) return count;
    Effort effort;
    const SizedPiece piece = pieces[number];
    for (Itemset set{piece.size, piece.begin}; set.place < piece.end; ++set.place) {
      effort.Spend(20);
      if (!IsReported(set) || !HasWantedItem(set)) continue;
      sets.ItemsOf(set, its);
      add(set.size, sets.CountOf(set), sets.WeightsOf(set)[kItemsetWeight].value);
    }
    return count;
  };
  const RowLayout* const wanted = question.Has(question.kItemsetTable) ? &layout : nullptr;
  return ListPieces(ccx, wanted, Pieces::SameForAll, std::max(pieces.size(), std::size_t{1}), write,
                    answer.itemsets.count, answer.kept[kItemsets]);
}

Status FoundItemsets::ListRules(RequestContext& ccx, ArmAnswer& answer) const {
  const std::uint32_t largest = LargestReported();
  const auto smallest = static_cast<std::uint32_t>(question.minNumItems);
  if (largest == 0 || largest < smallest) return {};
  const RuleTable table(question, baskets, largest);
  const RuleWish wish{question.ruleMinConf,
                      question.ruleMaxConf,
                      question.ruleMinNumLHS,
                      question.ruleMaxNumLHS,
                      question.ruleMinNumRHS,
                      question.ruleMaxNumRHS,
                      question.Has(question.kShortestRules)};
  const std::vector<SizedPiece> pieces = CutSets(sets, smallest, largest);
  std::atomic<std::uint32_t> largestWithRule = 0;
  const auto write = [&](std::size_t number, RowWriter* rows) {
    const SizedPiece piece = pieces[number];
    std::int64_t count = 0;
    RuleFinder finder(sets, baskets.count, wish);
    std::string text;
    for (Itemset set{piece.size, piece.begin}; set.place < piece.end; ++set.place) {
      const Weights& weights = sets.WeightsOf(set);
      if (!IsReported(set) || !HasWantedItem(set) ||
          !IsWithin(weights[kRuleWeight].value, question.ruleMinScore, question.ruleMaxScore)) {
        continue;
      }
      const std::vector<Rule>& rules = finder.Of(set);
      count += static_cast<std::int64_t>(rules.size());
      if (!rows) continue;
      for (const Rule& rule : rules) table.Write(rule, sets.CountOf(set), weights, text, *rows);
    }
    if (count > 0) KeepLargest(largestWithRule, piece.size);
    return count;
  };
  const RowLayout layout = table.Layout();
  const RowLayout* const wanted = question.Has(question.kRuleTable) ? &layout : nullptr;
  RETURN_IF_FAILED(ListPieces(ccx, wanted, Pieces::SameForAll, pieces.size(), write, answer.rules.count,
                              answer.kept[kRules]));
  answer.rules.largest = static_cast<std::uint32_t>(ccx.Grid().Maximum(largestWithRule));
  return {};
}

}  // namespace zolt
