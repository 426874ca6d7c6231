/*
 * Resolves a method name to the record of an engine. A caller's name is converted to Text, freed
 * of leading blanks and looked up; an empty one is replaced by the configured option and finally
 * by kMTHYBRID. An unsuitable name also leads to kMTHYBRID, but with an error status, so callers
 * get an engine in either case. The selection is reported as a trace message.
 */
#include "numeric/random/engines.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "numeric/random/messages.h"
#include "runtime/process/named_values.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct MethodName {
  TextView name;
  const ZrngEngine* engine;
};

// The search takes the first match, so the engines' own names precede the aliases below. Several
// names may share an engine, as TF and TF4 do.
constexpr MethodName kMethodNames[] = {
#define ENGINE(name) {U## #name, &k##name},
#include "numeric/random/engines.def"
#undef ENGINE
    {U"HARD", &kRDRAND},          {U"HARDWARE", &kRDRAND},
    {U"TRNG", &kRDRAND},          {U"MT", &kMT64},
    {U"MT2002", &kMT32},          {U"PCG", &kPCG64I},
    {U"TF", &kFRY4X64},           {U"TF2", &kFRY2X64},
    {U"TF4", &kFRY4X64},          {U"THREEFRY", &kFRY4X64},
    {U"THREEFRY2X32", &kFRY2X32}, {U"THREEFRY2X64", &kFRY2X64},
    {U"THREEFRY4X64", &kFRY4X64},
};

const ZrngEngine* FindEngine(TextView name) {
  const auto* found = std::ranges::find_if(
      kMethodNames, [name](const MethodName& entry) { return IsSameName(name, entry.name); });
  return found != std::end(kMethodNames) ? found->engine : nullptr;
}

EngineChoice Choose(TextView name, bool hardware) {
  // Must outlive the lookup, because name becomes a view of it.
  const Text option = name.empty() ? qjnrtget(U"OSENV.ULB_RNG_METHOD") : Text();
  if (name.empty()) name = option;
  if (name.empty()) return {&kMTHYBRID, {}};

  const ZrngEngine* engine = FindEngine(name);
  if (engine == nullptr) return {&kMTHYBRID, QJRNG_E_RNG_80B};
  // An engine without state can't be seeded to repeat a sequence, so it has to be permitted
  // explicitly.
  if ((engine->flags & ZRNG_STATEFUL) == 0 && !hardware) return {&kMTHYBRID, QJRNG_E_RNG_80C};
  return {engine, {}};
}

void ReportEngine(const ZrngMethod& method) {
  zrngmsg(StatusLevel::Trace, QJRNG_E_RNG_851, {EngineText(method)});
}

}  // namespace

// The view points into the method and is valid only as long as that is.
std::string_view EngineText(const ZrngMethod& method) {
  return (method.flags & ZRNG_DESCRIBED) != 0 ? method.description : method.name;
}

// A negative length means that the name ends with a zero. For wide names the length counts
// characters, not bytes.
Text MethodText(const void* name, std::int32_t length, std::uint64_t flags) {
  if (name == nullptr) return {};
  if ((flags & kWideMethodName) != 0) {
    const auto* wide = static_cast<const QJChar*>(name);
    return Text(wide, length < 0 ? std::char_traits<QJChar>::length(wide) : length);
  }
  const auto* narrow = static_cast<const char*>(name);
  return FromAscii({narrow, length < 0 ? std::strlen(narrow) : length});
}

EngineChoice ChooseEngine(TextView name, bool hardware) {
  // For a blank name the search returns npos; the minimum turns it into the full size, which
  // leaves an empty name.
  name.remove_prefix(std::min(name.find_first_not_of(U' '), name.size()));
  const EngineChoice choice = Choose(name, hardware);
  ReportEngine(*choice.engine);
  return choice;
}

}  // namespace zolt

std::int32_t zrngmeth(const void* name, std::int32_t length, zolt::ZrngMethod* method, std::uint64_t flags) {
  if (method == nullptr) return 0;
  const auto [chosen, status] = zolt::ChooseEngine(zolt::MethodText(name, length, flags));
  *method = *chosen;
  return static_cast<std::int32_t>(status.Code());
}

// Defines one function per entry of engines.def, which copies its engine without a lookup and
// therefore has no status to return.
#define ENGINE(name)                                         \
  void zrnf##name(zolt::ZrngMethod* method, std::uint64_t) { \
    *method = zolt::k##name;                                 \
    zolt::ReportEngine(*method);                             \
  }
#include "numeric/random/engines.def"
#undef ENGINE
