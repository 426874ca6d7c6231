#include "actions/graphs/graph_tables.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

#include "engines/new_tables/known_rows.h"
#include "engines/new_tables/repartition.h"
#include "engines/new_tables/scored_table.h"
#include "host/api/missing.h"
#include "request/table_info.h"
#include "results/groups/result_table.h"
#include "results/table_reply.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Names of a measure in a table of vertices, and in a table of pairs.
struct MeasureNames {
  TextView vertex, source, target;
};
constexpr MeasureNames kNames[] = {
    {U"_Index_", U"_Sindex_", U"_Tindex_"},
    {U"", U"", U""},  // hypergroups: see GraphInput
    {U"_IndexH_", U"_SindexH_", U"_TindexH_"},
    {U"_XCoord_", U"_SourceX_", U"_TargetX_"},
    {U"_YCoord_", U"_SourceY_", U"_TargetY_"},
    {U"_ZCoord_", U"_SourceZ_", U"_TargetZ_"},
    {U"_Color_", U"_SColor_", U"_TColor_"},
    {U"_Community_", U"_SCommunity_", U"_TCommunity_"},
    {U"_Reach_", U"_SourceReach_", U"_TargetReach_"},
    {U"_Stress_", U"_SourceStress_", U"_TargetStress_"},
    {U"_Closeness_", U"_SourceClose_", U"_TargetClose_"},
    {U"_Betweenness_", U"_SourceBetwn_", U"_TargetBetwn_"},
    {U"_CentroidMag_", U"_SourceCentMag_", U"_TargetCentMag_"},
    {U"_CentroidAngle_", U"_SourceCentAngle_", U"_TargetCentAngle_"},
    {U"_CentroidAngle3d_", U"_SourceCentAngle3d_", U"_TargetCentAngle3d_"},
    {U"_XCoordComm_", U"_SourceXComm_", U"_TargetXComm_"},
    {U"_YCoordComm_", U"_SourceYComm_", U"_TargetYComm_"},
    {U"_ZCoordComm_", U"_SourceZComm_", U"_TargetZComm_"},
    {U"_ReachComm_", U"_SourceReachComm_", U"_TargetReachComm_"},
    {U"_StressComm_", U"_SourceStressComm_", U"_TargetStressComm_"},
    {U"_ClosenessComm_", U"_SourceCloseComm_", U"_TargetCloseComm_"},
    {U"_BetweennessComm_", U"_SourceBetwnComm_", U"_TargetBetwnComm_"},
    {U"_CentroidMagComm_", U"_SourceCentMagComm_", U"_TargetCentMagComm_"},
    {U"_CentroidAngleComm_", U"_SourceCentAngleComm_", U"_TargetCentAngleComm_"},
    {U"_CentroidAngle3dComm_", U"_SourceCentAngle3dComm_", U"_TargetCentAngle3dComm_"},
};
static_assert(std::size(kNames) == static_cast<std::size_t>(Measure::Count));

const MeasureNames& NamesOf(Measure measure) { return kNames[static_cast<std::size_t>(measure)]; }

// Computed measures in the column order of the vertex table.
std::vector<Measure> FoundMeasures(const GraphInput& graph) {
  std::vector<Measure> measures;
  for (std::size_t i = 0; i < std::size(kNames); ++i) {
    if (graph.found.Has(static_cast<Measure>(i))) measures.push_back(static_cast<Measure>(i));
  }
  return measures;
}

// A column of the pair table.
struct EndMeasure {
  Measure measure;
  bool isTarget;
};

// The coordinates of each end are adjacent; other measures alternate between both ends.
std::vector<EndMeasure> EndMeasures(const GraphInput& graph) {
  const auto isPlace = [](Measure measure) {
    return (measure >= Measure::X && measure <= Measure::Z) ||
           (measure >= Measure::CommunityX && measure <= Measure::CommunityZ);
  };
  std::vector<EndMeasure> ends;
  const std::vector<Measure> measures = FoundMeasures(graph);
  for (auto next = measures.begin(), end = next; next != measures.end(); next = end) {
    end = isPlace(*next) ? std::find_if_not(next, measures.end(), isPlace) : next + 1;
    if (*next == Measure::Hypergroup) continue;
    for (const bool isTarget : {false, true}) {
      for (auto each = next; each != end; ++each) ends.push_back({*each, isTarget});
    }
  }
  return ends;
}

