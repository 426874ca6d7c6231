// Sends result tables to the client. Errors are reported like those of ClientLink: when it is flushed.
#pragma once

#include <span>
#include <vector>

#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// If a table can't be written as a single stream of less than 2 GiB, only its name is sent and the journal
// contains the reason.
inline constexpr std::size_t kLargestBlob = 0x7FFFFFFF;

// Sends the name and the stream of a table; 0 if it is null.
void SendQJTabTable(RequestContext& ccx, const QJTable* table, std::size_t largestBlob = kLargestBlob);

// Appends the same to other data for the client. Thread-safe.
void AppendQJTabTable(RequestContext& ccx, const QJTable* table, std::vector<std::byte>& bytes);

// The format in which several tables are sent.
struct TableSetForm {
  bool withNames = false;
  bool rowsSeparately = false;  // streams contain only the columns; the rows follow as records, in any number
};

// Sends all tables of a reply, preceded by their number. Only called by the coordinator.
void SendQJTabs(RequestContext& ccx, std::span<const QJTable> tables, TableSetForm form = {});

}  // namespace zolt
