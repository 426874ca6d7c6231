// Connection of a client to a server. Each connection carries one request:
//
//   Connection connection(server);
//   connection.Write(MakeHeader(action::serverVersion));
//   connection.Expect();  // the status, which must be 0
//   const auto count = connection.Read<std::int32_t>();
//
// Errors are thrown as ConnectionLost, or as RequestFailed with the message of the server.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "host/api/language.h"
#include "host/api/sockets.h"
#include "host/api/status.h"
#include "host/api/text.h"
#include "request/records.h"

namespace zolt {

class LaunchChannel;
struct ColumnInfo;

// Makes all requests of a command see the same state of the server's tables, until one of them changes a
// table itself. If another client changes a table that they read, they throw TableChanged. So does a request
// that replaces such a table, even afterwards.
struct TableSnapshot {
  std::optional<std::int64_t> lastChange;  // see request/snapshot.h; unknown before the first request
  std::vector<std::string> temporaries{};  // made for these requests; dropped if their command fails
  std::vector<std::string> read{};         // all tables that they have read
  // Accepts changes of rows, for commands that would never finish because their table changes all the time.
  // Replaced tables are still refused.
  bool mayRowsChange = false;
  bool haveRowsChanged = false;  // set when a request has accepted such changes
  bool isOver = false;           // set when a request changes a table
  // The columns of tables that have been asked for, until then.
  std::map<std::string, std::shared_ptr<const std::vector<ColumnInfo>>> columns{};
  // Numbers of rows of a table that meet a condition, likewise.
  std::map<std::pair<std::string, Text>, std::int64_t> counts{};
  bool canRepeat = true;  // whether all changes have only replaced tables that weren't read
};

// How to reach a server: by host and port, or as a server that this program has launched.
struct ServerAddress {
  std::string host = "127.0.0.1";  // doesn't depend on name resolution
  std::uint16_t port = 0;
  LaunchChannel* channel = nullptr;  // if set, connects to a server that this program has launched
  // Copies of the server's keys, for servers on other machines or whose key files aren't readable: a single
  // file, or a folder in which they have their original names.
  std::string keys{};
  TableSnapshot* snapshot = nullptr;  // may be null
};

// Thrown when a server can't be reached, or doesn't answer any more.
struct ConnectionLost : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The status with which the server begins a reply, and its error message.
struct StatusReply {
  Status status;
  StatusLevel level = StatusLevel::Plain;
  Text message;  // may be empty
  // Whether the client's copies of the access keys may be older than this server: they lack the file of the
  // key that the request needed, or are a single file.
  bool areKeysOld = false;
};

// Thrown when the server replies with an error.
struct RequestFailed : std::runtime_error {
  explicit RequestFailed(StatusReply statusReply);
  const StatusReply reply;
};

// Thrown instead when a table isn't in the state of the snapshot any more: the command should start over.
struct TableChanged : std::runtime_error {
  explicit TableChanged(const RequestFailed& itsFailure)
      : std::runtime_error(itsFailure.what()), failure(itsFailure) {}
  const RequestFailed failure;
};

// A request header without optional parts.
QJPLIM_ACTION MakeHeader(std::int32_t action, std::string_view tableName = {});
// Adds the name of the table that the request creates.
void AddNewName(QJPLIM_ACTION& header, std::string_view name);

class Connection {
 public:
  explicit Connection(const ServerAddress& server);
  // Connects to a worker process of a grid, to take part in the request with this token.
  static Connection ToWorkerProcess(const ServerAddress& process, std::uint64_t token);

  const ServerHello& Hello() const { return hello; }

  void Write(std::span<const std::byte> data);
  template <WireRecord Record>
  void Write(const Record& record) {
    Write(std::as_bytes(std::span(&record, 1)));
  }
  // Adds information about the key copies, and the state of the tables that the request must see.
  void Write(QJPLIM_ACTION header);
  void EndWriting() { (void)socket->ShutdownWrite(); }  // errors are detected when the reply is read
  void WriteText(TextView text) { Write(std::as_bytes(std::span(text))); }

  void Read(std::span<std::byte> target);
  template <typename Record>
  requires std::is_trivially_copyable_v<Record> Record Read() {
    Record record;
    Read(std::as_writable_bytes(std::span(&record, 1)));
    return record;
  }
  template <typename Container>
  Container Read(std::int64_t count) {
    if (count < 0) throw ConnectionLost("The server sent an invalid reply.");
    Container elements(static_cast<std::size_t>(count), typename Container::value_type{});
    Read(std::as_writable_bytes(std::span(elements)));
    return elements;
  }

