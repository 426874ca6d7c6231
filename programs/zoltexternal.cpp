// Runs modules for a server in a separate process. The server starts it with the folder of the modules, sends
// commands to its standard input, and connects to it over local sockets. With the name of a module, it only
// tries whether that can be loaded.
#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <list>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "engines/external/columns.h"
#include "engines/external/message_connection.h"
#include "engines/external/module_context.h"
#include "engines/external/module_file.h"
#include "programs/hosting.h"
#include "request/instance.h"
#include "runtime/process/secret_listener.h"

namespace zolt {
namespace {

// State that all requests of this process share.
struct ProcessState {
  QJHandle& host;
  const std::filesystem::path folder;
  ProcessSecret secret{};
  ModuleState moduleState{};
};

// A connection over which this process sends requests to the server.
class ServerConnection {
 public:
  explicit ServerConnection(std::unique_ptr<QJSocket> socket) : line(std::move(socket)) {}

  // The reply consists of a record and the data that `read` reads.
  template <typename Answer, typename Read>
  Status Ask(ModuleRequest query, std::span<const std::byte> data, Answer& answer, Read read) {
    query.head.length = static_cast<std::int32_t>(sizeof query + data.size());
    const std::lock_guard guard(asking);
    return Attempt([&]() -> Status {
      RETURN_IF_FAILED(line.Write(query));
      RETURN_IF_FAILED(line.Write(data));
      RETURN_IF_FAILED(line.Read(std::as_writable_bytes(std::span(&answer, 1))));
      RETURN_IF_FAILED(read());
      return Status(answer.status);
    });
  }
  template <typename Answer>
  Status Ask(const ModuleRequest& query, Answer& answer, std::span<const std::byte> data = {}) {
    return Ask(query, data, answer, [] { return Status(); });
  }
  Status Do(std::int32_t code, Handle of, Handle other = 0, std::span<const std::byte> data = {}) {
    ModuleReply answer;
    return Ask(ModuleRequest{{0, code}, of, other}, answer, data);
  }

  MessageConnection line;

 private:
  std::mutex asking;
};

// Handle of an object of the server, which is released with this object.
class ServerObject {
 public:
  ServerObject(ServerConnection& itsServer, Handle itsHandle, std::int32_t release)
      : server(itsServer), handle(itsHandle), releaseCode(release) {}
  ~ServerObject() {
    if (handle != 0) (void)server.Do(releaseCode, handle);
  }
  ServerObject(const ServerObject&) = delete;
  ServerObject& operator=(const ServerObject&) = delete;

  // Opens an object that belongs to this one. The handle is 0 if there is none.
  Status Open(std::int32_t code, Handle& opened) const { return Open(server, code, handle, opened); }
  static Status Open(ServerConnection& server, std::int32_t code, Handle of, Handle& opened) {
    HandleReply answer;
    const Status status = server.Ask(ModuleRequest{{0, code}, of, 0}, answer);
    opened = status.Ok() ? answer.record : 0;
    return status;
  }

  ServerConnection& server;
  Handle handle;

 private:
  const std::int32_t releaseCode;
};

// Lengths of the stored and the computed columns of a row.
struct RowForm {
  std::size_t storedBytes, computedBytes;
  std::size_t Length() const { return storedBytes + computedBytes; }
};

// Rows of a thread or a partition, which the server sends in batches.
class RemoteRows final : public RowSupply {
 public:
  RemoteRows(ServerConnection& server, Handle handle, const RowForm& itsForm)
      : rows(server, handle, message::releaseRowIterator),
        row(server, 0, message::releaseRow),
        form(itsForm) {}

  Status Next(ModuleRowBatch& next) override {
    if (isOver) return {};
    RowsReply answer;
    std::size_t length = 0;
    const auto read = [&] {
      length = static_cast<std::size_t>(answer.count) * form.Length();
      if (bytes.size() < length) bytes.resize(length);
      return rows.server.line.Read(std::span(bytes).first(length));
    };
    RETURN_IF_FAILED(
        rows.server.Ask(ModuleRequest{{0, message::getNextRows}, rows.handle, row.handle}, {}, answer, read));
    row.handle = answer.row;
    isOver = answer.row == 0;
    const char* const first = reinterpret_cast<const char*>(bytes.data());
    next = {static_cast<std::size_t>(answer.count),
            first,
            form.Length(),
            first + form.storedBytes,
            form.Length(),
            nullptr};
    return {};
  }
  Status Restart() override {
    isOver = false;
    return rows.server.Do(message::seek, rows.handle);
  }

