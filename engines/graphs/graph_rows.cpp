/*
 * Turns the values of table columns into vertex numbers, and rows into edges between them.
 * RowVertices handles one batch at a time: it drops rows outside the graph and finds the text of
 * each value. GraphRows runs it over all rows and stores the results in `numbers`, with one
 * element for each row and column. These elements change their meaning twice: first they are
 * positions in a chunk's key buffer, then numbers from NumberByOwners, and after Distribute the
 * final vertices. FindEdges and later readers therefore need a completed Read.
 */
#include "engines/graphs/graph_rows.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <numeric>

#include "runtime/text/strings.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Bytes of the group number before a value, most significant first, so that values sort by group.
constexpr std::size_t kGroupLength = 4;
// FindEdges sizes its lists by this too, so they match the jobs of ForRows.
constexpr std::size_t kRowsOfAJob = std::size_t{1} << 16;

// The vertices of some row chunks, which have no numbers yet.
struct VertexCollector {
  struct Chunk {
    BufferedKeys vertices{};
    std::size_t begin = 0, end = 0;  // row numbers
  };
  const GraphColumns* columns;
  std::uint32_t* numbers;
  PerThread<RowVertices>* readers;
  std::uint64_t seed;
  RowVertices* reader = nullptr;
  std::vector<Chunk> chunks{};

  void Begin(PoolThread& thread) {
    reader = &readers->Of(thread, *columns, numbers);
    chunks.clear();
    chunks.emplace_back().vertices.seed = seed;
  }
  // An `end` of 0 means that the chunk has no batch yet, as it is at least 1 afterwards. The range
  // may include rows that were not selected; their elements are kNone, which Renumber skips.
  void Add(const SelectedRows& rows) {
    Chunk& chunk = chunks.back();
    if (chunk.end == 0) chunk.begin = static_cast<std::size_t>(rows.Number(0));
    chunk.end = static_cast<std::size_t>(rows.Number(rows.Size() - 1)) + 1;
    // The reader is kept for later chunks of the thread, so it must be pointed to the current
    // buffer each time.
    reader->newVertices = &chunk.vertices;
    reader->Read(rows);
  }
  void Merge(VertexCollector& other) { std::ranges::move(other.chunks, std::back_inserter(chunks)); }
};

}  // namespace

RowVertices::RowVertices(const GraphColumns& itsGraph, std::uint32_t* itsNumbers)
    : graph(&itsGraph), numbers(itsNumbers) {
  for (const VertexColumn& column : graph->columns) {
    // Raw columns get an empty optional, and ValueOf then reads their text directly from the row.
    column.key.ShowsRaw() ? void(levels.emplace_back()) : void(levels.emplace_back(column.key));
  }
  levelsOfRows.resize(levels.size() * SelectedRows::kMost);
  written.resize(levels.size());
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
    // The two filters have separate rooms, so the second doesn't overwrite the positions written
    // by the first.
    FilterRows([&](std::size_t row) { return groups[row] < graph->groups->Size(); }, places[0]);
  }
  for (std::uint32_t column = 0; column < levels.size(); ++column) {
    if (newVertices) AddNewVertices(column);
    // While collecting, the texts of the first column still have the row numbers from before this
    // filter. They are no longer needed, since their vertices are stored. Otherwise the texts are
    // found after the filter, so that they match the remaining rows.
    if (column == 0 && graph->areEnds) {
      FilterRows([&](std::size_t row) { return At(row)[0] != VertexOfRow::kNone; }, places[1]);
    }
    if (!newVertices) FindTexts(column);
  }
}

// Compacts `groups` in place, which works because `count` never exceeds `i`. Row numbers in
// `numberOf` are ascending, so one pass suffices to convert them: if rows 1 and 3 of four are
// kept, {0, 1, 2, 3} becomes {kNone, 0, kNone, 1}.
template <typename IsWanted>
void RowVertices::FilterRows(IsWanted isWanted, std::uint16_t* room) {
  std::uint16_t these[SelectedRows::kMost], count = 0;
  for (std::uint16_t i = 0; i < chosen.Size(); ++i) {
    if (!isWanted(i)) continue;
    if (groupKeys) groups[count] = groups[i];
    these[count++] = i;
  }
  if (count == chosen.Size()) return;
  chosen = SelectedRows(chosen).Choose({these, count}, room);
  std::uint16_t next = 0;
  for (std::uint16_t& number : numberOf) {
    if (number != kNone) number = next < count && number == these[next] ? next++ : kNone;
  }
}

