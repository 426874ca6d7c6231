// The actions that a client may ask for.
#pragma once

#include "request/action.h"

namespace zolt {

std::span<const Action> Actions();

// For a code that stands for nothing an action without a name, which tells so.
const Action& FindAction(std::int32_t code);

}  // namespace zolt
