#include "engines/external/module_context.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string>
#include <utility>

#include "engines/external/columns.h"
#include "engines/external/module_file.h"
#include "engines/external/module_text.h"
#include "host/api/messages.h"
#include "host/api/missing.h"
#include "runtime/process/agree.h"
#include "tables/columns/formats.h"

using zolt::ModuleThread;

// Opaque records that modules get.
struct ExtPartitionIterator {
  ModuleThread* thread;
  std::unique_ptr<zolt::PartitionSupply> content;
};
struct ExtPartition {
  ModuleThread* thread;
  std::unique_ptr<zolt::PartitionRows> content;
};
struct ExtRowIterator {
  ModuleThread* thread;
  zolt::RowCursor content;
};
// Modules can only request and release a location, so it doesn't store which row it belongs to.
struct ExtRowLocation {
  ModuleThread* thread;
};
// Modules see only the ExtRow.
struct ExtRowRecord : ExtRow {
  const std::int32_t* offsets;  // of the variables
};

namespace zolt {
namespace {

constexpr std::size_t kBufferSize = std::size_t{1} << 20;  // bytes

// Exceptions are converted to codes, since modules may be written in another language.
template <typename Step>
std::int32_t Code(Step step) {
  return static_cast<std::int32_t>(Attempt(step).Code());
}

// The format object that a module gets.
struct LoadedFormat : ExtFormat {
  const Formatter* formatter;
  const Transcoder* encoding;
  Text name;
  std::shared_ptr<const Format> format;
  std::int32_t decimalsOfFormat;

  Status Write() {
    if (width < 1 || width > FormatText::kLargestWidth || width > capacity || !input || !output) {
      return QJ_E_SERVICE_REFUSED;
    }
    if (decimals != decimalsOfFormat) {
      format = formatter->GetFormat(name, decimals);
      if (!format) return ZOLT_E_UNKNOWN_FORMAT;
      decimalsOfFormat = decimals;
    }
    const std::span field(output, static_cast<std::size_t>(width));
    if (format->IsNumeric()) {
      double value;
      std::memcpy(&value, input, sizeof value);
      format->Write(value, field);
    } else {
      const auto length = static_cast<std::size_t>(std::max(inputLength, 0));
      format->Write(encoding->Encode({static_cast<const QJChar*>(input), length}), field);
    }
    outputLength = width;
    return {};
  }
};

std::int32_t ApplyFormat(ExtFormat* format, std::int32_t) {
  return Code([&] { return static_cast<LoadedFormat*>(format)->Write(); });
}

constexpr std::int64_t kPage = 4096;  // bytes

// Triggers a fault if a module has fewer bytes than it says. In the functions that copy its rows, a fault
// would end the process.
[[gnu::no_sanitize_address]] void ReadEachPage(const void* memory, std::int64_t bytes) {
  const volatile char* const first = static_cast<const char*>(memory);
  for (std::int64_t i = 0; i < bytes; i += kPage) (void)first[i];
  (void)first[bytes - 1];
}

}  // namespace

bool IsPlainFileName(TextView name) {
  const bool isFolder = name == U"." || name == U"..";
  return !name.empty() && !isFolder && name.find_first_of(TextView(U"/\0", 2)) == name.npos;
}

Status ModuleEntries::Load(QJHandle& host, std::span<const std::byte> code,
                           const std::filesystem::path& file) {
  library = LoadModule(host, code, file);
  if (!library) return ZOLT_E_MODULE_NOT_LOADED;
  init = reinterpret_cast<ExtInit*>(library->FindEntry("init"));
  run = reinterpret_cast<ExtRun*>(library->FindEntry("run"));
  term = reinterpret_cast<ExtTerm*>(library->FindEntry("term"));
  if (init && run) return {};
  term = nullptr;
  return ZOLT_E_MODULE_LACKS_ENTRY;
}

Status RowBuffer::Add(Status check, const void* first, std::int64_t bytes) {
  // The row is refused, and so is the module's run, even if the module ignores the result. Modules that run
  // on the root expect this error there and try anyway, so it isn't recorded.
  if (check == ZOLT_E_EXTACTION_APPEND_ON_ROOT) return check;
  KeepFirst(status, check);
  RETURN_IF_FAILED(status);
  const std::span rows(static_cast<const std::byte*>(first), static_cast<std::size_t>(bytes));
  if (buffered.size() + rows.size() > kBufferSize) RETURN_IF_FAILED(Flush());
  if (rows.size() >= kBufferSize) return status = send(rows);
  buffered.insert(buffered.end(), rows.begin(), rows.end());
  return {};
}

Status RowBuffer::Flush() {
  if (status.Ok() && !buffered.empty()) status = send(buffered);
  buffered.clear();
  return status;
}

struct ModuleContext::Calls {
  static ModuleContext& Of(ExtCtx* ctx) { return *static_cast<ModuleContext*>(ctx); }

