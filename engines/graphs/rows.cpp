/*
 * Turns the values in the rows of a table into vertices and links them by edges. A reader takes a
 * batch of rows, drops those outside the graph and finds the vertices of the rest column by
 * column, or places in a waiting list while there are no numbers yet. Edges are therefore
 * renumbered twice: from places within a piece to numbers of this process and, once the processes
 * have agreed on the keys, to shared ones. With several processes the edges then move between
 * them. Where rows have groups, the group stands in front of the value, which keeps equal values
 * of different groups apart.
 */
#include "engines/graphs/rows.h"

#include <algorithm>
#include <iterator>
#include <numeric>

#include "groups/key_pairs.h"
#include "runtime/text/strings.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::size_t kGroupLength = 4;  // bytes in front of a value, which are in the order of the groups

// The edges of some pieces of the rows, by the places of their vertices among those that wait for numbers.
struct FoundEdges {
  const GraphColumns* columns;
  PerWorker<RowVertices>* readers;
  RowVertices* reader = nullptr;
  std::vector<std::vector<GraphEdge>> edges{};
  std::vector<WaitingKeys> vertices{};  // of each piece

  // The reader belongs to the worker and outlives this object, so what it has set up for the
  // columns serves later pieces too.
  void Begin(Worker& worker) {
    reader = &readers->Of(worker, *columns, nullptr);
    edges.assign(1, {});
    vertices.resize(1);
  }
  void Add(const SelectedRows& rows) {
    // Set again for each batch, since the reader goes on from piece to piece and would otherwise
    // add to the list of another one.
    reader->waiting = &vertices.back();
    reader->Read(rows);
    // A row with k columns gives at most k - 1 edges, or one to itself if k is 1. So 100 rows with
    // 3 columns ask for room for 300 and need at most 200.
    AskForRoom(edges.back(), edges.back().size() + rows.Size() * columns->columns.size());
    for (std::size_t i = 0; i < reader->Count(); ++i) {
      reader->ForEachEdge(i, [&](const VertexOfRow& from, const VertexOfRow& to) {
        edges.back().push_back({to.vertex, from.vertex, {}});
      });
    }
  }
  // Both lists grow in the same order, so edges[i] still holds places in vertices[i]. FindEdges
  // relies on that.
  void Merge(FoundEdges& other) {
    std::ranges::move(other.edges, std::back_inserter(edges));
    std::ranges::move(other.vertices, std::back_inserter(vertices));
  }
};

// Changes the numbers of both ends. `numberOf(list, number)` tells the new one.
template <typename NumberOf>
Status Renumber(WorkerPool& pool, std::vector<std::vector<GraphEdge>>& edges, NumberOf numberOf) {
  // Each job changes one list, so no two touch the same edge. `numberOf` runs in several workers
  // at once and must only read.
  return RunJobs(pool, edges.size(), edges.size(), [&](std::size_t i) {
    for (GraphEdge& edge : edges[i]) edge = {numberOf(i, edge.row), numberOf(i, edge.column), {}};
    return Status();
  });
}

}  // namespace

RowVertices::RowVertices(const GraphColumns& itsGraph, const TextKeys* itsKeys)
    : graph(&itsGraph), keys(itsKeys) {
  for (const VertexColumn& column : graph->columns) {
    // An empty entry marks a column whose bytes are taken straight from the row; ValueOf and Find
    // test for it. The casts give both branches the same type.
    column.key.ShowsRaw() ? void(levels.emplace_back()) : void(levels.emplace_back(column.key));
  }
  found.resize(levels.size() * SelectedRows::kMost);
  if (graph->groups) {
    groupKeys = *graph->groups;
    groups.resize(SelectedRows::kMost);
  }
}

void RowVertices::Read(const SelectedRows& rows) {
  chosen = rows;
  std::ranges::fill(numberOf, kNone);
  std::iota(numberOf, numberOf + rows.Size(), std::uint16_t{0});
  // Groups come first, because Find puts them in front of the values and needs them packed like
  // the rows that are left.
  if (groupKeys) {
    groupKeys->Find(chosen, groups.data());
    KeepBelow(static_cast<std::uint32_t>(graph->groups->Size()), groups.data(), places[0]);
  }
  for (std::uint32_t column = 0; column < levels.size(); ++column) {
    std::uint32_t* const numbers = &found[column * SelectedRows::kMost];
    Find(column, numbers);
    // Must happen before the second column is searched: KeepBelow packs only these numbers and the
    // groups, and a dropped row must not add its other end as a vertex.
    if (column == 0 && graph->areEnds) KeepBelow(VertexOfRow::kNone, numbers, places[1]);
  }
}

// Keeps the rows whose number is below the limit and packs numbers and groups in place, which
// works since `count` never passes `i`. With limit 6, the numbers 5, 9, 2 become 5, 2 and `these`
// is 0, 2.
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
  // The numbers left in here ascend, as those in `these` do, so one pass is enough. In the example
  // 0, 1, 2 becomes 0, kNone, 1.
  for (std::uint16_t& number : numberOf) {
    if (number != kNone) number = next < count && number == these[next] ? next++ : kNone;
  }
}

