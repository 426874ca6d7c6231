#include "runtime/process/agree.h"

#include <algorithm>
#include <array>
#include <new>
#include <stdexcept>

#include "host/api/interruption.h"
#include "host/api/kernel.h"

namespace zolt {

Status CaughtStatus() {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    return ZOLT_E_NO_MEMORY;
  } catch (const std::length_error&) {  // a container that can't grow so far
    return ZOLT_E_NO_MEMORY;
  } catch (const Fault& fault) {
    return fault.Code();
  } catch (const Interrupted& interrupted) {
    return interrupted.reason;
  } catch (const FailedTogether& failed) {
    return failed.status;
  } catch (const std::exception&) {
    return ZOLT_E_EXCEPTION;
  }
}

namespace {

constexpr std::size_t kSmall = 4096;  // bytes that travel with what is said about them

}  // namespace

Status PassOn(Communicator& grid, int from, Status status, std::span<std::byte> data) {
  const bool isMine = grid.Rank() == from;
  ++grid.agreements;
  if (isMine && grid.onAgreement) status = grid.onAgreement(status);
  if (grid.Size() == 1) return status;

  std::uint32_t code = status.Code();
  std::array<std::byte, sizeof code + kSmall> message;
  const auto head = std::span(message).first(sizeof code + std::min(data.size(), kSmall));
  if (isMine) {
    std::memcpy(head.data(), &code, sizeof code);
    std::copy_n(data.begin(), head.size() - sizeof code, head.begin() + sizeof code);
  }
  grid.Broadcast(head, from);
  std::memcpy(&code, head.data(), sizeof code);
  if (code != 0) return Status(code);
  std::ranges::copy(head.subspan(sizeof code), data.begin());
  if (data.size() > kSmall) grid.Broadcast(data.subspan(kSmall), from);
  return {};
}

void SendWhole(Communicator& grid, std::span<const std::byte> data, int to, int tag) {
  const std::uint64_t size = data.size();
  std::array<std::byte, sizeof size + kSmall> message;
  const auto beginning = data.first(std::min(data.size(), kSmall));
  std::memcpy(message.data(), &size, sizeof size);
  std::ranges::copy(beginning, message.begin() + sizeof size);
  grid.Send(std::span(message).first(sizeof size + beginning.size()), to, tag);
  if (size <= kSmall) return;
  bool hasRoom;
  grid.Receive(std::as_writable_bytes(std::span(&hasRoom, 1)), to, tag);
  if (hasRoom) grid.Send(data.subspan(kSmall), to, tag);
}

Status ReceiveWhole(Communicator& grid, std::vector<std::byte>& data, int from, int tag) {
  std::uint64_t size;
  std::array<std::byte, sizeof size + kSmall> message;
  const auto head = std::span(message).first(grid.Probe(from, tag).bytes);
  grid.Receive(head, from, tag);
  std::memcpy(&size, head.data(), sizeof size);
  const Status status = Attempt([&] {
    AskForRoom(data, size);
    data.resize(size);
    return Status();
  });
  const bool hasRoom = status.Ok();
  if (hasRoom) std::ranges::copy(head.subspan(sizeof size), data.begin());
  if (size <= kSmall) return status;
  grid.Send(std::as_bytes(std::span(&hasRoom, 1)), from, tag);
  if (hasRoom) grid.Receive(std::span(data).subspan(kSmall), from, tag);
  return status;
}

void LeaveOthersBehind(Communicator& grid) {
  try {
    throw;
  } catch (const FailedTogether&) {
  } catch (...) {
    if (grid.Size() > 1) grid.Abort(GetMessageText(CaughtStatus()));
  }
}

void AddOverGrid(Communicator& grid, std::span<double> numbers) {
  const auto add = [](const std::byte* from, std::byte* into, std::size_t count) {
    for (; count > 0; --count, from += sizeof(double), into += sizeof(double)) {
      double mine, other;
      std::memcpy(&mine, into, sizeof mine);
      std::memcpy(&other, from, sizeof other);
      mine += other;
      std::memcpy(into, &mine, sizeof mine);
    }
  };
  grid.Reduce(std::as_writable_bytes(numbers), sizeof(double), add);
}

void UniteOverGrid(Communicator& grid, std::span<std::byte> bytes) {
  const auto unite = [](const std::byte* from, std::byte* into, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) into[i] |= from[i];
  };
  grid.Reduce(bytes, 1, unite);
}

}  // namespace zolt
