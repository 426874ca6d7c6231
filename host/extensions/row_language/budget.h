// What a compiler may take for one text. A few characters can ask for much, and many texts come at once.
#pragma once

#include <cstddef>

#include "host/api/interruption.h"
#include "host/extensions/row_language/lexer.h"

namespace zolt::programs {

class Budget {
 public:
  explicit Budget(std::size_t mostBytes) : most(mostBytes) {}

  // For whatever the text makes grow. Asks now and then whether the compiler should go on.
  void Spend(std::size_t bytes) {
    spent += bytes;
    if (spent >= next) [[unlikely]]
      Ask();
  }

 private:
  void Ask() {
    if (spent > most) throw CompileError{U"the text is too long or too complicated"};
    next = spent + kStep;
    CheckInterruption(kStep);
  }

  static constexpr std::size_t kStep = std::size_t{1} << 20;
  const std::size_t most;
  std::size_t spent = 0;
  std::size_t next = kStep;
};

}  // namespace zolt::programs
