/*
 * Exchanges UDP datagrams with processes on other machines, and watches those machines from a
 * listener thread. Describe gives the contact data of this process, and Begin needs such data of
 * all processes, in the order of their ranks, before anything can be sent. The thread receives
 * datagrams, passes on wake-ups and, in the first process of a machine, sends heartbeats and
 * counts the silence of the others. WakeUp sends directly from the thread of its caller.
 */
#include "host/grid/mpi/machine_datagrams.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace zolt {
namespace {

using namespace std::chrono_literals;

constexpr auto kHeartbeatInterval = 1s;
// The eighth heartbeat since the last datagram reports the loss, so about 8 seconds after it.
constexpr int kMostSilence = 8;    // missed heartbeats; a busy machine may miss some
constexpr auto kStaysAwake = 5ms;  // after a wake-up a process polls often enough for this time

sockaddr_in Address(in_addr address, std::uint16_t port) {
  sockaddr_in all{};
  all.sin_family = AF_INET;
  all.sin_addr = address;
  all.sin_port = port;
  return all;
}

int Open() {
  // Non-blocking, because ReceiveAll reads until nothing is left and must then return.
  const int opened = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  // Port 0 lets the system choose a free port, which Describe reads back. It stays in network byte
  // order everywhere.
  const sockaddr_in anywhere = Address({INADDR_ANY}, 0);
  (void)bind(opened, reinterpret_cast<const sockaddr*>(&anywhere), sizeof anywhere);
  return opened;
}

}  // namespace

MachineDatagrams::MachineDatagrams(std::function<void(const std::string&)> onLoss)
    : loss(std::move(onLoss)), socket(Open()), end(eventfd(0, EFD_CLOEXEC)) {}

MachineDatagrams::~MachineDatagrams() {
  const std::uint64_t now = 1;
  // The write makes poll return in the listener. The thread must have ended before the descriptors
  // that it uses are closed.
  if (listener.joinable() && write(end, &now, sizeof now) == sizeof now) listener.join();
  close(socket);
  close(end);
}

MachineDatagrams::Member MachineDatagrams::Describe(int machine) const {
  Member member{};
  member.machine = machine;
  (void)gethostname(member.name, sizeof member.name - 1);
  (void)!getrandom(&member.token, sizeof member.token, 0);
  sockaddr_in bound{};
  socklen_t length = sizeof bound;
  (void)getsockname(socket, reinterpret_cast<sockaddr*>(&bound), &length);
  member.port = bound.sin_port;
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return member;
  auto next = member.addresses.begin();
  for (const ifaddrs* each = first; each && next != member.addresses.end(); each = each->ifa_next) {
    const bool isUseful = each->ifa_addr && each->ifa_addr->sa_family == AF_INET &&
                          each->ifa_flags & IFF_UP && !(each->ifa_flags & IFF_LOOPBACK);
    if (isUseful) *next++ = reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr;
  }
  freeifaddrs(first);
  return member;
}

void MachineDatagrams::Begin(const std::vector<Member>& members, int itsRank,
                             std::function<void()> onWakeup) {
  rank = itsRank;
  wakeUp = std::move(onWakeup);
  // Created in its final size, because peers contain atomics and can't be moved. It must not be
  // resized later, since `own` points into it.
  peers = std::vector<Peer>(members.size());
  for (std::size_t i = 0; i < members.size(); ++i) peers[i].member = members[i];
  own = &peers[static_cast<std::size_t>(rank)];
  const auto isOnOtherMachine = [this](const Peer& peer) { return IsOnOtherMachine(peer); };
  // Comes last, because the thread reads the members set above without a lock.
  if (std::ranges::any_of(peers, isOnOtherMachine)) listener = std::thread([this] { Listen(); });
}

void MachineDatagrams::StopWakeups() {
  // ReceiveAll holds this lock during the callback, so none is running or can start after the
  // return. The callback itself must not call this method.
  const std::lock_guard guard(wakeupLock);
  wakeUp = nullptr;
}

