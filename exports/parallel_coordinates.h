// The result of a request for parallel coordinates in the form that other modules use: each array is
// allocated separately in a pool.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"

struct QJPLIM_PARALLELCOORDINATES_map {
  std::int32_t columns;
  std::int32_t bins;
  std::int64_t lines;
  std::int32_t* places;  // for each line, one per column
  double* minima;        // of the columns
  double* maxima;
  std::int32_t hasLineRows;
  std::int64_t* lineRows;
  std::int64_t reserved[2];
  // Or the total number of levels and bins of all columns, if their rows were requested.
  std::int64_t leastRows;
  std::int64_t mostRows;
  std::int32_t hasLevelRows;
  std::int64_t* levelRows;          // for each column as many as it has, or `bins`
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

// Replaces `target` by a copy with its own arrays. The old object is freed. A result without lines isn't
// copied. Both functions return a status.
ZOLT_EXPORT std::uint32_t CopyParallelCoordinates(zolt::QJPool* pool,
                                                  const QJPLIM_PARALLELCOORDINATES_map* source,
                                                  QJPLIM_PARALLELCOORDINATES_map** target);
ZOLT_EXPORT std::uint32_t FreeParallelCoordinates(zolt::QJPool* pool,
                                                  QJPLIM_PARALLELCOORDINATES_map** answer);
