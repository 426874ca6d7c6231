#include "scan/scan.h"

namespace zolt {

RowScan::RowScan(WorkerPool& itsPool, const RowSource& itsSource, std::size_t workers)
    : RowScan(
          itsPool, itsSource,
          DealRows(itsSource, std::min(workers > 0 ? workers : CutRows(itsSource).size(), itsPool.Size()))) {}

RowScan::RowScan(WorkerPool& itsPool, const RowSource& itsSource, std::vector<Share> itsShares)
    : pool(itsPool), source(itsSource), shares(std::move(itsShares)), readers(pool) {}

}  // namespace zolt
