#include "actions/external/dealt_rows.h"

#include <algorithm>
#include <cstdint>

#include "request/tables.h"
#include "scan/computed.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

std::int64_t CountRows(const Share& share) {
  std::int64_t rows = 0;
  for (const RowRun& run : share) rows += run.end - run.begin;
  return rows;
}

}  // namespace

Status DealtRows::Deal(RequestContext& ccx) {
  const std::size_t threads = ccx.Workers().Size();
  ofThreads.assign(threads, {});
  isPartitioned = ccx.work.table->partitions != nullptr;
  RETURN_IF_FAILED(FindRows(ccx, ccx.work, source));
  if (!isPartitioned) {
    std::vector<Share> shares = DealRows(source, threads);
    for (std::size_t thread = 0; thread < threads; ++thread) ofThreads[thread] = {std::move(shares[thread])};
    return {};
  }
  // Assigns each partition to the thread with the fewest rows so far.
  std::vector<std::int64_t> rows(threads);
  for (Share& partition : WholePartitions(*ccx.work.table, *source.file)) {
    const std::int64_t count = CountRows(partition);
    if (count == 0) continue;
    const auto least = static_cast<std::size_t>(std::ranges::min_element(rows) - rows.begin());
    rows[least] += count;
    ofThreads[least].push_back(std::move(partition));
  }
  return {};
}

// The rows of some blocks.
class WorkerRows::Rows final : public RowSupply {
 public:
  Rows(WorkerRows& itsOwner, Share itsShare)
      : owner(itsOwner), share(std::move(itsShare)), reader(owner.all.source) {}

  Status Next(RowsAtHand& rows) override {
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
      if (next == share.size()) return {};
      RETURN_IF_FAILED(reader.Open(share[next++]));
    }
  }
  Status Restart() override { return next = 0, Status(); }

 private:
  WorkerRows& owner;
  const Share share;
  RowReader reader;
  std::vector<char> room;
  std::size_t next = 0;  // index of the next row range
};

class WorkerRows::Group final : public PartitionRows {
 public:
  Group(WorkerRows& itsOwner, const Share& itsShare) : owner(itsOwner), share(itsShare) {}
  Status Open(std::unique_ptr<RowSupply>& rows) override {
    rows = std::make_unique<Rows>(owner, share);
    return {};
  }

 private:
  WorkerRows& owner;
  const Share& share;
};

class WorkerRows::Groups final : public PartitionSupply {
 public:
  explicit Groups(WorkerRows& itsOwner) : owner(itsOwner) {}
  Status Next(std::unique_ptr<PartitionRows>& partition) override {
    if (next < owner.mine.size()) partition = std::make_unique<Group>(owner, owner.mine[next++]);
    return {};
  }

 private:
  WorkerRows& owner;
  std::size_t next = 0;
};

WorkerRows::WorkerRows(RequestContext& request, const DealtRows& dealt, Worker& itsThread,
                       TableFile& itsTarget)
    : ccx(request), all(dealt), thread(itsThread), target(itsTarget), mine(all.ofThreads[thread.Index()]) {}

// A module may store what it reads, so memory is checked while it reads.
Status WorkerRows::CheckGoingOn() {
  constexpr std::chrono::milliseconds kLookEvery{100};
  if (thread.MustStop()) return ZOLT_E_CLIENT_IO;  // the pool knows the reason
  if (const auto now = std::chrono::steady_clock::now(); now >= nextLook) {
    nextLook = now + kLookEvery;
    const MemoryLimit limit{ccx.instance.streamPercent};
    KeepFirst(failure, limit.CheckMemLimit(static_cast<double>(ccx.work.file->RowLength())));
  }
  return failure;
}

Status WorkerRows::Open(std::unique_ptr<RowSupply>& rows) {
  Share share;
  for (const Share& group : mine) share.insert(share.end(), group.begin(), group.end());
  rows = std::make_unique<Rows>(*this, std::move(share));
  return {};
}

Status WorkerRows::Open(std::unique_ptr<PartitionSupply>& partitions) {
  if (!all.isPartitioned) return ZOLT_E_EXTACTION_NOT_PARTITIONED;
  partitions = std::make_unique<Groups>(*this);
  return {};
}

}  // namespace zolt
