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

class HeldFile;

// One thread that sees for all of them whether somebody waits to change a file.
class FileWatch {
 public:
  void Add(std::weak_ptr<HeldFile> file);

 private:
  void Look(const std::stop_token& end);

  std::mutex lock;
  std::condition_variable_any changed;
  std::vector<std::weak_ptr<HeldFile>> files;
  std::jthread thread{[this](const std::stop_token& end) { Look(end); }};
};

class HeldFile final : public FileMemory {
 public:
  HeldFile(Descriptor opened, std::int64_t begin, std::size_t length, HasRoom itsHasRoom)
      : file(std::move(opened)),
        offset(begin - begin % std::int64_t{kPage}),
        size(length + static_cast<std::size_t>(begin - offset)),
        hasRoom(std::move(itsHasRoom)),
        pages(mmap(nullptr, size, PROT_READ, MAP_SHARED, file.Number(), offset)) {
    if (pages == MAP_FAILED) return;
    bytes = {static_cast<std::byte*>(pages) + (begin - offset), length};
  }
  ~HeldFile() override {
    if (pages != MAP_FAILED) munmap(pages, size);
  }
  HeldFile(const HeldFile&) = delete;
  HeldFile& operator=(const HeldFile&) = delete;

  // Whether the file is no longer needed. Without a copy whoever wants to change it has to wait until the
  // system loses patience.
  bool MakeWay() {
    if (fcntl(file.Number(), F_GETLEASE) == F_RDLCK) return false;
    isLost = !Copy() || fcntl(file.Number(), F_SETLEASE, F_UNLCK) != 0;
    return true;
  }

 private:
  // Readers don't notice: the new pages come at once to where the old ones were.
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
  const std::int64_t offset;  // of the pages in the file
  const std::size_t size;
  const HasRoom hasRoom;
  void* const pages;
};

void FileWatch::Add(std::weak_ptr<HeldFile> file) {
  const std::lock_guard guard(lock);
  files.push_back(std::move(file));
  changed.notify_all();
}

// Room for a copy may come from whatever else is held, files included. So nobody may have to wait for this
// thread to let go of one.
void FileWatch::Look(const std::stop_token& end) {
  constexpr Milliseconds kEvery{100};
  pthread_setname_np(pthread_self(), "fileWatch");  // else it has the name of whoever came first
  const auto isOver = [](const std::weak_ptr<HeldFile>& file) {
    const std::shared_ptr<HeldFile> held = file.lock();
    return !held || held->MakeWay();
  };
  std::unique_lock guard(lock);
  while (changed.wait(guard, end, [this] { return !files.empty(); })) {
    std::vector<std::weak_ptr<HeldFile>> known = std::exchange(files, {});
    guard.unlock();
    std::erase_if(known, isOver);
    guard.lock();
    std::ranges::move(known, std::back_inserter(files));
    changed.wait_for(guard, end, kEvery, [] { return false; });
  }
}

// Elsewhere other machines may change a file, and this one doesn't hear of it.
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

std::shared_ptr<const FileMemory> FileMemory::Hold(const Descriptor& file, std::int64_t begin,
                                                   std::size_t bytes, HasRoom hasRoom) {
  // Opened once more, as what the system promises is for one open file and ends with it.
  Descriptor own = OpenFile("/proc/self/fd/" + std::to_string(file.Number()));
  const auto end = begin + static_cast<std::int64_t>(bytes);
  if (!own || !IsOnThisMachine(own) || !own.HoldBackWriters() || own.Size() < end) return nullptr;
  const auto memory = std::make_shared<HeldFile>(std::move(own), begin, bytes, std::move(hasRoom));
  if (memory->Bytes().empty()) return nullptr;
  static FileWatch watch;
  watch.Add(memory);
  return memory;
}

}  // namespace zolt
