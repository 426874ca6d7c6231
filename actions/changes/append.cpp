// Appends rows from a client while other requests read and change the table. They are committed at the end
// or, if the client requests it, periodically.
#include <chrono>
#include <cstdlib>

#include "actions/changes/client_rows.h"
#include "engines/new_tables/adapt.h"
#include "engines/new_tables/change.h"
#include "engines/new_tables/receiver.h"
#include "engines/new_tables/widen.h"
#include "host/api/compression.h"
#include "request/access.h"
#include "request/tables.h"
#include "tables/append.h"

namespace zolt {
namespace {

// Decides when buffered rows are committed although more will follow.
class CommitTimes {
 public:
  explicit CommitTimes(const QJPLIM_APPEND_PARMS& parameters) {
    if (!(parameters.options & QJPLIM_APPEND_PARMS::kCommitPeriodically)) return;
    const std::int64_t interval = parameters.commitInterval;
    (interval > 0 ? rows : seconds) = std::abs(interval);
  }

  void Begin() { last = std::chrono::steady_clock::now(); }
  bool IsDue(std::int64_t waiting) const {
    if (waiting == 0) return false;
    return (rows > 0 && waiting >= rows) || (HasClock() && TimeLeft().count() <= 0);
  }
  bool HasClock() const { return seconds > 0; }
  Milliseconds TimeLeft() const {
    const auto end = last + std::chrono::seconds(seconds);
    return std::chrono::ceil<Milliseconds>(end - std::chrono::steady_clock::now());
  }

 private:
  std::int64_t rows = 0;
  std::int64_t seconds = 0;
  std::chrono::steady_clock::time_point last;
};

// The dialogue with the client: it announces a number of rows, sends them, and gets a 0 when they are stored.
class RowConversation {
 public:
  RowConversation(RequestContext& request, const ClientRows& rows, const ServerTable& layout, RowMap itsMap)
      : ccx(request),
        client(request.client),
        misplaced(FindMisplacedPartitions(ccx.Grid(), layout)),
        map(std::move(itsMap)),
        clientLength(rows.rowLength),
        takesStreams(rows.isOurClient && rows.options & rows.kCanCompress && !rows.areUntyped.empty()),
        commits(rows) {
    client.Write(std::int32_t{0});  // the server is ready
    for (const char isUntyped : rows.areUntyped) {
      client.Write(static_cast<char>(isUntyped | (takesStreams ? rows.kTakesStreams : 0)));
    }
    client.BeginConversation();
  }
  ~RowConversation() { client.EndConversation(); }
  RowConversation(const RowConversation&) = delete;
  RowConversation& operator=(const RowConversation&) = delete;

  // Receives rows until the next commit.
  Status Receive(const ServerTable& target) {
    const ClientLink::LocalReads localReads(client);
    RowReceiver receiver(ccx.Grid(), target, misplaced);
    commits.Begin();
    for (std::int64_t waiting = 0; !commits.IsDue(waiting);) {
      if (owesReply) client.Write(std::int32_t{0});
      owesReply = false;
      const bool isSilent = commits.HasClock() && waiting > 0 && commits.TimeLeft().count() > 0 &&
                            !client.WaitForInput(commits.TimeLeft());
      if (isSilent) continue;
      std::int32_t count;
      RETURN_IF_FAILED(client.Read(count));
      if (count < 1) {
        isOver = true;
        break;
      }
      RETURN_IF_FAILED(TakeRows(receiver, count));
      waiting += count;
      owesReply = true;
    }
    return receiver.Finish();
  }
  bool IsOver() const { return isOver; }

 private:
  Status TakeRows(RowReceiver& receiver, std::int64_t count) {
    const auto length = static_cast<std::int64_t>(map.RowLength());
    if (!takesStreams && map.CopiesWholeRows(clientLength)) {
      return receiver.Add(count * length, [&](std::span<std::byte> rows) { return client.Read(rows); });
    }
    RETURN_IF_FAILED(ReadInput(count * static_cast<std::int64_t>(clientLength)));
    const char* next = input.data();
    return receiver.Add(count * length, [&](std::span<std::byte> rows) {
      for (std::size_t at = 0; at < rows.size(); at += map.RowLength(), next += clientLength) {
        map.MakeRow(next, nullptr, reinterpret_cast<char*>(&rows[at]));
      }
      return Status();
    });
  }

  Status ReadInput(std::int64_t bytes) {
    if (!takesStreams) return client.Read(input, bytes);
    std::int64_t length;
    RETURN_IF_FAILED(client.Read(length));
    std::vector<std::byte> stream;
    RETURN_IF_FAILED(client.Read(stream, length));
    if (bytes > client.kLargestInput) return ZOLT_E_INVALID_OPTION;
    if (std::cmp_less(input.size(), bytes))
      RETURN_IF_FAILED(client.ReserveMemory(static_cast<std::size_t>(bytes)));
    input.resize(static_cast<std::size_t>(bytes));
    return Uncompress(stream, std::as_writable_bytes(std::span(input))) ? Status() : ZOLT_E_INVALID_OPTION;
  }