  static std::int32_t AddBufToFile2(ExtCtx* ctx, const void* rows, std::int64_t bytes) {
    ModuleContext& request = Of(ctx);
    return Code([&] {
      const std::lock_guard guard(request.rowLock);
      return request.rows.Add(request.CheckRows(rows, bytes), rows, bytes);
    });
  }

  static std::int32_t LogErrorMessage(ExtCtx* ctx, const QJChar* text, std::int64_t length, ...) {
    std::va_list arguments;
    va_start(arguments, length);
    const std::int32_t code = Code([&] {
      const TextView pattern(text, static_cast<std::size_t>(std::max<std::int64_t>(length, 0)));
      (void)Of(ctx).Fail(ZOLT_E_EXTACTION_MESSAGE, FormatModuleText(pattern, arguments));
      return Status();
    });
    va_end(arguments);
    return code;
  }

  static std::int32_t LogStatusMessage(ExtCtx* ctx, std::int32_t status, ...) {
    std::va_list arguments;
    va_start(arguments, status);
    const std::int32_t code = Code([&] {
      const Status reported(static_cast<std::uint32_t>(status));
      if (reported.Failed()) (void)Of(ctx).Fail(reported, RenderModuleStatus(reported, arguments));
      return Status();
    });
    va_end(arguments);
    return code;
  }

  // Kinds 17 and 18 convert between the encoding of the session and characters, 19 and 20 between that of the
  // table and characters. One object converts both ways.
  static void* GetNLSPipeline(ExtCtx* ctx, std::int32_t kind) {
    const RequestInfo& query = Of(ctx).query;
    const Transcoder* const found = kind == 17 || kind == 18   ? query.session
                                    : kind == 19 || kind == 20 ? query.encoding
                                                               : nullptr;
    return const_cast<Transcoder*>(found);
  }
  static void* GetLocale(ExtCtx* ctx) { return const_cast<Locale*>(&Of(ctx).query.locale); }

