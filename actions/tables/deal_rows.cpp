#include "actions/tables/deal_rows.h"

#include <algorithm>
#include <utility>

#include "threads/agree.h"

namespace zolt {
namespace {

constexpr int kTag = 0;

template <typename Record>
void Send(Communicator& grid, const Record& record, int to) {
  grid.Send(std::as_bytes(std::span(&record, 1)), to, kTag);
}

template <typename Record>
Record Receive(Communicator& grid, int from) {
  Record record;
  grid.Receive(std::as_writable_bytes(std::span(&record, 1)), from, kTag);
  return record;
}

}  // namespace

RowDealer::RowDealer(Communicator& processes, const ServerTable& table)
    : grid(processes), workers(grid.Size() - 1), file(*table.file) {
  if (!KeepsRows() && !table.partitionBy.empty()) key = KeyOf(table);
}

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  if (KeepsRows()) return file.AddBlockToFile(std::move(rows), bytes);
  std::vector<Hand> hands(static_cast<std::size_t>(workers));
  for (std::size_t at = 0; at < bytes; at += file.RowLength()) {
    const std::byte* const row = rows.data() + at;
    hands[static_cast<std::size_t>(Choose(row))].push_back(row);
  }
  for (int worker = 0; worker < workers; ++worker) {
    const Hand& hand = hands[static_cast<std::size_t>(worker)];
    if (!hand.empty()) RETURN_IF_FAILED(Deal(hand, worker));
  }
  return {};
}

int RowDealer::Choose(const std::byte* row) {
  if (!key) {
    const int worker = next;
    next = worker + 1 < workers ? worker + 1 : 0;
    return worker;
  }
  raw.clear();
  key->AppendRaw(row, raw);
  const auto [owner, isNew] = owners.try_emplace(raw);
  if (isNew) {
    const std::string text = key->Write(row);
    owner->second = static_cast<int>(
        getHash(text.data(), static_cast<std::int32_t>(text.size()), static_cast<std::uint32_t>(workers)));
  }
  return owner->second;
}

Status RowDealer::Deal(const Hand& hand, int worker) {
  const std::size_t rowLength = file.RowLength();
  RowMemory block(hand.size() * rowLength);
  std::byte* target = block.data();
  for (const std::byte* row : hand) target = std::copy_n(row, rowLength, target);
  const Communicator::Bytes bytes(block.data(), hand.size() * rowLength);

  Send(grid, static_cast<std::int64_t>(bytes.size()), worker);
  const Status room(Receive<std::uint32_t>(grid, worker));
  if (room.Ok()) grid.Send(bytes, worker, kTag);
  return room;
}

RowDealer::~RowDealer() {
  for (int worker = 0; worker < workers; ++worker) Send(grid, std::int64_t{0}, worker);
}

Status TakeDealtRows(Communicator& grid, const MemoryLimit& limit, TableFile& file) {
  const int general = grid.Size() - 1;
  Status status;
  while (const auto bytes = static_cast<std::size_t>(Receive<std::int64_t>(grid, general))) {
    RowMemory rows;
    const Status room = Attempt([&] {
      RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(bytes)));
      rows = RowMemory(bytes);
      return Status();
    });
    KeepFirst(status, room);
    Send(grid, room.Code(), general);
    if (room.Failed()) continue;
    grid.Receive({rows.data(), bytes}, general, kTag);
    KeepFirst(status, file.AddBlockToFile(std::move(rows), bytes));
  }
  return status;
}

}  // namespace zolt
