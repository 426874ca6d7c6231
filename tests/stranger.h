// Other people, for tests of rights.
#pragma once

#include <sys/fsuid.h>
#include <unistd.h>

#include <filesystem>
#include <vector>

namespace zolt {

// While this lives its thread is somebody else on this machine, who can read only files that are for all. Who
// runs the tests without the rights for that can't read the others in `keys` either.
class Stranger {
 public:
  explicit Stranger(const std::filesystem::path& keys) {
    if (geteuid() == 0) {
      setfsgid(kNobody);
      setfsuid(kNobody);
      return;
    }
    for (const auto& file : std::filesystem::directory_iterator(keys)) {
      if ((file.status().permissions() & fs::others_read) != fs::none) continue;
      hidden.push_back(file.path());
      std::filesystem::permissions(file.path(), fs::owner_read, std::filesystem::perm_options::remove);
    }
  }
  ~Stranger() {
    if (geteuid() == 0) {
      setfsuid(0);
      setfsgid(0);
    }
    std::error_code gone;
    for (const auto& file : hidden) {
      std::filesystem::permissions(file, fs::owner_read, std::filesystem::perm_options::add, gone);
    }
  }
  Stranger(const Stranger&) = delete;
  Stranger& operator=(const Stranger&) = delete;

 private:
  using fs = std::filesystem::perms;
  static constexpr int kNobody = 65534;

  std::vector<std::filesystem::path> hidden;
};

}  // namespace zolt
