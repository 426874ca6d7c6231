// Default options of programs that are built with a sanitizer. Environment variables override them.
#include <pthread.h>
#include <time.h>

extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "handle_sigill=1:"         // raised by undefined behaviour
         "quarantine_size_mb=16:"   // the default, 256 MB, makes new memory cost more than all checks
         "malloc_context_size=4:";  // with the default, 30, clients take 50% longer to start
}

#ifdef __SANITIZE_THREAD__
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_options() {
  return "report_signal_unsafe=0:";  // faults are converted to exceptions, which allocate
}

// The thread sanitizer of GCC 12 doesn't know that this function locks the mutex and would report false
// races, so it is replaced by one that the sanitizer knows.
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
