#include "threads/scan.h"

#include <algorithm>

namespace zolt {
namespace {

// Fewer are read sooner than another thread wakes.
constexpr std::int64_t kRowsPerWorker = 8192;

std::vector<Share> Deal(const WorkerPool& pool, const TableFile* file, std::size_t workers) {
  if (!file) return std::vector<Share>(1);
  if (workers == 0) workers = static_cast<std::size_t>(file->LocalRows() / kRowsPerWorker);
  return DealRows(*file, std::clamp<std::size_t>(workers, 1, pool.Size()));
}

}  // namespace

RowScan::RowScan(WorkerPool& itsPool, const RowSource& itsSource, std::size_t workers)
    : RowScan(itsPool, itsSource, Deal(itsPool, itsSource.file, workers)) {}

RowScan::RowScan(WorkerPool& itsPool, const RowSource& itsSource, std::vector<Share> itsShares)
    : pool(itsPool), source(itsSource), shares(std::move(itsShares)), readers(pool) {}

}  // namespace zolt
