// The engines and how one is chosen.
#pragma once

#include <string_view>

#include "host/api/status.h"
#include "numeric/random/hardware.h"
#include "numeric/random/method.h"

namespace zolt {

#define ENGINE(name) extern const ZrngEngine k##name;
#include "numeric/random/engines.def"
#undef ENGINE

struct EngineChoice {
  const ZrngEngine* engine;  // lives as long as the program
  Status status;
};

// Blanks around the name and its case don't matter. An empty name takes the option "OSENV.ULB_RNG_METHOD".
// What can't be had becomes MTHYBRID, with a status that says why.
EngineChoice ChooseEngine(TextView name, bool hardware = IsRdRandAvailable() != 0);

// A name as callers of the exported functions give it; see zrngmeth.
Text MethodText(const void* name, std::int32_t length, std::uint64_t flags);

// How messages call an engine.
std::string_view EngineText(const ZrngMethod& method);

}  // namespace zolt

// Each fills a caller's record with its engine. The stream's flags are not used.
#define ENGINE(name) ZOLT_EXPORT void zrnf##name(zolt::ZrngMethod* method, std::uint64_t flags);
#include "numeric/random/engines.def"
#undef ENGINE

// The name is 8-bit text, or QJChar text with bit 0x1 of the flags; a negative length: it ends at its NUL.
ZOLT_EXPORT std::int32_t zrngmeth(const void* name, std::int32_t length, zolt::ZrngMethod* method,
                                  std::uint64_t flags);

// One step of the RANUNI engine on a word of the caller's: uniform in [0, 1).
ZOLT_EXPORT double zranuni(std::uint64_t* word);
