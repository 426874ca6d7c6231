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
  } catch (const std::exception&) {
    return ZOLT_E_EXCEPTION;
  }
}

Status PassOn(Communicator& grid, int from, Status status, std::span<std::byte> data) {
  constexpr std::size_t kSmall = 4096;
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

void LeaveOthersBehind(Communicator& grid) {
  if (grid.Size() > 1) grid.Abort(GetMessageText(CaughtStatus()));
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

}  // namespace zolt
