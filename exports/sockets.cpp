/*
 * Turns partial socket transfers into complete ones: a loop repeats reads or writes until the
 * requested length is reached, an error occurs or nothing more arrives. Shared reads add two
 * broadcasts, first the status and then the data, so processes without the socket get the same
 * result. Small writes collect in a stage that goes out before it would become full; the bytes
 * left at the end need an explicit flush.
 */
#include "exports/sockets.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <span>
#include <utility>

#include "exports/grid.h"
#include "request/flags.h"

namespace {

using zolt::Transfer;

constexpr std::uint32_t kOver = 0xFFFFFFFF;

// Repeats the step until all bytes have been transferred.
template <typename Byte, typename Step>
std::uint32_t Move(Byte* first, std::uint64_t& length, Step step) {
  // `length` is both the request and the running total, so its initial value must be kept in the
  // span before the loop resets it.
  const std::span bytes(first, length);
  std::uint32_t result = 0;
  for (length = 0; length < bytes.size() && result == 0;) {
    const Transfer some = step(bytes.subspan(length));
    length += some.moved;
    // A step that succeeds without bytes would repeat forever, so it ends the loop. If 100 bytes
    // are wanted and the steps deliver 60 and then 0, `length` is 60 and the result 0xFFFFFFFF.
    const bool isOver = some.status == zolt::QJ_E_WAIT_TIMEOUT || (some.status.Ok() && some.moved == 0);
    result = isOver ? kOver : some.status.Code();
  }
  return result;
}

std::uint32_t Read(zolt::QJSocket& socket, void* buffer, std::uint64_t& length, zolt::Milliseconds limit) {
  return Move(static_cast<std::byte*>(buffer), length,
              [&](std::span<std::byte> rest) { return socket.Read(rest, limit); });
}

// Called if a module would continue without data that it needs.
[[noreturn]] void AbortGrid() {
  if (gridstuff) gridstuff->World().Abort("A module reads from a client that this process doesn't have.");
  std::abort();
}

std::uint32_t ReadForAll(zolt::QJSocket* socket, void* buffer, std::uint64_t& length,
                         zolt::Milliseconds limit, zolt::Communicator* members, std::uint32_t flags) {
  const bool isShared = members && flags & zolt::flag::readByGeneral;
  if (!socket && !isShared) AbortGrid();
  std::uint32_t result = socket ? Read(*socket, buffer, length, limit) : 0;
  if (!isShared) return result;
  const int reader = members->Size() - 1;
  // The status goes first because it decides in each process whether the data broadcast follows.
  // After a success the reader has the whole requested length.
  members->Broadcast(result, reader);
  if (result == 0 && length > 0) members->Broadcast({static_cast<std::byte*>(buffer), length}, reader);
  if (result != 0 && !socket) length = 0;
  return result;
}

}  // namespace

std::uint32_t safeRead(zolt::QJSocket* socket, void* buffer, std::uint64_t* length, std::uint32_t*) {
  if (!socket) AbortGrid();
  return Read(*socket, buffer, *length, zolt::kNoLimit);
}

std::uint32_t safeWrite(zolt::QJSocket* socket, const void* buffer, std::uint64_t* length, std::uint32_t*) {
  if (!socket) return 0;
  return Move(static_cast<const std::byte*>(buffer), *length,
              [&](std::span<const std::byte> rest) { return socket->Write(rest); });
}

std::uint32_t safeReadWithBcast(zolt::QJSocket* socket, void* buffer, std::uint64_t* length, std::uint32_t*,
                                zolt::Communicator* members, std::uint32_t flags) {
  const std::uint32_t result = ReadForAll(socket, buffer, *length, zolt::kNoLimit, members, flags);
  if (result != 0) std::fill_n(static_cast<std::byte*>(buffer), *length, std::byte{0});
  return result;
}

std::uint32_t safeReadWithBcastTO(zolt::QJSocket* socket, zolt::QJSelector* selector, void* buffer,
                                  std::uint64_t* length, std::int32_t limit, std::uint32_t*,
                                  zolt::Communicator* members, std::uint32_t flags) {
  // Without a selector this process counts as one without the socket. Negative limits become 0.
  return ReadForAll(selector ? socket : nullptr, buffer, *length, zolt::Milliseconds(std::max(limit, 0)),
                    members, flags);
}

std::uint32_t safeReadWithTimeout(zolt::QJSocket* socket, zolt::QJSelector*, void* buffer,
                                  std::uint64_t* length, std::int32_t limit, std::uint32_t*) {
  if (!socket) AbortGrid();
  return Read(*socket, buffer, *length, zolt::Milliseconds(std::max(limit, 0)));
}

std::uint32_t safeWriteBuffered(WriteStage* stage, zolt::QJSocket* socket, const void* data,
                                std::uint64_t* length, std::uint32_t* detail) {
  constexpr std::uint64_t kRoom = sizeof stage->data;
  // Filling the stage exactly also flushes: 16000 used bytes and 384 new ones reach 16384. The
  // flush precedes a large direct write too, which keeps the bytes in order.
  if (static_cast<std::uint64_t>(stage->used) + *length >= kRoom) {
    if (const std::uint32_t result = safeWriteFlush(stage, socket)) return result;
  }
  if (*length >= kRoom) return safeWrite(socket, data, length, detail);
  std::memcpy(stage->data + stage->used, data, *length);
  stage->used += static_cast<std::int32_t>(*length);
  return 0;
}

std::uint32_t safeWriteFlush(WriteStage* stage, zolt::QJSocket* socket) {
  // `used` is reset before the write, so a failed flush drops the staged bytes.
  auto length = static_cast<std::uint64_t>(std::exchange(stage->used, 0));
  return length == 0 ? 0 : safeWrite(socket, stage->data, &length, nullptr);
}
