/*
 * Spreads rows over the workers, which are all processes but the last. In that last process
 * RowDealer chooses a worker for each row, sorts the rows into one piece per worker and exchanges
 * them, while the workers stay in TakeDealtRows until the dealer is destroyed. Rows of a
 * partitioned table go to the owner of their partition: the worker that FindStrays reports, or
 * else the one that the hash of the key gives. SendHome applies the same rule to rows that already
 * lie with the workers. Both sides must make matching collective calls, also after a failure.
 */
#include "engines/deal_rows.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr int kDealTag = 0;
constexpr std::int64_t kNoMore = -1;                          // in the place of a number of bytes
constexpr std::size_t kMostForOwners = std::size_t{8} << 20;  // bytes

std::size_t HomeOf(std::string_view key, std::size_t workers) {
  return getHash(key.data(), static_cast<std::int32_t>(key.size()), static_cast<std::uint32_t>(workers));
}

using Choices = std::vector<std::uint16_t>;  // workers, one for each row

// Rows that lie one after the other, sorted by the workers that they go to.
Status SortRows(const std::byte* rows, std::size_t rowLength, const Choices& chosen, const MemoryLimit& limit,
                std::span<RowMemory> hands) {
  constexpr std::size_t kMuch = std::size_t{1} << 20;
  // Counts first and copies then, so each piece is allocated once and its rows keep their order.
  // With rows of 8 bytes and the choices 1, 0, 1, the sizes are 8 and 16, and the second piece
  // holds rows 0 and 2.
  std::vector<std::size_t> sizes(hands.size());
  for (const std::size_t worker : chosen) sizes[worker] += rowLength;
  std::vector<std::byte*> ends;
  for (std::size_t worker = 0; worker < hands.size(); ++worker) {
    // Pieces below 1 MiB are allocated without asking the limit.
    if (sizes[worker] < kMuch) {
      hands[worker] = RowMemory(sizes[worker]);
    } else {
      RETURN_IF_FAILED(limit.Take(sizes[worker], hands[worker]));
    }
    ends.push_back(hands[worker].data());
  }
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    std::byte*& end = ends[chosen[i]];
    end = std::copy_n(rows + i * rowLength, rowLength, end);
  }
  return {};
}

}  // namespace

StrayPartitions FindStrays(Communicator& grid, const ServerTable& table) {
  StrayPartitions strays;
  const int workers = grid.Size() - 1;
  if (!table.partitions || workers < 2) return strays;
  std::string mine;
  for (const Partition& partition : table.partitions->partitions) {
    const auto home = static_cast<int>(HomeOf(partition.key, static_cast<std::size_t>(workers)));
    if (home != grid.Rank()) mine += partition.key;  // all keys are of one length
  }
  for (int worker = 0; worker < workers; ++worker) {
    // Each worker in turn sends its keys to all, so all processes build the same map. With a key
    // length of 4, AAAABBBB gives two keys.
    std::string keys = worker == grid.Rank() ? mine : std::string();
    BroadcastWhole(grid, worker, keys);
    for (std::size_t at = 0; at < keys.size(); at += table.partitions->keyLength) {
      strays.emplace(keys.substr(at, table.partitions->keyLength), worker);
    }
  }
  return strays;
}

std::size_t PartitionOwners::Of(const std::byte* row) {
  // The cache is dropped whole when it is full. It holds nothing that Find can't tell again.
  if (ownersTake >= kMostForOwners) {
    owners.clear();
    ownersTake = 0;
  }
  raw.clear();
  key.AppendRaw(row, raw);
  // Looked up by raw bytes, so that the text of a key is written only when the cache doesn't have
  // it.
  const auto [owner, isNew] = owners.try_emplace(raw);
  if (isNew) {
    ownersTake += sizeof(*owner) + raw.size();
    owner->second = Find(key.Write(row));
  }
  return owner->second;
}

