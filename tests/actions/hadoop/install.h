#pragma once

#include <filesystem>
#include <string>

namespace zolt {

// Puts the stand-in for the helper programs where a server looks for those of an installation.
inline void InstallHadoopHelper(const std::filesystem::path& installation) {
  const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::filesystem::create_directories(installation / "bin");
  for (const std::string node : {"name", "data"}) {
    std::filesystem::create_symlink(programs / "hadoop_helper",
                                    installation / "bin" / ("start-" + node + "node-zolt-hadoop.sh"));
  }
}

}  // namespace zolt
