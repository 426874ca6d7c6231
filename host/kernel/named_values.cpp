/*
 * Keeps named values in a map that starts with the environment, each variable under its name with
 * the prefix OSENV. Readers share the lock, while Set and Remove hold it alone.
 */
#include "host/kernel/named_values.h"

#include <unistd.h>

#include <mutex>
#include <string_view>

#include "host/api/language.h"

namespace zolt {

NamedValues::NamedValues() {
  for (char** entry = environ; entry != nullptr && *entry != nullptr; ++entry) {
    const std::string_view variable(*entry);
    // The first equals sign ends the name, so A=b=c gives the value b=c. Entries without one are
    // skipped.
    const std::size_t equals = variable.find('=');
    if (equals == std::string_view::npos) continue;
    values.insert_or_assign(U"OSENV." + FromUtf8(variable.substr(0, equals)),
                            FromUtf8(variable.substr(equals + 1)));
  }
}

void NamedValues::Remove(TextView name) {
  const std::unique_lock guard(lock);
  if (const auto found = values.find(name); found != values.end()) values.erase(found);
}

bool NamedValues::Exists(TextView name) const {
  const std::shared_lock guard(lock);
  return values.contains(name);
}

Status NamedValues::Get(TextView name, NamedValue& value) const {
  const std::shared_lock guard(lock);
  const auto found = values.find(name);
  if (found == values.end()) return QJ_E_VALUE_NOT_FOUND;
  // Copied under the lock, since another thread may replace or remove the entry afterwards. If the
  // name isn't found, the caller's value stays as it was.
  value = found->second;
  return {};
}

Status NamedValues::Set(TextView name, NamedValue value) {
  const std::unique_lock guard(lock);
  const auto found = values.find(name);
  if (found == values.end()) {
    values.emplace(name, std::move(value));
    return {};
  }
  // Text can replace any value, but other types only a value of their own type. Environment
  // entries are text, so they accept nothing else until they are removed.
  if (!std::holds_alternative<Text>(value) && value.index() != found->second.index()) return QJ_E_VALUE_TYPE;
  found->second = std::move(value);
  return {};
}

}  // namespace zolt
