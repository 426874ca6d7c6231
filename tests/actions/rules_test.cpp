// Frequent itemsets, association rules and sequential patterns.
#include <gmock/gmock.h>

#include <map>
#include <set>

#include "client/columns.h"
#include "client/rows.h"
#include "client/rules.h"
#include "client/tables.h"
#include "engines/rules/baskets.h"
#include "numeric/random/hash.h"
#include "runtime/text/strings.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

class RulesTest : public ServiceTest {
 protected:
  // Each character is an item.
  void AddBaskets(const std::string& name, const std::vector<std::string>& baskets) const {
    TestColumn basket{U"basket", {}}, item{U"item", {}, {}};
    for (std::size_t i = 0; i < baskets.size(); ++i) {
      for (const char each : baskets[i]) {
        basket.values.push_back(static_cast<double>(i));
        item.texts.emplace_back(1, each);
      }
    }
    AddTable(name, {basket, item});
  }

  // Each character is an item, followed by its time: "a1b1c2".
  void AddEvents(const std::string& name, const std::vector<std::string>& baskets) const {
    TestColumn basket{U"basket", {}}, item{U"item", {}, {}}, time{U"time", {}}, code{U"code", {}};
    for (std::size_t i = 0; i < baskets.size(); ++i) {
      for (std::size_t k = 0; k < baskets[i].size(); k += 2) {
        basket.values.push_back(static_cast<double>(i));
        item.texts.emplace_back(1, baskets[i][k]);
        time.values.push_back(baskets[i][k + 1] - '0');
        code.values.push_back(baskets[i][k]);
      }
    }
    AddTable(name, {basket, item, time, code});
  }

  // Returns the rows of a table as texts, with trimmed values.
  std::vector<std::string> Lines(const std::string& table, std::vector<Text> columns) const {
    const QJTable rows = AskRows(address, {.rows = {table}, .columns = std::move(columns)});
    std::vector<std::string> lines(rows.Rows());
    for (const QJTabColumn& column : rows.Columns()) {
      for (std::size_t i = 0; i < lines.size(); ++i) {
        if (!lines[i].empty()) lines[i] += ' ';
        lines[i] += column.IsNumeric() ? NumberToText(column.Numbers()[i], 6)
                                       : std::string(TrimRight(column.TextAt(i)));
      }
    }
    return lines;
  }

  static BasketRequest Ask(std::uint32_t flags, std::int32_t largest, double support) {
    BasketRequest query{U"basket", U"item"};
    query.parameters.flags = flags;
    query.parameters.minNumItems = 1;
    query.parameters.maxNumItems = largest;
    query.parameters.minSupport = support;
    return query;
  }
};

TEST_P(RulesTest, FindsSetsAndRulesOfAKnownExample) {
  AddBaskets("T", {"abc", "ab", "ac", "bd", "abcd"});
  BasketRequest query = Ask(ARMParms::kItemsetTable | ARMParms::kRules | ARMParms::kRuleTable, 3, 2);
  query.parameters.ruleMinConf = 0.7;
  const BasketResult answer = AskRules(address, {"T"}, query);
  ASSERT_EQ(answer.temporaryTables.size(), 2u);
  EXPECT_THAT(Lines(answer.temporaryTables[0], {U"item1", U"item2", U"item3", U"_Count_"}),
              UnorderedElementsAre("a   4", "b   4", "c   3", "d   2", "b a  3", "c a  3", "c b  2", "d b  2",
                                   "c b a 2"));
  EXPECT_THAT(
      Lines(answer.temporaryTables[1], {U"_Rule_", U"_Confidence_", U"_Lift_"}),
      UnorderedElementsAre("a 1 .", "b 1 .", "c 1 .", "d 1 .", "b ==> a 0.75 0.9375", "a ==> b 0.75 0.9375",
                           "c ==> a 1 1.25", "a ==> c 0.75 1.25", "d ==> b 1 1.25", "b, c ==> a 1 1.25"));
}

