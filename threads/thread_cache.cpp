#include "threads/thread_cache.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

constexpr std::size_t kMostIdle = 64;

std::vector<std::size_t> ProcessorsOf(const cpu_set_t& allowed) {
  const auto count = static_cast<std::size_t>(CPU_COUNT(&allowed));
  std::vector<std::size_t> processors;
  for (std::size_t each = 0; processors.size() < count; ++each) {
    if (CPU_ISSET(each, &allowed)) processors.push_back(each);
  }
  return processors;
}

// If the system refuses, the thread simply isn't bound.
void Bind(pid_t thread, std::size_t processor) {
  cpu_set_t chosen;
  CPU_ZERO(&chosen);
  CPU_SET(processor, &chosen);
  sched_setaffinity(thread, sizeof chosen, &chosen);
}

// Binds to the processors that this process may use, round-robin.
void StayOn(unsigned number) {
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return;
  const std::vector<std::size_t> processors = ProcessorsOf(allowed);
  Bind(0, processors[number % processors.size()]);
}

}  // namespace

ThreadCache::CachedThread::CachedThread(QJHandle& host, std::optional<unsigned> processor)
    : thread(host.CreateThread("qjplimThread", [=, this] { return Serve(processor); })) {}

ThreadCache::CachedThread::~CachedThread() {
  job = nullptr;
  go.Trigger();
}

void ThreadCache::CachedThread::WakeOn(std::size_t processor, const cpu_set_t& allowed) {
  Bind(number, processor);
  allowedLater = allowed;
}

Status ThreadCache::CachedThread::Serve(std::optional<unsigned> processor) {
  number = gettid();
  if (processor) StayOn(*processor);
  for (std::uint32_t jobs = 0;;) {
    go.Wait(jobs);
    jobs = go.Count();  // the next job can't arrive before this one is done
    if (allowedLater) sched_setaffinity(0, sizeof *allowedLater, &*allowedLater);
    allowedLater.reset();
    if (!job) break;
    (*job)();
  }
  ReleaseMemoryOfThread();
  return {};
}

Status ThreadCache::Take(CachedThreads& cachedThreads, std::size_t count) {
  if (cachedThreads.size() < count) {
    const std::lock_guard guard(lock);
    for (; cachedThreads.size() < count && !idle.empty(); idle.pop_back())
      cachedThreads.push_back(std::move(idle.back()));
    unneeded = std::min(unneeded, idle.size());
  }
  while (cachedThreads.size() < count) {
    auto thread = StartThread();
    if (!thread->HasThread()) return ZOLT_E_NO_MEMORY;
    cachedThreads.push_back(std::move(thread));
  }
  return {};
}

// In virtual machines the scheduler often considers idle processors busy. It then wakes several threads on
// one processor and distributes them only milliseconds later, when many passes could be complete. If there
// are as many threads as processors, each thread gets a processor.
void ThreadCache::Spread(std::span<const std::unique_ptr<CachedThread>> cachedThreads) const {
  if (pins || std::ranges::none_of(cachedThreads, &CachedThread::IsAsleep)) return;
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return;
  if (static_cast<std::size_t>(CPU_COUNT(&allowed)) != cachedThreads.size() + 1) return;
  const std::vector<std::size_t> processors = ProcessorsOf(allowed);
  const int mine = sched_getcpu();
  for (std::size_t i = 0; i < cachedThreads.size(); ++i) {
    const std::size_t its = std::cmp_equal(processors[i], mine) ? processors.back() : processors[i];
    if (cachedThreads[i]->IsAsleep()) cachedThreads[i]->WakeOn(its, allowed);
  }
}

std::unique_ptr<ThreadCache::CachedThread> ThreadCache::StartThread() {
  std::optional<unsigned> processor;
  if (pins) processor = ++started;
  return std::make_unique<CachedThread>(host, processor);
}

void ThreadCache::ReleaseUnused() {
  CachedThreads ending;
  const std::lock_guard guard(lock);
  const auto last = idle.begin() + static_cast<std::ptrdiff_t>(unneeded);
  ending.assign(std::move_iterator(idle.begin()), std::move_iterator(last));
  idle.erase(idle.begin(), last);
  unneeded = idle.size();
}

void ThreadCache::Return(CachedThreads cachedThreads) {
  const std::lock_guard guard(lock);
  for (auto& thread : cachedThreads) {
    if (idle.size() < kMostIdle) idle.push_back(std::move(thread));
  }
}

}  // namespace zolt
