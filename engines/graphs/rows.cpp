#include "engines/graphs/rows.h"

#include <algorithm>
#include <numeric>

#include "groups/key_pairs.h"
#include "runtime/text/strings.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::size_t kGroupLength = 4;  // bytes in front of a value, which are in the order of the groups

// The edges of some pieces of the rows, by the numbers that their workers have for the vertices.
struct FoundEdges {
  struct Piece {
    std::size_t worker;
    std::vector<GraphEdge> edges;
  };

  const GraphColumns* columns;
  SharedKeys* keys;
  PerWorker<RowVertices>* readers;
  RowVertices* reader = nullptr;
  std::vector<Piece> pieces{};

  void Begin(Worker& worker) {
    reader = &readers->Of(worker, *columns, keys->Of(worker));
    pieces.assign(1, {worker.Index(), {}});
  }
  void Add(const SelectedRows& rows) {
    reader->Read(rows);
    std::vector<GraphEdge>& edges = pieces.back().edges;
    AskForRoom(edges, edges.size() + rows.Size() * columns->columns.size());
    for (std::size_t i = 0; i < reader->Count(); ++i) {
      reader->ForEachEdge(i, [&](const VertexOfRow& from, const VertexOfRow& to) {
        edges.push_back({to.vertex, from.vertex, {}});
      });
    }
  }
  void Merge(FoundEdges& other) {
    for (Piece& piece : other.pieces) pieces.push_back(std::move(piece));
  }
};

}  // namespace

RowVertices::RowVertices(const GraphColumns& itsGraph, const TextKeys& itsKeys, TextKeys* forNew)
    : graph(&itsGraph), keys(&itsKeys), added(forNew) {
  for (const VertexColumn& column : graph->columns) names.emplace_back(column);
  found.resize(names.size() * SelectedRows::kMost);
  if (graph->groups) {
    groupKeys = *graph->groups;
    groups.resize(SelectedRows::kMost);
  }
}

void RowVertices::Read(const SelectedRows& rows) {
  chosen = rows;
  std::ranges::fill(numberOf, kNone);
  std::iota(numberOf, numberOf + rows.Size(), std::uint16_t{0});
  if (groupKeys) {
    groupKeys->Find(chosen, groups.data());
    KeepBelow(static_cast<std::uint32_t>(graph->groups->Size()), groups.data(), places[0]);
  }
  for (std::uint32_t column = 0; column < names.size(); ++column) {
    std::uint32_t* const numbers = &found[column * SelectedRows::kMost];
    Find(names[column], numbers);
    if (column == 0 && graph->areEnds) KeepBelow(VertexOfRow::kNone, numbers, places[1]);
  }
}

void RowVertices::KeepBelow(std::uint32_t limit, std::uint32_t* numbers, std::uint16_t* room) {
  std::uint16_t these[SelectedRows::kMost], count = 0;
  for (std::uint16_t i = 0; i < chosen.Size(); ++i) {
    if (numbers[i] >= limit) continue;
    if (groupKeys) groups[count] = groups[i];
    numbers[count] = numbers[i];
    these[count++] = i;
  }
  if (count == chosen.Size()) return;
  chosen = SelectedRows(chosen).Choose({these, count}, room);
  std::uint16_t next = 0;
  for (std::uint16_t& number : numberOf) {
    if (number != kNone) number = next < count && number == these[next] ? next++ : kNone;
  }
}

void RowVertices::Find(Names& column, std::uint32_t* numbers) {
  column.levels.Find(chosen, numbers);
  for (std::size_t i = 0; i < chosen.Size(); ++i) {
    const std::uint32_t level = numbers[i];
    if (level == VertexOfRow::kNone) continue;
    std::uint32_t place = level;
    if (groupKeys) {
      const std::uint32_t pair[2] = {groups[i], level};
      place = column.ofGroups.FindOrAdd(reinterpret_cast<const char*>(pair));
    }
    if (place >= column.known.size()) {
      AskForRoom(column.known, place + 1);
      column.known.resize(place + 1, VertexOfRow::kNone);
    }
    std::uint32_t& number = column.known[place];
    if (number == VertexOfRow::kNone) number = VertexOf(column, level, GroupOf(i));
    numbers[i] = number;
  }
}

std::uint32_t RowVertices::VertexOf(const Names& column, std::uint32_t level, std::uint32_t group) {
  text.clear();
  if (groupKeys) {
    for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(group >> shift);
  }
  const std::string_view value = column.levels.Text(level);
  text += column.levels.Key().place.isText ? TrimRight(value) : TrimBlanks(value);
  const TextKey key{text, column.space};
  return added ? added->FindOrAdd(key) : keys->Find(key);
}

Status GraphRows::Read(RequestContext& ccx) {
  Communicator& grid = ccx.Grid();
  PerWorker<RowVertices> readers(pool);
  FoundEdges found{&columns, &keys, &readers};
  RETURN_IF_FAILED(ScanRows(ccx, found));
  RETURN_IF_FAILED(keys.Agree(grid));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (auto& piece : found.pieces) edges.push_back(std::move(piece.edges));
    return RunJobs(pool, edges.size(), edges.size(), [&](std::size_t i) {
      const std::span<const std::uint32_t> numbers = keys.NumbersOf(found.pieces[i].worker);
      for (GraphEdge& edge : edges[i]) edge = {numbers[edge.row], numbers[edge.column], {}};
      return Status();
    });
  }));
  if (grid.Size() == 1) return {};
  return KeyPairs<NoValue>::Move(grid, Vertices(), GroupsAt::General, edges);
}

std::string_view GraphRows::ValueOf(std::uint32_t vertex) const {
  return keys.All()[vertex].text.substr(columns.groups ? kGroupLength : 0);
}

std::uint32_t GraphRows::GroupOf(std::uint32_t vertex) const {
  if (!columns.groups) return 0;
  std::uint32_t group = 0;
  for (const char part : keys.All()[vertex].text.substr(0, kGroupLength)) {
    group = group << 8 | static_cast<unsigned char>(part);
  }
  return group;
}

}  // namespace zolt
