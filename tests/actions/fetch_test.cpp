// Windows of rows, as clients of one process and of a grid get them.
#include <gmock/gmock.h>

#include "actions/rows/wire.h"
#include "client/rows.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class Fetch : public ServiceTest {
 protected:
  // Rows of more than one piece on each process, and of more than one window on the way.
  void AddNumbers(int rows) {
    std::vector<double> n;
    for (int i = 0; i < rows; ++i) n.push_back(i);
    AddTable("T", {{U"n", n}, {U"m", n}});
  }
  std::vector<std::string> Ask(const RowQuestion& question) const {
    return Lines(AskRows(address, question));
  }
};

TEST_P(Fetch, GivesRowsAndColumns) {
  AddTable("T", {{U"a", {1, 2, 3}}, {U"b", {4, 5, 6}}});
  EXPECT_THAT(Ask({{"T"}}), UnorderedElementsAre(" 1 4", " 2 5", " 3 6"));
  EXPECT_THAT(Ask({{"T", U"a > 1"}, {U"B", U"a", U"b"}}), UnorderedElementsAre("5 2 5", "6 3 6"));
  EXPECT_THAT(Ask({{"T", U"c = 7", {U"c"}, U"c = a + b"}, {U"c", U"a"}}), ElementsAre("7 2"));
  EXPECT_THAT(Ask({{"T", U"a > 3"}}), IsEmpty());
}

TEST_P(Fetch, LosesNoRowBetweenWindows) {
  AddNumbers(100'000);
  for (const TextView where : {U"", U"mod(n, 3) = 1 and n > 20000"}) {
    const Selection rows{"T", Text(where)};
    const std::vector<std::string> all = Ask({rows, {U"n"}});
    EXPECT_EQ(std::set(all.begin(), all.end()).size(), where.empty() ? 100'000u : 26'666u);
    EXPECT_EQ(all.size(), where.empty() ? 100'000u : 26'666u);
    std::vector<std::string> pages;
    for (const std::int64_t count : {1, 10, 4086, 5000, 9000, 100'000}) {
      const auto page = Ask({rows, {U"n"}, std::ssize(pages), count});
      pages.insert(pages.end(), page.begin(), page.end());
    }
    EXPECT_TRUE(pages == all);
    EXPECT_THAT(Ask({rows, {U"n"}, std::ssize(all), 5}), IsEmpty());
  }
}

INSTANTIATE_TEST_SUITE_P(Processes, Fetch, kProcesses);

}  // namespace
}  // namespace zolt