 private:
  const ServerObject rows;
  ServerObject row;  // handle of the last row
  const RowForm form;
  std::vector<std::byte> bytes;
  bool isOver = false;
};

// A partition whose rows the server sends.
class RemotePartition final : public PartitionRows {
 public:
  RemotePartition(ServerConnection& server, Handle handle, const RowForm& itsForm)
      : partition(server, handle, message::releasePartition), form(itsForm) {}
  Status Open(std::unique_ptr<RowSupply>& rows) override {
    Handle opened;
    RETURN_IF_FAILED(partition.Open(message::getRowIterator, opened));
    rows = std::make_unique<RemoteRows>(partition.server, opened, form);
    return {};
  }

 private:
  const ServerObject partition;
  const RowForm form;
};

// The partitions of a thread.
class RemotePartitions final : public PartitionSupply {
 public:
  RemotePartitions(ServerConnection& server, Handle handle, const RowForm& itsForm)
      : partitions(server, handle, message::releasePartitionIterator), form(itsForm) {}
  Status Next(std::unique_ptr<PartitionRows>& partition) override {
    Handle opened;
    RETURN_IF_FAILED(partitions.Open(message::getNextPartition, opened));
    if (opened != 0) partition = std::make_unique<RemotePartition>(partitions.server, opened, form);
    return {};
  }

 private:
  const ServerObject partitions;
  const RowForm form;
};

// Access of a thread of the module to its rows and to the new table, over the connection to the server.
class RemoteThread final : public ModuleRows {
 public:
  RemoteThread(ServerConnection& itsServer, Handle itsHandle, const RowForm& itsForm)
      : server(itsServer), handle(itsHandle), form(itsForm) {}

  Status Open(std::unique_ptr<RowSupply>& rows) override {
    Handle opened;
    RETURN_IF_FAILED(ServerObject::Open(server, message::getRawRowIterator, handle, opened));
    rows = std::make_unique<RemoteRows>(server, opened, form);
    return {};
  }
  Status Open(std::unique_ptr<PartitionSupply>& partitions) override {
    Handle opened;
    RETURN_IF_FAILED(ServerObject::Open(server, message::getPartitionIterator, handle, opened));
    partitions = std::make_unique<RemotePartitions>(server, opened, form);
    return {};
  }
  Status Add(std::span<const std::byte> rows) override {
    return server.Do(message::addBufToFile, handle, 0, rows);
  }

 private:
  ServerConnection& server;
  const Handle handle;
  const RowForm form;
};

// Context of a request for the functions of the module.
class RemoteContext final : public ModuleContext {
 public:
  RemoteContext(ProcessState& process, RequestInfo asked, const InitProcess& init)
      : ModuleContext(process.host, process.moduleState, std::move(asked)), handle(init.request) {
    processRole = init.processRole;
    workerCount = init.workerCount;
    rank = init.rank;
  }

  // While this object exists, requests of any thread of the module are sent over this connection.
  class CurrentConnection {
   public:
    CurrentConnection(RemoteContext& itsContext, ServerConnection& server) : context(itsContext) {
      const std::lock_guard guard(context.lock);
      place = context.servers.insert(context.servers.end(), &server);
    }
    ~CurrentConnection() {
      const std::lock_guard guard(context.lock);
      context.servers.erase(place);
    }
    CurrentConnection(const CurrentConnection&) = delete;
    CurrentConnection& operator=(const CurrentConnection&) = delete;

   private:
    RemoteContext& context;
    std::list<ServerConnection*>::iterator place;
  };

  // The message for the client; returned once.
  Text TakeMessage() {
    const std::lock_guard guard(lock);
    return std::exchange(moduleMessage, {});
  }

 private:
  Status Add(std::span<const std::byte> some) override {
    const std::lock_guard guard(lock);
    if (servers.empty()) return QJ_E_SERVICE_REFUSED;
    return servers.back()->Do(message::addBufToFile, 0, handle, some);
  }
  void ReportMessage(Status, const Text& text) override {
    const std::lock_guard guard(lock);
    moduleMessage = text;
  }

  const Handle handle;
  std::mutex lock;
  std::list<ServerConnection*> servers;
  Text moduleMessage;
};

// One request of the server.
class Job {
 public:
  Job(ProcessState& itsProcess, std::unique_ptr<QJSocket> socket)
      : process(itsProcess), server(std::move(socket)) {}
  ~Job() { WaitForThreads(); }

