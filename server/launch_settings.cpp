#include "server/launch_settings.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>

#include "client/launch.h"
#include "request/flags.h"
#include "request/records.h"
#include "runtime/text/strings.h"

namespace zolt {

// Reads the values of a setting in the order in which they were sent. The caller has checked that there are
// enough.
class SettingReader {
 public:
  explicit SettingReader(std::string_view sent) : rest(sent) {}

  template <typename Number>
  Number Take() {
    Number number;
    std::memcpy(&number, rest.data(), sizeof number);
    rest.remove_prefix(sizeof number);
    return number;
  }
  std::int32_t Int() { return Take<std::int32_t>(); }
  std::int64_t Long() { return Take<std::int64_t>(); }
  std::string Bytes() {
    const auto length = static_cast<std::size_t>(Int());
    const std::string bytes(rest.substr(0, length));
    rest.remove_prefix(length);
    return bytes;
  }
  Text Characters() {
    Text text(static_cast<std::size_t>(Int()), U'\0');
    std::memcpy(text.data(), rest.data(), text.size() * sizeof(QJChar));
    rest.remove_prefix(text.size() * sizeof(QJChar));
    return text;
  }
  std::int32_t Last() const {
    std::int32_t number;
    std::memcpy(&number, rest.data() + rest.size() - sizeof number, sizeof number);
    return number;
  }

