// Pool of communicators, on which requests run in all processes of a grid. Every Captain has a thread for
// each communicator. The General takes a free one for a request and sends its number and the client's
// parameters to the Captains; from then on all processes do the same. The size of the pool follows the number
// of recent concurrent requests.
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

struct CaptainCommand;

// Completes the start of the server: either all processes have started, are compatible and know each other's
// host names, or all fail. Collective.
Status CompleteStart(InstanceState& instance, Status mine);

// The communicator pool of the General.
class CommunicatorPool final : public InstanceData {
 public:
  explicit CommunicatorPool(InstanceState& instance) : grid(instance.grid) {}
  ~CommunicatorPool() override;
  void Housekeep() override;

  // Starts a request in the Captains and returns its communicator, which returns to the pool when it is
  // released. While the General waits for the Captains it calls `isWanted` from time to time, and cancels the
  // request when that returns false.
  Status Open(CaptainCommand call, std::span<const std::byte> clientData, std::function<bool()> isWanted,
              std::shared_ptr<Communicator>& members);

 private:
  // Returns a communicator to the pool when it is destroyed.
  struct Place {
    explicit Place(CommunicatorPool& owner) : pool(owner) {}
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    CommunicatorPool& pool;
    std::set<std::int32_t>::node_type index;
  };

  Status AddCommunicator();
  void Abandon(std::int32_t index);
  void Tell(const CaptainCommand& call, std::span<const std::byte> clientData = {});

  QJGrid& grid;
  std::mutex lock;  // so that all processes add communicators in the same order
  std::vector<std::unique_ptr<Communicator>> communicators;
  std::set<std::int32_t> free;  // the first one is used first, so that the last ones can be released
  std::size_t mostUsed = 0;     // since the last Housekeep
  int quiet = 0;                // calls of Housekeep since the last request
};

}  // namespace zolt
