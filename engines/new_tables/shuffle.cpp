/*
 * Moves rows between the worker processes of a grid, whose last process is the coordinator and has
 * no rows. RowExchange serves one call: blocks go out in turns, and whatever arrives or stays here
 * gathers in received until Finish orders it and replaces the caller's file. ExchangeRows asks a
 * callback for destinations, BalanceRows supplies one made from a common plan, and ShareRows sends
 * stored blocks as they are. Processes must make the same collective calls in the same order, so
 * one that has run out of rows still takes part with empty messages.
 */
#include "engines/new_tables/shuffle.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "tables/rows_to_store.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// Consecutive blocks that are sent together, so that there are few, long messages.
using BlockBatch = std::vector<TableFile::Place>;

std::vector<BlockBatch> MakeBatches(const TableFile& rows) {
  // Compressed ones become new blocks, which have a maximum size.
  const std::size_t most = std::size_t{16} << 20, mostPacked = TableFile::kMostPacked;  // bytes
  std::vector<BlockBatch> batches;
  std::size_t bytes = 0;
  for (const TableFile::Place& place : rows.Blocks()) {
    const bool continues = !batches.empty() && batches.back().back().numbers.end == place.numbers.begin;
    // The plain limit is tested before a block is added, so a batch can exceed it: of blocks with
    // 10 MiB, two make a batch and the third begins another. For compressed files the size of the
    // next block counts, too.
    const bool isFull = rows.IsCompressed() ? bytes + place.block->bytes > mostPacked : bytes >= most;
    // A gap in the numbers begins a new batch, because a message carries just the number of its
    // first row.
    if (!continues || isFull) {
      batches.emplace_back();
      bytes = 0;
    }
    batches.back().push_back(place);
    bytes += place.block->bytes;
  }
  return batches;
}

// Replaces the rows of this process by those that all processes send to it.
class RowExchange {
 public:
  explicit RowExchange(RequestContext& request, std::shared_ptr<TableFile>& itsRows)
      : ccx(request),
        grid(ccx.Grid()),
        rows(itsRows),
        limit(rows->Limit()),
        rowLength(rows->RowLength()),
        workers(static_cast<std::size_t>(grid.Size() - 1)),
        me(static_cast<std::size_t>(grid.Rank())),
        newRows(std::make_shared<TableFile>(rowLength, limit, rows->IsCompressed())) {}

