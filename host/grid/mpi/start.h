// Tasks that mpiexec leaves to its programs when a grid starts and when it loses a machine.
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

namespace zolt {

// Allows this process to use all processors unless the user has chosen a binding: by default mpiexec binds
// each of two processes to a single processor.
void UseAllProcessors();

// Prints advice if the start takes long. The destructor ends the wait.
class SlowStartHint {
 public:
  SlowStartHint();
  ~SlowStartHint();
  SlowStartHint(const SlowStartHint&) = delete;
  SlowStartHint& operator=(const SlowStartHint&) = delete;

 private:
  std::mutex lock;
  std::condition_variable changed;
  bool isOver = false;
  std::thread thread;
};

// Ends the rest of the grid on this machine and, if it runs here, mpiexec, which would wait for the lost
// machine. Returns immediately.
void EndGridWithout(const std::string& machine);

}  // namespace zolt
