// Redistributes rows between the processes of a grid (shuffle).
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

// Determines a worker process for each of some consecutive rows. `first` is the number of the first one among
// the original rows of this process.
using ChooseProcesses =
    std::function<void(std::int64_t first, const std::byte* rows, std::span<std::uint32_t> workers)>;

// `rows` must be a file without marks that isn't shared. It is replaced with the rows for this
// process, in the order of their numbers or, if these are unknown, of the sending processes. `begin` is
// called on several threads, and each result is used by one thread. Collective.
Status ExchangeRows(RequestContext& ccx, const std::function<ChooseProcesses()>& begin,
                    std::shared_ptr<TableFile>& rows);

// Distributes rows evenly. Collective.
Status BalanceRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows);

// Copies all rows to each worker process. Collective.
Status ShareRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows);

// Announces rows to a process.
struct RowsAnnouncement {
  std::int64_t bytes;
  std::int64_t number;          // of the first row; negative if unknown
  std::int64_t plainBytes = 0;  // of compressed rows
};
Status AddReceived(TableFile& file, RowMemory rows, const RowsAnnouncement& announced);

// Rows sorted by destination process. The memory is reused.
class RowsByProcess {
 public:
  explicit RowsByProcess(std::size_t workers) : buffers(workers) {}

  // `chosen` has a destination for each row of all chunks.
  Status Sort(std::span<const std::span<const std::byte>> chunks, std::size_t rowLength,
              std::span<const std::uint32_t> chosen, const MemoryLimit& limit);
  std::span<const std::byte> Of(std::size_t worker) const {
    return {buffers[worker].memory.data(), buffers[worker].bytes};
  }
  // The memory may be larger than the rows.
  RowMemory Take(std::size_t worker) { return std::exchange(buffers[worker], {}).memory; }

 private:
  struct Buffer {
    RowMemory memory;
    std::size_t bytes = 0;
  };
  std::vector<Buffer> buffers;
};

}  // namespace zolt
