// Connection of a request to its client. All data from the client is received here and treated as untrusted:
// a count that is negative or above the limit is refused, and memory grows only with the bytes that have
// arrived.
//
// On a grid reads are collective: all processes make the same calls in the same order and get the same status
// and the bytes that the General has read. Some clients also connect to the Captains and send the same bytes
// to each process.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "host/api/grid.h"
#include "host/api/sockets.h"
#include "host/api/text.h"
#include "request/records.h"
#include "request/unauthenticated_clients.h"
#include "runtime/process/agree.h"
#include "runtime/text/strings.h"
#include "tables/memory.h"

namespace zolt {

// Shutdown of the server in two steps: first requests stop reading from their clients, a little later they
// stop writing.
struct ShutdownSignals {
  std::stop_source reading;
  std::stop_source writing;
  std::atomic<bool> isUrgent = false;  // requests that don't end soon are aborted
};

class ClientLink {
 public:
  // Limits in bytes for one text or list: until the client has proved a right, for requests that need no
  // right, and for authenticated clients.
  static constexpr std::int64_t kLargestUnauthenticated = UnauthenticatedClients::kMostBytes / 2;
  static constexpr std::int64_t kLargestWithoutRight = std::int64_t{1} << 16;
  static constexpr std::int64_t kLargestInput = std::int64_t{1} << 30;

  // `connection` is null in a process without a client; writes have no effect there.
  ClientLink(std::shared_ptr<QJSocket> connection, const ShutdownSignals& end);

  // From now on reads are collective in `members`, whose last process is the General.
  void Share(Communicator& members) { processes = &members; }
  // Gives a Captain a connection of its own. All processes must call it, those without a connection with
  // null. With `isForData` the Captain uses it only during a DirectExchange.
  void Connect(std::shared_ptr<QJSocket> own, bool isForData = false);
  bool IsReadByAll() const { return isReadByAll; }

  // While this object exists the process reads without the other processes of the grid.
  class LocalReads {
   public:
    explicit LocalReads(ClientLink& client)
        : link(client), processes(std::exchange(client.processes, nullptr)) {}
    ~LocalReads() { link.processes = processes; }
    LocalReads(const LocalReads&) = delete;
    LocalReads& operator=(const LocalReads&) = delete;

   private:
    ClientLink& link;
    Communicator* const processes;
  };

  // While this object exists, clients that are connected to the Captains exchange data with each process. At
  // other times some of them only talk to the General: then the Captains get the bytes that it has read, and
  // their writes have no effect.
  class DirectExchange {
   public:
    explicit DirectExchange(ClientLink& client)
        : link(client), before(std::exchange(client.isUnused, false)) {}
    ~DirectExchange() { link.isUnused = before; }
    DirectExchange(const DirectExchange&) = delete;
    DirectExchange& operator=(const DirectExchange&) = delete;

   private:
    ClientLink& link;
    const bool before;
  };

  void ObserveLimit(const MemoryLimit& limit) { memory = limit; }

  // Limits the memory of the client, which has proved no right yet or has its reply already: its connection
  // may be closed when other clients need the memory.
  void CountAsUnauthenticated(UnauthenticatedClients& unauthenticated);
  // Lowers the limits for a request that needs no right and has short parameters.
  void LimitInput() { largest = kLargestWithoutRight; }
  // Returns when the other processes may take part in the request. Unauthenticated clients have to wait for
  // that.
  Status AwaitAdmission();
  // The client is authenticated. From now on only the memory limit restricts its input.
  void SetAuthenticated(const MemoryLimit& limit) {
    largest = kLargestInput;
    memory = limit;
    unauthenticatedClient.reset();
  }

  // Records what the client sends to the General before the Captains join, so that they can read it again.
  void Record() { isRecording = true; }
  std::vector<std::byte> TakeRecord() {
    isRecording = false;
    return std::exchange(recorded, {});
  }
  void Replay(std::vector<std::byte> record) { recorded = std::move(record); }
  std::span<const std::byte> Recorded() const { return recorded; }  // recorded so far

  // Forwards data between the client and another server until that server closes its connection.
  struct Relayed {
    std::size_t sent = 0;                 // bytes sent to the client
    std::vector<std::byte> unanswered{};  // the client's data, if it received no reply
    bool isWhole = true;                  // false if that was too much to store
  };
  Relayed Relay(QJSocket& other);

  // Calls `tell` with all data of the client once the request is complete: if this server ends before the
  // reply, another one can process the request.
  void OnRequestComplete(std::function<void(std::span<const std::byte>)> tell) {
    onRequestComplete = std::move(tell);
    isRecording = true;
  }

  // Calls `tell` when the request begins to wait for the client to send or receive data, and when it
  // continues.
  void OnClientWait(std::function<void(bool isSilent)> tell) { onClientWait = std::move(tell); }

