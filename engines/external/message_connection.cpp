#include "engines/external/message_connection.h"

#include <utility>

namespace zolt {
namespace {

constexpr Milliseconds kCheckInterval{100};

// Repeats `step`, which transfers some bytes, until all are transferred.
template <typename Byte, typename Step>
Status MoveAll(std::span<Byte> bytes, Step step) {
  while (!bytes.empty()) {
    const Transfer moved = step(bytes);
    bytes = bytes.subspan(moved.moved);
    if (moved.status == QJ_E_WAIT_TIMEOUT) {
      CheckInterruption();
    } else if (moved.status.Failed() || moved.moved == 0) {
      return ZOLT_E_CLIENT_IO;
    }
  }
  return {};
}

}  // namespace

Status MessageConnection::Read(std::span<std::byte> target) {
  return MoveAll(target, [this](std::span<std::byte> rest) { return socket->Read(rest, kCheckInterval); });
}

Status MessageConnection::Write(std::span<const std::byte> data) {
  return MoveAll(data,
                 [this](std::span<const std::byte> rest) { return socket->Write(rest, kCheckInterval); });
}

Status MessageConnection::Read(Message& message) {
  RETURN_IF_FAILED(Read(std::as_writable_bytes(std::span(&message.head, 1))));
  if (std::cmp_less(message.head.length, sizeof message.head)) return QJ_E_SERVICE_REFUSED;
  return Read(message.rest, message.head.length - std::int64_t{sizeof message.head});
}

}  // namespace zolt
