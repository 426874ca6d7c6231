// The read replicas of a grid: small servers, one beside each of its processes, which store copies of tables
// and answer the many small queries while the grid works on large ones.
//
// Each copy belongs to one state of a table. A change creates another state, so no query is answered from a
// stale copy: the grid answers until the change has reached the replicas.
//
// No lock that other requests need is held during a request to a replica, because the reply may depend on
// this server.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "request/instance.h"
#include "tables/table.h"

namespace zolt {

class ReadReplicas final : public InstanceData {
 public:
  // The keys of the three rights to a copy; all 0 if there is no copy.
  using Keys = std::array<std::uint64_t, 3>;

  // A replica and its current load.
  struct Replica {
    std::string host;
    std::uint16_t port = 0;
    ProtectionEntry right{};  // administrator key, by which grid and replica authenticate each other
    int requests = 0;         // that the replica is processing for the grid
    std::int64_t bytes = 0;   // size of the rows in its copies
    bool isLost = false;
  };

  // A copy that a query is being sent to. The replica counts as busy while this object exists.
  class ReplicaUse {
   public:
    ReplicaUse(ReadReplicas& itsReplicas, std::size_t itsRank, Keys itsKeys);
    ~ReplicaUse();
    ReplicaUse(const ReplicaUse&) = delete;
    ReplicaUse& operator=(const ReplicaUse&) = delete;

    const Replica& At() const { return replicas.all[rank]; }  // the replica with the copy
    void MarkLost() const { replicas.MarkLost(rank); }        // the replica doesn't respond
    // Tables that the replica has created or is creating, and whose size isn't known yet.
    std::vector<std::string> NotMeasured() const { return replicas.NotMeasured(rank); }
    void Measure(std::string_view table, std::int64_t bytes) const { replicas.Measure(rank, table, bytes); }

    const Keys keys;

   private:
    ReadReplicas& replicas;
    const std::size_t rank;
  };

  // A copy of a table, or of a state of it, that the server no longer has; to be dropped from the replica.
  struct StaleCopy {
    std::string host;
    std::uint16_t port;
    std::string table;
    std::uint64_t key;  // for dropping it
  };

  // Size of a table in one replica, for statistics.
  struct CopySize {
    char table[256];
    std::int64_t bytes;
    std::int32_t rank;
  };

  explicit ReadReplicas(InstanceState& instance) : server(instance) {}

  // Sets the replicas, one for each process of the grid.
  void SetReplicas(std::vector<Replica> replicas);
  bool HasReplicas() const { return hasReplicas; }
  bool Has(std::int32_t rank) const;  // whether there is a replica beside the process with this rank
  // The key by which a replica proves its identity. For an unknown rank: the administrator key of this
  // server.
  const ProtectionEntry& RightOf(std::int32_t rank) const;

  void MarkLost(std::size_t rank);  // marks a replica that doesn't respond any more
  // Marks the replicas that should get a copy: the requested number of those with the fewest bytes.
  std::vector<char> Choose(std::int32_t count) const;
  static constexpr std::int64_t kNotMeasured = -1;  // size of a table that a replica is creating
  // Records the keys of all copies of this state of a table, by rank. The table is, or was, in the list of
  // tables. While `maker` exists no other request makes copies.
  void Add(const SharedTable& table, std::int64_t bytes, std::vector<Keys> keys,
           const std::shared_ptr<const void>& maker = {});
  // Assigns the copies to the next state of a table, which has the same rows.
  void Move(const ServerTable& earlier, const SharedTable& next);
  // Whether the copies of a table are of this state of it or of an earlier one. They count as current while a
  // request is making them.
  enum class CopyState { None, Outdated, Current };
  CopyState StateOfCopies(const ServerTable& table) const;

  // Returns a copy in the least busy replica, or null if there is none.
  std::unique_ptr<ReplicaUse> Find(const ServerTable& table);
  // Returns the copies of tables that the server doesn't have any more, and forgets them.
  std::vector<StaleCopy> TakeStale();
  std::vector<CopySize> CopySizes() const;

  // Process id of the replica beside this process; 0 if there is none.
  std::atomic<int> replicaProcess = 0;
  // Held by the request that starts the replicas.
  std::recursive_mutex starting;
  // Held while stale copies are dropped and until a request begins to make new ones: a replica can have only
  // one table of a name.
  std::mutex renewing;

 private:
  // The copies of one table in all replicas.
  struct Copies {
    std::weak_ptr<const ServerTable> table;
    std::string name;
    std::int64_t bytes;
    std::vector<Keys> keys;
    std::weak_ptr<const void> maker{};
  };

  std::vector<std::string> NotMeasured(std::size_t rank) const;
  void Measure(std::size_t rank, std::string_view table, std::int64_t bytes);
  void Forget(Copies& gone);

  InstanceState& server;
  std::atomic<bool> hasReplicas = false;
  mutable std::mutex lock;
  std::vector<Replica> all;
  // By table, independent of its state.
  std::map<std::weak_ptr<TableIdentity>, Copies, std::owner_less<>> copies;
  std::vector<StaleCopy> stale;
};

// The key by which the replica that a request claims to come from proves its identity.
const ProtectionEntry& KeyOfReplica(const RequestContext& ccx);

// Replies that the rows of a table were only in a replica that doesn't respond any more.
Status ReportLostReplica(RequestContext& ccx);

}  // namespace zolt