  // While this object exists the request only waits for a client: for its own, or for that of another request
  // whose lock it needs.
  class ClientWait {
   public:
    explicit ClientWait(ClientLink& client) : link(client) {
      if (link.waits++ == 0 && link.onClientWait) link.onClientWait(true);
    }
    ~ClientWait() {
      if (--link.waits == 0 && link.onClientWait) link.onClientWait(false);
    }
    ClientWait(const ClientWait&) = delete;
    ClientWait& operator=(const ClientWait&) = delete;

   private:
    ClientLink& link;
  };

  // Reads exactly as many bytes as the target has.
  Status Read(std::span<std::byte> target);
  template <typename Record>
  requires std::is_trivially_copyable_v<Record> Status Read(Record& record) {
    return Read(std::as_writable_bytes(std::span(&record, 1)));
  }
  // Reads whether the client continues: it sends 0, on each connection if it is connected to all processes.
  // Otherwise the request fails with `refusal`.
  Status ReadConsent(Status refusal);
  // Reads `count` elements into a text or a vector. Characters that don't exist are replaced.
  template <typename Container>
  Status Read(Container& target, std::int64_t count);

  // Reserves memory for data that is derived from the client's input and larger than it. Called by all
  // processes of the request.
  Status ReserveMemory(std::size_t bytes) {
    const auto ask = [&] { return AskForMemory(bytes); };
    return processes && bytes > kMuch ? Agreed(*processes, ask) : ask();
  }

  // Reads what arrives next, at least one byte, in this process only. For clients that send much data in
  // small amounts.
  Status ReadSome(std::span<std::byte> room, std::size_t& count);

  // Combines many small reads, so that a grid needs a few messages instead of one for each read. The step
  // only reads, does the same in all processes, and returns its first failure.
  template <typename Step>
  Status ReadTogether(Step step);

  // Small writes are buffered and sent before the next read or by Flush, whose status covers all writes
  // before it. After a failure writes have no effect.
  void Write(std::span<const std::byte> data);
  template <WireRecord Record>
  void Write(const Record& record) {
    Write(std::as_bytes(std::span(&record, 1)));
  }
  void WriteText(TextView text) { Write(std::as_bytes(std::span(text))); }
  void WriteBytes(std::string_view bytes) { Write(std::as_bytes(std::span(bytes))); }
  Status Flush();
  // Flush at the end of the reply. Also closes the sending side of the connection, unless KeepOpen has been
  // called.
  Status Conclude();
  void KeepOpen() { isKeptOpen = true; }
  // Whether nothing can be sent to the client any more.
  bool IsBroken() const { return writeFailure.Failed(); }

  // Whether the client sends something or disconnects within the time limit.
  bool WaitForInput(Milliseconds limit);

  std::string PeerAddress() const { return socket ? socket->PeerAddress() : ""; }
  uid_t User() const;  // the user who runs the client; -1 if the system doesn't tell
  bool IsRemote() const { return socket && !socket->IsOfThisMachine(); }

  // For a Captain: suppresses all further writes, as the General sends the rest.
  void SuppressWrites() { isSilent = true; }
  // For a Captain that has failed: a client that keeps writing to it would never read from the other
  // processes.
  void Disconnect();

  // The server reads nothing more before the reply, so any data from the client means that it has given up.
  void StopReading() {
    awaitsAnswer = !isConversation;
    if (onRequestComplete) std::exchange(onRequestComplete, nullptr)(TakeRecord());
  }
  // The client sends further data while the request processes what has arrived.
  void BeginConversation() {
    isConversation = true;
    if (std::exchange(onRequestComplete, nullptr)) (void)TakeRecord();
  }
  void EndConversation() { isConversation = false; }
  // Whether the client has cancelled the request or closed its side of the connection.
  bool HasGivenUp() const {
    if (IsAbandoned() || !socket) return IsAbandoned();
    return socket->PeerHasClosed() || (awaitsAnswer && socket->BytesAvailable() > 0);
  }
  // Aborts the communication with the client. Thread-safe.
  void GiveUp();
  bool IsAbandoned() const { return over.stop_requested(); }
  std::stop_token Over() const { return over.get_token(); }  // requested by GiveUp, or when the server ends

  // Sends the rest and waits for the client to close its side, so that no reply is lost.
  void Finish(Milliseconds limit);

 private:
  static constexpr std::size_t kFirstChunk = 64 * 1024;  // bytes
  static constexpr std::size_t kMuch = 1024 * 1024;

  // Stop callbacks for ShutdownSignals: they shut down the socket, so that pending reads and writes return.
  struct EndReading {
    const std::stop_source& over;
    QJSocket* socket;
    void operator()() const noexcept;
  };
  struct EndWriting {
    QJSocket* socket;
    void operator()() const noexcept;
  };

