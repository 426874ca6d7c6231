// The client's end of a request. One connection carries one request:
//
//   Connection connection(server);
//   connection.Write(MakeHeader(action::serverVersion));
//   connection.Expect();  // the status, which must be 0
//   const auto count = connection.Read<std::int32_t>();
//
// Whatever goes wrong is thrown: as ConnectionLost, or as RequestFailed with what the server said.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "host/api/language.h"
#include "host/api/sockets.h"
#include "host/api/status.h"
#include "host/api/text.h"
#include "request/records.h"

namespace zolt {

class MailRoad;

struct ServerAddress {
  std::string host = "127.0.0.1";  // this machine, even where it has no names
  std::uint16_t port = 0;
  MailRoad* road = nullptr;  // in the place of both, to the server that this program has started
  // For servers on other machines, and those whose files of keys can't be read where they are: a copy of one,
  // or a folder with copies under their names.
  std::string keys{};
};

struct ConnectionLost : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct StatusReply {
  Status status;
  StatusLevel level = StatusLevel::Plain;
  Text message;  // may be empty
};

struct RequestFailed : std::runtime_error {
  explicit RequestFailed(StatusReply answer);
  const StatusReply reply;
};

// A header that asks for an action and announces nothing else.
QJPLIM_ACTION MakeHeader(std::int32_t action, std::string_view tableName = {});

class Connection {
 public:
  explicit Connection(const ServerAddress& server);
  // To a worker of a grid, for the request with this header. It says nothing by itself.
  static Connection ToWorker(const ServerAddress& worker, std::uint64_t token);

  const ServerHello& Hello() const { return hello; }

  void Write(std::span<const std::byte> data);
  template <WireRecord Record>
  void Write(const Record& record) {
    Write(std::as_bytes(std::span(&record, 1)));
  }
  void Write(QJPLIM_ACTION header);                     // with what the server has to know of copies of keys
  void EndWriting() { (void)socket->ShutdownWrite(); }  // a lost server shows when it is read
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
    if (count < 0) throw ConnectionLost("No server speaks like this.");
    Container elements(static_cast<std::size_t>(count), typename Container::value_type{});
    Read(std::as_writable_bytes(std::span(elements)));
    return elements;
  }

  // Of what follows.
  std::size_t ReadCount() {
    const auto count = Read<std::int32_t>();
    if (count < 0) throw ConnectionLost("No server speaks like this.");
    return static_cast<std::size_t>(count);
  }

  // The server sends and takes texts in the encoding of the request's table.
  void SetTable(std::string name) { table = std::move(name); }
  const Transcoder& TableEncoding();
  std::string InUtf8(std::string text);
  std::string FromUtf8(std::string text);                    // to be compared with those of the table
  std::string FromUtf8(std::span<const std::string> texts);  // each ended by a NUL

  bool HasAnswer() const { return !unread.empty() || socket->BytesAvailable() > 0; }
  // Questions for the right to further tables may come first, and are answered.
  Status ReadCode();
  StatusReply ReadStatus() { return ReadMessage(ReadCode()); }
  StatusReply ReadMessage(Status status);  // when the status itself has been read
  void Expect();                           // a status of 0
  // Where each process of a grid waits for a client that wants to speak with all of them; the last one has
  // the client already.
  std::vector<std::int32_t> ReadPorts();
  // Where the key of a new store of the server belongs: there, or beside the copies of its other keys when
  // its files are out of reach. Empty when there is no such folder that this user may write.
  Text OwnStore(const Text& store) const;
  uid_t ServerUser() const;  // -1 when nothing tells

  // Proves a right to the server, which names the item store that holds the key. A store that can't be read
  // gives no key, and the server refuses. Who asks for a key that isn't meant for him gets an exception.
  void AnswerChallenge() { GiveKey(ReadChallenge()); }
  void GiveKey(const Text& store);
  // Whether everybody on this machine could have given the last key.
  bool WasKeyForAll() const;
  // The same for servers of one family, by a key that they share.
  void AnswerChallenge(std::uint64_t key);
  // The same for the table that the header names, after the header and its texts. Returns when the server
  // lets the request go on.
  void ProveRight();

 private:
  explicit Connection(std::unique_ptr<QJSocket> opened);
  std::string CopyOf(const Text& store) const;
  Text ReadChallenge();
  std::uint64_t FindKey(const Text& store);
  [[noreturn]] void Distrust() const;

  std::unique_ptr<QJSocket> socket;
  using Buffer = std::array<std::byte, std::size_t{64} << 10>;
  std::unique_ptr<Buffer> buffer;  // what came with what was asked for
  std::span<const std::byte> unread;
  ServerHello hello;
  std::string place;                         // of the server
  std::string keyFile;                       // that had the last key
  uid_t copyOwner = static_cast<uid_t>(-1);  // of the last copy: in a folder that the server shares, its user
  ServerAddress address;
  bool isElsewhere;
  bool isToWorker = false;
  std::string table;
  const Transcoder* encoding = nullptr;  // of the table, once somebody has asked
};

// To a server of the same family, that greets whoever comes. Null when it doesn't, or when somebody else on
// this machine has taken its port.
std::unique_ptr<QJSocket> ConnectToFamily(const std::string& host, std::uint16_t port, Milliseconds patience);

// Clients that speak with every process of a grid draw a token for the header of the request. The workers
// know them by it, whatever machine they come from.
std::uint64_t DrawToken(QJPLIM_ACTION& header);
// The machine of each process as this one reaches it, in the order of the ports.
std::vector<std::string> HostsOfWorkers(const ServerAddress& server,
                                        const std::vector<std::string>& machines);

}  // namespace zolt
