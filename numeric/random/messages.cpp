/*
 * Decides whether a message reaches the host's journal, and at which level. The level is settled
 * first, because the threshold and the choice of the limit depend on it. Only a message that
 * passes both tests is reported.
 */
#include "numeric/random/messages.h"

#include <algorithm>
#include <span>

#include "runtime/process/named_values.h"

using zolt::StatusLevel;

namespace {

// The first two levels are above all messages, so they suppress them.
constexpr zolt::Keyword kThresholds[] = {
    {U"NO", 9},       {U"NONE", 9}, {U"ERROR", 4}, {U"ERRORS", 4}, {U"WARN", 3}, {U"WARNING", 3},
    {U"WARNINGS", 3}, {U"NOTE", 2}, {U"NOTES", 2}, {U"YES", 2},    {U"INFO", 1}, {U"ALL", 0},
};
constexpr auto kLevels = std::span(kThresholds).subspan(2);

StatusLevel LevelOption(zolt::TextView name, StatusLevel fallback, std::span<const zolt::Keyword> words) {
  return static_cast<StatusLevel>(zolt::qjnrlook(name, static_cast<int>(fallback), words));
}

}  // namespace

std::int32_t zrngmsg(StatusLevel level, zolt::Status status, zolt::MessageArguments arguments) {
  if (Exported_QJHandle == nullptr) return 0;
  // Callers pass Trace or less to let an option choose the level. The words that suppress messages
  // aren't levels, so kLevels leaves them out.
  if (level <= StatusLevel::Trace) level = LevelOption(U"OSENV.ULB_RNG_SEVERITY", level, kLevels);
  if (level < LevelOption(U"OSENV.ULB_RNG_MESSAGES", StatusLevel::Error, kThresholds)) return 0;
  // A lower level can pass, for example with the threshold ALL; it is reported as a note.
  level = std::max(level, StatusLevel::Note);
  const auto* limit = level == StatusLevel::Note ? U"OSENV.ULB_RNG_NOTE_LIMIT" : U"OSENV.ULB_RNG_ERROR_LIMIT";
  if (zolt::qjnrlimit(limit, 100) < 0) return 0;
  (void)Exported_QJHandle->Journal().Report(level, status, arguments);  // it returns its argument
  return 0;
}
