#include "runtime/process/users.h"

#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cstdint>
#include <fstream>
#include <span>
#include <utility>
#include <vector>

namespace zolt {
namespace {

constexpr const char* kList = "system.posix_acl_access";
constexpr auto kNobody = static_cast<std::uint32_t>(ACL_UNDEFINED_ID);

// The name is empty for an unknown user.
struct Account {
  std::string name;
  gid_t group = 0;
};

Account FindAccount(uid_t user) {
  std::array<char, 4096> buffer;
  passwd entry;
  passwd* found = nullptr;
  const bool isKnown = getpwuid_r(user, &entry, buffer.data(), buffer.size(), &found) == 0 && found;
  return isKnown ? Account{found->pw_name, found->pw_gid} : Account();
}

bool IsMember(const Account& account, gid_t group) {
  std::vector<gid_t> groups;
  int count = 64;
  do {
    groups.assign(static_cast<std::size_t>(count), account.group);
  } while (getgrouplist(account.name.c_str(), account.group, groups.data(), &count) < 0 &&
           std::cmp_greater(count, groups.size()));
  return std::ranges::count(groups, group) > 0;
}

// False for an unknown user.
bool IsMember(uid_t user, gid_t group) {
  const Account account = FindAccount(user);
  return !account.name.empty() && IsMember(account, group);
}

}  // namespace

bool IsKnown(uid_t user) {
  constexpr uid_t kOther = 65534;
  constexpr std::int64_t kAll = 0xFFFFFFFF;
  std::int64_t first = 0, place = 0, count = 0;
  if (user == kOther) std::ifstream("/proc/self/uid_map") >> first >> place >> count;
  return user != static_cast<uid_t>(-1) && (user != kOther || count == kAll);
}

std::string UserName(uid_t user) { return FindAccount(user).name; }

std::string NameOrNumber(uid_t user) {
  const std::string name = UserName(user);
  return name.empty() ? std::to_string(user) : name;
}

std::optional<uid_t> FindUser(const std::string& nameOrNumber) {
  std::array<char, 4096> buffer;
  passwd entry;
  passwd* found = nullptr;
  const int status = getpwnam_r(nameOrNumber.c_str(), &entry, buffer.data(), buffer.size(), &found);
  if (status == 0 && found) return found->pw_uid;
  uid_t number = 0;
  const char* const end = nameOrNumber.data() + nameOrNumber.size();
  const auto [rest, error] = std::from_chars(nameOrNumber.data(), end, number);
  const bool isNumber = error == std::errc() && rest == end && number != static_cast<uid_t>(-1);
  return isNumber ? std::optional(number) : std::nullopt;
}

bool Users::Include(const Users& some) const {
  const auto isMember = [&](gid_t group) { return IsMember(*some.user, group); };
  const auto isOne = [&](gid_t group) { return std::ranges::count(groups, group) > 0; };
  return (!some.user || some.user == user || std::ranges::any_of(groups, isMember)) &&
         std::ranges::all_of(some.groups, isOne);
}

bool HasAccessLists(const std::string& path) {
  return getxattr(path.c_str(), kList, nullptr, 0) >= 0 || errno == ENODATA;
}

bool Admit(const Users& users, int descriptor) {
  std::vector<posix_acl_xattr_entry> entries;
  const auto add = [&](std::uint16_t tag, std::uint16_t rights, std::uint32_t id) {
    entries.push_back({tag, rights, id});
  };
  // The system expects this order.
  add(ACL_USER_OBJ, ACL_READ | ACL_WRITE, kNobody);
  if (users.user) add(ACL_USER, ACL_READ, *users.user);
  add(ACL_GROUP_OBJ, 0, kNobody);
  for (const gid_t group : users.groups) add(ACL_GROUP, ACL_READ, group);
  add(ACL_MASK, ACL_READ, kNobody);
  add(ACL_OTHER, 0, kNobody);
  const posix_acl_xattr_header head{POSIX_ACL_XATTR_VERSION};
  std::string list(reinterpret_cast<const char*>(&head), sizeof head);
  list.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof entries[0]);
  return fsetxattr(descriptor, kList, list.data(), list.size(), 0) == 0;
}