TEST_P(RulesTest, FindsSequencesOfAKnownExample) {
  AddEvents("T", {"a1b1c2a4", "b1a3c3", "a2c5"});
  BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable | ARMParms::kItemsetTable, 2, 1);
  query.time = U"time";
  query.parameters.sequMinNumItems = 1;
  query.parameters.sequMaxNumItems = 2;
  query.parameters.sequItemsetFilter = 2;
  const BasketResult answer = AskRules(address, {"T"}, query);
  ASSERT_EQ(answer.temporaryTables.size(), 2u);
  EXPECT_THAT(Lines(answer.temporaryTables[0], {U"item1", U"_Count_"}),
              UnorderedElementsAre("a 3", "b 2", "c 3"));
  EXPECT_THAT(Lines(answer.temporaryTables[1], {U"_Sequ_", U"_Count_", U"_ChainLength_"}),
              UnorderedElementsAre("a 3 1", "b 2 1", "c 3 1", "a==>c 2 2", "b==>c 2 2", "b==>a 2 2",
                                   "a==>a 1 2", "c==>a 1 2", "a & b 1 1", "a & c 1 1"));

  query.parameters.sequMinNumItems = 2;
  query.parameters.sequMinWindow = 2;
  EXPECT_THAT(Lines(AskRules(address, {"T"}, query).temporaryTables[1], {U"_Sequ_", U"_Count_"}),
              UnorderedElementsAre("a & c 2", "b & c 2", "a & b 1", "b & a 1", "c & a 1", "a==>a 1",
                                   "b==>a 1", "a==>c 1"));
}

// The nine transactions in the textbook by Han and Kamber.
TEST_P(RulesTest, MatchesPublishedItemsets) {
  AddBaskets("T", {"125", "24", "23", "124", "13", "23", "13", "1235", "123"});
  BasketRequest query = Ask(ARMParms::kItemsetTable, 5, 2);
  EXPECT_THAT(Lines(AskRules(address, {"T"}, query).temporaryTables.at(0),
                    {U"item1", U"item2", U"item3", U"_Count_"}),
              UnorderedElementsAre("1   6", "2   7", "3   6", "4   2", "5   2", "2 1  4", "3 1  4", "5 1  2",
                                   "3 2  4", "4 2  2", "5 2  2", "3 2 1 2", "5 2 1 2"));
  query.parameters.flags = ARMParms::kRules | ARMParms::kRuleTable;
  query.parameters.minNumItems = 3;
  query.parameters.ruleMinConf = 0;
  query.parameters.ruleMinNumRHS = 1;
  query.key = "5";
  EXPECT_THAT(Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"_Rule_", U"_Confidence_"}),
              UnorderedElementsAre("1, 2 ==> 5 0.5", "1, 5 ==> 2 1", "2, 5 ==> 1 1", "1 ==> 2, 5 0.3333",
                                   "2 ==> 1, 5 0.2857", "5 ==> 1, 2 1"));
}

// The four customers in Zaki's paper.
TEST_P(RulesTest, MatchesPublishedSequences) {
  AddEvents("T", {"c1d1a2b2c2a3b3f3a4c4d4f4", "a2b2f2e3", "a1b1f1", "d1g1h1b3f3a4g4h4"});
  BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable, 5, 1);
  query.time = U"time";
  query.parameters.sequMinSupport = 2;
  const auto found = [&] {
    return Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"_Sequ_", U"_Count_"});
  };
  EXPECT_THAT(found(),
              UnorderedElementsAre("a 4", "b 4", "d 2", "f 4", "a & b 3", "a & f 3", "b & f 4", "b==>a 2",
                                   "d==>a 2", "d==>b 2", "d==>f 2", "f==>a 2", "a & b & f 3", "b & f==>a 2",
                                   "d==>b & f 2", "d==>b==>a 2", "d==>f==>a 2", "d==>b & f==>a 2"));
  // If both bounds are equal, only this value matches. Bounds may be in any order.
  query.parameters.sequMinSupport = query.parameters.sequMaxSupport = 3;
  EXPECT_THAT(found(), UnorderedElementsAre("a & b 3", "a & f 3", "a & b & f 3"));
  query.parameters.sequMinSupport = 5;
  EXPECT_THAT(found(),
              UnorderedElementsAre("a 4", "b 4", "f 4", "b & f 4", "a & b 3", "a & f 3", "a & b & f 3"));
}