  Status Run() {
    RETURN_IF_FAILED(Begin());
    for (Message order;;) {
      RETURN_IF_FAILED(server.line.Read(order));
      if (order.head.code == message::termProcess) return End();
      RunThread run;
      if (order.head.code != run.head.code || !order.Read(run)) return QJ_E_SERVICE_REFUSED;
      RETURN_IF_FAILED(StartThread(run));
    }
  }

 private:
  Status Begin() {
    Message order;
    RETURN_IF_FAILED(server.line.Read(order));
    if (order.head.code != init.head.code || !order.Read(init)) return QJ_E_SERVICE_REFUSED;
    form = {static_cast<std::size_t>(init.rowBytes), static_cast<std::size_t>(init.computedValues) * 8};
    Text module;
    std::vector<std::byte> code;
    RETURN_IF_FAILED(ReadQuery(module, code));
    Status status = entries.Load(process.host, code, process.folder / ToUtf8(module));
    if (status.Ok()) status = context->FinalStatus(entries.init(&*context, &process.host));
    std::span<const ExtColumn> declared;
    if (status.Ok()) status = ReadDeclaredColumns(*context, declared);
    return status.Ok() ? Declare(declared) : Answer<FailureReply>(server.line, status);
  }

  Status ReadQuery(Text& module, std::vector<std::byte>& code) {
    ModuleContext::RequestInfo query{.encoding = CreateTranscoder(init.tableEncoding),
                                     .session = CreateTranscoder(init.sessionEncoding),
                                     .locale = LocaleOf(FieldText(init.locale))};
    if (!query.encoding || !query.session) return QJ_E_SERVICE_REFUSED;
    MessageConnection& line = server.line;
    RETURN_IF_FAILED(line.Read(module, init.moduleChars));
    RETURN_IF_FAILED(line.Read(code, init.moduleBytes));
    RETURN_IF_FAILED(line.Read(query.tableName, init.tableNameChars));
    RETURN_IF_FAILED(line.Read(query.formatCatalogs.emplace_back(), init.catalogChars));
    RETURN_IF_FAILED(line.Read(query.argument, init.argumentChars));
    RETURN_IF_FAILED(line.Read(query.columns, init.columnCount));
    RETURN_IF_FAILED(line.Read(columnTexts, init.columnTextBytes / std::int64_t{sizeof(QJChar)}));
    RETURN_IF_FAILED(AssignTexts(query.columns, columnTexts));
    context.emplace(process, std::move(query), init);
    return {};
  }
  static Locale LocaleOf(TextView name) {
    const std::optional<Locale> found = CreateLocale(name);
    return found ? *found : *CreateLocale(U"en_US");
  }

  Status Declare(std::span<const ExtColumn> columns) {
    constexpr std::size_t kBatch = std::size_t{1} << 20;
    context->TakeRows(context->outputRecordLength);
    const Text texts = JoinTexts(columns);
    InitReply reply;
    reply.columnCount = context->declaredCount;
    reply.columnTextBytes = static_cast<std::int32_t>(texts.size() * sizeof(QJChar));
    reply.recordLength = context->outputRecordLength;
    reply.batchSize = static_cast<std::int32_t>(std::max(kBatch, sizeof(RowsReply) + form.Length()));
    RETURN_IF_FAILED(server.line.Write(reply));
    RETURN_IF_FAILED(server.line.Write(std::as_bytes(columns)));
    return server.line.Write(std::as_bytes(std::span(texts)));
  }

  template <typename Reply>
  Status Answer(MessageConnection& line, Status status) {
    const Text text = context->TakeMessage();
    Reply reply;
    reply.head.length += static_cast<std::int32_t>(text.size() * sizeof(QJChar));
    reply.status = status.Code();
    reply.textChars = static_cast<std::int32_t>(text.size());
    RETURN_IF_FAILED(line.Write(reply));
    return line.Write(std::as_bytes(std::span(text)));
  }

  Status StartThread(const RunThread& order) {
    auto socket = QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(init.port));
    if (!socket) return Answer<FailureReply>(server.line, ZOLT_E_CLIENT_IO);
    auto own = std::make_shared<ServerConnection>(std::move(socket));
    RETURN_IF_FAILED(own->line.Write(process.secret));
    threads.emplace_back([this, order, own] { (void)Attempt([&] { return RunIn(*own, order); }); });
    return server.line.Write(RunReply());  // messages are sent when the thread ends
  }

