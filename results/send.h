// Result tables on their way to the client. Writes fail as those of a ClientLink do: flush it to learn how
// they went.
#pragma once

#include <span>
#include <vector>

#include "host/api/results.h"
#include "request/request.h"

namespace zolt {

// A table that can't be written as one stream of less than 2 GiB arrives as its name alone, and the journal
// tells why.
inline constexpr std::size_t kLargestBlob = 0x7FFFFFFF;

// The name and the stream of a table; 0 without one.
void SendQJTabTable(RequestContext& ccx, const QJTable* table, std::size_t largestBlob = kLargestBlob);

// The same behind other bytes that are on their way to the client. Used by several threads at once.
void AppendQJTabTable(RequestContext& ccx, const QJTable* table, std::vector<std::byte>& bytes);

struct TableSetForm {
  bool withNames = false;
  bool rowsSeparately = false;  // the streams hold the columns only; rows of any number follow as records
};

// All tables of an answer behind their number. Sent by the process that talks to the client.
void SendQJTabs(RequestContext& ccx, std::span<const QJTable> tables, TableSetForm form = {});

}  // namespace zolt
