// Registry of all actions.
#pragma once

#include "request/action.h"

namespace zolt {

std::span<const Action> Actions();

// Returns the action that the header requests: kUnknownAction if there is none with its code.
const Action& FindAction(const QJPLIM_ACTION& header);

}  // namespace zolt
