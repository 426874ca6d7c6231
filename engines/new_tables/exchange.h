// Moves rows between the workers of a grid: rows in, a worker for each, rows out. Others call this a shuffle
// or repartitioning.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "request/request.h"
#include "tables/file.h"

namespace zolt {

// Some rows that lie one after the other, and the worker for each. `first` is the number of the first one
// among those that this process has brought.
using ChooseWorkers =
    std::function<void(std::int64_t first, const std::byte* rows, std::span<std::uint32_t> workers)>;

// `rows` is a plain file without marks that nobody else has. It becomes that of the rows for this worker, in
// the order of their numbers or, where these aren't known, of the workers that have brought them. `begin` is
// called on several threads, and what it returns serves one of them. Collective.
Status ExchangeRows(RequestContext& ccx, const std::function<ChooseWorkers()>& begin,
                    std::shared_ptr<TableFile>& rows);

// Gives each worker as many rows as the others, or one more. Collective.
Status BalanceRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows);

// Gives each worker the rows of all. Collective.
Status ShareRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows);

// What a worker hears before rows come to it.
struct ComingRows {
  std::int64_t bytes;
  std::int64_t number;  // of the first one; less than 0: nobody knows it
};

// Copies of rows, those for each worker together. The next ones get the same memory.
class RowsByWorker {
 public:
  explicit RowsByWorker(std::size_t workers) : parts(workers) {}

  // `chosen` has a worker for each row of all pieces.
  Status Sort(std::span<const std::span<const std::byte>> pieces, std::size_t rowLength,
              std::span<const std::uint32_t> chosen, const MemoryLimit& limit);
  std::span<const std::byte> Of(std::size_t worker) const {
    return {parts[worker].memory.data(), parts[worker].bytes};
  }
  // With the memory, which may be longer.
  RowMemory Take(std::size_t worker) { return std::exchange(parts[worker], {}).memory; }

 private:
  struct Part {
    RowMemory memory;
    std::size_t bytes = 0;
  };
  std::vector<Part> parts;
};

}  // namespace zolt
