#include "server/status_block.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>

namespace zolt {

namespace {

std::string MakeName() {
  const char* user = std::getenv("USER");
  return "/runtime_" + std::string(user ? user : "").substr(0, 255) + "_" + std::to_string(getpid());
}

}  // namespace

StatusBlock::StatusBlock() : name(MakeName()) {
  shm_unlink(name.c_str());  // of an earlier process with this number that couldn't clean up
  const int shared = shm_open(name.c_str(), O_RDWR | O_CREAT | O_EXCL, 0644);
  if (shared < 0) return;
  void* address = MAP_FAILED;
  // With memory behind it: a write without any would end the process.
  if (posix_fallocate(shared, 0, sizeof *block) == 0) {
    address = mmap(nullptr, sizeof *block, PROT_READ | PROT_WRITE, MAP_SHARED, shared, 0);
  }
  close(shared);
  if (address != MAP_FAILED) block = static_cast<RuntimeStatusBlock*>(address);
}

StatusBlock::~StatusBlock() {
  if (block != &unshared) munmap(block, sizeof *block);
  Unlink();
}

void StatusBlock::Unlink() const { shm_unlink(name.c_str()); }

}  // namespace zolt
