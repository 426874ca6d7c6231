#include "host/kernel/trap.h"

#include <signal.h>

#include <array>
#include <cstddef>
#include <memory>

#include "host/api/kernel.h"
#include "host/kernel/frames.h"

namespace zolt {
namespace {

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

// Sanitizers end a program by an illegal instruction where what it does is undefined, and want to say so.
#ifdef __SANITIZE_ADDRESS__
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

// The exception leaves the handler through the frame of the signal, as code compiled with non-call exceptions
// lets it. Outside a trap the handler that was there before comes back, and the instruction, tried again,
// fails under that one.
void OnSignal(int number, siginfo_t* info, void*) {
  for (const TrappedSignal& trapped : trappedSignals) {
    if (trapped.number != number) continue;
    const bool isFault = info->si_code > 0;  // and not sent by a process
    const bool isOfSanitizer = kIsSanitized && number == SIGILL;
    const bool isTrapped = depth > 0 && !isOfSanitizer;
    if (isFault) TellInterruptedPlace(isTrapped);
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
    // The handler isn't left in the usual way, so the signal must not stay blocked while it runs.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    sigaction(trapped.number, &action, &trapped.before);
  }
}

// A thread that has used up its own stack needs another one to say so.
class SignalStack {
 public:
  SignalStack() {
    const stack_t stack{memory.get(), 0, kSize};
    sigaltstack(&stack, &before);
  }
  ~SignalStack() { sigaltstack(&before, nullptr); }

 private:
  static constexpr std::size_t kSize = 256 * 1024;  // long names take much to be made readable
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