  static std::int32_t GetInternalMagic(ExtCtx* ctx, void** value, std::int32_t wait) {
    ModuleState& moduleState = Of(ctx).moduleState;
    const bool isTaken = moduleState.Take(&Of(ctx), wait != 0);
    *value = isTaken ? moduleState.value : nullptr;
    return isTaken;
  }
  static void SetInternalMagic(ExtCtx* ctx, void* value) { Of(ctx).moduleState.value = value; }
  static void ReleaseInternalMagic(ExtCtx* ctx) { Of(ctx).moduleState.Release(&Of(ctx)); }
};

ModuleContext::ModuleContext(QJHandle& itsHost, ModuleState& itsState, RequestInfo itsQuery)
    : ExtCtx{},
      host(itsHost),
      moduleState(itsState),
      query(std::move(itsQuery)),
      memory(host.CreatePool("external")),
      rows([this](std::span<const std::byte> some) { return Add(some); }) {
  for (const ExtColumn& column : query.columns) {
    places.push_back(&column);
    offsets.push_back(column.offset);
  }
  interfaceVersion = 9;
  ExtCtx::pool = memory.get();
  argumentLength = static_cast<std::int32_t>(query.argument.size());
  argumentText = query.argument.data();
  variableCount = static_cast<std::int32_t>(places.size());
  variables = places.data();
  ExtCtx::AddBufToFile2 = Calls::AddBufToFile2;
  ExtCtx::LogErrorMessage = Calls::LogErrorMessage;
  ExtCtx::LogStatusMessage = Calls::LogStatusMessage;
  ExtCtx::GetNLSPipeline = Calls::GetNLSPipeline;
  ExtCtx::GetLocale = Calls::GetLocale;
  ExtCtx::GetInternalMagic = Calls::GetInternalMagic;
  ExtCtx::SetInternalMagic = Calls::SetInternalMagic;
  ExtCtx::ReleaseInternalMagic = Calls::ReleaseInternalMagic;
  tableName = query.tableName.data();
  tableNameLength = static_cast<std::int64_t>(query.tableName.size());
}

Status ModuleContext::CheckRows(std::int64_t bytes) const {
  if (workerCount > 0 && rank == workerCount) return ZOLT_E_EXTACTION_APPEND_ON_ROOT;
  if (bytes == 0) return {};
  return bytes > 0 && rowLength > 0 && bytes % rowLength == 0 ? Status() : ZOLT_E_EXTACTION_OUTPUT;
}

Status ModuleContext::CheckRows(const void* first, std::int64_t bytes) const {
  RETURN_IF_FAILED(CheckRows(bytes));
  if (!first && bytes > 0) return ZOLT_E_EXTACTION_OUTPUT;
  if (bytes < kPage) return {};
  const Status read = Attempt([&] { return host.Trap([&] { ReadEachPage(first, bytes); }), Status(); });
  return read.Ok() ? Status() : ZOLT_E_EXTACTION_OUTPUT;
}

Status ModuleContext::AddRows(std::span<const std::byte> some) {
  RETURN_IF_FAILED(CheckRows(static_cast<std::int64_t>(some.size())));
  return Add(some);
}

Status ModuleContext::OpenPartitions(ModuleRows& from, std::unique_ptr<PartitionSupply>& partitions) {
  const Status status = from.Open(partitions);
  if (status != ZOLT_E_EXTACTION_NOT_PARTITIONED) return status;
  return Fail(status, RenderMessage(status, {TextView(query.tableName)}));
}

Status ModuleContext::Fail(Status status, const Text& message) {
  const std::lock_guard guard(messageLock);
  if (firstStatus.Failed()) return firstStatus;
  ReportMessage(status, message);
  return firstStatus = status;
}

Status ModuleContext::FinalStatus(std::int32_t returned) {
  {
    const std::lock_guard guard(rowLock);
    const Status status = rows.Flush();
    if (returned == 0) returned = static_cast<std::int32_t>(status.Code());
  }
  const std::lock_guard guard(messageLock);
  if (firstStatus.Failed() || returned == 0) return firstStatus;
  // Some modules return 1 or -1 for any error, which are no status codes.
  const Status status(static_cast<std::uint32_t>(returned));
  constexpr std::uint32_t kFamily = 0x80000000;
  if (returned != -1 && status.Code() & kFamily) return status;
  ReportMessage(ZOLT_E_EXTACTION_MESSAGE,
                U"The module has failed with the error code " + FromAscii(std::to_string(returned)) + U'.');
  return firstStatus = ZOLT_E_EXTACTION_MESSAGE;
}

struct ModuleThread::Calls {
  static ModuleThread& Of(ExtThreadCtx* thread) { return *static_cast<ModuleThread*>(thread); }

  static std::int32_t AddBufToFile(ExtThreadCtx* thread, const void* rows, std::int64_t bytes) {
    ModuleThread& self = Of(thread);
    return Code([&] { return self.added.Add(self.request.CheckRows(rows, bytes), rows, bytes); });
  }

  template <typename Record>
  static void Release(Record* record) {
    if (record) record->thread->records.erase(record);
  }
  static void ReleaseRow(ExtRow* row) {
    if (row) Of(row->threadCtx).records.erase(row);
  }

  template <typename Record>
  static Record* Keep(ModuleThread& thread, Record* older, Record made) {
    if (older) return *older = std::move(made), older;
    const auto record = std::make_shared<Record>(std::move(made));
    thread.records.emplace(record.get(), record);
    return record.get();
  }

  // Opens an object and returns a record for it. The record is null if there is nothing more to open.
  template <typename Opened, typename Record, typename Step>
  static Record* Open(ModuleThread& thread, Record* older, std::int32_t* status, Step step) {
    Record* record = nullptr;
    *status = Code([&]() -> Status {
      std::unique_ptr<Opened> opened;
      RETURN_IF_FAILED(step(opened));
      if (opened) record = Keep(thread, older, Record{&thread, std::move(opened)});
      return {};
    });
    if (!record) Release(older);
    return record;
  }

