// Fields of requests that name columns.
#pragma once

#include "client/connection.h"
#include "host/api/messages.h"
#include "request/records.h"

namespace zolt {

// No column has a name that the field can't hold: a part of it would be looked for, and told.
template <std::size_t capacity>
void FillColumn(QJChar (&field)[capacity], TextView name) {
  if (name.size() > capacity) {
    throw RequestFailed(
        {ZOLT_E_VAR_NOT_FOUND, StatusLevel::Error, RenderMessage(ZOLT_E_VAR_NOT_FOUND, {name})});
  }
  FillField(field, name);
}

}  // namespace zolt
