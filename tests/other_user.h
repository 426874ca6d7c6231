// Runs steps of a test as another user of the machine. Only root can change the whole identity.
#pragma once

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <thread>
#include <utility>
#include <vector>

namespace zolt {

inline constexpr uid_t kOtherUser = 60'001;

// Starts a thread with another user id, which runs a step. The system call only affects this thread and those
// that it starts.
template <typename Step>
std::jthread StartAsUser(uid_t user, Step step) {
  return std::jthread([user, step = std::move(step)] {
    ASSERT_EQ(syscall(SYS_setresuid, -1, user, -1), 0);
    step();
  });
}

// Runs a step as a user who can only read the public key files.
template <typename Step>
void AsOtherUser(const std::filesystem::path& keys, Step step) {
  using Rights = std::filesystem::perms;
  if (geteuid() == 0) return StartAsUser(kOtherUser, std::move(step)).join();
  std::vector<std::filesystem::path> hidden;
  for (const auto& file : std::filesystem::directory_iterator(keys)) {
    if ((file.status().permissions() & Rights::others_read) == Rights::none) hidden.push_back(file.path());
  }
  const auto change = [&hidden](std::filesystem::perm_options how) {
    std::error_code gone;
    for (const auto& file : hidden) std::filesystem::permissions(file, Rights::owner_read, how, gone);
  };
  change(std::filesystem::perm_options::remove);
  step();
  change(std::filesystem::perm_options::add);
}

}  // namespace zolt
