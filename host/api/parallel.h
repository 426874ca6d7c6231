// Parallel loops.
#pragma once

#include <functional>
#include <memory>

namespace zolt {

// A small pool of threads for parallel loops. Only one thread at a time may run a loop.
class QJPuddle {
 public:
  virtual ~QJPuddle() = default;

  // Calls body(item) once for every item from 0 to items - 1 and returns when all calls have ended. The
  // calling thread takes part, so the loop ends even if no other thread could be created. Memory is
  // synchronized before and after the calls. The body must not throw.
  virtual void Run(int items, const std::function<void(int item)>& body) = 0;
};

// `threads` includes the calling thread.
std::unique_ptr<QJPuddle> CreatePuddle(int threads);

}  // namespace zolt
