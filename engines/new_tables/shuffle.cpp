#include "engines/new_tables/shuffle.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "threads/pool.h"

namespace zolt {
namespace {

// Consecutive blocks that are sent together, so that there are few, long messages.
using Shipment = std::vector<TableFile::Place>;

std::vector<Shipment> Pack(const TableFile& rows) {
  constexpr std::size_t kEnough = std::size_t{16} << 20;  // bytes
  std::vector<Shipment> shipments;
  std::size_t bytes = 0;
  for (const TableFile::Place& place : rows.Blocks()) {
    const bool continues = !shipments.empty() && shipments.back().back().numbers.end == place.numbers.begin;
    if (!continues || bytes >= kEnough) {
      shipments.emplace_back();
      bytes = 0;
    }
    shipments.back().push_back(place);
    bytes += place.block->bytes;
  }
  return shipments;
}

class Exchange {
 public:
  explicit Exchange(RequestContext& request, std::shared_ptr<TableFile>& itsRows)
      : ccx(request),
        grid(ccx.Grid()),
        rows(itsRows),
        limit(rows->Limit()),
        rowLength(rows->RowLength()),
        threads(static_cast<std::size_t>(grid.Size() - 1)),
        me(static_cast<std::size_t>(grid.Rank())),
        home(std::make_shared<TableFile>(rowLength, limit)) {}

  Status SendChosen(const std::function<ChooseProcesses()>& begin) {
    std::vector<Shipment> shipments;
    std::vector<Sorter> sorters(ccx.Threads().Size(), Sorter(threads));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      shipments = Pack(*rows);
      rows.reset();  // memory is freed while the new rows are created
      return Status();
    }));
    const std::int64_t turns = grid.Maximum(std::ssize(shipments));
    for (std::size_t turn = 0; std::cmp_less(turn, turns); ++turn) {
      const std::span left = std::span(shipments).subspan(std::min(turn, shipments.size()));
      std::vector<Parcel> out(threads + 1);
      const Status sorted = Agreed(ccx, [&] {
        if (turn % sorters.size() == 0) RETURN_IF_FAILED(SortNext(begin, left, sorters));
        if (!left.empty()) Offer(left.front(), sorters[turn % sorters.size()], out);
        return Status();
      });
      RETURN_IF_FAILED(sorted);
      RETURN_IF_FAILED(Send(out));
    }
    return Agreed(ccx, [this] { return Finish(); });
  }

  Status SendAll() {
    const std::vector<TableFile::Place> mine(rows->Blocks().begin(), rows->Blocks().end());
    for (const TableFile::Place& place : mine) Keep(place.block, place.numbers.begin);
    const std::int64_t turns = grid.Maximum(std::ssize(mine));
    for (std::size_t turn = 0; std::cmp_less(turn, turns); ++turn) {
      std::vector<Parcel> out(threads + 1);
      for (std::size_t i = 0; i < threads && turn < mine.size(); ++i) {
        const FileBlock& block = *mine[turn].block;
        if (i != me) out[i] = {{block.stored.data(), block.bytes}, mine[turn].numbers.begin};
      }
      RETURN_IF_FAILED(Send(out));
    }
    return Agreed(ccx, [this] { return Finish(); });
  }

 private:
  struct Sorter {
    explicit Sorter(std::size_t threads) : sorted(threads), numbers(threads) {}

    ChooseProcesses choose;
    RowsByProcess sorted;
    std::vector<std::int64_t> numbers;  // of the first row for each process
  };
  struct Parcel {
    Communicator::Bytes rows{};
    std::int64_t number = -1;  // of the first row
  };
  struct Arrived {
    std::size_t sender;
    std::int64_t number;
    std::shared_ptr<const FileBlock> block;  // of this process
    RowMemory rows;                          // of another process
  };

  Status SortNext(const std::function<ChooseProcesses()>& begin, std::span<Shipment> shipments,
                  std::vector<Sorter>& sorters) {
    const std::size_t count = std::min(shipments.size(), sorters.size());
    return RunJobs(ccx.Threads(), count, count, [&](std::size_t i) {
      if (!sorters[i].choose) sorters[i].choose = begin();
      return Sort(shipments[i], sorters[i]);
    });
  }

  // Shipments whose rows all stay here aren't sorted.
  Status Sort(Shipment& shipment, Sorter& sorter) const {
    std::vector<std::span<const std::byte>> chunks;
    std::vector<std::uint32_t> chosen;
    std::ranges::fill(sorter.numbers, -1);
    for (const TableFile::Place& place : shipment) {
      const std::size_t done = chosen.size();
      chosen.resize(done + static_cast<std::size_t>(place.block->rows));
      const auto these = std::span(chosen).subspan(done);
      sorter.choose(place.firstRow, place.block->stored.data(), these);
      for (std::size_t i = 0; i < these.size() && place.numbers.IsKnown(); ++i) {
        std::int64_t& first = sorter.numbers[these[i]];
        if (first < 0) first = place.numbers.begin + static_cast<std::int64_t>(i);
      }
      chunks.emplace_back(place.block->stored.data(), place.block->bytes);
    }
    if (std::ranges::all_of(chosen, [this](std::uint32_t thread) { return thread == me; })) return {};
    RETURN_IF_FAILED(sorter.sorted.Sort(chunks, rowLength, chosen, limit));
    shipment.clear();
    return {};
  }

  // Prepares the rows for other processes and keeps the rest.
  void Offer(const Shipment& shipment, Sorter& sorter, std::span<Parcel> out) {
    for (const TableFile::Place& place : shipment) Keep(place.block, place.numbers.begin);
    if (!shipment.empty()) return;
    for (std::size_t thread = 0; thread < threads; ++thread) {
      if (thread != me) out[thread] = {sorter.sorted.Of(thread), sorter.numbers[thread]};
    }
    const std::size_t bytes = sorter.sorted.Of(me).size();
    if (auto block = home->MakeBlock(sorter.sorted.Take(me), bytes))
      Keep(std::move(block), sorter.numbers[me]);
  }

  void Keep(std::shared_ptr<const FileBlock> block, std::int64_t number) {
    arrived.push_back({me, number, std::move(block), {}});
  }

  Status Send(std::span<const Parcel> parcels) {
    std::vector<RowsAnnouncement> told, heard(threads + 1);
    for (const Parcel& parcel : parcels) told.push_back({std::ssize(parcel.rows), parcel.number});
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    for (std::size_t i = 0; i <= threads; ++i) {
      out.push_back(std::as_bytes(std::span(&told[i], 1)));
      in.push_back(std::as_writable_bytes(std::span(&heard[i], 1)));
    }
    grid.AllToAll(out, in);
    in.back() = {};
    RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeRoom(heard, in); }));
    for (std::size_t i = 0; i <= threads; ++i) out[i] = parcels[i].rows;
    grid.AllToAll(out, in);
    return {};
  }

  Status MakeRoom(std::span<const RowsAnnouncement> parcels, std::span<Communicator::Room> in) {
    for (std::size_t i = 0; i < threads; ++i) {
      RowMemory room;
      RETURN_IF_FAILED(limit.Take(static_cast<std::size_t>(parcels[i].bytes), room));
      in[i] = {room.data(), room.size()};
      if (room) arrived.push_back({i, parcels[i].number, nullptr, std::move(room)});
    }
    return {};
  }

  Status Finish() {
    const bool isOrderKnown =
        std::ranges::all_of(arrived, [](const Arrived& each) { return each.number >= 0; });
    std::ranges::stable_sort(arrived, {}, &Arrived::sender);
    if (isOrderKnown) std::ranges::stable_sort(arrived, {}, &Arrived::number);
    for (Arrived& each : arrived) {
      if (each.block) {
        const std::int64_t count = each.block->rows;
        home->ShareBlock(std::move(each.block), nullptr, RowRange::From(each.number, count));
      } else {
        const std::size_t bytes = each.rows.size();
        RETURN_IF_FAILED(home->AddBlockToFile(std::move(each.rows), bytes, each.number));
      }
    }
    rows = home;
    return {};
  }

  RequestContext& ccx;
  Communicator& grid;
  std::shared_ptr<TableFile>& rows;
  const MemoryLimit limit;
  const std::size_t rowLength;
  const std::size_t threads;
  const std::size_t me;
  const std::shared_ptr<TableFile> home;  // the rows for this process
  std::vector<Arrived> arrived;           // received rows, and those that stay here
};