// The result points into the row or the text of the level. Columns without levels ignore `level`,
// and there Find passes whatever an earlier batch left.
std::string_view RowVertices::ValueOf(std::uint32_t column, std::size_t row, std::uint32_t level) {
  if (levels[column]) {
    return level == VertexOfRow::kNone ? std::string_view() : TrimBlanks(levels[column]->Text(level));
  }
  const ValuePlace& place = graph->columns[column].key.place;
  const char* const value = (place.isComputed ? chosen.Computed(row) : chosen.Row(row)) + place.offset;
  return TrimRight({value, static_cast<std::size_t>(place.length)});
}

// `numbers` holds levels at first and vertices at the end. Rows with an empty value get kNone and
// are left out of `values`, so `rows` remembers where each result belongs.
void RowVertices::Find(std::uint32_t column, std::uint32_t* numbers) {
  TextKey values[SelectedRows::kMost];
  std::uint16_t rows[SelectedRows::kMost], count = 0;
  if (levels[column]) levels[column]->Find(chosen, numbers);
  grouped.clear();
  for (std::uint16_t i = 0; i < chosen.Size(); ++i) {
    const std::string_view value = ValueOf(column, i, numbers[i]);
    numbers[i] = VertexOfRow::kNone;
    if (value.empty()) continue;
    if (groupKeys) {
      // Highest byte first, so that the bytes sort as the groups do: group 258 becomes 0, 0, 1, 2.
      for (int shift = 24; shift >= 0; shift -= 8) grouped += static_cast<char>(groups[i] >> shift);
      grouped += value;
    }
    values[count] = {value, graph->columns[column].space};
    rows[count++] = i;
  }
  // The views are made only now, since `grouped` may have moved while it grew. Until here each
  // text is the bare value and gives the length: "ab" and "c" lie at 0 and 6, with 6 and 5 bytes.
  for (std::size_t i = 0, begin = 0; groupKeys && i < count; ++i) {
    values[i].text = std::string_view(grouped).substr(begin, kGroupLength + values[i].text.size());
    begin += values[i].text.size();
  }
  std::uint32_t vertices[SelectedRows::kMost];
  if (keys) {
    keys->FindMany({values, count}, vertices);
  } else {
    for (std::uint16_t i = 0; i < count; ++i) vertices[i] = waiting->Add(values[i]);
  }
  for (std::uint16_t i = 0; i < count; ++i) numbers[rows[i]] = vertices[i];
}

Status GraphRows::Read(RequestContext& ccx) {
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindRows(ccx, rows); }));
  return Read(ccx.Grid(), rows);
}

Status GraphRows::Read(Communicator& grid, const RowSource& rows) {
  RETURN_IF_FAILED(Agreed(grid, [&] { return FindEdges(rows); }));
  RETURN_IF_FAILED(keys.Agree(grid));
  // Until the keys are agreed on, the edges have numbers that mean something in this process only,
  // so this can't come earlier.
  RETURN_IF_FAILED(Agreed(grid, [&] {
    return Renumber(pool, edges, [&](std::size_t, std::uint32_t number) { return keys.NumberOf(number); });
  }));
  if (grid.Size() == 1) return {};
  return KeyPairs<NoValue>::Move(grid, Vertices(), GroupsAt::General, edges);
}

Status GraphRows::FindEdges(const RowSource& rows) {
  constexpr std::size_t kPiecesAtOnce = 64;  // vertices that wait take more memory than those with numbers
  constexpr Cut kPieces{.mostPieces = 512};
  PerWorker<RowVertices> readers(pool);
  const std::vector<Share> pieces = CutRows(rows, kPieces);
  // Goes in batches, so that the waiting keys of one are gone before the next begins: 150 pieces
  // make batches of 64, 64 and 22.
  for (std::size_t begin = 0; begin < pieces.size(); begin += kPiecesAtOnce) {
    const auto first = pieces.begin() + static_cast<std::ptrdiff_t>(begin);
    const auto count = static_cast<std::ptrdiff_t>(std::min(kPiecesAtOnce, pieces.size() - begin));
    FoundEdges found{&columns, &readers};
    RETURN_IF_FAILED(RowScan(pool, rows, {first, first + count}).Run(found));
    // Fills in the numbers that the next step looks up by list and place.
    RETURN_IF_FAILED(keys.Number(found.vertices));
    RETURN_IF_FAILED(Renumber(pool, found.edges, [&](std::size_t list, std::uint32_t place) {
      return found.vertices[list].numbers[place];
    }));
    std::ranges::move(found.edges, std::back_inserter(edges));
  }
  return {};
}

std::string_view GraphRows::ValueOf(std::uint32_t vertex) const {
  return keys.All()[vertex].text.substr(columns.groups ? kGroupLength : 0);
}

std::uint32_t GraphRows::GroupOf(std::uint32_t vertex) const {
  if (!columns.groups) return 0;
  std::uint32_t group = 0;
  const std::string_view parts = keys.All()[vertex].text.substr(0, kGroupLength);
  // Reverses what Find wrote: 0, 0, 1, 2 gives 258. Without the cast, a byte from 128 on could be
  // negative and set all higher bits.
  for (const char part : parts) group = group << 8 | static_cast<unsigned char>(part);
  return group;
}

}  // namespace zolt
