// What the distributions are written with.
#pragma once

#include "host/api/missing.h"
#include "numeric/random/variates.h"

namespace zolt {

// Thrown where an engine is stuck: always 0, or always a value that a distribution rejects. Callers get ".".
struct EngineStuck {};

// Strictly between 0 and 1.
inline double Uniform(ZrandStream& stream) {
  const double u = stream.uniform(stream.state);
  if (!(u > 0)) throw EngineStuck();
  return u;
}

// for (Attempts attempts;; attempts.Spend()) ends every loop that waits for an acceptable value. Each
// distribution accepts a good part of its candidates, so a sound engine never needs a thousand.
class Attempts {
 public:
  void Spend() {
    if (++spent == 1000) throw EngineStuck();
  }

 private:
  int spent = 0;
};

// The distributions themselves, behind the calls of variates.h.
#define VARIATE(name, parameters, arguments) \
  double Draw##name(ZrandStream& stream ZRAND_AFTER_STREAM parameters);
#include "numeric/random/variates.def"
#undef VARIATE

inline double DrawUNIFORM(ZrandStream& stream) { return Uniform(stream); }

}  // namespace zolt
