#include "request/log_items.h"

#include <algorithm>
#include <iterator>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestBytes = 256;  // characters of a value that was received as bytes

std::string ExactText(double value) {
  constexpr int kWidth = 24;
  return NumberToText(value, kWidth);
}

}  // namespace

void LogItems::Add(std::string_view key, TextView value) {
  constexpr TextView kSeparators(U",\0", 2);
  value = value.substr(0, kLongestValue);
  value = value.substr(0, value.find_last_not_of(kSeparators) + 1);
  if (value.empty()) return;
  items += U" \"";
  items.append(key.begin(), key.end());
  std::replace_copy(value.begin(), value.end(), std::back_inserter(items), U'\0', U',');
  items += U'"';
}

void LogItems::Add(std::string_view key, std::string_view bytes) {
  constexpr std::size_t kLongestCharacter = 4;  // bytes
  const Text value = transcoder.Decode(bytes.substr(0, kLongestBytes * kLongestCharacter));
  Add(key, TextView(value).substr(0, kLongestBytes));
}

void LogItems::Add(std::string_view key, const LogFields& fields) {
  Add(key, TextView(transcoder.Decode(fields.Text().substr(0, kLongestValue))));
}

void LogItems::Add(std::string_view key, double value) {
  if (!IsMissing(value)) Add(key, ToText(value));
}

Text LogItems::ToText(double value) const { return FromAscii(ExactText(value)); }

void AddPart(Text& shown, TextView key, TextView value) {
  while (value.ends_with(U'\0')) value.remove_suffix(1);
  if (value.empty()) return;
  shown += key;
  std::ranges::replace_copy(value, std::back_inserter(shown), U'\0', U',');
}

void SaveCodeGenParamToZoltLog(LogItems& items, const CodeGenOptions& options) {
  std::string text = options.flags != 0 ? "flags=" + std::to_string(options.flags) : "";
  const auto add = [&text](const char* key, std::int32_t value) {
    if (value != 0) text += key + std::to_string(value);
  };
  add(" lineSize=", options.lineSize);
  add(" fmtwdth=", options.formatWidth);
  add(" indentSize=", options.indentSize);
  items.Add("scoringCodeOptions=", std::string_view(text));
}

void LogFields::Add(std::string_view key, std::string_view value) {
  constexpr std::string_view kSeparators(",\0", 2);
  std::string shown(value.substr(0, value.find_last_not_of(kSeparators) + 1));
  std::ranges::replace(shown, '\0', ',');
  if (!shown.empty()) Put(key, shown);
}

void LogFields::Add(std::string_view key, double value) {
  if (!IsMissing(value)) Put(key, ExactText(value));
}

void LogFields::Add(std::string_view key, const std::vector<std::int32_t>& values) {
  std::string list;
  for (const std::int32_t value : values) list += (list.empty() ? "" : ",") + std::to_string(value);
  Add(key, std::string_view(list));
}

}  // namespace zolt
