#include "engines/trees/coded_rows.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <numeric>
#include <optional>

#include "groups/serialization.h"
#include "numeric/precision.h"
#include "numeric/statistics/interval_lookup.h"
#include "request/tables.h"
#include "tables/reserved_memory.h"

namespace zolt {
namespace {

// Finds the codes of rows. Not thread-safe.
class CodeFinder {
 public:
  CodeFinder(const RowSource& source, const TreeDesign& itsDesign) : reader(source), design(itsDesign) {
    for (std::size_t i = 0; i < design.columns.size(); ++i) {
      const TreeColumn& column = design.columns[i];
      std::optional<Levels>& levels = known.emplace_back();
      std::vector<double> edges;
      if (design.HasRanges(i))
        std::ranges::transform(column.bins->lower, std::back_inserter(edges), LeastAtEdge);
      if (!edges.empty()) edges.front() = kMissing;  // nothing lies below the first bin
      dividers.emplace_back(std::move(edges));
      if (!column.isNominal) continue;
      levels.emplace(column.key);
      // The levels that all processes share come first, in their order.
      const std::string raw(column.key.KeepsLengths() ? 0 : column.key.RawLength(), '\0');
      std::vector<std::byte> saved;
      for (const std::string& text : column.texts) {
        saved.clear();
        if (column.key.KeepsLengths()) Append(saved, std::uint64_t{text.size()});
        Append(saved, text);
        Append(saved, raw);
        std::span<const std::byte> bytes = saved;
        (void)levels->Load(bytes);
      }
    }
  }

  void Find(std::size_t column, const SelectedRows& rows, std::uint32_t* codes) {
    if (known[column]) return known[column]->Find(rows, codes);
    double values[SelectedRows::kMost];
    const TreeColumn& of = design.columns[column];
    rows.Gather(of.key.place, values);
    if (design.HasRanges(column)) {
      std::replace_if(values, values + rows.Size(), IsMissing, -kLargest);
      return dividers[column].Find({values, rows.Size()}, codes);
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      codes[i] = static_cast<std::uint32_t>(of.bins->Find(values[i]));
    }
  }

  RowReader reader;

 private:
  const TreeDesign& design;
  std::vector<std::optional<Levels>> known;
  std::vector<IntervalLookup> dividers;  // of columns with ranges
};

// Reads the rows and stores their codes.
class RowCoder : ScanBase {
 public:
  RowCoder(RequestContext& request, const TreeDesign& itsDesign, CodedRows& itsCoded)
      : ScanBase(request, itsDesign.rows, kCut),
        design(itsDesign),
        coded(itsCoded),
        limit(TablesOf(request).Limit()) {
    coded.columns = design.columns.size();
    coded.chunks.resize(kCut.maxChunks);
  }

  Status Run() {
    struct None {
      void Merge(const None&) {}
    } none;
    std::size_t most = 0;
    for (const TreeColumn& column : design.columns) most = std::max(most, column.Levels());
    const auto read = most > 0x10000 ? &RowCoder::Read<std::uint32_t>
                      : most > 0x100 ? &RowCoder::Read<std::uint16_t>
                                     : &RowCoder::Read<std::uint8_t>;
    const Status status = ScanBase::Run(none, [&](PoolThread& thread, std::size_t chunk, None&) {
      return (this->*read)(thread, chunks[chunk], coded.chunks[chunk]);
    });
    // Trees have separate counts for each chunk.
    std::erase_if(coded.chunks, [](const CodedChunk& chunk) { return chunk.rows == 0; });
    return status;
  }

 private:
  template <typename Code>
  Status Read(PoolThread& thread, const RowChunk& rowChunk, CodedChunk& chunk) {
    const std::size_t width = coded.columns, rows = RowsIn(rowChunk);
    const std::size_t bytes = rows * (width * sizeof(Code) + 2 * sizeof(double));
    // Fails at once if the memory isn't enough for all chunks, which have about the same size.
    RETURN_IF_FAILED(reserved.Reserve(limit, bytes * (chunks.size() - begun++)));
    RETURN_IF_FAILED(reserved.Take(limit, bytes));
    std::vector<Code> codes;
    if (!design.rows.clause) codes.reserve(rows * width);
    CodeFinder& finder = finders.Of(thread, source, design);
    std::vector<std::uint32_t> found(width * SelectedRows::kMost);
    double values[SelectedRows::kMost];
    for (const BlockRowRange& run : rowChunk) {
      RETURN_IF_FAILED(finder.reader.Open(run));
      while (const SelectedRows* batch = finder.reader.Next()) {
        if (thread.MustStop()) return {};
        for (std::size_t i = 0; i < width; ++i) finder.Find(i, *batch, &found[i * SelectedRows::kMost]);
        if (design.HasNumbers()) batch->Gather(design.Target().key.place, values);
        for (std::size_t i = 0; i < batch->Size(); ++i) {
          for (std::size_t column = 0; column < width; ++column) {
            codes.push_back(static_cast<Code>(found[column * SelectedRows::kMost + i]));
          }
          if (design.HasNumbers()) chunk.target.push_back(values[i] - design.Shift());
        }
        chunk.rows += batch->Size();
      }
    }
    chunk.codes = std::move(codes);
    return {};
  }

  // Few, because trees add up separate counts for chunks.
  static constexpr ChunkSizes kCut{.maxChunks = 32};

  const TreeDesign& design;
  CodedRows& coded;
  const MemoryLimit limit;
  ReservedMemory reserved;
  std::atomic<std::size_t> begun = 0;  // chunks
  PerThread<CodeFinder> finders{pool};
};

}  // namespace

std::size_t CodedRows::Size() const {
  return std::accumulate(chunks.begin(), chunks.end(), std::size_t{0},
                         [](std::size_t sum, const CodedChunk& chunk) { return sum + chunk.rows; });
}

Status CodeRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded) {
  return RowCoder(ccx, design, coded).Run();
}

}  // namespace zolt
