// A module in a separate process, which may crash, hang or send invalid data.
#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "actions/external/module_server.h"
#include "actions/external/processes.h"
#include "request/columns.h"
#include "request/tables.h"
#include "runtime/process/secret_listener.h"
#include "tables/columns/format_catalogs.h"

namespace zolt {
namespace {

// Size of the computed values of each row.
std::size_t ComputedLength(const VisibleTable& visible) {
  const ComputedColumns* const computed =
      visible.computed ? visible.computed.get() : visible.table->computed.get();
  return computed ? computed->RowLength() : 0;
}

template <typename Container>
std::int32_t Count(const Container& part) {
  return static_cast<std::int32_t>(part.size());
}

template <typename Container>
void AppendAll(std::vector<std::byte>& message, const Container& part) {
  const auto bytes = std::as_bytes(std::span(part));
  message.insert(message.end(), bytes.begin(), bytes.end());
}

class ModuleInProcess final : public RemoteModule {
 public:
  ModuleInProcess(RequestContext& request, const ExternalQuery& requested, const TemporaryTable& newTable,
                  ModuleProcess& itsProcess)
      : ccx(request),
        module(requested.module),
        code(requested.code),
        process(itsProcess),
        served{{ccx, requested, newTable}},
        columns(served.context.query.columns),
        packing(columns, requested.form.Length(ccx.visible.file->RowLength()), ComputedLength(ccx.visible)) {}

  Status Begin(DeclaredTable& declared) override {
    RETURN_IF_FAILED(QJListener::Listen(0, QJListener::Reach::ThisHost, listener));
    secretListener.emplace(*listener, process.Secret());
    std::vector<std::byte> order;
    if (process.IsProgram()) {
      if (!process.Invite(listener->Port())) return GiveUp(ZOLT_E_CLIENT_IO);
      RETURN_IF_FAILED(Communicate([&] { return Accept(connection); }));
    } else {
      std::unique_ptr<QJSocket> socket = process.Connect();
      if (!socket) return GiveUp(ZOLT_E_CLIENT_IO);
      connection.emplace(std::move(socket));
      AppendAll(order, process.Secret());
    }
    AppendInitMessage(order);
    Message last;
    RETURN_IF_FAILED(RunCommand(order, last));
    return ReadTable(last, declared);
  }

  Status Run(PoolThread& poolThread, RowsForModuleThread& rows) override {
    const Handle thread = ++served.lastHandle;
    std::optional<MessageConnection> own;
    RETURN_IF_FAILED(Start(poolThread, thread, own));
    Message last;
    ModuleServer server(served, *own, thread, rows, packing, batchSize);
    RETURN_IF_FAILED(Communicate([&] { return server.Serve(last); }));
    return ReadStatus<RunReply>(last);
  }

  Status End() override {
    if (!connection || !isSound) return {};
    Message last;
    RETURN_IF_FAILED(RunCommand(MessageHeader{sizeof(MessageHeader), message::termProcess}, last));
    return ReadStatus<TermReply>(last);
  }

  bool IsSound() const override { return isSound; }

 private:
  // Marks the process as unusable after such a failure.
  Status GiveUp(Status status) {
    isSound = false;
    if (status == ZOLT_E_CLIENT_IO) {
      return served.context.Fail(status, U"The process of the module \"" + module + U"\" has ended.");
    }
    if (status == QJ_E_SERVICE_REFUSED || status == ZOLT_E_EXTACTION_MESSAGE) {
      return served.context.Fail(
          status, U"The process of the module \"" + module + U"\" doesn't follow the protocol for modules.");
    }
    return status;
  }
  template <typename Step>
  Status Communicate(Step step) {
    const Status status = Attempt(step);
    return status.Ok() ? status : GiveUp(status);
  }

