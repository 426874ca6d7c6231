/*
 * Publishes three rights as random keys, each in a store of its own whose file permissions decide
 * who can read it. Create must run before Publish, since it makes the keys and the paths that
 * WriteKey uses. ReadKey gets a key back from such a path, and Withdraw removes the files.
 */
#include "runtime/process/keys.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "host/api/file_names.h"
#include "host/api/files.h"

namespace zolt {
namespace {

constexpr unsigned kOwner = 0700;
constexpr unsigned kOthersRead = 0044;

}  // namespace

// The mask can only be read by changing it, which isn't thread-safe.
unsigned DefaultAccess() {
  // Static, so that the mask is changed just once per process. A mask of 022 gives 0644.
  static const unsigned access = [] {
    const mode_t mask = umask(077);
    umask(mask);
    return 0666 & ~mask;
  }();
  return access;
}

std::uint64_t NewKey(QJHandle& host) {
  for (;;) {
    std::uint64_t key;
    std::memcpy(&key, host.NewSalt().data(), sizeof key);
    if (key != 0 && key != ProtectionEntry::kNoKey) return key;
  }
}

Status MakeFileName(TextView directory, std::string_view stem, Text& path) {
  constexpr std::size_t kLongestStem = 200;  // leaves space for the rest of the file name
  std::string plain(stem.substr(0, kLongestStem));
  // The first test catches bytes beyond ASCII, which some locales count as letters, so FromAscii
  // gets none of them.
  std::replace_if(
      plain.begin(), plain.end(), [](unsigned char byte) { return byte > 'z' || !std::isalnum(byte); }, '_');
  path = Text(directory) + U'/' + FromAscii(NewFileName(plain));
  if (CreateItemStore(path).Ok()) return {};
  path.clear();
  return ZOLT_E_KEY_FILES;
}

// With an access of 0660, right 1 shifts the group's write bit 0020 to 0040, so the file gets
// 0740. Right 2 finds no execute bit, which leaves 0700.
Status WriteKey(const ProtectionEntry& entry, int right, unsigned access, std::optional<Item> about) {
  // The bit of the right replaces the read permission.
  const unsigned rights = kOwner | ((access ? access : DefaultAccess()) << right & kOthersRead);
  const Item key("Key", entry.key);
  return about ? WriteItemStore(entry.name, rights, {*about, key})
               : WriteItemStore(entry.name, rights, {key});
}

std::uint64_t getKeyFromStore(TextView path) { return ReadKey(path).key; }

StoredKey ReadKey(TextView path) {
  const ItemStore store(path);
  StoredKey found{.owner = store.Owner()};
  // Without a key the owner is dropped as well: the caller gets only defaults.
  if (store.Read("Key", found.key).Failed()) return {};
  (void)store.Read(kServerUser, found.serverUser);  // optional
  return found;
}

void PublishedKeys::Withdraw() const {
  for (const ProtectionEntry& entry : entries) {
    if (!entry.name.empty()) (void)RemovePath(entry.name);  // may have been removed already
  }
}

Status PublishedKeys::Create(QJHandle& host, TextView directory, std::string_view stem) {
  for (ProtectionEntry& entry : entries) entry.key = NewKey(host);
  // If one fails, the earlier stores keep their names, so the destructor removes them. The failed
  // one has an empty name, which Withdraw skips.
  for (ProtectionEntry& entry : entries) RETURN_IF_FAILED(MakeFileName(directory, stem, entry.name));
  return {};
}

Status PublishedKeys::Publish(unsigned access, std::optional<std::int32_t> port) const {
  std::optional<Item> about;
  if (port) about.emplace("PortNumber", *port);
  for (int right = 0; right < 3; ++right) {
    RETURN_IF_FAILED(WriteKey(entries[static_cast<std::size_t>(right)], right, access, about));
  }
  return {};
}

}  // namespace zolt