TEST_P(RulesTest, DistinguishesSequencesByTime) {
  AddEvents("T", {"a1a2b3", "a1b5", "b1a1c2"});
  const auto sequences = [&](auto change) {
    BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable, 3, 1);
    query.time = U"time";
    query.parameters.sequMinNumItems = 2;
    change(query.parameters);
    const BasketResult answer = AskRules(address, {"T"}, query);
    return answer.temporaryTables.empty() ? std::vector<std::string>()
                                          : Lines(answer.temporaryTables[0], {U"_Sequ_", U"_Count_"});
  };
  EXPECT_THAT(sequences([](ARMParms& its) { its.sequMinSupport = 2; }), ElementsAre("a==>b 2"));
  EXPECT_THAT(sequences([](ARMParms& its) { its.sequMinSupport = 4; }), IsEmpty());
  EXPECT_THAT(sequences([](ARMParms& its) { its.sequMinDuration = 3; }), ElementsAre("a==>b 1"));
  EXPECT_THAT(sequences([](ARMParms& its) { its.sequMaxWindow = 1, its.sequMinNumItems = 3; }),
              UnorderedElementsAre("a==>a==>b 1", "a & b==>c 1"));
  EXPECT_THAT(sequences([](ARMParms& its) { its.flags |= its.kWholeSequences; }),
              UnorderedElementsAre("a-->b 1", "a-->a-->b 1", "a & b-->c 1"));
  // Consecutive equal items are merged.
  EXPECT_THAT(sequences([](ARMParms& its) { its.flags |= its.kWholeSequences, its.sequTimeAgg = 16; }),
              UnorderedElementsAre("a-->b 2", "a & b-->c 1"));
}

// Sequences without time limits are found by a different algorithm.
TEST_P(RulesTest, FindsTheSameSequencesWithBothAlgorithms) {
  std::vector<std::string> baskets(40);
  std::uint32_t state = 1;
  const auto next = [&](std::uint32_t below) {
    return (state = state * 1664525 + 1013904223) / 65536 % below;
  };
  for (std::string& basket : baskets) {
    for (std::uint32_t i = 0, count = 3 + next(7); i < count; ++i) {
      (basket += static_cast<char>('a' + next(4))) += static_cast<char>('1' + next(5));
    }
  }
  AddEvents("T", baskets);
  const auto sequences = [&](double longest) {
    BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable, 3, 1);
    query.time = U"time";
    query.parameters.sequMaxNumItems = 4;
    query.parameters.sequMinSupport = 5;
    query.parameters.sequMaxDuration = longest;
    return Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"_Sequ_", U"_Count_"});
  };
  const std::vector<std::string> all = sequences(1000);
  EXPECT_GT(all.size(), 50u);
  EXPECT_THAT(sequences(kMissing), UnorderedElementsAreArray(all));
}

// A time limit that is never exceeded selects the algorithm that enumerates all occurrences.
TEST_P(RulesTest, ScoresTheSameSequencesWithBothAlgorithms) {
  std::vector<std::string> baskets(60);
  for (std::uint64_t i = 0; i < baskets.size(); ++i) {
    for (std::uint64_t k = 0; k < 2 + i % 9; ++k) {
      const std::uint64_t lot = smix64(i * 100 + k);
      (baskets[i] += static_cast<char>('a' + lot % 4)) += static_cast<char>('1' + lot / 4 % 5);
    }
  }
  AddEvents("T", baskets);
  BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable, 3, 1);
  query.time = U"time";
  query.parameters.sequMaxNumItems = 4;
  query.parameters.sequMinSupport = 4;
  const std::string found = AskRules(address, {"T"}, query).temporaryTables.at(0);
  query.parameters.flags = ARMParms::kSequences | ARMParms::kScoreSequences;
  const auto score = [&](double longest) {
    query.parameters.sequMaxDuration = longest;
    const Selection rows{.table = "T", .furtherTables = {found}};
    return Lines(AskRules(address, rows, query).temporaryTables.at(0), {U"basket", U"_Sequ_"});
  };
  const std::vector<std::string> all = score(1000);
  EXPECT_GT(all.size(), 1000u);
  EXPECT_THAT(score(kMissing), UnorderedElementsAreArray(all));
}