std::size_t PartitionOwners::Find(const std::string& text) const {
  const auto stray = strays.find(text);
  return stray == strays.end() ? HomeOf(text, workers) : stray->second;
}

PartitionOwners::~PartitionOwners() {
  const std::size_t count = owners.size();
  owners.clear();
  GiveBackPieces(count);
}

RowDealer::RowDealer(Communicator& processes, const ServerTable& table, StrayPartitions strays,
                     Order itsOrder)
    : grid(processes),
      workers(static_cast<std::size_t>(grid.Size() - 1)),
      file(*table.file),
      order(itsOrder) {
  if (KeepsRows()) return;
  if (!table.partitionBy.empty()) owners.emplace(table, workers, std::move(strays));
  // Goes on where the rows of the table end: 10 rows and 4 workers give 10 % 4 = 2, so worker 2 is
  // next.
  next = static_cast<std::size_t>(file.globalRows) % workers;  // or workers get all rows that come alone
}

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  return KeepsRows() ? file.AddBlockToFile(std::move(rows), bytes) : Add({rows.data(), bytes});
}

Status RowDealer::Add(std::span<const std::byte> rows) {
  if (KeepsRows()) return file.AddBufToFile(rows);
  const std::size_t rowLength = file.RowLength();
  // The input must consist of whole rows, as the division drops a rest. Worker numbers must fit in
  // 16 bits.
  Choices chosen(rows.size() / rowLength);
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    chosen[i] = static_cast<std::uint16_t>(Choose(rows.data() + i * rowLength));
  }
  std::vector<RowMemory> hands(workers);
  RETURN_IF_FAILED(SortRows(rows.data(), rowLength, chosen, file.Limit(), hands));
  return Deal(hands);
}

std::size_t RowDealer::Choose(const std::byte* row) {
  if (owners) return owners->Of(row);
  // All rows go to one worker, since their order would be lost among several.
  if (order == Order::Kept) return 0;
  const std::size_t worker = next;
  next = worker + 1 < workers ? worker + 1 : 0;
  return worker;
}

// In step with TakeDealtRows. Once the workers have been told, nothing may be thrown here.
Status RowDealer::Deal(std::span<const RowMemory> hands) {
  // Both lists are made before the first size is sent, as an exception after that would leave the
  // workers waiting. `in` stays empty, since the dealer gets no rows back.
  std::vector<Communicator::Bytes> out(workers + 1);
  const std::vector<Communicator::Room> in(out.size());
  for (std::size_t worker = 0; worker < workers; ++worker) {
    out[worker] = {hands[worker].data(), hands[worker].size()};
    const auto bytes = static_cast<std::int64_t>(out[worker].size());
    grid.Send(std::as_bytes(std::span(&bytes, 1)), static_cast<int>(worker), kDealTag);
  }
  // Matches the Agreed in TakeDealtRows. If a worker has no room, all learn it here and skip the
  // exchange.
  RETURN_IF_FAILED(ReconcileStatus(grid, {}));
  grid.AllToAll(out, in);
  return {};
}

// Ends the loop in TakeDealtRows. This is needed after a failed Add too, as the workers still wait
// for the next size then.
RowDealer::~RowDealer() {
  for (std::size_t worker = 0; worker < workers; ++worker) {
    grid.Send(std::as_bytes(std::span(&kNoMore, 1)), static_cast<int>(worker), kDealTag);
  }
}

Status TakeDealtRows(Communicator& grid, TableFile& file) {
  const int general = grid.Size() - 1;
  const std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid.Size()));
  std::vector<Communicator::Room> in(out.size());
  Status status;
  for (;;) {
    std::int64_t bytes;
    grid.Receive(std::as_writable_bytes(std::span(&bytes, 1)), general, kDealTag);
    if (bytes == kNoMore) return status;
    RowMemory rows;
    const Status room =
        Agreed(grid, [&] { return file.Limit().Take(static_cast<std::size_t>(bytes), rows); });
    // The first failure is kept for the end, but the loop goes on: a worker that left early would
    // be missing from the dealer's next exchange.
    KeepFirst(status, room);
    if (room.Failed()) continue;
    in.back() = {rows.data(), rows.size()};
    grid.AllToAll(out, in);
    KeepFirst(status, file.AddBlockToFile(std::move(rows), static_cast<std::size_t>(bytes)));
  }
}

