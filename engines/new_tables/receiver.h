// Collects the rows that a client sends in the memory in which their table keeps them. What comes in small
// pieces lies in large blocks, so that passes over the rows find long runs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>

#include "engines/new_tables/dealer.h"
#include "request/client_link.h"

namespace zolt {

class RowReceiver {
 public:
  // The rows go to the file of `table` in the processes that keep rows.
  RowReceiver(Communicator& processes, const ServerTable& table, StrayPartitions strays = {})
      : dealer(processes, table, std::move(strays)),
        file(*table.file),
        rowLength(static_cast<std::int64_t>(file.RowLength())) {}

  // `fill` writes whole rows into the memory that it gets, perhaps in several turns.
  template <typename Fill>
  Status Add(std::int64_t bytes, Fill fill) {
    if (bytes % rowLength != 0 || bytes > ClientLink::kLargestInput) return ZOLT_E_INVALID_OPTION;
    while (bytes > 0) {
      if (used == room) RETURN_IF_FAILED(MakeRoom(bytes));
      const std::int64_t piece = std::min(bytes, room - used);
      RETURN_IF_FAILED(fill(std::span(rows.data() + used, static_cast<std::size_t>(piece))));
      used += piece;
      bytes -= piece;
    }
    return {};
  }

  // Passes on the rows that have come since the last full block.
  Status Finish() {
    if (used == 0) return {};
    room = 0;
    received += used;
    return dealer.Add(std::move(rows), static_cast<std::size_t>(std::exchange(used, 0)));
  }

 private:
  Status MakeRoom(std::int64_t wanted);

  RowDealer dealer;
  TableFile& file;
  const std::int64_t rowLength;
  RowMemory rows;
  std::int64_t room = 0;
  std::int64_t used = 0;
  std::int64_t received = 0;
};

}  // namespace zolt
