// Parameters as the action log shows them.
#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "request/request.h"

namespace zolt {

// A run of items, each a blank and a key with its value in double quotes. Keys end with "=".
class LogItems {
 public:
  explicit LogItems(const Transcoder& ofBytes) : transcoder(ofBytes) {}

  // Empty texts and lists are left out. Names that end with NULs are shown with commas between them.
  void Add(std::string_view key, TextView value);
  void Add(std::string_view key, std::string_view bytes);  // the first 256 characters

  // 0 is left out.
  template <std::integral Integer>
  void Add(std::string_view key, Integer value) {
    if (value != 0) Add(key, ToText(value));
  }
  void Add(std::string_view key, double value);  // missing values are left out

  template <typename Element>
  void Add(std::string_view key, const std::vector<Element>& values) {
    Text list;
    for (const Element& value : values) (list += ToText(value)) += U',';
    Add(key, list);
  }

  Text Take() { return std::move(run); }

 private:
  Text ToText(const Text& text) const { return text; }
  Text ToText(std::string_view bytes) const { return transcoder.Decode(bytes); }
  Text ToText(std::int64_t value) const { return FromAscii(std::to_string(value)); }
  Text ToText(std::int32_t value) const { return ToText(std::int64_t{value}); }
  Text ToText(std::uint32_t flags) const { return ToText(static_cast<std::int32_t>(flags)); }
  Text ToText(double value) const;

  const Transcoder& transcoder;
  Text run;
};

// How an action is to write its score code; 0 where it may choose.
struct CodeGenOptions {
  std::int32_t flags;
  std::int32_t lineSize;
  std::int32_t formatWidth;
  std::int32_t indentSize;
};
void SaveCodeGenParamToZoltLog(LogItems& items, const CodeGenOptions& options);

// Shows what an action was asked for, then what it made of it. The parameters are listed once, when they have
// been read: the log gets them as they are now, and again as they are when this object ends.
//
//   const LoggedParameters logged(ccx, [&](LogItems& items) {
//     items.Add("intValue=", parameters.number);
//   });
template <typename List>
class LoggedParameters {
 public:
  LoggedParameters(RequestContext& request, List items) : ccx(request), list(std::move(items)) {
    Save(ccx.logRecord.received);
  }
  ~LoggedParameters() { Save(ccx.logRecord.executed); }
  LoggedParameters(const LoggedParameters&) = delete;
  LoggedParameters& operator=(const LoggedParameters&) = delete;

 private:
  void Save(Text& target) const {
    if (!ccx.instance.log) return;
    // A line with fewer items is better than a request that fails for its log.
    (void)Attempt([&] {
      LogItems items(ccx.instance.transcoder);
      list(items);
      target += items.Take();
      return Status();
    });
  }

  RequestContext& ccx;
  const List list;
};

}  // namespace zolt
