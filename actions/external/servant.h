// Serves requests of a module process on one of its connections. They correspond to the functions that a
// module in the server calls. All input is validated.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <variant>

#include "actions/external/dealt_rows.h"
#include "actions/external/packed_rows.h"
#include "actions/external/server_context.h"
#include "engines/external/message_line.h"

namespace zolt {

// State that all connections of a request share.
struct ServedRequest {
  ServerContext context;
  std::atomic<Handle> lastHandle = 1;
  const Handle handle = 1;
};

class Servant {
 public:
  // For the start or end of a request.
  Servant(ServedRequest& itsRequest, MessageLine& itsLine) : request(itsRequest), line(itsLine) {}
  // For a thread, which gets rows in batches of at most `itsBatchSize` bytes.
  Servant(ServedRequest& itsRequest, MessageLine& itsLine, Handle itsThread, WorkerRows& itsRows,
          const PackedRows& itsPacking, std::size_t itsBatchSize);

  // Returns when the process has completed its order, with its final message.
  Status Serve(Message& last);

 private:
  struct Row {};
  struct Location {};
  using Partitions = std::unique_ptr<PartitionSupply>;
  using Partition = std::unique_ptr<PartitionRows>;
  using Rows = std::unique_ptr<RowCursor>;
  using Record = std::variant<Partitions, Partition, Rows, Row, Location>;
  using Answer = Status (Servant::*)(const Question& question, std::span<const std::byte> data);

  template <typename Kind>
  Kind* Find(Handle handle);
  template <typename Kind>
  bool MayReplace(Handle older) {
    return older == 0 || Find<Kind>(older);
  }
  Handle Keep(Handle older, Record made);
  // Discards prefetched rows that are no longer the next ones.
  void Forget(Handle of) {
    if (ready.of == of) ready = {};
  }
  void Prepare(Handle of, RowCursor& cursor);

  Status Await();
  Status Say(const Question& question, Status status);
  template <typename Kind, typename Step>
  Status Open(const Question& question, bool isKnown, Step step);

  Status LogErrorMessage(const Question& question, std::span<const std::byte> data);
  Status AddBufToFile(const Question& question, std::span<const std::byte> data);
  Status GetPartitionIterator(const Question& question, std::span<const std::byte>);
  Status GetNextPartition(const Question& question, std::span<const std::byte>);
  Status GetRawRowIterator(const Question& question, std::span<const std::byte>);
  Status GetRowIterator(const Question& question, std::span<const std::byte>);
  Status GetRowLocation(const Question& question, std::span<const std::byte>);
  Status Seek(const Question& question, std::span<const std::byte>);
  Status GetNextRows(const Question& question, std::span<const std::byte>);
  template <typename Kind>
  Status Release(const Question& question, std::span<const std::byte>);

  static const Answer kAnswers[];

  ServedRequest& request;
  MessageLine& line;
  const Handle thread = 0;
  WorkerRows* const rows = nullptr;
  const PackedRows* const packing = nullptr;
  const std::size_t batchSize = 0;
  std::unique_ptr<std::byte[]> batch;
  struct {
    Handle of = 0;
    std::int32_t count = 0;
    std::byte* end = nullptr;
    bool isOver = false;
  } ready;  // prefetched rows in `batch`
  std::unordered_map<Handle, Record> records;
  std::chrono::steady_clock::time_point end = std::chrono::steady_clock::time_point::max();
};

}  // namespace zolt
