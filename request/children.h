// What a grid knows of its children: small servers, one beside each of its processes, which hold copies of
// tables and answer the many small questions about them while the grid works on the large ones.
//
// A copy is one of a state of a table. A change makes another state, so no answer comes from a copy that has
// become old: the grid answers until the change has reached the children.
//
// No lock that others need is held while a child is asked for something: its answer may need this server.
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

class Children final : public KeptState {
 public:
  // The three rights to a copy; 0 stands for no copy.
  using Keys = std::array<std::uint64_t, 3>;

  struct Child {
    std::string host;
    std::uint16_t port = 0;
    ProtectionEntry right{};  // to administer it; it proves who the grid is to the child, and the other way
    int requests = 0;         // that it answers for the grid
    std::int64_t bytes = 0;   // of rows in its copies
    bool isLost = false;
  };

  // A copy as somebody finds it who has a question about it. The child counts as busy as long as this lives.
  class Visit {
   public:
    Visit(Children& family, std::size_t itsRank, Keys itsKeys);
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    const Child& At() const { return children.all[rank]; }
    void Lose() const { children.Lose(rank); }  // nobody answers there
    // Tables that the child has made, or is making, and what is found out about them.
    std::vector<std::string> NotMeasured() const { return children.NotMeasured(rank); }
    void Measure(std::string_view table, std::int64_t bytes) const { children.Measure(rank, table, bytes); }

    const Keys keys;

   private:
    Children& children;
    const std::size_t rank;
  };

  struct OldCopy {
    std::string host;
    std::uint16_t port;
    std::string table;
    std::uint64_t key;  // to drop it
  };

  // Which child has how much of a table, for statistics.
  struct Share {
    char table[256];
    std::int64_t bytes;
    std::int32_t rank;
  };

  explicit Children(InstanceState& instance) : server(instance) {}

  // One for each process of the grid, known from now on.
  void Meet(std::vector<Child> children);
  bool AreThere() const { return areThere; }
  const ProtectionEntry& RightOf(std::int32_t rank) const;

  void Lose(std::size_t rank);  // it doesn't answer any more
  // Marks those that are to get a copy: as many as are wanted, of those that hold least.
  std::vector<char> Choose(std::int32_t count) const;
  static constexpr std::int64_t kNotMeasured = -1;  // bytes of a table that a child is making
  // Tells who has copies of this state of a table, by rank. The table is in the list, or was. Nobody else is
  // to make any as long as their maker lives.
  void Add(const SharedTable& table, std::int64_t bytes, std::vector<Keys> keys,
           const std::shared_ptr<const void>& maker = {});
  // The state that takes the place of one has the same rows.
  void Move(const ServerTable& earlier, const SharedTable& next);
  // Whether somebody has copied this state, or an earlier one, of the table. Now, too, while somebody does.
  enum class Known { Never, Earlier, Now };
  Known Knows(const ServerTable& table) const;

  // At the least busy child that has a copy; null when there is none.
  std::unique_ptr<Visit> Find(const ServerTable& table);
  // Copies of what the server doesn't hold any more. They are forgotten here.
  std::vector<OldCopy> TakeOld();
  std::vector<Share> Shares() const;

  // The one beside this process; 0 when there is none.
  std::atomic<int> ownProcess = 0;
  // Held by the request that starts the children.
  std::recursive_mutex starting;
  // Held while old copies go and somebody takes it on to make new ones: children have one of a name.
  std::mutex renewing;

 private:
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
  std::atomic<bool> areThere = false;
  mutable std::mutex lock;
  std::vector<Child> all;
  std::map<std::weak_ptr<TableLife>, Copies, std::owner_less<>> copies;  // by table, through all its changes
  std::vector<OldCopy> old;
};

// By which the child that a request says it comes from proves that.
const ProtectionEntry& KeyOfChild(const RequestContext& ccx);

// For a request that needs rows which only a child had, and that doesn't answer any more.
Status ReportLost(RequestContext& ccx);

}  // namespace zolt