  // Returns the common status of all processes.
  Status Agree(Status mine, std::span<std::byte> data);
  Status Fail(Status status);
  Status AskForMemory(std::size_t bytes);
  template <typename Container>
  Status ReadCounted(Container& target, std::int64_t count);
  template <typename Bytes, typename Step>
  Status Exchange(Bytes bytes, Step step);
  Status ReadHere(std::span<std::byte> target);
  std::size_t ReplayHere(std::span<std::byte> target);
  void Send(std::span<const std::byte> data);

  const std::stop_source over;
  std::shared_ptr<QJSocket> socket;
  const std::stop_callback<EndReading> endReading;
  const std::stop_callback<EndWriting> endWriting;
  Communicator* processes = nullptr;  // null while this process reads alone
  std::mutex connecting;              // guards `socket`, which another thread may shut down
  bool isReadByAll = false;           // each process from a connection of its own
  bool isUnused = false;              // the connection, see DirectExchange
  bool isSilent = false;
  bool isKeptOpen = false;   // after the reply
  bool isConcluded = false;  // the end of the reply has been sent
  bool awaitsAnswer = false;
  bool isConversation = false;
  std::int64_t largest = kLargestUnauthenticated;
  MemoryLimit memory;
  std::function<void(bool)> onClientWait;
  std::function<void(std::span<const std::byte>)> onRequestComplete;
  int waits = 0;  // number of ClientWait objects
  std::chrono::nanoseconds patience;
  // After a failed read the following data can't be interpreted, so all further reads fail.
  Status readFailure;
  Status writeFailure;
  std::vector<std::byte> writeBuffer;
  std::vector<std::byte> recorded;  // recorded data, or data to be read again
  std::size_t replayed = 0;         // bytes of them that have been read again
  bool isRecording = false;
  std::vector<std::byte>* copy = nullptr;  // receives all data that is read
  // Destroyed first, as it may shut down the connection.
  std::optional<UnauthenticatedClients::Registration> unauthenticatedClient;
};

template <typename Step>
Status ClientLink::ReadTogether(Step step) {
  if (!processes || isReadByAll) return step();
  Communicator& all = *processes;
  const int general = all.Size() - 1;
  const LocalReads alone(*this);
  std::vector<std::byte> input;
  Status status;
  if (all.Rank() == general) {
    copy = &input;
    status = Attempt(step);
    copy = nullptr;
  }
  auto bytes = static_cast<std::int64_t>(input.size());
  RETURN_IF_FAILED(BroadcastResult(all, general, status, std::as_writable_bytes(std::span(&bytes, 1))));
  RETURN_IF_FAILED(Agreed(all, [&] { return input.resize(static_cast<std::size_t>(bytes)), Status(); }));
  all.Broadcast(input, general);
  return Agreed(all, [&] {
    if (all.Rank() == general) return Status();
    recorded = std::move(input);
    replayed = 0;
    return step();
  });
}

template <typename Container>
Status ClientLink::Read(Container& target, std::int64_t count) {
  using Value = typename Container::value_type;
  static_assert(std::is_trivially_copyable_v<Value>);
  const Status status = ReadCounted(target, count);
  if constexpr (std::is_same_v<Value, QJChar>) ReplaceNonCharacters(target);
  return status;
}

template <typename Container>
Status ClientLink::ReadCounted(Container& target, std::int64_t count) {
  using Value = typename Container::value_type;
  constexpr std::size_t kFirstCount = kFirstChunk / sizeof(Value);

  target.clear();
  if (count < 0 || count > largest / std::int64_t{sizeof(Value)}) return Fail(ZOLT_E_NO_MEMORY);
  const auto wanted = static_cast<std::size_t>(count);
  while (target.size() < wanted) {
    const std::size_t have = target.size(), next = std::min(wanted, std::max(2 * have, kFirstCount));
    const auto grow = [&] {
      RETURN_IF_FAILED(AskForMemory((next - have) * sizeof(Value)));
      target.resize(next);
      return Status();
    };
    // Large allocations may fail in any process, so all must agree. Small ones fail only for an
    // unauthenticated client that has to disconnect; the other processes then wait for data in any case.
    const bool isAgreed = processes && have > 0;
    Status status = isAgreed ? Agreed(*processes, grow) : grow();
    if (status.Failed()) {
      status = Fail(isAgreed ? status : Agree(status, {}));
    } else {
      status = Read(std::as_writable_bytes(std::span(target).subspan(have)));
    }
    if (status.Ok()) continue;
    target.clear();
    return status;
  }
  return {};
}

}  // namespace zolt
