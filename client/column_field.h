// Column names in fixed-size fields of requests.
#pragma once

#include "client/connection.h"
#include "host/api/messages.h"
#include "request/records.h"

namespace zolt {

// Reports names that are too long for the field as unknown columns. Otherwise the server would search for the
// truncated name.
template <std::size_t capacity>
void FillColumn(QJChar (&field)[capacity], TextView name) {
  if (name.size() > capacity) {
    throw RequestFailed(
        {ZOLT_E_VAR_NOT_FOUND, StatusLevel::Error, RenderMessage(ZOLT_E_VAR_NOT_FOUND, {name})});
  }
  FillField(field, name);
}

}  // namespace zolt
