// Memory limit for the compilation of one text: a few characters can need a lot of memory, and many texts may
// be compiled at the same time.
#pragma once

#include <cstddef>

#include "host/api/interruption.h"
#include "row_language/lexer.h"

namespace zolt::programs {

class Budget {
 public:
  explicit Budget(std::size_t mostBytes) : most(mostBytes) {}

  // To be called for all memory whose amount depends on the text. Occasionally checks for an interruption.
  void Spend(std::size_t bytes) {
    spent += bytes;
    if (spent >= next) [[unlikely]]
      Ask();
  }

 private:
  void Ask() {
    if (spent > most) throw CompileError{U"the program or condition is too long or too complicated"};
    next = spent + kStep;
    CheckInterruption(kStep);
  }

  static constexpr std::size_t kStep = std::size_t{1} << 20;
  const std::size_t most;
  std::size_t spent = 0;
  std::size_t next = kStep;
};

}  // namespace zolt::programs
