// The answer to a request for parallel coordinates, as other modules keep it: each array is a block of a
// pool.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"

struct QJPLIM_PARALLELCOORDINATES_map {
  std::int32_t columns;
  std::int32_t bins;
  std::int64_t lines;
  std::int32_t* places;  // line by line, one for each column
  double* minima;        // of the columns
  double* maxima;
  std::int32_t hasLineRows;
  std::int64_t* lineRows;
  std::int64_t reserved[2];
  std::int64_t leastRows;  // or how many levels and bins all columns have, when their rows were asked for
  std::int64_t mostRows;
  std::int32_t hasLevelRows;
  std::int64_t* levelRows;          // `bins` for each column, or as many as it has
  std::int64_t* smallestLevelRows;  // of the columns
  std::int64_t* largestLevelRows;
  std::int32_t mostLines;
  std::int32_t* widths;  // of the columns' levels, in bytes
  std::int32_t* types;
  std::int32_t* levelCounts;
  char** levels;
};
static_assert(sizeof(QJPLIM_PARALLELCOORDINATES_map) == 160);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES_map, levelRows) == 96);
static_assert(offsetof(QJPLIM_PARALLELCOORDINATES_map, levels) == 152);

// Puts a copy with arrays of its own into the place of `target`, which is freed; nothing for an answer
// without lines. Both return a status.
ZOLT_EXPORT std::uint32_t CopyParallelCoordinates(zolt::QJPool* pool,
                                                  const QJPLIM_PARALLELCOORDINATES_map* source,
                                                  QJPLIM_PARALLELCOORDINATES_map** target);
ZOLT_EXPORT std::uint32_t FreeParallelCoordinates(zolt::QJPool* pool,
                                                  QJPLIM_PARALLELCOORDINATES_map** answer);
