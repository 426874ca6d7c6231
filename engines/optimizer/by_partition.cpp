/*
 * Searches an optimum in each partition and reports the results in the order of the partitions.
 * With three or more processes and no program log, every process but the last searches its own
 * partitions alone and sends each outcome to the last one, the coordinator, which holds back
 * results until those of all earlier partitions are reported. Each outcome is answered by one
 * reply that says whether to continue, and both sides count these messages, so their numbers must
 * match. Otherwise all processes search one partition after another together.
 */
#include "engines/optimizer/by_partition.h"

#include <algorithm>
#include <map>
#include <utility>

#include "groups/serialization.h"
#include "request/single_process_context.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

constexpr int kFoundTag = 0, kContinueTag = 1;
// Number of partitions that a process may search before the coordinator has confirmed the first.
constexpr std::size_t kAhead = 8;

// The result of the search in one partition.
struct Outcome {
  Status status{};
  Text message{};  // error message
  std::optional<Optimum> found{};
};

// The order of the fields must match Load. Nothing after the message stands for no optimum, and
// the start points come last because they are written without a count and extend to the end of the
// bytes.
void Save(const Outcome& outcome, std::vector<std::byte>& bytes) {
  Append(bytes, outcome.status.Code());
  Append(bytes, std::vector(outcome.message.begin(), outcome.message.end()));
  if (!outcome.found) return;
  const Optimum& found = *outcome.found;
  Append(bytes, found.estimates);
  Append(bytes, found.covariance);
  Append(bytes, found.steps);
  Append(bytes, found.end);
  Append(bytes, found.value);
  Append(bytes, found.rows);
  Append(bytes, std::vector<char>(found.isActive.begin(), found.isActive.end()));
  for (const Optimum::Start& start : found.starts) {
    Append(bytes, start.x);
    Append(bytes, start.value);
  }
}

Outcome Load(std::span<const std::byte> bytes) {
  Outcome outcome;
  std::uint32_t code;
  std::vector<QJChar> message;
  bool isWhole = TakeValue(bytes, code) && TakeValue(bytes, message);
  if (isWhole) outcome.status = Status(code);
  outcome.message.assign(message.begin(), message.end());
  if (isWhole && !bytes.empty()) {
    Optimum& found = outcome.found.emplace();
    std::vector<char> isActive;
    isWhole = TakeValue(bytes, found.estimates) && TakeValue(bytes, found.covariance) &&
              TakeValue(bytes, found.steps) && TakeValue(bytes, found.end) && TakeValue(bytes, found.value) &&
              TakeValue(bytes, found.rows) && TakeValue(bytes, isActive);
    found.isActive.assign(isActive.begin(), isActive.end());
    while (isWhole && !bytes.empty()) {
      Optimum::Start& start = found.starts.emplace_back();
      isWhole = TakeValue(bytes, start.x) && TakeValue(bytes, start.value);
    }
  }
  // A message that ends too early gives an error without any of the values read so far.
  if (!isWhole) outcome = {ZOLT_E_INVALID_OPTION, {}, {}};
  return outcome;
}

Status FindOptimum(RequestContext& ccx, const OptimizationPlan& plan, ObjectiveRows& rows,
                   const std::string& key, std::optional<Optimum>& found) {
  VisibleTable visible = ccx.visible;
  visible.file = RowsOf(visible.table->partitions->Find(key), *visible.table->file);
  visible.partitionKey = key;
  RETURN_IF_FAILED(rows.Find(visible));
  const Status status = FindOptimum(ccx, plan, rows, found);
  return status == ZOLT_E_NO_START_POINT ? Status() : status;  // other partitions may have a start point
}

Outcome SearchPartition(RequestContext& ccx, const OptimizationPlan& plan, ObjectiveRows& rows,
                        const std::string& key) {
  Outcome outcome;
  outcome.status = Attempt([&] { return FindOptimum(ccx, plan, rows, key, outcome.found); });
  // The text travels with the outcome, because the coordinator adds it to its own journal only
  // when the partition's turn comes.
  if (outcome.status.Failed() && ccx.journal->HasMessages())
    outcome.message = ccx.journal->Lines().front().text;
  return outcome;
}

// Searches partition by partition with all processes, if there are no others to distribute them to or if the
// client reads the program's output.
Status SearchTogether(RequestContext& ccx, const OptimizationPlan& plan,
                      std::span<const OwnedPartition> partitions, const ReportOptimum& report) {
  ObjectiveRows rows(ccx, plan.objective);
  for (std::size_t i = 0; i < partitions.size(); ++i) {
    std::optional<Optimum> found;
    RETURN_IF_FAILED(FindOptimum(ccx, plan, rows, partitions[i].key, found));
    // `found` is filled only on the last process, so the others report an empty optimum here.
    RETURN_IF_FAILED(report(i, found));
  }
  return {};
}