void MachineDatagrams::WakeUp(int to) {
  Peer& peer = peers[static_cast<std::size_t>(to)];
  const Clock::rep now = Clock::now().time_since_epoch().count();
  // If several threads call at the same time, the exchange shows the old time to just one of them,
  // which then sends.
  if (now - peer.lastWakeup.exchange(now) > Clock::duration(kStaysAwake).count()) Send(peer, kWakeup);
}

void MachineDatagrams::Listen() {
  auto nextBeat = Clock::now();
  for (;;) {
    // Rounded up, so that a rest of 0.4 ms waits 1 ms instead of polling repeatedly with 0. A
    // negative timeout would wait without limit, hence the maximum below.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(nextBeat - Clock::now());
    std::array<pollfd, 2> sources{{{socket, POLLIN, 0}, {end, POLLIN, 0}}};
    (void)poll(sources.data(), sources.size(), static_cast<int>(std::max(left, 0ms).count()));
    if (sources[1].revents != 0) return;
    // Datagrams that have queued up while this thread was delayed must reset the silence before
    // SendHeartbeats counts it.
    ReceiveAll();
    if (Clock::now() < nextBeat) continue;
    // Counted from now, so a delayed thread doesn't catch up with several heartbeats at once,
    // which would look like silence of the others.
    nextBeat = Clock::now() + kHeartbeatInterval;
    if (own->member.machine == rank) SendHeartbeats();
  }
}

void MachineDatagrams::ReceiveAll() {
  for (;;) {
    Datagram datagram;
    sockaddr_in from{};
    socklen_t length = sizeof from;
    const ssize_t bytes =
        recvfrom(socket, &datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&from), &length);
    if (bytes < 0) return;
    // The size is checked first, because a shorter datagram leaves fields unset, and the rank
    // before it is used as an index.
    const bool isOurs = bytes == sizeof datagram && datagram.token == peers[0].member.token &&
                        datagram.from >= 0 && static_cast<std::size_t>(datagram.from) < peers.size();
    if (!isOurs) continue;
    Peer& peer = peers[static_cast<std::size_t>(datagram.from)];
    // Machines can have the same addresses, for example for containers. Datagrams to such an address stay on
    // the sender's machine.
    if (!IsOnOtherMachine(peer)) continue;
    // Atomic, as WakeUp reads it in other threads. The silence is used by the listener alone.
    peer.address = from.sin_addr.s_addr;
    peer.silence = 0;
    const std::lock_guard guard(wakeupLock);
    if (datagram.kind == kWakeup && wakeUp) wakeUp();
  }
}

// Heartbeats are exchanged between the first processes of all machines.
void MachineDatagrams::SendHeartbeats() {
  for (std::size_t i = 0; i < peers.size(); ++i) {
    Peer& peer = peers[i];
    // With machines 0, 0, 2, 2 for ranks 0 to 3, process 0 sends to process 2 only, and process 2
    // to process 0.
    if (!IsOnOtherMachine(peer) || peer.member.machine != static_cast<int>(i)) continue;
    // Nothing is counted before the first datagram, so a network that blocks them causes no false
    // loss. The equality reports each silence once.
    if (peer.address != 0 && ++peer.silence == kMostSilence) loss(peer.member.name);
    Send(peer, kHeartbeat);
  }
}

void MachineDatagrams::Send(Peer& peer, Kind kind) {
  const Datagram datagram{peers[0].member.token, rank, kind};
  const auto send = [&](in_addr address) {
    const sockaddr_in to = Address(address, peer.member.port);
    (void)sendto(socket, &datagram, sizeof datagram, 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
  };
  if (const std::uint32_t known = peer.address) return send({known});
  // Until the peer has been heard, it is unknown which of its addresses can be reached from here,
  // so all are tried.
  for (const in_addr address : peer.member.addresses) {
    if (address.s_addr != 0) send(address);
  }
}

}  // namespace zolt
