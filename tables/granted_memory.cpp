#include "tables/granted_memory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "runtime/process/machine_memory.h"

namespace zolt {

double Grants::Grant(double bytes, double used, double most, double reserve) {
  using Clock = std::chrono::steady_clock;
  constexpr Clock::duration kMoment = std::chrono::milliseconds(100);
  const Clock::duration time = Clock::now().time_since_epoch();
  if (time - now.begin > kMoment) {
    last = time - now.begin > 2 * kMoment ? Moment{time, used, 0} : now;
    now = {time, used, 0};
  }
  const double touched = std::max(used - last.used, 0.0), granted = last.granted + now.granted;
  const double left = most - used - std::max(granted - touched, std::min(granted, reserve));
  if (bytes < left) now.granted += bytes;
  return left;
}

std::string GrantedMemory::FileName(const char* kind) {
  return "/zolt_grants_" + std::to_string(geteuid()) + "_" + std::to_string(kFileVersion) + kind;
}

GrantedMemory::GrantedMemory(const char* kind) : name(FileName(kind)) {
  struct stat found {};
  bool isOurs;
  do {  // repeats if the last process that had the file is just removing it
    file = Descriptor(shm_open(name.c_str(), O_RDWR | O_CREAT, 0600));
    isOurs = file && fstat(file.Number(), &found) == 0 && found.st_uid == geteuid() &&
             Hold(F_OFD_SETLKW, F_RDLCK) && fstat(file.Number(), &found) == 0;
  } while (isOurs && found.st_nlink == 0);
  if (!isOurs || posix_fallocate(file.Number(), 0, sizeof own) != 0) return;
  void* const address = mmap(nullptr, sizeof own, PROT_READ | PROT_WRITE, MAP_SHARED, file.Number(), 0);
  if (address == MAP_FAILED) return;
  account = static_cast<Account*>(address);
  for (std::size_t place = 0; place < account->reserved.size(); ++place) {
    if (!HoldPlace(F_OFD_SETLK, place)) continue;
    reserved = &account->reserved[place];
    *reserved = 0;  // its last process may have been killed
    return;
  }
}

GrantedMemory::~GrantedMemory() {
  // Each process unlocks the file first. Otherwise two processes that end at the same time would each leave
  // it to the other. After one has removed the file the name may belong to a new one.
  struct stat found {};
  const bool isLast = file && Hold(F_OFD_SETLK, F_UNLCK) && Hold(F_OFD_SETLK, F_WRLCK);
  if (isLast && fstat(file.Number(), &found) == 0 && found.st_nlink > 0) shm_unlink(name.c_str());
}

// All processes that share the file hold a read lock, so only the last one gets a write lock. See
// kFileVersion before you change any lock.
bool GrantedMemory::Hold(int command, short type) const {
  struct flock all {};
  all.l_type = type;
  all.l_len = sizeof own;
  return fcntl(file.Number(), command, &all) == 0;
}

// The process that uses a place locks a byte for it, behind the data. With F_OFD_GETLK, returns whether
// another process does.
bool GrantedMemory::HoldPlace(int command, std::size_t place) const {
  struct flock its {};
  its.l_type = F_WRLCK;
  its.l_start = static_cast<off_t>(sizeof own + place);
  its.l_len = 1;
  return fcntl(file.Number(), command, &its) == 0 && its.l_type == F_WRLCK;
}

double GrantedMemory::Reserved() const {
  std::int64_t sum = *reserved;
  for (std::size_t place = 0; account != &own && place < account->reserved.size(); ++place) {
    const std::atomic<std::int64_t>& its = account->reserved[place];
    if (&its != reserved && its != 0 && HoldPlace(F_OFD_GETLK, place)) sum += its;
  }
  return static_cast<double>(sum);
}

template <typename Step>
auto GrantedMemory::Locked(Step step) {
  const std::lock_guard guard(lock);
  // Released by the system if the process ends.
  const bool isLocked = account != &own && flock(file.Number(), LOCK_EX) == 0;
  const auto result = step();
  if (isLocked) flock(file.Number(), LOCK_UN);
  return result;
}

// How much more memory this process has filled than the memory in use shows.
double GrantedMemory::Recycled() const {
  return resource == Resource::Other ? 0 : ReturnedMemory() + ReusedMemory();
}

double GrantedMemory::Grant(double bytes, double used, double most) {
  constexpr double kSmallAmounts = 16 << 20;  // that the threads of a request take without a check
  return Locked([&] {
    const double before = std::exchange(recycled, Recycled());
    account->grants.LowerSince(lastRequest, recycled - before);
    const double left =
        account->grants.Grant(bytes, used, most, resource == Resource::Other ? 0 : kSmallAmounts);
    lastRequest = std::chrono::steady_clock::now().time_since_epoch();
    return left;
  });
}

void GrantedMemory::Lower(double bytes) {
  Locked([&] { return account->grants.Lower(bytes), true; });
}

void GrantedMemory::ForgetIf(const std::function<bool()>& isIdle) {
  Locked([&] {
    if (account == &own && isIdle()) own.grants = {};
    return true;
  });
}

}  // namespace zolt