// Values of the group columns, with which tables begin.
class GroupValues {
 public:
  GroupValues(const RequestContext& ccx, const GraphInput& graph) {
    const GroupBy& groupBy = graph.groupBy;
    AddKeyColumns(groupBy, layout);
    columns = FinishKeyColumns(ccx, groupBy, layout.Columns());
    if (groupBy.keys.empty()) return;
    const GroupKeys* const groups = &*graph.rows.columns.groups;
    const std::vector<std::optional<Levels>> noOthers(groupBy.keys.size());
    GroupKeyWriter keys(groupBy.keys, {&groups, 1}, noOthers, layout);
    keys.StoreFor(ccx, groupBy);
    std::vector<RowOfGroup> rows;
    for (std::uint32_t group = 0; group < groups->Size(); ++group)
      rows.push_back({{0, group}, kMissing, nullptr});
    values.resize(rows.size() * layout.RowLength());
    keys.Write(rows, values.data());
  }

  void AddColumns(RowLayout& table) const {
    for (const qjVar& column : *columns) table.AddVar(column);
  }
  // Adds them to a table of rows, which has columns of the same names, as `year_s` and `year_f`.
  void AddBesideRows(RowLayout& table) const {
    for (std::size_t i = 0; i < columns->size(); ++i) {
      const qjVar& column = (*columns)[i];
      table.AddVar(column, i % 2 == 0 ? WithSuffix(column.name, U"_s") : ColumnName(column.name));
    }
  }

  template <typename Row>
  void Write(std::uint32_t group, Row& to) const {
    const char* const row = reinterpret_cast<const char*>(values.data()) + group * layout.RowLength();
    for (const qjVar& column : *layout.Columns()) {
      to.Add(std::string_view(row + column.offset, static_cast<std::size_t>(column.length)));
    }
  }

 private:
  RowLayout layout;
  std::shared_ptr<const qjVarList> columns;  // of finished tables
  std::vector<std::byte> values;
};

// Adds the columns with which tables of rows begin.
GroupValues BeginRows(const RequestContext& ccx, const GraphInput& graph, ScoredTable& table) {
  GroupValues groups(ccx, graph);
  groups.AddBesideRows(table.layout);
  for (const FormattedColumn& column : graph.groupBy.columns) table.Carry(*column.column);
  qjVar hypergroups = NumericColumn(graph.hypergroupColumn);
  if (hypergroups.name != kHypergroups) hypergroups.label = kHypergroups;
  table.layout.AddVar(std::move(hypergroups));
  return groups;
}

double HypergroupOf(const GraphInput& graph, std::uint32_t vertex) {
  return vertex == VertexOfRow::kNone ? kMissing : graph.found.ValueOf(Measure::Hypergroup, vertex);
}

// These create the rows of a table: RowScorer one with the hypergroup of each input row, PairScorer one for
// each edge with the measures of both ends, and EdgeScorer one for each edge with its attributes. `Read` is
// called for each batch of input rows, then `Write` for each row.
struct RowScorer {
  const GraphInput& graph;
  const GroupValues& groups;
  RowVertices vertices;

  void Read(const SelectedRows& rows) { vertices.Read(rows); }
  void Write(std::size_t row, ScoredRows& to) {
    const std::uint16_t number = vertices.NumberOf(row);
    if (number == vertices.kNone) return;
    to.Begin(row);
    groups.Write(vertices.GroupOf(number), to);
    to.Add(HypergroupOf(graph, vertices.First(number).vertex));
  }
};

struct PairScorer {
  const GraphInput& graph;
  const GroupValues& groups;
  const std::vector<EndMeasure>& measures;
  RowVertices vertices;

