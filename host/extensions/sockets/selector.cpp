#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <system_error>

#include "host/api/sockets.h"
#include "host/extensions/sockets/deadline.h"

namespace zolt {

QJSelector::QJSelector()
    : epoll(epoll_create1(EPOLL_CLOEXEC)), wakeup(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (epoll >= 0 && wakeup >= 0 && Add(wakeup).Ok()) return;
  const int reason = errno;
  close(epoll);
  close(wakeup);
  throw std::system_error(reason, std::generic_category(), "selector");
}

QJSelector::~QJSelector() {
  close(epoll);
  close(wakeup);
}

Status QJSelector::Add(int descriptor) {
  epoll_event event{};
  event.events = EPOLLIN;
  event.data.fd = descriptor;
  return epoll_ctl(epoll, EPOLL_CTL_ADD, descriptor, &event) == 0 ? Status() : QJ_E_SERVICE_MISSING;
}

void QJSelector::Remove(int descriptor) { epoll_ctl(epoll, EPOLL_CTL_DEL, descriptor, nullptr); }

std::vector<int> QJSelector::Wait(Milliseconds limit) {
  const Deadline deadline(limit);
  std::array<epoll_event, 64> events;
  int count = 0;
  while ((count = epoll_wait(epoll, events.data(), events.size(), deadline.Left())) < 0 && errno == EINTR) {
  }
  std::vector<int> ready;
  for (int i = 0; i < count; ++i) {
    if (events[i].data.fd != wakeup) {
      ready.push_back(events[i].data.fd);
      continue;
    }
    eventfd_t ignored = 0;
    eventfd_read(wakeup, &ignored);
  }
  return ready;
}

void QJSelector::Wake() { eventfd_write(wakeup, 1); }

}  // namespace zolt
