#pragma once

#include <sys/resource.h>

namespace zolt {

// Lowers a resource limit for processes and threads that are started during the lifetime of this object.
class LoweredLimit {
 public:
  LoweredLimit(int kind, rlim_t value) : resource(kind) {
    getrlimit(resource, &usual);
    const rlimit low{value, usual.rlim_max};
    setrlimit(resource, &low);
  }
  ~LoweredLimit() { setrlimit(resource, &usual); }

 private:
  const int resource;
  rlimit usual{};
};

}  // namespace zolt
