#include "server/direct_connections.h"

#include <ifaddrs.h>
#include <netdb.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "host/api/descriptors.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/agree.h"
#include "runtime/process/secret_listener.h"

namespace zolt {
namespace {

constexpr Milliseconds kConnectPatience{30'000};
constexpr Milliseconds kLook{100};  // interval for checking the client

// What the General knows of a client.
struct Origin {
  std::string addresses;  // see AddressesOf
  uid_t user;             // -1 if unknown
};

// All addresses of a client, separated by blanks. For a client on this machine: those of the machine.
std::string AddressesOf(const std::string& client) {
  std::string addresses = ' ' + client + ' ';
  ifaddrs* first = nullptr;
  const bool isHere = client.starts_with("127.") || client == "::1";
  if (!isHere || getifaddrs(&first) != 0) return addresses;
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr) continue;
    const int family = entry->ifa_addr->sa_family;
    if (family != AF_INET && family != AF_INET6) continue;
    const auto length =
        static_cast<socklen_t>(family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
    std::array<char, NI_MAXHOST> text;
    if (getnameinfo(entry->ifa_addr, length, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST) == 0) {
      (addresses += text.data()) += ' ';
    }
  }
  freeifaddrs(first);
  return addresses;
}

// Other clients have no token and are recognized by their address, and by their user if the system tells it.
std::unique_ptr<QJSocket> AcceptFrom(QJListener& listener, const Origin& origin) {
  constexpr auto kUnknown = static_cast<uid_t>(-1);
  std::unique_ptr<QJSocket> client = listener.Accept(kLook);
  if (!client || origin.addresses.find(' ' + client->PeerAddress() + ' ') == std::string::npos)
    return nullptr;
  const uid_t user = origin.user == kUnknown ? kUnknown : PeerUser(*client);
  return user == kUnknown || user == origin.user ? std::move(client) : nullptr;
}

// Accepts the client of the request. Other programs that connect to the port are rejected.
Status AcceptClient(const RequestContext& ccx, QJListener& listener, const Origin& origin,
                    std::shared_ptr<QJSocket>& client) {
  const bool hasToken = ccx.header.flags2 & flag2::processesAskForToken;
  SecretListener secretListener(listener, std::as_bytes(std::span(&ccx.header.value1, 1)));
  const auto end = std::chrono::steady_clock::now() + kConnectPatience;
  while (!ccx.client.IsAbandoned() && std::chrono::steady_clock::now() < end) {
    client = hasToken ? secretListener.AcceptExpected(kLook) : AcceptFrom(listener, origin);
    if (client) return {};
  }
  return ZOLT_E_CLIENT_IO;
}

}  // namespace

Status ConnectCaptains(RequestContext& ccx) {
  Communicator& grid = ccx.Grid();
  if (grid.Size() == 1 || ccx.header.flags & flag::readByGeneral) return {};
  const int general = grid.Size() - 1;
  const bool isCaptain = grid.Rank() != general;

  std::unique_ptr<QJListener> listener;
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    const bool isReady = !isCaptain || QJListener::Listen(0, QJListener::Reach::Everywhere, listener).Ok();
    return isReady ? Status() : ZOLT_E_CLIENT_IO;
  }));
  const std::vector<std::int32_t> ports =
      GatherOverGrid(grid, isCaptain ? std::int32_t{listener->Port()} : std::int32_t{0});
  ccx.client.Write(general);
  ccx.client.Write(std::as_bytes(std::span(ports)));

  Origin origin{isCaptain ? "" : AddressesOf(ccx.client.PeerAddress()), ccx.client.User()};
  BroadcastWhole(grid, general, origin.addresses);
  grid.Broadcast(origin.user, general);
  std::shared_ptr<QJSocket> own;
  const ClientLink::ClientWait silence(ccx.client);
  const Status status =
      Agreed(ccx, [&] { return isCaptain ? AcceptClient(ccx, *listener, origin, own) : ccx.client.Flush(); });
  const bool isOurs = ccx.header.flags2 & flag2::processesAskForToken;  // expects a status from each process
  ccx.client.Connect(std::move(own), ccx.action->reply == Action::Reply::RowsFromAll && !isOurs);
  return status;
}

}  // namespace zolt
