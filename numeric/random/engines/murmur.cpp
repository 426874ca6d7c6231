// The finalizer of MurmurHash3, applied to its own result.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

struct Mh3 : EngineTraits<std::uint64_t> {
  static constexpr char kName[] = "MH3";
  static constexpr char kDescription[] = "64-bit Murmur Hash 3";
  static constexpr std::size_t kStateBytes = 8;

  std::uint64_t word;

  void Seed(std::uint64_t seed) { word = seed; }
  std::uint64_t Next() { return word = fmix64(word); }
};

}  // namespace

constinit const ZrngEngine kMH3 = MakeEngine<Mh3>();

}  // namespace zolt
