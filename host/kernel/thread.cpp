#include "host/kernel/thread.h"

#include <pthread.h>

#include <new>

namespace zolt {
namespace {

constexpr std::size_t kLongestName = 15;  // limit of the system

Status Run(const std::function<Status()>& body) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return ZOLT_E_NO_MEMORY;
  }
}

}  // namespace

Thread::Thread(std::string name, std::function<Status()> body)
    : thread([this, name = std::move(name), body = std::move(body)]() mutable {
        pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
        const Status status = Run(body);
        body = nullptr;  // destroys captured objects before the event is posted
        exited.Post(status);
      }) {}

}  // namespace zolt
