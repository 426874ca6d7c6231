#include "server/launch.h"

#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

#include "client/files.h"
#include "host/api/descriptors.h"
#include "request/records.h"
#include "request/source_keys.h"
#include "request/tables.h"
#include "runtime/process/agree.h"
#include "server/captain.h"
#include "server/version.h"

namespace zolt {
namespace {

template <typename Name, typename Character>
Name Named(std::basic_string_view<Character> text) {
  Name record{};
  record.length = FillField(record.name, text);
  return record;
}

// Whether no command follows: the server ends, or continues without the program that has launched it.
bool IsFinal(std::int32_t code) {
  return code == launch::leave || code == launch::serve || code == launch::stop;
}

// While this object exists, signals end the process immediately.
class OpenToSignals {
 public:
  OpenToSignals() {
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, &before);
  }
  ~OpenToSignals() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
  OpenToSignals(const OpenToSignals&) = delete;
  OpenToSignals& operator=(const OpenToSignals&) = delete;

 private:
  sigset_t before;
};

}  // namespace

const Launch::Query Launch::kQueries[] = {
    {launch::journalLevel, &Launch::SendLevel, false},
    {launch::processCount, &Launch::SendProcessCount, false},
    {launch::machines, &Launch::SendMachines, false},
    {launch::messages, &Launch::SendMessages, false},
    {launch::hasTwinProcessors, &Launch::SendHyperthreading, false},
    {launch::version, &Launch::SendVersion, false},
    {launch::serve, &Launch::Confirm, false},
    {launch::stop, &Launch::Confirm, false},
    {launch::load, &Launch::Load, true},
    {launch::keyFile, &Launch::SendKeyFile, true},
    {launch::start, &Launch::SendStart, true},
    {launch::ports, &Launch::SendPorts, true},
};

const Launch::Query* Launch::FindQuery(std::int32_t code) {
  const auto* const found = std::ranges::find(kQueries, code, &Query::code);
  return found == std::end(kQueries) ? nullptr : found;
}

// The server's threads use the other members.
Launch::~Launch() { server.reset(); }

void Launch::HangUp::operator()() const noexcept { ::shutdown(descriptor, SHUT_RD); }

Status Launch::Connect(const std::string& socket) {
  launcher = fd_client_connect(socket);
  // Nothing else should connect there, even if the other program is killed.
  if (std::error_code error; std::filesystem::is_socket(socket, error)) unlink(socket.c_str());
  if (!launcher || PeerUser(launcher) != geteuid()) return ZOLT_E_CONNECT_FAILED;
  channel = SocketOf(launcher);
  return {};
}

bool Launch::ManageInformation(const std::string& socket) {
  const OpenToSignals waiting;  // there is nothing to clean up yet
  Communicator& world = grid.World();
  machines = GatherOverGrid(world, Named<MachineName>(std::string_view(grid.ProcessorName())));
  connectStatus = Agreed(world, [&] { return IsGeneral() ? Connect(socket) : Status(); });
  return connectStatus.Failed() || IsNeeded();  // Start reports the failure
}

bool Launch::IsNeeded() {
  Communicator& world = grid.World();
  for (;;) {
    std::string command = IsGeneral() ? ReadCommand() : "";
    BroadcastWhole(world, world.Size() - 1, command);
    if (command.empty()) return false;
    std::int32_t code;
    std::memcpy(&code, command.data(), sizeof code);
    const Setting* const setting = FindSetting(settings, code);
    if (!setting) return true;
    Apply(*setting, std::string_view(command).substr(sizeof code), settings);
    if (IsGeneral()) Acknowledge(code);
  }
}

// Returns the next command that concerns all processes: a setting with its values, or the code of a query
// that needs the server. Answers other queries itself. Returns an empty text if the server isn't needed any
// more.
std::string Launch::ReadCommand() {
  while (Read(pending)) {
    std::string command(reinterpret_cast<const char*>(&pending), sizeof pending);
    if (const Setting* const setting = FindSetting(settings, pending)) {
      return ReadValues(*setting, command) ? command : "";
    }
    const Query* const query = FindQuery(pending);
    if (pending == launch::action || (query && query->isForServer)) return command;
    if (query) (this->*query->answer)();
    if (IsFinal(pending)) break;
  }
  return "";
}

