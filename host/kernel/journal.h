// Messages of a request, server or thread, in memory.
#pragma once

#include <deque>
#include <functional>
#include <mutex>

#include "host/api/kernel.h"

namespace zolt {

// All access to the lines and the writer goes through one mutex, so threads can share a journal.
// Readers get copies, which later messages don't change.
class Journal final : public QJJournal {
 public:
  void Message(StatusLevel level, TextView line) override;
  Status Report(Status status, MessageArguments arguments) override;
  Status Report(StatusLevel level, Status status, MessageArguments arguments) override;
  bool HasMessages() const override;
  std::vector<JournalLine> Lines() const override;
  void Clear() override;
  std::vector<JournalLine> Drain() override;
  void Attach(std::function<void(const JournalLine&)> newWriter) override;

 private:
  // Once this many lines are stored, each new one displaces the oldest.
  static constexpr std::size_t kMostLines = 10000;

  mutable std::mutex lock;
  std::deque<JournalLine> lines;
  std::function<void(const JournalLine&)> writer;
};

}  // namespace zolt
