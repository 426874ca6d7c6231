/*
 * Sends a range of ordered rows to the client in windows of up to 4 MiB, or of one record if that
 * is longer. The processes read their parts of a window through RowOrder, and Gatherer brings
 * these to the last process, which writes them. All processes must go through the same windows,
 * since each takes part in the exchange.
 */
#include <algorithm>
#include <cstring>

#include "engines/row_order.h"

namespace zolt {
namespace {

constexpr int kTag = 0;
constexpr std::size_t kBatchBytes = std::size_t{4} << 20;

// What the workers know of one window, in the memory of the process that talks to the client.
class Gatherer {
 public:
  Gatherer(Communicator& processes, const RecordLayout& records)
      : grid(processes), length(records.Length()) {}

  // Gives the records of the whole window. In the other processes nothing.
  std::span<const char> Gather(RecordBatch& mine, std::size_t rows) {
    const int general = grid.Size() - 1;
    if (grid.Rank() != general) {
      grid.Send(std::as_bytes(std::span(mine.places)), general, kTag);
      grid.Send(std::as_bytes(std::span(mine.records)), general, kTag);
      return {};
    }
    if (mine.places.size() == rows) return mine.records;
    window.resize(rows * length);
    for (int worker = 0; worker < general; ++worker) {
      // Both messages have the same tag, so they have to be received in the order in which the
      // worker sent them.
      Receive(worker, mine.places);
      Receive(worker, mine.records);
      // Records of a worker that has the whole window are taken without copying, which relies on
      // their being in window order already.
      if (mine.places.size() == rows)
        window.swap(mine.records);
      else
        Place(mine);
    }
    return window;
  }

 private:
  template <typename Element>
  void Receive(int worker, std::vector<Element>& elements) {
    elements.resize(grid.Probe(worker, kTag).bytes / sizeof(Element));
    grid.Receive(std::as_writable_bytes(std::span(elements)), worker, kTag);
  }
  // Places count rows from the beginning of the window: with a length of 8 and places {2, 0}, the
  // first record goes to byte 16, the second to byte 0.
  void Place(const RecordBatch& batch) {
    const char* record = batch.records.data();
    for (const std::uint32_t place : batch.places) {
      std::memcpy(window.data() + place * length, record, length);
      record += length;
    }
  }

  Communicator& grid;
  const std::size_t length;
  std::vector<char> window;
};

}  // namespace

// While the client takes one window, the workers read the next.
Status SendRows(RequestContext& ccx, RowOrder& order, std::int64_t begin, std::int64_t end,
                const RecordLayout& records) {
  const auto most = static_cast<std::int64_t>(std::max(kBatchBytes / records.Length(), std::size_t{1}));
  RecordBatch mine;
  Gatherer all(ccx.Grid(), records);
  for (std::int64_t next; begin < end; begin = next) {
    next = std::min(begin + most, end);
    const Status status = Agreed(ccx, [&] {
      // The span last given to Write can lie in `mine`, which Read fills again; Flush comes
      // between the two.
      RETURN_IF_FAILED(ccx.client.Flush());
      return order.Read(ccx.Workers(), begin, next, records, mine);
    });
    RETURN_IF_FAILED(status);
    ccx.client.Write(std::as_bytes(all.Gather(mine, static_cast<std::size_t>(next - begin))));
  }
  return {};
}

}  // namespace zolt
