// Functions that other modules find by name in the loaded module.
#pragma once

#define ZOLT_EXPORT extern "C" __attribute__((visibility("default")))
