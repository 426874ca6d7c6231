// How threads wait for messages without taking the processor from those that they wait for, and how a process
// that sleeps is woken.
#pragma once

#include <mpi.h>

#include <cstddef>
#include <functional>
#include <vector>

#include "host/grid/mpi/signals.h"

namespace zolt {

// What messages are about. Who waits for the next request needn't wake up for those of one that is under way.
enum WaitTopic : std::size_t { kRequests, kWork, kTopics };

struct BellsOfOne;  // a bell for each topic

// Those of all processes. The ones on this machine lie in memory that they share, the others are rung by
// datagrams.
class Bells {
 public:
  Bells(MPI_Comm everybody, Signals& toOthers);
  ~Bells();
  Bells(const Bells&) = delete;
  Bells& operator=(const Bells&) = delete;

  static void Ring(int rank, WaitTopic topic);
  static BellsOfOne& Own() { return *own; }
  static bool AreAllHere() { return areAllHere; }  // on this machine

 private:
  MPI_Win window;
  static inline BellsOfOne* own = nullptr;
  static inline bool areAllHere = false;
  static inline std::vector<BellsOfOne*> bells;  // null for processes elsewhere
  static inline Signals* signals = nullptr;
};

// Whether a bell rings when all has come that is waited for. Those who take part in sending it must look for
// themselves. What is fetched needs no help of its sender where processes may read each other's memory, as on
// one machine they usually may: then a bell rings, too.
enum class Arrival { Rings, Fetched, Silent };

// Tests until something has come, and leaves the processor to others in between. `onLongWait` may be empty.
void Await(WaitTopic topic, Arrival arrival, const std::function<void()>& onLongWait,
           const std::function<bool()>& test);

}  // namespace zolt
