#include "client/graphs.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "client/columns.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/bar.h"
#include "programs/commands/command.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

constexpr const char* kMeasures =
    "Each row links the values that it has in the columns. What is linked, by one row or over many, is a "
    "part.\n"
    "Betweenness: how many of the shortest paths between two others of its part lead through a value.\n"
    "Closeness: 1 by the mean length of the shortest paths to all others.\n"
    "Communities have more links within them than to others.\n\n"
    "--into NAME makes three tables: NAME has the rows with their parts, NAME_VERTICES each value with its "
    "place in a drawing and its measures, NAME_EDGES the same for both ends of each link.";

// Shortest paths take a step for each pair of values in a part: from some billions on, minutes.
constexpr double kManyPairs = 4e9;

struct GraphArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string made;
  Output output{.usual = 10};
  bool isCentral = false;
};

// What one part has.
struct Part {
  std::vector<std::string> keys;
  double number = 0, vertices = 0;
  double communities = 0;
};

void KeepGraph(const ServerAddress& server, const GraphReply& reply, const std::string& name) {
  const std::string& messages = reply[GraphTable::Journal];
  if (!messages.empty()) AskDrop(server, messages);
  KeepMade(server, {{reply[GraphTable::Rows], name},
                    {reply[GraphTable::Vertices], name + "_VERTICES"},
                    {reply[GraphTable::Pairs], name + "_EDGES"}});
}

void PrintParts(const std::vector<Part>& parts, const GraphArguments& question) {
  std::vector<Heading> headings = KeyHeadings(question.by);
  headings.insert(headings.end(),
                  {{"Part", kNumbers}, {"Values", kNumbers}, {"Communities", kNumbers}, kOverBars});
  TextTable table(headings);
  for (const Part& part : parts) {
    if (&part - parts.data() == question.output.Most()) break;
    std::vector<std::string> cells = part.keys;
    cells.insert(cells.end(),
                 {NumberText(part.number), NumberText(part.vertices), NumberText(part.communities), ""});
    table.AddRow(cells, BarOf(part.vertices / parts.front().vertices));
  }
  table.Print();
}

// What a table of vertices tells of each value beside its keys.
AddedColumns Findings(const ServerAddress& server, const std::string& vertices,
                      const GraphArguments& question) {
  return AddedColumns(server, vertices, question.Selected(question.by).by.columns);
}

// What a table of vertices calls the texts of the keys, and then the part of each value. Long names are cut,
// and that of the parts is another than usual when a column has it, such as of parts that were found before.
std::vector<Text> PlaceColumns(const ServerAddress& server, const std::string& vertices,
                               const GraphArguments& question) {
  const QJTable rows = AskRows(server, {.rows = {vertices}, .count = 1});
  std::vector<Text> all, names;
  for (const QJTabColumn& column : rows.Columns()) all.push_back(column.Name());
  for (std::size_t i = 0; i < question.by.size(); ++i) names.push_back(all.at(2 * i + 1));
  const Text index = Findings(server, vertices, question).Find(U"_Index_");
  names.push_back(all.at(static_cast<std::size_t>(std::ranges::find(all, index) - all.begin()) + 1));
  return names;
}

void PrintCentral(const ServerAddress& server, const std::string& vertices, std::vector<Text> columns,
                  const GraphArguments& question) {
  const AddedColumns found = Findings(server, vertices, question);
  const Text betweenness = found.Find(U"_Betweenness_");
  columns.insert(columns.end() - 1, found.Find(U"_Value_"));
  columns.insert(columns.end(), {betweenness, found.Find(U"_Closeness_")});
  const QJTable rows = AskRows(server, {.rows = {vertices},
                                        .columns = columns,
                                        .count = question.output.Most(),
                                        .order = {U'-' + betweenness}});
  std::vector<Heading> headings = KeyHeadings(question.by);
  headings.insert(headings.end(),
                  {{"Most central"}, {"Part", kNumbers}, {"Betweenness", kNumbers}, {"Closeness", kNumbers}});
  TextTable table(headings);
  const KeyCells keys(server, question.table, question.by), values(server, question.table, question.columns);
  for (std::size_t row = 0; row < rows.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : rows.Columns()) {
      const std::size_t i = cells.size();
      if (column.IsNumeric()) {
        cells.push_back(NumberText(column.Numbers()[row]));
      } else {
        const std::string_view text = column.TextAt(row);
        cells.push_back(i < question.by.size() ? keys.Show(i, text) : ShownValue(text, !values.AreTexts()));
      }
    }
    table.AddRow(cells);
  }
  table.Print();
}

