#include "engines/new_tables/receiver.h"

namespace zolt {

Status RowReceiver::MakeRoom(std::int64_t wanted) {
  constexpr std::int64_t kPerProcess = std::int64_t{8} << 20;
  constexpr std::int64_t kMost = std::int64_t{64} << 20;
  RETURN_IF_FAILED(Finish());
  const std::int64_t usual = std::min(
      kPerProcess * std::max(static_cast<std::int64_t>(distributor.WorkerCount()), std::int64_t{1}), kMost);
  const std::int64_t bytes = std::clamp(wanted, std::min(received, usual), kMost);
  const std::int64_t whole =
      distributor.RoundUpToWholeTurns(std::max(bytes / rowLength, std::int64_t{1})) * rowLength;
  RETURN_IF_FAILED(file.Limit().Take(static_cast<std::size_t>(whole), rows));
  room = whole;
  return {};
}

}  // namespace zolt
