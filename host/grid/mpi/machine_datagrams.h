// UDP datagrams between the machines of a grid. They wake processes that sleep while waiting for messages.
// They also serve as heartbeats, which detect the loss of a machine much faster than MPI, which needs
// minutes.
//
// If the network blocks them, the grid still works, but without these functions.
#pragma once

#include <netinet/in.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace zolt {

class MachineDatagrams {
 public:
  // Contact data of a process.
  struct Member {
    int machine;  // rank of the first process on the machine
    char name[64];
    std::uint64_t token;  // the token of the first process identifies datagrams of the grid
    std::uint16_t port;
    std::array<in_addr, 8> addresses;  // unused elements are 0
  };

  // `onLoss` is called by a thread of this object with the name of the lost machine.
  explicit MachineDatagrams(std::function<void(const std::string& machine)> onLoss);
  ~MachineDatagrams();
  MachineDatagrams(const MachineDatagrams&) = delete;
  MachineDatagrams& operator=(const MachineDatagrams&) = delete;

  Member Describe(int machine) const;
  void Begin(const std::vector<Member>& members, int rank, std::function<void()> onWakeup);
  void StopWakeups();  // machines are still monitored

  // Wakes a process on another machine, unless it has just been woken.
  void WakeUp(int rank);

 private:
  using Clock = std::chrono::steady_clock;
  enum Kind : std::int32_t { kWakeup, kHeartbeat };
  struct Datagram {
    std::uint64_t token;
    std::int32_t from;
    Kind kind;
  };
  struct Peer {
    Member member{};
    std::atomic<std::uint32_t> address = 0;  // source address of its datagrams; 0: none received yet
    std::atomic<Clock::rep> lastWakeup = 0;
    int silence = 0;  // number of own heartbeats since the last datagram from it
  };

  void Listen();
  void ReceiveAll();
  void SendHeartbeats();
  void Send(Peer& peer, Kind kind);
  bool IsOnOtherMachine(const Peer& peer) const { return peer.member.machine != own->member.machine; }

  std::mutex wakeupLock;
  std::function<void()> wakeUp;
  const std::function<void(const std::string&)> loss;
  const int socket, end;
  std::vector<Peer> peers;
  const Peer* own = nullptr;
  int rank = 0;
  std::thread listener;
};

}  // namespace zolt
