// A module for tests whose static constructor crashes.
#include <csignal>

#include "modules/zolt_module.h"

namespace {

struct Broken {
  Broken() {
#ifdef __SANITIZE_ADDRESS__  // its report would take longer than the test
    (void)signal(SIGILL, SIG_DFL);
    (void)signal(SIGSEGV, SIG_DFL);
#endif
    volatile int* volatile nowhere = nullptr;
    *nowhere = 1;
  }
} const broken;

}  // namespace

extern "C" int32_t init(ExtCtx*, void*) { return 0; }
extern "C" int32_t run(ExtThreadCtx*) { return 0; }
