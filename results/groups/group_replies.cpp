/*
 * Turns finished groups into a client's reply: it checks the requested sort names, orders the
 * groups, cuts them to the result limit, announces the key names and streams the serialized
 * records. CheckOrderBySpec has to succeed before ChooseGroups, because the ranking takes a name
 * that is no statistic to be a key. Records are made in batches by the pool while the batch before
 * goes out, so about two batches are in memory and the order of the groups is kept.
 */
#include "results/groups/group_replies.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "request/body.h"
#include "request/flags.h"
#include "runtime/text/strings.h"
#include "threads/pool.h"

namespace zolt {
namespace {

std::vector<double> RankBy(TextView name, std::int32_t aggregator, KeyOrder keyOrder,
                           const std::vector<const GroupKeys*>& partitions, const GroupBy& groupBy,
                           const std::vector<const qjVar*>& columns, const GroupStatistic& statistic,
                           const std::vector<GroupPlace>& groups) {
  const auto column =
      std::ranges::find_if(columns, [&](const qjVar* var) { return IsSameName(var->name, name); });
  const auto key = std::ranges::find_if(
      groupBy.columns, [&](const FormattedColumn& var) { return IsSameName(var.column->name, name); });
  const bool isKey = key != groupBy.columns.end() && keyOrder.isBeforeStatistics;
  // A statistic wins unless the key takes precedence. With no match at all, `key` would be the end
  // and the place passed to RankGroups out of range, so the name must have passed
  // CheckOrderBySpec.
  if (column != columns.end() && !isKey) {
    std::vector<double> values;
    const auto place = static_cast<std::size_t>(column - columns.begin());
    for (const GroupPlace group : groups) values.push_back(statistic(group, place, aggregator));
    return values;
  }
  const LevelOrder order{.byValue = !keyOrder.byText, .collator = groupBy.collator.get()};
  return RankGroups(partitions, groups, static_cast<std::size_t>(key - groupBy.columns.begin()), order);
}

}  // namespace

Status CheckOrderBySpec(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                        const std::vector<FormattedColumn>& keys) {
  const std::vector<Text>& names = ccx.body.orderBy.names;
  if (names.empty()) return {};
  NameSet known;
  for (const qjVar* column : columns) known.insert(column->name);
  for (const FormattedColumn& key : keys) known.insert(key.column->name);
  const auto unknown =
      std::ranges::find_if_not(names, [&](const Text& name) { return known.contains(name); });
  return unknown == names.end() ? Status() : ccx.journal->Report(ZOLT_E_ORDER_BY_NAME, {TextView(*unknown)});
}

std::vector<GroupPlace> ChooseGroups(RequestContext& ccx, const std::vector<const GroupKeys*>& partitions,
                                     const GroupBy& groupBy, const std::vector<const qjVar*>& columns,
                                     KeyOrder keyOrder, const GroupStatistic& statistic) {
  std::vector<GroupPlace> groups = OrderGroups(partitions, groupBy.orders, &ccx.Threads());
  const OrderBy& wanted = ccx.body.orderBy;
  std::vector<GroupRanking> rankings;
  for (std::size_t i = 0; i < wanted.names.size(); ++i) {
    rankings.push_back({RankBy(wanted.names[i], wanted.aggregators[i], keyOrder, partitions, groupBy, columns,
                               statistic, groups),
                        wanted.directions[i] != 0});
  }
  const std::int32_t limit = ccx.header.resultLimit;
  // A limit of zero or less keeps all groups. One above their number is capped below, since resize
  // would otherwise append empty places.
  const std::size_t most = limit > 0 ? static_cast<std::size_t>(limit) : groups.size();
  // The rankings are in the order that `groups` had when they were built, so sorting waits until
  // the last one is complete.
  if (!rankings.empty()) SortGroups(groups, rankings, most);
  groups.resize(std::min(most, groups.size()));
  return groups;
}

void SendGroupByVarNames(RequestContext& ccx, const GroupBy& groupBy) {
  Text names;
  for (const FormattedColumn& column : groupBy.columns) (names += column.column->name) += U'\0';
  // The client gets the count, then the number of characters with the terminators: for `year` and
  // `id` that is 2, then 8. Without keys it gets just the 0.
  ccx.client.Write(static_cast<std::int32_t>(groupBy.columns.size()));
  if (groupBy.columns.empty()) return;
  ccx.client.Write(static_cast<std::int32_t>(names.size()));
  ccx.client.WriteText(names);
}

bool AnnounceKeys(RequestContext& ccx, const GroupBy& groupBy) {
  const bool isExpected = ccx.header.flags2 & flag2::groupBySpecification && ClientLevel(ccx) >= 2;
  if (isExpected) SendGroupByVarNames(ccx, groupBy);
  return isExpected;
}

void SendRecords(RequestContext& ccx, std::size_t groups, std::size_t recordsOfGroup,
                 const SerializeGroups& recordsOf) {
  constexpr std::size_t kJobs = 16;  // jobs at a time
  // A job covers about 512 records. With one record a group that is 512 groups, and 8192 in a
  // batch; with 1000 records the division gives 0 and a job takes one group.
  const std::size_t groupsOfAJob = std::max(512 / std::max<std::size_t>(recordsOfGroup, 1), std::size_t{1});
  std::vector<std::vector<std::byte>> ready;  // sent while the next batch is serialized
  const auto send = [&] {
    // The exchange empties `ready`, so the second call after a failed run finds nothing that was
    // already taken for sending.
    for (const std::vector<std::byte>& records : std::exchange(ready, {})) ccx.client.Write(records);
  };
  for (std::size_t begin = 0, end; begin < groups && !ccx.client.IsBroken(); begin = end) {
    end = std::min(begin + kJobs * groupsOfAJob, groups);
    std::vector<std::vector<std::byte>> next((end - begin + groupsOfAJob - 1) / groupsOfAJob);
    const auto make = [&](std::size_t job) {
      const std::size_t first = begin + job * groupsOfAJob;
      next[job] = recordsOf(first, std::min(first + groupsOfAJob, end));
    };
    // Threads draw job numbers from this counter, but store the records by job, so the order sent
    // doesn't depend on who finishes first.
    std::atomic<std::size_t> job = 0;
    // Leave a processor to a client on the same machine.
    const std::size_t threads = std::min(next.size(), ccx.Threads().Size() / 2 + 1);
    const Status status = ccx.Threads().Run(threads, [&](PoolThread& thread) {
      if (thread.Index() == 0) send();
      for (std::size_t i; (i = job++) < next.size() && !thread.MustStop();) make(i);
      return Status();
    });
    if (status.Failed()) {  // a reply that has begun is completed if the client still reads it
      send();
      // Some jobs may have been skipped, so this thread makes the whole batch again.
      for (std::size_t i = 0; i < next.size(); ++i) make(i);
    }
    ready = std::move(next);
  }
  send();
}

void SendRecords(RequestContext& ccx, const GroupBy& groupBy, std::size_t groups, std::size_t recordsOfGroup,
                 const SerializeGroups& recordsOf) {
  constexpr std::size_t kUsualRecord = 512;  // bytes at most
  std::size_t bytes = kUsualRecord;
  for (const KeyColumn& key : groupBy.keys) bytes += key.width;
  // The factor is at least 1. Keys that are 600 bytes wide give 1112 / 512 = 2, so a job takes
  // half as many groups.
  SendRecords(ccx, groups, recordsOfGroup * (bytes / kUsualRecord), recordsOf);
}

std::string KeyForClient(const GroupKeys& keys, std::uint32_t group) {
  std::string key;
  for (std::size_t i = 0; i < keys.ColumnCount(); ++i) {
    const std::string_view text = keys.Text(group, i);
    key += text;
    // The subtraction is unsigned, so a text must not be longer than its column. A text of 3 bytes
    // in a width of 5 gets two blanks before its NUL.
    if (keys.Column(i).Key().KeepsLengths()) key.append(keys.Column(i).Width() - text.size(), ' ');
    key += '\0';
  }
  return key;
}

}  // namespace zolt
