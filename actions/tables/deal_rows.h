// Rows of an upload on their way to the processes that keep them. In a grid the process that talks to the
// client has none of its own: it deals them out block by block.
#pragma once

#include "host/api/grid.h"
#include "tables/file.h"

namespace zolt {

class RowDealer {
 public:
  RowDealer(Communicator& processes, TableFile& ownFile)
      : grid(processes), workers(grid.Size() - 1), file(ownFile) {}
  ~RowDealer();  // tells the workers that there are no more rows
  RowDealer(const RowDealer&) = delete;
  RowDealer& operator=(const RowDealer&) = delete;

  bool KeepsRows() const { return workers == 0; }
  Status Add(RowMemory rows, std::size_t bytes);

 private:
  Communicator& grid;
  const int workers;
  TableFile& file;
  int next = 0;
};

// What a worker does meanwhile.
Status TakeDealtRows(Communicator& grid, const MemoryLimit& limit, TableFile& file);

}  // namespace zolt
