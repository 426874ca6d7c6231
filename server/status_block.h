// Figures about the server that tools on the same machine read from shared memory, without asking it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
// The object "/runtime_USER_PID". What is reserved belongs to whoever has made it.
struct RuntimeStatusBlock {
  std::int32_t reserved1[3];
  std::int32_t rank;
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

// The block of this process, or memory of its own when the system has none to share. It goes with this object
// unless somebody else has made it.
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
  void Unlink() const;  // nobody finds it any more

 private:
  bool Map(int mode);
  void Unmap();

  const std::string name;
  bool isOurs = false;
  RuntimeStatusBlock unshared{};
  RuntimeStatusBlock* block = &unshared;
};

}  // namespace zolt