  // Sends an order on the connection of the request and serves the process until it is done.
  template <typename Command>
  Status RunCommand(const Command& command, Message& last) {
    return Communicate([&]() -> Status {
      RETURN_IF_FAILED(connection->Write(command));
      return ModuleServer(served, *connection).Serve(last);
    });
  }

  // Truncates a record to the part that the process supports.
  template <typename Record>
  std::span<const std::byte> Truncate(Record& record, std::size_t byPrograms) const {
    if (process.IsProgram()) record.head.length = static_cast<std::int32_t>(byPrograms);
    return std::as_bytes(std::span(&record, 1)).first(static_cast<std::size_t>(record.head.length));
  }

  void AppendInitMessage(std::vector<std::byte>& order) const {
    const ModuleContext::RequestInfo& query = served.context.query;
    const Text catalog = JoinCatalogs(query.formatCatalogs);
    const Text columnTexts = JoinTexts(columns);
    InitProcess init;
    init.argumentChars = Count(query.argument);
    init.columnCount = Count(columns);
    init.columnTextBytes = Count(std::as_bytes(std::span(columnTexts)));
    init.workerCount = served.context.workerCount;
    init.request = served.handle;
    init.rowBytes = static_cast<std::int64_t>(packing.StoredBytes());
    init.computedValues = static_cast<std::int64_t>(packing.ComputedBytes() / 8);
    FillField(init.locale, query.locale.Name());
    init.tableEncoding = query.encoding->Id();
    init.sessionEncoding = query.session->Id();
    init.processRole = static_cast<std::int32_t>(ccx.instance.role);
    init.rank = served.context.rank;
    init.catalogChars = Count(catalog);
    init.tableNameChars = Count(query.tableName);
    init.port = listener->Port();
    init.moduleChars = Count(module);
    init.moduleBytes = static_cast<std::int64_t>(code.size());
    AppendAll(order, Truncate(init, kInitOfProgram));
    if (!process.IsProgram()) {
      AppendAll(order, module);
      AppendAll(order, code);
    }
    AppendAll(order, query.tableName);
    AppendAll(order, catalog);
    AppendAll(order, query.argument);
    AppendAll(order, columns);
    AppendAll(order, columnTexts);
  }

  // Reads the columns of the new table from the reply.
  Status ReadTable(const Message& last, DeclaredTable& declared) {
    if (last.head.code == message::failure) return ReadFailure(last);
    InitReply reply;
    if (!ReadReply(last, reply)) return GiveUp(QJ_E_SERVICE_REFUSED);
    std::vector<ExtColumn> columnRecords;
    Text texts;
    const Status read = Communicate([&]() -> Status {
      RETURN_IF_FAILED(connection->Read(columnRecords, reply.columnCount));
      RETURN_IF_FAILED(connection->Read(texts, reply.columnTextBytes / std::int64_t{sizeof(QJChar)}));
      return AssignTexts(columnRecords, texts);
    });
    RETURN_IF_FAILED(read);
    RETURN_IF_FAILED(FinalStatus(0, last.DataAfter<InitReply>()));
    if (std::cmp_less(reply.batchSize, sizeof(RowsReply) + packing.Length()))
      return GiveUp(QJ_E_SERVICE_REFUSED);
    batchSize = static_cast<std::size_t>(reply.batchSize);
    RETURN_IF_FAILED(CheckForResults(ccx, static_cast<double>(batchSize)));
    declared.recordLength = reply.recordLength;
    served.context.TakeRows(declared.recordLength);
    return ReadColumns(columnRecords, declared.recordLength, declared.columns);
  }

