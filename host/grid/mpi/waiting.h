// Waiting for messages without occupying a processor, and waking processes that sleep.
#pragma once

#include <mpi.h>

#include <cstddef>
#include <functional>
#include <vector>

#include "host/grid/mpi/machine_datagrams.h"

namespace zolt {

// Topics of messages. Threads that wait for the next request needn't wake up for messages of running
// requests.
enum WaitTopic : std::size_t { kNewRequests, kRunningRequests, kTopics };

struct ProcessWakeups;  // one wake-up counter for each topic

// The wake-up counters of all processes. Those on this machine are in shared memory; other processes are
// woken by datagrams.
class Wakeups {
 public:
  Wakeups(MPI_Comm allProcesses, MachineDatagrams& machineDatagrams);
  ~Wakeups();
  Wakeups(const Wakeups&) = delete;
  Wakeups& operator=(const Wakeups&) = delete;

  static void WakeUp(int rank, WaitTopic topic);
  static ProcessWakeups& Own() { return *own; }
  static bool AreAllHere() { return areAllHere; }  // whether all processes are on this machine

 private:
  MPI_Win window;
  static inline ProcessWakeups* own = nullptr;
  static inline bool areAllHere = false;
  static inline std::vector<ProcessWakeups*> wakeups;  // null for processes on other machines
  static inline MachineDatagrams* datagrams = nullptr;
};

// Whether the receiver is woken when the awaited data has arrived. Polled: threads that take part in the
// transfer must poll. Fetched: the receiver reads the data directly from the sender's memory, which is
// usually possible on one machine, so a wake-up follows.
enum class Arrival { WakesUp, Fetched, Polled };

// Calls `test` until it succeeds, and yields the processor in between. `onLongWait` may be empty.
void Await(WaitTopic topic, Arrival arrival, const std::function<void()>& onLongWait,
           const std::function<bool()>& test);

}  // namespace zolt
