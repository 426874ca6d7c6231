#include "host/api/file_memory.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/vfs.h>

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "host/api/kernel.h"

namespace zolt {
namespace {

constexpr std::size_t kPage = 4096;

class MappedFile;

// A thread that checks all mapped files for processes that wait to change them.
class FileWatch {
 public:
  void Add(std::weak_ptr<MappedFile> file);

 private:
  void CheckFiles(const std::stop_token& end);

  std::mutex lock;
  std::condition_variable_any changed;
  std::vector<std::weak_ptr<MappedFile>> files;
  std::jthread thread{[this](const std::stop_token& end) { CheckFiles(end); }};
};

class MappedFile final : public FileMemory {
 public:
  MappedFile(Descriptor opened, std::int64_t begin, std::size_t length, HasRoom itsHasRoom)
      : file(std::move(opened)),
        offset(begin - begin % std::int64_t{kPage}),
        size(length + static_cast<std::size_t>(begin - offset)),
        hasRoom(std::move(itsHasRoom)),
        pages(mmap(nullptr, size, PROT_READ, MAP_SHARED, file.Number(), offset)) {
    if (pages == MAP_FAILED) return;
    bytes = {static_cast<std::byte*>(pages) + (begin - offset), length};
  }
  ~MappedFile() override {
    if (pages != MAP_FAILED) munmap(pages, size);
  }
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;

  // Releases the file if another process wants to change it, and returns whether it isn't needed any more. If
  // no copy can be made, the other process has to wait until the system breaks the lease.
  bool ReleaseIfRequested() {
    if (fcntl(file.Number(), F_GETLEASE) == F_RDLCK) return false;
    isLost = !Copy() || fcntl(file.Number(), F_SETLEASE, F_UNLCK) != 0;
    return true;
  }

 private:
  // The new pages replace the old ones atomically, so readers don't notice.
  bool Copy() const {
    if (!hasRoom(size)) return false;
    void* const copy = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (copy == MAP_FAILED) return false;
    const bool isCopied = file.ReadAt(offset, {static_cast<std::byte*>(copy), size}).Ok() &&
                          mremap(copy, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, pages) != MAP_FAILED;
    if (!isCopied) munmap(copy, size);
    return isCopied;
  }

  const Descriptor file;
  const std::int64_t offset;  // offset of the first page in the file
  const std::size_t size;
  const HasRoom hasRoom;
  void* const pages;
};

void FileWatch::Add(std::weak_ptr<MappedFile> file) {
  const std::lock_guard guard(lock);
  files.push_back(std::move(file));
  changed.notify_all();
}

// Memory for a copy may come from releasing other data, including mapped files. Therefore this thread must
// not hold the lock while it copies.
void FileWatch::CheckFiles(const std::stop_token& end) {
  constexpr Milliseconds kEvery{100};
  pthread_setname_np(pthread_self(), "fileWatch");  // otherwise it has the name of the thread that created it
  const auto isReleased = [](const std::weak_ptr<MappedFile>& file) {
    const std::shared_ptr<MappedFile> held = file.lock();
    return !held || held->ReleaseIfRequested();
  };
  std::unique_lock guard(lock);
  while (changed.wait(guard, end, [this] { return !files.empty(); })) {
    std::vector<std::weak_ptr<MappedFile>> checked = std::exchange(files, {});
    guard.unlock();
    std::erase_if(checked, isReleased);
    guard.lock();
    std::ranges::move(checked, std::back_inserter(files));
    changed.wait_for(guard, end, kEvery, [] { return false; });
  }
}

// On network file systems other machines can change a file without notifying this one.
bool IsOnThisMachine(const Descriptor& file) {
  constexpr unsigned kLocal[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC,
                                 F2FS_SUPER_MAGIC, TMPFS_MAGIC,     OVERLAYFS_SUPER_MAGIC};
  struct statfs found {};
  return fstatfs(file.Number(), &found) == 0 &&
         std::ranges::count(kLocal, static_cast<unsigned>(found.f_type)) > 0;
}

}  // namespace

bool FileMemory::Fetch(std::span<const std::byte> some) {
  const std::size_t inPage = reinterpret_cast<std::uintptr_t>(some.data()) % kPage;
  auto* const first = const_cast<std::byte*>(some.data()) - inPage;
  return madvise(first, some.size() + inPage, MADV_POPULATE_READ) == 0;
}

std::shared_ptr<const FileMemory> FileMemory::Map(const Descriptor& file, std::int64_t begin,
                                                  std::size_t bytes, HasRoom hasRoom) {
  // Opened again, because a lease belongs to one open file and ends with it.
  Descriptor own = OpenFile("/proc/self/fd/" + std::to_string(file.Number()));
  const auto end = begin + static_cast<std::int64_t>(bytes);
  if (!own || !IsOnThisMachine(own) || !own.AcquireLease() || own.Size() < end) return nullptr;
  const auto memory = std::make_shared<MappedFile>(std::move(own), begin, bytes, std::move(hasRoom));
  if (memory->Bytes().empty()) return nullptr;
  static FileWatch watch;
  watch.Add(memory);
  return memory;
}

}  // namespace zolt
