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
  } catch (const std::length_error&) {  // thrown by containers for sizes beyond their maximum
    return ZOLT_E_NO_MEMORY;
  } catch (const Fault& fault) {
    return fault.Code();
  } catch (const Interrupted& interrupted) {
    return interrupted.reason;
  } catch (const CollectiveFailure& failed) {
    return failed.status;
  } catch (const std::exception&) {
    return ZOLT_E_EXCEPTION;
  }
}

namespace {

constexpr std::size_t kSmall = 4096;  // bytes that are sent together with their status
// Sent without a preceding handshake, which would take twice as long.
constexpr std::size_t kFirstPart = 32 * 1024;

}  // namespace

Status BroadcastResult(Communicator& grid, int from, Status status, std::span<std::byte> data) {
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
  std::array<std::byte, sizeof size + kFirstPart> message;
  const auto beginning = data.first(std::min(data.size(), kFirstPart));
  std::memcpy(message.data(), &size, sizeof size);
  std::ranges::copy(beginning, message.begin() + sizeof size);
  grid.Send(std::span(message).first(sizeof size + beginning.size()), to, tag);
  if (size <= kFirstPart) return;
  bool hasRoom;
  grid.Receive(std::as_writable_bytes(std::span(&hasRoom, 1)), to, tag);
  if (hasRoom) grid.Send(data.subspan(kFirstPart), to, tag);
}

Status ReceiveWhole(Communicator& grid, std::vector<std::byte>& data, int from, int tag) {
  std::uint64_t size;
  std::array<std::byte, sizeof size + kFirstPart> message;
  const auto head = std::span(message).first(grid.Probe(from, tag).bytes);
  grid.Receive(head, from, tag);
  std::memcpy(&size, head.data(), sizeof size);
  const Status status = Attempt([&] {
    CheckCapacity(data, size);
    data.resize(size);
    return Status();
  });
  const bool hasRoom = status.Ok();
  if (hasRoom) std::ranges::copy(head.subspan(sizeof size), data.begin());
  if (size <= kFirstPart) return status;
  grid.Send(std::as_bytes(std::span(&hasRoom, 1)), from, tag);
  if (hasRoom) grid.Receive(std::span(data).subspan(kFirstPart), from, tag);
  return status;
}

void EndGridIfDiverged(Communicator& grid) {
  try {
    throw;
  } catch (const CollectiveFailure&) {
  } catch (...) {
    if (grid.Size() > 1) grid.Abort(GetMessageText(CaughtStatus()));
  }
}

namespace {

// Reduces to the smallest code, compared as signed numbers.
struct Outcome {
  std::int64_t code;
  void Merge(Outcome other) { code = std::min(code, other.code); }
};

}  // namespace

Status ReduceAgreed(Communicator& grid, Status mine, std::span<std::byte> records, std::size_t recordSize,
                    const Communicator::Merge& merge) {
  if (grid.Size() == 1 || records.size() > kSmall) {
    RETURN_IF_FAILED(ReconcileStatus(grid, mine));
    grid.Reduce(records, recordSize, merge);
    return {};
  }
  ++grid.agreements;
  if (grid.onAgreement) mine = grid.onAgreement(mine);
  Outcome outcome{static_cast<std::int32_t>(mine.Code())};
  constexpr std::size_t kHead = sizeof outcome;
  std::array<std::byte, kHead + kSmall> message;
  const auto all = std::span(message).first(kHead + records.size()), merged = all.subspan(kHead);
  std::memcpy(all.data(), &outcome, kHead);
  std::ranges::copy(records, merged.begin());
  grid.Reduce(all, all.size(), [&](const std::byte* from, std::byte* into, std::size_t) {
    MergeRecords<Outcome>(from, into, 1);
    merge(from + kHead, into + kHead, records.size() / recordSize);
  });
  std::memcpy(&outcome, all.data(), kHead);
  if (outcome.code == 0) std::ranges::copy(merged, records.begin());
  return Status(static_cast<std::uint32_t>(outcome.code));
}

namespace {

struct Sum {
  double value;
  void Merge(Sum other) { value += other.value; }
};

}  // namespace

void AddOverGrid(Communicator& grid, std::span<double> numbers) {
  grid.Reduce(std::as_writable_bytes(numbers), sizeof(double), MergeRecords<Sum>);
}

Status AddOverGrid(Communicator& grid, Status mine, std::span<double> numbers) {
  return ReduceAgreed(grid, mine, std::as_writable_bytes(numbers), sizeof(double), MergeRecords<Sum>);
}

void CombineOverGrid(Communicator& grid, std::span<std::byte> bytes) {
  const auto unite = [](const std::byte* from, std::byte* into, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) into[i] |= from[i];
  };
  grid.Reduce(bytes, 1, unite);
}

}  // namespace zolt