bool Launch::ReadValues(const Setting& setting, std::string& sent) {
  constexpr std::int32_t kMost = 1 << 20;  // bytes, characters or names
  const auto take = [&](std::size_t bytes) {
    const std::size_t have = sent.size();
    sent.resize(have + bytes);
    return Read(std::as_writable_bytes(std::span(sent).subspan(have)));
  };
  for (const char kind : setting.values) {
    std::size_t width = kind == 'l' ? 8 : 4;
    std::int32_t count = kind == 'p' ? grid.World().Size() : 1;
    if (kind == 't' || kind == 'u' || kind == 'n') {
      if (!take(sizeof count)) return false;
      std::memcpy(&count, sent.data() + sent.size() - sizeof count, sizeof count);
      if (count < 0 || count > kMost) return false;
      width = kind == 't' ? 1 : kind == 'u' ? sizeof(QJChar) : sizeof(KeyFileName);
    }
    if (!take(width * static_cast<std::size_t>(count))) return false;
  }
  return true;
}

// Only some settings have a reply.
void Launch::Acknowledge(std::int32_t code) {
  Status status;
  if (code == launch::attach) {
    status = ZOLT_E_ACTION_NOT_APPLICABLE;  // the program is connected to this server already
  } else if (code != launch::logFolder) {
    return;
  } else if (const Text folder = LogFile(host, settings.options.log, {}).Folder();
             folder.empty() || access(ToUtf8(folder + U'/').c_str(), W_OK | X_OK) != 0) {
    status = ZOLT_E_LOG_FOLDER;
  }
  Write(status.Ok() ? 0u : host.Journal().Report(status).Code());
}

Status Launch::Start() {
  if (connectStatus.Failed())
    return IsGeneral() ? host.Journal().Report(StatusLevel::Error, connectStatus) : connectStatus;
  for (;;) {
    const Status status = StartServer();
    // Without a thread, only this process has failed.
    if (status.Ok() || status == ZOLT_E_THREAD_START) return status;
    server.reset();
    // The other program can ask for the reason, and try again with other settings.
    const OpenToSignals waiting;
    if (!IsNeeded()) return status;
  }
}

Status Launch::StartServer() {
  if (!IsGeneral()) {
    server = std::make_unique<Captain>(host, grid, settings.options);
    return server->Start();
  }
  auto mine = std::make_unique<Server>(host, grid, settings.options);
  general = mine.get();
  server = std::move(mine);
  if (const Status status = server->Start(); status.Failed()) {
    // Instead of the reply for which the server was started.
    if (pending == launch::action) {
      Write(std::int16_t{0});
    } else {
      Write(status.Code());
    }
    return status;
  }
  hangUp.emplace(general->Instance().end.reading.get_token(), HangUp{launcher.Number()});
  return general->AddClientSource([this] { return NextClient(); })
             ? Status()
             : host.Journal().Report(ZOLT_E_THREAD_START);
}

// Executes commands of the other program until it sends a request. Returns null when the other program has
// gone or has decided whether the server continues.
std::shared_ptr<QJSocket> Launch::NextClient() {
  bool isToServe = false;
  for (std::int32_t code = std::exchange(pending, 0); code != 0 || Read(code); code = 0) {
    if (code == launch::action) {
      if (auto connection = TakeAction()) return connection;
      continue;  // if the other program has gone the next read fails
    }
    isToServe = code == launch::serve && isStarted;
    if (!Answer(code) || IsFinal(code)) break;
  }
  if (!isToServe) Stop();
  general->CloseClientSource();
  channel->Shutdown();
  return nullptr;
}

