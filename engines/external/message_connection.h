// One end of a connection between the server and a module process. Reads and writes block until this thread
// is interrupted.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "engines/external/messages.h"
#include "host/api/interruption.h"
#include "host/api/sockets.h"
#include "request/records.h"

namespace zolt {

// A message of any type: its header and the remaining bytes.
struct Message {
  MessageHeader head{};
  std::vector<std::byte> rest{};

  // Copies the start of the message to `record`. Returns false if the message is shorter.
  template <WireRecord Record>
  bool Read(Record& record) const {
    static_assert(offsetof(Record, head) == 0);
    if (sizeof head + rest.size() < sizeof record) return false;
    record.head = head;
    std::memcpy(reinterpret_cast<std::byte*>(&record) + sizeof head, rest.data(),
                sizeof record - sizeof head);
    return true;
  }
  // The bytes after such a record.
  template <typename Record>
  std::span<const std::byte> DataAfter() const {
    return std::span(rest).subspan(sizeof(Record) - sizeof head);
  }
};

inline Text TextOf(std::span<const std::byte> bytes) {
  Text text(bytes.size() / sizeof(QJChar), U'\0');
  std::memcpy(text.data(), bytes.data(), text.size() * sizeof(QJChar));
  return text;
}

// Functions fail with ZOLT_E_CLIENT_IO if the other end has closed the connection, and with the status of an
// interruption.
class MessageConnection {
 public:
  explicit MessageConnection(std::unique_ptr<QJSocket> connected) : socket(std::move(connected)) {}

  bool WaitReadable(Milliseconds limit) const { return socket->WaitReadable(limit); }

  Status Read(std::span<std::byte> target);
  template <typename Container>
  Status Read(Container& target, std::int64_t count);
  Status Read(Message& message);  // QJ_E_SERVICE_REFUSED if the header is invalid

  Status Write(std::span<const std::byte> data);
  template <WireRecord Record>
  Status Write(const Record& record) {
    return Write(std::as_bytes(std::span(&record, 1)));
  }

 private:
  const std::unique_ptr<QJSocket> socket;
};

// Allocates memory as bytes arrive, whatever count the other end announces.
template <typename Container>
Status MessageConnection::Read(Container& target, std::int64_t count) {
  using Value = typename Container::value_type;
  constexpr std::size_t kChunk = (std::size_t{1} << 20) / sizeof(Value);
  if (count < 0) return QJ_E_SERVICE_REFUSED;
  const auto wanted = static_cast<std::size_t>(count);
  target.clear();
  while (target.size() < wanted) {
    const std::size_t before = target.size(), next = std::min(wanted, std::max(2 * before, kChunk));
    CheckCapacity(target, next);
    target.resize(next);
    RETURN_IF_FAILED(Read(std::as_writable_bytes(std::span(target).subspan(before))));
  }
  return {};
}

}  // namespace zolt