  Status RunIn(ServerConnection& own, const RunThread& order) {
    Status status;
    {
      const RemoteContext::CurrentConnection current(*context, own);
      RemoteThread rows(own, order.thread, form);
      ModuleThread thread(*context, rows, static_cast<std::uint32_t>(order.flags), order.threadIndex,
                          order.threadCount);
      status = thread.Run(entries.run);
    }
    return Answer<RunReply>(own.line, status);
  }

  Status End() {
    WaitForThreads();
    Status status;
    if (entries.term) {
      const RemoteContext::CurrentConnection current(*context, server);
      status = context->FinalStatus(entries.term(&*context));
    }
    return Answer<TermReply>(server.line, status);
  }

  void WaitForThreads() {
    for (std::thread& thread : threads) thread.join();
    threads.clear();
  }

  ProcessState& process;
  ServerConnection server;
  InitProcess init;
  RowForm form{};
  Text columnTexts;
  ModuleEntries entries;  // must outlive the context
  std::optional<RemoteContext> context;
  std::vector<std::thread> threads;
};

[[noreturn]] void ServeConnections(ProcessState& process, QJListener& listener) {
  constexpr Milliseconds kLongWait{60'000};
  for (SecretListener door(listener, process.secret);;) {
    std::unique_ptr<QJSocket> socket = door.AcceptExpected(kLongWait);
    if (!socket) continue;
    std::thread([&process, socket = std::move(socket)]() mutable {
      (void)Attempt([&] { return Job(process, std::move(socket)).Run(); });
    }).detach();
  }
}

// Returns when the server stops this process or has ended.
void ObeyOrders(QJSocket& server) {
  std::int64_t order;
  const auto bytes = std::as_writable_bytes(std::span(&order, 1));
  while (server.ReadExactly(bytes).status.Ok() && server.WriteAll(bytes).status.Ok()) {
    if (order == static_cast<std::int64_t>(ProcessOrder::Stop)) return;
  }
}

// Redirects stdout, so that output of modules isn't taken for replies.
int TakeStream() {
  const int stream = fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3);
  dup2(STDERR_FILENO, STDOUT_FILENO);
  dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO);
  return stream;
}

// Receives the code of a module, loads it on a thread like those of the server, and unloads it. Replies only
// if that succeeds.
int Try(const std::filesystem::path& file) {
  PrepareProcess();
  QJSocket server(TakeStream());
  std::vector<std::byte> code, part(std::size_t{1} << 20);
  for (Transfer read; (read = server.Read(part)).moved > 0;) {
    code.insert(code.end(), part.begin(), part.begin() + static_cast<std::ptrdiff_t>(read.moved));
  }
  const auto host = CreateHostHandle();
  Exported_QJHandle = host.get();
  std::thread([&] {
    const Status status = Attempt([&] {
      host->Trap([&] { LoadModule(*host, code, file); });
      return Status();
    });
    if (status.Ok()) (void)server.WriteAll(std::array{std::byte()});
    _exit(0);  // after a fault, other threads may wait forever
  }).join();
  return 0;
}

int Serve(const char* folder) {
  QJSocket server(TakeStream());
  const auto host = CreateHostHandle();
  Exported_QJHandle = host.get();
  ProcessState process{*host, folder};
  StartMessage start;
  std::unique_ptr<QJListener> listener;
  const bool isReady = server.ReadExactly(std::as_writable_bytes(std::span(&start, 1))).status.Ok() &&
                       server.ReadExactly(process.secret).status.Ok() &&
                       QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok();
  if (!isReady) return 1;
  const std::int32_t port = listener->Port();
  std::thread([&] { ServeConnections(process, *listener); }).detach();
  (void)server.WriteAll(std::as_bytes(std::span(&port, 1)));
  ObeyOrders(server);
  _exit(0);  // even if modules are still running
}

}  // namespace
}  // namespace zolt

int main(int argc, char** argv) {
  if (argc == 3) return zolt::Try(std::filesystem::path(argv[1]) / argv[2]);
  if (argc != 2) {
    std::fputs("This program is started by a server, with the folder of its modules.\n", stderr);
    return 2;
  }
  return zolt::Serve(argv[1]);
}
