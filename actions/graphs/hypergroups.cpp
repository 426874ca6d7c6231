// Hypergroups: each row links the values that it has in some columns; a hypergroup is a connected component
// of the resulting graph.
#include <algorithm>
#include <numeric>

#include "actions/graphs/graph_query.h"
#include "actions/graphs/graph_tables.h"
#include "groups/group_selection.h"
#include "groups/list_levels.h"
#include "request/parameters.h"
#include "request/timing.h"
#include "request/wire.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"

namespace zolt {
namespace {

// Names of options in the log. Default values have no name.
struct OptionName {
  std::int32_t value;
  TextView word;
};
TextView NameOfOption(std::span<const OptionName> words, std::int32_t value) {
  const auto known = std::ranges::find(words, value, &OptionName::value);
  return known == words.end() ? U"Invalid" : known->word;
}
constexpr OptionName kLayouts[] = {{4, U""}, {0, U"LAYOUT_OTHER"}, {2, U"LAYOUT_FRUCHGOLD"}};
constexpr OptionName kSeparators[] = {{0, U""}, {1, U"SEPARATOR_VERTICES"}, {2, U"SEPARATOR_EDGES"}};
constexpr OptionName kStructures[] = {
    {0, U""}, {1, U"STRUCTURAL_COLOR"}, {2, U"STRUCTURAL_COMMUNITY"}, {3, U"STRUCTURAL_BOTH"}};
constexpr OptionName kPropagations[] = {{4, U""},
                                        {0, U"PROPAGATION_ASYNCHRONOUS"},
                                        {1, U"PROPAGATION_SYNCHRONOUS"},
                                        {2, U"PROPAGATION_LLSYNCHRONOUS"},
                                        {3, U"PROPAGATION_SEMISYNCHRONOUS"}};
constexpr OptionName kRowTables[] = {{1, U""}, {0, U"TEMP_LAST_NEVER"}, {2, U"TEMP_LAST_MULTIPLE"}};

struct HypergroupQuery : QJPLIM_HYPGRP_PARMS {
  const Transcoder* encoding = nullptr;
  // Names of vertex columns, each terminated by a NUL, or by a comma before a namespace.
  std::string narrowNames;
  Text names, otherNames;
  std::vector<std::int32_t> spaces;  // first column of each namespace

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_HYPGRP_PARMS>(*this);
    const bool isWide = numbers.flags & numbers.kWide;
    if (isWide) {
      list.Elements(names, varNamesLength);
    } else {
      list.Elements(narrowNames, varNamesTextLength);
    }
    list.Elements(otherNames, tempTableVarNamesLength);
    list.Formats(formatNamesLength);
    if (isWide) {
      list.Elements(spaces, namespaceCount);
      list.Elements(narrowNames, varNamesTextLength);
    } else if (names.empty()) {
      Widen();
    }
    LogOptions(list);
  }

  // Some options imply others.
  void CompleteOptions() {
    if (numbers.structural & numbers.kColors) options.noColor = 0;
    if (!options.noColor) options.graphPartition = 1;
    if (numbers.structural & numbers.kCommunities) options.community = 1;
    CompleteCommunityOptions(numbers, options);
  }

  std::uint32_t SpaceOf(std::size_t column) const {
    const auto next =
        std::ranges::find_if(spaces, [&](std::int32_t first) { return std::cmp_greater(first, column); });
    return next == spaces.begin() ? 0 : static_cast<std::uint32_t>(next - spaces.begin() - 1);
  }

 private:
  void Widen() {
    const std::size_t end = narrowNames.rfind('\0') + 1;  // what follows isn't a name
    names.clear();
    spaces.clear();
    std::int32_t count = 0;
    std::string name;
    for (const char character : std::string_view(narrowNames).substr(0, end)) {
      if (character != '\0' && character != ',') {
        name += character;
        continue;
      }
      (names += encoding->Decode(name)) += U'\0';
      name.clear();
      ++count;
      if (character != ',') continue;
      if (spaces.empty()) spaces.push_back(0);
      spaces.push_back(count);
    }
  }

  Text ShownNames() const {
    Text shown = names;
    std::int32_t count = 0;
    for (QJChar& character : shown) {
      if (character != U'\0' || spaces.empty()) continue;
      character = std::ranges::count(spaces, ++count) ? U',' : U'/';
    }
    if (!spaces.empty() && !shown.empty()) shown.pop_back();
    return shown;
  }