void RowVertices::FindTexts(std::uint32_t column) {
  // With more levels a lookup takes longer than formatting the number again.
  constexpr std::size_t kMostLevels = std::size_t{1} << 16;
  if (!levels[column]) return;
  const KeyColumn& key = graph->columns[column].key;
  // Discards all levels, which is possible because ValueOf only needs those of the current batch.
  // Columns with numbers use `written` from then on; others start again with empty levels.
  if (levels[column]->Size() > kMostLevels) {
    levels[column].emplace(key);
    if (key.ShowsNumbers()) written[column].resize(SelectedRows::kMost * key.width);
  }
  if (!written[column].empty()) return WriteNumbers(column);
  levels[column]->Find(chosen, &levelsOfRows[column * SelectedRows::kMost]);
}

void RowVertices::WriteNumbers(std::uint32_t column) {
  const KeyColumn& key = graph->columns[column].key;
  double values[SelectedRows::kMost];
  chosen.Gather(key.place, values);
  for (std::size_t i = 0; i < chosen.Size(); ++i) {
    const std::span<char> text = std::span(written[column]).subspan(i * key.width, key.width);
    // A missing number becomes blanks, which ValueOf trims to an empty text, so it makes no
    // vertex.
    IsMissing(values[i]) ? void(std::ranges::fill(text, ' ')) : NumberToText(values[i], text);
  }
}

std::string_view RowVertices::ValueOf(std::size_t row, std::uint32_t column) const {
  const KeyColumn& key = graph->columns[column].key;
  // Must be tested first: `levels` still has an object for the column after the change to
  // `written`. The returned text can point into buffers that the next Read overwrites.
  if (!written[column].empty()) {
    return TrimBlanks(std::string_view(written[column]).substr(row * key.width, key.width));
  }
  if (levels[column]) {
    const std::uint32_t level = levelsOfRows[column * SelectedRows::kMost + row];
    return level == VertexOfRow::kNone ? std::string_view() : TrimBlanks(levels[column]->Text(level));
  }
  const ValueLocation& place = key.place;
  const char* const value = (place.isComputed ? chosen.Computed(row) : chosen.Row(row)) + place.offset;
  return TrimRight({value, static_cast<std::size_t>(place.length)});
}

void RowVertices::AddNewVertices(std::uint32_t column) {
  FindTexts(column);
  for (std::size_t i = 0; i < chosen.Size(); ++i) {
    std::string_view value = ValueOf(i, column);
    // Tested before the group is prepended, which would make every value non-empty. The element
    // remains kNone.
    if (value.empty()) continue;
    if (groupKeys) {
      grouped.clear();
      // Group 258 becomes the bytes 0, 0, 1, 2.
      for (int shift = 24; shift >= 0; shift -= 8) grouped += static_cast<char>(groups[i] >> shift);
      value = grouped += value;
    }
    At(i)[column] = newVertices->Add({value, graph->columns[column].space});
  }
}

Status GraphRows::Read(RequestContext& ccx) {
  RowSource rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, rows); }));
  return Read(ccx.Grid(), rows);
}

Status GraphRows::Read(Communicator& grid, const RowSource& rows) {
  RETURN_IF_FAILED(FindVertices(grid, rows));
  RETURN_IF_FAILED(keys.Distribute(grid));
  return Agreed(grid, [&] {
    return ForRows([&](std::size_t, std::size_t begin, std::size_t end) {
      Renumber(begin, end, [&](std::uint32_t number) { return keys.NumberOf(number); });
    });
  });
}

