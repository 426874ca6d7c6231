/*
 * Carries the bytes of the helper protocol over the standard streams of a started program or over
 * a local socket. Small writes collect in a buffer, and each read sends that buffer first, so a
 * question has left before its answer is awaited. The first failed transfer sets isLost, after
 * which further transfers do nothing. Callers can therefore issue a series of calls and check
 * State once, but must not use values read before that check.
 */
#include "engines/hadoop/channel.h"

#include "host/api/files.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

constexpr std::size_t kBufferSize = 64 * 1024;  // bytes
constexpr Milliseconds kCheckInterval{100};     // interval of checks for interruptions

}  // namespace

Status HadoopChannel::Open(RequestContext& ccx, std::unique_ptr<HadoopChannel>& channel) {
  const QJHandle& host = ccx.instance.host;
  const Text installation = Option(host, U"OSENV.QJMPI_DIR");
  if (installation.empty()) return ZOLT_E_NO_MEMORY;
  const char* const node = ccx.instance.TalksToClients() ? "name" : "data";
  std::vector command{ToSystemPath(installation) + "/bin/start-" + node + "node-zolt-hadoop.sh"};
  const Text home = Option(host, U"OSENV.HADOOP_HOME");
  if (!home.empty()) command.push_back(ToSystemPath(home));
  auto helper = QJProgram::Start(command);
  if (!helper) return ccx.journal->Report(ZOLT_E_CONNECT_FAILED);
  channel.reset(new HadoopChannel(ccx, std::move(helper)));
  return {};
}

std::unique_ptr<HadoopChannel> HadoopChannel::OpenService(RequestContext& ccx, std::int32_t port) {
  constexpr Milliseconds kTimeout{10'000};
  if (port < 1 || port > 65535) return nullptr;
  auto connection = QJSocket::Connect("127.0.0.1", static_cast<std::uint16_t>(port), kTimeout);
  return std::unique_ptr<HadoopChannel>(connection ? new HadoopChannel(ccx, std::move(connection)) : nullptr);
}

// Transfers data until the request is interrupted, since helpers can take long.
template <typename Move>
void HadoopChannel::Transfer(std::size_t bytes, Move move) {
  // A timeout without data only gives a chance to check for interruption, and then the transfer
  // goes on. Zero bytes with another status mean that the connection has ended. Partial moves
  // continue at `done`.
  for (std::size_t done = 0; done < bytes && !isLost;) {
    const auto [moved, status] = move(done);
    done += moved;
    const bool hasEnded = moved == 0 && status != QJ_E_WAIT_TIMEOUT;
    isLost = hasEnded || (moved == 0 && CheckForInterrupt(ccx).Failed());
  }
}

void HadoopChannel::Write(std::span<const std::byte> data) {
  // Sending the buffer first keeps the order, since data of 64 KiB or more bypasses it. With 60
  // KiB waiting, another 5 KiB causes a flush and is then buffered.
  if (writeBuffer.size() + data.size() > kBufferSize) Flush();
  if (data.size() < kBufferSize) {
    writeBuffer.insert(writeBuffer.end(), data.begin(), data.end());
  } else {
    Transfer(data.size(), [&](std::size_t done) { return stream.Write(data.subspan(done), kCheckInterval); });
  }
}

void HadoopChannel::Flush() {
  const std::span<const std::byte> data = writeBuffer;
  Transfer(data.size(), [&](std::size_t done) { return stream.Write(data.subspan(done), kCheckInterval); });
  writeBuffer.clear();
}

void HadoopChannel::WriteText(std::string_view text) {
  Write(static_cast<std::int32_t>(text.size()));
  Write(std::as_bytes(std::span(text)));
}

void HadoopChannel::Read(std::span<std::byte> target) {
  Flush();
  Transfer(target.size(),
           [&](std::size_t done) { return stream.Read(target.subspan(done), kCheckInterval); });
}

std::string HadoopChannel::ReadText(std::int32_t most) {
  const auto length = Read<std::int32_t>();
  // After a refused length the text would still be in the stream and be taken for the next
  // numbers, so the channel is given up.
  isLost |= length < 0 || length > most;
  std::string text(isLost ? 0 : static_cast<std::size_t>(length), '\0');
  Read(std::as_writable_bytes(std::span(text)));
  return isLost ? std::string() : text;
}

std::int32_t HadoopChannel::ReadStatus(MessageUse use) {
  constexpr std::int32_t kMessageLimit = 1 << 20;
  const auto status = Read<std::int32_t>();
  // The positive result keeps a lost channel from passing for success or for a warning, which is
  // negative.
  if (isLost) return 1;
  if (status == 0) return 0;
  // A message follows each status other than 0 and has to be read even if it is dropped, or the
  // next read would start within it.
  const std::string message = ReadText(kMessageLimit);
  if (isLost) return 1;
  if (use == MessageUse::Journal && !message.empty()) {
    ccx.journal->Message(StatusLevel::Error, FromUtf8(message));
  }
  return status;
}

}  // namespace zolt
