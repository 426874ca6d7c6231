/*
 * Moves rows from the coordinator, which has the last rank of the grid, to the workers in rounds
 * that both sides run in step. In each round Distribute announces a byte count to every worker,
 * settles whether all have room, and exchanges the rows in one AllToAll. ReceiveDistributedRows
 * mirrors these steps until the destructor of RowDistributor sends the end mark. The partition key
 * chooses the worker for a partitioned table, the row number for others. Without workers, rows go
 * straight into the table's file.
 */
#include "engines/new_tables/row_distributor.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "engines/new_tables/shuffle.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

constexpr int kDistributeTag = 0;
constexpr std::int64_t kNoMore = -1;  // instead of a number of bytes

// The process that stores the partition with this key, unless a client has placed it elsewhere.
std::uint32_t DefaultOwner(std::string_view key, std::size_t workers) {
  return getHash(key.data(), static_cast<std::int32_t>(key.size()), static_cast<std::uint32_t>(workers));
}

}  // namespace

MisplacedPartitions FindMisplacedPartitions(Communicator& grid, const ServerTable& table) {
  MisplacedPartitions misplaced;
  const int workers = grid.Size() - 1;
  // All processes must take the same branch here, since the broadcasts below are collective. With
  // fewer than two workers no partition can be on the wrong one.
  if (!table.partitions || workers < 2) return misplaced;
  std::string mine;
  for (const Partition& partition : table.partitions->partitions) {
    const auto owner = static_cast<int>(DefaultOwner(partition.key, static_cast<std::size_t>(workers)));
    if (owner != grid.Rank()) mine += partition.key;  // all keys have the same length
  }
  for (int worker = 0; worker < workers; ++worker) {
    std::string keys = worker == grid.Rank() ? mine : std::string();
    // Each worker broadcasts once, in rank order, and the others pass an empty string to be
    // filled. The coordinator only listens: its rank is outside the loop.
    BroadcastWhole(grid, worker, keys);
    for (std::size_t at = 0; at < keys.size(); at += table.partitions->keyLength) {
      // If two workers report the same key, emplace keeps the one with the lower rank.
      misplaced.emplace(keys.substr(at, table.partitions->keyLength), worker);
    }
  }
  return misplaced;
}

PartitionLookup FindOwners(const ServerTable& table, std::size_t workers, MisplacedPartitions misplaced) {
  return {table, [workers, misplaced = std::move(misplaced)](const std::string& key) {
            const auto found = misplaced.find(key);
            return found == misplaced.end() ? DefaultOwner(key, workers) : found->second;
          }};
}

RowDistributor::RowDistributor(Communicator& itsGrid, const ServerTable& table, MisplacedPartitions misplaced,
                               Places itsPlaces)
    : grid(itsGrid),
      workers(static_cast<std::size_t>(grid.Size() - 1)),
      file(*table.file),
      places(itsPlaces),
      sorted(workers) {
  // An empty `owners` is what makes Add distribute by row number instead of by key.
  if (StoresRows() || table.partitionBy.empty()) return;
  owners.emplace(FindOwners(table, workers, std::move(misplaced)));
}

std::int64_t RowDistributor::RoundUpToWholeTurns(std::int64_t rows) const {
  const std::int64_t together = file.RowsPerProcessChunk(), first = file.globalRows + next;
  if (StoresRows() || owners || rows < together) return rows;
  // Rounds the end of the rows, not their count, because earlier rows may have left a turn
  // unfinished. With turns of 100 and 250 earlier rows, 120 more would end at 370; the end becomes
  // 400 and the result 150.
  return (first + rows + together - 1) / together * together - first;
}

Status RowDistributor::Add(RowMemory rows, std::size_t bytes) {
  return StoresRows() ? file.AddBlockToFile(std::move(rows), bytes) : Add({rows.data(), bytes});
}

Status RowDistributor::Add(std::span<const std::byte> rows) {
  if (StoresRows()) return file.AddBufToFile(rows);
  if (owners) return DistributeByOwner(rows);
  while (rows.size() >= file.RowLength()) RETURN_IF_FAILED(Distribute(TakeRound(rows)));
  return {};
}

Status RowDistributor::AddBlocks(std::span<const TableFile::Place> blocks) {
  std::vector<ProcessRows> rowsOfProcesses(workers);
  // There may be fewer blocks than workers, but not more. The remaining workers get an empty entry
  // and still take part in the round.
  for (std::size_t worker = 0; worker < blocks.size(); ++worker) {
    const FileBlock& block = *blocks[worker].block;
    const std::size_t bytes = block.compressed ? block.stored.size() : block.bytes;
    // A plainBytes other than 0 marks the rows as compressed: 1000 bytes stored in 300 are
    // announced as 300 bytes with plainBytes 1000.
    rowsOfProcesses[worker] = {.rows = {block.stored.data(), bytes},
                               .number = std::exchange(next, next + block.rows),
                               .plainBytes = block.compressed ? static_cast<std::int64_t>(block.bytes) : 0};
  }
  return Distribute(rowsOfProcesses);
}

Status RowDistributor::DistributeByOwner(std::span<const std::byte> rows) {
  std::vector<std::uint32_t> chosen(rows.size() / file.RowLength());
  owners->LookUp(rows.data(), file.RowLength(), chosen);
  RETURN_IF_FAILED(sorted.Sort({&rows, 1}, file.RowLength(), chosen, file.Limit()));
  std::vector<ProcessRows> rowsOfProcesses(workers);
  // Rows picked by key are not consecutive, so their number stays -1 and `next` doesn't advance.
  for (std::size_t worker = 0; worker < workers; ++worker) rowsOfProcesses[worker].rows = sorted.Of(worker);
  return Distribute(rowsOfProcesses);
}

