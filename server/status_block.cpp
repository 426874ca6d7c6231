#include "server/status_block.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

namespace zolt {

namespace {

std::string MakeName() {
  const char* user = std::getenv("USER");
  return "/runtime_" + std::string(user ? user : "").substr(0, 255) + "_" + std::to_string(getpid());
}

}  // namespace

StatusBlock::StatusBlock() : name(MakeName()) {
  // The launching program may have created the block in order to read it. A block that contains a port was
  // left by an earlier process with the same id.
  if (Map(O_RDWR) && block->port == 0) return;
  Unmap();
  shm_unlink(name.c_str());
  isOurs = Map(O_RDWR | O_CREAT | O_EXCL);
}

StatusBlock::~StatusBlock() {
  Unmap();
  Unlink();
}

bool StatusBlock::Map(int mode) {
  const int shared = shm_open(name.c_str(), mode, 0644);
  if (shared < 0) return false;
  if (mode & O_CREAT) (void)fchmod(shared, 0644);  // regardless of the umask
  struct stat found {};
  void* address = MAP_FAILED;
  // Accepts only a file of this user, and allocates its memory now: a write to missing memory would end the
  // process.
  if (fstat(shared, &found) == 0 && found.st_uid == geteuid() &&
      posix_fallocate(shared, 0, sizeof *block) == 0) {
    address = mmap(nullptr, sizeof *block, PROT_READ | PROT_WRITE, MAP_SHARED, shared, 0);
  }
  close(shared);
  if (address != MAP_FAILED) block = static_cast<RuntimeStatusBlock*>(address);
  return address != MAP_FAILED;
}

void StatusBlock::Unmap() {
  if (block != &unshared) munmap(std::exchange(block, &unshared), sizeof *block);
}

void StatusBlock::Unlink() const {
  if (isOurs) shm_unlink(name.c_str());
}

}  // namespace zolt
