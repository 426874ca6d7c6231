// What a module gets from whoever runs it: the server, or the process beside it. Behind the functions of its
// records stand these objects, and behind them what differs between the two.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "engines/external/kept_value.h"
#include "engines/external/row_supply.h"
#include "host/api/formats.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "modules/zolt_module.h"

namespace zolt {

// A module in memory.
struct ModuleEntries {
  std::unique_ptr<QJLibrary> library;
  ExtInit* init = nullptr;
  ExtRun* run = nullptr;
  ExtTerm* term = nullptr;  // that is to be called, if the module has one

  // The code of a file, as ReadModule gives it. Fails with ZOLT_E_MODULE_NOT_LOADED or
  // ZOLT_E_MODULE_LACKS_ENTRY.
  Status Load(QJHandle& host, std::span<const std::byte> code, const std::filesystem::path& file);
};
bool IsPlainFileName(TextView name);

// Whole rows on their way to the new table. Many calls with a few become few with many.
class RowBuffer {
 public:
  using Send = std::function<Status(std::span<const std::byte> rows)>;

  explicit RowBuffer(Send itsSend) : send(std::move(itsSend)) {}
  // `check` tells whether they may come.
  Status Add(Status check, const void* first, std::int64_t bytes);
  Status Flush();

 private:
  const Send send;
  std::vector<std::byte> waiting;
  Status status;  // after a failure nothing is taken any more
};

class ModuleContext : public ExtCtx {
 public:
  struct Question {
    Text argument{};
    Text tableName{};
    std::vector<ExtColumn> columns{};
    std::vector<Text> formatCatalogs{};
    const Transcoder* encoding = nullptr;  // of the rows
    const Transcoder* session = nullptr;
    Locale locale;
  };

  ModuleContext(QJHandle& host, KeptValue& itsKept, Question itsQuestion);
  virtual ~ModuleContext() { kept.Release(this); }
  ModuleContext(const ModuleContext&) = delete;
  ModuleContext& operator=(const ModuleContext&) = delete;

  // What becomes of an entry that has returned this: a failure that the module has told counts more.
  Status Settle(std::int32_t returned);
  // After `init` the module may add rows of this length.
  void TakeRows(std::int32_t recordLength) { rowLength = recordLength; }
  Status CheckRows(std::int64_t bytes) const;
  Status AddRows(std::span<const std::byte> some);
  Status OpenPartitions(ThreadRows& from, std::unique_ptr<PartitionSupply>& partitions);
  // The client is told of the first failure alone. Returns what counts.
  Status Fail(Status status, const Text& message);

  QJHandle& host;
  KeptValue& kept;
  const Question question;

 protected:
  virtual Status Add(std::span<const std::byte> some) = 0;  // from any thread
  virtual void Tell(Status status, const Text& message) = 0;

 private:
  friend class ModuleThread;
  struct Calls;

  const std::unique_ptr<QJPool> memory;
  std::vector<const ExtColumn*> places;
  std::vector<std::int32_t> offsets;  // of the same columns
  std::int64_t rowLength = 0;
  std::mutex rowLock;
  RowBuffer rows;
  std::mutex messageLock;
  Status firstStatus;
};

class ModuleThread : public ExtThreadCtx {
 public:
  static constexpr std::uint64_t kPartitioned = 1;
  static constexpr std::uint64_t kPinned = 2;

  ModuleThread(ModuleContext& itsRequest, ThreadRows& itsRows, std::uint64_t itsFlags, std::int32_t index,
               std::int32_t count);

  Status Run(ExtRun* run);

 private:
  struct Calls;

  Status FindFormat(TextView name, ExtFormat*& format);

  ModuleContext& request;
  ThreadRows& rows;
  const std::unique_ptr<QJPool> memory;
  RowBuffer added;
  std::optional<Formatter> formatter;
  // What the module has got and not given back.
  std::unordered_map<const void*, std::shared_ptr<void>> records;
};

}  // namespace zolt
