#include "actions/external/module_server.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "runtime/process/agree.h"

namespace zolt {

// By message code, from logErrorMessage on.
const ModuleServer::Handler ModuleServer::kHandlers[] = {
    &ModuleServer::LogErrorMessage,      &ModuleServer::AddBufToFile,
    &ModuleServer::GetPartitionIterator, &ModuleServer::GetNextPartition,
    &ModuleServer::GetRawRowIterator,    &ModuleServer::GetRowIterator,
    &ModuleServer::GetRowLocation,       &ModuleServer::Seek,
    &ModuleServer::GetNextRows,          &ModuleServer::Release<Partitions>,
    &ModuleServer::Release<Partition>,   &ModuleServer::Release<Rows>,
    &ModuleServer::Release<Row>,         &ModuleServer::Release<Location>,
};

ModuleServer::ModuleServer(ServedRequest& itsRequest, MessageConnection& itsConnection, Handle itsThread,
                           RowsForModuleThread& itsRows, const PackedRows& itsPacking,
                           std::size_t itsBatchSize)
    : request(itsRequest),
      connection(itsConnection),
      thread(itsThread),
      rows(&itsRows),
      packing(&itsPacking),
      batchSize(itsBatchSize),
      batch(std::make_unique_for_overwrite<std::byte[]>(batchSize)) {}

Status ModuleServer::Serve(Message& last) {
  static_assert(std::size(kHandlers) == message::releaseRowLocation - message::logErrorMessage + 1);
  for (;;) {
    RETURN_IF_FAILED(WaitForMessage());
    RETURN_IF_FAILED(connection.Read(last));
    const std::int64_t place = std::int64_t{last.head.code} - message::logErrorMessage;
    if (place < 0 || place >= std::ssize(kHandlers)) return {};
    ModuleRequest query;
    if (!last.Read(query)) return QJ_E_SERVICE_REFUSED;
    RETURN_IF_FAILED((this->*kHandlers[place])(query, last.DataAfter<ModuleRequest>()));
  }
}

// If the request is cancelled, the module can stop by itself within a second: the next request for rows
// returns an error.
Status ModuleServer::WaitForMessage() {
  constexpr std::chrono::seconds kGracePeriod{1};
  constexpr Milliseconds kLookEvery{100};
  for (;;) {
    const bool isReadable = connection.WaitReadable(kLookEvery);
    const Status status = Attempt([] { return CheckInterruption(), Status(); });
    if (status.Failed()) {
      const auto now = std::chrono::steady_clock::now();
      end = std::min(end, now + kGracePeriod);
      if (now >= end) return status;
    }
    if (isReadable) return {};
  }
}

template <typename Kind>
Kind* ModuleServer::Find(Handle handle) {
  const auto found = records.find(handle);
  return found == records.end() ? nullptr : std::get_if<Kind>(&found->second);
}

Handle ModuleServer::Store(Handle older, Record made) {
  const Handle handle = older != 0 ? older : ++request.lastHandle;
  records.insert_or_assign(handle, std::move(made));
  DropPrefetched(handle);
  return handle;
}

Status ModuleServer::ReplyStatus(const ModuleRequest& query, Status status) {
  return connection.Write(
      ModuleReply{{sizeof(ModuleReply), query.head.code + message::result}, status.Code()});
}

// Opens a record and replies with its handle, or without one at the end.
template <typename Kind, typename Step>
Status ModuleServer::Open(const ModuleRequest& query, bool isKnown, Step step) {
  HandleReply result{{sizeof(HandleReply), query.head.code + message::result}};
  const auto open = [&]() -> Status {
    if (!isKnown || !MayReplace<Kind>(query.older)) return QJ_E_SERVICE_REFUSED;
    Kind made{};
    const Status status = Attempt([&] { return step(made); });
    bool isOpen = status.Ok();
    if constexpr (!std::is_empty_v<Kind>) isOpen = isOpen && made;
    if (isOpen) {
      result.record = Store(query.older, std::move(made));
    } else {
      records.erase(query.older);
    }
    return status;
  };
  result.status = open().Code();
  return connection.Write(result);
}

Status ModuleServer::LogErrorMessage(const ModuleRequest& query, std::span<const std::byte> data) {
  if (query.older != request.handle) return ReplyStatus(query, QJ_E_SERVICE_REFUSED);
  (void)request.context.Fail(ZOLT_E_EXTACTION_MESSAGE, TextOf(data));
  return ReplyStatus(query, {});
}

Status ModuleServer::AddBufToFile(const ModuleRequest& query, std::span<const std::byte> data) {
  const bool isKnown = query.of == 0 ? query.older == request.handle : query.of == thread;
  return ReplyStatus(query, isKnown ? request.context.AddRows(data) : QJ_E_SERVICE_REFUSED);
}

Status ModuleServer::GetPartitionIterator(const ModuleRequest& query, std::span<const std::byte>) {
  const bool isKnown = rows && query.of == thread;
  return Open<Partitions>(query, isKnown,
                          [&](Partitions& made) { return request.context.OpenPartitions(*rows, made); });
}

Status ModuleServer::GetNextPartition(const ModuleRequest& query, std::span<const std::byte>) {
  Partitions* const partitions = Find<Partitions>(query.of);
  return Open<Partition>(query, partitions, [&](Partition& made) { return (*partitions)->Next(made); });
}

Status ModuleServer::GetRawRowIterator(const ModuleRequest& query, std::span<const std::byte>) {
  return Open<Rows>(query, rows && query.of == thread, [&](Rows& made) -> Status {
    std::unique_ptr<RowSupply> supply;
    RETURN_IF_FAILED(rows->Open(supply));
    made = std::make_unique<RowCursor>(std::move(supply));
    return {};
  });
}

Status ModuleServer::GetRowIterator(const ModuleRequest& query, std::span<const std::byte>) {
  Partition* const partition = Find<Partition>(query.of);
  return Open<Rows>(query, partition, [&](Rows& made) -> Status {
    std::unique_ptr<RowSupply> supply;
    RETURN_IF_FAILED((*partition)->Open(supply));
    made = std::make_unique<RowCursor>(std::move(supply));
    return {};
  });
}

Status ModuleServer::GetRowLocation(const ModuleRequest& query, std::span<const std::byte>) {
  return Open<Location>(query, Find<Rows>(query.of), [](Location&) { return Status(); });
}

Status ModuleServer::Seek(const ModuleRequest& query, std::span<const std::byte>) {
  Rows* const found = Find<Rows>(query.of);
  const bool isStart = static_cast<std::int32_t>(query.older) == 0;
  if (isStart) DropPrefetched(query.of);
  return ReplyStatus(query, found && isStart ? (*found)->Restart() : QJ_E_SERVICE_REFUSED);
}

// Prefetches rows into the batch, after the space for its header.
void ModuleServer::Prefetch(Handle of, RowCursor& cursor) {
  prefetched = {of, 0, batch.get() + sizeof(RowsReply), false};
  const std::byte* const last = batch.get() + batchSize - packing->Length();  // last position for a row
  const std::size_t length = packing->Length();
  while (prefetched.end <= last && !(prefetched.isOver = !cursor.Next())) {
    const char* const row = cursor.Row();
    std::size_t count = 1;
    if (packing->AreWhole()) {
      count += cursor.SkipAdjacent(length, static_cast<std::size_t>(last - prefetched.end) / length);
      std::memcpy(prefetched.end, row, count * length);
      prefetched.end += count * length;
    } else {
      prefetched.end = packing->Write(row, cursor.Computed(), prefetched.end);
    }
    prefetched.count += static_cast<std::int32_t>(count);
  }
}

Status ModuleServer::GetNextRows(const ModuleRequest& query, std::span<const std::byte>) {
  RowsReply result;
  Rows* const found = Find<Rows>(query.of);
  if (!found || !MayReplace<Row>(query.older)) {
    result.status = QJ_E_SERVICE_REFUSED.Code();
    return connection.Write(result);
  }
  if (prefetched.of != query.of) Prefetch(query.of, **found);
  result.count = prefetched.count;
  if (prefetched.isOver) {
    result.status = (*found)->Outcome().Code();
    records.erase(query.older);
  } else {
    result.row = Store(query.older, Row());
  }
  std::memcpy(batch.get(), &result, sizeof result);
  RETURN_IF_FAILED(connection.Write({batch.get(), prefetched.end}));
  // Prefetches the next rows while the module processes these.
  const bool hasMore = !std::exchange(prefetched, {}).isOver;
  if (hasMore) Prefetch(query.of, **found);
  return {};
}

template <typename Kind>
Status ModuleServer::Release(const ModuleRequest& query, std::span<const std::byte>) {
  const bool isKnown = Find<Kind>(query.of);
  if (isKnown) records.erase(query.of);
  DropPrefetched(query.of);
  return ReplyStatus(query, isKnown ? Status() : QJ_E_SERVICE_REFUSED);
}

}  // namespace zolt
