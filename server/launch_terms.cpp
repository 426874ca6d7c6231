#include "server/launch_terms.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>

#include "client/launch.h"
#include "request/flags.h"
#include "request/records.h"

namespace zolt {

// In the order in which they were said. All of them are there.
class Words {
 public:
  explicit Words(std::string_view said) : rest(said) {}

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

Text Decode(const LaunchTerms& terms, const std::string& bytes) {
  return CreateTranscoder(terms.options.encoding)->Decode(bytes);
}

void SetFolder(LaunchTerms& terms, Words& words) {
  const std::string folder = words.Bytes();
  if (folder.starts_with('!')) {
    const Text locale = Decode(terms, folder.substr(1));
    if (CreateLocale(locale)) terms.options.locale = locale;
  } else if (!folder.empty()) {
    terms.options.directory =
        folder == "." ? std::filesystem::current_path().u32string() : Decode(terms, folder);
  }
}

void SetFlags(LaunchTerms& terms, Words& words) {
  const auto flags = words.Take<std::uint32_t>();
  if (flags & ServerHello::kLogs && terms.options.log.form == ActionLogOptions::Form::None) {
    terms.options.log.form = ActionLogOptions::Form::Standard;
  }
  terms.options.log.keep |= (flags & ServerHello::kKeepsLog) != 0;
  terms.options.pinThreads |= (flags & ServerHello::kPinsThreads) != 0;
  terms.withLevels = !(flags & upload::plainTexts);
}

// 750 stands for the octal number.
unsigned ReadMode(std::int32_t digits) {
  unsigned mode = 0;
  for (int shift = 0; shift < 9; shift += 3, digits /= 10)
    mode |= static_cast<unsigned>(digits % 10 & 7) << shift;
  return mode;
}

void SetPercent(std::optional<double>& percent, double value) {
  if (value > 0 && value <= 100) percent = value;
}

// Of hosts that a server doesn't need here.
void Forget(LaunchTerms&, Words&) {}

constexpr Setting kSettings[] = {
    {launch::attach, "n", false, Forget},
    {launch::folder, "t", false, SetFolder},
    {launch::mode, "i", true, [](LaunchTerms& terms, Words& words) { terms.mode = words.Int(); }},
    {launch::flags, "i", true, SetFlags},
    {launch::ports, "p", false,
     [](LaunchTerms& terms, Words& words) { terms.options.port = static_cast<std::uint16_t>(words.Last()); }},
    {launch::threads, "i", false,
     [](LaunchTerms& terms, Words& words) {
       const auto processors = static_cast<std::int32_t>(std::thread::hardware_concurrency());
       terms.options.threads = std::clamp(words.Int(), 0, processors);
     }},
    {26, "l", false, Forget},
    {launch::where, "t", true,
     [](LaunchTerms& terms, Words& words) { terms.where = Decode(terms, words.Bytes()); }},
    {launch::tableFile, "tti", true,
     [](LaunchTerms& terms, Words& words) { terms.tableFile = words.Bytes(); }},
    {33, "l", false, Forget},
    {launch::label, "u", true, [](LaunchTerms& terms, Words& words) { terms.label = words.Characters(); }},
    {launch::logFolder, "t", false,
     [](LaunchTerms& terms, Words& words) { terms.options.log.directory = Decode(terms, words.Bytes()); }},
    {launch::logSize, "l", false,
     [](LaunchTerms& terms, Words& words) {
       if (const std::int64_t bytes = words.Long(); bytes > 0) terms.options.log.largestFile = bytes;
     }},
    {launch::oldLogs, "i", false,
     [](LaunchTerms& terms, Words& words) {
       if (const std::int32_t files = words.Int(); files > 0) terms.options.log.oldFiles = files;
     }},
    {launch::port, "i", false,
     [](LaunchTerms& terms, Words& words) { terms.options.port = static_cast<std::uint16_t>(words.Int()); }},
    {39, "l", false, Forget},
    {launch::access, "l", false,
     [](LaunchTerms& terms, Words& words) { terms.options.access = ReadMode(words.Int()); }},
    {launch::maxConcurrent, "i", false,
     [](LaunchTerms& terms, Words& words) { terms.options.maxConcurrent = std::max(words.Int(), 1); }},
    {44, "i", false, Forget},
    {launch::memoryPercents, "ll", false,
     [](LaunchTerms& terms, Words& words) {
       SetPercent(terms.options.memoryPercent, words.Take<double>());
       SetPercent(terms.options.streamPercent, words.Take<double>());
     }},
    {launch::tableOptions, "i", true,
     [](LaunchTerms& terms, Words& words) {
       terms.compress = (words.Take<std::uint32_t>() & upload::compress) != 0;
     }},
    {launch::addresses, "l", false,
     [](LaunchTerms& terms, Words& words) {
       terms.options.virtualBytes = std::max(static_cast<double>(words.Long()), 0.0) * 1024 * 1024;
     }},
    {51, "it", false, Forget},
    {launch::children, "i", false,
     [](LaunchTerms& terms, Words& words) { terms.options.children = std::max(words.Int(), 0); }},
    {53, "t", false, Forget},
};

}  // namespace

const Setting* FindSetting(const LaunchTerms& terms, std::int32_t code) {
  const auto* const found = std::ranges::find(kSettings, code, &Setting::code);
  const bool isQuestion = code == launch::ports && terms.TellsPorts();
  return found == std::end(kSettings) || isQuestion ? nullptr : found;
}

void Apply(const Setting& setting, std::string_view said, LaunchTerms& terms) {
  Words words(said);
  setting.apply(terms, words);
}

}  // namespace zolt
