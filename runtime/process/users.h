// Users of processes and files.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace zolt {

// Whether the user ID is reliable. In a container with a user namespace, all users outside of it have the
// same ID.
bool IsKnown(uid_t user);
// Empty for an unknown user.
std::string UserName(uid_t user);
// Falls back to the user's number.
std::string NameOrNumber(uid_t user);
// The user whom NameOrNumber describes so.
std::optional<uid_t> FindUser(const std::string& nameOrNumber);

// One user, the members of groups, or both.
struct Users {
  std::optional<uid_t> user{};
  std::vector<gid_t> groups{};

  bool operator==(const Users&) const = default;
  // Whether these are all users of `some`, as far as this machine knows the members of the groups.
  bool Include(const Users& some) const;
};

// Access control lists of files, which the system checks like other permissions. Not all file systems have
// them.
bool HasAccessLists(const std::string& path);
// Lets these users, and nobody else, read a file of this process. Returns false if the system refuses.
bool Admit(const Users& users, int descriptor);

// The users who can read a file: its owner, and others according to its permissions and access control list.
// Ignores superusers.
class Readers {
 public:
  explicit Readers(const std::string& path = {});  // empty if the file doesn't exist
  explicit Readers(int descriptor);

  // Name or number, or a description of a user who isn't IsKnown. Empty if the file doesn't exist.
  std::string Owner() const;
  // The owner's name if nobody else can read the file. Equal only for files that the same users can read, and
  // empty if these are unclear.
  std::string Description() const;
  gid_t Group() const { return file.st_gid; }
  // The groups that can read the file, if nobody else can besides the owner.
  std::vector<gid_t> OnlyGroups() const { return others == S_IRGRP ? onlyGroups : std::vector<gid_t>(); }
  bool AreAll() const { return others == kAll && areAllListed; }
  // Whether all readers of the other file can read this one.
  bool Include(const Readers& some) const { return IncludeOwner(some) && IncludeGuests(some); }
  bool IncludeUser(uid_t user) const;  // considering only permissions for named users
  bool IncludeOwner(const Readers& some) const;
  bool IncludeGuests(const Readers& some) const;  // all except the owner

  // Removes permissions of a new file that would admit other readers than these. `isBeside`: the new file is
  // in the same folder, and so has the same access control list.
  mode_t Limit(mode_t access, gid_t group, bool isBeside = false) const;

 private:
  static constexpr mode_t kAll = 0044;
  struct AccessList;

  void Find(int found, const AccessList& list, ssize_t length);
  // Whether the members of a group can read the file.
  bool IncludeGroup(gid_t group) const;
  // Whether the owner belongs to the file's group. Others can create files of a group, too, in folders with
  // the setgid bit.
  bool IsOwnerMember() const;

  struct stat file {};
  mode_t others = 0;
  bool isThere = false;
  bool isUnclear = false;  // for a link, or a file whose access control list is too long
  // The users and groups in the access control list, with their right to read if `others` admits the group.
  std::string listed;
  std::vector<gid_t> onlyGroups;  // those that have it, unless the list names users
  bool areAllListed = true;       // all of them have this right
  bool areMembersListed = true;   // all members of the file's group have it
};

}  // namespace zolt