  // Reads the number of elements that follow.
  std::size_t ReadCount() {
    const auto count = Read<std::int32_t>();
    if (count < 0) throw ConnectionLost("The server sent an invalid reply.");
    return static_cast<std::size_t>(count);
  }

  // Sets the table of the request, whose encoding the texts of requests and replies have.
  void SetTable(std::string name) { table = std::move(name); }
  const Transcoder& TableEncoding();
  std::string InUtf8(std::string text);
  std::string FromUtf8(std::string text);                    // for comparison with values of the table
  std::string FromUtf8(std::span<const std::string> texts);  // each terminated by NUL

  // Adds a temporary table to the snapshot.
  void AddTemporary(const std::string& name);
  // Adds further tables that the request reads.
  void AddRead(std::span<const std::string> names);

  bool HasAnswer() const { return !unread.empty() || socket->BytesAvailable() > 0; }
  // Waits until more of the reply arrives or the server has ended it. Previous servers end some replies
  // earlier. A lost connection throws.
  bool HasEnded();
  // Reads a status. Answers requests for the keys of further tables that precede it.
  Status ReadCode();
  StatusReply ReadStatus() { return ReadMessage(ReadCode()); }
  StatusReply ReadMessage(Status status);  // if the status has already been read
  void Expect();                           // throws if the status is an error
  // Reads the ports on which the processes of a grid wait for clients that connect to all of them. The last
  // one is the coordinator, which already has a connection.
  std::vector<std::int32_t> ReadPorts();
  // Path for the key of a new table: the one that the server chose, or for servers on other machines the
  // folder of key copies. Empty if this user can't write there.
  Text OwnStore(const Text& store) const;
  uid_t ServerUser() const;  // -1 if unknown

  // Authenticates with the key from the file that the server names. If the file isn't readable, an invalid
  // key is sent, and the server refuses the request. Throws if the server runs for another user who isn't
  // entitled to the key.
  void AnswerChallenge() { SendKey(ReadChallenge()); }
  void SendKey(const Text& store);
  // Permissions for a file of this group with data that the last key protects: 0, the default, if all users
  // of this machine can read the key.
  mode_t PermissionsToCopy(gid_t group) const;
  // Authenticates between processes of the same grid, with a shared key.
  void AnswerChallenge(std::uint64_t key);
  // Authenticates for the table of the request, after its header and texts. Returns when the server has
  // accepted the key.
  void Authenticate();

 private:
  explicit Connection(std::unique_ptr<QJSocket> opened);
  std::string CopyOf(const Text& store) const;
  Text ReadChallenge();
  std::uint64_t FindKey(const Text& store);
  [[noreturn]] void ThrowUntrusted() const;

  std::unique_ptr<QJSocket> socket;
  using Buffer = std::array<std::byte, std::size_t{64} << 10>;
  std::unique_ptr<Buffer> buffer;  // read buffer
  std::span<const std::byte> unread;
  ServerHello hello;
  std::string place;        // host and port of the server
  std::string keyFile;      // file of the last key
  bool areKeysOld = false;  // see StatusReply
  // Owner of the last key copy: the user of the server, if it shares that folder.
  uid_t copyOwner = static_cast<uid_t>(-1);
  ServerAddress address;
  bool isElsewhere;
  bool isToWorkerProcess = false;
  bool canStartOver = false;  // whether the command can start over if this request finds a changed table
  std::string table;
  const Transcoder* encoding = nullptr;  // of the table; null until it is needed
};

// Connects to another process of the same grid, which sends the first message. Returns null if it doesn't
// answer, or if the port belongs to another user.
std::unique_ptr<QJSocket> ConnectToGridProcess(const std::string& host, std::uint16_t port,
                                               Milliseconds timeout);

// Draws a random token for the header of a request. Worker processes identify the connections of a client by
// it.
std::uint64_t DrawToken(QJPLIM_ACTION& header);
// Host names of all processes, as seen from this machine, in the order of ReadPorts.
std::vector<std::string> HostsOfProcesses(const ServerAddress& server,
                                          const std::vector<std::string>& machines);

}  // namespace zolt