bool Launch::Answer(std::int32_t code) {
  if (const Setting* const setting = FindSetting(settings, code)) {
    std::string sent;
    if (!ReadValues(*setting, sent)) return false;
    Apply(*setting, sent, settings);
    if (!setting->isForTables) {
      host.Journal().Message(StatusLevel::Warning,
                             U"The server has already started, so its options can't be changed.");
    }
    Acknowledge(code);
  } else if (const Query* const query = FindQuery(code)) {
    (this->*query->answer)();
  }
  return true;
}

void Launch::SendLevel() {
  for (const JournalLine& message : host.Journal().Lines()) highest = std::max(highest, message.level);
  Write(static_cast<std::int32_t>(highest));
}

void Launch::SendProcessCount() { Write(static_cast<std::int32_t>(machines.size())); }

void Launch::SendMachines() { WriteList(machines); }

void Launch::SendMessages() {
  for (const JournalLine& message : host.Journal().Drain()) {
    highest = std::max(highest, message.level);
    if (message.text.empty()) continue;
    Write(static_cast<std::int32_t>(message.text.size()));
    Write(static_cast<std::int32_t>(message.level));
    Write(std::as_bytes(std::span(message.text)));
  }
  Write(std::int32_t{0});
}

void Launch::SendHyperthreading() {
  std::int32_t areTwins = 0;
  std::ifstream("/sys/devices/system/cpu/smt/active") >> areTwins;
  Write(areTwins);
}

void Launch::Confirm() { Write(Status().Code()); }

void Launch::SendVersion() { Write(kServerVersion); }

// Loads the file like any other client.
void Launch::Load() {
  const LoadOptions options{.where = settings.where,
                            .withLevels = settings.withLevels,
                            .compress = settings.compress,
                            .label = settings.label,
                            .access = settings.TableAccess()};
  const bool isToLoad =
      settings.mode == LaunchSettings::kLoadsFile || settings.mode == LaunchSettings::kHandsOver;
  Status status;
  try {
    if (isToLoad && settings.tableFile.empty()) {
      // The launching program can't provide the rows.
      status = host.Journal().Report(ZOLT_E_ACTION_NOT_APPLICABLE);
    } else if (isToLoad) {
      loaded = AskLoad({.port = Port()}, settings.tableFile, settings.password, options,
                       settings.passwordKind, settings.tableName);
    }
  } catch (const RequestFailed& failure) {
    status = failure.reply.status;
    host.Journal().Message(failure.reply.level, failure.reply.message);
  } catch (const std::exception&) {
    status = ZOLT_E_CLIENT_IO;
  }
  Write(status.Code());
}

void Launch::SendKeyFile() {
  const TableList& tables = general->Instance().Data<LoadedTables>().list;
  SharedTable table;
  if (tables.Find(loaded, table).Failed()) {
    if (const std::vector<SharedTable> all = tables.All(); !all.empty()) table = all.front();
  }
  const SharedPublishedKeys keys = table ? KeysToRead(*table) : nullptr;
  const Text name = keys ? keys->Entries().front().name : Text();
  Write(static_cast<std::int32_t>(name.size()));
  Write(std::as_bytes(std::span(name)));
}

// Only the General has a key file.
void Launch::SendStart() {
  isStarted = true;
  std::vector<KeyFileName> files(machines.size());
  files.back() = Named<KeyFileName>(TextView(general->Instance().protection.front().name));
  Write(Status().Code());
  WriteList(files);
}

void Launch::SendPorts() {
  std::vector<std::int32_t> ports(machines.size());
  ports.back() = Port();
  WriteList(ports);
}

// Sends one end of a new connection for the request to the other program. If this process has too many open
// files, sends the message without a connection.
std::shared_ptr<QJSocket> Launch::TakeAction() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
    Write(std::int16_t{0});
    return nullptr;
  }
  const Descriptor client(ends[0]);
  auto connection = std::make_shared<QJSocket>(ends[1]);
  return send_fd(launcher, client) ? std::move(connection) : nullptr;
}

}  // namespace zolt