  // Starts a thread in the process, with a connection of its own.
  Status Start(PoolThread& poolThread, Handle thread, std::optional<MessageConnection>& own) {
    std::unique_lock guard(startMutex, std::defer_lock);
    while (!guard.try_lock_for(kLookEvery))
      RETURN_IF_FAILED(Attempt([] { return CheckInterruption(), Status(); }));
    RunThread order;
    order.flags = static_cast<std::int32_t>(served.context.ThreadFlags());
    order.threadIndex = static_cast<std::int32_t>(poolThread.Index());
    order.thread = thread;
    order.threadCount = static_cast<std::int32_t>(poolThread.Count());
    Message last;
    RETURN_IF_FAILED(RunCommand(Truncate(order, kRunOfProgram), last));
    const Status runStatus = ReadStatus<RunReply>(last);
    // The thread has started, though another one may have failed meanwhile.
    RunReply reply;
    if (!ReadReply(last, reply) || reply.status != 0) return runStatus;
    return Communicate([&] { return Accept(own); });
  }

  Status Accept(std::optional<MessageConnection>& own) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds kMaxWait{30};
    for (const auto end = Clock::now() + kMaxWait; Clock::now() < end; CheckInterruption()) {
      std::unique_ptr<QJSocket> socket = secretListener->AcceptExpected(kLookEvery);
      if (!socket) continue;
      own.emplace(std::move(socket));
      return {};
    }
    return ZOLT_E_CLIENT_IO;
  }

  static bool IsText(std::span<const std::byte> bytes, std::int64_t characters) {
    return characters >= 0 && bytes.size() % sizeof(QJChar) == 0 &&
           std::cmp_equal(bytes.size() / sizeof(QJChar), characters);
  }

  template <typename Reply>
  static bool ReadReply(const Message& last, Reply& reply) {
    return last.head.code == reply.head.code && last.Read(reply) &&
           IsText(last.DataAfter<Reply>(), reply.textChars);
  }

  template <typename Reply>
  Status ReadStatus(const Message& last) {
    if (last.head.code == message::failure) return ReadFailure(last);
    Reply reply;
    if (!ReadReply(last, reply)) return GiveUp(ZOLT_E_EXTACTION_MESSAGE);
    return FinalStatus(reply.status, last.DataAfter<Reply>());
  }

  Status ReadFailure(const Message& last) {
    FailureReply reply;
    if (!last.Read(reply)) return GiveUp(QJ_E_SERVICE_REFUSED);
    const auto text = last.DataAfter<FailureReply>();
    if (reply.textChars < 0 || std::cmp_greater(reply.textChars, text.size() / sizeof(QJChar))) {
      return GiveUp(QJ_E_SERVICE_REFUSED);
    }
    const std::uint32_t status = reply.status != 0 ? reply.status : QJ_E_SERVICE_REFUSED.Code();
    return FinalStatus(status, text.first(static_cast<std::size_t>(reply.textChars) * sizeof(QJChar)));
  }

  // A text means an error even if the status is 0.
  Status FinalStatus(std::uint32_t status, std::span<const std::byte> text) {
    const Status reported = status != 0 ? Status(status) : ZOLT_E_EXTACTION_MESSAGE;
    if (!text.empty()) (void)served.context.Fail(reported, TextOf(text));
    return served.context.FinalStatus(static_cast<std::int32_t>(status));
  }

  static constexpr Milliseconds kLookEvery{100};

  RequestContext& ccx;
  const Text module;
  const std::vector<std::byte>& code;
  ModuleProcess& process;
  ServedRequest served;
  std::vector<ExtColumn> columns;  // in the rows that are sent to the process
  const PackedRows packing;
  std::unique_ptr<QJListener> listener;
  std::optional<SecretListener> secretListener;
  std::timed_mutex startMutex;  // serializes the start of threads
  std::optional<MessageConnection> connection;
  std::size_t batchSize = 0;
  std::atomic<bool> isSound = true;
};

}  // namespace

std::unique_ptr<RemoteModule> MakeRemoteModule(RequestContext& ccx, const ExternalQuery& query,
                                               const TemporaryTable& newTable, ModuleProcess& process) {
  return std::make_unique<ModuleInProcess>(ccx, query, newTable, process);
}

}  // namespace zolt