  void LogOptions(ParameterList& list) const {
    list.Item("varNames=", ShownNames());
    list.Item("tempTableVarNames=", otherNames);
    const std::pair<char, TextView> flags[] = {{options.scaleCoords, U"scaleCoords"},
                                               {options.noPendants, U"noPendants"},
                                               {options.graphPartition, U"graphPartition"},
                                               {options.noColor, U"noColor"},
                                               {options.noCoord, U"noCoord"},
                                               {options.community, U"community"},
                                               {options.commPrecedence, U"commPrecedence"},
                                               {options.commLayouts, U"commLayouts"},
                                               {options.commCentrality, U"commCentrality"},
                                               {options.centrality, U"centrality"},
                                               {options.radians, U"radians"},
                                               {options.topLeft, U"topLeft"},
                                               {options.threeD, U"threeD"}};
    for (const auto& [isSet, word] : flags) {
      if (isSet) list.Item("", word);
    }
    const GraphNumbers usual;
    const GraphSizes usualSizes;
    const auto number = [&](std::string_view key, std::int64_t value, std::int64_t asUsual) {
      if (value != asUsual) list.ItemOrZero(key, value);
    };
    number("niters=", numbers.niters, usual.niters);
    number("closeIters=", numbers.closeIters, usual.closeIters);
    number("commiters=", numbers.commiters, usual.commiters);
    number("commmax=", numbers.commmax, usual.commmax);
    number("maxNodes=", sizes.maxNodes, usualSizes.maxNodes);
    list.Item("layout=", NameOfOption(kLayouts, numbers.layout));
    list.Item("separator=", NameOfOption(kSeparators, numbers.separator));
    list.Item("structural=", NameOfOption(kStructures, numbers.structural));
    list.Item("commalg=", NameOfOption(kPropagations, numbers.commalg));
    list.Item("createTempLast=", NameOfOption(kRowTables, numbers.createTempLast));
    const auto size = [&](std::string_view key, double value, double asUsual) {
      if (value != asUsual) list.Item(key, std::vector{value});
    };
    size("width=", sizes.width, usualSizes.width);
    size("length=", sizes.length, usualSizes.length);
    if (options.threeD) size("height=", sizes.height, usualSizes.height);
    size("margin=", sizes.margin, usualSizes.margin);
    size("highDegree=", sizes.highDegree, usualSizes.highDegree);
    size("c=", sizes.c, usualSizes.c);
    size("faraway=", sizes.faraway, usualSizes.faraway);
  }
};

// Columns whose values are vertices, and others for the table of rows.
struct HypergroupColumns {
  std::vector<const qjVar*> vertices, carriedColumns;
  std::size_t valueWidth = 0;
};

// Returns whether the first columns of namespaces begin with 0 and ascend.
bool AreSpaces(const std::vector<std::int32_t>& spaces, std::size_t columns) {
  const bool areRising = std::ranges::adjacent_find(spaces, std::greater_equal()) == spaces.end();
  return spaces.empty() || (spaces.front() == 0 && areRising && std::cmp_less(spaces.back(), columns));
}

// The protocol has one status for all failures to find columns. The message contains the details.
Status FindNamed(RequestContext& ccx, TextView names, std::int32_t count,
                 std::vector<const qjVar*>& columns) {
  const bool isEmpty = names.starts_with(U'\0') || names.find(TextView(U"\0\0", 2)) != names.npos;
  if (isEmpty) ccx.journal->Message(StatusLevel::Error, U"A column of the graph has no name.");
  if (isEmpty || AddColumns(ccx, ccx.visible, names, columns).Failed()) return ZOLT_E_NO_MEMORY;
  return std::cmp_equal(count, columns.size()) ? Status() : ZOLT_E_INVALID_OPTION;
}

// Adds the names of chosen columns to the lists of `query`.
Status ChooseColumns(RequestContext& ccx, HypergroupQuery& query, HypergroupColumns& columns) {
  const bool takesNumbers = IsOurClient(ccx);
  const bool isWide = query.numbers.flags & query.numbers.kWide;
  const auto nameCount = static_cast<std::int32_t>(std::ranges::count(query.names, U'\0'));
  const bool namesVertices = !query.names.empty();
  const auto choose = [](const qjVar* column, std::vector<const qjVar*>& chosen, Text& names) {
    chosen.push_back(column);
    (names += column->name) += U'\0';
  };
  if (!namesVertices) {
    for (const qjVar* const column : AllColumns(ccx)) {
      if (column->type == qjVar::kCharacter) choose(column, columns.vertices, query.names);
    }
    if (columns.vertices.empty()) {
      ccx.journal->Message(StatusLevel::Error, U"The table has no texts that could be vertices.");
      return ZOLT_E_NO_MEMORY;
    }
  } else {
    RETURN_IF_FAILED(FindNamed(ccx, query.names, isWide ? query.varNameCount : nameCount, columns.vertices));
  }
  if (!query.otherNames.empty()) {
    RETURN_IF_FAILED(FindNamed(ccx, query.otherNames, query.tempTableVarCount, columns.carriedColumns));
  } else if (namesVertices) {
    for (const qjVar* const column : AllColumns(ccx)) {
      if (std::ranges::count(columns.vertices, column) == 0) {
        choose(column, columns.carriedColumns, query.otherNames);
      }
    }
  }
  if (!AreSpaces(query.spaces, columns.vertices.size())) return ZOLT_E_INVALID_OPTION;
  constexpr std::size_t kNumberWidth = 24;
  for (const qjVar* const column : columns.vertices) {
    const bool isNumeric = column->type == qjVar::kNumeric;
    if (isNumeric && !takesNumbers) {
      (void)ccx.journal->Report(ZOLT_E_VAR_TYPE, {TextView(column->name)});
      return ZOLT_E_NO_MEMORY;
    }
    const std::size_t width = isNumeric ? kNumberWidth : static_cast<std::size_t>(column->length);
    columns.valueWidth = std::max(columns.valueWidth, width);
  }
  return {};
}

// Reads the group columns, and lists the groups for all processes. Collective.
Status FindGroups(RequestContext& ccx, GroupBy& groupBy, GraphColumns& graph) {
  RETURN_IF_FAILED(SetupGroupBy(ccx, groupBy));
  return groupBy.keys.empty() ? Status() : ListLevels(ccx, ccx.visible, groupBy, graph.groups);
}

Status Compute(RequestContext& ccx, HypergroupQuery& query, GraphTables& result) {
  const ActionTiming timing(ccx, U"HYPGRP");
  HypergroupColumns columns;
  GraphQuery graphQuery;
  GraphColumns graph;
  query.CompleteOptions();
  const auto read = [&]() -> Status {
    RETURN_IF_FAILED(ChooseColumns(ccx, query, columns));
    for (FormattedColumn& vertex : FormatColumns(columns.vertices, {}, true)) {
      KeyColumn key{.place = PlaceOf(*vertex.column), .width = columns.valueWidth};
      // Further blanks don't change the text of a number, but other columns can have very long texts.
      if (!key.place.isText) key.width = static_cast<std::size_t>(key.ExactWidth());
      // Other numbers are identified without a format.
      if (DatesOfFormat(vertex.format.name) != DateKind::None) {
        key.width = static_cast<std::size_t>(vertex.format.width);
        columns.valueWidth = std::max(columns.valueWidth, key.width);
        RETURN_IF_FAILED(LoadFormat(ccx, ccx.visible, vertex, key.format));
      }
      graph.columns.push_back({key, query.SpaceOf(graph.columns.size())});
    }
    return ReadGraphQuery(ccx, query.options, query.numbers, query.sizes, graphQuery);
  };
  RETURN_IF_FAILED(Agreed(ccx, read));
  GroupBy groupBy;
  RETURN_IF_FAILED(FindGroups(ccx, groupBy, graph));
  GraphRows rows(ccx.Threads(), graph);
  GraphResults found;
  RETURN_IF_FAILED(MeasureRows(ccx, graphQuery, rows, found));
  for (const std::uint32_t count : found.hypergroups) {
    if (count > 0) result.hypergroups = count;  // of the last group with any hypergroup
  }
  if (graph.groups) RETURN_IF_FAILED(MakeJournalTable(ccx, result[GraphTable::Journal]));

  std::vector<const qjVar*> known = columns.vertices;
  std::ranges::copy(columns.carriedColumns, std::back_inserter(known));
  if (!IsOurClient(ccx)) known.clear();  // others read _HypGrp_, unless they group by such a column
  for (const FormattedColumn& key : groupBy.columns) known.push_back(key.column);
  const GraphInput all{
      rows, found, groupBy, columns.valueWidth, !query.spaces.empty(), NameHypergroups(known)};
  const std::int32_t wanted = query.numbers.createTempLast;
  const bool areSeveral = std::ranges::max(found.hypergroups) > 1;
  if (wanted == GraphNumbers::kAlways || (wanted == GraphNumbers::kForSeveral && areSeveral)) {
    RETURN_IF_FAILED(
        MakeRowTable(ccx, all, columns.vertices, columns.carriedColumns, result[GraphTable::Rows]));
  }
  RETURN_IF_FAILED(MakePairTable(ccx, all, columns.carriedColumns, result[GraphTable::Pairs]));
  RETURN_IF_FAILED(MakeVertexTable(ccx, all, result[GraphTable::Vertices]));
  if (graphQuery.colorStructure) {
    RETURN_IF_FAILED(MakeStructureTables(ccx, all, found.colors, graphQuery.layout.isFlat,
                                         result[GraphTable::ColorNodes], result[GraphTable::ColorEdges]));
  }
  if (!graphQuery.communityStructure) return {};
  return MakeStructureTables(ccx, all, found.communities, graphQuery.layout.isFlat,
                             result[GraphTable::CommunityNodes], result[GraphTable::CommunityEdges]);
}

}  // namespace

Status HypGrp(RequestContext& ccx) {
  HypergroupQuery requested;
  requested.encoding = &ccx.instance.transcoder;
  Parameters<HypergroupQuery> query(ccx, requested);
  GraphTables result;
  Status status = query.Read();
  if (status.Ok()) status = Compute(ccx, query, result);
  return SendGraph(ccx, status, result, !(query.numbers.flags & GraphNumbers::kWide));
}

}  // namespace zolt
