#include "request/client_link.h"

#include <poll.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <chrono>

#include "host/api/descriptors.h"

namespace zolt {
namespace {

constexpr std::size_t kWriteBuffer = 16 * 1024;  // bytes

// A client may keep the server waiting for this long in total before the request counts as waiting. Clients
// that send much may take longer.
constexpr std::chrono::milliseconds kPatience{50};
constexpr std::chrono::microseconds kForAByte{1};

}  // namespace

ClientLink::ClientLink(std::shared_ptr<QJSocket> connection, const ShutdownSignals& end)
    : socket(std::move(connection)),
      endReading(end.reading.get_token(), EndReading{over, socket.get()}),
      endWriting(end.writing.get_token(), EndWriting{socket.get()}),
      patience(kPatience) {
  // A reply that has begun can be finished without further memory.
  if (socket) writeBuffer.reserve(kWriteBuffer);
}

void ClientLink::CountAsUnauthenticated(UnauthenticatedClients& unauthenticated) {
  largest = kLargestUnauthenticated;
  unauthenticatedClient.emplace(unauthenticated, [this] { GiveUp(); });
}

uid_t ClientLink::User() const { return socket ? PeerUser(*socket) : static_cast<uid_t>(-1); }

Status ClientLink::AwaitAdmission() {
  if (!unauthenticatedClient) return {};
  const ClientWait silence(*this);
  return unauthenticatedClient->AwaitAdmission(Over()) ? Status() : ZOLT_E_CLIENT_IO;
}

void ClientLink::EndReading::operator()() const noexcept {
  (void)over.request_stop();
  if (socket) ::shutdown(socket->Descriptor(), SHUT_RD);
}

void ClientLink::EndWriting::operator()() const noexcept {
  if (socket) socket->Shutdown();
}

void ClientLink::Connect(std::shared_ptr<QJSocket> own, bool isForData) {
  isReadByAll = true;
  if (!own) return;
  isUnused = isForData;
  const std::lock_guard guard(connecting);
  socket = std::move(own);
}

void ClientLink::Disconnect() {
  Finish(kPatience);
  const std::lock_guard guard(connecting);
  socket.reset();
}

void ClientLink::GiveUp() {
  (void)over.request_stop();
  const std::lock_guard guard(connecting);
  if (socket) socket->Shutdown();  // also ends a write that waits for the client
}

Status ClientLink::Agree(Status mine, std::span<std::byte> data) {
  if (!processes) return mine;
  // No process relies on a client that sends the same data to all, or sends it at the same time.
  if (isReadByAll) {
    const ClientWait silence(*this);
    RETURN_IF_FAILED(ReconcileStatus(*processes, mine));
  }
  return BroadcastResult(*processes, processes->Size() - 1, mine, data);
}

Status ClientLink::Fail(Status status) {
  readFailure = status;
  return status;
}

Status ClientLink::AskForMemory(std::size_t bytes) {
  if (unauthenticatedClient) unauthenticatedClient->Take(bytes);
  if (unauthenticatedClient && IsAbandoned()) return ZOLT_E_CLIENT_IO;  // other clients need the memory
  return bytes > kMuch ? memory.CheckMemLimit(static_cast<double>(bytes)) : Status();
}

Status ClientLink::Read(std::span<std::byte> target) {
  if (target.empty()) return {};
  const Status status = Agree(ReadHere(target), target);
  if (status.Failed()) return Fail(status);
  if (copy) copy->insert(copy->end(), target.begin(), target.end());
  return {};
}

Status ClientLink::ReadConsent(Status refusal) {
  std::int32_t answer = 0;
  Status mine = ReadHere(std::as_writable_bytes(std::span(&answer, 1)));
  if (mine.Ok() && answer != 0) mine = refusal;
  const Status status = Agree(mine, {});
  return status.Ok() ? status : Fail(status);
}

bool ClientLink::WaitForInput(Milliseconds limit) {
  if (!socket || Flush().Failed()) return true;  // the next read reports the failure
  const ClientWait silence(*this);
  return socket->WaitReadable(limit);
}

// Sends or receives all bytes or fails. Beyond the usual delay the request counts as waiting for its client.
template <typename Bytes, typename Step>
Status ClientLink::Exchange(Bytes bytes, Step step) {
  const auto start = std::chrono::steady_clock::now();
  const auto limit = std::max(std::chrono::ceil<Milliseconds>(patience), Milliseconds(1));
  Transfer transfer = step(bytes, onClientWait ? limit : kNoLimit);
  patience -= std::chrono::steady_clock::now() - start;
  patience = std::min<std::chrono::nanoseconds>(patience + transfer.moved * kForAByte, kPatience);
  if (transfer.status == QJ_E_WAIT_TIMEOUT) {
    const ClientWait silence(*this);
    transfer = step(bytes.subspan(transfer.moved), kNoLimit);
  }
  return transfer.status.Ok() ? Status() : ZOLT_E_CLIENT_IO;
}

Status ClientLink::ReadHere(std::span<std::byte> target) {
  awaitsAnswer = false;
  if (replayed < recorded.size() && !isRecording) {
    target = target.subspan(ReplayHere(target));
    if (target.empty()) return {};
    if (!socket) return ZOLT_E_CLIENT_IO;
  }
  if (!socket || isUnused) return {};
  RETURN_IF_FAILED(readFailure);
  // If the client has sent data in advance, replies are collected: each message would wake the client.
  const std::size_t available = writeBuffer.empty() ? 0 : socket->ReadAtOnce(target);
  if (available < target.size()) {
    RETURN_IF_FAILED(Flush());
    RETURN_IF_FAILED(Exchange(target.subspan(available),
                              [this](auto rest, auto limit) { return socket->ReadExactly(rest, limit); }));
  }
  if (isRecording) recorded.insert(recorded.end(), target.begin(), target.end());
  return {};
}

Status ClientLink::ReadSome(std::span<std::byte> room, std::size_t& count) {
  count = 0;
  if (!socket) return Fail(ZOLT_E_CLIENT_IO);
  RETURN_IF_FAILED(readFailure);
  RETURN_IF_FAILED(Flush());
  Transfer transfer = socket->Read(room, Milliseconds(1));
  if (transfer.status == QJ_E_WAIT_TIMEOUT) {
    const ClientWait silence(*this);
    transfer = socket->Read(room);
  }
  count = transfer.moved;
  return transfer.status.Ok() && count > 0 ? Status() : Fail(ZOLT_E_CLIENT_IO);
}

std::size_t ClientLink::ReplayHere(std::span<std::byte> target) {
  const std::span rest = std::span(recorded).subspan(replayed);
  const std::size_t count = std::min(rest.size(), target.size());
  std::copy_n(rest.begin(), count, target.begin());
  replayed += count;
  if (replayed == recorded.size()) recorded = {};
  if (recorded.empty()) replayed = 0;
  return count;
}

void ClientLink::Write(std::span<const std::byte> data) {
  if (!socket || isSilent || isUnused) return;
  // Later writes report a failure again.
  if (writeBuffer.size() + data.size() >= kWriteBuffer) (void)Flush();
  if (data.size() >= kWriteBuffer) return Send(data);
  writeBuffer.insert(writeBuffer.end(), data.begin(), data.end());
}

Status ClientLink::Flush() {
  Send(writeBuffer);
  writeBuffer.clear();
  return writeFailure;
}

// The server closes its side first: the port of the side that does so stays in use for a while, and busy
// clients would run out of ports.
Status ClientLink::Conclude() {
  if (!socket || isKeptOpen || isConcluded || writeFailure.Failed()) return Flush();
  isConcluded = true;
  writeFailure = Exchange(std::span<const std::byte>(writeBuffer),
                          [this](auto rest, auto limit) { return socket->WriteLast(rest, limit); });
  writeBuffer.clear();
  return writeFailure;
}

void ClientLink::Send(std::span<const std::byte> data) {
  if (data.empty() || writeFailure.Failed()) return;
  writeFailure = Exchange(data, [this](auto rest, auto limit) { return socket->WriteAll(rest, limit); });
}

ClientLink::Relayed ClientLink::Relay(QJSocket& other) {
  std::vector<std::byte> chunk(kFirstChunk);
  Relayed relayed;
  pollfd ends[] = {{socket->Descriptor(), POLLIN, 0}, {other.Descriptor(), POLLIN, 0}};
  while (Flush().Ok() && !IsAbandoned()) {
    if (poll(ends, std::size(ends), -1) < 0 && errno != EINTR) break;
    if (ends[1].revents != 0) {
      const Transfer answer = other.Read(chunk);
      if (answer.status.Failed() || answer.moved == 0) break;
      Send(std::span(chunk).first(answer.moved));
      relayed.sent += answer.moved;
    }
    if (ends[0].revents != 0) {
      const Transfer words = socket->Read(chunk);
      const bool isOver = words.status.Failed() || words.moved == 0;
      // The client may have finished sending but still wait for the reply: the other server must know.
      if (isOver) ends[0].fd = -1;
      const Status passed =
          isOver ? other.ShutdownWrite() : other.WriteAll(std::span(chunk).first(words.moved)).status;
      if (relayed.sent == 0 && relayed.isWhole) {
        std::vector<std::byte>& data = relayed.unanswered;
        const auto input = std::span(chunk).first(words.moved);
        data.insert(data.end(), input.begin(), input.end());
        relayed.isWhole = data.size() <= kMuch;
      }
      if (passed.Failed()) break;
    }
  }
  return relayed;
}

void ClientLink::Finish(Milliseconds limit) {
  onClientWait = nullptr;  // no other thread waits for this request any more
  isKeptOpen = false;
  if (!socket || Conclude().Failed()) return;
  const auto end = std::chrono::steady_clock::now() + limit;
  std::array<std::byte, kWriteBuffer> ignored;
  for (;;) {
    const auto left = std::chrono::ceil<Milliseconds>(end - std::chrono::steady_clock::now());
    if (left <= kNoLimit) return;
    const Transfer transfer = socket->Read(ignored, left);
    if (transfer.moved == 0 || transfer.status.Failed()) return;
  }
}

}  // namespace zolt