// A customer who buys the same few items again and again has each sequence in too many ways to enumerate.
TEST_P(RulesTest, ScoresCustomersWithManyOccurrences) {
  std::string busy;
  for (int i = 0; i < 2000; ++i) (busy += static_cast<char>('a' + i % 3)) += static_cast<char>('0' + i / 25);
  AddEvents("T", {"a1b2c3a4b5c6a7b8", busy, "c1b2a3"});
  BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable, 3, 1);
  query.time = U"time";
  query.parameters.sequMaxNumItems = 8;
  query.parameters.sequMinNumItems = 8;
  query.parameters.sequMinSupport = 1;
  const std::string found =
      AskRules(address, {.table = "T", .where = U"basket = 0"}, query).temporaryTables.at(0);
  ASSERT_EQ(AskNumRows(address, {found}), 1);
  query.parameters.flags = ARMParms::kSequences | ARMParms::kScoreSequences;
  const Selection rows{.table = "T", .furtherTables = {found}};
  EXPECT_THAT(Lines(AskRules(address, rows, query).temporaryTables.at(0), {U"basket"}),
              UnorderedElementsAre("0", "1"));
}

// Scoring must find as many matches as mining.
TEST_P(RulesTest, ScoresTheRulesAndSequencesItHasFound) {
  AddEvents("T", {"a1b1c2a4", "b1a3c3", "a2c5", "d1", "d1a1b2b3c9", "c1b2a3"});
  for (const bool areRules : {true, false}) {
    for (const std::int64_t level : {9, 3}) {
      const TextView item = level > 3 && areRules ? U"item" : U"code";
      BasketRequest query = Ask(areRules ? ARMParms::kRules | ARMParms::kRuleTable
                                         : ARMParms::kSequences | ARMParms::kSequenceTable,
                                3, 1);
      query.item = item;
      query.clientLevel = level;
      query.time = U"time";
      query.parameters.sequMaxNumItems = 3;
      query.parameters.sequMinWindow = 1;
      const std::string found = AskRules(address, {"T"}, query).temporaryTables.at(0);
      query.parameters.flags =
          areRules ? ARMParms::kScoreRules : ARMParms::kScoreSequences | ARMParms::kSequences;
      const std::string scored =
          AskRules(address, {.table = "T", .furtherTables = {found}}, query).temporaryTables.at(0);
      const Text text = areRules ? U"_Rule_" : U"_Sequ_";
      std::map<std::string, double> counts;
      for (const std::string& line : Lines(scored, {text})) ++counts[line];
      std::vector<std::string> expected = Lines(found, {text, areRules ? U"_SetCount_" : U"_Count_"}), lines;
      for (const auto& [line, count] : counts) lines.push_back(line + ' ' + NumberToText(count, 6));
      EXPECT_GT(lines.size(), 10u);
      EXPECT_THAT(lines, UnorderedElementsAreArray(expected));
    }
  }
}

TEST_P(RulesTest, RecognizesNumbersInWiderColumns) {
  AddEvents("T", {"a1b1", "a1b1", "c1"});
  BasketRequest query = Ask(ARMParms::kRules | ARMParms::kRuleTable, 2, 2);
  query.item = U"code";
  query.parameters.minNumItems = 2;
  FillField(query.parameters.itemFmtName, U"BEST17.");
  const std::string found = AskRules(address, {"T"}, query).temporaryTables.at(0);
  query.parameters.flags = ARMParms::kScoreRules;
  query.parameters.itemFmtName[0] = 0;
  const BasketResult scored = AskRules(address, {.table = "T", .furtherTables = {found}}, query);
  EXPECT_EQ(Lines(scored.temporaryTables.at(0), {U"basket"}).size(), 4u);
}

