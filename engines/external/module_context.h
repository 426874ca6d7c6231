// The interface of modules, implemented for both places where they run: the server and the separate module
// process. These classes implement the C function tables that modules call; derived classes provide what
// differs.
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

#include "engines/external/module_state.h"
#include "engines/external/row_supply.h"
#include "host/api/formats.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "modules/zolt_module.h"

namespace zolt {

// A loaded module.
struct ModuleEntries {
  std::unique_ptr<QJLibrary> library;
  ExtInit* init = nullptr;
  ExtRun* run = nullptr;
  ExtTerm* term = nullptr;  // null if there is none, or if it must not be called

  // Loads code that ReadModule returned. Fails with ZOLT_E_MODULE_NOT_LOADED or ZOLT_E_MODULE_LACKS_ENTRY.
  Status Load(QJHandle& host, std::span<const std::byte> code, const std::filesystem::path& file);
};
bool IsPlainFileName(TextView name);

// Collects whole rows for the output table, so that many small writes become few large ones.
class RowBuffer {
 public:
  using Send = std::function<Status(std::span<const std::byte> rows)>;

  explicit RowBuffer(Send itsSend) : send(std::move(itsSend)) {}
  // `check` is the result of validating these rows.
  Status Add(Status check, const void* first, std::int64_t bytes);
  Status Flush();

 private:
  const Send send;
  std::vector<std::byte> buffered;
  Status status;  // after a failure all rows are refused
};

// A request that runs a module. Modules get it as their ExtCtx.
class ModuleContext : public ExtCtx {
 public:
  // What modules can query about the request and its table.
  struct RequestInfo {
    Text argument{};
    Text tableName{};
    std::vector<ExtColumn> columns{};
    std::vector<Text> formatCatalogs{};
    const Transcoder* encoding = nullptr;  // of the rows
    const Transcoder* session = nullptr;
    Locale locale;
  };

  ModuleContext(QJHandle& host, ModuleState& itsState, RequestInfo itsQuery);
  virtual ~ModuleContext() { moduleState.Release(this); }
  ModuleContext(const ModuleContext&) = delete;
  ModuleContext& operator=(const ModuleContext&) = delete;

  // Returns the final status of an entry point that returned this code. A failure that the module has
  // reported takes precedence.
  Status FinalStatus(std::int32_t returned);
  // To be called after `init`: allows the module to add rows of this length.
  void TakeRows(std::int32_t recordLength) { rowLength = recordLength; }
  Status CheckRows(std::int64_t bytes) const;
  Status CheckRows(const void* first, std::int64_t bytes) const;  // and whether the module has so many
  Status AddRows(std::span<const std::byte> some);
  Status OpenPartitions(ModuleRows& from, std::unique_ptr<PartitionSupply>& partitions);
  // Reports only the first failure to the client. Returns the status of the first failure.
  Status Fail(Status status, const Text& message);

  QJHandle& host;
  ModuleState& moduleState;
  const RequestInfo query;

 protected:
  virtual Status Add(std::span<const std::byte> some) = 0;  // thread-safe
  virtual void ReportMessage(Status status, const Text& message) = 0;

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

// One thread that runs a module. Modules get it as their ExtThreadCtx.
class ModuleThread : public ExtThreadCtx {
 public:
  static constexpr std::uint64_t kPartitioned = 1;
  static constexpr std::uint64_t kPinned = 2;

  ModuleThread(ModuleContext& itsRequest, ModuleRows& itsRows, std::uint64_t itsFlags, std::int32_t index,
               std::int32_t count);

  Status Run(ExtRun* run);

 private:
  struct Calls;

  Status FindFormat(TextView name, ExtFormat*& format);

  ModuleContext& request;
  ModuleRows& rows;
  const std::unique_ptr<QJPool> memory;
  RowBuffer added;
  std::optional<Formatter> formatter;
  // Objects that the module has obtained and not released yet.
  std::unordered_map<const void*, std::shared_ptr<void>> records;
};

}  // namespace zolt
