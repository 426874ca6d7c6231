// What the module asks of the process that it lives in. The host fills one QJHandle and hands it over before
// any other entry is called; everything else is reached through it.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <memory_resource>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

using Milliseconds = std::chrono::milliseconds;
inline constexpr Milliseconds kNoLimit{0};

// Memory that goes as a whole. Requests for 0 bytes succeed. One thread at a time.
class QJPool : public std::pmr::memory_resource {
 public:
  virtual void Reset() = 0;  // constant time in the number of blocks; the pool stays usable
  virtual std::size_t BytesInUse() const = 0;
};

// Carries a status from the thread that posts to those that wait. A post before the wait is not lost.
class QJEvent {
 public:
  virtual ~QJEvent() = default;
  virtual void Reset() = 0;
  virtual void Post(Status status = {}) = 0;
  virtual bool IsPosted() const = 0;
  // The posted status, or QJ_E_WAIT_TIMEOUT when the limit passed first.
  virtual Status Wait(Milliseconds limit = kNoLimit) = 0;
};

// A joined thread. Its exit event is posted with the body's status after the body has returned.
class QJThread {
 public:
  virtual ~QJThread() = default;
  virtual QJEvent& Exited() = 0;
};

// An argument of a message, with the type it had at the call, so that a template that asks for another one or
// for one too many can't read what isn't there.
using MessageArgument = std::variant<TextView, std::string_view, std::int64_t, double>;
using MessageArguments = std::initializer_list<MessageArgument>;

struct JournalLine {
  StatusLevel level;
  Text text;
};

// The messages of one request, server or thread, in order. Used by several threads at once.
class QJJournal {
 public:
  virtual ~QJJournal() = default;
  virtual void Message(StatusLevel level, TextView line) = 0;
  // The catalogue text of a status with its arguments; returns the status, so that a failure is reported and
  // returned in one line.
  virtual Status Report(Status status, MessageArguments arguments = {}) = 0;
  virtual Status Report(StatusLevel level, Status status, MessageArguments arguments = {}) = 0;
  virtual bool HasMessages() const = 0;
  virtual std::vector<JournalLine> Lines() const = 0;
  virtual void Clear() = 0;
};

// What a fault inside a trapped call becomes: thrown, so that destructors run and locks open.
struct Fault {
  enum class Kind { BadAddress, DivisionByZero, IllegalInstruction, Bus } kind;
};

using NamedValue = std::variant<double, std::int64_t, Text, void*>;

// A loadable service of the host ("qjezlib", "qjeavl", ...); its interface stands in a header of its own.
class QJExtension {
 public:
  virtual ~QJExtension() = default;
};

class QJHandle {
 public:
  virtual ~QJHandle() = default;

  virtual std::unique_ptr<QJEvent> CreateEvent(std::string_view name) = 0;
  virtual std::unique_ptr<QJJournal> CreateJournal(std::string_view name) = 0;
  virtual std::unique_ptr<QJPool> CreatePool(std::string_view name) = 0;
  virtual std::shared_ptr<QJExtension> LoadExtension(std::string_view name, QJJournal* journal = nullptr) = 0;
  // Null when the system refuses another thread.
  virtual std::unique_ptr<QJThread> CreateThread(std::string_view name, std::function<Status()> body) = 0;

  // Named values and options share one store. The process environment is read as "OSENV." and the variable's
  // name, once, at start.
  virtual void RemoveNamedValue(TextView name) = 0;
  virtual bool NamedValueExists(TextView name) const = 0;
  virtual Status GetNamedValue(TextView name, NamedValue& value) const = 0;
  virtual Status SetNamedValue(TextView name, NamedValue value) = 0;

  virtual std::array<std::byte, 16> NewSalt() = 0;

  // Runs the body with faults turned into a thrown Fault. Nested calls are fine.
  virtual void Trap(const std::function<void()>& body) = 0;

  virtual QJJournal& Journal() = 0;
};

}  // namespace zolt

// Filled by the host before any thread starts, read everywhere after. Null in programs that use only the
// numeric routines: those must work without a host.
extern "C" zolt::QJHandle* Exported_QJHandle;
