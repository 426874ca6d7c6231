// Grouping by numbers with many digits: our own client gets a group for each distinct number, from one
// process and from grids.
#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <set>

#include "client/aggregates.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "host/api/formats.h"
#include "tests/failure.h"
#include "tests/relay.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

// These tests store doubles in column k of a table T, have the server group or filter the rows by
// k, and compare the key texts or the number of groups with what the doubles should give. Requests
// through the fixture's address act as our own client, while those through the relay of
// ForOtherClients get the shorter texts of other clients. The table name is fixed, so a test that
// loops must drop T before it adds the next one.
class LongNumbersTest : public ServiceTest {
 protected:
  void Add(const std::vector<double>& keys) {
    // With x at 1 in every row, a cross table of k by x has a single column.
    std::vector<double> x(keys.size(), 1);
    AddTable("T", {{U"k", keys}, {U"x", std::move(x)}});
  }
  static Selection ByKey(const Text& format = {}) {
    Selection rows{.table = "T"};
    rows.by.columns = {U"k"};
    if (!format.empty()) rows.by.formats = {format};
    // Groups come in numeric order, which the expected lists rely on: as text, "1.7E12" would
    // precede "5".
    rows.by.flags = flag::levelsByValue;
    return rows;
  }
  // Returns the group keys of a summary.
  std::vector<std::string> Keys(const ServerAddress& server, const Text& format = {}) const {
    std::vector<std::string> keys;
    const std::vector<Text> column{U"x"};
    for (const GroupStatistics& group : AskGroupSummary(server, ByKey(format), column)) {
      keys.emplace_back(TrimBlanks(std::string_view(group.keys.at(0))));
    }
    return keys;
  }
  std::vector<std::string> Keys(const Text& format = {}) const { return Keys(address, format); }
};
INSTANTIATE_TEST_SUITE_P(Processes, LongNumbersTest, kProcesses);

TEST_P(LongNumbersTest, ShowAllDigitsOfWholeNumbersAndFifteenOfOthers) {
  using testing::ElementsAre;
  // 0.1 + 0.2 is 0.30000000000000004 as a double, so it differs from 0.3, but fifteen digits give
  // "0.3" for both and they form one group. Whole numbers keep all sixteen digits, so 2^53 and
  // 2^53 - 1 stay apart.
  const struct {
    std::vector<double> values;
    std::vector<std::string> keys;
  } kCases[] = {
      {{1.7e12, 1.7e12 + 1000, 1.7e12 + 2000}, {"1700000000000", "1700000001000", "1700000002000"}},
      {{0x1p53, 0x1p53 - 1, 1 - 0x1p53}, {"-9007199254740991", "9007199254740991", "9007199254740992"}},
      {{-122.41941551, -122.41941552}, {"-122.41941552", "-122.41941551"}},
      {{0.1 + 0.2, 0.3}, {"0.3"}},
      {{2.2 * 3, 6.6, 0.1 * 3 * 30, 9}, {"6.6", "9"}},
      {{1.0 / 3, 1e-300, 1e300}, {"1E-300", "0.333333333333333", "1E300"}},
  };
  for (const auto& [values, keys] : kCases) {
    Add(values);
    EXPECT_EQ(Keys(), keys);
    AskDrop(address, "T");
  }
}

// Explicit formats still merge numbers, and other clients distinguish numbers by 12 characters.
TEST_P(LongNumbersTest, AreMergedByShorterFormats) {
  // 1700000001000 has 13 digits and 1.700000001E12 has 14 characters, so within 12 characters both
  // large keys become "1.7E12".
  Add({1.7e12, 1.7e12 + 1000, 5});
  const std::vector<std::string> expected{"5", "1.7E12"};
  EXPECT_EQ(Keys(U"BEST12."), expected);
  EXPECT_EQ(Keys(ForOtherClients(address).address), expected);
}

