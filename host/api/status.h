// Status codes for all results that clients, files and other processes can see. 0 is success; all failures
// have bit 31 set. The numbers are part of the wire format; names and texts are in statuses.def.
#pragma once

#include <cstdint>
#include <type_traits>

namespace zolt {

// Level at which a status is journaled. Labels are texts in tables; Silent statuses are handled by callers
// and never shown.
enum class StatusLevel : std::uint8_t {
  Plain = 0,
  Trace = 1,
  Note = 2,
  Warning = 3,
  Error = 4,
  Label,
  Silent
};

// If a status may be ignored, cast it to `(void)` and explain why.
class [[nodiscard]] Status {
 public:
  constexpr Status() = default;
  constexpr explicit Status(std::uint32_t code) : value(code) {}

  constexpr bool Ok() const { return value == 0; }
  constexpr bool Failed() const { return value != 0; }
  constexpr std::uint32_t Code() const { return value; }

  friend constexpr bool operator==(Status, Status) = default;

 private:
  std::uint32_t value = 0;
};

// Keeps the first failure of several steps that must all be executed.
constexpr void KeepFirst(Status& first, Status next) {
  if (first.Ok()) first = next;
}

// Calls a step that returns a status or nothing.
template <typename Step, typename... Arguments>
Status CallStep(Step&& step, Arguments&&... arguments) {
  if constexpr (std::is_void_v<decltype(step(arguments...))>) {
    step(arguments...);
    return {};
  } else {
    return step(arguments...);
  }
}

}  // namespace zolt

#include "host/api/status_names.h"  // made of statuses.def

// Returns from the enclosing function if a step fails.
#define RETURN_IF_FAILED(step)                                                            \
  do {                                                                                    \
    if (const ::zolt::Status stepStatus = (step); stepStatus.Failed()) return stepStatus; \
  } while (false)
