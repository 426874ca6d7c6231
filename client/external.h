// Lets a module of the server's owner work on rows. Failures are thrown, as by a connection.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/selection.h"

namespace zolt {

struct ExternalWish {
  Text module;                  // its file, in the folder that the server knows
  std::vector<Text> columns{};  // all of them when none is named
  Text options{};               // what the module is told
  std::int32_t limit = 0;       // seconds after which it must be done; 0: none
  // In a process of its own beside the server: `process` names one that has run a module before, if it still
  // waits, and a new one waits so many seconds for more.
  bool isBeside = false;
  std::int32_t process = 0;
  std::int32_t patience = 0;
};

struct ExternalResult {
  std::string table;     // a temporary one
  std::int32_t process;  // that has run the module, for a later wish of the same client
};

ExternalResult AskExternal(const ServerAddress& server, const Selection& rows, const ExternalWish& wish);
// The process needn't wait any more.
void EndExternal(const ServerAddress& server, std::int32_t process);

}  // namespace zolt
