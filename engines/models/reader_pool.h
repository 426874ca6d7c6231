// A thread-safe pool of row readers, for passes that don't identify the calling thread. Readers are reused,
// since they cache the levels they have found.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace zolt {

template <typename Reader>
class ReaderPool {
 public:
  using Maker = std::function<std::unique_ptr<Reader>()>;

  explicit ReaderPool(Maker maker) : make(std::move(maker)) {}

  // Calls `use` with a reader that no other thread uses meanwhile.
  template <typename Use>
  void WithReader(Use use) {
    std::unique_ptr<Reader> reader = Take();
    use(*reader);
    const std::lock_guard guard(lock);
    idle.push_back(std::move(reader));
  }

 private:
  std::unique_ptr<Reader> Take() {
    {
      const std::lock_guard guard(lock);
      if (!idle.empty()) {
        std::unique_ptr<Reader> reader = std::move(idle.back());
        idle.pop_back();
        return reader;
      }
    }
    return make();
  }

  const Maker make;
  std::mutex lock;
  std::vector<std::unique_ptr<Reader>> idle;
};

}  // namespace zolt
