// Users of processes and files.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <string>

namespace zolt {

// Empty for an unknown user.
std::string UserName(uid_t user);
// Falls back to the user's number.
std::string NameOrNumber(uid_t user);

// The users who can read a file: its owner, and others according to its permissions. Ignores superusers.
class Readers {
 public:
  explicit Readers(const std::string& path = {});  // empty if the file doesn't exist
  explicit Readers(int descriptor);

  std::string Owner() const;  // name or number; empty if the file doesn't exist
  gid_t Group() const { return file.st_gid; }
  bool AreAll() const { return others == kAll; }
  // Whether all readers of the other file can read this one.
  bool Include(const Readers& some) const { return IncludeOwner(some) && IncludeGuests(some); }
  bool IncludeUser(uid_t user) const;  // considering only permissions for named users
  bool IncludeOwner(const Readers& some) const;
  bool IncludeGuests(const Readers& some) const;  // all except the owner

  // Removes permissions of a new file that would admit other readers than these.
  mode_t Limit(mode_t access, gid_t group) const;

 private:
  static constexpr mode_t kAll = 0044;

  void Find(int found, ssize_t list);

  struct stat file {};
  mode_t others = 0;
  bool isThere = false;
  bool isUnclear = false;  // for a link, or a file whose access control list may admit others
};

}  // namespace zolt