// As the system returns it.
struct Readers::AccessList {
  posix_acl_xattr_header head;
  std::array<posix_acl_xattr_entry, 100> entries;
};

Readers::Readers(const std::string& path) {
  AccessList list;
  const int found = lstat(path.c_str(), &file);
  Find(found, list, lgetxattr(path.c_str(), kList, &list, sizeof list));
}

Readers::Readers(int descriptor) {
  AccessList list;
  const int found = fstat(descriptor, &file);
  Find(found, list, fgetxattr(descriptor, kList, &list, sizeof list));
}

void Readers::Find(int found, const AccessList& list, ssize_t length) {
  isThere = found == 0;
  isUnclear = S_ISLNK(file.st_mode) || (length < 0 && errno == ERANGE);
  if (!isThere || isUnclear) return;
  others = file.st_mode & kAll;
  onlyGroups = {file.st_gid};
  if (length < static_cast<ssize_t>(sizeof list.head)) return;
  const std::size_t count = (static_cast<std::size_t>(length) - sizeof list.head) / sizeof list.entries[0];
  bool isUserExcluded = false, isUserListed = false;
  areMembersListed = false;
  onlyGroups.clear();
  for (const auto& [tag, rights, number] : std::span(list.entries).first(count)) {
    const bool isUser = tag == ACL_USER, isFilesGroup = tag == ACL_GROUP_OBJ;
    if (!isUser && !isFilesGroup && tag != ACL_GROUP) continue;
    const std::uint32_t id = isFilesGroup ? file.st_gid : number;
    const bool canRead = rights & ACL_READ;
    listed += (isUser ? ", user " : ", group ") + std::to_string(id) + (canRead ? "" : " excluded");
    areAllListed = areAllListed && canRead;
    isUserListed = isUserListed || isUser;
    if (canRead && std::ranges::count(onlyGroups, id) == 0) onlyGroups.push_back(id);
    areMembersListed = areMembersListed || (canRead && !isUser && id == file.st_gid);
    isUserExcluded = isUserExcluded || (isUser && !canRead);
  }
  areMembersListed = areMembersListed && !isUserExcluded;
  if (isUserListed) onlyGroups.clear();
}

std::string Readers::Owner() const {
  if (!isThere) return {};
  return IsKnown(file.st_uid) ? NameOrNumber(file.st_uid) : "a user whom the server can't identify";
}

std::string Readers::Description() const {
  if (AreAll()) return "all users";
  if (isUnclear || !IsKnown(file.st_uid)) return {};
  if (others == 0) return Owner();
  std::string text = (IncludeGroup(file.st_gid) && IsOwnerMember() ? "" : Owner() + ", ") + "group " +
                     std::to_string(file.st_gid);
  if (others == S_IROTH) text += " excluded";
  if (others == kAll) text += " and others";
  return text + listed;
}

bool Readers::IncludeUser(uid_t user) const {
  return AreAll() || (isThere && (user == file.st_uid || user == 0));
}

bool Readers::IncludeGroup(gid_t group) const {
  return others & S_IRGRP && areMembersListed && file.st_gid == group;
}

// Users whom this machine doesn't know, such as those outside of a container, count as members. So does the
// server's own user, who can access all files anyway.
bool Readers::IsOwnerMember() const {
  const Account owner = FindAccount(file.st_uid);
  return owner.name.empty() || file.st_uid == geteuid() || IsMember(owner, file.st_gid);
}

bool Readers::IncludeOwner(const Readers& some) const {
  return some.isThere && (AreAll() || (isThere && file.st_uid == some.file.st_uid) ||
                          (IncludeGroup(some.file.st_gid) && some.IsOwnerMember()));
}

bool Readers::IncludeGuests(const Readers& some) const {
  const mode_t wanted = some.isUnclear ? kAll : some.others;
  const bool isOfGroup = file.st_gid == some.file.st_gid && listed == some.listed;
  return wanted == 0 || AreAll() || (isOfGroup && (wanted & ~others) == 0);
}

mode_t Readers::Limit(mode_t access, gid_t group, bool isBeside) const {
  const bool hasGroup = IncludeGroup(group) && (listed.empty() || isBeside);
  return AreAll() ? access : access & (hasGroup ? 0770 : 0700);
}

}  // namespace zolt
