// Readers of rows for passes that don't say which thread is at work. One that has learned the levels of the
// rows goes on with the next piece of them.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace zolt {

template <typename Reader>
class IdleReaders {
 public:
  using Maker = std::function<std::unique_ptr<Reader>()>;

  explicit IdleReaders(Maker maker) : make(std::move(maker)) {}

  // Lends a reader that nobody else has meanwhile.
  template <typename Use>
  void Lend(Use use) {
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
