// Runs a module on the rows of a table. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/selection.h"

namespace zolt {

struct ExternalRequest {
  Text module;                  // file name in the server's folder of modules
  std::vector<Text> columns{};  // empty: all columns
  Text options{};               // text that is passed to the module
  std::int32_t limit = 0;       // time limit in seconds; 0: none
  // Runs the module in a separate process. `process` reuses one that is still waiting from an earlier
  // request, and `idleTimeout` is the time in seconds for which a new one waits for further requests.
  bool inSeparateProcess = false;
  std::int32_t process = 0;
  std::int32_t idleTimeout = 0;
};

struct ExternalResult {
  std::string table;     // name of a temporary table
  std::int32_t process;  // for `process` of a later request
};

ExternalResult AskExternal(const ServerAddress& server, const Selection& rows,
                           const ExternalRequest& request);
// Ends a waiting process.
void EndExternal(const ServerAddress& server, std::int32_t process);

}  // namespace zolt
