#include "request/children.h"

#include <algorithm>
#include <numeric>

#include "request/request.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {

Children::Visit::Visit(Children& family, std::size_t itsRank, Keys itsKeys)
    : keys(itsKeys), children(family), rank(itsRank) {}

Children::Visit::~Visit() {
  const std::lock_guard guard(children.lock);
  --children.all[rank].requests;
}

void Children::Meet(std::vector<Child> children) {
  const std::lock_guard guard(lock);
  all = std::move(children);
  areThere = true;
}

const ProtectionEntry& Children::RightOf(std::int32_t rank) const {
  const bool isChild = areThere && rank >= 0 && std::cmp_less(rank, all.size());
  return isChild ? all[static_cast<std::size_t>(rank)].right
                 : server.protection[InstanceState::kAdministration];
}

std::vector<char> Children::Choose(std::int32_t count) const {
  const std::lock_guard guard(lock);
  std::vector<std::size_t> ranks(all.size());
  std::iota(ranks.begin(), ranks.end(), std::size_t{0});
  std::erase_if(ranks, [this](std::size_t rank) { return all[rank].isLost; });
  std::ranges::stable_sort(ranks, {}, [this](std::size_t rank) { return all[rank].bytes; });
  std::vector<char> chosen(all.size());
  for (std::size_t i = 0; i < ranks.size() && std::cmp_less(i, count); ++i) chosen[ranks[i]] = 1;
  return chosen;
}

void Children::Add(const SharedTable& table, std::int64_t bytes, std::vector<Keys> keys,
                   const std::shared_ptr<const void>& maker) {
  const std::lock_guard guard(lock);
  std::erase_if(copies, [&](Copies& other) {
    const bool isEarlier = other.life.lock() == table->life;
    if (isEarlier) Forget(other);
    return isEarlier;
  });
  for (std::size_t rank = 0; rank < keys.size(); ++rank) {
    if (keys[rank][0] != 0 && bytes != kNotMeasured) all[rank].bytes += bytes;
  }
  copies.push_back({table, table->life, table->name, bytes, std::move(keys), maker});
}

void Children::Move(const ServerTable& earlier, const SharedTable& next) {
  const std::lock_guard guard(lock);
  for (Copies& each : copies) {
    if (each.table.lock().get() == &earlier) each.table = next;
  }
}

Children::Known Children::Knows(const ServerTable& table) const {
  const std::lock_guard guard(lock);
  for (const Copies& each : copies) {
    if (each.life.lock() == table.life) {
      const bool isNow = each.table.lock().get() == &table || !each.maker.expired();
      return isNow ? Known::Now : Known::Earlier;
    }
  }
  return Known::Never;
}

std::unique_ptr<Children::Visit> Children::Find(const ServerTable& table) {
  const std::lock_guard guard(lock);
  const auto found =
      std::ranges::find_if(copies, [&](const Copies& each) { return each.table.lock().get() == &table; });
  if (found == copies.end()) return nullptr;
  std::size_t best = all.size();
  for (std::size_t rank = 0; rank < found->keys.size(); ++rank) {
    const bool answers = found->keys[rank][0] != 0 && !all[rank].isLost;
    if (answers && (best == all.size() || all[rank].requests < all[best].requests)) best = rank;
  }
  if (best == all.size()) return nullptr;
  auto visit = std::make_unique<Visit>(*this, best, found->keys[best]);
  ++all[best].requests;
  return visit;
}

void Children::Lose(std::size_t rank) {
  const std::lock_guard guard(lock);
  all[rank].isLost = true;
}

std::vector<std::string> Children::NotMeasured(std::size_t rank) const {
  const std::lock_guard guard(lock);
  std::vector<std::string> names;
  for (const Copies& each : copies) {
    if (each.bytes == kNotMeasured && !each.keys.empty() && each.keys[rank][0] != 0)
      names.push_back(each.name);
  }
  return names;
}

void Children::Measure(std::size_t rank, std::string_view table, std::int64_t bytes) {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(copies, table, &Copies::name);
  if (found == copies.end() || found->bytes != kNotMeasured) return;
  found->bytes = bytes;
  all[rank].bytes += bytes;
}

void Children::Forget(Copies& gone) {
  for (std::size_t rank = 0; rank < gone.keys.size(); ++rank) {
    const Keys& keys = gone.keys[rank];
    Child& child = all[rank];
    if (keys[0] == 0) continue;
    if (gone.bytes != kNotMeasured) child.bytes -= gone.bytes;
    if (!child.isLost) old.push_back({child.host, child.port, gone.name, keys[1]});
  }
  gone.keys.clear();
}

std::vector<Children::OldCopy> Children::TakeOld() {
  std::vector<SharedTable> held;      // may be the last to hold one: its rows go when nobody waits
  const std::lock_guard guard(lock);  // or others might add copies of tables that aren't among these
  held = server.Kept<LoadedTables>().list.All();
  for (Copies& each : copies) {
    // Whoever still reads an old state keeps it alive, but nobody finds it.
    if (std::ranges::count(held, each.table.lock()) == 0) Forget(each);
  }
  std::erase_if(copies, [](const Copies& each) { return each.life.expired(); });
  return std::exchange(old, {});
}

std::vector<Children::Share> Children::Shares() const {
  const std::lock_guard guard(lock);
  std::vector<Share> shares;
  for (const Copies& each : copies) {
    for (std::size_t rank = 0; rank < each.keys.size(); ++rank) {
      if (each.keys[rank][0] == 0 || all[rank].isLost) continue;
      Share& share = shares.emplace_back();
      FillField(share.table, each.name);
      share.bytes = std::max(each.bytes, std::int64_t{0});
      share.rank = static_cast<std::int32_t>(rank);
    }
  }
  return shares;
}

const ProtectionEntry& KeyOfChild(const RequestContext& ccx) {
  return ccx.instance.Kept<Children>().RightOf(ccx.header.actionCount);
}

Status ReportLost(RequestContext& ccx) {
  ccx.journal->Message(StatusLevel::Error, U"The child server that had the table doesn't answer any more.");
  return ZOLT_E_CONNECT_FAILED;
}

}  // namespace zolt
