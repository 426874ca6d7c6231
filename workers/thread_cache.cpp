/*
 * Lends threads to passes and keeps them idle in between. Each helper sleeps in Serve until its
 * signal is given, runs the job set before that and sleeps again; a null job ends it. Take prefers
 * idle helpers to new ones, Return puts them back, and GiveBack ends the surplus.
 */
#include "workers/thread_cache.h"

#include <sched.h>

#include <utility>

#include "runtime/process/heap.h"

namespace zolt {
namespace {

constexpr std::size_t kMostIdle = 64;

// Counts only the processors that this process may use, round and round. It is no failure when the system
// refuses: the thread stays free.
void StayOn(unsigned number) {
  cpu_set_t allowed, chosen;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return;
  std::vector<std::size_t> processors;
  for (std::size_t each = 0; each < CPU_SETSIZE; ++each) {
    if (CPU_ISSET(each, &allowed)) processors.push_back(each);
  }
  CPU_ZERO(&chosen);
  // With processors 2, 5 and 7 allowed, number 4 gets 4 % 3 = 1, which is processor 5.
  CPU_SET(processors[number % processors.size()], &chosen);
  sched_setaffinity(0, sizeof chosen, &chosen);
}

}  // namespace

ThreadCache::Helper::Helper(QJHandle& host, std::optional<unsigned> processor)
    : thread(host.CreateThread("qjplimThread", [=, this] { return Serve(processor); })) {}

ThreadCache::Helper::~Helper() {
  job = nullptr;
  go.Give();
}

Status ThreadCache::Helper::Serve(std::optional<unsigned> processor) {
  if (processor) StayOn(*processor);
  for (std::uint32_t jobs = 0;;) {
    go.Wait(jobs);
    jobs = go.Count();  // the next one comes when this one is done
    if (!job) break;
    (*job)();
  }
  GiveBackMemoryOfThread();
  return {};
}

Status ThreadCache::Take(Helpers& helpers, std::size_t count) {
  if (helpers.size() < count) {
    const std::lock_guard guard(lock);
    for (; helpers.size() < count && !idle.empty(); idle.pop_back())
      helpers.push_back(std::move(idle.back()));
    // Helpers are taken from the back, so the front ones stay unused. If 3 of 5 are taken, 2
    // remain unneeded, even after the 3 return.
    unneeded = std::min(unneeded, idle.size());
  }
  while (helpers.size() < count) {
    auto helper = StartThread();
    // Helpers added so far stay with the caller.
    if (!helper->HasThread()) return ZOLT_E_NO_MEMORY;
    helpers.push_back(std::move(helper));
  }
  return {};
}

std::unique_ptr<ThreadCache::Helper> ThreadCache::StartThread() {
  std::optional<unsigned> processor;
  if (pins) processor = ++started;
  return std::make_unique<Helper>(host, processor);
}

void ThreadCache::GiveBack() {
  // Declared before the guard, so the helpers are destroyed after the lock is released.
  Helpers ending;
  const std::lock_guard guard(lock);
  const auto last = idle.begin() + static_cast<std::ptrdiff_t>(unneeded);
  ending.assign(std::move_iterator(idle.begin()), std::move_iterator(last));
  idle.erase(idle.begin(), last);
  unneeded = idle.size();
}

void ThreadCache::Return(Helpers helpers) {
  const std::lock_guard guard(lock);
  for (auto& helper : helpers) {
    // Helpers beyond the limit stay in the parameter and end with it.
    if (idle.size() < kMostIdle) idle.push_back(std::move(helper));
  }
}

}  // namespace zolt