// Returns the length of the run of rows that contains this row number. It depends only on the number of
// earlier rows: otherwise clients that see a part of a table could infer from the distribution how many other
// rows follow. Runs grow with the table, but no process gets much more than the average.
std::int64_t RowDistributor::RowsPerProcessChunk(std::int64_t row) const {
  constexpr std::int64_t kTurns = 4;  // per process, until the number of rows doubles
  const std::int64_t wanted = row / (kTurns * static_cast<std::int64_t>(workers));
  // With 4 workers, row 1000 gives 62 and thus runs of 32; from row 1024 on they have 64, unless
  // the file's limit is lower. Until that limit, a length doubles only at a multiple of the new
  // length where worker 0 has its turn, so the rotation continues without a gap.
  const auto whole = std::bit_floor(static_cast<std::uint64_t>(std::max(wanted, std::int64_t{1})));
  return std::min(static_cast<std::int64_t>(whole), file.RowsPerProcessChunk());
}

// Removes rows from the front, at most one turn for each process.
std::vector<RowDistributor::ProcessRows> RowDistributor::TakeRound(std::span<const std::byte>& rows) {
  const std::size_t length = file.RowLength();
  std::vector<ProcessRows> rowsOfProcesses(workers);
  while (rows.size() >= length) {
    const auto left = static_cast<std::int64_t>(rows.size() / length);
    const std::int64_t number = file.globalRows + next, together = RowsPerProcessChunk(number);
    const std::int64_t turn = number / together;
    const bool isForFirst = places == Places::First;
    ProcessRows& ofProcess = rowsOfProcesses[isForFirst ? 0 : static_cast<std::size_t>(turn) % workers];
    // A process can get only one contiguous span per message, so its second run waits for the next
    // round.
    if (!ofProcess.rows.empty()) break;
    // Stops at the end of the turn, even if it was begun by an earlier call. With 4 workers and
    // runs of 32, row 1000 is in turn 31, so worker 3 gets the 24 rows before row 1024.
    const std::int64_t count = isForFirst ? left : std::min((turn + 1) * together - number, left);
    ofProcess = {rows.first(static_cast<std::size_t>(count) * length), std::exchange(next, next + count)};
    rows = rows.subspan(ofProcess.rows.size());
  }
  return rowsOfProcesses;
}

// Synchronous with ReceiveDistributedRows. After the first message no exception may be thrown.
Status RowDistributor::Distribute(std::span<const ProcessRows> rowsOfProcesses) {
  // Allocated before the first Send: an exception after it would leave workers waiting in the
  // collective step that follows. The last entry, the coordinator's own, stays empty.
  std::vector<Communicator::Bytes> out(workers + 1);
  const std::vector<Communicator::Room> in(out.size());
  for (std::size_t worker = 0; worker < workers; ++worker) {
    out[worker] = rowsOfProcesses[worker].rows;
    const RowsAnnouncement announcement{std::ssize(out[worker]), rowsOfProcesses[worker].number,
                                        rowsOfProcesses[worker].plainBytes};
    grid.Send(std::as_bytes(std::span(&announcement, 1)), static_cast<int>(worker), kDistributeTag);
  }
  // Pairs with Agreed in ReceiveDistributedRows. If a worker has no room, both sides skip the
  // AllToAll of this round.
  RETURN_IF_FAILED(ReconcileStatus(grid, {}));
  grid.AllToAll(out, in);
  return {};
}

RowDistributor::~RowDistributor() {
  // Differs from an announcement of 0 bytes, after which a worker still has to join the exchange.
  constexpr RowsAnnouncement kEnd{kNoMore, -1};
  for (std::size_t worker = 0; worker < workers; ++worker) {
    grid.Send(std::as_bytes(std::span(&kEnd, 1)), static_cast<int>(worker), kDistributeTag);
  }
}

Status ReceiveDistributedRows(Communicator& grid, TableFile& file) {
  const int coordinator = grid.Size() - 1;
  const std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid.Size()));
  std::vector<Communicator::Room> in(out.size());
  Status status;
  for (;;) {
    RowsAnnouncement announcement;
    grid.Receive(std::as_writable_bytes(std::span(&announcement, 1)), coordinator, kDistributeTag);
    if (announcement.bytes == kNoMore) return status;
    const auto bytes = static_cast<std::size_t>(announcement.bytes);
    RowMemory rows;
    const Status room = Agreed(grid, [&] { return file.Limit().Take(bytes, rows); });
    KeepFirst(status, room);
    // An error doesn't end the loop, because the coordinator may send further rounds and will send
    // the end mark. The first error is kept and returned after that.
    if (room.Failed()) continue;
    in.back() = {rows.data(), rows.size()};
    grid.AllToAll(out, in);
    KeepFirst(status, AddReceived(file, std::move(rows), announcement));
  }
}

Status SendToPartitionOwners(RequestContext& ccx, const ServerTable& table,
                             std::shared_ptr<TableFile>& rows) {
  const auto workers = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  const MisplacedPartitions misplaced = FindMisplacedPartitions(ccx.Grid(), table);
  const std::size_t rowLength = rows->RowLength();
  const auto begin = [&]() -> ChooseProcesses {
    // Each call builds a lookup with its own copy of the map; the shared pointer keeps it alive as
    // long as the returned function.
    const auto owners = std::make_shared<PartitionLookup>(FindOwners(table, workers, misplaced));
    return [owners, rowLength](std::int64_t, const std::byte* some, std::span<std::uint32_t> chosen) {
      owners->LookUp(some, rowLength, chosen);
    };
  };
  return ExchangeRows(ccx, begin, rows);
}

}  // namespace zolt
