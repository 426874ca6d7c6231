// Loops that are shared among threads.
#pragma once

#include <functional>
#include <memory>

namespace zolt {

// A small pool of threads that wait for the next loop. One thread at a time may run one.
class QJPuddle {
 public:
  virtual ~QJPuddle() = default;

  // Calls body(item) once for every item from 0 to items - 1 and returns when all calls have ended. The
  // caller works too, so a loop ends even when the system gave no thread. What the caller wrote before is
  // visible to every call, and what the calls wrote to the caller. The body must not throw.
  virtual void Run(int items, const std::function<void(int item)>& body) = 0;
};

// `threads` counts the caller.
std::unique_ptr<QJPuddle> CreatePuddle(int threads);

}  // namespace zolt
