#include "server/admission.h"

namespace zolt {

Admission::Place Admission::Enter() {
  std::unique_lock guard(lock);
  if (isClosed) return nullptr;
  if (waiting.empty() && running < maximum) {
    ++running;
    Show();
    return Place(this);
  }
  Waiter self;
  waiting.push_back(&self);
  Show();
  self.called.wait(guard, [&] { return self.isAdmitted || isClosed; });
  return Place(self.isAdmitted ? this : nullptr);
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

void Admission::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
  for (Waiter* waiter : waiting) waiter->called.notify_one();
  waiting.clear();
}

void Admission::Show() {
  figures.Set(&RuntimeStatusBlock::running, running);
  figures.Set(&RuntimeStatusBlock::pending, static_cast<std::int64_t>(waiting.size()));
}

}  // namespace zolt
