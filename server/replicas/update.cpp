#include "server/replicas/update.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/clock.h"
#include "scan/stream_rows.h"
#include "server/replicas/local_replica.h"
#include "server/replicas/table_copy.h"
#include "tables/row_ranges.h"

namespace zolt {
namespace {

// In bytes; tables up to this size are copied again immediately after a change.
constexpr double kSmallTable = 64e6;
constexpr double kQuiet = 5;  // in seconds; larger tables are copied when they haven't changed for this time

double BytesOf(const ServerTable& table) {
  return static_cast<double>(table.file->liveRows) * static_cast<double>(table.file->RowLength());
}

std::int32_t CopiesWanted(const InstanceState& instance, const ServerTable& table) {
  const std::int32_t own = table.identity->copies;
  return own != 0 ? own : instance.options.replicaCount;
}

bool NeedsCopy(InstanceState& instance, const ServerTable& table) {
  const bool isWanted = CopiesWanted(instance, table) > 0 && table.file->liveRows > 0 && CanBeCopied(table);
  if (!isWanted) return false;
  switch (instance.Data<ReadReplicas>().StateOfCopies(table)) {
    case ReadReplicas::CopyState::None: return true;
    case ReadReplicas::CopyState::Outdated:
      return BytesOf(table) <= kSmallTable || std::abs(qjzdttme() - table.modified) > kQuiet;
    case ReadReplicas::CopyState::Current: return false;
  }
  return false;
}

// Returns when the replica has replied or the time limit is over.
void DropCopy(const ReadReplicas::StaleCopy& copy) {
  constexpr Milliseconds kPatience{5000};
  const auto replica = ConnectToGridProcess(copy.host, copy.port, kPatience);
  if (!replica) return;  // then no client can reach the copy
  const QJPLIM_ACTION header = MakeHeader(action::dropTable, copy.table);
  (void)replica->WriteAll(std::as_bytes(std::span(&header, 1)));
  (void)replica->WriteAll(std::as_bytes(std::span(&copy.key, 1)));
  std::array<std::byte, 512> answer;
  while (replica->Read(answer, kPatience).moved > 0) {
  }
}

void DropOldCopies(ReadReplicas& replicas) {
  for (const ReadReplicas::StaleCopy& copy : replicas.TakeStale()) DropCopy(copy);
}

// Returns the names of the tables that need copies, each terminated by NUL. No other request takes them while
// `maker` exists.
std::string TakeOutdated(InstanceState& instance, const std::shared_ptr<const void>& maker) {
  std::string names;
  for (const SharedTable& table : instance.Data<LoadedTables>().list.All()) {
    if (!NeedsCopy(instance, *table)) continue;
    instance.Data<ReadReplicas>().Add(table, 0, {}, maker);  // without copies yet
    (names += table->name) += '\0';
  }
  return names;
}

// Sends the rows to the replica of this process, if it gets a copy. If the replica fails the other processes
// continue.
class OwnCopy {
 public:
  OwnCopy(RequestContext& ccx, const ServerTable& table) {
    const LocalReplica& replica = ccx.instance.Data<LocalReplica>();
    Try([&] {
      copy.emplace(ServerAddress{.port = replica.Port()}, replica.Rights()[InstanceState::kAddTables], table);
    });
  }

  void Write(std::span<const std::byte> rows) {
    if (copy) Try([&] { copy->Write(rows); });
  }
  ReadReplicas::Keys Finish() {
    ReadReplicas::Keys keys{};
    if (copy) Try([&] { keys = copy->Finish(); });
    return keys;
  }
  void Abandon() { copy.reset(); }

 private:
  template <typename Step>
  void Try(Step step) {
    if (Attempt([&] { return step(), Status(); }).Failed()) copy.reset();
  }

