// Commands of our own client send several requests, which must all see the same state of their tables.
//
// The first request asks for the number of the last change of any table, which the others then name. A
// request fails if a table that it reads has changed since, and the command starts over: see TableSnapshot in
// client/connection.h. The numbers are in slots of the header in which other clients have addresses.
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

#include "request/request.h"
#include "request/wire.h"
#include "tables/table.h"

namespace zolt {

// 0: the request sees the tables as they are now.
inline std::int64_t LastChangeOf(const QJPLIM_ACTION& header) {
  return std::bit_cast<std::int64_t>(header.clientSlots[3]);
}
inline void SetLastChange(QJPLIM_ACTION& header, std::int64_t number) {
  header.clientSlots[3] = std::bit_cast<Slot>(number);
}
// Whether the request accepts a table whose rows or columns have changed since, but not another one of the
// same name, nor changed formulas if it replaces one of them by a program that contains the old one.
inline bool MayRowsChange(const QJPLIM_ACTION& header) {
  return std::bit_cast<std::int64_t>(header.clientSlots[2]) != 0;
}
inline void SetMayRowsChange(QJPLIM_ACTION& header, bool mayChange) {
  header.clientSlots[2] = std::bit_cast<Slot>(std::int64_t{mayChange});
}
// Asks for the number. It follows the word kLastChangeFollows, before the first status of the reply.
inline constexpr std::int64_t kAskLastChange = -1;
inline constexpr std::int32_t kLastChangeFollows = 0x4C434846;
// Precedes a status if the request has accepted changed rows.
inline constexpr std::int32_t kRowsHaveChanged = 0x52484348;

// Sends the number if the client asks for it. To be called before the first table is found.
void TellLastChange(RequestContext& ccx);
// Finds a table in the list of this process. Fails with ZOLT_E_TABLE_IN_CHANGE if the request must not see
// its state.
Status FindUnchanged(RequestContext& ccx, std::string_view name, SharedTable& table);
// Fails in the same way for a table that has changed after the client has proved its right to it.
Status RefuseChanged(RequestContext& ccx, const ServerTable& table);

}  // namespace zolt
