#include "runtime/process/users.h"

#include <pwd.h>

#include <array>

namespace zolt {

std::string UserName(uid_t user) {
  std::array<char, 4096> buffer;
  passwd entry;
  passwd* found = nullptr;
  const bool isKnown = getpwuid_r(user, &entry, buffer.data(), buffer.size(), &found) == 0 && found;
  return isKnown ? found->pw_name : std::string();
}

}  // namespace zolt
