// Messages about random numbers.
#pragma once

#include "host/api/export.h"
#include "host/api/kernel.h"

// Options set the minimum level of messages, by default errors, and their maximum number. Does nothing
// without a host. Always returns 0, since journals don't fail.
ZOLT_EXPORT std::int32_t zrngmsg(zolt::StatusLevel level, zolt::Status status,
                                 zolt::MessageArguments arguments);
