// A copy of a table on its way to the child beside this process. Failures are thrown, as by a connection.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "client/tables.h"
#include "request/children.h"
#include "tables/table.h"

namespace zolt {

class Copy {
 public:
  static constexpr int kTag = 1;  // of messages by which processes bring its rows together

  // The right is that to add tables there.
  Copy(const ServerAddress& child, const ProtectionEntry& right, const ServerTable& original);

  // Whole rows. Few of them wait for others, so that the child needn't work on many small blocks.
  void Write(std::span<const std::byte> rows);
  Children::Keys Finish();  // by which others prove their rights to it

 private:
  void Send(std::span<const std::byte> rows);

  const ServerAddress server;
  const ServerTable& table;
  Connection connection;
  Children::Keys keys{};
  std::vector<std::byte> waiting;  // rows
};

// Whether a copy of the request's table gives the same answer. Fits choose the rows that they keep back by
// their numbers, which count deleted ones, too: copies have none of these.
bool CopyAnswersAlike(const RequestContext& ccx);

// Whether all that a table is can be told to another server.
bool CanBeCopied(const ServerTable& table);

}  // namespace zolt
