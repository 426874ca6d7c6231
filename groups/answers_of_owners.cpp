/*
 * Puts the groups of all processes in one order at the last process of the grid, then lets that
 * process pass on answers that the others, the owners, make. For the order, each owner sends its
 * keys in one message. For the answers, the last process asks for batches of group numbers and
 * gets one reply to each batch that isn't empty. An empty batch ends an owner's loop, so each must
 * get one, even after a failure.
 */
#include "groups/answers_of_owners.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "groups/bytes.h"
#include "runtime/process/agree.h"
#include "workers/pool.h"

namespace zolt {
namespace {

constexpr int kKeys = 0, kQuestions = 1, kAnswers = 2;  // tags
constexpr std::size_t kAtOnce = 2048;                   // answers of an owner

// Makes answers, one behind the length of the other, in memory that serves again and again.
class AnswerMaker {
 public:
  AnswerMaker(WorkerPool& workers, const AnswerOfGroup& itsAnswerOf) : pool(workers), answerOf(itsAnswerOf) {}

  // What has begun is finished, whoever wants that to end. Valid until the next call.
  std::span<const std::byte> Make(std::span<const std::uint32_t> groups) {
    constexpr std::size_t kWorthAWorker = 32;  // answers
    // Fewer than 64 groups are one job. 100 groups make 100 / 32 = 3 jobs, if the pool is that
    // large, with the ranges 0 to 33, 33 to 66 and 66 to 100.
    const std::size_t jobs = std::clamp(groups.size() / kWorthAWorker, std::size_t{1}, pool.Size());
    made.resize(jobs);
    const auto make = [&](std::size_t job) {
      const std::size_t begin = job * groups.size() / jobs, end = (job + 1) * groups.size() / jobs;
      made[job] = Write(groups.subspan(begin, end - begin), std::move(made[job]));
      return Status();
    };
    // After a failure all jobs run again on this thread; Write() clears its buffer first, so
    // nothing of the earlier attempt remains.
    if (RunJobs(pool, jobs, jobs, make).Failed()) {
      for (std::size_t job = 0; job < jobs; ++job) (void)make(job);
    }
    std::vector<std::byte>& all = made.front();
    for (const std::vector<std::byte>& more : std::span(made).subspan(1)) {
      all.insert(all.end(), more.begin(), more.end());
    }
    return all;
  }

 private:
  std::vector<std::byte> Write(std::span<const std::uint32_t> groups, std::vector<std::byte> bytes) const {
    bytes.clear();
    for (const std::uint32_t group : groups) {
      // Holds the place until the length is known: an answer of 5 bytes takes 8 + 5 = 13. `place`
      // is an index because the vector may move as it grows.
      std::uint64_t length = 0;
      const std::size_t place = bytes.size();
      Append(bytes, length);
      answerOf(group, bytes);
      length = bytes.size() - place - sizeof length;
      std::memcpy(&bytes[place], &length, sizeof length);
    }
    return bytes;
  }

  WorkerPool& pool;
  const AnswerOfGroup& answerOf;
  std::vector<std::vector<std::byte>> made;  // by jobs
};

// For the process that talks to the client, until that asks for none.
Status ServeAnswers(RequestContext& ccx, const AnswerOfGroup& answerOf) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  std::array<std::uint32_t, kAtOnce> numbers;
  AnswerMaker maker(ccx.Workers(), answerOf);
  for (;;) {
    const auto groups = std::span(numbers).first(grid.Probe(general, kQuestions).bytes / sizeof numbers[0]);
    grid.Receive(std::as_writable_bytes(groups), general, kQuestions);
    if (groups.empty()) return {};
    std::span<const std::byte> answers;  // none after a failure, which the other one notices
    (void)Attempt([&] { return answers = maker.Make(groups), Status(); });
    SendWhole(grid, answers, general, kAnswers);
  }
}

// Answers of one owner, who makes the next ones meanwhile.
class Inbox {
 public:
  // The groups stay the caller's.
  void Begin(Communicator& itsGrid, int itsOwner, std::span<const std::uint32_t> groups) {
    grid = &itsGrid;
    owner = itsOwner;
    left = groups;
    Ask();
  }
  // Asks for the next batch as soon as one has come. Of 3000 groups, Begin() asks for 2048, the
  // first call for the other 952, and the 2049th call sends the empty batch. The answer lies in
  // `message`, so it is valid until the next batch is received.
  Status Next(std::span<const std::byte>& answer) {
    if (rest.empty()) {
      RETURN_IF_FAILED(Receive());
      Ask();
    }
    std::uint64_t length;
    if (!TakeValue(rest, length) || length > rest.size()) return ZOLT_E_INVALID_OPTION;
    answer = TakeBytes(rest, length);
    return {};
  }
  // Whatever has come by now.
  void End() {
    // The owner sends a reply that is due before it looks for another question, so that reply is
    // taken first. `hasEnded` prevents a second empty batch, which nobody would receive.
    if (isAsked) (void)Receive();
    left = {};
    if (!hasEnded) Ask();
  }

