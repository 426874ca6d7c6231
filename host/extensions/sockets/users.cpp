// Finds the user of the peer process of a connection. For local sockets the system provides it directly. For
// TCP connections within this machine, the system's socket list contains both ends, and the entry of the peer
// has its user.
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <sys/socket.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include "host/api/descriptors.h"
#include "host/extensions/sockets/ends.h"

namespace zolt {
namespace {

constexpr auto kUnknownUser = static_cast<uid_t>(-1);

// Queries the system by netlink. Returns nothing if that isn't supported.
std::optional<uid_t> QueryUser(const Endpoint& from, const Endpoint& to) {
  struct {
    nlmsghdr head;
    inet_diag_req_v2 wanted;
  } request{};
  request.head = {.nlmsg_len = sizeof request,
                  .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                  .nlmsg_flags = NLM_F_REQUEST,
                  .nlmsg_seq = 0,
                  .nlmsg_pid = 0};
  request.wanted.sdiag_family = AF_INET6;
  request.wanted.sdiag_protocol = IPPROTO_TCP;
  request.wanted.idiag_states = ~0U;
  inet_diag_sockid& ends = request.wanted.id;
  std::memcpy(ends.idiag_src, &from.address, sizeof from.address);
  std::memcpy(ends.idiag_dst, &to.address, sizeof to.address);
  ends.idiag_sport = from.port;
  ends.idiag_dport = to.port;
  ends.idiag_cookie[0] = ends.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

  struct {
    nlmsghdr head;
    inet_diag_msg found;
    std::array<std::byte, 4096> more;
  } reply;
  const Descriptor system(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  const bool isSent = system && send(system.Number(), &request, sizeof request, 0) == sizeof request;
  const ssize_t length = isSent ? recv(system.Number(), &reply, sizeof reply, 0) : -1;
  const bool isFound = length >= static_cast<ssize_t>(sizeof reply.head + sizeof reply.found) &&
                       reply.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
  if (!isFound) return {};
  // An inode of 0 means that the socket is closed already.
  return reply.found.idiag_inode != 0 ? reply.found.idiag_uid : kUnknownUser;
}

std::string TextOf(const Endpoint& end) {
  std::array<std::uint32_t, 4> words;
  std::memcpy(&words, &end.address, sizeof words);
  char text[40];
  std::snprintf(text, sizeof text, "%08X%08X%08X%08X:%04X", words[0], words[1], words[2], words[3],
                ntohs(end.port));
  return text;
}

// Searches the list in /proc, which takes thousands of times longer.
uid_t SearchForUser(const Endpoint& from, const Endpoint& to) {
  const std::string wantedFrom = TextOf(from), wantedTo = TextOf(to);
  for (const bool isOld : {true, false}) {
    const std::string before = isOld ? "0000000000000000FFFF0000" : "";  // IPv4 addresses in the form of IPv6
    std::ifstream lines(isOld ? "/proc/net/tcp" : "/proc/net/tcp6");
    std::string line;
    std::getline(lines, line);  // the header
    while (std::getline(lines, line)) {
      // number: address:port address:port state queues timer retries user timeout inode
      std::istringstream fields(line);
      std::string number, local, remote, state, queues, timer, retries;
      uid_t user;
      std::uint64_t timeout, inode;
      fields >> number >> local >> remote >> state >> queues >> timer >> retries >> user >> timeout >> inode;
      if (fields && inode != 0 && before + local == wantedFrom && before + remote == wantedTo) return user;
    }
  }
  return kUnknownUser;
}

uid_t PeerUser(int connection) {
  ucred other{};
  socklen_t length = sizeof other;
  int domain = 0;
  socklen_t domainLength = sizeof domain;
  if (getsockopt(connection, SOL_SOCKET, SO_DOMAIN, &domain, &domainLength) != 0) return kUnknownUser;
  if (domain == AF_UNIX) {
    const bool isKnown = getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &other, &length) == 0;
    return isKnown ? other.uid : kUnknownUser;
  }
  const Endpoint own = EndpointOf(getsockname, connection), peer = EndpointOf(getpeername, connection);
  const std::optional<uid_t> user = QueryUser(peer, own);
  return user ? *user : SearchForUser(peer, own);
}

}  // namespace

uid_t PeerUser(const Descriptor& connection) { return PeerUser(connection.Number()); }

uid_t PeerUser(const QJSocket& connection) { return PeerUser(connection.Descriptor()); }

}  // namespace zolt
