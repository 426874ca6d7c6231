// Hot loops are compiled twice: for all x86-64 processors and for those with AVX2. The loader selects the
// version. The results are identical, because fused operations aren't allowed.
#pragma once

// The loader makes its choice before the thread sanitizer is initialized, which crashes there. Functions
// cloned by Clang can't be called from other files.
#if defined(__SANITIZE_THREAD__) || defined(__clang__)
#define ZOLT_CLONES
#else
#define ZOLT_CLONES __attribute__((target_clones("avx2", "default")))
#endif