// How many baskets contain an item set, with the sum and the minimum of its weight in them.
struct Expected {
  double count = 0, sum = 0, least = kMissing;
};

// Expected result: counts all subsets. Items are letters.
std::map<std::string, Expected> CountAllSets(const std::vector<std::map<char, double>>& baskets) {
  std::map<std::string, Expected> sets;
  for (const std::map<char, double>& basket : baskets) {
    const std::vector<std::pair<char, double>> items(basket.begin(), basket.end());
    for (unsigned chosen = 1; chosen < 1u << items.size(); ++chosen) {
      std::string set;
      double sum = 0;
      for (std::size_t i = 0; i < items.size(); ++i) {
        if (!(chosen >> i & 1)) continue;
        set += items[i].first;
        sum += items[i].second;
      }
      Expected& its = sets[set];
      ++its.count;
      its.sum += sum;
      its.least = IsMissing(its.least) ? sum : std::min(its.least, sum);
    }
  }
  return sets;
}

TEST_P(RulesTest, MatchesASimpleLoop) {
  std::vector<std::map<char, double>> baskets(100);
  TestColumn basket{U"basket", {}}, item{U"item", {}, {}}, price{U"price", {}};
  std::uint32_t state = 1;
  const auto next = [&](std::uint32_t below) {
    return (state = state * 1664525 + 1013904223) / 65536 % below;
  };
  for (int i = 0; i < 700; ++i) {
    const std::uint32_t number = next(100);
    const char letter = static_cast<char>('a' + std::min(next(9), next(9)));
    const double value = next(16);
    baskets[number][letter] += value;
    basket.values.push_back(number);
    item.texts.emplace_back(1, letter);
    price.values.push_back(value);
  }
  AddTable("T", {basket, item, price});
  BasketRequest query = Ask(ARMParms::kItemsetTable, 4, 5);
  query.weight = U"price";
  for (const Combining aggregate : {Combining::Sum, Combining::Mean, Combining::Least}) {
    query.parameters.weightAgg = static_cast<std::int32_t>(aggregate);
    std::vector<std::string> expected;
    for (const auto& [set, its] : CountAllSets(baskets)) {
      if (its.count < 5 || set.size() > 4) continue;
      const double score = aggregate == Combining::Sum    ? its.sum
                           : aggregate == Combining::Mean ? its.sum / its.count
                                                          : its.least;
      std::string line;
      for (std::size_t i = 0; i < 4; ++i)
        line += i < set.size() ? std::string{set[set.size() - 1 - i], ' '} : " ";
      expected.push_back(line + NumberToText(its.count, 6) + ' ' + NumberToText(score, 6));
    }
    const std::string found = AskRules(address, {"T"}, query).temporaryTables.at(0);
    EXPECT_THAT(Lines(found, {U"item1", U"item2", U"item3", U"item4", U"_Count_", U"_Score_"}),
                UnorderedElementsAreArray(expected));
  }
}

// Each family of baskets has three items of its own, so with many families the baskets are sparse.
TEST_P(RulesTest, FindsAllSetsHoweverFullBasketsAre) {
  for (const int families : {2, 40}) {
    TestColumn basket{U"basket", {}}, item{U"item", {}};
    for (int i = 0; i < 5 * families; ++i) {
      for (int k = 0; k < 3; ++k) {
        basket.values.push_back(i);
        item.values.push_back(i % families * 3 + k);
      }
    }
    AddTable("T", {basket, item});
    const std::string found =
        AskRules(address, {"T"}, Ask(ARMParms::kItemsetTable, 3, 5)).temporaryTables.at(0);
    EXPECT_EQ(AskNumRows(address, {found}), 7 * families);
    EXPECT_EQ(AskNumRows(address, {found, U"_Count_ = 5"}), 7 * families);
    AskDrop(address, "T");
  }
}

