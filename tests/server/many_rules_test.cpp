// Searches that would find more rules or sequences than fit into memory.
#include <gmock/gmock.h>

#include <map>
#include <random>

#include "client/columns.h"
#include "client/rules.h"
#include "client/tables.h"
#include "runtime/text/strings.h"
#include "tests/memory_peak.h"
#include "tests/server_program.h"
#include "tests/test_rows.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// A server with little memory, and a table in which each basket has half of the items.
class ManyRules : public testing::Test {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers reserve a lot of virtual memory";
#endif
    server.emplace(1, std::vector<std::string>{"--addresses", "700"});
    Load("T", 200, 0.5);
  }

  // Each of 100 baskets has about this share of the items.
  void Load(const std::string& table, int items, double share) {
    std::mt19937 random(1);
    TestColumn basket{U"basket", {}}, item{U"item", {}}, time{U"time", {}};
    for (int i = 0; i < 100 * items; ++i) {
      if (random() >= share * 0x1p32) continue;
      basket.values.push_back(i / items);
      item.values.push_back(i % items);
      time.values.push_back(i % items);
    }
    Upload(server->Address(), table, TestRows({basket, item, time}));
  }

  static BasketRequest Ask(double support, std::uint32_t flags) {
    const bool areRules = flags & ARMParms::kRules;
    BasketRequest query{U"basket", U"item", areRules ? U"" : U"time"};
    ARMParms& parameters = query.parameters;
    parameters.flags = flags;
    parameters.minNumItems = parameters.sequMinNumItems = 2;
    parameters.maxNumItems = parameters.sequMaxNumItems = 4;
    parameters.minSupport = parameters.sequMinSupport = support;
    parameters.sequItemsetFilter = 2;
    return query;
  }

  std::optional<ServerProgram> server;
};

double ChosenLimit(const QJTable& summary, TextView label) {
  for (std::size_t row = 0; row < summary.Rows(); ++row) {
    if (FromUtf8(summary.Columns()[0].TextAt(row)) == label)
      return TextToNumber(summary.Columns()[1].TextAt(row)).value_or(0);
  }
  return 0;
}

double ChosenSupport(const QJTable& summary) { return ChosenLimit(summary, kMinimumSupport); }

constexpr std::uint32_t kSearches[] = {ARMParms::kRules | ARMParms::kRuleTable,
                                       ARMParms::kSequences | ARMParms::kSequenceTable};

TEST_F(ManyRules, FailSoonAndSuggestAHigherSupport) {
  for (const std::uint32_t flags : kSearches) {
    const MemoryPeak peak(server->ProcessIds().front());
    try {
      AskRules(server->Address(), {"T"}, Ask(5, flags));
      FAIL();
    } catch (const RequestFailed& failure) {
      EXPECT_EQ(failure.reply.status, ZOLT_E_MEMORY_LIMIT);
      EXPECT_THAT(failure.what(), testing::ContainsRegex("such as [0-9]+ baskets"));
    }
    EXPECT_LT(peak.Growth(), 200 << 20);
  }
}

// A set of 10 items can have 1022 rules.
TEST_F(ManyRules, FailSoonIfFewSetsHaveThem) {
  Load("U", 15, 0.9);
  BasketRequest query = Ask(5, ARMParms::kRules | ARMParms::kRuleTable);
  query.parameters.maxNumItems = 10;
  const MemoryPeak peak(server->ProcessIds().front());
  try {
    AskRules(server->Address(), {"U"}, query);
    FAIL();
  } catch (const RequestFailed& failure) {
    EXPECT_THAT(failure.what(), testing::ContainsRegex("such as [0-9]+ baskets"));
  }
  EXPECT_LT(peak.Growth(), 100 << 20);
}

TEST_F(ManyRules, AreFoundWithAHigherSupportIfTheClientAllowsThat) {
  std::map<std::uint32_t, std::pair<double, std::int64_t>> found;
  for (const std::uint32_t flags : kSearches) {
    const BasketResult result = AskRules(server->Address(), {"T"}, Ask(5, flags | ARMParms::kRaisesSupport));
    const double support = ChosenSupport(result.summary);
    EXPECT_GT(support, 5);
    found[flags] = {support, AskNumRows(server->Address(), {result.temporaryTables.at(0)})};
    EXPECT_GT(found[flags].second, 0);
    AskDrop(server->Address(), result.temporaryTables.at(0));
  }
  server.emplace(1);  // has enough memory for all results with that support
  Load("T", 200, 0.5);
  for (const auto& [flags, chosen] : found) {
    const BasketResult expected = AskRules(server->Address(), {"T"}, Ask(chosen.first, flags));
    EXPECT_EQ(AskNumRows(server->Address(), {expected.temporaryTables.at(0)}), chosen.second);
  }
}

// All baskets have some items, and 5 each have the same 20 of 400 others. With a higher support, the sets of
// four items would have none of these.
TEST_F(ManyRules, HaveFewerItemsIfManyAreInAllBaskets) {
  for (const auto& [processes, common] : {std::pair{1, 60}, {3, 61}}) {
    server.emplace(processes);
    TestColumn basket{U"basket", {}}, item{U"item", {}}, time{U"time", {}};
    for (int i = 0; i < 100; ++i) {
      for (int k = 0; k < common + 20; ++k) {
        basket.values.push_back(i);
        item.values.push_back(k < common ? k : k + i % 20 * 20);
        time.values.push_back(k);
      }
    }
    Upload(server->Address(), "U", TestRows({basket, item, time}));
    for (const std::uint32_t flags : kSearches) {
      SCOPED_TRACE(testing::Message() << common << " items, flags " << flags);
      const bool areRules = flags & ARMParms::kRules;
      BasketRequest query = Ask(3, flags | ARMParms::kRaisesSupport | ARMParms::kLimitsSize);
      query.parameters.flags |= ARMParms::kShortestRules;
      query.parameters.smallSetSupport = 3;
      query.parameters.ruleMaxNumRHS = 2;
      const BasketResult found = AskRules(server->Address(), {"U"}, query);
      EXPECT_EQ(ChosenLimit(found.summary, kMaximumSize), 3);
      EXPECT_EQ(ChosenSupport(found.summary), 3);
      const std::string& made = found.temporaryTables.at(0);
      EXPECT_GT(AskNumRows(server->Address(), {made, areRules ? U"_Lift_ = 20" : U"_Count_ = 5"}), 1000);
      AskDrop(server->Address(), made);
    }
  }
}

TEST_F(ManyRules, HaveTheSameSupportWithMoreMemory) {
  std::vector<double> supports;
  for (const char* const addresses : {"2600", "100000"}) {
    server.emplace(1, std::vector<std::string>{"--addresses", addresses});
    Load("T", 200, 0.5);
    BasketRequest query = Ask(4, ARMParms::kRules | ARMParms::kRuleTable | ARMParms::kRaisesSupport);
    query.parameters.ruleMinConf = 1;  // so that there are far fewer rules than sets
    supports.push_back(ChosenSupport(AskRules(server->Address(), {"T"}, query).summary));
  }
  EXPECT_GT(supports[0], 4);
  EXPECT_EQ(supports[0], supports[1]);
}

}  // namespace
}  // namespace zolt
