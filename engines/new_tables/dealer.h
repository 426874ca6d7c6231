// Rows of an upload on their way to the processes that keep them. In a grid the process that talks to the
// client has none of its own: of what has come it gives each worker some that follow each other, with their
// numbers. Of a partitioned table all rows of a partition go to the same one.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engines/new_tables/exchange.h"
#include "host/api/grid.h"
#include "request/request.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {

// Partitions whose keys would send them to other workers than the one that has them, because a client has put
// them there itself.
using StrayPartitions = std::unordered_map<std::string, std::uint32_t>;
StrayPartitions FindStrays(Communicator& processes, const ServerTable& table);  // collective

// Which worker the rows of a partition belong to.
OfPartitions FindOwners(const ServerTable& table, std::size_t workers, StrayPartitions strays);

class RowDealer {
 public:
  // Whether the first worker gets all rows, unless their table is partitioned.
  enum class Places { All, First };

  RowDealer(Communicator& processes, const ServerTable& table, StrayPartitions strays = {},
            Places itsPlaces = Places::All);
  ~RowDealer();  // tells the workers that there are no more rows
  RowDealer(const RowDealer&) = delete;
  RowDealer& operator=(const RowDealer&) = delete;

  bool KeepsRows() const { return workers == 0; }
  std::size_t Workers() const { return workers; }
  // So many rows, or some more: those that end the turn of a worker, which makes one block of them then.
  std::int64_t WithWholeTurns(std::int64_t rows) const;
  Status Add(RowMemory rows, std::size_t bytes);
  Status Add(std::span<const std::byte> rows);  // copies them, wherever they go

 private:
  // What a worker gets.
  struct Hand {
    std::span<const std::byte> rows{};
    std::int64_t number = -1;  // of the first one, among all that are dealt
  };

  Status DealByOwner(std::span<const std::byte> rows);
  std::int64_t RowsTogether(std::int64_t row) const;
  std::vector<Hand> TakeRound(std::span<const std::byte>& rows);
  Status Deal(std::span<const Hand> hands);

  Communicator& grid;
  const std::size_t workers;
  TableFile& file;
  const Places places;
  std::int64_t next = 0;  // number
  RowsByWorker sorted;
  std::optional<OfPartitions> owners;  // of a partitioned table
};

// What a worker does meanwhile.
Status TakeDealtRows(Communicator& grid, TableFile& file);

// Brings new rows of a partitioned table from the workers that have them to those they belong to. Collective.
Status SendHome(RequestContext& ccx, const ServerTable& table, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