Status GraphRows::FindVertices(Communicator& grid, const RowSource& rows) {
  constexpr std::size_t kChunksAtOnce = 64;  // unnumbered vertices take more memory than numbered ones
  constexpr ChunkSizes kChunks{.maxChunks = 512};
  std::vector<RowChunk> chunks;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    rowCount = rows.file ? static_cast<std::size_t>(rows.file->LocalRows()) : 0;
    CheckInterruption(rowCount * columns.columns.size() * sizeof numbers[0]);
    numbers = std::make_unique_for_overwrite<std::uint32_t[]>(rowCount * columns.columns.size());
    // Readers only write elements of non-empty values in selected rows; the others must already be
    // kNone.
    std::fill_n(numbers.get(), rowCount * columns.columns.size(), VertexOfRow::kNone);
    chunks = SplitIntoChunks(rows, kChunks);
    return Status();
  }));
  PerThread<RowVertices> readers(pool);
  std::uint64_t seed = BufferedKeys().seed;
  grid.Broadcast(seed, grid.Size() - 1);
  // Processes with fewer chunks must still join the collective calls of every round. With 130
  // chunks in one process and 70 in another, both make three rounds, the second one with nothing
  // `waiting` in the last.
  const auto most = static_cast<std::size_t>(grid.Maximum(std::ssize(chunks)));
  for (std::size_t begin = 0; begin < most; begin += kChunksAtOnce) {
    VertexCollector found{&columns, numbers.get(), &readers, seed};
    std::vector<BufferedKeys> waiting;
    const auto read = [&]() -> Status {
      if (begin >= chunks.size()) return {};
      const auto some = std::span(chunks).subspan(begin, std::min(kChunksAtOnce, chunks.size() - begin));
      RETURN_IF_FAILED(RowScan(pool, rows, {some.begin(), some.end()}).Run(found));
      // Only the keys are moved out. The row ranges stay in `found.chunks` under the same index,
      // where `renumber` needs them.
      for (VertexCollector::Chunk& chunk : found.chunks) waiting.push_back(std::move(chunk.vertices));
      return {};
    };
    const auto renumber = [&](std::size_t i) {
      Renumber(found.chunks[i].begin, found.chunks[i].end,
               [&](std::uint32_t place) { return waiting[i].numbers[place]; });
      return Status();
    };
    RETURN_IF_FAILED(Agreed(grid, read));
    RETURN_IF_FAILED(keys.NumberByOwners(grid, waiting));
    RETURN_IF_FAILED(Agreed(grid, [&] { return RunJobs(pool, waiting.size(), waiting.size(), renumber); }));
  }
  return {};
}

// The last range may be shorter: 70,000 rows make two jobs, from 0 to 65,536 and from there to
// 70,000. Jobs run in parallel, so `use` should only write to what belongs to its own range or
// job.
template <typename Use>
Status GraphRows::ForRows(Use use) const {
  const std::size_t jobs = (rowCount + kRowsOfAJob - 1) / kRowsOfAJob;
  return RunJobs(pool, jobs, jobs, [&](std::size_t job) {
    use(job, job * kRowsOfAJob, std::min((job + 1) * kRowsOfAJob, rowCount));
    return Status();
  });
}

// Replaces numbers in place, so no row may be covered twice in a pass: its new number would be
// taken for an old one.
template <typename NumberOf>
void GraphRows::Renumber(std::size_t begin, std::size_t end, NumberOf numberOf) {
  const std::size_t width = columns.columns.size();
  for (std::size_t i = begin * width; i < end * width; ++i) {
    if (numbers[i] != VertexOfRow::kNone) numbers[i] = numberOf(numbers[i]);
  }
}

Status GraphRows::FindEdges(std::vector<std::vector<GraphEdge>>& edges) const {
  edges.assign((rowCount + kRowsOfAJob - 1) / kRowsOfAJob, {});
  return ForRows([&](std::size_t job, std::size_t begin, std::size_t end) {
    // Enough for one edge per row, as with two columns; with more columns the list may grow.
    ReserveMemory(edges[job], end - begin);
    for (std::size_t row = begin; row < end; ++row) {
      RowVertices::ForEachEdge(columns, &numbers[row * columns.columns.size()],
                               [&](const VertexOfRow& from, const VertexOfRow& to) {
                                 edges[job].push_back({to.vertex, from.vertex, {}});
                               });
    }
  });
}

// The vertex must be in the range that this process knows, from FirstKnown() on, because KeyOf
// subtracts the start without a check.
std::string_view GraphRows::ValueOf(std::uint32_t vertex) const {
  return KeyOf(vertex).text.substr(columns.groups ? kGroupLength : 0);
}

std::uint32_t GraphRows::GroupOf(std::uint32_t vertex) const {
  if (!columns.groups) return 0;
  std::uint32_t group = 0;
  const std::string_view bytes = KeyOf(vertex).text.substr(0, kGroupLength);
  // Reverses the prefix from AddNewVertices: 0, 0, 1, 2 gives 1 * 256 + 2 = 258. Without the cast,
  // bytes above 127 could be negative and set all higher bits.
  for (const char part : bytes) group = group << 8 | static_cast<unsigned char>(part);
  return group;
}

}  // namespace zolt
