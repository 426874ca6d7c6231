#include "runtime/process/named_values.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "host/api/language.h"
#include "runtime/text/format.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

using namespace std::string_view_literals;

bool CanHold(TextView name) { return Exported_QJHandle != nullptr && !name.empty(); }

void Trace(std::string_view function, TextView name, std::string_view format, MessageArgument value) {
  if (!Exported_QJHandle->NamedValueExists(U"OSENV.ULB_QJNR_DEBUG")) return;
  const Text shown = qjzFormat(format, {value});
  Exported_QJHandle->Journal().Message(StatusLevel::Trace, qjzFormat("%s(%s)=%s", {function, name, shown}));
}

// A missing value isn't an error.
Status Check(std::string_view operation, std::string_view function, TextView name, Status status) {
  if (status.Ok() || status == QJ_E_VALUE_NOT_FOUND) return {};
  QJJournal& journal = Exported_QJHandle->Journal();
  journal.Message(StatusLevel::Error, qjzFormat("%s failed for %s in %s", {operation, name, function}));
  return journal.Report(StatusLevel::Error, status);
}

template <typename Value>
Status Get(TextView name, Value& value) {
  NamedValue stored;
  RETURN_IF_FAILED(Exported_QJHandle->GetNamedValue(name, stored));
  if (!std::holds_alternative<Value>(stored)) return QJ_E_VALUE_TYPE;
  value = std::get<Value>(std::move(stored));
  return {};
}

}  // namespace

Text Option(const QJHandle& host, TextView name) {
  NamedValue value;
  if (host.GetNamedValue(name, value).Failed()) return {};
  const Text* text = std::get_if<Text>(&value);
  return text ? *text : Text();
}

Text qjnrtget(TextView name) {
  if (!CanHold(name)) return {};
  Text value;
  (void)Check("qjNameValueGet", "qjnrtget", name, Get(name, value));  // the caller gets the fallback value
  Trace("qjnrtget", name, "'%s'", value);
  return value;
}

double qjnrdget(TextView name, double fallback) {
  if (!CanHold(name)) return fallback;
  double value = fallback;
  (void)Check("qjNameValueGet", "qjnrdget", name, Get(name, value));  // the caller gets the fallback value
  Trace("qjnrdget", name, "%20g", value);
  return value;
}

std::int64_t qjnrlget(TextView name, std::int64_t fallback) {
  if (!CanHold(name)) return fallback;
  std::int64_t value = fallback;
  if (Get(name, value) == QJ_E_VALUE_TYPE) {
    const Text text = qjnrtget(name);
    const std::int64_t shown = qjnrstol(text);
    if (shown != kNoInteger) {
      value = shown;
    } else if (!text.empty()) {
      (void)Exported_QJHandle->Journal().Report(QJRNG_E_NAMEVALUE_8C8,
                                                {text, name, -kLargestInteger, kLargestInteger});
    }
  }
  Trace("qjnrlget", name, "%lli", value);
  return value;
}

Status qjnrtset(TextView name, TextView value) {
  if (!CanHold(name)) return {};
  Trace("qjnrtset", name, "'%s'", value);
  return Check("qjNameValueSet", "qjnrtset", name, Exported_QJHandle->SetNamedValue(name, Text(value)));
}

Status qjnrdset(TextView name, double value) {
  if (!CanHold(name)) return {};
  Trace("qjnrdset", name, "%20g", value);
  return Check("qjNameValueSet", "qjnrdset", name, Exported_QJHandle->SetNamedValue(name, value));
}

Status qjnrlset(TextView name, std::int64_t value) {
  if (!CanHold(name)) return {};
  const Status status = Exported_QJHandle->SetNamedValue(name, value);
  if (status == QJ_E_VALUE_TYPE) return qjnrtset(name, FromAscii(std::to_string(value)));
  Trace("qjnrlset", name, "%lli", value);
  return Check("qjNameValueSet", "qjnrlset", name, status);
}

std::int64_t qjnrstol(TextView text) {
  const auto skip = [&](QJChar character) {
    text.remove_prefix(std::min(text.find_first_not_of(character), text.size()));
  };
  skip(U' ');
  const bool isNegative = text.starts_with(U'-');
  if (isNegative || text.starts_with(U'+')) text.remove_prefix(1);
  if (text.empty() || text[0] < U'0' || text[0] > U'9') return kNoInteger;

  std::int64_t value = 0;
  for (; !text.empty() && text[0] >= U'0' && text[0] <= U'9'; text.remove_prefix(1)) {
    value = 10 * value + static_cast<std::int64_t>(text[0] - U'0');
    if (value > kLargestInteger) return isNegative ? -kLargestInteger : kLargestInteger;
  }
  if (text.starts_with(U'.')) {
    text.remove_prefix(1);
    skip(U'0');
  }
  skip(U' ');
  if (!text.empty()) return kNoInteger;
  return isNegative ? -value : value;
}

std::int64_t qjnrlimit(TextView name, std::int64_t limit) {
  constexpr std::int64_t kUnreadable = -666;
  constexpr std::int64_t kInstead = 100;
  if (!CanHold(name)) return limit;
  if (Exported_QJHandle->NamedValueExists(name)) {
    const std::int64_t before = qjnrlget(name, kUnreadable);
    limit = std::max<std::int64_t>((before == kUnreadable ? kInstead : before) - 1, -1);
    if (before == 1) (void)Exported_QJHandle->Journal().Report(QJRNG_E_NAMEVALUE_8CA, {name});
  }
  (void)qjnrlset(name, limit);  // errors are reported there; the limit is valid for this call in any case
  return limit;
}

std::int32_t qjnrlook(TextView name, std::int32_t fallback, std::span<const Keyword> keywords) {
  const Text stored = qjnrtget(name);
  Text given(TrimRight(stored));
  if (given.empty()) return fallback;
  std::ranges::transform(given, given.begin(), UpperCase);
  const auto found = std::ranges::find(keywords, TextView(given), &Keyword::first);
  if (found != keywords.end()) return found->second;

  (void)Exported_QJHandle->Journal().Report(QJRNG_E_NAMEVALUE_8C9, {given, name});
  (void)qjnrtset(name, U"");  // errors are reported there
  return fallback;
}

}  // namespace zolt
