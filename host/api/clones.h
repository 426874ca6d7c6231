// Hot loops are compiled once for every x86-64 processor and once more for those with AVX2; the loader picks.
// Results are the same on both: nothing here allows fused operations.
#pragma once

// The loader picks before the thread sanitizer has started, which crashes there. Functions that Clang has
// cloned can't be called from other files.
#if defined(__SANITIZE_THREAD__) || defined(__clang__)
#define ZOLT_CLONES
#else
#define ZOLT_CLONES __attribute__((target_clones("avx2", "default")))
#endif
