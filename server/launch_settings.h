// Settings that the launching program can send before the server starts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/api/cipher.h"
#include "host/api/server.h"

namespace zolt {

struct LaunchSettings {
  static constexpr std::int32_t kLoadsFile = 2;
  static constexpr std::int32_t kHandsOver = 3;

  explicit LaunchSettings(const ServerOptions& given) : options(given) {}

  ServerOptions options;
  std::int32_t mode = 0;
  // For the table that is loaded.
  std::string tableFile;
  std::string tableName;  // empty: after the file
  std::int32_t passwordKind = 0;
  Secret password;
  unsigned tableAccess = 0;  // 0: as for the server
  bool isOwnersOnly = false;
  Text where;
  Text label;
  bool withLevels = true;  // text columns become class columns
  bool compress = false;

  unsigned TableAccess() const {
    constexpr unsigned kOwner = 0700;
    return isOwnersOnly ? kOwner : tableAccess != 0 ? tableAccess : options.access;
  }
  // Whether the server reports its ports. Otherwise the program sets them.
  bool ReportsPorts() const { return mode == 1 || mode == kLoadsFile; }
};

class SettingReader;

// A setting that the launching program can send.
struct Setting {
  std::int32_t code;
  // Format of the values: i and l are numbers of 4 and 8 bytes; t, u and n are bytes, characters and
  // KeyFileNames after their number; p is an i for each process.
  std::string_view values;
  bool isForTables;  // false: the setting has no effect once the server has started
  void (*apply)(LaunchSettings& settings, SettingReader& values);
};

// Null if the code is no setting.
const Setting* FindSetting(const LaunchSettings& settings, std::int32_t code);
void Apply(const Setting& setting, std::string_view sent, LaunchSettings& settings);

}  // namespace zolt
