/*
 * Checks once whether the processor has RDRAND and draws 32-bit words from it; the other results
 * are derived from those.
 */
#include "numeric/random/hardware.h"

#include <cpuid.h>
#include <immintrin.h>

namespace {

bool AskProcessor() {
  unsigned eax, ebx, ecx, edx;
  return __get_cpuid(1, &eax, &ebx, &ecx, &edx) != 0 && (ecx & bit_RDRND) != 0;
}

}  // namespace

std::int32_t IsRdRandAvailable() {
  static const bool available = AskProcessor();
  return available;
}

// The attribute permits the instruction in this function, whatever the target of the build. The
// check must come first, since processors without RDRAND would fault.
__attribute__((target("rdrnd"))) std::uint32_t RdRand32() {
  if (IsRdRandAvailable() == 0) return 0;
  for (int attempt = 0; attempt < 100; ++attempt) {
    unsigned word;
    if (_rdrand32_step(&word) != 0) return word;
  }
  return 0;
}

std::uint16_t RdRand16() { return static_cast<std::uint16_t>(RdRand32()); }

double RdRandDb() { return RdRand32() * (1.0 / 0xFFFFFFFF); }
