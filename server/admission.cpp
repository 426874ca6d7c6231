#include "server/admission.h"

#include <algorithm>

namespace zolt {

Admission::Place Admission::Enter(const std::stop_token& gone) {
  std::unique_lock guard(lock);
  if (waiting.empty() && running < maximum) {
    ++running;
    Show();
    return Place(this);
  }
  Waiter self;
  waiting.push_back(&self);
  Show();
  if (self.called.wait(guard, gone, [&] { return self.isAdmitted; })) return Place(this);
  std::erase(waiting, &self);
  Show();
  return nullptr;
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