// Returns how many rows this process sends to each other one, so that all have about the same number. All
// processes compute the same plan.
std::vector<std::int64_t> FindSurplus(const std::vector<std::int64_t>& counts, std::size_t me) {
  const auto threads = static_cast<std::int64_t>(counts.size());
  const std::int64_t total = std::reduce(counts.begin(), counts.end());
  std::vector<std::int64_t> missing, given(counts.size());
  for (std::int64_t i = 0; i < threads; ++i) {
    missing.push_back(total / threads + (i < total % threads) - counts[static_cast<std::size_t>(i)]);
  }
  for (std::size_t i = 0; i < missing.size(); ++i) {
    for (std::size_t j = 0; j < missing.size() && missing[i] != 0; ++j) {
      if ((missing[i] > 0) == (missing[j] > 0) || missing[j] == 0) continue;
      const std::size_t giver = missing[i] < 0 ? i : j, taker = missing[i] < 0 ? j : i;
      const std::int64_t rows = std::min(-missing[giver], missing[taker]);
      missing[giver] += rows;
      missing[taker] -= rows;
      if (giver == me) given[taker] += rows;
    }
  }
  return given;
}

}  // namespace

Status RowsByProcess::Sort(std::span<const std::span<const std::byte>> chunks, std::size_t rowLength,
                           std::span<const std::uint32_t> chosen, const MemoryLimit& limit) {
  for (Part& part : parts) part.bytes = 0;
  for (const std::uint32_t thread : chosen) parts[thread].bytes += rowLength;
  std::vector<std::byte*> ends;
  for (auto& [memory, bytes] : parts) {
    RETURN_IF_FAILED(limit.Enlarge(memory, bytes));
    ends.push_back(memory.data());
  }
  auto thread = chosen.begin();
  for (const std::span<const std::byte> chunk : chunks) {
    for (std::size_t at = 0; at < chunk.size(); at += rowLength) {
      std::byte*& end = ends[*thread++];
      end = std::copy_n(&chunk[at], rowLength, end);
    }
  }
  return {};
}

Status ExchangeRows(RequestContext& ccx, const std::function<ChooseProcesses()>& begin,
                    std::shared_ptr<TableFile>& rows) {
  return ccx.Grid().Size() < 3 ? Status() : Exchange(ccx, rows).SendChosen(begin);
}

Status ShareRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows) {
  return ccx.Grid().Size() < 3 ? Status() : Exchange(ccx, rows).SendAll();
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
  std::inclusive_scan(ends.begin(), ends.end(), ends.begin(), std::plus(), kept);
  const auto choose = [&](std::int64_t row, const std::byte*, std::span<std::uint32_t> threads) {
    for (std::uint32_t& thread : threads) {
      const auto next = std::ranges::upper_bound(ends, row);
      thread = static_cast<std::uint32_t>(row < kept ? me : static_cast<std::size_t>(next - ends.begin()));
      ++row;
    }
  };
  return ExchangeRows(
      ccx, [&] { return choose; }, rows);
}

}  // namespace zolt
