#include "client/graphs.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>

#include "client/columns.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/bar.h"
#include "programs/commands/command.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

constexpr const char* kMeasures =
    "The values of the columns are the vertices of an undirected graph. Each row connects the values of "
    "neighbouring columns, like the stops of a route.\n\n"
    "Component: vertices that are connected by a path.\n"
    "Community: vertices that more rows connect with each other than with the rest (Leiden algorithm).\n"
    "Betweenness: number of shortest paths between two other vertices that lead through the vertex.\n"
    "Closeness: 1 divided by the mean distance to the other vertices of the component.\n\n"
    "--into NAME saves three tables: NAME (rows with their components), NAME_VERTICES (vertices with "
    "coordinates for a drawing of their component, communities and centrality) and NAME_EDGES (the same for "
    "both ends of each edge).";

// Maximum effort for which centrality is computed by default, as estimated by EffortOfPaths: beyond, it takes
// minutes.
constexpr double kMostEffort = 8e9;

struct GraphArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string made;
  Output output{.usual = 10};
  bool isCentral = false;
};

// A connected component.
struct Part {
  std::vector<std::string> keys;
  double number = 0, vertices = 0;
  double firstCommunity = HUGE_VAL, lastCommunity = 0;
};

// The shortest paths from each vertex of a component lead along all its edges.
double EffortOfPaths(const std::vector<Part>& parts, double edges) {
  double vertices = 0, effort = 0;
  for (const Part& part : parts) vertices += part.vertices;
  for (const Part& part : parts) {
    const double its = std::min(edges * part.vertices / vertices, part.vertices * part.vertices / 2);
    effort += part.vertices * (part.vertices + its);
  }
  return effort;
}

void KeepGraph(const ServerAddress& server, const GraphReply& reply, const std::string& name) {
  const std::string& messages = reply[GraphTable::Journal];
  if (!messages.empty()) AskDrop(server, messages);
  SaveResult(server, {{reply[GraphTable::Rows], name},
                      {reply[GraphTable::Vertices], name + "_VERTICES"},
                      {reply[GraphTable::Pairs], name + "_EDGES"}});
}

void PrintParts(const std::vector<Part>& parts, const GraphArguments& arguments) {
  std::vector<Heading> headings = GroupingHeadings(arguments.by);
  headings.insert(headings.end(),
                  {{"Component", kNumbers}, {"Vertices", kNumbers}, {"Communities", kNumbers}, kOverBars});
  TextTable table(headings);
  for (const Part& part : parts) {
    if (&part - parts.data() == arguments.output.Most()) break;
    std::vector<std::string> cells = part.keys;
    cells.insert(cells.end(), {NumberText(part.number), NumberText(part.vertices),
                               NumberText(part.lastCommunity - part.firstCommunity + 1), ""});
    table.AddRow(cells, BarOf(part.vertices / parts.front().vertices));
  }
  table.Print();
}

// The columns of the vertex table that the server computed.
AddedColumns Findings(const ServerAddress& server, const std::string& vertices,
                      const GraphArguments& arguments) {
  return AddedColumns(server, vertices, arguments.Selected(arguments.by).by.columns);
}

// Names of the grouping columns and of the component number in the vertex table. The server shortens long
// names, and renames the component column if the source table has one of that name.
std::vector<Text> PlaceColumns(const ServerAddress& server, const std::string& vertices,
                               const GraphArguments& arguments) {
  const QJTable rows = AskRows(server, {.rows = {vertices}, .count = 1});
  std::vector<Text> all, names;
  for (const QJTabColumn& column : rows.Columns()) all.push_back(column.Name());
  for (std::size_t i = 0; i < arguments.by.size(); ++i) names.push_back(all.at(2 * i + 1));
  const Text index = Findings(server, vertices, arguments).Find(U"_Index_");
  names.push_back(all.at(static_cast<std::size_t>(std::ranges::find(all, index) - all.begin()) + 1));
  return names;
}

void PrintCentral(const ServerAddress& server, const std::string& vertices, std::vector<Text> columns,
                  const GraphArguments& arguments) {
  const AddedColumns found = Findings(server, vertices, arguments);
  const Text betweenness = found.Find(U"_Betweenness_");
  columns.insert(columns.end() - 1, found.Find(U"_Value_"));
  columns.insert(columns.end(), {betweenness, found.Find(U"_Closeness_")});
  const QJTable rows = AskRows(server, {.rows = {vertices},
                                        .columns = columns,
                                        .count = arguments.output.Most(),
                                        .order = {{betweenness, true}}});
  std::vector<Heading> headings = GroupingHeadings(arguments.by);
  headings.insert(headings.end(),
                  {{"Vertex"}, {"Component", kNumbers}, {"Betweenness", kNumbers}, {"Closeness", kNumbers}});
  TextTable table(headings);
  const GroupCells keys(server, arguments.table, arguments.by),
      values(server, arguments.table, arguments.columns);
  for (std::size_t row = 0; row < rows.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : rows.Columns()) {
      const std::size_t i = cells.size();
      if (column.IsNumeric()) {
        cells.push_back(NumberText(column.Numbers()[row]));
      } else {
        const std::string_view text = column.TextAt(row);
        cells.push_back(i < arguments.by.size() ? keys.Show(i, text) : ShownValue(text, !values.AreTexts()));
      }
    }
    table.AddRow(cells);
  }
  table.Print();
}

