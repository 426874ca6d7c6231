// Statistics of the server that tools on the same machine can read from shared memory.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
// The object "/runtime_USER_PID". Reserved fields belong to the program that has created it.
struct RuntimeStatusBlock {
  std::int32_t reserved1[3];
  std::int32_t rank;  // of the process beside which a read replica runs
  std::int32_t reserved2;
  std::int32_t port;
  std::int32_t startTime;  // seconds since 1970, like the next one
  std::int32_t lastConnection;
  std::int32_t running;  // requests
  std::int32_t pending;
  std::int32_t completed;
};
static_assert(sizeof(RuntimeStatusBlock) == 44);
#pragma GCC diagnostic pop

// The statistics of this process, in private memory if the system provides no shared memory. The destructor
// removes the object unless another program has created it.
class StatusBlock {
 public:
  StatusBlock();
  ~StatusBlock();
  StatusBlock(const StatusBlock&) = delete;
  StatusBlock& operator=(const StatusBlock&) = delete;

  void Set(std::int32_t RuntimeStatusBlock::*field, std::int64_t value) {
    std::atomic_ref(block->*field).store(static_cast<std::int32_t>(value), std::memory_order_relaxed);
  }
  void Count(std::int32_t RuntimeStatusBlock::*field) { ++std::atomic_ref(block->*field); }

  const std::string& Name() const { return name; }
  void Unlink() const;  // removes the name

 private:
  bool Map(int mode);
  void Unmap();

  const std::string name;
  bool isOurs = false;
  RuntimeStatusBlock unshared{};
  RuntimeStatusBlock* block = &unshared;
};

}  // namespace zolt
