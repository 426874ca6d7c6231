#include "engines/spread/dealer.h"

#include <algorithm>
#include <utility>

#include "engines/spread/exchange.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr int kDealTag = 0;
constexpr std::int64_t kNoMore = -1;  // in the place of a number of bytes

std::uint32_t HomeOf(std::string_view key, std::size_t workers) {
  return getHash(key.data(), static_cast<std::int32_t>(key.size()), static_cast<std::uint32_t>(workers));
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
    std::string keys = worker == grid.Rank() ? mine : std::string();
    BroadcastWhole(grid, worker, keys);
    for (std::size_t at = 0; at < keys.size(); at += table.partitions->keyLength) {
      strays.emplace(keys.substr(at, table.partitions->keyLength), worker);
    }
  }
  return strays;
}

OfPartitions FindOwners(const ServerTable& table, std::size_t workers, StrayPartitions strays) {
  return {table, [workers, strays = std::move(strays)](const std::string& key) {
            const auto stray = strays.find(key);
            return stray == strays.end() ? HomeOf(key, workers) : stray->second;
          }};
}

RowDealer::RowDealer(Communicator& processes, const ServerTable& table, StrayPartitions strays,
                     Order itsOrder)
    : grid(processes),
      workers(static_cast<std::size_t>(grid.Size() - 1)),
      file(*table.file),
      order(itsOrder),
      hands(workers) {
  if (KeepsRows()) return;
  if (!table.partitionBy.empty()) owners.emplace(FindOwners(table, workers, std::move(strays)));
  next = static_cast<std::size_t>(file.globalRows) % workers;  // or workers get all rows that come alone
}

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  return KeepsRows() ? file.AddBlockToFile(std::move(rows), bytes) : Add({rows.data(), bytes});
}

Status RowDealer::Add(std::span<const std::byte> rows) {
  if (KeepsRows()) return file.AddBufToFile(rows);
  const std::size_t rowLength = file.RowLength();
  std::vector<std::uint32_t> chosen(rows.size() / rowLength);
  Choose(rows, chosen);
  RETURN_IF_FAILED(hands.Sort({&rows, 1}, rowLength, chosen, file.Limit()));
  return Deal();
}

void RowDealer::Choose(std::span<const std::byte> rows, std::span<std::uint32_t> chosen) {
  if (owners) return owners->Look(rows.data(), file.RowLength(), chosen);
  if (order == Order::Kept) return;
  for (std::uint32_t& worker : chosen) {
    worker = static_cast<std::uint32_t>(next);
    next = next + 1 < workers ? next + 1 : 0;
  }
}

// In step with TakeDealtRows. Once the workers have been told, nothing may be thrown here.
Status RowDealer::Deal() {
  std::vector<Communicator::Bytes> out(workers + 1);
  const std::vector<Communicator::Room> in(out.size());
  for (std::size_t worker = 0; worker < workers; ++worker) {
    out[worker] = hands.Of(worker);
    const auto bytes = static_cast<std::int64_t>(out[worker].size());
    grid.Send(std::as_bytes(std::span(&bytes, 1)), static_cast<int>(worker), kDealTag);
  }
  RETURN_IF_FAILED(ReconcileStatus(grid, {}));
  grid.AllToAll(out, in);
  return {};
}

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
    KeepFirst(status, room);
    if (room.Failed()) continue;
    in.back() = {rows.data(), rows.size()};
    grid.AllToAll(out, in);
    KeepFirst(status, file.AddBlockToFile(std::move(rows), static_cast<std::size_t>(bytes)));
  }
}

Status SendHome(RequestContext& ccx, const ServerTable& table, std::shared_ptr<TableFile>& rows) {
  const auto workers = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  const StrayPartitions strays = FindStrays(ccx.Grid(), table);
  const std::size_t rowLength = rows->RowLength();
  const auto begin = [&]() -> ChooseWorkers {
    const auto owners = std::make_shared<OfPartitions>(FindOwners(table, workers, strays));
    return [owners, rowLength](std::int64_t, const std::byte* some, std::span<std::uint32_t> chosen) {
      owners->Look(some, rowLength, chosen);
    };
  };
  return ExchangeRows(ccx, begin, rows);
}

}  // namespace zolt
