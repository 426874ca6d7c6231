// The catalogue of status texts, and messages made of a text and its arguments.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <variant>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// An argument of a message, with the type it had at the call, so that a text that asks for another one or for
// one too many can't read what isn't there. 8-bit text is UTF-8.
using MessageArgument = std::variant<TextView, std::string_view, std::int64_t, double>;
using MessageArguments = std::initializer_list<MessageArgument>;

inline constexpr std::size_t kLongestMessage = 512;  // characters, when rendered

// The text of the catalogue as statuses.def has it. Texts without arguments hold no "%".
std::string_view GetMessageText(Status status);
StatusLevel GetMessageLevel(Status status);
bool NeedsArguments(Status status);

// The text with its arguments. Missing ones are empty, surplus ones ignored, and long texts among them are
// cut so that the sentence around them stays whole.
Text RenderMessage(Status status, MessageArguments arguments = {});

}  // namespace zolt
