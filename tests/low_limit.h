#pragma once

#include <sys/resource.h>

namespace zolt {

// A limit for what is started while this lives.
class LowLimit {
 public:
  LowLimit(int kind, rlim_t value) : resource(kind) {
    getrlimit(resource, &usual);
    const rlimit low{value, usual.rlim_max};
    setrlimit(resource, &low);
  }
  ~LowLimit() { setrlimit(resource, &usual); }

 private:
  const int resource;
  rlimit usual{};
};

}  // namespace zolt