  void Read(const SelectedRows& rows) {
    vertices.Read(rows);
    for (std::size_t i = 0; i < vertices.Count(); ++i) {
      vertices.ForEachEdge(i, [&](const VertexOfRow& source, const VertexOfRow& target) {
        for (const auto& [measure, isTarget] : measures)
          graph.found.Prefetch(measure, isTarget ? target.vertex : source.vertex);
      });
    }
  }
  void Write(std::size_t row, ScoredRows& to) {
    const std::uint16_t number = vertices.NumberOf(row);
    if (number == vertices.kNone) return;
    vertices.ForEachEdge(number, [&](const VertexOfRow& source, const VertexOfRow& target) {
      const double hypergroup = HypergroupOf(graph, source.vertex);
      if (IsMissing(hypergroup)) return;
      to.Begin(row);
      groups.Write(vertices.GroupOf(number), to);
      to.Add(hypergroup).Add(vertices.ValueOf(number, source)).Add(vertices.ValueOf(number, target));
      if (graph.hasSpaces) {
        const std::vector<VertexColumn>& columns = graph.rows.columns.columns;
        to.Add(columns[source.column].space).Add(columns[target.column].space);
      }
      for (const auto& [measure, isTarget] : measures) {
        to.Add(graph.found.ValueOf(measure, isTarget ? target.vertex : source.vertex));
      }
    });
  }
};

// Never returned for any other reason while an edge table is created.
constexpr Status kSupplyAndDemand = ZOLT_E_BAD_PARM_VALUE;

// The supply of an edge; a demand is a negative supply. Fails if an edge has both.
struct Supply {
  const qjVar *supply, *demand;

  double Of(const SelectedRows& rows, std::size_t row, ScoredRows& to) const {
    const double supplied = ValueOf(supply, rows, row), demanded = ValueOf(demand, rows, row);
    if (IsMissing(supplied)) return IsMissing(demanded) ? demanded : -demanded;
    if (IsMissing(demanded)) return supplied;
    if (supplied != 0 && demanded != 0) to.Fail(kSupplyAndDemand);
    return 0;
  }

 private:
  static double ValueOf(const qjVar* column, const SelectedRows& rows, std::size_t row) {
    double value = kMissing;
    if (column) {
      const ValueLocation place = PlaceOf(*column);
      std::memcpy(&value, (place.isComputed ? rows.Computed(row) : rows.Row(row)) + place.offset,
                  sizeof value);
    }
    return value;
  }
};

struct EdgeScorer {
  const GraphInput& graph;
  const Supply& supply;
  RowVertices vertices;
  const SelectedRows* rows = nullptr;

  void Read(const SelectedRows& some) {
    rows = &some;
    vertices.Read(some);
  }
  void Write(std::size_t row, ScoredRows& to) {
    const std::uint16_t number = vertices.NumberOf(row);
    if (number == vertices.kNone) return;
    vertices.ForEachEdge(number, [&](const VertexOfRow& source, const VertexOfRow& target) {
      to.Begin(row).Add(HypergroupOf(graph, source.vertex));
      to.Add(vertices.ValueOf(number, source)).Add(vertices.ValueOf(number, target));
      if (supply.supply || supply.demand) to.Add(supply.Of(*rows, row, to));
    });
  }
};

std::int64_t WidthOf(const GraphInput& graph) { return static_cast<std::int64_t>(graph.valueWidth); }

// The number in a name such as _HypGrp7_; -1 for the default name, -2 for any other name.
std::int64_t NumberIn(TextView name) {
  constexpr TextView kBegin = U"_HypGrp";
  if (name == kHypergroups) return -1;
  if (name.size() <= kBegin.size() + 1 || !name.starts_with(kBegin) || !name.ends_with(U'_')) return -2;
  std::string digits;
  for (const QJChar character : name.substr(kBegin.size(), name.size() - kBegin.size() - 1)) {
    digits += character < 0x80 ? static_cast<char>(character) : '?';
  }
  std::int32_t number = -2;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return error == std::errc() && end == digits.data() + digits.size() ? number : -2;
}

}  // namespace

