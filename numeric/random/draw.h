// Common functions for implementing distributions.
#pragma once

#include "host/api/missing.h"
#include "numeric/random/variates.h"

namespace zolt {

// Thrown if an engine is stuck at 0 or at a value that a distribution rejects. Callers get ".".
struct EngineStuck {};

// Strictly between 0 and 1.
inline double Uniform(ZrandStream& stream) {
  const double u = stream.uniform(stream.state);
  if (!(u > 0)) throw EngineStuck();
  return u;
}

// for (Attempts attempts;; attempts.Spend()) limits every rejection loop. Each distribution accepts a
// considerable fraction of its candidates, so a working engine never needs a thousand.
class Attempts {
 public:
  void Spend() {
    if (++spent == 1000) throw EngineStuck();
  }

 private:
  int spent = 0;
};

// The distributions behind the functions of variates.h.
#define VARIATE(name, parameters, arguments) \
  double Draw##name(ZrandStream& stream ZRAND_AFTER_STREAM parameters);
#include "numeric/random/variates.def"
#undef VARIATE

inline double DrawUNIFORM(ZrandStream& stream) { return Uniform(stream); }

}  // namespace zolt
