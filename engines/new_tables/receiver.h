// Receives rows from a client directly into the memory of their table. Small messages are combined into large
// blocks, so that later passes find long runs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>

#include "engines/new_tables/row_distributor.h"
#include "request/client_link.h"

namespace zolt {

// Buffers the rows of a client's messages and passes full blocks to a RowDistributor.
class RowReceiver {
 public:
  // Rows are stored in the file of `table`, on the processes that store rows.
  RowReceiver(Communicator& grid, const ServerTable& table, MisplacedPartitions misplaced = {})
      : distributor(grid, table, std::move(misplaced)),
        file(*table.file),
        rowLength(static_cast<std::int64_t>(file.RowLength())) {}

  // `fill` must write whole rows into the memory that it gets; it may be called several times.
  template <typename Fill>
  Status Add(std::int64_t bytes, Fill fill) {
    if (bytes % rowLength != 0 || bytes > ClientLink::kLargestInput) return ZOLT_E_INVALID_OPTION;
    while (bytes > 0) {
      if (used == room) RETURN_IF_FAILED(MakeRoom(bytes));
      const std::int64_t chunk = std::min(bytes, room - used);
      RETURN_IF_FAILED(fill(std::span(rows.data() + used, static_cast<std::size_t>(chunk))));
      used += chunk;
      bytes -= chunk;
    }
    return {};
  }

  // Stores the rows received since the last full block.
  Status Finish() {
    if (used == 0) return {};
    room = 0;
    received += used;
    return distributor.Add(std::move(rows), static_cast<std::size_t>(std::exchange(used, 0)));
  }

 private:
  Status MakeRoom(std::int64_t wanted);

  RowDistributor distributor;
  TableFile& file;
  const std::int64_t rowLength;
  RowMemory rows;
  std::int64_t room = 0;
  std::int64_t used = 0;
  std::int64_t received = 0;
};

}  // namespace zolt