Text NameHypergroups(const std::vector<const qjVar*>& carriedColumns) {
  std::int64_t highest = -2;
  for (const qjVar* const column : carriedColumns) highest = std::max(highest, NumberIn(column->name));
  if (highest == -2) return Text(kHypergroups);
  return U"_HypGrp" + FromAscii(std::to_string(highest == -1 ? 2 : highest + 1)) + U"_";
}

Status MakeEdgeTable(RequestContext& ccx, const GraphInput& graph, const std::vector<const qjVar*>& ends,
                     const EdgeTable& wanted, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  table.layout.AddNumVar(graph.hypergroupColumn);
  for (const qjVar* const end : ends) table.layout.AddChrVar(end->name, WidthOf(graph));
  for (const qjVar* const column : wanted.attributes) table.Carry(*column);
  const Supply supply{wanted.supply, wanted.demand};
  if (supply.supply || supply.demand) table.layout.AddNumVar(U"_SupDem_");
  const Status status = table.Make(
      [&](PoolThread&) {
        return EdgeScorer{graph, supply, graph.rows.Reader()};
      },
      newTable);
  if (status == kSupplyAndDemand) {  // the protocol defines this status, although it means something else
    ccx.journal->Message(StatusLevel::Error, U"An edge has both a supply and a demand.");
    return ZOLT_E_NO_MEMORY;
  }
  RETURN_IF_FAILED(status);
  if (!wanted.isPartitioned) return {};
  newTable.table->partitionBy = graph.hypergroupColumn + U'\0';
  return RepartitionTable(ccx, *newTable.table);
}

Status MakeRowTable(RequestContext& ccx, const GraphInput& graph, const std::vector<const qjVar*>& vertices,
                    const std::vector<const qjVar*>& carriedColumns, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  const GroupValues groups = BeginRows(ccx, graph, table);
  for (const auto* const columns : {&vertices, &carriedColumns}) {
    for (const qjVar* const column : *columns) table.Carry(*column);
  }
  return table.Make([&](PoolThread&) { return RowScorer{graph, groups, graph.rows.Reader()}; }, newTable);
}

Status MakePairTable(RequestContext& ccx, const GraphInput& graph,
                     const std::vector<const qjVar*>& carriedColumns, TemporaryTable& newTable) {
  ScoredTable table(ccx);
  const GroupValues groups = BeginRows(ccx, graph, table);
  table.layout.AddChrVar(U"_Source_", WidthOf(graph));
  table.layout.AddChrVar(U"_Target_", WidthOf(graph));
  if (graph.hasSpaces) {
    table.layout.AddNumVar(U"_Snspace_");
    table.layout.AddNumVar(U"_Tnspace_");
  }
  const std::vector<EndMeasure> measures = EndMeasures(graph);
  for (const auto& [measure, isTarget] : measures) {
    table.layout.AddNumVar(isTarget ? NamesOf(measure).target : NamesOf(measure).source);
  }
  for (const qjVar* const column : carriedColumns) table.Carry(*column);
  return table.Make(
      [&](PoolThread&) {
        return PairScorer{graph, groups, measures, graph.rows.Reader()};
      },
      newTable);
}

namespace {

void AddPlace(const Point& place, bool isFlat, RowWriter& row) {
  for (std::size_t k = 0; k < (isFlat ? 2 : 3); ++k) row.Add(place[k]);
}

}  // namespace

