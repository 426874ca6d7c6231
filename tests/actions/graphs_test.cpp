// Rows as graphs, over the wire.
#include "client/graphs.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>

#include "client/changes.h"
#include "client/rows.h"
#include "host/api/missing.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

using Edges = std::vector<std::pair<std::string, std::string>>;

class Graphs : public ServiceTest {
 protected:
  // In pieces, so that all processes get some of the rows.
  void AddTexts(const std::string& name, const std::vector<TestColumn>& columns) const {
    const TestRows rows(columns);
    const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
    TableUpload upload(address, name, *rows.Layout().Columns(), {.recordLength = length});
    const std::size_t most = rows.Count() / 16 + 1;
    for (std::size_t begin = 0; begin < rows.Count(); begin += most)
      upload.Send(rows.Bytes(begin, begin + most));
    upload.Finish();
  }
  void AddEdges(const std::string& name, const Edges& edges) const {
    std::vector<std::string> from, to;
    for (const auto& [source, target] : edges) {
      from.push_back(source);
      to.push_back(target);
    }
    AddTexts(name, {{U"from", {}, from}, {U"to", {}, to}});
  }
  std::vector<std::string> Rows(const std::string& table, const std::vector<Text>& columns,
                                const Text& where = {}) const {
    return RowLines(AskRows(address, {.rows = {table, where}, .columns = columns}));
  }
  // The numbers of each vertex.
  std::map<std::string, std::vector<double>> Vertices(const GraphReply& reply,
                                                      const std::vector<Text>& columns) const {
    std::vector<Text> all{U"_Value_"};
    all.insert(all.end(), columns.begin(), columns.end());
    const QJTable table = AskRows(address, {.rows = {reply[GraphTable::Vertices]}, .columns = all});
    std::map<std::string, std::vector<double>> found;
    for (std::size_t row = 0; row < table.Rows(); ++row) {
      std::vector<double>& numbers = found[std::string(table.Columns()[0].TextAt(row))];
      for (std::size_t i = 1; i < all.size(); ++i) numbers.push_back(table.Columns()[i].Numbers()[row]);
    }
    return found;
  }
  GraphReply Links(const std::string& table, LinkQuestion question = {}) const {
    return AskLinks(address, {table}, std::move(question));
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, Graphs, kProcesses);

const std::vector<Text> kPaths{U"_Reach_", U"_Stress_", U"_Closeness_", U"_Betweenness_"};

void ExpectNear(const std::vector<double>& found, const std::vector<double>& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-6) << i;
}

Edges GridOf(int size) {
  Edges edges;
  const auto name = [](int x, int y) { return std::to_string(x) + "-" + std::to_string(y); };
  for (int x = 0; x < size; ++x) {
    for (int y = 0; y < size; ++y) {
      if (x > 0) edges.push_back({name(x - 1, y), name(x, y)});
      if (y > 0) edges.push_back({name(x, y), name(x, y - 1)});
    }
  }
  return edges;
}

TEST_P(Graphs, TellHowCentralVerticesAre) {
  LinkQuestion question{.options = {.centrality = 1}};
  AddEdges("GRID", GridOf(3));
  const auto grid = Vertices(Links("GRID", question), kPaths);
  ExpectNear(grid.at("0-0"), {8, 4, 0.444444, 1.333333});
  ExpectNear(grid.at("1-0"), {8, 15, 0.533333, 5});
  ExpectNear(grid.at("1-1"), {8, 30, 0.666667, 10.666667});

  AddEdges("TAIL", {{"a", "b"}, {"b", "c"}, {"c", "a"}, {"a", "c"}, {"c", "d"}, {"d", "e"}, {"e", "e"}});
  const auto tail = Vertices(Links("TAIL", question), {U"_Closeness_", U"_Betweenness_"});
  ExpectNear(tail.at("a"), {0.571429, 0});
  ExpectNear(tail.at("c"), {0.8, 4});
  ExpectNear(tail.at("d"), {0.666667, 3});
  ExpectNear(tail.at("e"), {0.444444, 0});

  AddEdges("TWO", {{"a", "1"}, {"a", "2"}, {"a", "3"}, {"b", "1"}, {"b", "2"}, {"b", "3"}});
  const auto two = Vertices(Links("TWO", question), {U"_Stress_", U"_Betweenness_"});
  ExpectNear(two.at("b"), {3, 1.5});
  ExpectNear(two.at("2"), {1, 1.0 / 3});
}

TEST_P(Graphs, LinkTheValuesOfRows) {
  AddTexts("T", {{U"x", {}, {"a", "b", "d"}},
                 {U"y", {}, {"", "c", ""}},
                 {U"zz", {}, {"b", "", ""}},
                 {U"n", {1, 2, 3}}});
  const GraphReply reply = Links("T", {.columns = {U"x", U"y", U"zz"}});
  EXPECT_EQ(reply.hypergroups, 2);
  EXPECT_THAT(Rows(reply[GraphTable::Rows], {U"n", U"_HypGrp_", U"x", U"zz"}),
              UnorderedElementsAre("1 0 a b", "2 0 b ", "3 1 d "));
  EXPECT_THAT(
      Rows(reply[GraphTable::Pairs], {U"_Source_", U"_Target_", U"_HypGrp_", U"_Sindex_", U"_Tindex_", U"n"}),
      UnorderedElementsAre("a b 0 0 1 1", "b c 0 1 2 2", "d d 1 3 3 3"));
  EXPECT_THAT(Rows(reply[GraphTable::Vertices], {U"_Value_", U"_Index_", U"_HypGrp_", U"_IndexH_"}),
              UnorderedElementsAre("a 0 0 0", "b 1 0 1", "c 2 0 2", "d 3 1 0"));
}

}  // namespace
}  // namespace zolt
