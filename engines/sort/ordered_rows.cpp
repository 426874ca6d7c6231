/*
 * Sends rows that are sorted across the processes to the client, window by window. Each process
 * reads its own rows of a window into its Source, and Gather collects these on the last process.
 * There they are joined by the sequence of owners if that is known, otherwise by comparing keys.
 * The window is then written, compressed if the records are long and shrink enough. SendRows must
 * run in all processes with the same range.
 */
#include "engines/sort/ordered_rows.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>
#include <string_view>

#include "host/api/fast_compression.h"

namespace zolt {
namespace {

constexpr int kOrderTag = 0;

// The records received from one process, and the position of the next one to merge.
struct Source {
  RecordBatch batch;
  std::size_t length;  // of a record
  std::size_t next = 0;

  std::size_t Rows() const { return batch.records.size() / length; }
  // The caller makes sure that this many records are left. Successive calls continue where the
  // last one stopped.
  void Take(std::size_t rows, std::vector<char>& records) {
    const char* const from = batch.records.data() + next * length;
    records.insert(records.end(), from, from + rows * length);
    next += rows;
  }
  // Each entry of keyEnds is the end of one key in `keys`: with ends {2, 5}, the second key has
  // the 3 bytes from 2 on. The view is valid until the batch changes, and `next` must be less than
  // Rows().
  std::string_view Key() const {
    if (batch.keyEnds.empty()) return {};
    const std::size_t begin = next == 0 ? 0 : batch.keyEnds[next - 1];
    return std::string_view(batch.keys).substr(begin, batch.keyEnds[next] - begin);
  }
};

template <typename Container>
void Receive(Communicator& grid, int from, Container& elements) {
  elements.resize(grid.Probe(from, kOrderTag).bytes / sizeof(typename Container::value_type));
  grid.Receive(std::as_writable_bytes(std::span(elements)), from, kOrderTag);
}

// Needs sources that have rows left, as Key reads the next one, and drops each when it is used up.
// Among equal keys the first source wins, so these rows stay in the order of the processes.
void MergeByKey(std::vector<Source*> sources, std::vector<char>& records) {
  while (!sources.empty()) {
    const auto first = std::ranges::min_element(sources, {}, &Source::Key);
    (*first)->Take(1, records);
    if ((*first)->next == (*first)->Rows()) sources.erase(first);
  }
}

// Returns the merged records of a window on the coordinator, and nothing elsewhere.
std::span<const char> Gather(Communicator& grid, std::vector<Source>& sources,
                             std::span<const RowSequence> owners, std::vector<char>& merged) {
  const int general = grid.Size() - 1;
  RecordBatch& mine = sources[static_cast<std::size_t>(grid.Rank())].batch;
  if (grid.Rank() != general) {
    grid.Send(std::as_bytes(std::span(mine.records)), general, kOrderTag);
    grid.Send(std::as_bytes(std::span(mine.keys)), general, kOrderTag);
    grid.Send(std::as_bytes(std::span(mine.keyEnds)), general, kOrderTag);
    return {};
  }
  std::vector<Source*> withRows;
  for (int rank = 0; rank <= general; ++rank) {
    Source& source = sources[static_cast<std::size_t>(rank)];
    if (rank != general) {
      Receive(grid, rank, source.batch.records);
      Receive(grid, rank, source.batch.keys);
      Receive(grid, rank, source.batch.keyEnds);
    }
    // Sources are reused for each window, so the position left by the last one has to be reset.
    source.next = 0;
    if (source.Rows() > 0) withRows.push_back(&source);
  }
  // Rows of a single process are in order already and needn't be copied. The result then refers to
  // its batch, otherwise to `merged`, and both are overwritten with the next window.
  if (withRows.size() == 1) return withRows[0]->batch.records;
  merged.clear();
  // With owners {0, 3}, {2, 1}, {0, 2}, three records of process 0 are followed by one of process
  // 2 and the next two of process 0.
  for (const auto& [owner, rows] : owners) {
    sources[static_cast<std::size_t>(owner)].Take(static_cast<std::size_t>(rows), merged);
  }
  if (owners.empty()) MergeByKey(std::move(withRows), merged);
  return merged;
}

// Returns false if that doesn't pay.
bool WriteCompressed(ClientLink& client, std::span<const std::byte> records) {
  constexpr std::size_t kLeastRatio = 4, kMost = std::numeric_limits<std::int32_t>::max();
  if (records.size() > kMost) return false;
  // The room given to CompressPadding is a quarter of the input, so 1000000 bytes are sent
  // compressed only if 250000 are enough.
  std::vector<std::byte> stream(records.size() / kLeastRatio);
  stream.resize(CompressPadding(records, stream));
  if (stream.empty()) return false;
  // A compressed window begins with its compressed size, negated, and its original size. Both have
  // to fit into 32 bits, hence the limit above.
  client.Write(-static_cast<std::int32_t>(stream.size()));
  client.Write(static_cast<std::int32_t>(records.size()));
  client.Write(std::span<const std::byte>(stream));
  return true;
}

}  // namespace

void OrderedRows::Join(const Communicator& processes, std::vector<std::int64_t> ofProcesses) {
  counts = std::move(ofProcesses);
  here = counts[static_cast<std::size_t>(processes.Rank())];
  total = std::accumulate(counts.begin(), counts.end(), std::int64_t{0});
}

std::int64_t OrderedRows::WindowRows(std::size_t recordLength) const {
  // Keys travel with the records and take their share of the window. At least one row is needed
  // for SendRows to advance.
  return static_cast<std::int64_t>(std::max(windowBytes / (recordLength + keyLength), std::size_t{1}));
}

// Other processes read the next window while the client receives the current one.
Status SendRows(RequestContext& ccx, OrderedRows& rows, std::int64_t begin, std::int64_t end,
                const RecordLayout& records, bool compress) {
  constexpr std::size_t kLong = 2048;  // shorter ones are sent as fast as they are compressed
  compress = compress && records.Length() >= kLong;
  const std::int64_t step = rows.WindowRows(records.Length());
  std::vector<Source> sources(static_cast<std::size_t>(ccx.Grid().Size()), Source{{}, records.Length()});
  std::vector<char> merged;
  if (begin >= end) return {};
  std::int64_t first = rows.CountAmong(begin);
  while (begin < end) {
    const std::vector<RowSequence> owners = rows.OwnersInOrder(begin, std::min(begin + step, end));
    begin = std::min(begin + step, end);
    // `begin` is already the end of this window, so `first` and `last` enclose this process's own
    // rows in it, and `last` is where the next window starts.
    const std::int64_t last = rows.CountAmong(begin);
    const Status status = Agreed(ccx, [&] {
      RETURN_IF_FAILED(ccx.client.Flush());
      return rows.Read(first, last, records, sources[static_cast<std::size_t>(ccx.Grid().Rank())].batch);
    });
    RETURN_IF_FAILED(status);
    const std::span window = std::as_bytes(Gather(ccx.Grid(), sources, owners, merged));
    // Outside the last process the window is empty; WriteCompressed then returns false without
    // writing.
    if (!compress || !WriteCompressed(ccx.client, window)) ccx.client.Write(window);
    first = last;
  }
  return {};
}

}  // namespace zolt
