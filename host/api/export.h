// Functions that other modules find by name in the loaded module.
#pragma once

#define ZOLT_EXPORT extern "C" __attribute__((visibility("default")))

// A type that is thrown from one module into another.
#define ZOLT_SHARED_TYPE __attribute__((visibility("default")))