std::vector<Part> CountParts(const ServerAddress& server, const std::string& vertices,
                             std::vector<Text> columns, const GraphArguments& arguments) {
  const GroupCells shown(server, arguments.table, arguments.by);
  const std::size_t keyCount = columns.size() - 1;
  columns.push_back(Findings(server, vertices, arguments).Find(U"_Community_"));
  const QJTable rows =
      AskRows(server, {.rows = {vertices}, .columns = columns}, {std::string(keyCount, 't') + "nn"});
  std::map<std::pair<std::vector<std::string>, double>, Part> parts;
  for (std::size_t row = 0; row < rows.Rows(); ++row) {
    std::vector<std::string> keys;
    for (std::size_t i = 0; i < keyCount; ++i) keys.push_back(shown.Show(i, rows.Columns()[i].TextAt(row)));
    const double number = rows.Columns()[keyCount].Numbers()[row];
    Part& part = parts[{keys, number}];
    part.keys = keys;
    part.number = number;
    ++part.vertices;
    const double community = rows.Columns()[keyCount + 1].Numbers()[row];
    part.firstCommunity = std::min(part.firstCommunity, community);
    part.lastCommunity = std::max(part.lastCommunity, community);
  }
  std::vector<Part> largest;
  for (const auto& [key, part] : parts) largest.push_back(part);
  std::ranges::stable_sort(largest, std::greater(), &Part::vertices);
  return largest;
}

GraphReply Ask(const ServerAddress& server, const GraphArguments& arguments, bool isCentral, bool isKept) {
  HypergraphRequest wanted{.columns = Decode(arguments.columns)};
  wanted.options.noColor = 1;
  wanted.options.community = 1;
  wanted.options.centrality = isCentral;
  wanted.options.noCoord = !isKept;
  wanted.numbers.flags = GraphNumbers::kNumberAllCommunities;
  wanted.numbers.createTempLast = isKept ? GraphNumbers::kAlways : GraphNumbers::kNever;
  return AskHypergraph(server, arguments.Selected(arguments.by), wanted);
}

void Drop(const ServerAddress& server, const GraphReply& reply) {
  for (const std::string& table : reply.tables) {
    if (!table.empty()) AskDrop(server, table);
  }
}

// A force-directed layout takes several passes over all edges.
void WarnOfManyLinks(const ServerAddress& server, const GraphArguments& arguments) {
  constexpr std::int64_t kMany = 5'000'000;
  const std::int64_t rows = AskNumRows(server, arguments.Selected());
  if (rows < kMany) return;
  PrintInfo("Computing the drawing for " + CountText(rows, "row") +
            " may take long. Use --where to leave out less important edges.");
}

// Finds the components first, which takes seconds. Their sizes tell how long centrality would take.
void ShowGraph(const ServerAddress& server, const GraphArguments& arguments) {
  GraphReply reply = Ask(server, arguments, false, false);
  const std::vector<Text> columns = PlaceColumns(server, reply[GraphTable::Vertices], arguments);
  const std::vector<Part> parts = CountParts(server, reply[GraphTable::Vertices], columns, arguments);
  if (NamedTables::wanted == "parts") NamedTables::wanted = "components";  // its former name
  const bool isKept = !arguments.made.empty(), isShown = isKept || NamedTables::wanted != "components";
  const auto edges = static_cast<double>(AskNumRows(server, {reply[GraphTable::Pairs]}));
  const bool isCentral = isShown && (arguments.isCentral || EffortOfPaths(parts, edges) < kMostEffort);
  if (isKept) WarnOfManyLinks(server, arguments);
  if (isCentral || isKept) {
    Drop(server, reply);
    reply = Ask(server, arguments, isCentral, isKept);
  }
  if (isKept) {
    KeepGraph(server, reply, arguments.made);
  } else {
    std::int64_t longest = 0;  // number of rows
    if (isCentral && NamedTables::Begin("central")) {
      PrintCentral(server, reply[GraphTable::Vertices], columns, arguments);
      longest = AskNumRows(server, {reply[GraphTable::Vertices]});
    }
    if (NamedTables::Begin("components")) {
      PrintParts(parts, arguments);
      longest = std::max(longest, static_cast<std::int64_t>(parts.size()));
    }
    arguments.output.PrintOmitted(longest);
    Drop(server, reply);
  }
  if (isCentral || !isShown) return;
  std::fprintf(stderr,
               "Centrality wasn't computed, as the largest component has %.0f vertices. To compute it "
               "anyway, use --central.\n",
               parts.front().vertices);
}

void AddGraph(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<GraphArguments>();
  command.footer(kMeasures);
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->columns,
          "Columns whose values are the vertices; each row connects those of neighbouring columns")
      ->required();
  AddBy(command, arguments->by, "Make a graph for each group of these columns");
  arguments->output.AddTo(command);
  command.add_flag("--central", arguments->isCentral,
                   "Compute centrality however large the components are; this may take hours");
  AddInto(command, arguments->made,
          "Save the results as TABLE, TABLE_VERTICES and TABLE_EDGES instead of printing them",
          {"", "_VERTICES", "_EDGES"});
  command.callback([&server, arguments] { ShowGraph(server, *arguments); });
}
const Command kGraph("graph", "Find connected components, communities and central vertices", AddGraph,
                     Topic::Models, "graph sales region product");

}  // namespace
}  // namespace zolt
