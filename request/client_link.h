// A request's connection to its client. Everything that a client says comes in here, and nothing of it is
// believed: a count is refused when it is negative or above the limit, and memory grows only with the bytes
// that have really arrived.
//
// On a grid reads are collective: all processes make the same calls in the same order and get the same status
// and the bytes that the General has read. Some clients connect to the Captains too and send the same bytes
// to each of them.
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
#include "request/strangers.h"
#include "runtime/process/agree.h"
#include "runtime/text/strings.h"
#include "tables/memory.h"

namespace zolt {

// How the server ends its conversations: first nobody waits for a client any more, a little later nobody
// writes to one either.
struct EndOfService {
  std::stop_source reading;
  std::stop_source writing;
  std::atomic<bool> isUrgent = false;  // requests that don't end soon are cut off
};

class ClientLink {
 public:
  // Bytes of one text or list.
  static constexpr std::int64_t kLargestOfStranger = Strangers::kMostBytes / 2;
  static constexpr std::int64_t kLargestOfOnlooker = std::int64_t{1} << 16;
  static constexpr std::int64_t kLargestInput = std::int64_t{1} << 30;

  // `connection` is null in a process that has none; writes do nothing there.
  ClientLink(std::shared_ptr<QJSocket> connection, const EndOfService& end);

  // From now on reads are shared by the members of `group`, the General being the last.
  void Share(Communicator& members) { group = &members; }
  // Gives a Captain a connection of its own. All processes of the request must know that there are such.
  void Connect(std::shared_ptr<QJSocket> own);
  bool IsReadByAll() const { return isReadByAll; }

  // While this lives the process reads without the others.
  class Alone {
   public:
    explicit Alone(ClientLink& client) : link(client), others(std::exchange(client.group, nullptr)) {}
    ~Alone() { link.group = others; }
    Alone(const Alone&) = delete;
    Alone& operator=(const Alone&) = delete;

   private:
    ClientLink& link;
    Communicator* const others;
  };

  void ObserveLimit(const MemoryLimit& limit) { memory = limit; }

  // The client has proved no right, or has its answer: it must go when others need what it holds.
  void JoinStrangers(Strangers& strangers);
  // It asks what anybody may ask, which takes few words.
  void ExpectLittle() { largest = kLargestOfOnlooker; }
  // Returns when the workers may take part in the request, which strangers have to wait for.
  Status WaitForVisit();
  // The client is no stranger any more. It may send much as long as there is memory.
  void Trust(const MemoryLimit& limit) {
    largest = kLargestInput;
    memory = limit;
    stranger.reset();
  }

  // What a client says to the General before the Captains come, for them to read it again.
  void Record() { isRecording = true; }
  std::vector<std::byte> TakeRecord() {
    isRecording = false;
    return std::exchange(heard, {});
  }
  void Repeat(std::vector<std::byte> record) { heard = std::move(record); }
  std::span<const std::byte> Heard() const { return heard; }  // so far

  // Passes on what the client and another server say to each other, until that has said all.
  struct Relayed {
    std::size_t told = 0;                 // bytes that the client got
    std::vector<std::byte> unanswered{};  // what it said, when it got none
    bool isWhole = true;                  // unless that was too much to keep
  };
  Relayed Relay(QJSocket& other);

  // Passes on what the client says from now on, once it has asked its question: should this server end before
  // the answer, another one may take its place.
  void TellQuestion(std::function<void(std::span<const std::byte>)> tell) {
    tellQuestion = std::move(tell);
    isRecording = true;
  }

  // Tells that the request waits for a client's words, or for room for the server's, and that it goes on.
  void OnSilence(std::function<void(bool isSilent)> tell) { onSilence = std::move(tell); }

  // While this lives the request does nothing but wait for clients: other processes for this one, or other
  // requests for theirs.
  class Silence {
   public:
    explicit Silence(ClientLink& client) : link(client) {
      if (link.silences++ == 0 && link.onSilence) link.onSilence(true);
    }
    ~Silence() {
      if (--link.silences == 0 && link.onSilence) link.onSilence(false);
    }
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;

   private:
    ClientLink& link;
  };

  // Exactly as many bytes as the target has.
  Status Read(std::span<std::byte> target);
  template <typename Record>
  requires std::is_trivially_copyable_v<Record> Status Read(Record& record) {
    return Read(std::as_writable_bytes(std::span(&record, 1)));
  }
  // `count` elements of a text or a vector. Texts hold only characters afterwards.
  template <typename Container>
  Status Read(Container& target, std::int64_t count);

  // For what is made of the client's words and takes more than they did. All processes of the request make
  // it.
  Status AskForRoom(std::size_t bytes) {
    const auto ask = [&] { return AskForMemory(bytes); };
    return group && bytes > kMuch ? Agreed(*group, ask) : ask();
  }

  // What a single process gets to hear next, at least a byte. For clients that say much in small pieces.
  Status ReadSome(std::span<std::byte> room, std::size_t& count);

  // Carries out many small reads on a grid with a few messages to the others, not one for each. The step does
  // nothing but read, and the same in all processes; it returns its first failure.
  template <typename Step>
  Status ReadTogether(Step step);

