// Registry of all actions.
#pragma once

#include "request/action.h"

namespace zolt {

std::span<const Action> Actions();

// Returns kUnknownAction if no action has the code.
const Action& FindAction(std::int32_t code);

}  // namespace zolt
