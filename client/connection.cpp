#include "client/connection.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "client/launched_server.h"
#include "client/tables.h"
#include "host/api/descriptors.h"
#include "host/api/files.h"
#include "host/api/language.h"
#include "host/api/messages.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/snapshot.h"
#include "request/wire.h"
#include "runtime/process/keys.h"
#include "runtime/process/users.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

std::string PlaceOf(const ServerAddress& server) { return server.host + ":" + std::to_string(server.port); }

bool IsHere(const ServerAddress& server) {
  return server.host == ServerAddress().host || server.host == "localhost";
}

// Lets a client wait for a server that was started together with it. Returns false if it has had enough time.
bool AwaitStart(const ServerAddress& server, std::chrono::steady_clock::time_point begin) {
  constexpr Milliseconds kForStart{2'000}, kPause{20};
  if (!IsHere(server) || std::chrono::steady_clock::now() - begin > kForStart) return false;
  std::this_thread::sleep_for(kPause);
  return true;
}

std::unique_ptr<QJSocket> Open(const ServerAddress& server) {
  if (server.channel) return server.channel->Connect();
  const auto begin = std::chrono::steady_clock::now();
  do {
    if (auto socket = QJSocket::Connect(server.host, server.port)) return socket;
  } while (AwaitStart(server, begin));
  throw ConnectionLost("Can't connect to " + PlaceOf(server) + ". " +
                       (IsHere(server) ? "To start a server there, write: zoltserver --port " +
                                             std::to_string(server.port) + " &"
                                       : "Is zoltserver running there?"));
}

// Servers send this record at once, even if they let the request wait afterwards.
Status ReadHello(const ServerAddress& server, std::unique_ptr<QJSocket>& socket, ServerHello& hello) {
  constexpr Milliseconds kPatience{30'000};
  const auto begin = std::chrono::steady_clock::now();
  for (;;) {
    const Transfer read = socket->ReadExactly(std::as_writable_bytes(std::span(&hello, 1)), kPatience);
    if (read.status != QJ_E_SERVICE_MISSING || !AwaitStart(server, begin)) return read.status;
    socket = Open(server);  // containers and tunnels accept connections before their server does
  }
}

// Whether a server process may get the key of a file. Another program could listen on the port of a server,
// name any key file that this user can read, and use the key with the real server. The system tells which
// user owns the other end of a local connection. Keys are sent to users who have access anyway: root, this
// user, the owner of the file and the server user that the file names. For all other servers, the user must
// provide copies of the keys.
bool MayHaveKey(uid_t user, const StoredKey& found) {
  const bool isNamed = user == found.owner || user == found.serverUser;
  return user == 0 || user == geteuid() || (isNamed && IsKnown(user));
}

// The user of a process on another machine is unknown.
bool MayBelongToThisUser(const QJSocket& connection) {
  return !connection.IsOfThisMachine() || PeerUser(connection) == geteuid();
}

bool IsFolderToWrite(const std::string& path) {
  return std::filesystem::is_directory(path) &&
         faccessat(AT_FDCWD, path.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

// Whether this user can add files to copies of keys, or to the folder of tables in these.
bool CanStoreKeys(const std::string& copies) {
  if (IsFolderToWrite(copies)) return true;
  std::error_code error;  // there may be a single file
  const std::filesystem::directory_iterator inside(copies, error);
  return std::any_of(begin(inside), end(inside),
                     [](const auto& each) { return IsFolderToWrite(each.path()); });
}

// Whether a request changes tables, so that its command can't start over after it.
bool ChangesTables(std::int32_t code) {
  constexpr std::int32_t kChanges[] = {action::addTable,   action::appendTable, action::computedColumn,
                                       action::deleteRows, action::directZolt,  action::importTable,
                                       action::promote,    action::removeTable, action::settables,
                                       action::update};
  return std::ranges::find(kChanges, code) != std::end(kChanges);
}

// Whether a request with the name of a table may use its rows or columns. Recommenders have names of their
// own.
bool ReadsTable(std::int32_t code) {
  return code != action::checkWritePerm && code != action::recommender && code != action::setTableLifetime;
}

bool Contains(std::span<const std::string> tables, std::string_view name) {
  return std::ranges::any_of(tables, [wanted = FromUtf8(name)](const std::string& table) {
    return IsSameName(FromUtf8(table), wanted);
  });
}

// Tells the server which state of the tables a request must see. Returns whether the command can start over
// if there is another one.
bool Apply(TableSnapshot& snapshot, QJPLIM_ACTION& header) {
  // A table can be dropped in any state, and commands drop temporary tables at any time.
  if (header.action == action::dropTable) return !snapshot.isOver;
  SetMayRowsChange(header, snapshot.mayRowsChange);
  const std::string_view name = header.action == action::promote ? header.SecondName() : header.TableName();
  if (!ChangesTables(header.action) || Contains(snapshot.temporaries, name)) {
    if (ReadsTable(header.action)) snapshot.read.emplace_back(name);
    SetLastChange(header, snapshot.isOver ? 0 : snapshot.lastChange.value_or(kAskLastChange));
    return !snapshot.isOver;
  }
  snapshot.isOver = true;
  const bool wasRead = Contains(snapshot.read, name);
  if (header.mayReplace && !wasRead) return false;  // in any state
  const bool canRepeat = std::exchange(snapshot.canRepeat, false);
  if (!header.mayReplace) return false;
  // A formula can replace any other one, unless it contains the old one.
  if (header.action != action::computedColumn) header.mayReplace = header.kReplaceUnchanged;
  SetLastChange(header, snapshot.lastChange.value_or(0));
  return canRepeat;
}

std::string Explain(const StatusReply& reply) {
  const std::string text = ToUtf8(reply.message);
  return text.empty() ? std::string(GetMessageText(reply.status)) : text;
}

}  // namespace

RequestFailed::RequestFailed(StatusReply statusReply)
    : std::runtime_error(Explain(statusReply)), reply(std::move(statusReply)) {}

QJPLIM_ACTION MakeHeader(std::int32_t action, std::string_view tableName) {
  QJPLIM_ACTION header{};
  if (tableName.size() >= sizeof header.tableName) {
    throw std::runtime_error("The table name is longer than " + std::to_string(sizeof header.tableName - 1) +
                             " bytes.");
  }
  header.action = action;
  header.flags = flag::readByGeneral;
  header.flags2 = flag2::zoltClient;
  header.clientLevel = 0x10009;
  header.timeLimit = -1;
  std::ranges::copy(tableName, header.tableName);
  return header;
}

void AddNewName(QJPLIM_ACTION& header, std::string_view name) {
  const std::size_t position = header.TableName().size() + 1;
  if (position + name.size() > sizeof header.tableName) {
    throw std::runtime_error("The table name is longer than " +
                             std::to_string(sizeof header.tableName - position) + " bytes.");
  }
  std::ranges::copy(name, header.tableName + position);
}

Connection::Connection(std::unique_ptr<QJSocket> opened)
    : socket(std::move(opened)),
      buffer(std::make_unique_for_overwrite<Buffer>()),
      isElsewhere(!socket->IsOfThisMachine()) {}

Connection Connection::ToWorkerProcess(const ServerAddress& worker, std::uint64_t token) {
  Connection connection(Open(worker));
  connection.Write(token);
  connection.isToWorkerProcess = true;
  return connection;
}

Connection::Connection(const ServerAddress& server) : Connection(Open(server)) {
  place = PlaceOf(server);
  address = server;
  const Status status = ReadHello(server, socket, hello);
  if (status == QJ_E_WAIT_TIMEOUT) {
    throw ConnectionLost("The program at " + place +
                         " doesn't answer. It may not be a zolt server. --port or ZOLT_PORT selects another "
                         "port.");
  }
  if (status.Failed()) {
    throw ConnectionLost("The program at " + place + " closed the connection. Is zoltserver running there?");
  }
  if (hello.version != ServerHello().version) {
    throw ConnectionLost("The program at " + place + " isn't a zolt server, or has another version.");
  }
}

void Connection::Write(std::span<const std::byte> data) {
  if (socket->WriteAll(data).status.Failed()) throw ConnectionLost("The server closed the connection.");
}

void Connection::Write(QJPLIM_ACTION header) {
  if (address.keys.empty()) {
    header.keyAccess = 0;
  } else if (!CanStoreKeys(address.keys)) {
    header.keyAccess = header.kStoresNoKeys;
  } else if (header.keyAccess == 0) {
    header.keyAccess = static_cast<std::int16_t>(DefaultAccess());
  }
  if (address.snapshot) canStartOver = Apply(*address.snapshot, header);
  Write(std::as_bytes(std::span(&header, 1)));
}

void Connection::Read(std::span<std::byte> target) {
  for (;;) {
    const std::size_t count = std::min(target.size(), unread.size());
    std::copy_n(unread.data(), count, target.data());
    unread = unread.subspan(count);
    target = target.subspan(count);
    if (target.empty()) return;
    const bool isLarge = target.size() >= buffer->size();
    if (isLarge ? socket->ReadExactly(target).status.Failed() : HasEnded()) {
      throw ConnectionLost("The server closed the connection.");
    }
    if (isLarge) return;
  }
}

bool Connection::HasEnded() {
  if (!unread.empty()) return false;
  const Transfer transfer = socket->Read(*buffer);
  if (transfer.status.Failed()) throw ConnectionLost("The server closed the connection.");
  unread = std::span(*buffer).first(transfer.moved);
  return unread.empty();
}

void Connection::AddTemporary(const std::string& name) {
  if (address.snapshot && !name.empty()) address.snapshot->temporaries.push_back(name);
}

void Connection::AddRead(std::span<const std::string> names) {
  if (address.snapshot)
    address.snapshot->read.insert(address.snapshot->read.end(), names.begin(), names.end());
}

Status Connection::ReadCode() {
  for (;;) {
    const Status status(Read<std::uint32_t>());
    if (status.Code() == kLastChangeFollows && address.snapshot) {
      address.snapshot->lastChange = Read<std::int64_t>();
    } else if (status.Code() == kRowsHaveChanged && address.snapshot) {
      address.snapshot->haveRowsChanged = true;
    } else if (status == ZOLT_E_TABLE_RIGHT_WANTED) {
      AnswerChallenge();
    } else {
      return status;
    }
  }
}

StatusReply Connection::ReadMessage(Status status) {
  StatusReply reply;
  reply.status = status;
  reply.areKeysOld = areKeysOld;
  if (reply.status.Ok()) return reply;
  auto length = Read<std::int32_t>();
  if (length < 0) {  // the final status follows that of an intermediate step
    reply.status = Status(static_cast<std::uint32_t>(length));
    length = Read<std::int32_t>();
  }
  if (length <= 0) return reply;
  reply.level = static_cast<StatusLevel>(Read<std::int32_t>());
  reply.message = Read<Text>(length);
  if (reply.status == ZOLT_E_TABLE_IN_CHANGE && canStartOver) throw TableChanged(RequestFailed(reply));
  return reply;
}

void Connection::Expect() {
  StatusReply reply = ReadStatus();
  if (reply.status.Failed()) throw RequestFailed(std::move(reply));
}

std::vector<std::int32_t> Connection::ReadPorts() {
  const auto workerProcesses = Read<std::int32_t>();  // or a status, which is negative
  if (workerProcesses < 0)
    throw RequestFailed(ReadMessage(Status(static_cast<std::uint32_t>(workerProcesses))));
  return Read<std::vector<std::int32_t>>(std::int64_t{workerProcesses} + 1);
}

// Requested when a text needs it. If the table no longer exists, it was probably created by this client.
const Transcoder& Connection::TableEncoding() {
  if (encoding) return *encoding;
  encoding = CreateTranscoder(kUtf8);
  if (table.empty()) return *encoding;
  try {
    encoding = &AskEncoding(address, table);
  } catch (const RequestFailed&) {
  }
  return *encoding;
}

std::string Connection::InUtf8(std::string text) {
  return IsAscii(text) ? std::move(text) : ToUtf8(TableEncoding().Decode(text));
}

std::string Connection::FromUtf8(std::string text) {
  return IsAscii(text) ? std::move(text) : TableEncoding().EncodeToCompare(zolt::FromUtf8(text));
}

std::string Connection::FromUtf8(std::span<const std::string> texts) {
  std::string list;
  for (const std::string& text : texts) (list += FromUtf8(text)) += '\0';
  return list;
}

Text Connection::ReadChallenge() {
  constexpr std::int32_t kLongestName = 1023;  // length of a path
  Expect();
  const auto length = Read<std::int32_t>();
  if (length > kLongestName) throw ConnectionLost("The server sent an invalid reply.");
  return Read<Text>(length);
}

uid_t Connection::ServerUser() const { return isElsewhere ? copyOwner : PeerUser(*socket); }

Text Connection::OwnStore(const Text& store) const {
  if (!isElsewhere) return store;
  const std::filesystem::path copy = CopyOf(store);
  return IsFolderToWrite(copy.parent_path()) ? copy.u32string() : Text();
}

// The keys of tables have a folder of their own among those of the server, which copies may lack.
std::string Connection::CopyOf(const Text& store) const {
  const std::filesystem::path path(store), copies(address.keys),
      ofTables = copies / path.parent_path().filename();
  return (std::filesystem::is_directory(ofTables) ? ofTables : copies) / path.filename();
}

// `store` contains the paths of several key files, separated by NUL. Any of their keys is sufficient.
std::uint64_t Connection::FindKey(const Text& store) {
  const bool areKnown = !keyFile.empty() && !areKeysOld;  // they had the file of an earlier key
  keyFile.clear();
  areKeysOld = false;
  // Worker processes trust the coordinator.
  if (store.empty() || isToWorkerProcess) return ProtectionEntry::kNoKey;
  for (TextView rest = store; !rest.empty() && socket->IsOfThisMachine();) {
    const Text path(TakeName(rest));
    const StoredKey its = ReadKey(path);
    if (its.key == ProtectionEntry::kNoKey) continue;
    keyFile = ToSystemPath(path);
    if (MayHaveKey(PeerUser(*socket), its)) return its.key;
    if (address.keys.empty()) ThrowUntrusted();
  }
  if (address.keys.empty()) return ProtectionEntry::kNoKey;
  isElsewhere = true;
  const bool isFolder = std::filesystem::is_directory(address.keys);
  areKeysOld = !areKnown;
  for (TextView rest = store; !rest.empty();) {
    const Text path(TakeName(rest));
    keyFile = isFolder ? CopyOf(path) : address.keys;
    // If the file is there, it belongs to this server, and only its permissions exclude this user.
    std::error_code ignored;
    if (isFolder && std::filesystem::exists(keyFile, ignored)) areKeysOld = false;
    const StoredKey its = ReadKey(std::filesystem::path(keyFile).u32string());
    copyOwner = its.owner;
    if (its.key != ProtectionEntry::kNoKey) return its.key;
  }
  return ProtectionEntry::kNoKey;
}

mode_t Connection::PermissionsToCopy(gid_t group) const {
  const Readers readers(keyFile);
  return keyFile.empty() || readers.AreAll() ? 0 : readers.Limit(DefaultAccess(), group, true);
}

void Connection::ThrowUntrusted() const {
  if (socket->PeerHasClosed())
    throw ConnectionLost("The server closed the connection.");  // its user is unknown
  const std::string name = UserName(PeerUser(*socket));
  throw ConnectionLost(
      "The program at " + place + " belongs to " + (name.empty() ? "another user" : name) +
      " and requests the key of another server. If you trust it, pass a copy of its keys with --keys.");
}

void Connection::SendKey(const Text& store) { Write(FindKey(store)); }

void Connection::AnswerChallenge(std::uint64_t key) {
  ReadChallenge();
  if (!MayBelongToThisUser(*socket)) ThrowUntrusted();
  Write(key);
}

void Connection::Authenticate() {
  AnswerChallenge();
  Expect();
}

std::unique_ptr<QJSocket> ConnectToGridProcess(const std::string& host, std::uint16_t port,
                                               Milliseconds timeout) {
  auto socket = QJSocket::Connect(host, port, timeout);
  if (!socket || !socket->IsOfThisMachine()) return socket;
  // The owner of the connection is known after its first message only.
  return socket->WaitReadable(timeout) && MayBelongToThisUser(*socket) ? std::move(socket) : nullptr;
}

std::uint64_t DrawToken(QJPLIM_ACTION& header) {
  std::random_device source;
  const std::uint64_t token = std::uint64_t{source()} << 32 | source();
  header.flags2 |= flag2::processesAskForToken;
  std::memcpy(&header.value1, &token, sizeof token);
  return token;
}

std::vector<std::string> HostsOfProcesses(const ServerAddress& server,
                                          const std::vector<std::string>& machines) {
  std::array<char, 256> own{};
  (void)gethostname(own.data(), own.size() - 1);
  std::vector<std::string> hosts;
  for (const std::string& machine : machines) {
    const std::string here = ServerAddress().host;
    const bool isKnown = machine == machines.back() && server.host != here;
    hosts.push_back(machine == own.data() ? here : isKnown ? server.host : machine);
  }
  return hosts;
}

}  // namespace zolt
