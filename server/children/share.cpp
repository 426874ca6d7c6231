#include "server/children/share.h"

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
#include "scan/pass_rows.h"
#include "server/children/copy.h"
#include "server/children/own_child.h"
#include "tables/stretches.h"

namespace zolt {
namespace {

constexpr double kSmallTable = 64e6;  // bytes; such a one is copied again at once when it has changed
constexpr double kQuiet = 5;          // seconds without a change after which a larger one is

double BytesOf(const ServerTable& table) {
  return static_cast<double>(table.file->liveRows) * static_cast<double>(table.file->RowLength());
}

std::int32_t CopiesWanted(const InstanceState& instance, const ServerTable& table) {
  const std::int32_t own = table.life->copies;
  return own != 0 ? own : instance.options.children;
}

bool IsDue(InstanceState& instance, const ServerTable& table) {
  const bool isWanted = CopiesWanted(instance, table) > 0 && table.file->liveRows > 0 && CanBeCopied(table);
  if (!isWanted) return false;
  switch (instance.Kept<Children>().Knows(table)) {
    case Children::Known::Never: return true;
    case Children::Known::Earlier:
      return BytesOf(table) <= kSmallTable || std::abs(qjzdttme() - table.modified) > kQuiet;
    case Children::Known::Now: return false;
  }
  return false;
}

// Returns when the child has answered, or takes too long.
void Drop(const Children::OldCopy& copy) {
  constexpr Milliseconds kPatience{5000};
  const auto child = ConnectToFamily(copy.host, copy.port, kPatience);
  if (!child) return;  // nobody will ask for the copy there
  const QJPLIM_ACTION header = MakeHeader(action::dropTable, copy.table);
  (void)child->WriteAll(std::as_bytes(std::span(&header, 1)));
  (void)child->WriteAll(std::as_bytes(std::span(&copy.key, 1)));
  std::array<std::byte, 512> answer;
  while (child->Read(answer, kPatience).moved > 0) {
  }
}

void DropOldCopies(Children& children) {
  for (const Children::OldCopy& copy : children.TakeOld()) Drop(copy);
}

// The names of those to be copied, each ended by a NUL. No other request takes them while the maker lives.
std::string TakeDue(InstanceState& instance, const std::shared_ptr<const void>& maker) {
  std::string names;
  for (const SharedTable& table : instance.Kept<LoadedTables>().list.All()) {
    if (!IsDue(instance, *table)) continue;
    instance.Kept<Children>().Add(table, 0, {}, maker);  // nobody has one yet
    (names += table->name) += '\0';
  }
  return names;
}

// What the process passes on to its own child, if that gets a copy at all. When the child has failed the
// others go on.
class OwnCopy {
 public:
  OwnCopy(RequestContext& ccx, const ServerTable& table) {
    const OwnChild& child = ccx.instance.Kept<OwnChild>();
    Try([&] {
      copy.emplace(ServerAddress{.port = child.Port()}, child.Rights()[InstanceState::kAddTables], table);
    });
  }

  void Write(std::span<const std::byte> rows) {
    if (copy) Try([&] { copy->Write(rows); });
  }
  Children::Keys Finish() {
    Children::Keys keys{};
    if (copy) Try([&] { keys = copy->Finish(); });
    return keys;
  }
  void Abandon() { copy.reset(); }

 private:
  template <typename Step>
  void Try(Step step) {
    if (Attempt([&] { return step(), Status(); }).Failed()) copy.reset();
  }

