// What the program that has started a server may set before it needs it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/api/server.h"

namespace zolt {

struct LaunchTerms {
  static constexpr std::int32_t kLoadsFile = 2;
  static constexpr std::int32_t kHandsOver = 3;

  ServerOptions options;
  std::int32_t mode = 0;
  // Of a table that is loaded.
  std::string tableFile;
  Text where;
  Text label;
  bool withLevels = true;  // of texts
  bool compress = false;

  bool TellsPorts() const { return mode == 1 || mode == kLoadsFile; }  // else it is told which ones to take
};

class Words;

struct Setting {
  std::int32_t code;
  // What follows it: i and l numbers of 4 and 8 bytes; t, u and n bytes, characters and KeyFileNames behind
  // their number; p an i for each process.
  std::string_view words;
  bool isForTables;  // else it comes too late when the server has started
  void (*apply)(LaunchTerms& terms, Words& words);
};

// Null for a code that sets nothing.
const Setting* FindSetting(const LaunchTerms& terms, std::int32_t code);
void Apply(const Setting& setting, std::string_view said, LaunchTerms& terms);

}  // namespace zolt