// Searches the partitions of this process. Sends each result to the coordinator, which replies whether to
// continue.
void SearchOwnPartitions(RequestContext& ccx, const OptimizationPlan& plan,
                         std::span<const std::string> keys) {
  Communicator& grid = ccx.Grid();
  const int coordinator = grid.Size() - 1;
  const auto receiveReply = [&] {
    char continues;
    grid.Receive(std::as_writable_bytes(std::span(&continues, 1)), coordinator, kContinueTag);
    return continues != 0;
  };
  std::unique_ptr<RequestContext> singleProcess;
  std::optional<ObjectiveRows> rows;
  // If the preparation fails, the loop still sends this status for its partitions, since the
  // coordinator counts on a message for each until it refuses to continue.
  const Status begun = Attempt([&] {
    singleProcess = MakeSingleProcessContext(ccx);
    rows.emplace(*singleProcess, plan.objective);
    return Status();
  });
  std::size_t sent = 0, confirmed = 0;
  for (bool continues = true; sent < keys.size(); ++sent) {
    // Reads the reply to the first result before the ninth search, the reply to the second before
    // the tenth, and so on, so at most eight results are unanswered.
    if (sent >= kAhead) continues = receiveReply(), ++confirmed;
    if (!continues) break;
    const Outcome outcome =
        begun.Ok() ? SearchPartition(*singleProcess, plan, *rows, keys[sent]) : Outcome{begun, {}, {}};
    std::vector<std::byte> bytes;
    const Status saved = Attempt([&] { return Save(outcome, bytes), Status(); });
    if (saved.Failed()) bytes.clear();  // an empty message means that memory ran out
    SendWhole(grid, bytes, coordinator, kFoundTag);
  }
  // Takes the replies that are still due, since the coordinator answers every result, even after a
  // stop.
  for (; confirmed < sent; ++confirmed) (void)receiveReply();
}

// What the coordinator knows about the search of another process.
struct ProcessProgress {
  std::vector<std::size_t> partitions;  // in their order
  std::size_t received = 0, last;       // number received, and number expected
};

}  // namespace

Status FindOptima(RequestContext& ccx, const OptimizationPlan& plan,
                  std::span<const OwnedPartition> partitions, const ReportOptimum& report) {
  Communicator& grid = ccx.Grid();
  if (grid.Size() < 3 || ccx.programLog) return SearchTogether(ccx, plan, partitions, report);
  std::vector<ProcessProgress> progress(static_cast<std::size_t>(grid.Size()));
  std::vector<std::string> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (std::size_t i = 0; i < partitions.size(); ++i) {
      progress[static_cast<std::size_t>(partitions[i].owner)].partitions.push_back(i);
      if (partitions[i].owner == grid.Rank()) mine.push_back(partitions[i].key);
    }
    for (ProcessProgress& each : progress) each.last = each.partitions.size();
    return Status();
  }));
  if (!IsLast(ccx)) {
    SearchOwnPartitions(ccx, plan, mine);
    // Joins the agreement that ends the coordinator's part. Failed searches have already been sent
    // as outcomes, so there is nothing to add here.
    return Agreed(ccx, [] { return Status(); });
  }
  Status status;
  std::map<std::size_t, Outcome> pending;  // results that wait for those of earlier partitions
  std::size_t next = 0;
  const auto isDone = [](const ProcessProgress& each) { return each.received == each.last; };
  std::vector<std::byte> bytes;
  while (!std::ranges::all_of(progress, isDone)) {
    const int from = grid.Probe(Communicator::kAnySource, kFoundTag).source;
    ProcessProgress& sender = progress[static_cast<std::size_t>(from)];
    KeepFirst(status, ReceiveWhole(grid, bytes, from, kFoundTag));
    // The message names no partition. A process sends its results in the order of its partitions,
    // so the number received identifies it: if it owns 0, 2 and 5, its second message is about
    // partition 2.
    const std::size_t partition = sender.partitions[sender.received++];
    KeepFirst(status, Attempt([&]() -> Status {
                pending.emplace(partition, bytes.empty() ? Outcome{ZOLT_E_NO_MEMORY, {}, {}} : Load(bytes));
                // If the result of partition 2 arrives while `next` is 1, it stays in `pending`,
                // and both are reported once that of 1 is there.
                for (; status.Ok() && !pending.empty() && pending.begin()->first == next; ++next) {
                  const Outcome outcome = std::move(pending.extract(pending.begin()).mapped());
                  if (!outcome.message.empty()) ccx.journal->Message(StatusLevel::Error, outcome.message);
                  RETURN_IF_FAILED(outcome.status);
                  RETURN_IF_FAILED(report(next, outcome.found));
                }
                return CheckForInterrupt(ccx);
              }));
    const char continues = status.Ok();
    grid.Send(std::as_bytes(std::span(&continues, 1)), from, kContinueTag);
    // The sender reads this reply only after seven more results, so those must still be received.
    // If its third result gets the first refusal, it stops after ten: 3 - 1 + 8. Later refusals
    // give larger numbers, which the minimum ignores, and a sender with fewer partitions keeps its
    // own number.
    if (!continues) sender.last = std::min(sender.last, sender.received - 1 + kAhead);
  }
  return Agreed(ccx, [&] { return status; });
}

}  // namespace zolt