 private:
  void Ask() {
    const auto next = left.first(std::min(left.size(), kAtOnce));
    grid->Send(std::as_bytes(next), owner, kQuestions);
    left = left.subspan(next.size());
    isAsked = !next.empty();
    hasEnded = next.empty();
  }
  Status Receive() {
    isAsked = false;
    const Status status = ReceiveWhole(*grid, message, owner, kAnswers);
    rest = message;
    return status;
  }

  Communicator* grid = nullptr;
  int owner = 0;
  std::span<const std::uint32_t> left;  // that nobody has asked for
  bool isAsked = false, hasEnded = false;
  std::vector<std::byte> message;
  std::span<const std::byte> rest;
};

}  // namespace

Status OrderGroupsOfAll(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& mine,
                        std::vector<GroupPlace>& order) {
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  std::vector<std::byte> bytes;
  Status status;
  if (grid.Rank() != general) {
    status = Attempt([&] {
      // Saved by ascending number, because the number that a key gets at the other end comes back
      // as the group's number here.
      for (std::uint32_t group = 0; group < mine.Size(); ++group) mine.Save(group, bytes);
      return Status();
    });
    // The last process waits for a message from each owner, so a failed one sends an empty one.
    if (status.Failed()) bytes.clear();
    SendWhole(grid, bytes, general, kKeys);
    return ReconcileStatus(ccx, status);
  }
  // The index is the owner's rank and becomes `partition` in the order, by which SendFromOwners()
  // finds the owner.
  std::vector<GroupKeys> keys(static_cast<std::size_t>(general), GroupKeys(groupBy.keys));
  for (int owner = 0; owner < general; ++owner) {
    KeepFirst(status, ReceiveWhole(grid, bytes, owner, kKeys));
    KeepFirst(status, Attempt([&]() -> Status {
                for (std::span<const std::byte> rest = bytes; !rest.empty();) {
                  if (keys[static_cast<std::size_t>(owner)].Load(rest) == kNoGroup)
                    return ZOLT_E_INVALID_OPTION;
                }
                return {};
              }));
  }
  KeepFirst(status, Attempt([&] {
              std::vector<const GroupKeys*> all;
              for (const GroupKeys& its : keys) all.push_back(&its);
              order = OrderGroups(all, groupBy.orders, &ccx.Workers());
              return Status();
            }));
  return ReconcileStatus(ccx, status);
}

Status SendFromOwners(RequestContext& ccx, std::span<const GroupPlace> order, const AnswerOfGroup& answerOf) {
  Communicator& grid = ccx.Grid();
  std::vector<Inbox> owners;
  std::vector<std::vector<std::uint32_t>> numbers;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    if (grid.Rank() != grid.Size() - 1) return Status();
    owners.resize(static_cast<std::size_t>(grid.Size() - 1));
    numbers.resize(owners.size());
    // Each owner's numbers keep the overall order, so its next answer is the one wanted next. The
    // places (1, 7), (0, 2), (1, 3) give owner 0 the list 2 and owner 1 the list 7, 3.
    for (const GroupPlace group : order) numbers[group.partition].push_back(group.number);
    return Status();
  }));
  if (owners.empty()) return ServeAnswers(ccx, answerOf);
  for (std::size_t i = 0; i < owners.size(); ++i) owners[i].Begin(grid, static_cast<int>(i), numbers[i]);
  Status status;
  for (const GroupPlace group : order) {
    std::span<const std::byte> answer;
    status = owners[group.partition].Next(answer);
    if (status.Failed() || ccx.client.IsBroken()) break;
    ccx.client.Write(answer);
  }
  // Needed after a break, too, since each owner serves until its empty batch comes.
  for (Inbox& owner : owners) owner.End();
  return status;
}

}  // namespace zolt
