/*
 * Makes deep copies of a parallel coordinates result in a pool and frees them again. Both
 * directions go through ForEachArray, which pairs each array with its element count, because the
 * pool needs the size again when memory is returned. The data of the single levels hangs one step
 * deeper and is handled per column: after the arrays when copying, before them when freeing.
 */
#include "exports/parallel_coordinates.h"

#include "exports/strings.h"
#include "host/api/status.h"

using Result = QJPLIM_PARALLELCOORDINATES_map;

namespace {

std::int64_t LevelRowCount(const Result& result) {
  std::int64_t all = 0;
  for (std::int32_t i = 0; result.levelCounts && i < result.columns; ++i) {
    // A column without a positive count takes `bins` rows. With 10 bins and counts 3 and 0 the sum
    // is 13; if `leastRows` is not 13, the result is 10 * 2 = 20.
    all += result.levelCounts[i] > 0 ? result.levelCounts[i] : result.bins;
  }
  // Results of older servers have the same number of bins for each column.
  return result.leastRows == all ? all : std::int64_t{result.bins} * result.columns;
}

// Calls `step(array, count)` for each array of the result. The levels come last, since they depend on the
// other arrays.
template <typename Step>
void ForEachArray(Result& result, Step step) {
  // Computed before the first step, because the steps replace or free `levelCounts`, from which
  // the number is derived.
  const std::int64_t columns = result.columns, levelRows = LevelRowCount(result);
  step(result.places, result.lines * columns);
  step(result.lineRows, result.lines);
  step(result.levelRows, levelRows);
  for (auto** const array : {&result.minima, &result.maxima}) step(*array, columns);
  for (auto** const array : {&result.smallestLevelRows, &result.largestLevelRows}) step(*array, columns);
  for (auto** const array : {&result.widths, &result.types, &result.levelCounts}) step(*array, columns);
  step(result.levels, columns);
}

std::int64_t LevelBytes(const Result& result, std::int32_t column) {
  const bool isKnown = result.levelCounts && result.widths;
  return isKnown ? std::int64_t{result.levelCounts[column]} * result.widths[column] : 0;
}

// Null for an empty array, and if there is no memory.
template <typename Element>
Element* Copy(zolt::QJPool* pool, const Element* array, std::int64_t count) {
  const std::int64_t bytes = count * std::int64_t{sizeof(Element)};
  return bytes > 0 ? static_cast<Element*>(skMemDup(array, bytes, pool)) : nullptr;
}

template <typename Element>
void Free(zolt::QJPool* pool, Element* array, std::int64_t count) {
  // Skipping null lets a partly built copy be freed too.
  if (array) pool->deallocate(array, static_cast<std::size_t>(count) * sizeof(Element));
}

}  // namespace

std::uint32_t CopyParallelCoordinates(zolt::QJPool* pool, const Result* source, Result** target) {
  if (!source) return 0;
  // The old target is freed before the source is read, so the two must not be the same record. The
  // target must be null or hold a result from this pool.
  const std::uint32_t freed = FreeParallelCoordinates(pool, target);
  if (freed != 0 || source->lines == 0) return freed;
  Result* copy = Copy(pool, source, 1);
  if (!copy) return zolt::ZOLT_E_NO_MEMORY.Code();
  // Without its flag an array is not copied. The pointers are cleared in the copy, and the source
  // stays as it is.
  if (!copy->hasLineRows) copy->lineRows = nullptr;
  if (!copy->hasLevelRows) copy->levelRows = copy->smallestLevelRows = copy->largestLevelRows = nullptr;
  bool isWhole = true;
  // Overwrites the pointer even if memory runs out, so that the copy doesn't keep an array of the
  // source and free it later. A null counts as a failure only if there was something to copy.
  const auto replace = [&](auto*& array, std::int64_t count) {
    const bool hasAny = array && count > 0;
    array = Copy(pool, array, count);
    isWhole = isWhole && (array || !hasAny);
  };
  ForEachArray(*copy, replace);
  // Until this loop the copied `levels` still points to the data of the source.
  for (std::int32_t i = 0; copy->levels && i < copy->columns; ++i)
    replace(copy->levels[i], LevelBytes(*copy, i));
  // Also sets `copy` to null, so the target is null after a failure.
  if (!isWhole) FreeParallelCoordinates(pool, &copy);
  *target = copy;
  return isWhole ? 0 : zolt::ZOLT_E_NO_MEMORY.Code();
}

std::uint32_t FreeParallelCoordinates(zolt::QJPool* pool, Result** result) {
  if (!pool) return zolt::ZOLT_E_INVALID_ARGUMENT.Code();
  if (!result || !*result) return 0;
  Result& old = **result;
  // Must come first, as it needs `levels`, `levelCounts` and `widths`, which the next step frees.
  for (std::int32_t i = 0; old.levels && i < old.columns; ++i) Free(pool, old.levels[i], LevelBytes(old, i));
  ForEachArray(old, [pool](auto* array, std::int64_t count) { Free(pool, array, count); });
  Free(pool, *result, 1);
  *result = nullptr;
  return 0;
}