// Processes receive only the ends of short baskets, but complete long ones. Items occur twice, and each third
// one is too rare.
TEST_P(RulesTest, MatchesASimpleLoopForLongBaskets) {
  // Size of random baskets, and of the item sets to find.
  struct Case {
    std::uint32_t baskets, longest, items;
    std::int32_t size;
  };
  std::uint32_t state = 1;
  const auto next = [&](std::uint32_t below) { return (state = state * 1664525 + 1013904223) / 256 % below; };
  for (const Case& its : {Case{9000, 9, 100, 1},
                          {9000, 9, 100, 2},
                          {9000, 9, 12, 2},
                          {600, 60, 400, 2},
                          {120, 130, 900, 2},
                          {120, 130, 200, 2}}) {
    constexpr int kLeast = 3;
    TestColumn basket{U"basket", {}}, item{U"item", {}};
    std::map<std::pair<double, double>, int> counts;  // the larger item first; single items have it twice
    for (std::uint32_t i = 0; i < its.baskets; ++i) {
      std::set<double> items;
      for (std::uint32_t k = next(its.longest); k-- > 0;) {
        basket.values.push_back(i);
        item.values.push_back(k % 3 == 1 ? its.items + next(1 << 20) : next(its.items));
        items.insert(item.values.back());
      }
      for (const double one : items) {
        for (const double other : items) {
          if (other == one || (other < one && its.size > 1)) ++counts[{one, other}];
        }
      }
    }
    std::erase_if(counts, [](const auto& each) { return each.second < kLeast; });
    AddTable("T", {basket, item});
    BasketRequest query = Ask(ARMParms::kItemsetTable, its.size, kLeast);
    query.clientLevel = 3;
    const QJTable rows = AskRows(address, {.rows = {AskRules(address, {"T"}, query).temporaryTables.at(0)}});
    std::map<std::pair<double, double>, int> found;
    for (std::size_t i = 0; i < rows.Rows(); ++i) {
      const auto at = [&](std::size_t column) { return rows.Columns()[column].Numbers()[i]; };
      found[{at(3), at(at(0) == 1 ? 3 : 4)}] += static_cast<int>(at(1));
    }
    EXPECT_TRUE(found == counts) << its.longest << " of " << its.items << " in sets of " << its.size;
    AskDrop(address, "T");
  }
}

// All processes return some of them. The rows of a basket are far apart, so several threads and processes
// have rows of it.
TEST_P(RulesTest, CollectsBasketsWithAnyKeys) {
  constexpr int kBaskets = 15'001;
  TestColumn number{U"number", {}}, text{U"text", {}, {}}, item{U"item", {}, {}};
  for (const char each : {'a', 'b', 'c'}) {
    for (int i = 0; i < kBaskets; ++i) {
      if (each == 'c' && i % 3 != 0) continue;
      number.values.push_back(i == 0 && each == 'b' ? -0.0 : i / 4.0);
      text.texts.push_back(std::string(i % 50 == 0 ? 250 + i / 50 % 10 : 0, 'x') + std::to_string(i));
      item.texts.emplace_back(1, each);
    }
  }
  AddTable("T", {number, text, item});
  for (const TextView basket : {U"number", U"text"}) {
    BasketRequest query = Ask(ARMParms::kItemsetTable, 2, 1);
    query.basket = basket;
    EXPECT_THAT(
        Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"item1", U"item2", U"_Count_"}),
        UnorderedElementsAre("a  15001", "b  15001", "c  5001", "b a 15001", "c a 5001", "c b 5001"));
  }
}