  static ExtPartitionIterator* GetPartitionIterator(ExtThreadCtx* thread, ExtPartitionIterator* older,
                                                    std::int32_t* status) {
    ModuleThread& self = Of(thread);
    const auto open = [&](auto& opened) { return self.request.OpenPartitions(self.rows, opened); };
    return Open<PartitionSupply>(self, older, status, open);
  }
  static ExtPartition* GetNextPartition(ExtPartitionIterator* partitions, ExtPartition* older,
                                        std::int32_t* status) {
    const auto next = [&](auto& opened) { return partitions->content->Next(opened); };
    return Open<PartitionRows>(*partitions->thread, older, status, next);
  }
  static ExtRowIterator* GetRawRowIterator(ExtThreadCtx* thread, ExtRowIterator* older,
                                           std::int32_t* status) {
    ModuleThread& self = Of(thread);
    return Open<RowSupply>(self, older, status, [&](auto& opened) { return self.rows.Open(opened); });
  }
  static ExtRowIterator* GetRowIterator(ExtPartition* partition, ExtRowIterator* older,
                                        std::int32_t* status) {
    const auto open = [&](auto& opened) { return partition->content->Open(opened); };
    return Open<RowSupply>(*partition->thread, older, status, open);
  }

  // Usually the next row is adjacent to the current one, which takes only a few instructions.
  static ExtRow* GetNextRow(ExtRowIterator* rows, ExtRow* older, std::int32_t* status) {
    RowCursor& cursor = rows->content;
    if (!older || !cursor.Step()) return OpenNextRow(rows, older, status);
    *status = 0;
    older->iterator = rows;
    older->rowPointer = cursor.Row();
    older->computedPointer = cursor.Computed();
    return older;
  }
  [[gnu::noinline]] static ExtRow* OpenNextRow(ExtRowIterator* rows, ExtRow* older, std::int32_t* status) {
    RowCursor& cursor = rows->content;
    if (!cursor.Next()) {
      *status = static_cast<std::int32_t>(cursor.Outcome().Code());
      ReleaseRow(older);
      return nullptr;
    }
    *status = 0;
    if (!older) {
      *status = Code([&] {
        ExtRowRecord row{};
        row.offsets = rows->thread->request.offsets.data();
        older = Keep<ExtRowRecord>(*rows->thread, nullptr, row);
        return Status();
      });
      if (!older) return nullptr;
    }
    *older = {rows->thread, rows, cursor.Row(), cursor.Computed()};
    return older;
  }

  static std::int32_t Seek(ExtRowIterator* rows, std::int32_t position) {
    return Code([&] { return position == 0 ? rows->content.Restart() : QJ_E_SERVICE_REFUSED; });
  }
  static ExtRowLocation* GetRowLocation(ExtRowIterator* rows, ExtRowLocation* older, std::int32_t* status) {
    *status =
        Code([&] { return older = Keep(*rows->thread, older, ExtRowLocation{rows->thread}), Status(); });
    return older;
  }

  static const char* PlaceOf(const ExtRow* row, std::int32_t variable) {
    const std::int64_t offset = static_cast<const ExtRowRecord*>(row)->offsets[variable];
    return offset >= 0 ? row->rowPointer + offset : row->computedPointer - 8 * (offset + 1);
  }
  static double GetNumericValue(const ExtRow* row, std::int32_t variable) {
    double value;
    std::memcpy(&value, PlaceOf(row, variable), sizeof value);
    return value;
  }
  static double GetSafeNumericValue(const ExtRow* row, std::int32_t variable, double missing) {
    const double value = GetNumericValue(row, variable);
    return IsMissing(value) ? missing : value;
  }

