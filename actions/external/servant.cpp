#include "actions/external/servant.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "runtime/process/agree.h"

namespace zolt {

// By message code, from logErrorMessage on.
const Servant::Answer Servant::kAnswers[] = {
    &Servant::LogErrorMessage,      &Servant::AddBufToFile,
    &Servant::GetPartitionIterator, &Servant::GetNextPartition,
    &Servant::GetRawRowIterator,    &Servant::GetRowIterator,
    &Servant::GetRowLocation,       &Servant::Seek,
    &Servant::GetNextRows,          &Servant::Release<Partitions>,
    &Servant::Release<Partition>,   &Servant::Release<Rows>,
    &Servant::Release<Row>,         &Servant::Release<Location>,
};

Servant::Servant(ServedRequest& itsRequest, MessageLine& itsLine, Handle itsThread, WorkerRows& itsRows,
                 const PackedRows& itsPacking, std::size_t itsBatchSize)
    : request(itsRequest),
      line(itsLine),
      thread(itsThread),
      rows(&itsRows),
      packing(&itsPacking),
      batchSize(itsBatchSize),
      batch(std::make_unique_for_overwrite<std::byte[]>(batchSize)) {}

Status Servant::Serve(Message& last) {
  static_assert(std::size(kAnswers) == message::releaseRowLocation - message::logErrorMessage + 1);
  for (;;) {
    RETURN_IF_FAILED(Await());
    RETURN_IF_FAILED(line.Read(last));
    const std::int64_t place = std::int64_t{last.head.code} - message::logErrorMessage;
    if (place < 0 || place >= std::ssize(kAnswers)) return {};
    Question question;
    if (!last.Read(question)) return QJ_E_SERVICE_REFUSED;
    RETURN_IF_FAILED((this->*kAnswers[place])(question, last.Behind<Question>()));
  }
}

// If the request is cancelled, the module has a moment to stop by itself: the next request for rows returns
// an error.
Status Servant::Await() {
  constexpr std::chrono::seconds kMoment{1};
  constexpr Milliseconds kLookEvery{100};
  for (;;) {
    const bool isThere = line.WaitReadable(kLookEvery);
    const Status status = Attempt([] { return CheckInterruption(), Status(); });
    if (status.Failed()) {
      const auto now = std::chrono::steady_clock::now();
      end = std::min(end, now + kMoment);
      if (now >= end) return status;
    }
    if (isThere) return {};
  }
}

template <typename Kind>
Kind* Servant::Find(Handle handle) {
  const auto found = records.find(handle);
  return found == records.end() ? nullptr : std::get_if<Kind>(&found->second);
}

Handle Servant::Keep(Handle older, Record made) {
  const Handle handle = older != 0 ? older : ++request.lastHandle;
  records.insert_or_assign(handle, std::move(made));
  Forget(handle);
  return handle;
}

Status Servant::Say(const Question& question, Status status) {
  return line.Write(ShortAnswer{{sizeof(ShortAnswer), question.head.code + message::answer}, status.Code()});
}

// Opens a record and replies with its handle, or without one at the end.
template <typename Kind, typename Step>
Status Servant::Open(const Question& question, bool isKnown, Step step) {
  LongAnswer answer{{sizeof(LongAnswer), question.head.code + message::answer}};
  const auto open = [&]() -> Status {
    if (!isKnown || !MayReplace<Kind>(question.older)) return QJ_E_SERVICE_REFUSED;
    Kind made{};
    const Status status = Attempt([&] { return step(made); });
    bool isMade = status.Ok();
    if constexpr (!std::is_empty_v<Kind>) isMade = isMade && made;
    if (isMade) {
      answer.record = Keep(question.older, std::move(made));
    } else {
      records.erase(question.older);
    }
    return status;
  };
  answer.status = open().Code();
  return line.Write(answer);
}

Status Servant::LogErrorMessage(const Question& question, std::span<const std::byte> data) {
  if (question.older != request.handle) return Say(question, QJ_E_SERVICE_REFUSED);
  (void)request.context.Fail(ZOLT_E_EXTACTION_MESSAGE, TextOf(data));
  return Say(question, {});
}

Status Servant::AddBufToFile(const Question& question, std::span<const std::byte> data) {
  const bool isKnown = question.of == 0 ? question.older == request.handle : question.of == thread;
  return Say(question, isKnown ? request.context.AddRows(data) : QJ_E_SERVICE_REFUSED);
}

Status Servant::GetPartitionIterator(const Question& question, std::span<const std::byte>) {
  const bool isKnown = rows && question.of == thread;
  return Open<Partitions>(question, isKnown,
                          [&](Partitions& made) { return request.context.OpenPartitions(*rows, made); });
}

Status Servant::GetNextPartition(const Question& question, std::span<const std::byte>) {
  Partitions* const partitions = Find<Partitions>(question.of);
  return Open<Partition>(question, partitions, [&](Partition& made) { return (*partitions)->Next(made); });
}

Status Servant::GetRawRowIterator(const Question& question, std::span<const std::byte>) {
  return Open<Rows>(question, rows && question.of == thread, [&](Rows& made) -> Status {
    std::unique_ptr<RowSupply> supply;
    RETURN_IF_FAILED(rows->Open(supply));
    made = std::make_unique<RowCursor>(std::move(supply));
    return {};
  });
}

Status Servant::GetRowIterator(const Question& question, std::span<const std::byte>) {
  Partition* const partition = Find<Partition>(question.of);
  return Open<Rows>(question, partition, [&](Rows& made) -> Status {
    std::unique_ptr<RowSupply> supply;
    RETURN_IF_FAILED((*partition)->Open(supply));
    made = std::make_unique<RowCursor>(std::move(supply));
    return {};
  });
}

Status Servant::GetRowLocation(const Question& question, std::span<const std::byte>) {
  return Open<Location>(question, Find<Rows>(question.of), [](Location&) { return Status(); });
}

Status Servant::Seek(const Question& question, std::span<const std::byte>) {
  Rows* const found = Find<Rows>(question.of);
  const bool isStart = static_cast<std::int32_t>(question.older) == 0;
  if (isStart) Forget(question.of);
  return Say(question, found && isStart ? (*found)->Restart() : QJ_E_SERVICE_REFUSED);
}

// Prefetches rows into the batch, after the space for its header.
void Servant::Prepare(Handle of, RowCursor& cursor) {
  ready = {of, 0, batch.get() + sizeof(RowsAnswer), false};
  const std::byte* const last = batch.get() + batchSize - packing->Length();  // last position for a row
  const std::size_t length = packing->Length();
  while (ready.end <= last && !(ready.isOver = !cursor.Next())) {
    const char* const row = cursor.Row();
    std::size_t count = 1;
    if (packing->AreWhole()) {
      count += cursor.TakeBehind(length, static_cast<std::size_t>(last - ready.end) / length);
      std::memcpy(ready.end, row, count * length);
      ready.end += count * length;
    } else {
      ready.end = packing->Write(row, cursor.Computed(), ready.end);
    }
    ready.count += static_cast<std::int32_t>(count);
  }
}

Status Servant::GetNextRows(const Question& question, std::span<const std::byte>) {
  RowsAnswer answer;
  Rows* const found = Find<Rows>(question.of);
  if (!found || !MayReplace<Row>(question.older)) {
    answer.status = QJ_E_SERVICE_REFUSED.Code();
    return line.Write(answer);
  }
  if (ready.of != question.of) Prepare(question.of, **found);
  answer.count = ready.count;
  if (ready.isOver) {
    answer.status = (*found)->Outcome().Code();
    records.erase(question.older);
  } else {
    answer.row = Keep(question.older, Row());
  }
  std::memcpy(batch.get(), &answer, sizeof answer);
  RETURN_IF_FAILED(line.Write({batch.get(), ready.end}));
  // Prefetches the next rows while the module processes these.
  const bool hasMore = !std::exchange(ready, {}).isOver;
  if (hasMore) Prepare(question.of, **found);
  return {};
}

template <typename Kind>
Status Servant::Release(const Question& question, std::span<const std::byte>) {
  const bool isKnown = Find<Kind>(question.of);
  if (isKnown) records.erase(question.of);
  Forget(question.of);
  return Say(question, isKnown ? Status() : QJ_E_SERVICE_REFUSED);
}

}  // namespace zolt
