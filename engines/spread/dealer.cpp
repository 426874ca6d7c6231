/*
 * Hands rows from the last process of the grid to the others, the workers, and moves rows to the
 * worker that owns their partition. RowDealer cuts each batch into one hand per worker and Deal
 * sends them, while each worker loops in TakeDealtRows until the dealer's destructor sends the end
 * mark. Both sides must make the same exchanges in the same order, even after an error. An owner
 * is the worker that already holds a stray partition, or else the one given by the hash of the
 * key.
 */
#include "engines/spread/dealer.h"

#include <algorithm>
#include <utility>

#include "engines/spread/exchange.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr int kDealTag = 0;
constexpr std::int64_t kNoMore = -1;  // in the place of a number of bytes

// The result depends on the number of workers, so all processes must pass the same one to agree on
// a home.
std::uint32_t HomeOf(std::string_view key, std::size_t workers) {
  return getHash(key.data(), static_cast<std::int32_t>(key.size()), static_cast<std::uint32_t>(workers));
}

}  // namespace

// Each process has to call this, since the workers broadcast in turn and the others must listen.
// With fewer than two workers no partition can be in the wrong place.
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
    std::string keys = worker == grid.Rank() ? mine : std::string();
    BroadcastWhole(grid, worker, keys);
    // The keys arrive joined without separators and are cut by length: 24 bytes with keys of 8
    // give three strays.
    for (std::size_t at = 0; at < keys.size(); at += table.partitions->keyLength) {
      strays.emplace(keys.substr(at, table.partitions->keyLength), worker);
    }
  }
  return strays;
}

OfPartitions FindOwners(const ServerTable& table, std::size_t workers, StrayPartitions strays) {
  // Strays are asked first, so new rows of a partition join the rows it already has instead of
  // splitting it between two workers.
  return {table, [workers, strays = std::move(strays)](const std::string& key) {
            const auto stray = strays.find(key);
            return stray == strays.end() ? HomeOf(key, workers) : stray->second;
          }};
}

RowDealer::RowDealer(Communicator& processes, const ServerTable& table, StrayPartitions strays,
                     Places itsPlaces)
    : grid(processes),
      workers(static_cast<std::size_t>(grid.Size() - 1)),
      file(*table.file),
      places(itsPlaces),
      sorted(workers) {
  // Add reads an empty `owners` as a sign to cut in order instead of by key.
  if (KeepsRows() || table.partitionBy.empty()) return;
  owners.emplace(FindOwners(table, workers, std::move(strays)));
}

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  return KeepsRows() ? file.AddBlockToFile(std::move(rows), bytes) : Add({rows.data(), bytes});
}

Status RowDealer::Add(std::span<const std::byte> rows) {
  if (KeepsRows()) return file.AddBufToFile(rows);
  Status status;
  const std::vector<Hand> hands = owners ? CutByOwner(rows, status) : CutInOrder(rows);
  // If the sort failed, the workers have heard nothing of this batch and simply wait for the next
  // message.
  return status.Ok() ? Deal(hands) : status;
}

std::vector<RowDealer::Hand> RowDealer::CutByOwner(std::span<const std::byte> rows, Status& status) {
  std::vector<std::uint32_t> chosen(rows.size() / file.RowLength());
  owners->Look(rows.data(), file.RowLength(), chosen);
  status = sorted.Sort({&rows, 1}, file.RowLength(), chosen, file.Limit());
  std::vector<Hand> hands(workers);
  // The hands point into the memory of `sorted`, so they must be dealt before the next Sort.
  for (std::size_t worker = 0; status.Ok() && worker < workers; ++worker)
    hands[worker].rows = sorted.Of(worker);
  return hands;
}

