// The catalog of status texts, and messages with arguments.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <variant>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// An argument of a message with its type, so that a text which expects other or more arguments can't read
// invalid memory. 8-bit texts are UTF-8.
using MessageArgument = std::variant<TextView, std::string_view, std::int64_t, double>;
using MessageArguments = std::initializer_list<MessageArgument>;

inline constexpr std::size_t kLongestMessage = 512;  // in characters, including the arguments

// The catalog text as written in statuses.def. Texts without arguments contain no "%".
std::string_view GetMessageText(Status status);
StatusLevel GetMessageLevel(Status status);
bool NeedsArguments(Status status);

// The text with its arguments. Missing arguments are empty, surplus ones are ignored, and long ones are
// truncated, so that the sentence around them remains complete.
Text RenderMessage(Status status, MessageArguments arguments = {});

}  // namespace zolt
