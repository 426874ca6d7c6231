#include "host/kernel/trap.h"

#include <signal.h>

#include <array>
#include <cstddef>
#include <memory>

#include "host/api/kernel.h"
#include "host/kernel/stack_trace.h"

namespace zolt {
namespace {

// A signal for processor faults, with the handler that it had before.
struct TrappedSignal {
  int number;
  Fault::Kind kind;
  struct sigaction before {};
};

std::array<TrappedSignal, 4> trappedSignals{{{SIGSEGV, Fault::Kind::BadAddress},
                                             {SIGFPE, Fault::Kind::DivisionByZero},
                                             {SIGILL, Fault::Kind::IllegalInstruction},
                                             {SIGBUS, Fault::Kind::Bus}}};
thread_local int depth = 0;

// Sanitizers report undefined behaviour by an illegal instruction, which must not be trapped.
#ifdef __SANITIZE_ADDRESS__
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

// The exception is thrown through the frame of the signal handler, which works for code that is compiled with
// non-call exceptions. Outside of TrapFaults the previous handler is restored, and the repeated instruction
// triggers it.
void OnSignal(int number, siginfo_t* info, void*) {
  for (const TrappedSignal& trapped : trappedSignals) {
    if (trapped.number != number) continue;
    const bool isFault = info->si_code > 0;  // otherwise sent by a process
    const bool isOfSanitizer = kIsSanitized && number == SIGILL;
    const bool isTrapped = depth > 0 && !isOfSanitizer;
    if (isFault) WriteStackTrace(isTrapped);
    if (isTrapped && isFault) throw Fault{trapped.kind};
    sigaction(number, &trapped.before, nullptr);
    if (!isFault) raise(number);
    return;
  }
}

void InstallHandlers() {
  for (TrappedSignal& trapped : trappedSignals) {
    struct sigaction action {};
    action.sa_sigaction = OnSignal;
    // The handler is left by an exception, so the signal must not be blocked while it runs.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    sigaction(trapped.number, &action, &trapped.before);
  }
}

// A thread with a full stack needs another one for the signal handler.
class SignalStack {
 public:
  SignalStack() {
    const stack_t stack{memory.get(), 0, kSize};
    sigaltstack(&stack, &before);
  }
  ~SignalStack() { sigaltstack(&before, nullptr); }

 private:
  static constexpr std::size_t kSize = 256 * 1024;  // demangling long names needs much stack
  std::unique_ptr<std::byte[]> memory = std::make_unique_for_overwrite<std::byte[]>(kSize);
  stack_t before{};
};

}  // namespace

void TrapFaults(const std::function<void()>& body) {
  static const bool installed = (InstallHandlers(), true);
  thread_local const SignalStack stack;
  (void)installed;

  struct Depth {
    Depth() { ++depth; }
    ~Depth() { --depth; }
  } const inside;
  body();
}

}  // namespace zolt
