// How a request comes to all processes of a grid. A line is a communicator at which every Captain has a
// thread. The General takes a free line for a request, tells the Captains which one it is and what the client
// wants, and from there on all do the same. There are as many lines as there were requests at once lately.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <vector>

#include "request/instance.h"
#include "request/records.h"

namespace zolt {

struct Call;

// Ends the start of every process: all succeed, are alike and know each other, or none does.
Status Assemble(InstanceState& instance, Status mine);

class Lines final : public KeptState {
 public:
  explicit Lines(InstanceState& instance) : grid(instance.grid) {}
  ~Lines() override;
  void Housekeep() override;

  // The communicator of one request. The line is free again when nobody holds it any more. While the General
  // waits for its Captains it asks now and then whether the client still wants the answer.
  Status Open(Call call, std::span<const std::byte> heard, std::function<bool()> isWanted,
              std::shared_ptr<Communicator>& members);

 private:
  // The right to use a line.
  struct Place {
    explicit Place(Lines& owner) : lines(owner) {}
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    Lines& lines;
    std::set<std::int32_t>::node_type line;
  };

  Status AddLine();
  void Abandon(std::int32_t line);
  void Tell(const Call& call, std::span<const std::byte> heard = {});

  QJGrid& grid;
  std::mutex lock;  // so that all processes add lines in the same order
  std::vector<std::unique_ptr<Communicator>> communicators;
  std::set<std::int32_t> free;  // the first one is taken, so that those at the end may go
  std::size_t mostUsed = 0;     // since the last look
  int quiet = 0;                // looks since the last request
};

}  // namespace zolt
