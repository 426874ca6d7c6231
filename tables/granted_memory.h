// Memory that was granted to threads which haven't touched it yet: the system doesn't count it as used.
#pragma once

#include <chrono>
#include <string>

#include "host/api/descriptors.h"
#include "runtime/util/spin.h"

namespace zolt {

// The grants of the last moment, less what the memory in use has grown by since then. All zeros at first.
struct Grants {
  // Tells how many bytes are left below `most`, and grants `bytes` if they are fewer.
  double Grant(double bytes, double used, double most);
  // A thread has given back so much, which would hide as much that others have touched.
  void Lower(double bytes) { last.used -= bytes, now.used -= bytes; }

 private:
  struct Moment {
    std::chrono::steady_clock::duration begin;
    double used;     // when it began
    double granted;  // since then
  };
  Moment last, now;  // together at least as long as a moment
};

// Of the threads of this process, or of all processes that this user has on the machine: those of a grid ask
// at the same time for memory that is there once.
class GrantedMemory {
 public:
  GrantedMemory() = default;  // of this process
  // Shared under a name. Where the system has no shared memory each process counts its own grants.
  explicit GrantedMemory(const char* kind);
  ~GrantedMemory();  // the last process removes the name
  GrantedMemory(const GrantedMemory&) = delete;
  GrantedMemory& operator=(const GrantedMemory&) = delete;

  double Grant(double bytes, double used, double most);
  void Lower(double bytes);

 private:
  template <typename Step>
  auto Locked(Step step);
  bool Hold(int command, short type) const;

  const std::string name;
  BriefMutex lock;
  Descriptor file;
  Grants own{};
  Grants* grants = &own;
};

}  // namespace zolt
