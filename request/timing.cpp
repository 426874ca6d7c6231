#include "request/timing.h"

#include <algorithm>

#include "host/api/files.h"
#include "host/api/language.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/format.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestTag = 64;
constexpr std::size_t kLongestName = 16;

double SecondsSince(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

TimingObject::TimingObject(int processRank, TextView actionName)
    : rank(processRank), name(actionName.substr(0, kLongestName)) {}

Status TimingObject::TimingStart(TextView tag) {
  tag = tag.substr(0, kLongestTag);
  auto entry = entries.find(tag);
  if (entry == entries.end()) {
    if (entries.size() == kMostTags) return ZOLT_E_NO_MEMORY;
    entry = entries.emplace(tag, TimingEntry()).first;
  }
  entry->second.start = Clock::now();
  return {};
}

Status TimingObject::TimingCheck(TextView tag) {
  const auto found = entries.find(tag.substr(0, kLongestTag));
  if (found == entries.end()) return ZOLT_E_INVALID_ARGUMENT;
  TimingEntry& entry = found->second;
  const double seconds = SecondsSince(entry.start);
  ++entry.count;
  entry.total += seconds;
  entry.minimum = std::min(entry.minimum, seconds);
  entry.maximum = std::max(entry.maximum, seconds);
  return {};
}

void TimingObject::TimingStop() {
  ++overall.count;
  overall.total = overall.minimum = overall.maximum = SecondsSince(overall.start);
}

Text TimingObject::Lines(std::string_view pattern) const {
  Text lines = qjzFormat(
      pattern, {name, 100.0, overall.total, overall.count, overall.total, overall.minimum, overall.maximum});
  for (const auto& [tag, entry] : entries) {
    if (entry.count == 0) continue;
    lines +=
        qjzFormat(pattern, {tag, 100 / overall.total * entry.total, entry.total, entry.count,
                            entry.total / static_cast<double>(entry.count), entry.minimum, entry.maximum});
  }
  return lines;
}

void TimingObject::TimingToLog(ZoltLogRecord& record) const {
  record.event += qjzFormat("Timing=Timing On Rank %d Tag Percent TtlTime Freq AveTime MinTime MaxTime ",
                            {std::int64_t{rank}});
  record.event += Lines("%s %g %g %d %g %g %g ");
}

Status TimingObject::TimingWrite(TextView prefix) const {
  const Text heading = qjzFormat(
      "%41sTiming (in seconds) On Rank %d\n"
      "%41s------------------------------\n"
      "%64s         Percent         TtlTime         NumCall         AveTime         MinTime         "
      "MaxTime\n",
      {"", std::int64_t{rank}, "", "Tag"});
  const Text path = qjzFormat("%s_%d.zoltTiming", {prefix, std::int64_t{rank}});
  (void)RemovePath(path);  // usually there is none
  std::unique_ptr<AppendedFile> file;
  RETURN_IF_FAILED(AppendedFile::Open(path, file));
  return file->Append(
      CreateTranscoder(kWindows1252)->Encode(heading + Lines("%64s %15g %15g %15d %15g %15g %15g\n")));
}

ActionTiming::ActionTiming(RequestContext& request, TextView actionName) : ccx(request) {
  if (ccx.header.flags2 & flag2::timePhases) timing.emplace(ccx.Grid().Rank(), actionName);
}

// If this fails the log line has no times, but the request continues.
ActionTiming::~ActionTiming() {
  if (!timing) return;
  timing->TimingStop();
  (void)Attempt([&] { return timing->TimingToLog(ccx.logRecord), Status(); });
}

TimedPhase::TimedPhase(TimingObject* itsTiming, TextView itsTag) : timing(itsTiming), tag(itsTag) {
  if (timing) (void)timing->TimingStart(tag);
}

TimedPhase::~TimedPhase() {
  if (timing) (void)timing->TimingCheck(tag);
}

}  // namespace zolt