  // Small pieces are collected and leave before the next read or with Flush, whose status tells about all
  // writes before it. After a failure they do nothing.
  void Write(std::span<const std::byte> data);
  template <WireRecord Record>
  void Write(const Record& record) {
    Write(std::as_bytes(std::span(&record, 1)));
  }
  void WriteText(TextView text) { Write(std::as_bytes(std::span(text))); }
  void WriteBytes(std::string_view bytes) { Write(std::as_bytes(std::span(bytes))); }
  Status Flush();
  // The same at the end of the answer. The client hears with it that nothing follows, unless something does.
  Status Conclude();
  void KeepOpen() { isKeptOpen = true; }
  // Whether nothing reaches the client any more.
  bool IsBroken() const { return writeFailure.Failed(); }

  // Whether the client says something, or has gone, before the limit has passed.
  bool WaitForWords(Milliseconds limit);

  std::string PeerAddress() const { return socket ? socket->PeerAddress() : ""; }
  uid_t User() const;  // for whom the client runs; -1 when the system doesn't tell
  bool IsElsewhere() const { return socket && !socket->IsOfThisMachine(); }

  // For a Captain: the rest is for the General to say.
  void BeSilent() { isSilent = true; }
  // For a Captain that has failed: a client that goes on writing to it would never come to the others.
  void Disconnect();

  // Nothing is read from now on until the answer, so that whatever the client says means that it has given
  // up.
  void AwaitAnswer() {
    awaitsAnswer = !isConversation;
    if (tellQuestion) std::exchange(tellQuestion, nullptr)(TakeRecord());
  }
  // Some clients go on speaking while the request works on what they have said.
  void BeginConversation() {
    isConversation = true;
    if (std::exchange(tellQuestion, nullptr)) (void)TakeRecord();
  }
  void EndConversation() { isConversation = false; }
  // Whether it has said so or closed its side: it doesn't want the answer any more.
  bool HasGivenUp() const {
    if (IsAbandoned() || !socket) return IsAbandoned();
    return socket->PeerHasClosed() || (awaitsAnswer && socket->BytesAvailable() > 0);
  }
  // Ends the conversation. From any thread.
  void GiveUp();
  bool IsAbandoned() const { return over.stop_requested(); }
  std::stop_token Over() const { return over.get_token(); }  // by GiveUp, or with the server

  // Sends what is left, then waits for the client to close its side, so that no reply is lost on its way.
  void Finish(Milliseconds limit);

 private:
  static constexpr std::size_t kFirstPiece = 64 * 1024;  // bytes
  static constexpr std::size_t kMuch = 1024 * 1024;

  struct EndReading {
    const std::stop_source& over;
    QJSocket* socket;
    void operator()() const noexcept;
  };
  struct EndWriting {
    QJSocket* socket;
    void operator()() const noexcept;
  };

  // The outcome for all processes.
  Status Agree(Status mine, std::span<std::byte> data);
  Status Fail(Status status);
  Status AskForMemory(std::size_t bytes);
  template <typename Container>
  Status ReadCounted(Container& target, std::int64_t count);
  template <typename Bytes, typename Step>
  Status Exchange(Bytes bytes, Step step);
  Status ReadHere(std::span<std::byte> target);
  std::size_t RepeatHere(std::span<std::byte> target);
  void Send(std::span<const std::byte> data);

  const std::stop_source over;
  std::shared_ptr<QJSocket> socket;
  const std::stop_callback<EndReading> endReading;
  const std::stop_callback<EndWriting> endWriting;
  Communicator* group = nullptr;
  std::mutex connecting;     // of a socket that another thread may end
  bool isReadByAll = false;  // each from its own connection
  bool isSilent = false;
  bool isKeptOpen = false;   // beyond the answer
  bool isConcluded = false;  // the client has heard the end
  bool awaitsAnswer = false;
  bool isConversation = false;
  std::int64_t largest = kLargestOfStranger;
  MemoryLimit memory;
  std::function<void(bool)> onSilence;
  std::function<void(std::span<const std::byte>)> tellQuestion;
  int silences = 0;  // that have begun and not ended
  std::chrono::nanoseconds patience;
  Status readFailure;  // what follows a failed read can't be told apart any more: it fails too
  Status writeFailure;
  std::vector<std::byte> stage;
  std::vector<std::byte> heard;  // recorded, or to be repeated
  std::size_t repeated = 0;
  bool isRecording = false;
  std::vector<std::byte>* copy = nullptr;   // of what is read
  std::optional<Strangers::Stay> stranger;  // goes first: it may end the conversation
};

template <typename Step>
Status ClientLink::ReadTogether(Step step) {
  if (!group || isReadByAll) return step();
  Communicator& all = *group;
  const int general = all.Size() - 1;
  const Alone alone(*this);
  std::vector<std::byte> said;
  Status status;
  if (all.Rank() == general) {
    copy = &said;
    status = Attempt(step);
    copy = nullptr;
  }
  auto bytes = static_cast<std::int64_t>(said.size());
  RETURN_IF_FAILED(PassOn(all, general, status, std::as_writable_bytes(std::span(&bytes, 1))));
  RETURN_IF_FAILED(Agreed(all, [&] { return said.resize(static_cast<std::size_t>(bytes)), Status(); }));
  all.Broadcast(said, general);
  return Agreed(all, [&] {
    if (all.Rank() == general) return Status();
    heard = std::move(said);
    repeated = 0;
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
  constexpr std::size_t kFirstCount = kFirstPiece / sizeof(Value);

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
    // Memory for much may be missing in any process. For little only a stranger may get none, who has to go:
    // the others wait for his words then.
    const bool isAgreed = group && have > 0;
    Status status = isAgreed ? Agreed(*group, grow) : grow();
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
