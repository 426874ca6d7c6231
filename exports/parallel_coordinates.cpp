#include "exports/parallel_coordinates.h"

#include "exports/strings.h"
#include "host/api/status.h"

using Answer = QJPLIM_PARALLELCOORDINATES_map;

namespace {

std::int64_t LevelRowsOf(const Answer& answer) {
  std::int64_t all = 0;
  for (std::int32_t i = 0; answer.levelCounts && i < answer.columns; ++i) {
    all += answer.levelCounts[i] > 0 ? answer.levelCounts[i] : answer.bins;
  }
  return answer.leastRows == all ? all
                                 : std::int64_t{answer.bins} * answer.columns;  // as older servers answer
}

// Calls `step(array, count)` for each array of the answer. Those of the levels hang on the last one.
template <typename Step>
void ForEachArray(Answer& answer, Step step) {
  const std::int64_t columns = answer.columns, levelRows = LevelRowsOf(answer);
  step(answer.places, answer.lines * columns);
  step(answer.lineRows, answer.lines);
  step(answer.levelRows, levelRows);
  for (auto** const array : {&answer.minima, &answer.maxima}) step(*array, columns);
  for (auto** const array : {&answer.smallestLevelRows, &answer.largestLevelRows}) step(*array, columns);
  for (auto** const array : {&answer.widths, &answer.types, &answer.levelCounts}) step(*array, columns);
  step(answer.levels, columns);
}

std::int64_t LevelBytes(const Answer& answer, std::int32_t column) {
  const bool isKnown = answer.levelCounts && answer.widths;
  return isKnown ? std::int64_t{answer.levelCounts[column]} * answer.widths[column] : 0;
}

// Null for nothing, and when the memory runs out.
template <typename Element>
Element* Copy(zolt::QJPool* pool, const Element* array, std::int64_t count) {
  const std::int64_t bytes = count * std::int64_t{sizeof(Element)};
  return bytes > 0 ? static_cast<Element*>(skMemDup(array, bytes, pool)) : nullptr;
}

template <typename Element>
void Free(zolt::QJPool* pool, Element* array, std::int64_t count) {
  if (array) pool->deallocate(array, static_cast<std::size_t>(count) * sizeof(Element));
}

}  // namespace

std::uint32_t CopyParallelCoordinates(zolt::QJPool* pool, const Answer* source, Answer** target) {
  if (!source) return 0;
  const std::uint32_t freed = FreeParallelCoordinates(pool, target);
  if (freed != 0 || source->lines == 0) return freed;
  Answer* copy = Copy(pool, source, 1);
  if (!copy) return zolt::ZOLT_E_NO_MEMORY.Code();
  if (!copy->hasLineRows) copy->lineRows = nullptr;
  if (!copy->hasLevelRows) copy->levelRows = copy->smallestLevelRows = copy->largestLevelRows = nullptr;
  bool isWhole = true;
  const auto replace = [&](auto*& array, std::int64_t count) {
    const bool hasAny = array && count > 0;
    array = Copy(pool, array, count);
    isWhole = isWhole && (array || !hasAny);
  };
  ForEachArray(*copy, replace);
  for (std::int32_t i = 0; copy->levels && i < copy->columns; ++i)
    replace(copy->levels[i], LevelBytes(*copy, i));
  if (!isWhole) FreeParallelCoordinates(pool, &copy);
  *target = copy;
  return isWhole ? 0 : zolt::ZOLT_E_NO_MEMORY.Code();
}

std::uint32_t FreeParallelCoordinates(zolt::QJPool* pool, Answer** answer) {
  if (!pool) return zolt::ZOLT_E_INVALID_ARGUMENT.Code();
  if (!answer || !*answer) return 0;
  Answer& old = **answer;
  for (std::int32_t i = 0; old.levels && i < old.columns; ++i) Free(pool, old.levels[i], LevelBytes(old, i));
  ForEachArray(old, [pool](auto* array, std::int64_t count) { Free(pool, array, count); });
  Free(pool, *answer, 1);
  *answer = nullptr;
  return 0;
}
