#include "engines/deal_rows.h"

#include <algorithm>
#include <utility>

#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr int kTag = 0;
constexpr std::int64_t kNoMore = -1;                           // in the place of a number of bytes
constexpr std::size_t kMostForOwners = std::size_t{64} << 20;  // bytes

}  // namespace

RowDealer::RowDealer(Communicator& processes, const ServerTable& table)
    : grid(processes), workers(static_cast<std::size_t>(grid.Size() - 1)), file(*table.file) {
  if (!KeepsRows() && !table.partitionBy.empty()) key.emplace(table);
}

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  if (KeepsRows()) return file.AddBlockToFile(std::move(rows), bytes);
  const std::size_t rowLength = file.RowLength(), count = bytes / rowLength;
  std::vector<std::size_t> chosen(count), sizes(workers);
  for (std::size_t i = 0; i < count; ++i) {
    chosen[i] = Choose(rows.data() + i * rowLength);
    sizes[chosen[i]] += rowLength;
  }
  std::vector<RowMemory> hands;
  std::vector<std::byte*> ends;
  for (const std::size_t size : sizes) ends.push_back(hands.emplace_back(size).data());
  for (std::size_t i = 0; i < count; ++i) {
    std::byte*& end = ends[chosen[i]];
    end = std::copy_n(rows.data() + i * rowLength, rowLength, end);
  }
  return Deal(hands);
}

std::size_t RowDealer::Choose(const std::byte* row) {
  if (!key) {
    const std::size_t worker = next;
    next = worker + 1 < workers ? worker + 1 : 0;
    return worker;
  }
  if (ownersTake >= kMostForOwners) {
    owners.clear();
    ownersTake = 0;
  }
  raw.clear();
  key->AppendRaw(row, raw);
  const auto [owner, isNew] = owners.try_emplace(raw);
  if (isNew) {
    ownersTake += sizeof(*owner) + raw.size();
    const std::string text = key->Write(row);
    owner->second =
        getHash(text.data(), static_cast<std::int32_t>(text.size()), static_cast<std::uint32_t>(workers));
  }
  return owner->second;
}

// In step with TakeDealtRows. Once the workers have been told, nothing may be thrown here.
Status RowDealer::Deal(std::span<const RowMemory> hands) {
  std::vector<Communicator::Bytes> out(workers + 1);
  const std::vector<Communicator::Room> in(out.size());
  for (std::size_t worker = 0; worker < workers; ++worker) {
    out[worker] = {hands[worker].data(), hands[worker].size()};
    const auto bytes = static_cast<std::int64_t>(out[worker].size());
    grid.Send(std::as_bytes(std::span(&bytes, 1)), static_cast<int>(worker), kTag);
  }
  RETURN_IF_FAILED(ReconcileStatus(grid, {}));
  grid.AllToAll(out, in);
  return {};
}

RowDealer::~RowDealer() {
  for (std::size_t worker = 0; worker < workers; ++worker) {
    grid.Send(std::as_bytes(std::span(&kNoMore, 1)), static_cast<int>(worker), kTag);
  }
  const std::size_t count = owners.size();
  owners.clear();
  GiveBackPieces(count);
}

Status TakeDealtRows(Communicator& grid, TableFile& file) {
  const int general = grid.Size() - 1;
  const std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid.Size()));
  std::vector<Communicator::Room> in(out.size());
  Status status;
  for (;;) {
    std::int64_t bytes;
    grid.Receive(std::as_writable_bytes(std::span(&bytes, 1)), general, kTag);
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

}  // namespace zolt