std::vector<Part> CountParts(const ServerAddress& server, const std::string& vertices,
                             std::vector<Text> columns, const GraphArguments& question) {
  const KeyCells shown(server, question.table, question.by);
  const std::size_t keyCount = columns.size() - 1;
  columns.push_back(Findings(server, vertices, question).Find(U"_Community_"));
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
    part.communities = std::max(part.communities, rows.Columns()[keyCount + 1].Numbers()[row] + 1);
  }
  std::vector<Part> largest;
  for (const auto& [key, part] : parts) largest.push_back(part);
  std::ranges::stable_sort(largest, std::greater(), &Part::vertices);
  return largest;
}

GraphReply Ask(const ServerAddress& server, const GraphArguments& question, bool isCentral, bool isKept) {
  LinkQuestion wanted{.columns = Decode(question.columns)};
  wanted.options.noColor = 1;
  wanted.options.community = 1;
  wanted.options.centrality = isCentral;
  wanted.options.noCoord = !isKept;
  wanted.numbers.createTempLast = isKept ? GraphNumbers::kAlways : GraphNumbers::kNever;
  return AskLinks(server, question.Selected(question.by), wanted);
}

void Drop(const ServerAddress& server, const GraphReply& reply) {
  for (const std::string& table : reply.tables) {
    if (!table.empty()) AskDrop(server, table);
  }
}

// A drawing pulls at each link, again and again.
void WarnOfManyLinks(const ServerAddress& server, const GraphArguments& question) {
  constexpr std::int64_t kMany = 5'000'000;
  const std::int64_t rows = AskNumRows(server, question.Selected());
  if (rows < kMany) return;
  PrintNote("To draw the links of " + CountText(rows, "row") +
            " may take long. --where can leave out those that matter less.");
}

// Parts are found in seconds, and tell how long it takes to find out which of their values are central.
void ShowGraph(const ServerAddress& server, const GraphArguments& question) {
  GraphReply reply = Ask(server, question, false, false);
  const std::vector<Text> columns = PlaceColumns(server, reply[GraphTable::Vertices], question);
  const std::vector<Part> parts = CountParts(server, reply[GraphTable::Vertices], columns, question);
  double pairs = 0;
  for (const Part& part : parts) pairs += part.vertices * part.vertices;
  const bool isCentral = question.isCentral || pairs < kManyPairs, isKept = !question.made.empty();
  if (isKept) WarnOfManyLinks(server, question);
  if (isCentral || isKept) {
    Drop(server, reply);
    reply = Ask(server, question, isCentral, isKept);
  }
  if (isKept) {
    KeepGraph(server, reply, question.made);
  } else {
    if (isCentral && NamedTables::Begin("central")) {
      PrintCentral(server, reply[GraphTable::Vertices], columns, question);
    }
    if (NamedTables::Begin("parts")) PrintParts(parts, question);
    const std::int64_t values = isCentral ? AskNumRows(server, {reply[GraphTable::Vertices]}) : 0;
    const auto partCount = static_cast<std::int64_t>(parts.size());
    values > partCount ? question.output.TellRest(values, "value")
                       : question.output.TellRest(partCount, "part");
    Drop(server, reply);
  }
  if (isCentral) return;
  std::fprintf(stderr,
               "Which values are central takes long to find out: the largest part has %s. Say --central.\n",
               CountText(static_cast<std::int64_t>(parts.front().vertices), "value").c_str());
}

void AddGraph(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<GraphArguments>();
  command.footer(kMeasures);
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "Whose values a row links")->required();
  AddBy(command, question->by, "A graph for each value of these columns");
  question->output.AddTo(command);
  command.add_flag("--central", question->isCentral,
                   "Find out which values are central in parts of any size, though that may take hours");
  AddInto(command, question->made, "Make tables with this name instead", {"", "_VERTICES", "_EDGES"});
  command.callback([&server, question] { ShowGraph(server, *question); });
}
const Command kGraph("graph", "Which values hang together, and which are the most central ones", AddGraph,
                     Topic::Patterns, "graph sales region product");

}  // namespace
}  // namespace zolt