  std::optional<TableCopy> copy;
};

// Removes the blocks with the next `rows` rows from `blocks` and returns them.
std::unique_ptr<TableFile> TakeRows(const TableFile& file, std::span<const TableFile::Place>& blocks,
                                    std::int64_t rows) {
  auto taken = std::make_unique<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  for (; taken->LocalRows() < rows; blocks = blocks.subspan(1)) {
    taken->ShareBlock(blocks.front().block, blocks.front().marks);
  }
  return taken;
}

// Sends the rows of all processes, in their order, to the processes whose replicas get a copy.
Status SendToReplicas(Communicator& grid, const TableFile& file, std::span<const char> holders,
                      std::optional<OwnCopy>& copy) {
  Status status;
  std::span<const TableFile::Place> left = file.Blocks();
  for (const PlacedRowRange& rowRange : OrderRowRanges(grid, RowRangesOf(file, CountedRows::All))) {
    const int origin = rowRange.owner;
    const auto send = [&](std::span<const std::byte> rows) {
      for (int holder = 0; holder < grid.Size(); ++holder) {
        if (holder != origin && holders[static_cast<std::size_t>(holder)])
          SendWhole(grid, rows, holder, TableCopy::kTag);
      }
    };
    if (grid.Rank() == origin) {
      KeepFirst(status, Attempt([&] {
                  const auto mine = TakeRows(file, left, rowRange.rows);
                  return StreamRows({.file = mine.get()}, [&](std::span<const std::byte> rows) {
                    send(rows);
                    if (copy) copy->Write(rows);
                    return Status();
                  });
                }));
      send({});
    } else if (copy) {
      std::vector<std::byte> rows;
      do {
        if (ReceiveWhole(grid, rows, origin, TableCopy::kTag).Failed()) {
          copy->Abandon();
          rows.resize(1);  // more data may follow
        } else if (!rows.empty()) {
          copy->Write(rows);
        }
      } while (!rows.empty());
    }
  }
  return status;
}

// Marks replicas that have ended, even if no request has used them since, so that they get no copies.
void MarkEnded(RequestContext& ccx) {
  ReadReplicas& replicas = ccx.instance.Data<ReadReplicas>();
  const std::vector<char> hasReplicas = GatherOverGrid(ccx.Grid(), char(replicas.replicaProcess != 0));
  if (!ccx.instance.TalksToClients()) return;
  for (std::size_t rank = 0; rank < hasReplicas.size(); ++rank) {
    if (!hasReplicas[rank]) replicas.MarkLost(rank);
  }
}

void CopyToReplicas(RequestContext& ccx, std::string_view name) {
  SharedTable table;
  if (FindTable(ccx, name, table).Failed()) return;
  Communicator& grid = ccx.Grid();
  ReadReplicas& replicas = ccx.instance.Data<ReadReplicas>();
  std::vector<char> holders(static_cast<std::size_t>(grid.Size()));
  if (ccx.instance.TalksToClients()) holders = replicas.Choose(CopiesWanted(ccx.instance, *table));
  grid.Broadcast(std::as_writable_bytes(std::span(holders)), grid.Size() - 1);

  std::optional<OwnCopy> copy;
  if (holders[static_cast<std::size_t>(grid.Rank())]) copy.emplace(ccx, *table);
  const Status status = ReconcileStatus(grid, SendToReplicas(grid, *table->file, holders, copy));
  const ReadReplicas::Keys mine = copy && status.Ok() ? copy->Finish() : ReadReplicas::Keys{};
  std::vector<ReadReplicas::Keys> keys = GatherOverGrid(grid, mine);
  if (!ccx.instance.TalksToClients()) return;
  replicas.Add(table, static_cast<std::int64_t>(BytesOf(*table)), std::move(keys));
}

// An internal request that MaintainReplicas sends.
bool IsReminder(const QJPLIM_ACTION& header) {
  return header.action == action::setTableLifetime && header.subAction == LoadedTables::kDropExpired;
}

// Gives the same result in all processes.
bool MayUpdateReplicas(const RequestContext& ccx) {
  const Action& action = *ccx.action;
  const QJPLIM_ACTION& header = ccx.header;
  if (ccx.instance.role == Role::Soloist || header.flags & flag::fromReplica) return false;
  if (ccx.instance.options.replicaCount == 0) {  // only single tables have copies, if any
    return (header.action == action::addTable && header.importFlags > 0) || IsReminder(header);
  }
  const bool onlyReads =
      action.use == TableUse::Look || action.use == TableUse::Read || action.use == TableUse::Test;
  return !onlyReads && action.admission == Action::Admission::Counted;
}

void SetCopyCount(RequestContext& ccx) {
  SharedTable table;
  const QJPLIM_ACTION& header = ccx.header;
  if (header.action != action::addTable || header.importFlags == 0) return;
  if (TablesOf(ccx).list.Find(header.TableName(), table).Ok()) table->identity->copies = header.importFlags;
}

}  // namespace

void UpdateReplicas(RequestContext& ccx) {
  if (!MayUpdateReplicas(ccx)) return;
  ccx.changeLock.reset();  // so that other requests can change the table
  std::string names;
  const auto maker = std::make_shared<int>();
  if (ccx.instance.TalksToClients()) {
    SetCopyCount(ccx);
    ReadReplicas& replicas = ccx.instance.Data<ReadReplicas>();
    const std::lock_guard turn(replicas.renewing);
    names = TakeOutdated(ccx.instance, maker);
    // Including copies of tables that are copied again, because a replica can't have two tables of the same
    // name.
    DropOldCopies(replicas);
  }
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, names);
  if (names.empty() || StartReplicas(ccx).Failed()) return;
  MarkEnded(ccx);
  for (std::string_view rest = names; !rest.empty(); rest.remove_prefix(rest.find('\0') + 1)) {
    CopyToReplicas(ccx, rest.substr(0, rest.find('\0')));
  }
}

void MaintainReplicas(InstanceState& instance) {
  if (instance.role != Role::General) return;
  {
    ReadReplicas& replicas = instance.Data<ReadReplicas>();
    const std::lock_guard turn(replicas.renewing);
    DropOldCopies(replicas);
  }
  const std::vector<SharedTable> tables = instance.Data<LoadedTables>().list.All();
  const bool isWaiting =
      std::ranges::any_of(tables, [&](const SharedTable& table) { return NeedsCopy(instance, *table); });
  if (!isWaiting) return;
  QJPLIM_ACTION header{};
  header.action = action::setTableLifetime;
  header.flags = flag::readByGeneral;
  header.subAction = LoadedTables::kDropExpired;
  instance.request(header);
}

}  // namespace zolt
