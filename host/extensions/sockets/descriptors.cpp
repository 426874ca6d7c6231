#include "host/api/descriptors.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

#include "host/extensions/sockets/deadline.h"

namespace zolt {
namespace {

// Address of a Unix socket.
struct PathAddress {
  sockaddr_un address{};
  socklen_t length = 0;

  const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&address); }
};

std::optional<PathAddress> AddressOf(const std::string& path) {
  PathAddress result;
  if (path.size() >= sizeof result.address.sun_path) return {};
  result.address.sun_family = AF_UNIX;
  path.copy(result.address.sun_path, path.size());
  result.length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());
  return result;
}

int OpenLocal(bool inMessages) {
  return socket(AF_UNIX, (inMessages ? SOCK_SEQPACKET : SOCK_STREAM) | SOCK_CLOEXEC, 0);
}

// Repeats calls that a signal has interrupted.
template <typename Call>
auto RetryInterrupted(Call call) {
  for (;;) {
    const auto result = call();
    if (result >= 0 || errno != EINTR) return result;
  }
}

// A message that contains data and a file descriptor.
class DescriptorMessage {
 public:
  explicit DescriptorMessage(std::span<std::byte> data) : part{data.data(), data.size()} {
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = CMSG_LEN(sizeof(int));
  }

  // Returns the number of bytes received; `number` is -1 if there was no descriptor.
  ssize_t Receive(int sender, int& number) {
    number = -1;
    const ssize_t count = RetryInterrupted([&] { return recvmsg(sender, &message, MSG_CMSG_CLOEXEC); });
    const cmsghdr* const head = count > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
    if (head && head->cmsg_level == SOL_SOCKET && head->cmsg_type == SCM_RIGHTS)
      std::memcpy(&number, CMSG_DATA(head), sizeof number);
    return count;
  }

  bool Send(int receiver, int number) {
    cmsghdr* const head = CMSG_FIRSTHDR(&message);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(sizeof number);
    std::memcpy(CMSG_DATA(head), &number, sizeof number);
    const ssize_t count = RetryInterrupted([&] { return sendmsg(receiver, &message, MSG_NOSIGNAL); });
    return std::cmp_equal(count, part.iov_len);
  }

 private:
  iovec part;
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message{};
};

// Dummy data for messages that only pass a descriptor.
using TwoBytes = std::array<std::byte, 2>;

}  // namespace

Descriptor fd_server_setup(const std::string& path, bool inMessages) {
  constexpr int kBacklog = 64;
  const std::optional address = AddressOf(path);
  Descriptor listener(address ? OpenLocal(inMessages) : -1);
  if (!listener) return listener;
  unlink(path.c_str());
  const int number = listener.Number();
  if (RetryInterrupted([&] { return bind(number, address->Get(), address->length); }) != 0)
    return Descriptor();
  chmod(path.c_str(), 0777);
  return RetryInterrupted([&] { return listen(number, kBacklog); }) == 0 ? std::move(listener) : Descriptor();
}

Descriptor fd_server_accept(const Descriptor& listener) {
  constexpr Milliseconds kPatience{30'000};
  if (!WaitFor(listener.Number(), POLLIN, Deadline(kPatience))) return Descriptor();
  return Descriptor(
      RetryInterrupted([&] { return accept4(listener.Number(), nullptr, nullptr, SOCK_CLOEXEC); }));
}

Descriptor recv_fd(const Descriptor& sender) {
  TwoBytes data;
  int number;
  (void)DescriptorMessage(data).Receive(sender.Number(), number);
  return Descriptor(number);
}

Descriptor fd_client_connect(const std::string& path, bool inMessages) {
  const std::optional address = AddressOf(path);
  Descriptor connection(address ? OpenLocal(inMessages) : -1);
  if (!connection) return connection;
  const auto reach = [&] { return connect(connection.Number(), address->Get(), address->length); };
  return RetryInterrupted(reach) == 0 ? std::move(connection) : Descriptor();
}

bool send_fd(const Descriptor& receiver, const Descriptor& file) {
  TwoBytes data{};
  return DescriptorMessage(data).Send(receiver.Number(), file.Number());
}

bool SendConnection(const QJSocket& receiver, const QJSocket& connection, std::span<const std::byte> data) {
  const std::span sent(const_cast<std::byte*>(data.data()), data.size());  // isn't modified
  return data.size() <= kMaxAttachedBytes &&
         DescriptorMessage(sent).Send(receiver.Descriptor(), connection.Descriptor());
}

std::unique_ptr<QJSocket> ReceiveConnection(const QJSocket& sender, std::vector<std::byte>& data) {
  std::byte room[kMaxAttachedBytes];
  int number;
  const ssize_t count = DescriptorMessage(room).Receive(sender.Descriptor(), number);
  data.assign(room, room + std::max(count, ssize_t{0}));
  return number < 0 ? nullptr : std::make_unique<QJSocket>(number);
}

std::unique_ptr<QJSocket> SocketOf(const Descriptor& connection) {
  return std::make_unique<QJSocket>(fcntl(connection.Number(), F_DUPFD_CLOEXEC, 0));
}

}  // namespace zolt
