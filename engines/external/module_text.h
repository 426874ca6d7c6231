// Formats the messages of modules, which use printf conventions.
#pragma once

#include <cstdarg>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// Formats `text` with printf conversions. %s expects a 32-bit string terminated by a 0, %hs UTF-8.
Text FormatModuleText(TextView text, std::va_list arguments);

// Formats the message of a status. The arguments are a length and a text for each placeholder.
Text RenderModuleStatus(Status status, std::va_list arguments);

}  // namespace zolt