// Consecutive rows of a basket are sent with one key, even if rows in between are skipped.
TEST_P(RulesTest, CollectsBasketsWithConsecutiveRows) {
  constexpr int kBaskets = 9'000;
  TestColumn number{U"number", {}}, text{U"text", {}, {}}, item{U"item", {}, {}}, time{U"time", {}};
  for (int i = 0; i < kBaskets; ++i) {
    for (const auto& [each, when] : {std::pair{"x", kMissing}, {"b", 1}, {"", 2}, {"a", i % 3}, {"b", 4}}) {
      number.values.push_back(i == 7 ? kMissing : i);
      text.texts.push_back(
          i == 7 ? "" : std::string(i % 100 == 0 ? 249 + i / 100 % 7 : 0, 'x') + std::to_string(i));
      item.texts.emplace_back(each);
      time.values.push_back(when);
    }
  }
  AddTable("T", {number, text, item, time});
  for (const TextView basket : {U"number", U"text"}) {
    BasketRequest query = Ask(ARMParms::kSequences | ARMParms::kSequenceTable | ARMParms::kSkipMissing |
                                  ARMParms::kSkipMissingTimes,
                              2, 1);
    query.basket = basket;
    query.time = U"time";
    EXPECT_THAT(
        Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"_Sequ_", U"_Count_"}),
        UnorderedElementsAre("a 8999", "b 8999", "a==>b 8999", "b==>b 8999", "a & b 2999", "b==>a 3000"));
  }
}

// Each basket contains an item and the next one.
TEST_P(RulesTest, SupportsMoreItemsThanTwoBytesCount) {
  for (const int items : {32'768, 32'769}) {
    TestColumn basket{U"basket", {}}, item{U"item", {}};
    for (int i = 0; i < 2 * (items - 1); ++i) {
      basket.values.push_back(i / 2);
      item.values.push_back(i / 2 + i % 2);
    }
    const std::string name = "T" + std::to_string(items);
    AddTable(name, {basket, item});
    BasketRequest query = Ask(ARMParms::kItemsetTable, 3, 1);
    query.parameters.minNumItems = 2;
    query.clientLevel = 3;
    const std::vector<std::string> pairs =
        Lines(AskRules(address, {name}, query).temporaryTables.at(0), {U"item1", U"item2"});
    ASSERT_EQ(std::ssize(pairs), items - 1);
    EXPECT_THAT(pairs.back(),
                testing::ContainsRegex(std::to_string(items - 1) + " +" + std::to_string(items - 2)));
  }
}

TEST_P(RulesTest, ListsShortSetsFirst) {
  TestColumn basket{U"basket", {}}, item{U"item", {}};
  for (int i = 0; i < 3000; ++i) {
    basket.values.push_back(i / 3);
    item.values.push_back(i);
  }
  AddTable("T", {basket, item});
  const std::string found =
      AskRules(address, {"T"}, Ask(ARMParms::kItemsetTable, 3, 1)).temporaryTables.at(0);
  const QJTable sets = AskRows(address, {.rows = {found}, .columns = {U"_SetSize_"}});
  ASSERT_EQ(sets.Rows(), 7000u);
  EXPECT_TRUE(std::ranges::is_sorted(sets.Columns()[0].Numbers()));
}

TEST_P(RulesTest, OmitsInsignificantRules) {
  std::vector<std::string> baskets(100, "e");
  for (std::size_t i = 0; i < 15; ++i) baskets[i] = i < 12 ? "ab" : "cd";
  AddBaskets("T", baskets);
  const std::string found =
      AskRules(address, {"T"}, Ask(ARMParms::kItemsetTable | ARMParms::kFittingSupport, 2, 1))
          .temporaryTables.at(0);
  EXPECT_THAT(Lines(found, {U"item1", U"item2", U"_Count_"}),
              UnorderedElementsAre("a  12", "b  12", "e  85", "b a 12"));
}

TEST_P(RulesTest, FindsItemsetsWithZeroTotalWeight) {
  AddTable("T", {{U"basket", {1, 2, 1, 2}}, {U"item", {}, {"a", "a", "b", "b"}}, {U"profit", {3, -3, 3, 0}}});
  BasketRequest query = Ask(ARMParms::kItemsetTable, 1, 1);
  query.weight = U"profit";
  query.parameters.minScore = query.parameters.maxScore = 0;
  const BasketResult answer = AskRules(address, {"T"}, query);
  ASSERT_EQ(answer.temporaryTables.size(), 1u);
  EXPECT_THAT(Lines(answer.temporaryTables[0], {U"item1", U"_Score_"}), ElementsAre("a 0"));
}

