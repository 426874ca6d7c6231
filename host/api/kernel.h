// What the module asks of the process that it lives in. The host fills one QJHandle and hands it over before
// any other entry is called; everything else is reached through it.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <memory_resource>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "host/api/export.h"
#include "host/api/messages.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

using Milliseconds = std::chrono::milliseconds;
inline constexpr Milliseconds kNoLimit{0};

// Memory that goes as a whole. Blocks that are given back serve later requests of their size; requests for 0
// bytes succeed. One thread at a time.
class QJPool : public std::pmr::memory_resource {
 public:
  // Takes all blocks back, however many, and keeps the memory for the next ones. Blocks of a mebibyte and
  // more return to the system.
  virtual void Reset() = 0;
  virtual std::size_t BytesInUse() const = 0;
};

// Carries a status from the thread that posts to those that wait. A post before the wait is not lost, and the
// event stays posted until it is reset. It may be destroyed as soon as a wait has returned.
class QJEvent {
 public:
  virtual ~QJEvent() = default;
  virtual void Reset() = 0;
  virtual void Post(Status status = {}) = 0;
  virtual bool IsPosted() const = 0;
  // The posted status, or QJ_E_WAIT_TIMEOUT when the limit passed first.
  virtual Status Wait(Milliseconds limit = kNoLimit) = 0;
};

// Its exit event is posted with the body's status after the body has returned. Destruction waits for that.
class QJThread {
 public:
  virtual ~QJThread() = default;
  virtual QJEvent& Exited() = 0;
};

struct JournalLine {
  StatusLevel level;
  Text text;
};

// The messages of one request, server or thread, in order. Used by several threads at once. A journal that
// nobody empties forgets its oldest lines.
class QJJournal {
 public:
  virtual ~QJJournal() = default;
  virtual void Message(StatusLevel level, TextView line) = 0;
  // The catalogue text of a status with its arguments, at the status's own level or the given one; returns
  // the status, so that a failure is reported and returned in one line. Silent statuses leave no line.
  virtual Status Report(Status status, MessageArguments arguments = {}) = 0;
  virtual Status Report(StatusLevel level, Status status, MessageArguments arguments = {}) = 0;
  virtual bool HasMessages() const = 0;
  virtual std::vector<JournalLine> Lines() const = 0;
  virtual void Clear() = 0;
  // Hands over the lines and forgets them.
  virtual std::vector<JournalLine> Drain() = 0;
  // From now on every line is shown to `writer` as it comes, one at a time; null ends that. The writer must
  // not use the journal.
  virtual void Attach(std::function<void(const JournalLine&)> writer) = 0;
};

// What a fault inside a trapped call becomes: thrown, so that destructors run and locks open.
struct ZOLT_SHARED_TYPE Fault {
  enum class Kind { BadAddress, DivisionByZero, IllegalInstruction, Bus } kind;
  Status Code() const;
};

using NamedValue = std::variant<double, std::int64_t, Text, void*>;

// A module loaded at run time; it stays loaded as long as this object lives.
class QJLibrary {
 public:
  virtual ~QJLibrary() = default;
  virtual void* FindEntry(const char* name) const = 0;  // null when the module has no such entry
};

class QJHandle {
 public:
  virtual ~QJHandle() = default;

  virtual std::unique_ptr<QJEvent> CreateEvent(std::string_view name) = 0;
  virtual std::unique_ptr<QJJournal> CreateJournal(std::string_view name) = 0;
  virtual std::unique_ptr<QJPool> CreatePool(std::string_view name) = 0;
  // Starts the body at once. Null when the system refuses another thread.
  virtual std::unique_ptr<QJThread> CreateThread(std::string_view name, std::function<Status()> body) = 0;
  // Null when the file is missing or no module; the journal is told why.
  virtual std::unique_ptr<QJLibrary> LoadLibrary(TextView file, QJJournal* journal = nullptr) = 0;

  // Named values and options share one store, for all threads. The process environment is read as "OSENV."
  // and the variable's name, once, at start. Reading an absent name fails with QJ_E_VALUE_NOT_FOUND; a text
  // replaces any value, others only one of their own type, else the status is QJ_E_VALUE_TYPE.
  virtual void RemoveNamedValue(TextView name) = 0;
  virtual bool NamedValueExists(TextView name) const = 0;
  virtual Status GetNamedValue(TextView name, NamedValue& value) const = 0;
  virtual Status SetNamedValue(TextView name, NamedValue value) = 0;

  // From the system's random source.
  virtual std::array<std::byte, 16> NewSalt() = 0;

  // Runs the body with faults of this thread turned into a thrown Fault; outside of it they end the process.
  // Nested calls are fine. A function that is declared not to throw ends the process too, and so does a C
  // function such as memcpy: don't hand it addresses that nobody has checked.
  virtual void Trap(const std::function<void()>& body) = 0;

  virtual QJJournal& Journal() = 0;  // of the process
};

// The host of a program or a test. There is one a process at a time, and it outlives all that was made with
// it. It isn't put into Exported_QJHandle: a program hands it to the module, a test stores it there.
std::unique_ptr<QJHandle> CreateHostHandle();

}  // namespace zolt

// Filled by the host before any thread starts, read everywhere after. Null in programs that use only the
// numeric routines: those must work without a host.
extern "C" zolt::QJHandle* Exported_QJHandle;
