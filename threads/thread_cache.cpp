#include "threads/thread_cache.h"

#include <iterator>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kMostIdle = 64;

}  // namespace

ThreadCache::Helper::Helper(QJHandle& host)
    : thread(host.CreateThread("qjplimThread", [this] { return Serve(); })) {}

ThreadCache::Helper::~Helper() {
  job = nullptr;
  go.Set();
}

Status ThreadCache::Helper::Serve() {
  while (go.Wait(), job) (*job)();
  return {};
}

Status ThreadCache::Take(Helpers& helpers, std::size_t count) {
  if (helpers.size() < count) {
    const std::lock_guard guard(lock);
    for (; helpers.size() < count && !idle.empty(); idle.pop_back())
      helpers.push_back(std::move(idle.back()));
  }
  while (helpers.size() < count) {
    auto started = std::make_unique<Helper>(host);
    if (!started->HasThread()) return ZOLT_E_NO_MEMORY;
    helpers.push_back(std::move(started));
  }
  return {};
}

void ThreadCache::Return(Helpers helpers) {
  const std::lock_guard guard(lock);
  for (auto& helper : helpers) {
    if (idle.size() < kMostIdle) idle.push_back(std::move(helper));
  }
}

}  // namespace zolt
