// Counts the locks that a thread holds, so that grid tests detect collective calls made under a lock: waiting
// for other processes with a lock of this process can deadlock. Locks that all processes take collectively
// are recursive ones and aren't counted.
#include <dlfcn.h>
#include <pthread.h>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they replace mutex functions, too

namespace {

thread_local int held = 0;

using Call = int (*)(pthread_mutex_t*);

template <const char* name>
int Forward(pthread_mutex_t* mutex) {
  static const auto call = reinterpret_cast<Call>(dlsym(RTLD_NEXT, name));
  return call(mutex);
}

bool IsOfProcess(const pthread_mutex_t* mutex) {
  return (mutex->__data.__kind & 3) != PTHREAD_MUTEX_RECURSIVE_NP;
}

constexpr char kLock[] = "pthread_mutex_lock";
constexpr char kTryLock[] = "pthread_mutex_trylock";
constexpr char kUnlock[] = "pthread_mutex_unlock";

}  // namespace

extern "C" {

int HeldLocks() { return held; }

__attribute__((visibility("default"))) int pthread_mutex_lock(pthread_mutex_t* mutex) noexcept {
  const int result = Forward<kLock>(mutex);
  held += IsOfProcess(mutex);
  return result;
}

__attribute__((visibility("default"))) int pthread_mutex_trylock(pthread_mutex_t* mutex) noexcept {
  const int result = Forward<kTryLock>(mutex);
  held += result == 0 && IsOfProcess(mutex);
  return result;
}

__attribute__((visibility("default"))) int pthread_mutex_unlock(pthread_mutex_t* mutex) noexcept {
  held -= IsOfProcess(mutex);
  return Forward<kUnlock>(mutex);
}
}

#endif
