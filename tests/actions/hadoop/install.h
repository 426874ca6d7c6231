#pragma once

#include <filesystem>
#include <string>

namespace zolt {

// Installs the program that simulates Hadoop where a server looks for its Hadoop helpers.
inline void InstallHadoopHelper(const std::filesystem::path& installation) {
  const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::filesystem::create_directories(installation / "bin");
  for (const std::string node : {"name", "data"}) {
    std::filesystem::create_symlink(programs / "hadoop_helper",
                                    installation / "bin" / ("start-" + node + "node-zolt-hadoop.sh"));
  }
}

}  // namespace zolt