// In a grid, which zero is found first depends on timing.
TEST_P(RulesTest, TreatsBothZerosAsEqual) {
  AddTable("T", {{U"basket", {1}}, {U"item", {}, {"a"}}, {U"profit", {-3}}, {U"units", {0}}});
  BasketRequest query = Ask(ARMParms::kItemsetTable, 1, 1);
  query.weight = U"profit";
  FillField(query.parameters.freqName, U"units");
  const QJTable sets =
      AskRows(address, {{AskRules(address, {"T"}, query).temporaryTables.at(0)}, {U"_Score_"}});
  ASSERT_EQ(sets.Columns()[0].Numbers()[0], 0);
  EXPECT_FALSE(std::signbit(sets.Columns()[0].Numbers()[0]));
}

// Options of the action, on the baskets abc, ab, ac, bd and abcd.
TEST_P(RulesTest, RespectsAllBounds) {
  AddBaskets("T", {"abc", "ab", "ac", "bd", "abcd"});
  const auto rules = [&](auto change) {
    BasketRequest query = Ask(ARMParms::kRules | ARMParms::kRuleTable, 3, 2);
    query.parameters.minNumItems = 2;
    change(query, query.parameters);
    return Lines(AskRules(address, {"T"}, query).temporaryTables.at(0), {U"_Rule_"});
  };
  const auto all = {"b ==> a",    "a ==> b",    "c ==> a",    "a ==> c",    "d ==> b",
                    "b ==> d",    "c ==> b",    "b ==> c",    "b, c ==> a", "a, c ==> b",
                    "a, b ==> c", "a ==> b, c", "b ==> a, c", "c ==> a, b"};
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.ruleMinConf = 0; }), UnorderedElementsAreArray(all));
  const auto shortest = [](auto&, ARMParms& its) { its.ruleMinConf = 0, its.flags |= its.kShortestRules; };
  EXPECT_THAT(rules(shortest),
              UnorderedElementsAre("b ==> a", "a ==> b", "c ==> a", "a ==> c", "d ==> b", "b ==> d",
                                   "c ==> b", "b ==> c", "a ==> b, c", "b ==> a, c", "c ==> a, b"));
  // Rules with low confidence may be extensions of rules above the upper bound.
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.ruleMinConf = 0, its.ruleMaxConf = 0.6; }),
              UnorderedElementsAre("b ==> d", "b ==> c", "a ==> b, c", "b ==> a, c"));
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.ruleMinNumLHS = its.ruleMaxNumLHS = 2; }),
              UnorderedElementsAre("b, c ==> a", "a, c ==> b", "a, b ==> c"));
  EXPECT_THAT(rules([](BasketRequest& query, auto&) { query.key = "d"; }),
              UnorderedElementsAre("d ==> b", "b ==> d"));
  EXPECT_THAT(rules([](BasketRequest& query, auto&) { query.key = "d   "; }),
              UnorderedElementsAre("d ==> b", "b ==> d"));
  EXPECT_THAT(rules([](BasketRequest& query, auto&) { query.key = "x"; }), IsEmpty());
  EXPECT_THAT(rules([](BasketRequest& query, auto&) { query.key = " "; }), IsEmpty());
  // If both bounds are equal, only this value matches.
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.ruleMinConf = its.ruleMaxConf = 1; }),
              UnorderedElementsAre("c ==> a", "d ==> b", "b, c ==> a"));
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.minSupport = its.maxSupport = 3, its.ruleMinConf = 0.8; }),
              UnorderedElementsAre("c ==> a"));
  // Rare sets may be extensions of sets above the upper bound.
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.maxSupport = 3, its.ruleMinConf = 0.7; }),
              UnorderedElementsAre("d ==> b", "b, c ==> a"));
  // Support relative to the four rows with a.
  EXPECT_THAT(rules([](auto&, ARMParms& its) { its.minSupport = 0.7, its.flags |= its.kFractions; }),
              UnorderedElementsAre("b ==> a", "a ==> b", "c ==> a", "a ==> c"));
}

INSTANTIATE_TEST_SUITE_P(Processes, RulesTest, kProcesses);

}  // namespace
}  // namespace zolt