 private:
  std::string_view rest;
};

namespace {

Text Decode(const LaunchSettings& settings, const std::string& bytes) {
  return CreateTranscoder(settings.options.encoding)->Decode(bytes);
}

void SetFolder(LaunchSettings& settings, SettingReader& values) {
  const std::string folder = values.Bytes();
  if (folder.starts_with('!')) {
    const Text locale = Decode(settings, folder.substr(1));
    if (CreateLocale(locale)) settings.options.locale = locale;
  } else if (!folder.empty()) {
    settings.options.directory =
        folder == "." ? std::filesystem::current_path().u32string() : Decode(settings, folder);
  }
}

// These and the next flags only add to the server's options.
void SetFlags(LaunchSettings& settings, SettingReader& values) {
  const auto flags = values.Take<std::uint32_t>();
  ActionLogOptions& log = settings.options.log;
  if (flags & ServerHello::kLogs && log.form == ActionLogOptions::Form::None) {
    log.form = ActionLogOptions::Form::Standard;
  }
  log.keep |= (flags & ServerHello::kKeepsLog) != 0;
  settings.options.pinThreads |= (flags & ServerHello::kPinsThreads) != 0;
  settings.withLevels = !(flags & upload::plainTexts);
}

void SetLogForm(LaunchSettings& settings, SettingReader& values) {
  const auto flags = values.Take<std::uint32_t>();
  if (flags & launch::commonLog) settings.options.log.form = ActionLogOptions::Form::Common;
  if (flags & launch::windowsLog) settings.options.log.encoding = kWindows1252;
}

// The octal mode is sent as decimal digits, for example 750.
unsigned ReadMode(std::int32_t digits) {
  unsigned mode = 0;
  for (int shift = 0; shift < 9; shift += 3, digits /= 10)
    mode |= static_cast<unsigned>(digits % 10 & 7) << shift;
  return mode;
}

void SetTableFile(LaunchSettings& settings, SettingReader& values) {
  settings.tableFile = values.Bytes();
  settings.tableName = values.Bytes();
  CanonicalizeTableName(settings.tableName, settings.options.encoding);
}

void SetPassword(LaunchSettings& settings, SettingReader& values) {
  settings.passwordKind = values.Int();
  std::string password = values.Bytes();
  const std::span bytes = std::as_writable_bytes(std::span(password));
  settings.password = Secret(bytes);
  Forget(bytes);
}

void SetPercent(std::optional<double>& percent, double value) {
  if (value > 0 && value <= 100) percent = value;
}

// For what only concerns other servers, and tables whose rows the launching program provides itself. Neither
// is supported.
void Ignore(LaunchSettings&, SettingReader&) {}

constexpr Setting kSettings[] = {
    {launch::attach, "n", false, Ignore},
    {launch::folder, "t", false, SetFolder},
    {launch::mode, "i", true,
     [](LaunchSettings& settings, SettingReader& values) { settings.mode = values.Int(); }},
    {launch::flags, "i", true, SetFlags},
    {launch::ports, "p", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.port = static_cast<std::uint16_t>(values.Last());
     }},
    {launch::threads, "i", false,
     [](LaunchSettings& settings, SettingReader& values) {
       const auto processors = static_cast<std::int32_t>(std::thread::hardware_concurrency());
       settings.options.threads = std::clamp(values.Int(), 0, processors);
     }},
    {launch::end, "ii", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.idleTime = values.Int();
       settings.options.lifetime = values.Int();
     }},
    {launch::where, "t", true,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.where = Decode(settings, values.Bytes());
     }},
    {launch::tableFile, "tti", true, SetTableFile},
    {launch::levelLimits, "ii", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.levelLimits.levels = values.Int();
       settings.options.levelLimits.bins = values.Int();
     }},
    {launch::label, "u", true,
     [](LaunchSettings& settings, SettingReader& values) { settings.label = values.Characters(); }},
    {launch::logFolder, "t", false,
     [](LaunchSettings& settings, SettingReader& values) {
       const std::string folder = values.Bytes();
       if (!folder.empty()) settings.options.log.directory = Decode(settings, folder);
     }},
    {launch::logSize, "l", false,
     [](LaunchSettings& settings, SettingReader& values) {
       if (const std::int64_t bytes = values.Long(); bytes > 0) settings.options.log.largestFile = bytes;
     }},
    {launch::oldLogs, "i", false,
     [](LaunchSettings& settings, SettingReader& values) {
       if (const std::int32_t files = values.Int(); files > 0) settings.options.log.oldFiles = files;
     }},
    {launch::port, "i", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.port = static_cast<std::uint16_t>(std::max(values.Int(), 0));
     }},
    {launch::signingKey, "l", false,
     [](LaunchSettings& settings, SettingReader& values) {
       if (const auto key = values.Take<std::uint64_t>()) settings.options.signingKey = key;
     }},
    {launch::access, "ii", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.access = ReadMode(values.Int());
       settings.tableAccess = ReadMode(values.Int());
     }},
    {launch::maxConcurrent, "i", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.maxConcurrent = values.Int();  // the server replaces invalid numbers
     }},
    {launch::logForm, "i", false, SetLogForm},
    {launch::memoryPercents, "ll", false,
     [](LaunchSettings& settings, SettingReader& values) {
       SetPercent(settings.options.memoryPercent, values.Take<double>());
       SetPercent(settings.options.streamPercent, values.Take<double>());
     }},
    {launch::tableOptions, "i", true,
     [](LaunchSettings& settings, SettingReader& values) {
       const auto flags = values.Take<std::uint32_t>();
       settings.compress = flags & upload::compress;
       settings.isOwnersOnly = flags & launch::ownersOnly;
     }},
    {launch::addresses, "l", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.virtualBytes = std::max(static_cast<double>(values.Long()), 0.0) * 1024 * 1024;
     }},
    {launch::password, "it", true, SetPassword},
    {launch::replicaCount, "i", false,
     [](LaunchSettings& settings, SettingReader& values) {
       settings.options.replicaCount = std::max(values.Int(), 0);
     }},
    {53, "t", true, Ignore},  // library in the names of such tables
};

}  // namespace

const Setting* FindSetting(const LaunchSettings& settings, std::int32_t code) {
  const auto* const found = std::ranges::find(kSettings, code, &Setting::code);
  const bool isQuery = code == launch::ports && settings.ReportsPorts();
  return found == std::end(kSettings) || isQuery ? nullptr : found;
}

void Apply(const Setting& setting, std::string_view sent, LaunchSettings& settings) {
  SettingReader values(sent);
  setting.apply(settings, values);
}

}  // namespace zolt