Status MakeVertexTable(RequestContext& ccx, const GraphInput& graph, TemporaryTable& newTable) {
  const GroupValues groups(ccx, graph);
  RowLayout layout;
  groups.AddColumns(layout);
  layout.AddChrVar(U"_Value_", WidthOf(graph));
  if (graph.hasSpaces) layout.AddNumVar(U"_Namespace_");
  const std::vector<Measure> measures = FoundMeasures(graph);
  for (const Measure measure : measures) {
    layout.AddNumVar(measure == Measure::Hypergroup ? TextView(graph.hypergroupColumn)
                                                    : NamesOf(measure).vertex);
  }
  std::vector<std::uint32_t> vertices;  // of this process, except those of graphs without edges
  for (std::uint32_t i = 0; i < graph.rows.Known(); ++i) {
    const std::uint32_t vertex = graph.rows.FirstKnown() + i;
    if (!IsMissing(HypergroupOf(graph, vertex))) vertices.push_back(vertex);
  }
  const auto write = [&](std::size_t i, RowWriter& row) {
    const std::uint32_t vertex = vertices[i];
    groups.Write(graph.rows.GroupOf(vertex), row);
    row.Add(graph.rows.ValueOf(vertex));
    if (graph.hasSpaces) row.Add(graph.rows.SpaceOf(vertex));
    for (const Measure measure : measures) row.Add(graph.found.ValueOf(measure, vertex));
  };
  return MakeOwnRows(ccx, layout, vertices.size(), write, newTable);
}

Status MakeStructureTables(RequestContext& ccx, const GraphInput& graph, const GraphStructure& structure,
                           bool isFlat, TemporaryTable& nodes, TemporaryTable& edges) {
  const GroupValues groups(ccx, graph);
  RowLayout ofNodes, ofEdges;
  const auto add = [](RowLayout& layout, std::initializer_list<TextView> names) {
    for (const TextView name : names) layout.AddNumVar(name);
  };
  groups.AddColumns(ofNodes);
  add(ofNodes, {U"_Value_", graph.hypergroupColumn, U"_XCoord_", U"_YCoord_"});
  if (!isFlat) add(ofNodes, {U"_ZCoord_"});
  add(ofNodes, {U"_Vertices_", U"_Edges_"});
  const auto writeNode = [&](std::size_t i, RowWriter& row) {
    const StructureNode& node = structure.nodes[i];
    groups.Write(node.group, row);
    AddPlace(node.place, isFlat, row.Add(node.number).Add(node.hypergroup));
    row.Add(node.vertices).Add(node.edges);
  };
  RETURN_IF_FAILED(MakeKnownRows(ccx, ofNodes, structure.nodes.size(), writeNode, nodes));
  if (structure.edges.empty()) return {};

  groups.AddColumns(ofEdges);
  add(ofEdges, {U"_Source_", U"_Target_", graph.hypergroupColumn, U"_SourceX_", U"_SourceY_"});
  if (!isFlat) add(ofEdges, {U"_SourceZ_"});
  add(ofEdges, {U"_TargetX_", U"_TargetY_"});
  if (!isFlat) add(ofEdges, {U"_TargetZ_"});
  add(ofEdges, {U"_Edges_"});
  const auto writeEdge = [&](std::size_t i, RowWriter& row) {
    const StructureEdge& edge = structure.edges[i];
    groups.Write(edge.group, row);
    row.Add(edge.source).Add(edge.target).Add(edge.hypergroup);
    AddPlace(edge.sourcePlace, isFlat, row);
    AddPlace(edge.targetPlace, isFlat, row);
    row.Add(edge.edges);
  };
  return MakeKnownRows(ccx, ofEdges, structure.edges.size(), writeEdge, edges);
}

Status SendGraph(RequestContext& ccx, Status status, GraphTables& result, bool countsTables) {
  return SendTableReply(ccx, status, result.tables, AfterFailure::Nothing, [&] {
    const auto count =
        std::ranges::count_if(result.tables, [](const auto& each) { return each.table != nullptr; });
    if (countsTables) ccx.client.Write(static_cast<std::int32_t>(count));
    for (const TemporaryTable& each : result.tables) {
      const std::string name = each.table ? each.table->name : "";
      ccx.client.Write(static_cast<std::int32_t>(name.size()));
      ccx.client.WriteBytes(name);
      if (each.table) WriteTableInfo(ccx.client, *each.table);
    }
    ccx.client.Write(result.hypergroups);
  });
}

}  // namespace zolt
