// Accounts for memory that has been granted but not touched yet, so that the system doesn't report it as
// used.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

#include "host/api/descriptors.h"
#include "runtime/util/spin.h"

namespace zolt {

// Memory granted during the last moments, minus the growth of the memory in use since then. Zero-initialized.
struct Grants {
  // Returns the number of bytes below the limit `most`, and grants `bytes` if they are fewer. Even if the
  // memory granted during the last moments has been filled, up to `reserve` bytes of it still count.
  double Grant(double bytes, double used, double most, double reserve = 0);
  // Memory has been freed. Otherwise this would hide the growth caused by other threads.
  void Lower(double bytes) { last.used -= bytes, now.used -= bytes; }
  // The same for memory that was freed or reused at some time after `begin`. It doesn't count if that may
  // have been long ago, because it would hide what others were granted since.
  void LowerSince(std::chrono::steady_clock::duration begin, double bytes) {
    for (Moment* const each : {&last, &now}) each->used -= each->begin <= begin ? bytes : 0;
  }

 private:
  // A short period, in which the granted memory is summed up.
  struct Moment {
    std::chrono::steady_clock::duration begin;
    double used;     // at its beginning
    double granted;  // during this time
  };
  Moment last, now;  // together they cover at least one whole moment
};

// Grants to the threads of this process, or to all processes of this user on the machine: the processes of a
// grid request memory at the same time.
class GrantedMemory {
 public:
  enum class Resource { Physical, Other };

  // Grants to this process only.
  explicit GrantedMemory(Resource itsResource = Resource::Other) : resource(itsResource) {}
  // Shared under a name. If the system has no shared memory each process counts its own grants.
  explicit GrantedMemory(const char* kind);
  ~GrantedMemory();  // the last process removes the name
  GrantedMemory(const GrantedMemory&) = delete;
  GrantedMemory& operator=(const GrantedMemory&) = delete;

  static std::string FileName(const char* kind);  // of shared memory, for shm_open

  double Grant(double bytes, double used, double most);
  void Lower(double bytes);
  // If `isIdle` returns true, nobody will fill what this process was granted, so it no longer counts. What
  // all processes were granted only expires after a moment.
  void ForgetIf(const std::function<bool()>& isIdle);

  // For granted memory that is filled much later. It counts as used until the same amount is subtracted.
  // Thread-safe.
  void AddReserved(std::int64_t bytes) { *reserved += bytes; }
  double Reserved() const;  // in all processes; those that have been killed have nothing reserved

 private:
  // Version of the file and its locks, as a part of its name. Grids of earlier versions may run at the same
  // time and would misread the file or wait for its locks forever. So increase this number whenever you
  // change Account, Grants, Hold, HoldPlace or Locked.
  static constexpr int kFileVersion = 2;
  struct Account {
    Grants grants;
    std::array<std::atomic<std::int64_t>, 256> reserved;  // by each process, in bytes
  };
  static_assert(sizeof(Account) == 48 + 256 * 8, "Increase kFileVersion, too");

  template <typename Step>
  auto Locked(Step step);
  bool Hold(int command, short type) const;
  bool HoldPlace(int command, std::size_t place) const;

  double Recycled() const;

  const Resource resource = Resource::Physical;
  const std::string name{};
  SpinMutex lock;
  double recycled = 0;                                // bytes, see Recycled
  std::chrono::steady_clock::duration lastRequest{};  // when this was read
  Descriptor file;
  Account own{};
  Account* account = &own;
  std::atomic<std::int64_t>* reserved = &own.reserved[0];
};

}  // namespace zolt
