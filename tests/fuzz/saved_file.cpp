// Table files as anybody may put them into the folder of a server.
#include <sys/mman.h>
#include <unistd.h>

#include "tables/saved/saved_file.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  using namespace zolt;
  static const Secret key(std::as_bytes(std::span("key", 3)));
  Descriptor memory(memfd_create("saved", 0));
  (void)memory.WriteAt(0, std::as_bytes(std::span(data, size)));
  SavedFile file;
  if (file.Open(std::move(memory)).Failed()) return 0;
  for (std::size_t block = 0; block < std::min(file.BlockCount(), std::size_t{100}); ++block) {
    TableFile rows(file.Table().recordLength, {.percent = 100}, size % 2 == 0);
    if (file.Read(block, key, SavedFile::Sums::Ignore, rows).Failed()) return 0;
  }
  return 0;
}