// Conditions see the same texts as programs, also in the copies of small tables and in sort orders that the
// server stores. Other clients see at most 12 characters.
TEST_P(LongNumbersTest, AreSelectedByAllDigits) {
  Add({1.7e12 + 1000, 1.7e12, 1.8e12, 17});
  const Relay others = ForOtherClients(address);
  // Our client sees "1700000001000" and others see "1.7E12", so each condition finds the two rows
  // for one client and none for the other.
  const Selection ours{.table = "T", .where = U"substr(k, 1, 3) = '170'"},
      theirs{.table = "T", .where = U"substr(k, 1, 3) = '1.7'"};
  const auto count = [](const ServerAddress& server, const Selection& rows, std::int32_t order) {
    return AskRows(server, {.rows = rows, .columns = {U"k"}, .storedOrder = order}).Rows();
  };
  // Alternating the clients would reveal a result kept for one of them and then given to the
  // other.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(AskNumRows(address, ours), 2);
    EXPECT_EQ(AskNumRows(address, theirs), 0);
    EXPECT_EQ(AskNumRows(others.address, ours), 0);
    EXPECT_EQ(AskNumRows(others.address, theirs), 2);
  }
  // Both orders use the same condition, but each is made with its own client's texts: the first
  // holds two rows, the second none. An order belongs to that kind of client, and the other gets a
  // not-found status for it.
  const std::int32_t ourOrder = AskSortOrder(address, ours, {{U"k"}}),
                     theirOrder = AskSortOrder(others.address, ours, {{U"k"}});
  EXPECT_EQ(count(address, ours, ourOrder), 2u);
  EXPECT_EQ(count(others.address, ours, theirOrder), 0u);
  EXPECT_EQ(StatusOfRequest([&] { (void)count(others.address, ours, ourOrder); }),
            ZOLT_E_SORT_ORDER_NOT_FOUND);
}

TEST_P(LongNumbersTest, AreDistinguishedInEveryAction) {
  // The fixed seed gives the same keys in each run.
  std::mt19937_64 random(7);
  for (int digits = 1; digits <= 16; ++digits) {
    // Above 2^53 doubles skip whole numbers, so 16 digits stop there instead of at 10^16.
    const double largest = digits > 15 ? 0x1p53 : std::pow(10, digits);
    // Sixteen digits are tried only without decimals, as other numbers show just fifteen. With 3
    // digits and 2 decimals, keys run from -9.99 to 9.99.
    const auto decimals = digits > 15 ? 0 : random() % static_cast<std::uint64_t>(digits + 1);
    const double power = std::pow(10, static_cast<double>(decimals));
    std::vector<double> keys;
    for (int i = 0; i < 600; ++i) {
      // The upper 53 bits, scaled by 2^-53, give an exact fraction from 0 to below 1, so whole is
      // at most largest - 1.
      const double whole = std::floor(largest * std::ldexp(static_cast<double>(random() >> 11), -53));
      // Adding 0.0 turns a negative zero into plain zero.
      keys.push_back((random() % 2 ? whole : -whole) / power + 0.0);
      if (i % 3 == 0) keys.push_back(keys.back());
      // This key is one unit of the last digit below the positive number, the closest pair that
      // must stay apart.
      if (i % 5 == 0 && digits > 1) keys.push_back((whole - 1) / power);
    }
    Add(keys);
    // The set drops duplicates and sorts by value, so it matches the order of Keys() as well as
    // its content.
    const std::set<double> different(keys.begin(), keys.end());
    std::vector<double> found;
    for (const std::string& key : Keys()) found.push_back(TextToNumber(key).value_or(kMissing));
    EXPECT_EQ(found, std::vector(different.begin(), different.end())) << digits << ", " << decimals;

    const std::size_t count = different.size();
    EXPECT_EQ(static_cast<std::size_t>(AskGroups(address, ByKey(), {}).count), count);
    EXPECT_EQ(AskAggregates(address, ByKey(), {.items = {{U"x"}}}).at(0).Rows(), count);
    const CrossTabRequest sides{.rows = {.column = U"k"}, .columns = {.column = U"x"}};
    EXPECT_EQ(AskCrossTab(address, {"T"}, sides).at(0).rows.labels.size(), count);
    // Tables of groups and partitioned tables distinguish them, too.
    for (const std::string& made :
         {AskAggregateTable(address, ByKey(), {.items = {{U"x"}}}), AskPartition(address, ByKey())}) {
      EXPECT_EQ(AskGroupSummary(address, {.table = made, .by = {.columns = {U"k"}}}).size(), count) << made;
      const Grouping byPartition{.flags = flag::byPartition};
      // No column is named here, so the groups must come from the made table's own partitions.
      EXPECT_EQ(AskGroupSummary(address, {.table = made, .by = byPartition}).size(), count) << made;
      AskDrop(address, made);
    }
    AskDrop(address, "T");
  }
}

}  // namespace
}  // namespace zolt