  static std::int32_t LoadFormat(ExtThreadCtx* thread, const QJChar* name, std::int64_t length,
                                 ExtFormat** format) {
    *format = nullptr;
    return Code([&] {
      const TextView text(name, static_cast<std::size_t>(std::max<std::int64_t>(length, 0)));
      return Of(thread).FindFormat(text, *format);
    });
  }
  static std::int32_t CheckFormatCompat(ExtThreadCtx* thread, const ExtColumn* column, const QJChar* name,
                                        std::int64_t length, const ExtFormat* format) {
    return Code([&]() -> Status {
      const TextView text(name, static_cast<std::size_t>(std::max<std::int64_t>(length, 0)));
      const Format* const found = format ? static_cast<const LoadedFormat*>(format)->format.get() : nullptr;
      const TextView columnName(column->name, static_cast<std::size_t>(column->nameLength));
      ModuleContext& request = Of(thread).request;
      const auto journal = request.host.CreateJournal("formats");
      const Status status =
          zolt::CheckFormatCompat(journal.get(), found, text, column->type == qjVar::kNumeric, columnName);
      return status.Ok() ? status : request.Fail(status, journal->Lines().front().text);
    });
  }
};

ModuleThread::ModuleThread(ModuleContext& itsRequest, ModuleRows& itsRows, std::uint64_t itsFlags,
                           std::int32_t index, std::int32_t count)
    : ExtThreadCtx{},
      request(itsRequest),
      rows(itsRows),
      memory(request.host.CreatePool("external")),
      added([this](std::span<const std::byte> some) { return rows.Add(some); }) {
  extCtx = &request;
  ExtThreadCtx::pool = memory.get();
  ExtThreadCtx::flags = itsFlags;
  ExtThreadCtx::AddBufToFile = Calls::AddBufToFile;
  ExtThreadCtx::LoadFormat = Calls::LoadFormat;
  ExtThreadCtx::GetPartitionIterator = Calls::GetPartitionIterator;
  ExtThreadCtx::GetRawRowIterator = Calls::GetRawRowIterator;
  ExtThreadCtx::GetNextPartition = Calls::GetNextPartition;
  ExtThreadCtx::ReleasePartitionIterator = Calls::Release<ExtPartitionIterator>;
  ExtThreadCtx::GetRowIterator = Calls::GetRowIterator;
  ExtThreadCtx::ReleasePartition = Calls::Release<ExtPartition>;
  ExtThreadCtx::GetNextRow = Calls::GetNextRow;
  ExtThreadCtx::Seek = Calls::Seek;
  ExtThreadCtx::GetRowLocation = Calls::GetRowLocation;
  ExtThreadCtx::ReleaseRowIterator = Calls::Release<ExtRowIterator>;
  ExtThreadCtx::ReleaseRowLocation = Calls::Release<ExtRowLocation>;
  ExtThreadCtx::GetNumericValue = Calls::GetNumericValue;
  ExtThreadCtx::GetSafeNumericValue = Calls::GetSafeNumericValue;
  ExtThreadCtx::GetCharacterValue = Calls::PlaceOf;
  ExtThreadCtx::ReleaseRow = Calls::ReleaseRow;
  ExtThreadCtx::CheckFormatCompat = Calls::CheckFormatCompat;
  threadCount = count;
  threadIndex = index;
}

Status ModuleThread::FindFormat(TextView text, ExtFormat*& format) {
  const ModuleContext::RequestInfo& query = request.query;
  if (!formatter) {
    formatter.emplace(*query.encoding);
    for (const Text& catalog : query.formatCatalogs) formatter->AddFormatCatalog(catalog);
  }
  const auto parts = StripFormat(text, true);
  if (!parts) return ZOLT_E_UNKNOWN_FORMAT;
  auto loaded = std::make_shared<LoadedFormat>();
  loaded->format = formatter->GetFormat(parts->name, parts->decimals);
  if (!loaded->format) return ZOLT_E_UNKNOWN_FORMAT;
  loaded->formatter = &*formatter;
  loaded->encoding = query.encoding;
  loaded->name = parts->name;
  loaded->decimalsOfFormat = loaded->decimals = parts->decimals;
  loaded->width = parts->width;
  loaded->kind = loaded->format->IsNumeric() ? 1 : 2;
  loaded->outputKind = 1;
  loaded->ApplyFormat = ApplyFormat;
  format = loaded.get();
  records.emplace(format, std::move(loaded));
  return {};
}

Status ModuleThread::Run(ExtRun* run) {
  const std::int32_t returned = run(this);
  records.clear();
  const Status status = request.FinalStatus(returned);
  return status.Failed() ? status : added.Flush();
}

}  // namespace zolt
