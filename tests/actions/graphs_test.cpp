// Graph analysis through a server and client.
#include "client/graphs.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "client/changes.h"
#include "client/columns.h"
#include "client/rows.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "tests/relay.h"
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
  void AddEdges(const std::string& name, const Edges& edges) const {
    std::vector<std::string> from, to;
    for (const auto& [source, target] : edges) {
      from.push_back(source);
      to.push_back(target);
    }
    AddTable(name, {{U"from", {}, from}, {U"to", {}, to}});
  }
  std::vector<std::string> Rows(const std::string& table, const std::vector<Text>& columns,
                                const Text& where = {}) const {
    return RowLines(AskRows(address, {.rows = {table, where}, .columns = columns}));
  }
  // Returns the measures by vertex.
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
  GraphReply Links(const std::string& table, HypergraphRequest query = {}) const {
    return AskHypergraph(address, {table}, std::move(query));
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, Graphs, kProcesses);

const std::vector<Text> kPaths{U"_Reach_", U"_Stress_", U"_Closeness_", U"_Betweenness_"};

void ExpectValues(const std::vector<double>& found, const std::vector<double>& expected) {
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

TEST_P(Graphs, ComputeCentrality) {
  HypergraphRequest query{.options = {.centrality = 1}};
  AddEdges("GRID", GridOf(3));
  const auto grid = Vertices(Links("GRID", query), kPaths);
  ExpectValues(grid.at("0-0"), {8, 4, 0.444444, 1.333333});
  ExpectValues(grid.at("1-0"), {8, 15, 0.533333, 5});
  ExpectValues(grid.at("1-1"), {8, 30, 0.666667, 10.666667});

  AddEdges("TAIL", {{"a", "b"}, {"b", "c"}, {"c", "a"}, {"a", "c"}, {"c", "d"}, {"d", "e"}, {"e", "e"}});
  const auto tail = Vertices(Links("TAIL", query), {U"_Closeness_", U"_Betweenness_"});
  ExpectValues(tail.at("a"), {0.571429, 0});
  ExpectValues(tail.at("c"), {0.8, 4});
  ExpectValues(tail.at("d"), {0.666667, 3});
  ExpectValues(tail.at("e"), {0.444444, 0});

  AddEdges("TWO", {{"a", "1"}, {"a", "2"}, {"a", "3"}, {"b", "1"}, {"b", "2"}, {"b", "3"}});
  const auto two = Vertices(Links("TWO", query), {U"_Stress_", U"_Betweenness_"});
  ExpectValues(two.at("b"), {3, 1.5});
  ExpectValues(two.at("2"), {1, 1.0 / 3});
}

// Zachary's karate club: friendships between the members of a university club.
constexpr const char* kClub =
    "1 2,1 3,1 4,1 5,1 6,1 7,1 8,1 9,1 11,1 12,1 13,1 14,1 18,1 20,1 22,1 32,2 3,2 4,2 8,2 14,2 18,"
    "2 20,2 22,2 31,3 4,3 8,3 9,3 10,3 14,3 28,3 29,3 33,4 8,4 13,4 14,5 7,5 11,6 7,6 11,6 17,7 17,"
    "9 31,9 33,9 34,10 34,14 34,15 33,15 34,16 33,16 34,19 33,19 34,20 34,21 33,21 34,23 33,23 34,"
    "24 26,24 28,24 30,24 33,24 34,25 26,25 28,25 32,26 32,27 30,27 34,28 34,29 32,29 34,30 33,"
    "30 34,31 33,31 34,32 33,32 34,33 34,";

TEST_P(Graphs, ComputeTheCentralityOfAKarateClub) {
  Edges edges;
  std::istringstream club(kClub);
  for (std::string one, other; std::getline(club, one, ' ') && std::getline(club, other, ',');) {
    edges.push_back({one, other});
  }
  AddEdges("CLUB", edges);
  HypergraphRequest query;
  query.options.centrality = 1;
  const auto members = Vertices(Links("CLUB", query), {U"_Stress_", U"_Betweenness_"});
  EXPECT_EQ(members.size(), 34u);
  EXPECT_NEAR(members.at("1")[0], 843, 1e-6);
  EXPECT_NEAR(members.at("1")[1], 231.0714, 1e-4);
  EXPECT_NEAR(members.at("34")[0], 627, 1e-6);
  EXPECT_NEAR(members.at("34")[1], 160.5516, 1e-4);
}

TEST_P(Graphs, LinkTheValuesOfRows) {
  AddTable("T", {{U"x", {}, {"a", "b", "d"}},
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

TEST_P(Graphs, NumberHypergroupsForOtherClientsUnderTheDefaultName) {
  AddTable("T", {{U"x", {}, {"a", "b"}}, {U"y", {}, {"c", "d"}}, {U"_HypGrp_", {7, 7}}});
  const Relay others = ForOtherClients(address);
  const GraphReply reply = AskHypergraph(others.address, {"T"}, {.columns = {U"x", U"y"}});
  for (const GraphTable table : {GraphTable::Rows, GraphTable::Pairs, GraphTable::Vertices})
    EXPECT_THAT(Rows(reply[table], {U"_HypGrp_"}), testing::Contains("1")) << static_cast<int>(table);
}

TEST_P(Graphs, HandleMoreNumbersThanTheyCacheTextsFor) {
  std::vector<double> from(150'000), to(from.size());
  for (std::size_t i = 0; i < from.size(); ++i) {
    from[i] = static_cast<double>(i * 7919 % from.size());
    to[i] = from[i] + 0.5;
  }
  AddTable("T", {{U"from", from}, {U"to", to}, {U"n", from}});
  const HypergraphRequest query{.columns = {U"from", U"to"}, .options = {.noColor = 1, .noCoord = 1}};
  const GraphReply reply = Links("T", query);
  EXPECT_EQ(reply.hypergroups, 150'000);
  const QJTable pairs = AskRows(address, {.rows = {reply[GraphTable::Pairs], U"mod(n, 50) = 0"},
                                          .columns = {U"_Source_", U"_Target_", U"n"}});
  ASSERT_EQ(pairs.Rows(), 3000u);
  for (std::size_t i = 0; i < pairs.Rows(); ++i) {
    const std::string number = std::to_string(static_cast<int>(pairs.Columns()[2].Numbers()[i]));
    EXPECT_EQ(pairs.Columns()[0].TextAt(i), number);
    EXPECT_EQ(pairs.Columns()[1].TextAt(i), number + ".5");
  }
}

TEST_P(Graphs, AnalyseEachGroupSeparately) {
  std::mt19937 random(3);
  std::vector<std::string> from, to;
  std::vector<double> group;
  for (int i = 0; i < 300; ++i) {
    group.push_back(random() % 3 + 1);
    from.push_back("v" + std::to_string(random() % 60));
    to.push_back("v" + std::to_string(random() % 60));
  }
  // Rows without edges and rows without a group.
  for (const double value : {8.0, 8.0, kMissing}) {
    group.push_back(value);
    from.push_back("v1");
    to.push_back(IsMissing(value) ? "v2" : "v1");
  }
  AddTable("T", {{U"from", {}, from}, {U"to", {}, to}, {U"g", group}});
  HypergraphRequest query{.columns = {U"from", U"to"}};
  query.options = {.community = 1, .centrality = 1};
  query.numbers.structural = GraphNumbers::kColors | GraphNumbers::kCommunities;
  const std::vector<Text> columns{U"_Value_", U"_Index_",     U"_HypGrp_", U"_IndexH_",       U"_XCoord_",
                                  U"_Color_", U"_Community_", U"_Stress_", U"_CentroidAngle_"};
  Selection rows{"T"};
  rows.by.columns = {U"g"};
  const GraphReply grouped = AskHypergraph(address, rows, query);
  for (const Text value : {U"1", U"2", U"3"}) {
    const GraphReply alone = AskHypergraph(address, {"T", U"g = " + value}, query);
    EXPECT_THAT(Rows(grouped[GraphTable::Vertices], columns, U"g = " + value),
                testing::UnorderedElementsAreArray(Rows(alone[GraphTable::Vertices], columns)));
    EXPECT_THAT(Rows(grouped[GraphTable::Pairs], {U"_Source_", U"_TindexH_", U"_TargetX_"}, U"g = " + value),
                testing::UnorderedElementsAreArray(
                    Rows(alone[GraphTable::Pairs], {U"_Source_", U"_TindexH_", U"_TargetX_"})));
    for (const GraphTable nodes : {GraphTable::ColorNodes, GraphTable::CommunityNodes}) {
      const std::vector<Text> ofNodes{U"_HypGrp_", U"_Value_", U"_XCoord_", U"_Vertices_", U"_Edges_"};
      EXPECT_EQ(Rows(grouped[nodes], ofNodes, U"g = " + value), Rows(alone[nodes], ofNodes));
    }
    for (const GraphTable edges : {GraphTable::ColorEdges, GraphTable::CommunityEdges}) {
      const std::vector<Text> ofEdges{U"_HypGrp_", U"_Source_", U"_Target_", U"_TargetY_", U"_Edges_"};
      EXPECT_EQ(Rows(grouped[edges], ofEdges, U"g = " + value), Rows(alone[edges], ofEdges));
    }
  }
  EXPECT_THAT(Rows(grouped[GraphTable::Vertices], {U"_Value_", U"_HypGrp_"}, U"g = 8"), ElementsAre("v1 0"));
  // Other clients don't get groups without edges.
  const Relay others = ForOtherClients(address);
  const GraphReply theirs = AskHypergraph(others.address, rows, query);
  EXPECT_THAT(Rows(theirs[GraphTable::Vertices], {U"_Value_"}, U"g = 8"), IsEmpty());
  EXPECT_THAT(Rows(theirs[GraphTable::Rows], {U"g_s", U"g_f", U"g", U"_HypGrp_", U"from"}, U"g = 8"),
              ElementsAre("8            8 8 . v1", "8            8 8 . v1"));
  EXPECT_EQ(AskNumRows(address, {grouped[GraphTable::Rows]}), 302);
  const std::vector<std::string> messages = Rows(grouped[GraphTable::Journal], {U"Rank", U"Thread", U"Text"});
  EXPECT_EQ(messages.size() % 5, 0u);
  EXPECT_THAT(messages, testing::Contains("0 0 The program has a syntax error or uses an unknown name."));
  EXPECT_THAT(messages, testing::Contains(testing::HasSubstr("for parameter \"IntParam\".")));
}

TEST_P(Graphs, AreCreatedForEachGroupOfNumbers) {
  std::vector<double> numbers(1100);
  std::iota(numbers.begin(), numbers.end(), 0);
  const std::vector<std::string> from(numbers.size(), "a"), to(numbers.size(), "b");
  AddTable("T", {{U"from", {}, from}, {U"to", {}, to}, {U"g", numbers}});
  Selection rows{"T"};
  rows.by.columns = {U"g"};
  const HypergraphRequest query{.columns = {U"from", U"to"}};
  EXPECT_EQ(AskNumRows(address, {AskHypergraph(address, rows, query)[GraphTable::Vertices]}), 2 * 1100);
  rows.by.mergeLimit = 1000;  // clients may request bins
  rows.by.bins = 4;
  EXPECT_LT(AskNumRows(address, {AskHypergraph(address, rows, query)[GraphTable::Vertices]}), 20);
}

TEST_P(Graphs, ReturnEdgeAttributes) {
  const double missing = skMissVal('B');
  AddTable("T", {{U"from", {}, {"a", "b", "", "c", "d", "e"}},
                 {U"to", {}, {"bb", "a", "x", "", "e", "e"}},
                 {U"w", {1, missing, 3, 4, 5, 6}},
                 {U"s", {5, kMissing, 1, 1, 5, kMissing}},
                 {U"d", {kMissing, 3, 1, 1, 0, missing}}});
  GraphRequest query{.columns = {U"from", U"to", U"w", U"", U"", U"s", U"d"}};
  for (const char redistribute : {0, 1}) {
    query.parameters.redistribute = redistribute;
    const GraphReply reply = AskEdgeGraph(address, {"T"}, query);
    EXPECT_EQ(reply.hypergroups, 3);
    const std::string& edges = reply[GraphTable::Rows];
    EXPECT_THAT(Rows(edges, {U"_HypGrp_", U"from", U"to", U"w", U"_SupDem_"}),
                UnorderedElementsAre("0 a bb 1 5", "0 b a .B -3", "2 d e 5 0", "2 e e 6 .B"));
    EXPECT_EQ(AskTable(address, edges).partitionBy, redistribute ? Text(U"_HypGrp_\0", 9) : Text());
    EXPECT_THAT(Rows(reply[GraphTable::Vertices], {U"_Value_", U"_HypGrp_"}),
                UnorderedElementsAre("a 0", "b 0", "bb 0", "c 1", "d 2", "e 2"));
  }
  const auto failure = [&](GraphRequest wrong, const Text& where = {}) {
    return StatusOfRequest([&] { AskEdgeGraph(address, {"T", where}, wrong); });
  };
  EXPECT_EQ(failure({.columns = {U"from"}}), ZOLT_E_FORMAT_INVALID);
  EXPECT_EQ(failure({.columns = {U"from", U"nowhere"}}), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_EQ(failure({.columns = {U"from", U"to", U"from"}}), ZOLT_E_VAR_NOT_NUMERIC);
  EXPECT_EQ(failure({.columns = {U"from", U"w"}}), ZOLT_E_VAR_TYPE);
  EXPECT_EQ(failure(query, U"w = 6"), QJ_E_GRAPH_WITHOUT_EDGES);
  EXPECT_EQ(failure(query, U"w = 100"), QJ_E_GRAPH_WITHOUT_EDGES);
  AskUpdate(address, {"T", U"w = 1"}, U"d = 2");
  const StatusReply both = Failure([&] { AskEdgeGraph(address, {"T"}, query); });
  EXPECT_EQ(both.status, ZOLT_E_NO_MEMORY);
  EXPECT_THAT(ToUtf8(both.message), testing::HasSubstr("An edge has both a supply and a demand."));
}

TEST_P(Graphs, ReturnCommunitiesAndColors) {
  Edges edges;  // two cliques connected by one edge, and two isolated vertices
  for (int side = 0; side < 2; ++side) {
    for (int a = 0; a < 6; ++a) {
      for (int b = 0; b < a; ++b)
        edges.push_back({std::to_string(10 * side + a), std::to_string(10 * side + b)});
    }
  }
  edges.insert(edges.end(), {{"0", "10"}, {"x", "y"}});
  AddEdges("T", edges);
  HypergraphRequest query;
  query.options = {.commLayouts = 1, .commCentrality = 1, .threeD = 1};
  query.numbers.structural = GraphNumbers::kColors | GraphNumbers::kCommunities;
  const GraphReply reply = Links("T", query);
  const std::vector<Text> counts{U"_Value_", U"_HypGrp_", U"_Vertices_", U"_Edges_"};
  EXPECT_THAT(Rows(reply[GraphTable::CommunityNodes], counts),
              UnorderedElementsAre("0 0 6 15", "1 0 6 15", "0 1 2 1"));
  EXPECT_THAT(Rows(reply[GraphTable::CommunityEdges], {U"_Source_", U"_Target_", U"_HypGrp_", U"_Edges_"}),
              ElementsAre("0 1 0 1"));
  // Four components, and one of each vertex.
  EXPECT_EQ(AskNumRows(address, {reply[GraphTable::ColorNodes]}), 6);
  EXPECT_GT(AskNumRows(address, {reply[GraphTable::ColorEdges]}), 1);
  EXPECT_THAT(
      Rows(reply[GraphTable::CommunityNodes], {U"_XCoord_", U"_YCoord_", U"_ZCoord_"}, U"_HypGrp_ = 1"),
      ElementsAre("50 50 50"));
  const auto vertices = Vertices(reply, {U"_ReachComm_", U"_ClosenessComm_", U"_BetweennessComm_"});
  ExpectValues(vertices.at("10"), {5, 1, 0});
  query.numbers.commalg = 5;
  EXPECT_EQ(StatusOfRequest([&] { Links("T", query); }), ZOLT_E_BAD_PARM_VALUE);
}

// Previous clients count the communities of a component by their highest number.
TEST_P(Graphs, NumberCommunitiesOfAllComponentsOnRequest) {
  AddEdges("T", {{"a", "b"}, {"x", "y"}});
  HypergraphRequest query;
  query.options = {.noCoord = 1, .community = 1};
  const auto numbers = [&] {
    std::multiset<double> found;
    for (const auto& [name, values] : Vertices(AskHypergraph(address, {"T"}, query), {U"_Community_"}))
      found.insert(values[0]);
    return found;
  };
  EXPECT_THAT(numbers(), ElementsAre(0, 0, 0, 0));
  query.numbers.flags = GraphNumbers::kNumberAllCommunities;
  EXPECT_THAT(numbers(), ElementsAre(0, 0, 1, 1));
}

// Everybody writes to everybody, but more often to the own team.
TEST_P(Graphs, CountRepeatedEdgesForCommunities) {
  constexpr int kPeople = 24, kTeam = 8;
  const auto write = [&](const char* table, int within) {
    Edges mails;
    for (int a = 0; a < kPeople; ++a) {
      for (int b = 0; b < a; ++b) {
        const std::string one = std::to_string(100 + a), other = std::to_string(100 + b);
        for (int i = a / kTeam == b / kTeam ? within : 10 + (a * b) % 3; i > 0; --i) {
          mails.push_back(i % 2 == 0 ? std::pair(one, other) : std::pair(other, one));
        }
      }
    }
    AddEdges(table, mails);
  };
  const auto measure = [&](const ServerAddress& client, const char* table) {
    HypergraphRequest query;
    query.options = {.noCoord = 1, .community = 1, .centrality = 1};
    return Vertices(AskHypergraph(client, {table}, query), {U"_Community_", U"_Betweenness_"});
  };
  write("TEAMS", 60);
  write("CHANCE", 12);
  std::set<std::pair<int, double>> teams;
  std::set<double> communities;
  for (const auto& [name, values] : measure(address, "TEAMS")) {
    teams.emplace((std::stoi(name) - 100) / kTeam, values[0]);
    communities.insert(values[0]);
    EXPECT_EQ(values[1], 0) << name;
  }
  EXPECT_EQ(teams.size(), 3u);
  EXPECT_EQ(communities.size(), 3u);
  const Relay others = ForOtherClients(address);
  for (const auto& found : {measure(address, "CHANCE"), measure(others.address, "TEAMS")}) {
    for (const auto& [name, values] : found) ExpectValues(values, {0, 0});
  }
}

// A program writes more mails to members of two teams than all teams together.
TEST_P(Graphs, FindCommunitiesDespiteHugeCounts) {
  constexpr int kPeople = 24, kTeam = 8;
  Edges mails;
  for (int a = 0; a < kPeople; ++a) {
    for (int b = 0; b < a; ++b) {
      mails.insert(mails.end(), a / kTeam == b / kTeam ? 10 : 1, {std::to_string(a), std::to_string(b)});
    }
  }
  for (const char* const reader : {"0", "8"}) mails.insert(mails.end(), 3000, {"program", reader});
  AddEdges("T", mails);
  HypergraphRequest query;
  query.options = {.noCoord = 1, .community = 1};
  std::set<std::pair<int, double>> teams;
  for (const auto& [name, values] : Vertices(AskHypergraph(address, {"T"}, query), {U"_Community_"})) {
    if (name != "program" && std::stoi(name) % kTeam > 0) teams.emplace(std::stoi(name) / kTeam, values[0]);
  }
  EXPECT_EQ(teams.size(), 3u);
  EXPECT_NE(teams.begin()->second, teams.rbegin()->second);
}

TEST_P(Graphs, DistinguishNamespaces) {
  AddTable("T", {{U"x", {}, {"a", "b"}}, {U"y", {}, {"b", "c"}}, {U"zz", {}, {"a", "d"}}});
  // Names are encoded as bytes; a comma separates namespaces.
  const std::string names("x\0y,zz\0", 7);
  QJPLIM_HYPGRP_PARMS parameters;
  parameters.varNamesTextLength = static_cast<std::int32_t>(names.size());
  Connection connection(address);
  zolt::Ask(connection, action::hypergroup, {"T"});
  connection.Write(parameters);
  connection.Write(std::as_bytes(std::span(names)));
  const GraphReply reply = ReadGraph(connection, true);
  EXPECT_THAT(Rows(reply[GraphTable::Vertices], {U"_Value_", U"_Namespace_", U"_Index_"}),
              UnorderedElementsAre("a 0 0", "a 1 1", "b 0 2", "c 0 3", "d 1 4"));
  EXPECT_THAT(Rows(reply[GraphTable::Pairs], {U"_Source_", U"_Target_", U"_Snspace_", U"_Tnspace_"}),
              UnorderedElementsAre("a b 0 0", "b a 0 1", "b c 0 0", "c d 0 1"));
}

TEST_P(Graphs, RefuseInvalidVertexColumns) {
  AddTable("N", {{U"x", {1, 2, 1}}, {U"y", {2, 3, 1}}});
  const Relay others = ForOtherClients(address);
  EXPECT_EQ(StatusOfRequest([&] {
              AskHypergraph(others.address, {"N"}, {.columns = {U"x", U"y"}});
            }),
            ZOLT_E_NO_MEMORY);
  EXPECT_EQ(StatusOfRequest([&] { Links("N", {.columns = {U"nowhere"}}); }), ZOLT_E_NO_MEMORY);
  HypergraphRequest query{.columns = {U"x", U"y"}};
  EXPECT_THAT(Rows(Links("N", query)[GraphTable::Vertices], {U"_Value_"}),
              UnorderedElementsAre("1", "2", "3"));
  query.sizes.margin = 60;
  const StatusReply tooWide = Failure([&] { Links("N", query); });
  EXPECT_EQ(tooWide.status, ZOLT_E_PARAMETER_VALUE);
  EXPECT_THAT(ToUtf8(tooWide.message), testing::HasSubstr("margin"));
  query.sizes = {.width = 1e308};
  EXPECT_EQ(StatusOfRequest([&] { Links("N", query); }), ZOLT_E_PARAMETER_VALUE);
  EXPECT_THAT(AskValues(address, {"N", U"y < 3"}, U"x"), UnorderedElementsAre(1, 1));
  EXPECT_THAT(AskValues(address, {"N", U"y > 3"}, U"x"), IsEmpty());
}

}  // namespace
}  // namespace zolt
