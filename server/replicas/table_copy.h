// Sends a copy of a table to the replica beside this process. Failures are thrown, as by Connection.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "client/tables.h"
#include "request/replicas.h"
#include "tables/table.h"

namespace zolt {

class TableCopy {
 public:
  static constexpr int kTag = 1;  // for messages by which the processes collect the rows

  // `right` is the right to add tables in the replica.
  TableCopy(const ServerAddress& replica, const ProtectionEntry& right, const ServerTable& original);

  // Sends whole rows, which are combined to larger blocks.
  void Write(std::span<const std::byte> rows);
  ReadReplicas::Keys Finish();  // returns the keys of the copy

 private:
  void Send(std::span<const std::byte> rows);

  const ServerAddress server;
  const ServerTable& table;
  Connection connection;
  ReadReplicas::Keys keys{};
  std::vector<std::byte> buffered;  // rows that haven't been sent yet
};

// Whether a query gives the same result on a copy of the request's table. Model fits select validation rows
// by row numbers, which count deleted rows, and copies have no deleted rows.
bool CopyGivesSameResult(const RequestContext& ccx);

// Whether a copy can have all properties of the table.
bool CanBeCopied(const ServerTable& table);

}  // namespace zolt