  RequestContext& ccx;
  ClientLink& client;
  const MisplacedPartitions misplaced;
  const RowMap map;
  const std::size_t clientLength;
  const bool takesStreams;  // instead of plain rows
  CommitTimes commits;
  std::vector<char> input;
  bool owesReply = false;
  bool isOver = false;
};

// Returns an empty table for buffered rows. Its rows are distributed in continuation of those in the table.
ServerTable Stage(const ServerTable& layout, const ServerTable& table, bool arePadded) {
  ServerTable staged = layout;
  const bool compress = !table.partitions && (arePadded || table.file->IsCompressed());
  staged.file = std::make_shared<TableFile>(layout.file->RowLength(), table.file->Limit(), compress);
  staged.file->globalRows = table.file->globalRows;
  return staged;
}

// Locks the table only for the duration of the commit, so that other requests can change it while the client
// sends rows. They may also have changed its columns. `known`: the state that the request knows, or null if
// others have changed the table.
Status Commit(RequestContext& ccx, const ServerTable& layout, std::shared_ptr<TableFile> added,
              std::size_t blockBytes, SharedTable& known) {
  if (ccx.Grid().Sum(added->LocalRows()) == 0) return {};
  Status status = LockTableForChange(ccx);
  if (status.Ok()) {
    const auto next = std::make_shared<ServerTable>(*ccx.visible.table);
    known = known == ccx.visible.table ? next : nullptr;
    status = AdaptTable(ccx, layout, *next, added);
    // New partitions may have other owners than when the rows were distributed: these depend on the length of
    // the keys.
    if (status.Ok() && next->partitions && !known) status = SendToPartitionOwners(ccx, *next, added);
    if (status.Ok())
      status = Agreed(ccx, [&] { return AppendRows(ccx.Threads(), *next, added, blockBytes); });
    if (status.Ok()) status = PublishRows(ccx, next);
  }
  ccx.changeLock.reset();
  return status;
}

// `layout`: the table's columns, adapted to the new rows.
Status Prepare(RequestContext& ccx, ClientRows& rows, SharedTable& layout, std::vector<RowMap::Move>& moves) {
  const ServerTable& table = *ccx.visible.table;
  if (table.partitions && rows.options & QJPLIM_APPEND_PARMS::kAsInTable)
    rows.columns.clear();  // all of them
  if (table.file->IsCompressed() && !table.orderBy.empty())
    return ccx.journal->Report(ZOLT_E_COMPRESS_ORDERED);
  qjVarList wanted;
  RETURN_IF_FAILED(rows.FindLengths(ccx, wanted));
  layout = WidenColumns(ccx.visible.table, wanted);
  return rows.rowLength > 0 ? rows.Map(ccx, *layout, moves) : ZOLT_E_INVALID_OPTION;
}

// Whether the rows will consist mostly of padding in the layout of the table.
bool ArePadded(const RequestContext& ccx, const ClientRows& rows, const ServerTable& layout) {
  constexpr std::size_t kMuch = 16;
  const bool areLonger = layout.file->RowLength() / kMuch > static_cast<std::size_t>(rows.rowLength);
  return IsOurClient(ccx) && (areLonger || rows.options & QJPLIM_APPEND_PARMS::kPadded);
}

}  // namespace

Status AppendTableData(RequestContext& ccx) {
  Parameters<ClientRows> rows(ccx, ClientRows(ccx.header));
  RETURN_IF_FAILED(rows.Read());
  SharedTable layout;
  std::vector<RowMap::Move> moves;
  RETURN_IF_FAILED(rows.FindUntyped(ccx));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, rows, layout, moves); }));

  const bool arePadded = ArePadded(ccx, rows, *layout);
  const auto blockBytes = static_cast<std::size_t>(std::max(rows.blockBytes, std::int64_t{0}));
  RowConversation conversation(ccx, rows, *layout,
                               {*layout->columns, layout->file->RowLength(), std::move(moves)});
  SharedTable known = ccx.visible.table;
  for (bool isOver = false; !isOver;) {
    ServerTable staged = Stage(*layout, *ccx.visible.table, arePadded);
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      if (!ccx.instance.TalksToClients()) return ReceiveDistributedRows(ccx.Grid(), *staged.file);
      return Attempt([&] { return conversation.Receive(staged); });
    }));
    isOver = conversation.IsOver();
    ccx.Grid().Broadcast(isOver, ccx.Grid().Size() - 1);
    RETURN_IF_FAILED(Commit(ccx, *layout, std::move(staged.file), blockBytes, known));
  }
  return {};
}

}  // namespace zolt
