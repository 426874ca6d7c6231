// Description of a table for clients.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/client_link.h"
#include "request/records.h"
#include "tables/table.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Followed by the label and the names of the partition-by and order-by columns.
struct QJPLIM_TABLEINFO {
  std::int64_t rows;
  std::int32_t columns;
  std::int32_t nameLength;          // bytes, also when the name is longer than its field
  std::int32_t ownerLength;         // bytes
  std::int32_t creationTextLength;  // bytes
  char name[256];
  char creationText[64];
  char owner[64];
  std::int32_t encoding;
  std::int32_t labelLength;  // characters, like the lengths below
  Slot label;
  QJChar encodingName[36];
  double created;  // date-times
  double modified;
  std::int32_t partitionByLength;
  std::int32_t orderByLength;
  Slot partitionBy;
  Slot orderBy;
};
static_assert(sizeof(QJPLIM_TABLEINFO) == 608);
static_assert(offsetof(QJPLIM_TABLEINFO, encodingName) == 424);
static_assert(offsetof(QJPLIM_TABLEINFO, partitionBy) == 592);

QJPLIM_TABLEINFO FillInTableInfo(const ServerTable& table);

// Sends the record and the texts that follow it. The request may add temporary columns to the table.
void WriteTableInfo(ClientLink& client, const ServerTable& table, std::size_t temporaryColumns = 0);

}  // namespace zolt
#pragma GCC diagnostic pop
