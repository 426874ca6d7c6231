// Datagrams between the machines of a grid. They wake processes that sleep while they wait for messages, and
// when a machine sends none any more it has gone: MPI would take minutes to notice.
//
// Networks that let none through cost a grid nothing but that.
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

class Signals {
 public:
  // What the others have to know of a process.
  struct Member {
    int machine;  // the first process there
    char name[64];
    std::uint64_t token;  // of the first process of all: others than those of the grid don't know it
    std::uint16_t port;
    std::array<in_addr, 8> addresses;  // the unused ones are 0
  };

  // Told by a thread of this object which machine is lost.
  explicit Signals(std::function<void(const std::string& machine)> onLoss);
  ~Signals();
  Signals(const Signals&) = delete;
  Signals& operator=(const Signals&) = delete;

  Member Describe(int machine) const;
  void Begin(const std::vector<Member>& members, int rank, std::function<void()> onRing);
  void StopRinging();  // the machines are still watched

  // For a process of another machine. Who has just been rung is awake.
  void Ring(int rank);

 private:
  using Clock = std::chrono::steady_clock;
  enum Kind : std::int32_t { kRing, kBeat };
  struct Datagram {
    std::uint64_t token;
    std::int32_t from;
    Kind kind;
  };
  struct Peer {
    Member member{};
    std::atomic<std::uint32_t> address = 0;  // from which it has been heard; 0: not yet
    std::atomic<Clock::rep> lastRing = 0;
    int silence = 0;  // beats of ours since then
  };

  void Listen();
  void Take();
  void Beat();
  void Send(Peer& peer, Kind kind);
  bool IsElsewhere(const Peer& peer) const { return peer.member.machine != own->member.machine; }

  std::mutex ringing;
  std::function<void()> ring;
  const std::function<void(const std::string&)> loss;
  const int socket, end;
  std::vector<Peer> peers;
  const Peer* own = nullptr;
  int rank = 0;
  std::thread listener;
};

}  // namespace zolt
