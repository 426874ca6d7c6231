#include "actions/external/distributed_rows.h"

#include <algorithm>
#include <cstdint>

#include "request/tables.h"
#include "scan/visible_rows.h"
#include "tables/partitions.h"

namespace zolt {
Status DistributedRows::Distribute(RequestContext& ccx) {
  const std::size_t threads = ccx.Threads().Size();
  chunksByThread.assign(threads, {});
  isPartitioned = ccx.visible.table->partitions != nullptr;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, ccx.visible, source));
  if (!isPartitioned) {
    std::vector<RowChunk> chunks = DivideRowsEvenly(source, threads);
    for (std::size_t thread = 0; thread < threads; ++thread)
      chunksByThread[thread] = {std::move(chunks[thread])};
    return {};
  }
  // Assigns each partition to the thread with the fewest rows so far.
  std::vector<std::size_t> rows(threads);
  for (RowChunk& partition : WholePartitions(*ccx.visible.table, *source.file)) {
    const std::size_t count = RowsIn(partition);
    if (count == 0) continue;
    const auto least = static_cast<std::size_t>(std::ranges::min_element(rows) - rows.begin());
    rows[least] += count;
    chunksByThread[least].push_back(std::move(partition));
  }
  return {};
}

// The rows of some blocks.
class RowsForModuleThread::Rows final : public RowSupply {
 public:
  Rows(RowsForModuleThread& itsOwner, RowChunk itsChunk)
      : owner(itsOwner), chunk(std::move(itsChunk)), reader(owner.all.source) {}

  Status Next(ModuleRowBatch& rows) override {
    RETURN_IF_FAILED(owner.CheckGoingOn());
    for (;;) {
      const SelectedRows* const some = next > 0 ? reader.Next() : nullptr;
      if (some && some->Size() == 0) continue;
      if (some) {
        const bool areAll = some->Size() == some->count;
        rows = {some->Size(),   some->first,          some->rowLength,
                some->computed, some->computedLength, areAll ? nullptr : some};
        owner.all.form.Narrow(*some, room, rows);
        return {};
      }
      if (next == chunk.size()) return {};
      RETURN_IF_FAILED(reader.Open(chunk[next++]));
    }
  }
  Status Restart() override { return next = 0, Status(); }

 private:
  RowsForModuleThread& owner;
  const RowChunk chunk;
  RowReader reader;
  std::vector<char> room;
  std::size_t next = 0;  // index of the next row range
};

class RowsForModuleThread::Group final : public PartitionRows {
 public:
  Group(RowsForModuleThread& itsOwner, const RowChunk& itsChunk) : owner(itsOwner), chunk(itsChunk) {}
  Status Open(std::unique_ptr<RowSupply>& rows) override {
    rows = std::make_unique<Rows>(owner, chunk);
    return {};
  }

 private:
  RowsForModuleThread& owner;
  const RowChunk& chunk;
};

class RowsForModuleThread::Groups final : public PartitionSupply {
 public:
  explicit Groups(RowsForModuleThread& itsOwner) : owner(itsOwner) {}
  Status Next(std::unique_ptr<PartitionRows>& partition) override {
    if (next < owner.ownChunks.size()) partition = std::make_unique<Group>(owner, owner.ownChunks[next++]);
    return {};
  }

 private:
  RowsForModuleThread& owner;
  std::size_t next = 0;
};

RowsForModuleThread::RowsForModuleThread(RequestContext& request, const DistributedRows& distributed,
                                         PoolThread& itsThread, TableFile& itsTarget)
    : ccx(request),
      all(distributed),
      thread(itsThread),
      target(itsTarget),
      ownChunks(all.chunksByThread[thread.Index()]) {}

// A module may store what it reads, so memory is checked while it reads.
Status RowsForModuleThread::CheckGoingOn() {
  constexpr std::chrono::milliseconds kCheckInterval{100};
  if (thread.MustStop()) return ZOLT_E_CLIENT_IO;  // the pool knows the reason
  if (const auto now = std::chrono::steady_clock::now(); now >= nextCheck) {
    nextCheck = now + kCheckInterval;
    const MemoryLimit limit{ccx.instance.streamPercent};
    KeepFirst(failure, limit.CheckMemLimit(static_cast<double>(ccx.visible.file->RowLength())));
  }
  return failure;
}

Status RowsForModuleThread::Open(std::unique_ptr<RowSupply>& rows) {
  RowChunk chunk;
  for (const RowChunk& group : ownChunks) chunk.insert(chunk.end(), group.begin(), group.end());
  rows = std::make_unique<Rows>(*this, std::move(chunk));
  return {};
}

Status RowsForModuleThread::Open(std::unique_ptr<PartitionSupply>& partitions) {
  if (!all.isPartitioned) return ZOLT_E_EXTACTION_NOT_PARTITIONED;
  partitions = std::make_unique<Groups>(*this);
  return {};
}

}  // namespace zolt
