// The one way by which the random numbers report.
#pragma once

#include "host/api/export.h"
#include "host/api/kernel.h"

// Options decide from which level on messages are written, by default errors alone, and how many of them.
// Nothing is written without a host. Always 0: a journal doesn't fail.
ZOLT_EXPORT std::int32_t zrngmsg(zolt::StatusLevel level, zolt::Status status,
                                 zolt::MessageArguments arguments);
