#include "request/replicas.h"

#include <algorithm>
#include <numeric>

#include "request/request.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {

ReadReplicas::ReplicaUse::ReplicaUse(ReadReplicas& itsReplicas, std::size_t itsRank, Keys itsKeys)
    : keys(itsKeys), replicas(itsReplicas), rank(itsRank) {}

ReadReplicas::ReplicaUse::~ReplicaUse() {
  const std::lock_guard guard(replicas.lock);
  --replicas.all[rank].requests;
}

void ReadReplicas::SetReplicas(std::vector<Replica> replicas) {
  const std::lock_guard guard(lock);
  all = std::move(replicas);
  hasReplicas = true;
}

bool ReadReplicas::Has(std::int32_t rank) const {
  return hasReplicas && rank >= 0 && std::cmp_less(rank, all.size());
}

const ProtectionEntry& ReadReplicas::RightOf(std::int32_t rank) const {
  return Has(rank) ? all[static_cast<std::size_t>(rank)].right
                   : server.protection[InstanceState::kAdministration];
}

std::vector<char> ReadReplicas::Choose(std::int32_t count) const {
  const std::lock_guard guard(lock);
  std::vector<std::size_t> ranks(all.size());
  std::iota(ranks.begin(), ranks.end(), std::size_t{0});
  std::erase_if(ranks, [this](std::size_t rank) { return all[rank].isLost; });
  std::ranges::stable_sort(ranks, {}, [this](std::size_t rank) { return all[rank].bytes; });
  std::vector<char> chosen(all.size());
  for (std::size_t i = 0; i < ranks.size() && std::cmp_less(i, count); ++i) chosen[ranks[i]] = 1;
  return chosen;
}

void ReadReplicas::Add(const SharedTable& table, std::int64_t bytes, std::vector<Keys> keys,
                       const std::shared_ptr<const void>& maker) {
  const std::lock_guard guard(lock);
  const auto [place, isNew] = copies.try_emplace(table->identity);
  if (!isNew) Forget(place->second);
  for (std::size_t rank = 0; rank < keys.size(); ++rank) {
    if (keys[rank][0] != 0 && bytes != kNotMeasured) all[rank].bytes += bytes;
  }
  place->second = {table, table->name, bytes, std::move(keys), maker};
}

void ReadReplicas::Move(const ServerTable& earlier, const SharedTable& next) {
  const std::lock_guard guard(lock);
  const auto found = copies.find(earlier.identity);
  if (found != copies.end() && found->second.table.lock().get() == &earlier) found->second.table = next;
}

ReadReplicas::CopyState ReadReplicas::StateOfCopies(const ServerTable& table) const {
  const std::lock_guard guard(lock);
  const auto found = copies.find(table.identity);
  if (found == copies.end()) return CopyState::None;
  const bool isCurrent = found->second.table.lock().get() == &table || !found->second.maker.expired();
  return isCurrent ? CopyState::Current : CopyState::Outdated;
}

std::unique_ptr<ReadReplicas::ReplicaUse> ReadReplicas::Find(const ServerTable& table) {
  const std::lock_guard guard(lock);
  const auto found = copies.find(table.identity);
  if (found == copies.end() || found->second.table.lock().get() != &table) return nullptr;
  const std::vector<Keys>& keys = found->second.keys;
  std::size_t best = all.size();
  for (std::size_t rank = 0; rank < keys.size(); ++rank) {
    const bool answers = keys[rank][0] != 0 && !all[rank].isLost;
    if (answers && (best == all.size() || all[rank].requests < all[best].requests)) best = rank;
  }
  if (best == all.size()) return nullptr;
  auto use = std::make_unique<ReplicaUse>(*this, best, keys[best]);
  ++all[best].requests;
  return use;
}

void ReadReplicas::MarkLost(std::size_t rank) {
  const std::lock_guard guard(lock);
  all[rank].isLost = true;
}

std::vector<std::string> ReadReplicas::NotMeasured(std::size_t rank) const {
  const std::lock_guard guard(lock);
  std::vector<std::string> names;
  for (const auto& [identity, each] : copies) {
    if (each.bytes == kNotMeasured && !each.keys.empty() && each.keys[rank][0] != 0)
      names.push_back(each.name);
  }
  return names;
}

void ReadReplicas::Measure(std::size_t rank, std::string_view table, std::int64_t bytes) {
  const std::lock_guard guard(lock);
  const auto isIt = [table](const auto& each) {
    return each.second.bytes == kNotMeasured && each.second.name == table;
  };
  const auto found = std::ranges::find_if(copies, isIt);
  if (found == copies.end()) return;
  found->second.bytes = bytes;
  all[rank].bytes += bytes;
}

void ReadReplicas::Forget(Copies& gone) {
  for (std::size_t rank = 0; rank < gone.keys.size(); ++rank) {
    const Keys& keys = gone.keys[rank];
    Replica& replica = all[rank];
    if (keys[0] == 0) continue;
    if (gone.bytes != kNotMeasured) replica.bytes -= gone.bytes;
    if (!replica.isLost) stale.push_back({replica.host, replica.port, gone.name, keys[1]});
  }
  gone.keys.clear();
}

std::vector<ReadReplicas::StaleCopy> ReadReplicas::TakeStale() {
  // May hold the last reference to a table, which is freed after the lock is released. The lock comes before
  // the list is read: otherwise other threads could add copies of tables that aren't in it.
  std::vector<SharedTable> listed;
  const std::lock_guard guard(lock);
  listed = server.Data<LoadedTables>().list.All();
  std::ranges::sort(listed);
  for (auto& [identity, each] : copies) {
    // A request may still read an old state and keep it alive, but new requests can't find it.
    if (!std::ranges::binary_search(listed, each.table.lock())) Forget(each);
  }
  std::erase_if(copies, [](const auto& each) { return each.first.expired(); });
  return std::exchange(stale, {});
}

std::vector<ReadReplicas::CopySize> ReadReplicas::CopySizes() const {
  const std::lock_guard guard(lock);
  std::vector<CopySize> sizes;
  for (const auto& [identity, each] : copies) {
    for (std::size_t rank = 0; rank < each.keys.size(); ++rank) {
      if (each.keys[rank][0] == 0 || all[rank].isLost) continue;
      CopySize& size = sizes.emplace_back();
      FillField(size.table, each.name);
      size.bytes = std::max(each.bytes, std::int64_t{0});
      size.rank = static_cast<std::int32_t>(rank);
    }
  }
  return sizes;
}

const ProtectionEntry& KeyOfReplica(const RequestContext& ccx) {
  return ccx.instance.Data<ReadReplicas>().RightOf(ccx.header.actionCount);
}

Status ReportLostReplica(RequestContext& ccx) {
  ccx.journal->Message(StatusLevel::Error, U"The read replica that has the table doesn't respond.");
  return ZOLT_E_CONNECT_FAILED;
}

}  // namespace zolt
