// The people for whom processes run and files lie there.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <string>

namespace zolt {

// Empty for a user whom the system doesn't know.
std::string UserName(uid_t user);
// His number then.
std::string NameOrNumber(uid_t user);

// Who may read a file: its owner, and those whom its permissions let in beside him. Who may do everything on
// the machine doesn't count.
class Readers {
 public:
  explicit Readers(const std::string& path = {});  // nobody where there is no such file
  explicit Readers(int descriptor);

  std::string Owner() const;  // his name, or number; empty where there is no file
  gid_t Group() const { return file.st_gid; }
  bool AreAll() const { return others == kAll; }
  // Whether all of the others are among these.
  bool Include(const Readers& some) const { return IncludeOwner(some) && IncludeGuests(some); }
  bool IncludeUser(uid_t user) const;  // as far as the permissions name him
  bool IncludeOwner(const Readers& some) const;
  bool IncludeGuests(const Readers& some) const;  // all but the owner

  // Of the permissions of a new file those that let in nobody else beside its owner.
  mode_t Limit(mode_t access, gid_t group) const;

 private:
  static constexpr mode_t kAll = 0044;

  void Find(int found, ssize_t list);

  struct stat file {};
  mode_t others = 0;
  bool isThere = false;
  bool isUnclear = false;  // whom it lets in, as it is a link or has a list of people
};

}  // namespace zolt