// Each worker gets as many as the others. Few rows for a table that has some join its last ones, until the
// next worker takes his turn.
std::vector<RowDealer::Hand> RowDealer::CutInOrder(std::span<const std::byte> rows) {
  const auto length = static_cast<std::int64_t>(file.RowLength()), count = std::ssize(rows) / length;
  const auto all = static_cast<std::int64_t>(workers), together = file.RowsTogether();
  const std::int64_t before = file.globalRows + next;
  std::vector<Hand> hands(workers);
  const auto give = [&](std::int64_t worker, std::int64_t begin, std::int64_t end) {
    hands[static_cast<std::size_t>(worker)] = {rows.subspan(static_cast<std::size_t>(begin * length),
                                                            static_cast<std::size_t>((end - begin) * length)),
                                               next + begin};
  };
  if (places == Places::First) {
    give(0, 0, count);
  } else if (file.globalRows > 0 && count <= together * (all - 1)) {
    // With 100 rows together, three workers, 250 rows before and 180 new ones, worker 2 gets 50,
    // worker 0 gets 100 and worker 1 gets 30. The limit on `count` keeps the batch within `all`
    // turns, so no worker is given a second piece that would replace his first.
    for (std::int64_t begin = 0; begin < count;) {
      const std::int64_t turn = (before + begin) / together;
      const std::int64_t end = std::min((turn + 1) * together - before, count);
      give(turn % all, begin, end);
      begin = end;
    }
  } else {
    std::int64_t begin = 0;
    for (std::int64_t worker = 0; worker < all; ++worker) {
      // The number of rows a worker would have if `dealt` rows went round one by one. With three
      // workers, 4 rows dealt and 5 new ones, the shares are 1, 2 and 2, which brings each to 3.
      const auto shareOf = [&](std::int64_t dealt) { return (dealt + all - 1 - worker) / all; };
      const std::int64_t end = begin + shareOf(next + count) - shareOf(next);
      give(worker, begin, end);
      begin = end;
    }
  }
  next += count;
  return hands;
}

// In step with TakeDealtRows. Once the workers have been told, nothing may be thrown here.
Status RowDealer::Deal(std::span<const Hand> hands) {
  // The extra last entry is this process itself, which sends itself nothing and receives nothing.
  std::vector<Communicator::Bytes> out(workers + 1);
  const std::vector<Communicator::Room> in(out.size());
  for (std::size_t worker = 0; worker < workers; ++worker) {
    out[worker] = hands[worker].rows;
    const ComingRows hand{std::ssize(out[worker]), hands[worker].number};
    grid.Send(std::as_bytes(std::span(&hand, 1)), static_cast<int>(worker), kDealTag);
  }
  // Answers the Agreed call in TakeDealtRows. If a worker has no room for its hand, both sides
  // leave out the exchange and stay in step.
  RETURN_IF_FAILED(ReconcileStatus(grid, {}));
  grid.AllToAll(out, in);
  return {};
}

// Ends the loop in TakeDealtRows, also when the caller gives up early because of an error.
RowDealer::~RowDealer() {
  constexpr ComingRows kEnd{kNoMore, -1};
  for (std::size_t worker = 0; worker < workers; ++worker) {
    grid.Send(std::as_bytes(std::span(&kEnd, 1)), static_cast<int>(worker), kDealTag);
  }
}

Status TakeDealtRows(Communicator& grid, TableFile& file) {
  const int general = grid.Size() - 1;
  const std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid.Size()));
  std::vector<Communicator::Room> in(out.size());
  Status status;
  for (;;) {
    ComingRows hand;
    grid.Receive(std::as_writable_bytes(std::span(&hand, 1)), general, kDealTag);
    if (hand.bytes == kNoMore) return status;
    const auto bytes = static_cast<std::size_t>(hand.bytes);
    RowMemory rows;
    const Status room = Agreed(grid, [&] { return file.Limit().Take(bytes, rows); });
    KeepFirst(status, room);
    // The dealer skips its exchange too, so the next message is again a header. The error is
    // returned only at the end mark.
    if (room.Failed()) continue;
    in.back() = {rows.data(), rows.size()};
    grid.AllToAll(out, in);
    KeepFirst(status, file.AddBlockToFile(std::move(rows), bytes, hand.number));
  }
}

Status SendHome(RequestContext& ccx, const ServerTable& table, std::shared_ptr<TableFile>& rows) {
  const auto workers = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  const StrayPartitions strays = FindStrays(ccx.Grid(), table);
  const std::size_t rowLength = rows->RowLength();
  const auto begin = [&]() -> ChooseWorkers {
    // The chooser shares ownership, so copies of it use one OfPartitions, while each call of
    // `begin` makes a new one.
    const auto owners = std::make_shared<OfPartitions>(FindOwners(table, workers, strays));
    return [owners, rowLength](std::int64_t, const std::byte* some, std::span<std::uint32_t> chosen) {
      owners->Look(some, rowLength, chosen);
    };
  };
  return ExchangeRows(ccx, begin, rows);
}

}  // namespace zolt
