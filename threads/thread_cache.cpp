#include "threads/thread_cache.h"

#include <sched.h>

#include <algorithm>
#include <thread>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kMostIdle = 64;

// A processor that this process may not use is no failure: the thread stays free.
void StayOn(unsigned processor) {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  CPU_SET(processor, &processors);
  sched_setaffinity(0, sizeof processors, &processors);
}

}  // namespace

ThreadCache::Helper::Helper(QJHandle& host, std::optional<unsigned> processor)
    : thread(host.CreateThread("qjplimThread", [=, this] { return Serve(processor); })) {}

ThreadCache::Helper::~Helper() {
  job = nullptr;
  go.Set();
}

Status ThreadCache::Helper::Serve(std::optional<unsigned> processor) {
  if (processor) StayOn(*processor);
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
    auto helper = StartThread();
    if (!helper->HasThread()) return ZOLT_E_NO_MEMORY;
    helpers.push_back(std::move(helper));
  }
  return {};
}

std::unique_ptr<ThreadCache::Helper> ThreadCache::StartThread() {
  std::optional<unsigned> processor;
  if (pins) processor = ++started % std::max(1u, std::thread::hardware_concurrency());
  return std::make_unique<Helper>(host, processor);
}

void ThreadCache::Return(Helpers helpers) {
  const std::lock_guard guard(lock);
  for (auto& helper : helpers) {
    if (idle.size() < kMostIdle) idle.push_back(std::move(helper));
  }
}

}  // namespace zolt
