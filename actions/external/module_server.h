// Serves requests of a module process on one of its connections. They correspond to the functions that a
// module in the server calls. All input is validated.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <variant>

#include "actions/external/distributed_rows.h"
#include "actions/external/packed_rows.h"
#include "actions/external/server_context.h"
#include "engines/external/message_connection.h"

namespace zolt {

// State that all connections of a request share.
struct ServedRequest {
  ServerContext context;
  std::atomic<Handle> lastHandle = 1;
  const Handle handle = 1;
};

class ModuleServer {
 public:
  // For the start or end of a request.
  ModuleServer(ServedRequest& itsRequest, MessageConnection& itsConnection)
      : request(itsRequest), connection(itsConnection) {}
  // For a thread, which gets rows in batches of at most `itsBatchSize` bytes.
  ModuleServer(ServedRequest& itsRequest, MessageConnection& itsConnection, Handle itsThread,
               RowsForModuleThread& itsRows, const PackedRows& itsPacking, std::size_t itsBatchSize);

  // Serves the process until it has completed its current command. Returns its final message.
  Status Serve(Message& last);

 private:
  // Records whose handles the module only releases or passes back for reuse, so they need no data.
  struct Row {};
  struct Location {};
  using Partitions = std::unique_ptr<PartitionSupply>;
  using Partition = std::unique_ptr<PartitionRows>;
  using Rows = std::unique_ptr<RowCursor>;
  using Record = std::variant<Partitions, Partition, Rows, Row, Location>;
  using Handler = Status (ModuleServer::*)(const ModuleRequest& query, std::span<const std::byte> data);

  template <typename Kind>
  Kind* Find(Handle handle);
  template <typename Kind>
  bool MayReplace(Handle older) {
    return older == 0 || Find<Kind>(older);
  }
  Handle Store(Handle older, Record record);
  // Discards prefetched rows that are no longer the next ones.
  void DropPrefetched(Handle of) {
    if (prefetched.of == of) prefetched = {};
  }
  void Prefetch(Handle of, RowCursor& cursor);

  Status WaitForMessage();
  Status ReplyStatus(const ModuleRequest& query, Status status);
  template <typename Kind, typename Step>
  Status Open(const ModuleRequest& query, bool isKnown, Step step);

  Status LogErrorMessage(const ModuleRequest& query, std::span<const std::byte> data);
  Status AddBufToFile(const ModuleRequest& query, std::span<const std::byte> data);
  Status GetPartitionIterator(const ModuleRequest& query, std::span<const std::byte>);
  Status GetNextPartition(const ModuleRequest& query, std::span<const std::byte>);
  Status GetRawRowIterator(const ModuleRequest& query, std::span<const std::byte>);
  Status GetRowIterator(const ModuleRequest& query, std::span<const std::byte>);
  Status GetRowLocation(const ModuleRequest& query, std::span<const std::byte>);
  Status Seek(const ModuleRequest& query, std::span<const std::byte>);
  Status GetNextRows(const ModuleRequest& query, std::span<const std::byte>);
  template <typename Kind>
  Status Release(const ModuleRequest& query, std::span<const std::byte>);

  static const Handler kHandlers[];

  ServedRequest& request;
  MessageConnection& connection;
  const Handle thread = 0;
  RowsForModuleThread* const rows = nullptr;
  const PackedRows* const packing = nullptr;
  const std::size_t batchSize = 0;
  std::unique_ptr<std::byte[]> batch;
  struct {
    Handle of = 0;
    std::int32_t count = 0;
    std::byte* end = nullptr;
    bool isOver = false;
  } prefetched;  // prefetched rows in `batch`
  std::unordered_map<Handle, Record> records;
  std::chrono::steady_clock::time_point end = std::chrono::steady_clock::time_point::max();
};

}  // namespace zolt
