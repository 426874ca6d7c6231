#include "runtime/process/unused_capacity.h"

#include <sys/mman.h>
#include <unistd.h>

#include <memory>

namespace zolt {

void ReleasePages(void* memory, std::size_t bytes) {
  const auto page = static_cast<std::size_t>(getpagesize());
  if (std::align(page, page, memory, bytes)) madvise(memory, bytes / page * page, MADV_DONTNEED);
}

}  // namespace zolt
