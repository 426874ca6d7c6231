// What mpiexec leaves to its programs when a grid starts and when it loses a machine.
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

namespace zolt {

// Lets this process use all processors, unless its user wants it otherwise: mpiexec gives each of two
// processes a single one.
void UndoBinding();

// Tells people what may be wrong when a start takes long. It ends with this object.
class StartWatch {
 public:
  StartWatch();
  ~StartWatch();
  StartWatch(const StartWatch&) = delete;
  StartWatch& operator=(const StartWatch&) = delete;

 private:
  std::mutex lock;
  std::condition_variable changed;
  bool isOver = false;
  std::thread thread;
};

// Ends what is left of a grid on this machine and, where it runs here, mpiexec, which would wait for the lost
// one. Returns at once.
void EndWithout(const std::string& machine);

}  // namespace zolt