  // Sorts as many batches at once as the pool has threads, then sends one per turn. With 4
  // sorters, turns 0 to 3 send what turn 0 has sorted, and turn 4 sorts the next 4 batches into
  // the same memory.
  Status SendChosen(const std::function<ChooseProcesses()>& begin) {
    std::vector<BlockBatch> batches;
    std::vector<Sorter> sorters;
    while (sorters.size() < ccx.Threads().Size()) sorters.emplace_back(workers);
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      batches = MakeBatches(*rows);
      rows.reset();  // memory is freed while the new rows are created
      return Status();
    }));
    // The largest number of batches counts, as a process that stopped earlier would be absent from
    // the collective calls of the others.
    const std::int64_t turns = grid.Maximum(std::ssize(batches));
    for (std::size_t turn = 0; std::cmp_less(turn, turns); ++turn) {
      const std::span left = std::span(batches).subspan(std::min(turn, batches.size()));
      std::vector<OutgoingRows> out(workers + 1);
      const Status sorted = Agreed(ccx, [&] {
        if (turn % sorters.size() == 0) RETURN_IF_FAILED(SortNext(begin, left, sorters));
        if (!left.empty()) PrepareToSend(left.front(), sorters[turn % sorters.size()], out);
        return Status();
      });
      RETURN_IF_FAILED(sorted);
      // The messages point into the sorter's memory, so they must be gone before a later turn
      // sorts with it again.
      RETURN_IF_FAILED(Send(out));
    }
    return Agreed(ccx, [this] { return Finish(); });
  }

  Status SendAll() {
    const std::vector<TableFile::Place> mine(rows->Blocks().begin(), rows->Blocks().end());
    for (const TableFile::Place& place : mine) StoreHere(place.block, place.numbers.begin);
    const std::int64_t turns = grid.Maximum(std::ssize(mine));
    for (std::size_t turn = 0; std::cmp_less(turn, turns); ++turn) {
      std::vector<OutgoingRows> out(workers + 1);
      for (std::size_t i = 0; i < workers && turn < mine.size(); ++i) {
        const FileBlock& block = *mine[turn].block;
        if (i == me) continue;
        const bool isStream = block.IsStream();
        // The memory of a plain block may be larger than its rows, so the length is that of the
        // rows. A stream also needs its plain size, from which the receiver finds the number of
        // rows.
        out[i] = {{block.stored.data(), isStream ? block.stored.size() : block.bytes},
                  mine[turn].numbers.begin,
                  isStream ? static_cast<std::int64_t>(block.bytes) : 0};
      }
      RETURN_IF_FAILED(Send(out));
    }
    return Agreed(ccx, [this] { return Finish(); });
  }

 private:
  struct Sorter {
    explicit Sorter(std::size_t workers) : sorted(workers), toStore(workers), numbers(workers) {}

    ChooseProcesses choose;
    RowsByProcess sorted;
    std::vector<RowsToStore> toStore;   // the same, compressed if the file is
    std::vector<std::int64_t> numbers;  // of the first row for each process
  };
  struct OutgoingRows {
    Communicator::Bytes rows{};
    std::int64_t number = -1;     // of the first row
    std::int64_t plainBytes = 0;  // of compressed rows
  };
  struct IncomingRows {
    std::size_t sender;
    RowsAnnouncement announced;
    std::shared_ptr<const FileBlock> block;  // of this process
    RowMemory rows;                          // of another process
  };

  Status SortNext(const std::function<ChooseProcesses()>& begin, std::span<BlockBatch> batches,
                  std::vector<Sorter>& sorters) {
    const std::size_t count = std::min(batches.size(), sorters.size());
    return RunJobs(ccx.Threads(), count, count, [&](std::size_t i) {
      if (!sorters[i].choose) sorters[i].choose = begin();
      return Sort(batches[i], sorters[i]);
    });
  }

  // Sorts rows by destination. Batches whose rows all stay here are left as they are.
  Status Sort(BlockBatch& batch, Sorter& sorter) const {
    std::vector<std::span<const std::byte>> chunks;
    // A view may lie in its reader's memory, so each block has its own reader, which lives until
    // the rows are copied.
    std::vector<BlockReader> readers(batch.size());
    std::vector<std::uint32_t> chosen;
    std::ranges::fill(sorter.numbers, -1);
    for (const TableFile::Place& place : batch) {
      const std::byte* const some = readers[chunks.size()].ResolveView(*place.block, limit);
      if (!some) return ZOLT_E_NO_MEMORY;
      const std::size_t done = chosen.size();
      chosen.resize(done + static_cast<std::size_t>(place.block->rows));
      const auto these = std::span(chosen).subspan(done);
      sorter.choose(place.firstRow, some, these);
      for (std::size_t i = 0; i < these.size() && place.numbers.IsKnown(); ++i) {
        std::int64_t& first = sorter.numbers[these[i]];
        // If a block begins at number 100 and its rows go to 1, 0 and 1, then numbers[1] is 100
        // and numbers[0] is 101.
        if (first < 0) first = place.numbers.begin + static_cast<std::int64_t>(i);
      }
      chunks.emplace_back(some, place.block->bytes);
    }
    // The batch keeps its blocks here, which tells PrepareToSend to store them and to ignore the
    // sorter.
    if (std::ranges::all_of(chosen, [this](std::uint32_t worker) { return worker == me; })) return {};
    RETURN_IF_FAILED(sorter.sorted.Sort(chunks, rowLength, chosen, limit));
    for (std::size_t worker = 0; worker < workers; ++worker) {
      sorter.toStore[worker] = Pack(sorter.sorted.Of(worker), *newRows);
    }
    // The rows have been copied, so the old blocks can go. An empty batch also means that the
    // sorter has the rows.
    batch.clear();
    return {};
  }

  // Prepares the rows for other processes and stores the rest.
  void PrepareToSend(const BlockBatch& batch, Sorter& sorter, std::span<OutgoingRows> out) {
    for (const TableFile::Place& place : batch) StoreHere(place.block, place.numbers.begin);
    if (!batch.empty()) return;
    for (std::size_t worker = 0; worker < workers; ++worker) {
      const RowsToStore& rowsOfWorker = sorter.toStore[worker];
      const auto plainBytes = static_cast<std::int64_t>(rowsOfWorker.IsStream() ? rowsOfWorker.bytes : 0);
      if (worker != me) out[worker] = {rowsOfWorker.stored, sorter.numbers[worker], plainBytes};
    }
    const RowsToStore& mine = sorter.toStore[me];
    // Plain rows hand their memory to the new block without a copy, which leaves the sorter an
    // empty buffer for this process until the next Sort.
    auto block =
        mine.IsStream() ? MakeBlock(mine, *newRows) : newRows->MakeBlock(sorter.sorted.Take(me), mine.bytes);
    if (block) StoreHere(std::move(block), sorter.numbers[me]);
  }

  void StoreHere(std::shared_ptr<const FileBlock> block, std::int64_t number) {
    received.push_back({me, {0, number}, std::move(block), {}});
  }

  // Exchanges announcements first, then rows, since a receiver needs memory of the right size
  // before they arrive. Positions are ranks, so empty entries must be there, too.
  Status Send(std::span<const OutgoingRows> outgoing) {
    std::vector<RowsAnnouncement> announced, expected(workers + 1);
    for (const auto& [some, number, plainBytes] : outgoing) {
      announced.push_back({std::ssize(some), number, plainBytes});
    }
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    for (std::size_t i = 0; i <= workers; ++i) {
      out.push_back(std::as_bytes(std::span(&announced[i], 1)));
      in.push_back(std::as_writable_bytes(std::span(&expected[i], 1)));
    }
    grid.AllToAll(out, in);
    // This room still points to the coordinator's announcement, and MakeRoom sets just the entries
    // of workers.
    in.back() = {};
    RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeRoom(expected, in); }));
    for (std::size_t i = 0; i <= workers; ++i) out[i] = outgoing[i].rows;
    grid.AllToAll(out, in);
    return {};
  }

  Status MakeRoom(std::span<const RowsAnnouncement> incoming, std::span<Communicator::Room> in) {
    for (std::size_t i = 0; i < workers; ++i) {
      RowMemory room;
      RETURN_IF_FAILED(limit.Take(static_cast<std::size_t>(incoming[i].bytes), room));
      // The address is taken before the room is moved; received then owns the memory that the
      // second AllToAll fills.
      in[i] = {room.data(), room.size()};
      if (room) received.push_back({i, incoming[i], nullptr, std::move(room)});
    }
    return {};
  }

  Status Finish() {
    const auto numberOf = [](const IncomingRows& some) { return some.announced.number; };
    const bool isOrderKnown =
        std::ranges::all_of(received, [&](const IncomingRows& each) { return numberOf(each) >= 0; });
    // Stable sorting keeps the turns of a sender in order. Numbers 0 and 300 from process 0 and
    // 100 from process 1 end up as 0, 100, 300. If a single number is unknown, the order by sender
    // remains.
    std::ranges::stable_sort(received, {}, &IncomingRows::sender);
    if (isOrderKnown) std::ranges::stable_sort(received, {}, numberOf);
    for (IncomingRows& each : received) {
      if (each.block) {
        const std::int64_t count = each.block->rows;
        newRows->ShareBlock(std::move(each.block), nullptr, RowRange::From(numberOf(each), count));
      } else {
        RETURN_IF_FAILED(AddReceived(*newRows, std::move(each.rows), each.announced));
      }
    }
    rows = newRows;
    return {};
  }

  // The order of these members matters, as later ones are initialized from earlier ones. The limit
  // is a member of its own because SendChosen drops the old file early.
  RequestContext& ccx;
  Communicator& grid;
  std::shared_ptr<TableFile>& rows;
  const MemoryLimit limit;
  const std::size_t rowLength;
  const std::size_t workers;
  const std::size_t me;
  const std::shared_ptr<TableFile> newRows;  // the rows for this process
  std::vector<IncomingRows> received;        // including the rows that stay here
};

