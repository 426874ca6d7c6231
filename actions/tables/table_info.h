// What the server tells about a table.
#pragma once

#include "actions/tables/wire.h"
#include "tables/table.h"
#include "threads/client_link.h"

namespace zolt {

QJPLIM_TABLEINFO FillInTableInfo(const ServerTable& table);

// The record and the texts that it announces.
void WriteTableInfo(ClientLink& client, const ServerTable& table);

}  // namespace zolt
