#include "server/at_hand.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "actions/models/wire.h"
#include "actions/trees/wire.h"
#include "engines/values/class_levels.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/terms.h"
#include "runtime/process/clock.h"
#include "runtime/process/named_values.h"
#include "scan/pass_rows.h"
#include "server/children/copy.h"
#include "tables/columns/computed.h"
#include "tables/stretches.h"

namespace zolt {
namespace {

constexpr double kIdle = 60;  // seconds without a question after which a copy goes

bool WantsNoMore(const RequestContext& ccx) {
  constexpr std::uint32_t kMore =
      flag2::resultAsTable | flag2::debugTable | flag2::multiTable | flag2::groupBySpecification;
  return !(ccx.header.flags2 & kMore);
}

template <typename Record>
Status ReadAhead(ClientLink& client, Record& record, std::vector<std::byte>& copy) {
  RETURN_IF_FAILED(client.Read(record));
  const auto bytes = std::as_bytes(std::span(&record, 1));
  copy.assign(bytes.begin(), bytes.end());
  return {};
}

// Some clients say in the record with which their question begins that they want to keep something of the
// answer, and a table of the server is one of all its processes. `record` is what has been read of it.
Status KeepsSomething(RequestContext& ccx, std::vector<std::byte>& record, bool& keeps) {
  if (ccx.header.action == action::fitModel) {
    QJPLIM_FITMODEL_PARMS fit;
    RETURN_IF_FAILED(ReadAhead(ccx.client, fit, record));
    keeps = fit.fitModelFlags & (fit.kScore | fit.kStore) || fit.scoreVarFlags != 0;
  } else if (ccx.header.action == action::decisionTree) {
    QJPLIM_DTREE_PARMS tree;
    RETURN_IF_FAILED(ReadAhead(ccx.client, tree, record));
    keeps = tree.treeFlag & tree.kAsTable;
  }
  return {};
}

// What every process knows of a table, however large it is.
bool NeedsNoRows(const RequestContext& ccx) {
  const bool seesAll = ccx.work.where.empty() && !ccx.work.grant;
  return ccx.header.action == action::columnInfo || (ccx.header.action == action::numRows && seesAll);
}

// A program that goes from row to row begins anew in each process, and it may ask for the number of that:
// its values depend on where the rows lie.
bool DependsOnProcesses(const std::shared_ptr<const ComputedColumns>& columns) {
  return columns && columns->program->HasOrder();
}

// Of all rows, without those that are deleted.
Status ReadRows(const TableFile& file, std::vector<std::byte>& rows) {
  return Attempt([&] {
    return PassRows({.file = &file}, [&rows](std::span<const std::byte> some) {
      return rows.insert(rows.end(), some.begin(), some.end()), Status();
    });
  });
}

SharedTable MakeCopy(const ServerTable& table, std::span<const std::byte> rows) {
  const auto copy = std::make_shared<ServerTable>(table);
  copy->keys = nullptr;  // their files go with the table, and the right is proved already
  copy->file = std::make_shared<TableFile>(table.file->RowLength(), table.file->Limit());
  if (copy->file->AddBufToFile(rows).Failed()) return nullptr;
  copy->file->globalRows = copy->file->liveRows = copy->file->LocalRows();
  if (copy->file->liveRows != table.file->liveRows) return nullptr;  // somebody had no memory
  if (table.levels && table.levels->file.lock() == table.file) {
    const auto levels = std::make_shared<KeptLevels>(*table.levels);
    levels->file = copy->file;
    copy->levels = levels;
  }
  return copy;
}

}  // namespace

TablesAtHand::TablesAtHand(InstanceState& instance) : mostBytes(std::int64_t{1} << 20) {
  const std::int64_t wanted = qjnrstol(Option(instance.host, U"OSENV.ZOLT_SMALL_TABLE"));
  if (wanted >= 0) mostBytes = wanted;
}

void TablesAtHand::Housekeep() {
  const std::lock_guard guard(lock);
  const double end = SteadyTime() - kIdle;
  std::erase_if(
      entries, [end](const auto& entry) { return entry.first.expired() || entry.second.lastQuestion < end; });
}

SharedTable TablesAtHand::Find(const SharedTable& table, bool& isWanted) {
  const std::lock_guard guard(lock);
  Entry& entry = entries[table];
  entry.lastQuestion = SteadyTime();
  // Who asks once may never come again. Where it can't be made others try, less and less often.
  isWanted = !entry.copy && ++entry.questions > 1 && std::has_single_bit(entry.questions);
  return entry.copy;
}

void TablesAtHand::Keep(const SharedTable& table, SharedTable copy) {
  const std::lock_guard guard(lock);
  std::erase_if(entries, [](const auto& entry) { return entry.first.expired(); });
  entries[table].copy = std::move(copy);
}

SharedTable FindAtHand(RequestContext& ccx, bool& isWanted) {
  isWanted = false;
  const SharedTable table = ccx.work.table;
  if (ccx.instance.role != Role::General || !table || ccx.action->use != TableUse::Read) return nullptr;
  const bool isSmall = ccx.action->effort != Action::Effort::Any && WantsNoMore(ccx);
  if (!isSmall || table->partitions || !CanBeCopied(*table) || !CopyAnswersAlike(ccx)) return nullptr;
  TablesAtHand& tables = ccx.instance.Kept<TablesAtHand>();
  if (tables.mostBytes > 0 && NeedsNoRows(ccx)) return table;
  if (DependsOnProcesses(table->computed)) return nullptr;
  const double bytes =
      static_cast<double>(table->file->liveRows) * static_cast<double>(table->file->RowLength());
  return bytes < static_cast<double>(tables.mostBytes) ? tables.Find(table, isWanted) : nullptr;
}

std::optional<Status> AnswerAlone(RequestContext& ccx, const SharedTable& table,
                                  std::vector<std::byte>& readAhead) {
  const RequestTerms asked = TermsOf(ccx);
  ccx.started = std::chrono::steady_clock::now();
  RETURN_IF_FAILED(SeeTable(ccx, table));
  if (DependsOnProcesses(ccx.work.computed)) {
    TermsOf(ccx) = asked;
    return {};
  }
  ccx.client.Write(std::int32_t{0});
  bool keepsSomething = false;
  RETURN_IF_FAILED(KeepsSomething(ccx, readAhead, keepsSomething));
  if (keepsSomething) {
    TermsOf(ccx) = asked;
    TermsOf(ccx).isWelcome = true;
    return {};
  }
  (void)ccx.client.TakeRecord();
  ccx.client.Repeat(std::exchange(readAhead, {}));
  table->life->lastUsed = SteadyTime();
  return ccx.action->run(ccx);
}

void BringToHand(RequestContext& ccx) {
  Communicator& grid = ccx.Grid();
  const SharedTable table = ccx.work.table;
  const int general = grid.Size() - 1;
  std::vector<std::byte> rows;
  Status status = ReadRows(*table->file, rows);
  const std::vector<PlacedStretch> order = PutInOrder(grid, StretchesOf(*table->file, CountedRows::Live));
  if (grid.Rank() != general) return SendWhole(grid, rows, general, Copy::kTag);
  std::vector<std::vector<std::byte>> ofProcesses(static_cast<std::size_t>(general));
  for (int captain = 0; captain < general; ++captain) {
    KeepFirst(status,
              ReceiveWhole(grid, ofProcesses[static_cast<std::size_t>(captain)], captain, Copy::kTag));
  }
  if (status.Failed()) return;
  (void)Attempt([&] {  // without a copy all goes on as before
    std::vector<std::size_t> taken(ofProcesses.size());
    for (const PlacedStretch& stretch : order) {
      const auto owner = static_cast<std::size_t>(stretch.owner);
      const std::size_t bytes = static_cast<std::size_t>(stretch.rows) * table->file->RowLength();
      if (ofProcesses[owner].size() - taken[owner] < bytes) return Status();  // that one had no memory
      const std::span some = std::span(ofProcesses[owner]).subspan(taken[owner], bytes);
      rows.insert(rows.end(), some.begin(), some.end());
      taken[owner] += bytes;
    }
    return ccx.instance.Kept<TablesAtHand>().Keep(table, MakeCopy(*table, rows)), Status();
  });
}

}  // namespace zolt