// Returns how many rows this process sends to each other one, so that all have about the same number. All
// processes compute the same plan.
std::vector<std::int64_t> FindSurplus(const std::vector<std::int64_t>& counts, std::size_t me) {
  const auto workers = static_cast<std::int64_t>(counts.size());
  const std::int64_t total = std::reduce(counts.begin(), counts.end());
  std::vector<std::int64_t> missing, sent(counts.size());
  for (std::int64_t i = 0; i < workers; ++i) {
    // The first total % workers processes get one row more than the others. For counts of 10, 2
    // and 3 the share is 5, and missing becomes -5, 3 and 2; process 0 then sends 3 rows to
    // process 1 and 2 to process 2.
    missing.push_back(total / workers + (i < total % workers) - counts[static_cast<std::size_t>(i)]);
  }
  for (std::size_t i = 0; i < missing.size(); ++i) {
    for (std::size_t j = 0; j < missing.size() && missing[i] != 0; ++j) {
      // A pair needs one process with too many rows and one with too few. The second test drops a
      // process that has its share, which the first lets through when i lacks rows.
      if ((missing[i] > 0) == (missing[j] > 0) || missing[j] == 0) continue;
      const std::size_t sender = missing[i] < 0 ? i : j, receiver = missing[i] < 0 ? j : i;
      const std::int64_t rows = std::min(-missing[sender], missing[receiver]);
      missing[sender] += rows;
      missing[receiver] -= rows;
      if (sender == me) sent[receiver] += rows;
    }
  }
  return sent;
}

}  // namespace

