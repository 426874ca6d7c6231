// The available engines and their selection.
#pragma once

#include <string_view>

#include "host/api/status.h"
#include "numeric/random/hardware.h"
#include "numeric/random/method.h"

namespace zolt {

#define ENGINE(name) extern const ZrngEngine k##name;
#include "numeric/random/engines.def"
#undef ENGINE

// The selected engine, and the reason if it isn't the requested one.
struct EngineChoice {
  const ZrngEngine* engine;  // static
  Status status;
};

// Selects an engine by name, ignoring case and surrounding blanks. An empty name uses the option
// "OSENV.ULB_RNG_METHOD". Unavailable engines are replaced by MTHYBRID, with a status that contains the
// reason.
EngineChoice ChooseEngine(TextView name, bool hardware = IsRdRandAvailable() != 0);

// Converts a name passed to an exported function; see zrngmeth.
Text MethodText(const void* name, std::int32_t length, std::uint64_t flags);

// The name of an engine in messages.
std::string_view EngineText(const ZrngMethod& method);

}  // namespace zolt

// Each of these stores its engine in the caller's record. The stream's flags aren't used.
#define ENGINE(name) ZOLT_EXPORT void zrnf##name(zolt::ZrngMethod* method, std::uint64_t flags);
#include "numeric/random/engines.def"
#undef ENGINE

// The name is 8-bit text, or QJChar text if bit 0x1 of the flags is set. If the length is negative, it is
// terminated by NUL.
ZOLT_EXPORT std::int32_t zrngmeth(const void* name, std::int32_t length, zolt::ZrngMethod* method,
                                  std::uint64_t flags);

// One step of the RANUNI engine with the caller's state: uniform in [0, 1).
ZOLT_EXPORT double zranuni(std::uint64_t* word);
