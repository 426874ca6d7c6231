// How threads wait for messages without taking the processor from those that they wait for, and how a process
// that sleeps is woken.
#pragma once

#include <mpi.h>

#include <functional>
#include <vector>

#include "host/grid/mpi/signals.h"

namespace zolt {

class Bell;

// One for each process. Those on this machine lie in memory that they share, the others are rung by
// datagrams.
class Bells {
 public:
  Bells(MPI_Comm everybody, Signals& toOthers);
  ~Bells();
  Bells(const Bells&) = delete;
  Bells& operator=(const Bells&) = delete;

  static void Ring(int rank);
  static Bell& Own() { return *own; }
  static bool AreAllHere() { return areAllHere; }  // on this machine

 private:
  MPI_Win window;
  static inline Bell* own = nullptr;
  static inline bool areAllHere = false;
  static inline std::vector<Bell*> bells;  // null for processes elsewhere
  static inline Signals* signals = nullptr;
};

// Tests until something has come, and leaves the processor to others in between. `onLongWait` may be empty.
void Await(const std::function<void()>& onLongWait, const std::function<bool()>& test);

}  // namespace zolt
