// One end of a connection that carries these messages. It waits as long as nobody interrupts this thread.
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

struct Message {
  MessageHead head{};
  std::vector<std::byte> rest{};

  // Its beginning; false when it is shorter.
  template <WireRecord Record>
  bool Read(Record& record) const {
    static_assert(offsetof(Record, head) == 0);
    if (sizeof head + rest.size() < sizeof record) return false;
    record.head = head;
    std::memcpy(reinterpret_cast<std::byte*>(&record) + sizeof head, rest.data(),
                sizeof record - sizeof head);
    return true;
  }
  // What follows such a record.
  template <typename Record>
  std::span<const std::byte> Behind() const {
    return std::span(rest).subspan(sizeof(Record) - sizeof head);
  }
};

inline Text TextOf(std::span<const std::byte> bytes) {
  Text text(bytes.size() / sizeof(QJChar), U'\0');
  std::memcpy(text.data(), bytes.data(), text.size() * sizeof(QJChar));
  return text;
}

// Failures are ZOLT_E_CLIENT_IO when the other end has gone, and whatever interrupts the thread.
class MessageLine {
 public:
  explicit MessageLine(std::unique_ptr<QJSocket> connected) : socket(std::move(connected)) {}

  bool WaitReadable(Milliseconds limit) const { return socket->WaitReadable(limit); }

  Status Read(std::span<std::byte> target);
  template <typename Container>
  Status Read(Container& target, std::int64_t count);
  Status Read(Message& message);  // QJ_E_SERVICE_REFUSED for one without a whole head

  Status Write(std::span<const std::byte> data);
  template <WireRecord Record>
  Status Write(const Record& record) {
    return Write(std::as_bytes(std::span(&record, 1)));
  }

 private:
  const std::unique_ptr<QJSocket> socket;
};

// Memory comes with the bytes, whatever the other end announces.
template <typename Container>
Status MessageLine::Read(Container& target, std::int64_t count) {
  using Value = typename Container::value_type;
  constexpr std::size_t kPiece = (std::size_t{1} << 20) / sizeof(Value);
  if (count < 0) return QJ_E_SERVICE_REFUSED;
  const auto wanted = static_cast<std::size_t>(count);
  target.clear();
  while (target.size() < wanted) {
    const std::size_t before = target.size(), next = std::min(wanted, std::max(2 * before, kPiece));
    AskForRoom(target, next);
    target.resize(next);
    RETURN_IF_FAILED(Read(std::as_writable_bytes(std::span(target).subspan(before))));
  }
  return {};
}

}  // namespace zolt
