// Formats the parameters of a request for the request log.
#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "request/request.h"

namespace zolt {

class LogFields;

// A list of items `key="value"`, each preceded by a blank. Keys include the "=".
class LogItems {
 public:
  explicit LogItems(const Transcoder& ofBytes) : transcoder(ofBytes) {}

  // Omits empty texts and lists. The NULs that separate names are shown as commas.
  void Add(std::string_view key, TextView value);
  void Add(std::string_view key, std::string_view bytes);  // up to 256 characters
  void Add(std::string_view key, const LogFields& fields);

  // Omits 0.
  template <std::integral Integer>
  void Add(std::string_view key, Integer value) {
    if (value != 0) Add(key, ToText(value));
  }
  void Add(std::string_view key, double value);  // omits missing values

  template <typename Element>
  void Add(std::string_view key, const std::vector<Element>& values) {
    Text list;
    for (const Element& value : values) {
      if (list.size() > kLongestValue) break;
      (list += ToText(value)) += U',';
    }
    Add(key, list);
  }

  Text Take() { return std::move(items); }

 private:
  static constexpr std::size_t kLongestValue = 1 << 16;  // characters; clients may send much more

  Text ToText(const Text& text) const { return text; }
  Text ToText(std::string_view bytes) const { return transcoder.Decode(bytes); }
  Text ToText(std::int64_t value) const { return FromAscii(std::to_string(value)); }
  Text ToText(std::int32_t value) const { return ToText(std::int64_t{value}); }
  Text ToText(std::uint32_t flags) const { return ToText(static_cast<std::int32_t>(flags)); }
  Text ToText(double value) const;

  const Transcoder& transcoder;
  Text items;
};

// Value of an item that consists of several fields: "a=1 b=2".
class LogFields {
 public:
  template <std::integral Integer>
  void Add(std::string_view key, Integer value) {
    if (value != 0) Put(key, std::to_string(value));
  }
  void Add(std::string_view key, double value);
  void Add(std::string_view key, std::string_view value);  // shows NULs as commas, like LogItems
  void Add(std::string_view key, const std::vector<std::int32_t>& values);
  std::string_view Text() const { return text; }

 private:
  void Put(std::string_view key, std::string_view value) {
    if (!text.empty()) text += ' ';
    (text += key) += value;
  }
  std::string text;
};

// Appends a key and its text, or names, to the value of an item. Omits empty texts.
void AddPart(Text& shown, TextView key, TextView value);

// Options of actions that generate scoring code; 0 leaves the choice to the action.
struct CodeGenOptions {
  std::int32_t flags;
  std::int32_t lineSize;
  std::int32_t formatWidth;
  std::int32_t indentSize;
};
void SaveCodeGenParamToZoltLog(LogItems& items, const CodeGenOptions& options);

}  // namespace zolt