  std::optional<Copy> copy;
};

// The next blocks, which have so many rows. `blocks` has the others then.
std::unique_ptr<TableFile> TakeRows(const TableFile& file, std::span<const TableFile::Place>& blocks,
                                    std::int64_t rows) {
  auto taken = std::make_unique<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  for (; taken->LocalRows() < rows; blocks = blocks.subspan(1)) {
    taken->ShareBlock(blocks.front().block, blocks.front().marks);
  }
  return taken;
}

// Brings the rows of all processes, in their order, to those whose children get a copy.
Status PassToHolders(Communicator& grid, const TableFile& file, std::span<const char> holders,
                     std::optional<OwnCopy>& copy) {
  Status status;
  std::span<const TableFile::Place> left = file.Blocks();
  for (const PlacedStretch& stretch : PutInOrder(grid, StretchesOf(file, CountedRows::All))) {
    const int origin = stretch.owner;
    const auto send = [&](std::span<const std::byte> rows) {
      for (int holder = 0; holder < grid.Size(); ++holder) {
        if (holder != origin && holders[static_cast<std::size_t>(holder)])
          SendWhole(grid, rows, holder, Copy::kTag);
      }
    };
    if (grid.Rank() == origin) {
      KeepFirst(status, Attempt([&] {
                  const auto mine = TakeRows(file, left, stretch.rows);
                  return PassRows({.file = mine.get()}, [&](std::span<const std::byte> rows) {
                    send(rows);
                    if (copy) copy->Write(rows);
                    return Status();
                  });
                }));
      send({});
    } else if (copy) {
      std::vector<std::byte> rows;
      do {
        if (ReceiveWhole(grid, rows, origin, Copy::kTag).Failed()) {
          copy->Abandon();
          rows.resize(1);  // others may follow
        } else if (!rows.empty()) {
          copy->Write(rows);
        }
      } while (!rows.empty());
    }
  }
  return status;
}

// Those that have ended get no copies, even if nobody has asked them for anything since.
void LoseEnded(RequestContext& ccx) {
  Children& children = ccx.instance.Kept<Children>();
  const std::vector<char> areThere = GatherOverGrid(ccx.Grid(), char(children.ownProcess != 0));
  if (!ccx.instance.TalksToClients()) return;
  for (std::size_t rank = 0; rank < areThere.size(); ++rank) {
    if (!areThere[rank]) children.Lose(rank);
  }
}

void HandOver(RequestContext& ccx, std::string_view name) {
  SharedTable table;
  if (FindTable(ccx, name, table).Failed()) return;
  Communicator& grid = ccx.Grid();
  Children& children = ccx.instance.Kept<Children>();
  std::vector<char> holders(static_cast<std::size_t>(grid.Size()));
  if (ccx.instance.TalksToClients()) holders = children.Choose(CopiesWanted(ccx.instance, *table));
  grid.Broadcast(std::as_writable_bytes(std::span(holders)), grid.Size() - 1);

  std::optional<OwnCopy> copy;
  if (holders[static_cast<std::size_t>(grid.Rank())]) copy.emplace(ccx, *table);
  const Status status = ReconcileStatus(grid, PassToHolders(grid, *table->file, holders, copy));
  const Children::Keys mine = copy && status.Ok() ? copy->Finish() : Children::Keys{};
  std::vector<Children::Keys> keys = GatherOverGrid(grid, mine);
  if (!ccx.instance.TalksToClients()) return;
  children.Add(table, static_cast<std::int64_t>(BytesOf(*table)), std::move(keys));
}

// Of the server itself, by KeepChildrenInStep.
bool IsReminder(const QJPLIM_ACTION& header) {
  return header.action == action::setTableLifetime && header.subAction == LoadedTables::kDropExpired;
}

// The same in all processes.
bool MayShare(const RequestContext& ccx) {
  const Action& action = *ccx.action;
  const QJPLIM_ACTION& header = ccx.header;
  if (ccx.instance.role == Role::Soloist || header.flags & flag::fromChild) return false;
  if (ccx.instance.options.children == 0) {  // few tables have copies, if any
    return (header.action == action::addTable && header.importFlags > 0) || IsReminder(header);
  }
  const bool onlyReads =
      action.use == TableUse::Look || action.use == TableUse::Read || action.use == TableUse::Test;
  return !onlyReads && action.admission == Action::Admission::Counted;
}

void NoteWish(RequestContext& ccx) {
  SharedTable table;
  const QJPLIM_ACTION& header = ccx.header;
  if (header.action != action::addTable || header.importFlags == 0) return;
  if (TablesOf(ccx).list.Find(header.TableName(), table).Ok()) table->life->copies = header.importFlags;
}

}  // namespace

void ShareTables(RequestContext& ccx) {
  if (!MayShare(ccx)) return;
  ccx.changing.reset();  // others may go on changing the table
  std::string names;
  const auto maker = std::make_shared<int>();
  if (ccx.instance.TalksToClients()) {
    NoteWish(ccx);
    Children& children = ccx.instance.Kept<Children>();
    const std::lock_guard turn(children.renewing);
    names = TakeDue(ccx.instance, maker);
    DropOldCopies(children);  // those of what is due, too, or children would refuse the new ones
  }
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, names);
  if (names.empty() || StartChildren(ccx).Failed()) return;
  LoseEnded(ccx);
  for (std::string_view rest = names; !rest.empty(); rest.remove_prefix(rest.find('\0') + 1)) {
    HandOver(ccx, rest.substr(0, rest.find('\0')));
  }
}

void KeepChildrenInStep(InstanceState& instance) {
  if (instance.role != Role::General) return;
  {
    Children& children = instance.Kept<Children>();
    const std::lock_guard turn(children.renewing);
    DropOldCopies(children);
  }
  const std::vector<SharedTable> tables = instance.Kept<LoadedTables>().list.All();
  const bool isWaiting =
      std::ranges::any_of(tables, [&](const SharedTable& table) { return IsDue(instance, *table); });
  if (!isWaiting) return;
  QJPLIM_ACTION header{};
  header.action = action::setTableLifetime;
  header.flags = flag::readByGeneral;
  header.subAction = LoadedTables::kDropExpired;
  instance.request(header);
}

}  // namespace zolt
