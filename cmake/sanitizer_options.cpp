// How programs begin that were built with a sanitizer. The environment may say otherwise.
#include <pthread.h>
#include <time.h>

extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "handle_sigill=1:"         // undefined behaviour ends a program so
         "quarantine_size_mb=16:"   // new memory takes more time than all checks; usually 256 MB stay unused
         "malloc_context_size=4:";  // to note 30 callers of each allocation takes a third of a client's start
}

#ifdef __SANITIZE_THREAD__
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_options() {
  return "report_signal_unsafe=0:";  // faults become exceptions, which takes memory
}

// The sanitizer of GCC 12 doesn't see that this one locks, and would take all that the lock protects for
// races.
extern "C" __attribute__((visibility("default"))) int pthread_mutex_clocklock(
    pthread_mutex_t* mutex, clockid_t clock, const timespec* until) noexcept {
  constexpr long kSecond = 1'000'000'000;
  timespec now, realNow;
  clock_gettime(clock, &now);
  clock_gettime(CLOCK_REALTIME, &realNow);
  const long nanoseconds = until->tv_nsec - now.tv_nsec + realNow.tv_nsec + kSecond;  // never negative
  const timespec realUntil{until->tv_sec - now.tv_sec + realNow.tv_sec - 1 + nanoseconds / kSecond,
                           nanoseconds % kSecond};
  return pthread_mutex_timedlock(mutex, &realUntil);
}
#endif
