// Results of grids for extreme tables, compared with those of one process: no rows, fewer rows than
// processes, keys of any length, and values that are missing, infinite, far from zero or zeros of both signs.
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <random>

#include "client/aggregates.h"
#include "client/changes.h"
#include "client/distributions.h"
#include "client/rows.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

// All texts and numbers of a result.
struct Answer {
  std::vector<std::string> texts{};
  std::vector<double> numbers{};

  void Add(const QJTable& table) {
    for (const QJTabColumn& column : table.Columns()) {
      numbers.insert(numbers.end(), column.Numbers().begin(), column.Numbers().end());
      for (std::size_t row = 0; !column.IsNumeric() && row < table.Rows(); ++row)
        texts.emplace_back(TrimRight(column.TextAt(row)));
    }
  }
};

MATCHER(AreSame, "") {
  const auto [a, b] = arg;
  if (IsMissing(a) || IsMissing(b)) return IsMissing(a) && IsMissing(b) && MissingRank(a) == MissingRank(b);
  return std::signbit(a) == std::signbit(b) && (a == b || std::abs(a - b) <= 1e-9 * std::abs(a));
}

class GridResultsTest : public ServiceTest {
 protected:
  std::size_t Pick(std::size_t count) { return random() % count; }
  template <typename Item>
  Item OneOf(const std::vector<Item>& items) {
    return items[Pick(items.size())];
  }

  Column Numbers(TextView name, std::size_t rows) {
    static const std::vector<std::vector<double>> kKinds{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9},
                                                         {-0.0, 0},
                                                         {kMissing, MissingOfRank(3), 1, 2},
                                                         {kMissing},
                                                         {INFINITY, 1, -2},
                                                         {1e14, 1e14 + 1, 1e14 + 7},
                                                         {-0.5, 0.25, 0.75, 1e-300, -0.0},
                                                         {1.5e308, 3, 4, 5}};
    const std::vector<double> kind = OneOf(kKinds);
    Column column{name, {}};
    for (std::size_t i = 0; i < rows; ++i) column.values.push_back(OneOf(kind));
    return column;
  }
  Column Texts(TextView name, std::size_t rows) {
    static const std::vector<std::string> kBegins{"", "a", "ab", "a\tb", "b", "\xC3\xA4"};
    const std::size_t longest = OneOf<std::size_t>({1, 70, 1100});
    Column column{name, {}};
    for (std::size_t i = 0; i < rows; ++i)
      column.texts.push_back(OneOf(kBegins) + std::string(Pick(3) == 0 ? Pick(longest) : 0, 'x'));
    return column;
  }
  // Returns a random query on the table T.
  std::function<Answer(const ServerAddress&)> DrawQuery() {
    const Selection rows{.table = "T",
                         .where = OneOf<Text>({U"", U"x > 2", U"id < 3", U"1 = 0"}),
                         .by = {.columns = OneOf<std::vector<Text>>({{}, {U"g"}, {U"k"}, {U"k", U"g"}}),
                                .withMissing = Pick(2) == 0}};
    switch (Pick(3)) {
      case 0: {
        namespace a = aggregator;
        AggregateRequest query{.edge = U"id"};
        for (const std::uint32_t each :
             {a::n, a::nMiss, a::min, a::max, a::nDistinct, a::mode, a::first, a::last}) {
          query.items.push_back({U"k", each});
          query.items.push_back({U"x", each});
        }
        for (const std::uint32_t each : {a::sum, a::mean, a::std, a::q1, a::q2, a::q3})
          query.items.push_back({U"x", each});
        return [=](const ServerAddress& server) {
          Answer answer;
          for (const QJTable& table : AskAggregates(server, rows, query)) answer.Add(table);
          return answer;
        };
      }
      case 1:
        return [=](const ServerAddress& server) {
          Answer answer;
          for (const PercentileInGroup& each : AskPercentiles(server, rows)) {
            answer.texts.insert(answer.texts.end(), each.keys.begin(), each.keys.end());
            answer.numbers.push_back(each.value);
          }
          return answer;
        };
      default:
        return [=](const ServerAddress& server) {
          Answer answer;
          const Text program = U"retain n 0; retain last 5; n = n + id; g = n; x = last; last = g;";
          answer.numbers.push_back(static_cast<double>(AskUpdate(server, {"T", rows.where}, program)));
          answer.Add(AskRows(server, {{"T"}}));
          return answer;
        };
    }
  }

  std::mt19937 random{5};
};
INSTANTIATE_TEST_SUITE_P(Grids, GridResultsTest, testing::Values(2, 5));

TEST_P(GridResultsTest, AreIndependentOfTheNumberOfProcesses) {
  const ServerAddress alone = Server(1).Address();
  for (int round = 0; round < 40; ++round) {
    const std::size_t count = OneOf<std::size_t>({0, 1, 2, 3, 7, 40, 3000});
    std::vector<Column> columns{Numbers(U"x", count), Numbers(U"g", count), Texts(U"k", count), {U"id", {}}};
    for (std::size_t i = 0; i < count; ++i) columns.back().values.push_back(static_cast<double>(i));
    for (const ServerAddress& server : {alone, address}) Upload(server, "T", TestRows(columns));
    for (int i = 0; i < 4; ++i) {
      SCOPED_TRACE(std::to_string(count) + " rows, question " + std::to_string(round) + '.' +
                   std::to_string(i));
      const auto ask = DrawQuery();
      const Answer expected = ask(alone), found = ask(address);
      EXPECT_EQ(found.texts, expected.texts);
      EXPECT_THAT(found.numbers, testing::Pointwise(AreSame(), expected.numbers));
    }
    for (const ServerAddress& server : {alone, address}) AskDrop(server, "T");
  }
}

}  // namespace
}  // namespace zolt
