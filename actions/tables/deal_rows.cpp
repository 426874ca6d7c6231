#include "actions/tables/deal_rows.h"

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

Status RowDealer::Add(RowMemory rows, std::size_t bytes) {
  if (KeepsRows()) return file.AddBlockToFile(std::move(rows), bytes);
  const int worker = next;
  next = (next + 1) % workers;
  Send(grid, static_cast<std::int64_t>(bytes), worker);
  const Status room(Receive<std::uint32_t>(grid, worker));
  if (room.Ok()) grid.Send({rows.data(), bytes}, worker, kTag);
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
