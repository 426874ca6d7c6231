#include "runtime/process/users.h"

#include <pwd.h>
#include <sys/xattr.h>

#include <array>

namespace zolt {
namespace {

constexpr const char* kList = "system.posix_acl_access";

}  // namespace

std::string UserName(uid_t user) {
  std::array<char, 4096> buffer;
  passwd entry;
  passwd* found = nullptr;
  const bool isKnown = getpwuid_r(user, &entry, buffer.data(), buffer.size(), &found) == 0 && found;
  return isKnown ? found->pw_name : std::string();
}

std::string NameOrNumber(uid_t user) {
  const std::string name = UserName(user);
  return name.empty() ? std::to_string(user) : name;
}

Readers::Readers(const std::string& path) {
  Find(lstat(path.c_str(), &file), lgetxattr(path.c_str(), kList, nullptr, 0));
}

Readers::Readers(int descriptor) { Find(fstat(descriptor, &file), fgetxattr(descriptor, kList, nullptr, 0)); }

void Readers::Find(int found, ssize_t list) {
  isThere = found == 0;
  // With an access control list, the permissions of the group are the most that it gives to anybody.
  isUnclear = (list > 0 && file.st_mode & kAll) || S_ISLNK(file.st_mode);
  if (isThere && !isUnclear) others = file.st_mode & kAll;
}

std::string Readers::Owner() const { return isThere ? NameOrNumber(file.st_uid) : ""; }

bool Readers::IncludeUser(uid_t user) const {
  return AreAll() || (isThere && (user == file.st_uid || user == 0));
}

bool Readers::IncludeOwner(const Readers& some) const {
  // The owner of a file is a member of its group.
  const bool hasGroup = others & S_IRGRP && file.st_gid == some.file.st_gid;
  return some.isThere && (AreAll() || hasGroup || (isThere && file.st_uid == some.file.st_uid));
}

bool Readers::IncludeGuests(const Readers& some) const {
  const mode_t wanted = some.isUnclear ? kAll : some.others;
  return wanted == 0 || AreAll() || (file.st_gid == some.file.st_gid && (wanted & ~others) == 0);
}

mode_t Readers::Limit(mode_t access, gid_t group) const {
  const bool hasGroup = others & S_IRGRP && file.st_gid == group;
  return AreAll() ? access : access & (hasGroup ? 0770 : 0700);
}

}  // namespace zolt
