// Thread-safe map of named values, which begins with the environment variables of the process.
#pragma once

#include <functional>
#include <shared_mutex>
#include <unordered_map>

#include "host/api/kernel.h"

namespace zolt {

class NamedValues {
 public:
  NamedValues();  // initialized with the process environment

  void Remove(TextView name);
  bool Exists(TextView name) const;
  Status Get(TextView name, NamedValue& value) const;
  Status Set(TextView name, NamedValue value);

 private:
  struct Hash : std::hash<TextView> {
    using is_transparent = void;
  };

  mutable std::shared_mutex lock;
  std::unordered_map<Text, NamedValue, Hash, std::equal_to<>> values;
};

}  // namespace zolt
