#include "server/admission.h"

#include <algorithm>

namespace zolt {

Admission::Place Admission::Enter(const RequestContext& ccx) {
  constexpr Milliseconds kLook{1000};  // whether the client still waits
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
  // Who has lost patience may ask again and again: each time would cost some work that nobody wants.
  Place place(this);
  return CheckClient(ccx).Ok() ? std::move(place) : nullptr;
}

void Admission::Release() {
  const std::lock_guard guard(lock);
  --running;
  while (!waiting.empty() && running < maximum) {
    ++running;  // on behalf of the one that is called
    waiting.front()->isAdmitted = true;
    waiting.front()->called.notify_one();
    waiting.pop_front();
  }
  Show();
}

void Admission::TakeBack() {
  const std::lock_guard guard(lock);
  ++running;
  Show();
}

void Admission::Show() {
  figures.Set(&RuntimeStatusBlock::running, running);
  figures.Set(&RuntimeStatusBlock::pending, static_cast<std::int64_t>(waiting.size()));
}

}  // namespace zolt
