// Distributes uploaded rows to the processes that store them. In a grid the coordinator stores no rows
// itself: it sends each worker process consecutive rows with their numbers. Of a partitioned table all rows
// of a partition go to the same process.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engines/new_tables/shuffle.h"
#include "host/api/grid.h"
#include "request/request.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {

// Partitions that are stored on another process than the one their key determines, because a client has
// placed them there.
using MisplacedPartitions = std::unordered_map<std::string, std::uint32_t>;
MisplacedPartitions FindMisplacedPartitions(Communicator& grid, const ServerTable& table);  // collective

// Returns the function that determines the process of a partition.
PartitionLookup FindOwners(const ServerTable& table, std::size_t workers, MisplacedPartitions misplaced);

class RowDistributor {
 public:
  // The worker processes that get rows of an unpartitioned table.
  enum class Places { All, First };

  RowDistributor(Communicator& itsGrid, const ServerTable& table, MisplacedPartitions misplaced = {},
                 Places itsPlaces = Places::All);
  ~RowDistributor();  // tells the worker processes that there are no more rows
  RowDistributor(const RowDistributor&) = delete;
  RowDistributor& operator=(const RowDistributor&) = delete;

  bool StoresRows() const { return workers == 0; }
  std::size_t WorkerCount() const { return workers; }
  // Returns `rows` or slightly more, so that the last process gets a whole turn, which it stores as a single
  // block.
  std::int64_t RoundUpToWholeTurns(std::int64_t rows) const;
  Status Add(RowMemory rows, std::size_t bytes);
  Status Add(std::span<const std::byte> rows);  // copies them in any case
  // Sends one block of a compressed table to each worker process, as it is. The new table has no partitions.
  Status AddBlocks(std::span<const TableFile::Place> blocks);

 private:
  // The rows for one process.
  struct ProcessRows {
    std::span<const std::byte> rows{};
    std::int64_t number = -1;     // of the first row; -1 if unknown
    std::int64_t plainBytes = 0;  // of compressed rows
  };

  Status DistributeByOwner(std::span<const std::byte> rows);
  std::int64_t RowsPerProcessChunk(std::int64_t row) const;
  std::vector<ProcessRows> TakeRound(std::span<const std::byte>& rows);
  Status Distribute(std::span<const ProcessRows> rowsOfProcesses);

  Communicator& grid;
  const std::size_t workers;
  TableFile& file;
  const Places places;
  std::int64_t next = 0;  // row number
  RowsByProcess sorted;
  std::optional<PartitionLookup> owners;  // of a partitioned table
};

// The counterpart of RowDistributor on the worker processes.
Status ReceiveDistributedRows(Communicator& grid, TableFile& file);

// Sends new rows of a partitioned table from the processes that have them to those that own their partitions.
// Collective.
Status SendToPartitionOwners(RequestContext& ccx, const ServerTable& table, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
