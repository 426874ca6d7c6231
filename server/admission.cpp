#include "server/admission.h"

#include <algorithm>

namespace zolt {

Admission::Place Admission::Enter(const RequestContext& ccx) {
  constexpr Milliseconds kLook{1000};  // interval for checking the client
  std::unique_lock guard(lock);
  if (waiting.empty() && running < maximum) {
    ++running;
    Show();
    return Place(this);
  }
  Waiter self;
  waiting.push_back(&self);
  Show();
  const auto isAdmitted = [&] { return self.isAdmitted; };
  while (!self.called.wait_for(guard, ccx.client.Over(), kLook, isAdmitted) && CheckClient(ccx).Ok()) {
  }
  if (!self.isAdmitted) {
    std::erase(waiting, &self);
    Show();
    return nullptr;
  }
  guard.unlock();
  // Impatient clients may repeat a request many times: don't run those whose client has gone.
  Place place(this);
  return CheckClient(ccx).Ok() ? std::move(place) : nullptr;
}

void Admission::Release() {
  const std::lock_guard guard(lock);
  --running;
  while (!waiting.empty() && running < maximum) {
    ++running;  // counts the request that is notified
    waiting.front()->isAdmitted = true;
    waiting.front()->called.notify_one();
    waiting.pop_front();
  }
  Show();
}

void Admission::Resume() {
  const std::lock_guard guard(lock);
  ++running;
  Show();
}

void Admission::Show() {
  figures.Set(&RuntimeStatusBlock::running, running);
  figures.Set(&RuntimeStatusBlock::pending, static_cast<std::int64_t>(waiting.size()));
}

}  // namespace zolt
