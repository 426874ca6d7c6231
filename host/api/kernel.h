// Services of the host process for the module. The host passes a QJHandle before it calls any other function
// of the module; all services are accessed through it.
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

// A memory pool that is freed as a whole. Deallocated blocks are reused for blocks of the same size; requests
// for 0 bytes succeed. Not thread-safe.
class QJPool : public std::pmr::memory_resource {
 public:
  // Deallocates all blocks and keeps the memory for reuse. Blocks of a mebibyte and more are returned to the
  // system.
  virtual void Reset() = 0;
  virtual std::size_t BytesInUse() const = 0;
};

// Passes a status from one thread to threads that wait for it. The event stays posted until it is reset, so a
// post before the wait isn't lost. It may be destroyed as soon as a wait has returned.
class QJEvent {
 public:
  virtual ~QJEvent() = default;
  virtual void Reset() = 0;
  virtual void Post(Status status = {}) = 0;
  virtual bool IsPosted() const = 0;
  // Returns the posted status, or QJ_E_WAIT_TIMEOUT if the time limit was reached first.
  virtual Status Wait(Milliseconds limit = kNoLimit) = 0;
};

// A thread. Its exit event is posted with the status of the body when that has returned. The destructor waits
// for that.
class QJThread {
 public:
  virtual ~QJThread() = default;
  virtual QJEvent& Exited() = 0;
};

struct JournalLine {
  StatusLevel level;
  Text text;
};

// The messages of a request, server or thread, in order. Thread-safe. If it is never emptied the oldest lines
// are dropped.
class QJJournal {
 public:
  virtual ~QJJournal() = default;
  virtual void Message(StatusLevel level, TextView line) = 0;
  // Adds the catalog text of a status with its arguments, at the status's own level or the given one. Returns
  // the status, so that a failure can be reported and returned in one statement. Silent statuses add no line.
  virtual Status Report(Status status, MessageArguments arguments = {}) = 0;
  virtual Status Report(StatusLevel level, Status status, MessageArguments arguments = {}) = 0;
  virtual bool HasMessages() const = 0;
  virtual std::vector<JournalLine> Lines() const = 0;
  virtual void Clear() = 0;
  // Returns all lines and removes them.
  virtual std::vector<JournalLine> Drain() = 0;
  // Passes each new line to `writer`, not concurrently; null ends that. The writer must not use the journal.
  virtual void Attach(std::function<void(const JournalLine&)> writer) = 0;
};

// Exception for a processor fault in a trapped call. Destructors run as usual, so locks are released.
struct ZOLT_SHARED_TYPE Fault {
  enum class Kind { BadAddress, DivisionByZero, IllegalInstruction, Bus } kind;
  Status Code() const;
};

using NamedValue = std::variant<double, std::int64_t, Text, void*>;

// A module loaded at run time; it stays loaded as long as this object lives.
class QJLibrary {
 public:
  virtual ~QJLibrary() = default;
  virtual void* FindEntry(const char* name) const = 0;  // null if there is no such function
};

// Entry point to all services of the host, and factory for the objects above.
class QJHandle {
 public:
  virtual ~QJHandle() = default;

  virtual std::unique_ptr<QJEvent> CreateEvent(std::string_view name) = 0;
  virtual std::unique_ptr<QJJournal> CreateJournal(std::string_view name) = 0;
  virtual std::unique_ptr<QJPool> CreatePool(std::string_view name) = 0;
  // Starts the body immediately. Returns null if the system can't create a thread.
  virtual std::unique_ptr<QJThread> CreateThread(std::string_view name, std::function<Status()> body) = 0;
  // Returns null if the file is missing or no module; the journal gets the reason.
  virtual std::unique_ptr<QJLibrary> LoadLibrary(TextView file, QJJournal* journal = nullptr) = 0;

  // Named values and options are stored together. Thread-safe. Environment variables are read once at the
  // start, with the prefix "OSENV.". Reading a missing value fails with QJ_E_VALUE_NOT_FOUND. A text can
  // replace any value, other types only values of the same type; otherwise the status is QJ_E_VALUE_TYPE.
  virtual void RemoveNamedValue(TextView name) = 0;
  virtual bool NamedValueExists(TextView name) const = 0;
  virtual Status GetNamedValue(TextView name, NamedValue& value) const = 0;
  virtual Status SetNamedValue(TextView name, NamedValue value) = 0;

  // From the random source of the system.
  virtual std::array<std::byte, 16> NewSalt() = 0;

  // Runs the body and converts processor faults of this thread to a thrown Fault; outside of it they end the
  // process. Calls can be nested. Faults inside noexcept functions and C functions such as memcpy also end
  // the process, so pass them only checked addresses.
  virtual void Trap(const std::function<void()>& body) = 0;

  virtual QJJournal& Journal() = 0;  // journal of the process
};

// The host of a program or a test. There is only one per process at a time, and it must outlive all objects
// created by it. It isn't assigned to Exported_QJHandle: programs pass it to the module, tests assign it
// themselves.
std::unique_ptr<QJHandle> CreateHostHandle();

}  // namespace zolt

// Set by the host before any thread starts. Null in programs that use only the numeric routines, which must
// work without a host.
extern "C" zolt::QJHandle* Exported_QJHandle;
