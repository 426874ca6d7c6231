#include "host/api/folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <exception>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>

namespace zolt {
namespace {

constexpr int kDirectory = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
constexpr const char* kOwner = "user.zolt.owner";
constexpr int kNoLink = O_NOFOLLOW | O_CLOEXEC;

std::string PartName(const std::string& name) { return "." + name + ".part"; }

Status Outcome(bool isDone) { return isDone ? Status() : QJ_E_SERVICE_MISSING; }

// Status of a write that has just been attempted.
Status Written(bool isDone) {
  const bool isFull = !isDone && (errno == ENOSPC || errno == EDQUOT);
  return isFull ? kDiskFull : Outcome(isDone);
}

// Whether the directory still contains the file under this name. After waiting for its lock it may have been
// deleted.
bool IsThere(const Descriptor& directory, const std::string& name, const Descriptor& file) {
  struct stat named {
  }, opened{};
  return fstatat(directory.Number(), name.c_str(), &named, AT_SYMLINK_NOFOLLOW) == 0 &&
         fstat(file.Number(), &opened) == 0 && named.st_ino == opened.st_ino && named.st_dev == opened.st_dev;
}

// Creates the temporary file, with no further permissions than these even for a moment: who has opened it can
// read all that is written later. Returns nothing if another process is writing it. The file of a killed
// process is deleted instead of reused, because other processes of its grid may still write to it.
Descriptor CreatePart(const Descriptor& directory, const std::string& name, mode_t rights) {
  for (;;) {
    Descriptor file(openat(directory.Number(), name.c_str(), O_RDWR | O_CREAT | O_EXCL | kNoLink, rights));
    const bool isLeft = !file && errno == EEXIST;
    if (isLeft) file = Descriptor(openat(directory.Number(), name.c_str(), O_RDWR | kNoLink));
    if (!file && isLeft && errno == ENOENT) continue;
    // A new file can only be locked for a moment, by a process that takes it for a remaining one.
    if (!file || flock(file.Number(), isLeft ? LOCK_EX | LOCK_NB : LOCK_EX) != 0) return Descriptor();
    if (!IsThere(directory, name, file)) continue;
    if (!isLeft) return file;
    if (unlinkat(directory.Number(), name.c_str(), 0) != 0) return Descriptor();
  }
}

// Whether other machines may write files in this directory. Their locks may be invisible here.
bool IsShared(const Descriptor& directory) {
  constexpr std::array<std::uint32_t, 9> kNetworks = {NFS_SUPER_MAGIC,  SMB_SUPER_MAGIC,  CIFS_SUPER_MAGIC,
                                                      SMB2_SUPER_MAGIC, CEPH_SUPER_MAGIC, AFS_SUPER_MAGIC,
                                                      FUSE_SUPER_MAGIC, V9FS_MAGIC,       OCFS2_SUPER_MAGIC};
  struct statfs found {};
  return fstatfs(directory.Number(), &found) != 0 ||
         std::ranges::count(kNetworks, static_cast<std::uint32_t>(found.f_type)) > 0;
}

// Whether this is the temporary name of a file that clients or servers save. Other programs may use similar
// names for files of other kinds.
bool IsSavedPart(std::string_view name) {
  constexpr std::array<std::string_view, 5> kEndings = {".ulbhdat.part", ".zolt.part", ".csv.part",
                                                        ".arrow.part", ".arrows.part"};
  return name.starts_with('.') &&
         std::ranges::any_of(kEndings, [name](std::string_view ending) { return name.ends_with(ending); });
}

// Deletes the temporary files of killed processes: nobody has locked them.
void DeleteLeftParts(const Descriptor& directory) {
  constexpr std::time_t kDay = 24 * 60 * 60;
  const auto close = [](DIR* opened) { closedir(opened); };
  const std::unique_ptr<DIR, decltype(close)> list(fdopendir(openat(directory.Number(), ".", kDirectory)),
                                                   close);
  const std::time_t latest =
      IsShared(directory) ? std::time(nullptr) - kDay : std::numeric_limits<std::time_t>::max();
  while (const dirent* const entry = list ? readdir(list.get()) : nullptr) {
    const std::string name = entry->d_name;
    if (!IsSavedPart(name)) continue;
    const Descriptor file(openat(directory.Number(), name.c_str(), O_RDWR | O_NONBLOCK | kNoLink));
    struct stat found {};
    const bool isLeft = file && fstat(file.Number(), &found) == 0 && S_ISREG(found.st_mode) &&
                        found.st_mtime <= latest && flock(file.Number(), LOCK_EX | LOCK_NB) == 0;
    if (isLeft && IsThere(directory, name, file)) unlinkat(directory.Number(), name.c_str(), 0);
  }
}

// Closes replaced files in a separate thread: the system frees a deleted file when it is closed, which takes
// long for large files. The next file is created only after that, since it may need the space.
class BackgroundCloser {
 public:
  void Close(Descriptor file) {
    const std::lock_guard guard(lock);
    try {
      closing = std::jthread([file = std::move(file)]() mutable { file = Descriptor(); });
    } catch (const std::exception&) {  // without a thread the file is closed already
    }
  }
  void Await() {
    const std::lock_guard guard(lock);
    closing = {};
  }