Status AddReceived(TableFile& file, RowMemory rows, const RowsAnnouncement& announced) {
  const auto bytes = static_cast<std::size_t>(announced.bytes),
             plainBytes = static_cast<std::size_t>(announced.plainBytes);
  // No plain size means that the rows aren't compressed. Otherwise the number of rows comes from
  // it: 4000 bytes with rows of 40 make 100.
  if (plainBytes == 0) return file.AddBlockToFile(std::move(rows), bytes, announced.number);
  return Attempt([&] {
    const auto count = static_cast<std::int64_t>(plainBytes / file.RowLength());
    file.ShareBlock(std::make_shared<const FileBlock>(FileBlock{std::move(rows), count, plainBytes, true}),
                    nullptr, RowRange::From(announced.number, count));
    return Status();
  });
}

// Adds up the bytes for each destination, then appends each row to its buffer, so that rows keep
// their order there. With rows of 8 bytes for 1, 0 and 1, buffer 0 gets 8 bytes and buffer 1 gets
// 16. Destinations must be smaller than the number of buffers.
Status RowsByProcess::Sort(std::span<const std::span<const std::byte>> chunks, std::size_t rowLength,
                           std::span<const std::uint32_t> chosen, const MemoryLimit& limit) {
  for (Buffer& buffer : buffers) buffer.bytes = 0;
  for (const std::uint32_t worker : chosen) buffers[worker].bytes += rowLength;
  std::vector<std::byte*> ends;
  for (auto& [memory, bytes] : buffers) {
    RETURN_IF_FAILED(limit.Enlarge(memory, bytes));
    ends.push_back(memory.data());
  }
  auto worker = chosen.begin();
  for (const std::span<const std::byte> chunk : chunks) {
    for (std::size_t at = 0; at < chunk.size(); at += rowLength) {
      std::byte*& end = ends[*worker++];
      end = std::copy_n(&chunk[at], rowLength, end);
    }
  }
  return {};
}

Status ExchangeRows(RequestContext& ccx, const std::function<ChooseProcesses()>& begin,
                    std::shared_ptr<TableFile>& rows) {
  // With fewer than 3 processes there is at most one worker, so the rows stay as they are and
  // begin isn't called.
  return ccx.Grid().Size() < 3 ? Status() : RowExchange(ccx, rows).SendChosen(begin);
}

Status ShareRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows) {
  return ccx.Grid().Size() < 3 ? Status() : RowExchange(ccx, rows).SendAll();
}

Status BalanceRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows) {
  Communicator& grid = ccx.Grid();
  if (grid.Size() < 3) return {};
  const std::int64_t mine = rows->LocalRows();
  std::vector<std::int64_t> counts = GatherOverGrid(grid, mine);
  counts.pop_back();  // the coordinator has no rows
  const auto me = static_cast<std::size_t>(grid.Rank());
  // The first rows stay, the last ones are sent.
  std::vector<std::int64_t> ends = FindSurplus(counts, me);
  const std::int64_t kept = mine - std::reduce(ends.begin(), ends.end());
  // Turns numbers of rows into limits: if process 0 has 10 rows and sends 3 to process 1 and 2 to
  // process 2, kept is 5 and ends becomes 5, 8, 10.
  std::inclusive_scan(ends.begin(), ends.end(), ends.begin(), std::plus(), kept);
  const auto choose = [&](std::int64_t row, const std::byte*, std::span<std::uint32_t> workers) {
    for (std::uint32_t& worker : workers) {
      // The first limit above the row gives the destination: there, rows 5 to 7 go to process 1,
      // and 8 and 9 to process 2. A process that gets nothing repeats the limit before it and is
      // skipped. Rows below kept need their own test, since the search would find process 0 for
      // them.
      const auto next = std::ranges::upper_bound(ends, row);
      worker = static_cast<std::uint32_t>(row < kept ? me : static_cast<std::size_t>(next - ends.begin()));
      ++row;
    }
  };
  return ExchangeRows(
      ccx, [&] { return choose; }, rows);
}

}  // namespace zolt
