// Hot loops are compiled once for every x86-64 processor and once more for those with AVX2; the loader picks.
// Results are the same on both: nothing here allows fused operations.
#pragma once

#ifdef __has_feature
#define ZOLT_HAS_FEATURE(name) __has_feature(name)
#else
#define ZOLT_HAS_FEATURE(name) 0
#endif

// The loader picks before the thread sanitizer has started, which crashes there.
#if defined(__SANITIZE_THREAD__) || ZOLT_HAS_FEATURE(thread_sanitizer)
#define ZOLT_CLONES
#else
#define ZOLT_CLONES __attribute__((target_clones("avx2", "default")))
#endif