 private:
  std::mutex lock;
  std::jthread closing;
};

BackgroundCloser replacedFiles;

}  // namespace

Descriptor::~Descriptor() {
  if (number >= 0) close(number);
}

Descriptor OpenFile(const std::string& path) { return Descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC)); }

std::int64_t Descriptor::Size() const {
  struct stat found {};
  return fstat(number, &found) == 0 ? found.st_size : 0;
}

std::array<std::int64_t, 3> Descriptor::Identity() const {
  constexpr std::int64_t kNanoseconds = 1'000'000'000;
  struct stat found {};
  if (fstat(number, &found) != 0) return {};
  return {static_cast<std::int64_t>(found.st_ino), found.st_size,
          found.st_mtim.tv_sec * kNanoseconds + found.st_mtim.tv_nsec};
}

std::string Descriptor::Owner() const {
  std::array<char, 256> name;
  const ssize_t length = fgetxattr(number, kOwner, name.data(), name.size());
  return {name.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

bool Descriptor::CanHaveOwner() const {
  return fgetxattr(number, kOwner, nullptr, 0) >= 0 || errno != ENOTSUP;
}

void Descriptor::SetOwner(const std::string& name) const {
  (void)fsetxattr(number, kOwner, name.data(), name.size(), 0);
}

std::int64_t Descriptor::Read(std::span<std::byte> target) const {
  std::size_t size = 0;
  while (size < target.size()) {
    const ssize_t got = read(number, &target[size], target.size() - size);
    if (got == 0) break;
    if (got < 0 && errno != EINTR) return -1;
    size += static_cast<std::size_t>(std::max<ssize_t>(got, 0));
  }
  return static_cast<std::int64_t>(size);
}

Status Descriptor::ReadAt(std::int64_t offset, std::span<std::byte> target) const {
  while (!target.empty()) {
    const ssize_t got = pread(number, target.data(), target.size(), offset);
    if (got == 0 || (got < 0 && errno != EINTR)) return QJ_E_SERVICE_MISSING;
    if (got < 0) continue;
    target = target.subspan(static_cast<std::size_t>(got));
    offset += got;
  }
  return {};
}

Status Descriptor::WriteAt(std::int64_t offset, std::span<const std::byte> data) const {
  // The system allows only one thread at a time to write to a file.
  constexpr std::size_t kChunk = std::size_t{1} << 20;
  while (!data.empty()) {
    const ssize_t put = pwrite(number, data.data(), std::min(data.size(), kChunk), offset);
    if (put == 0 || (put < 0 && errno != EINTR)) return Written(false);
    if (put < 0) continue;
    data = data.subspan(static_cast<std::size_t>(put));
    offset += put;
  }
  return {};
}

Status Descriptor::Flush() const { return Written(fdatasync(number) == 0); }

void Descriptor::BeginFlush(std::int64_t offset, std::size_t bytes) const {
  (void)sync_file_range(number, offset, static_cast<off_t>(bytes), SYNC_FILE_RANGE_WRITE);
}

// The system announces waiting writers by a signal. The default one would end the process; SIGURG is ignored.
bool Descriptor::AcquireLease() const {
  return fcntl(number, F_SETSIG, SIGURG) == 0 && fcntl(number, F_SETLEASE, F_RDLCK) == 0;
}

Descriptor Folder::OpenDirectory(std::string_view file, bool make, std::string& name) const {
  Descriptor directory(open(path.c_str(), kDirectory));
  name.clear();
  while (directory && !file.empty()) {
    const std::size_t slash = file.find('/');
    const std::string part(file.substr(0, slash));
    file.remove_prefix(slash == file.npos ? file.size() : slash + 1);
    if (part.empty() || part == ".") continue;
    if (part == "..") return Descriptor();
    if (!name.empty()) {
      if (make) (void)mkdirat(directory.Number(), name.c_str(), 0777);  // it may exist already
      directory = Descriptor(openat(directory.Number(), name.c_str(), kDirectory | kNoLink));
    }
    name = part;
  }
  return name.empty() ? Descriptor() : std::move(directory);
}

Descriptor Folder::Open(std::string_view file) const {
  std::string name;
  const Descriptor directory = OpenDirectory(file, false, name);
  if (!directory) return Descriptor();
  Descriptor opened(openat(directory.Number(), name.c_str(), O_RDONLY | O_NONBLOCK | kNoLink));
  struct stat found {};
  return opened && fstat(opened.Number(), &found) == 0 && S_ISREG(found.st_mode) ? std::move(opened)
                                                                                 : Descriptor();
}

Status Folder::Create(std::string_view file, Existing existing, mode_t rights, NewFile& made) const {
  replacedFiles.Await();
  NewFile created;
  created.directory = OpenDirectory(file, true, created.name);
  if (!created.directory) return ZOLT_E_FILE_EXISTS;
  DeleteLeftParts(created.directory);
  constexpr mode_t kUsual = 0666;
  created.file = CreatePart(created.directory, PartName(created.name), rights != 0 ? rights : kUsual);
  if (!created.file) return ZOLT_E_FILE_EXISTS;
  created.isCreator = true;
  created.existing = existing;
  struct stat old {};
  const bool isTaken =
      fstatat(created.directory.Number(), created.name.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0;
  if (isTaken && (existing == Existing::Refuse || !S_ISREG(old.st_mode))) return ZOLT_E_FILE_EXISTS;
  if (rights != 0 && fchmod(created.file.Number(), rights) != 0) return ZOLT_E_FILE_EXISTS;
  created.isReplacing = isTaken;
  made = std::move(created);
  return {};
}

Status Folder::Join(std::string_view file, NewFile& joined) const {
  joined.directory = OpenDirectory(file, false, joined.name);
  if (!joined.directory) return ZOLT_E_FILE_NOT_CREATED;
  joined.file =
      Descriptor(openat(joined.directory.Number(), PartName(joined.name).c_str(), O_WRONLY | kNoLink));
  return joined.file ? Status() : ZOLT_E_FILE_NOT_CREATED;
}

Status NewFile::Commit() {
  RETURN_IF_FAILED(file.Flush());
  const int place = directory.Number();
  // File locks don't work between machines.
  if (!IsThere(directory, PartName(name), file)) return QJ_E_SERVICE_MISSING;
  Descriptor replaced(openat(place, name.c_str(), O_PATH | kNoLink));
  const auto move = [&](unsigned how) {
    return renameat2(place, PartName(name).c_str(), place, name.c_str(), how) == 0;
  };
  const bool mayReplace = existing == Existing::Replace;
  bool isKept = move(mayReplace ? 0 : RENAME_NOREPLACE);
  if (!isKept && errno == EEXIST) return ZOLT_E_FILE_EXISTS;
  // Not all file systems support RENAME_NOREPLACE.
  if (!isKept && errno == EINVAL) isKept = (mayReplace || !replaced) && move(0);
  if (isKept) isCreator = false;
  const bool isSafe = isKept && fsync(place) == 0;
  if (replaced) replacedFiles.Close(std::move(replaced));
  return Outcome(isSafe);
}

NewFile& NewFile::operator=(NewFile&& other) noexcept {
  std::swap(directory, other.directory);
  std::swap(file, other.file);
  std::swap(name, other.name);
  std::swap(isCreator, other.isCreator);
  std::swap(isReplacing, other.isReplacing);
  std::swap(existing, other.existing);
  return *this;
}

NewFile::~NewFile() {
  if (!isCreator || !file || !IsThere(directory, PartName(name), file)) return;
  unlinkat(directory.Number(), PartName(name).c_str(), 0);
}

}  // namespace zolt
