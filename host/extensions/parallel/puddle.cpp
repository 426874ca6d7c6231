#include <atomic>
#include <system_error>
#include <thread>
#include <vector>

#include "host/api/parallel.h"

namespace zolt {
namespace {

// Threads take items by decrementing `unclaimed` to 0. A thread that wakes up late finds no items, or takes
// part in the next loop; loops aren't distinguished otherwise.
class Puddle : public QJPuddle {
 public:
  explicit Puddle(int threads) {
    pool.reserve(threads);
    try {
      while (static_cast<int>(pool.size()) + 1 < threads) pool.emplace_back([this] { Serve(); });
    } catch (const std::system_error&) {
      // The existing threads and the calling thread do the work.
    }
  }

  ~Puddle() override {
    stopping = true;
    Wake();
    for (std::thread& thread : pool) thread.join();
  }

  void Run(int items, const std::function<void(int)>& loopBody) override {
    if (items <= 0) return;
    body = &loopBody;
    unfinished.store(items, std::memory_order_relaxed);
    unclaimed.store(items, std::memory_order_release);
    if (items > 1) Wake();
    RunItems();
    for (int left; (left = unfinished.load(std::memory_order_acquire)) > 0;) unfinished.wait(left);
  }

 private:
  void Wake() {
    loops.fetch_add(1, std::memory_order_release);
    loops.notify_all();
  }

  void Serve() {
    for (unsigned seen = 0;;) {
      loops.wait(seen, std::memory_order_acquire);
      seen = loops.load(std::memory_order_acquire);
      if (stopping) return;
      RunItems();
    }
  }

  void RunItems() {
    for (int item; (item = unclaimed.fetch_sub(1, std::memory_order_acquire)) > 0;) {
      (*body)(item - 1);
      if (unfinished.fetch_sub(1, std::memory_order_acq_rel) == 1) unfinished.notify_one();
    }
  }

  const std::function<void(int)>* body = nullptr;
  std::atomic<int> unclaimed = 0;
  std::atomic<int> unfinished = 0;
  std::atomic<unsigned> loops = 0;
  std::atomic<bool> stopping = false;
  std::vector<std::thread> pool;
};

}  // namespace

std::unique_ptr<QJPuddle> CreatePuddle(int threads) { return std::make_unique<Puddle>(threads); }

}  // namespace zolt
