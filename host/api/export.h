// Functions that other modules find by name after loading this module.
#pragma once

#define ZOLT_EXPORT extern "C" __attribute__((visibility("default")))

// A type that is thrown as an exception between modules.
#define ZOLT_SHARED_TYPE __attribute__((visibility("default")))
