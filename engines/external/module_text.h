// Messages that modules write as C programs do.
#pragma once

#include <cstdarg>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// A text with the places of printf, and what stands there. %s takes 32-bit characters that end with a 0, %hs
// UTF-8.
Text FormatModuleText(TextView text, std::va_list arguments);

// The message of a status, with a length and a text for each of its places.
Text RenderModuleStatus(Status status, std::va_list arguments);

}  // namespace zolt