// A block from each worker at a time, so that they need room for no more.
Status SendHome(Communicator& grid, const ServerTable& table, std::shared_ptr<TableFile>& rows) {
  const auto workers = static_cast<std::size_t>(grid.Size() - 1);
  if (workers < 2) return {};
  PartitionOwners owners(table, workers, FindStrays(grid, table));
  const std::size_t rowLength = rows->RowLength();
  // All make as many turns as the process with the most blocks: 5 turns for 3, 5 and 2 blocks.
  // Those that have run out send empty pieces.
  const auto turns = static_cast<std::size_t>(grid.Maximum(std::ssize(rows->Blocks())));
  auto home = std::make_shared<TableFile>(rowLength, rows->Limit());
  for (std::size_t turn = 0; turn < turns; ++turn) {
    std::vector<RowMemory> hands(workers), taken(workers);
    std::vector<std::int64_t> sizes(workers + 1), incoming(workers + 1);
    std::vector<Communicator::Bytes> out(workers + 1);
    std::vector<Communicator::Room> in(workers + 1);
    RETURN_IF_FAILED(Agreed(grid, [&] {
      if (turn >= rows->Blocks().size()) return Status();
      const FileBlock& block = *rows->Blocks()[turn].block;
      Choices chosen(static_cast<std::size_t>(block.rows));
      for (std::size_t i = 0; i < chosen.size(); ++i) {
        // Reads the stored bytes as rows, so the blocks must not be compressed.
        chosen[i] = static_cast<std::uint16_t>(owners.Of(block.stored.data() + i * rowLength));
      }
      return SortRows(block.stored.data(), rowLength, chosen, rows->Limit(), hands);
    }));
    for (std::size_t worker = 0; worker < workers; ++worker) {
      sizes[worker] = static_cast<std::int64_t>(hands[worker].size());
    }
    for (std::size_t worker = 0; worker <= workers; ++worker) {
      out[worker] = std::as_bytes(std::span(&sizes[worker], 1));
      in[worker] = std::as_writable_bytes(std::span(&incoming[worker], 1));
    }
    // The sizes go first, as each process must have its room ready before the rows come.
    grid.AllToAll(out, in);
    RETURN_IF_FAILED(Agreed(grid, [&] {
      const auto all = std::reduce(incoming.begin(), incoming.end());
      const Status status = rows->Limit().CheckMemLimit(static_cast<double>(all));
      for (std::size_t worker = 0; worker < workers && status.Ok(); ++worker) {
        taken[worker] = RowMemory(static_cast<std::size_t>(incoming[worker]));
      }
      return status;
    }));
    for (std::size_t worker = 0; worker < workers; ++worker) {
      out[worker] = {hands[worker].data(), hands[worker].size()};
      in[worker] = {taken[worker].data(), taken[worker].size()};
    }
    // These still refer to the sizes from the first exchange. The last process neither gets nor
    // gives rows.
    out.back() = {};
    in.back() = {};
    grid.AllToAll(out, in);
    RETURN_IF_FAILED(Agreed(grid, [&] {
      Status status;
      for (RowMemory& part : taken) {
        const std::size_t bytes = part.size();
        KeepFirst(status, home->AddBlockToFile(std::move(part), bytes));
      }
      return status;
    }));
  }
  // Replaced only at the end, so a failure leaves the caller's file in place. Until then both
  // files take memory.
  rows = std::move(home);
  return {};
}

}  // namespace zolt
