// Data cubes, as clients describe them. A cube has a cell for each combination of members of its dimensions,
// and in each cell a value for each measure, series and period. The cells are stored in files on the machines
// of a grid: each file contains all cells, but only some of the periods.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "host/api/folder.h"
#include "request/client_link.h"
#include "request/records.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
struct CubeRecord {
  Slot unused;
  std::int32_t dimensionCount;
  std::int32_t unused1;
  std::int32_t fileCount;
  std::int32_t cellCount;  // in files whose values are ordered by group of periods
  std::int32_t measureCount;
  std::int32_t periods;
  std::int32_t groups;    // number of groups of the periods in each file
  std::int32_t isByCell;  // not 0: the values in files are ordered by cell
  std::int32_t series;
  std::int32_t unused2;
  Slot addresses[3];
};
static_assert(sizeof(CubeRecord) == 72);
static_assert(offsetof(CubeRecord, series) == 40);

struct CubeFileRecord {
  std::int32_t unused;
  char host[512];
  char memberPath[512];  // members of the cells, for files ordered by group
  char valuePath[2620];
};
static_assert(sizeof(CubeFileRecord) == 3648);

struct CubeDimensionRecord {
  QJChar name[37];
  std::int32_t memberCount;
  Slot addresses[2];
  std::int32_t width;  // width of a member's text in bytes
  std::int32_t unused;
  Slot moreAddresses[2];
};
static_assert(sizeof(CubeDimensionRecord) == 192);
static_assert(offsetof(CubeDimensionRecord, width) == 168);

struct CubeMeasureRecord {
  static constexpr std::int32_t kIsMissing = 0x10000000;  // the measure has no values

  char name[40];
  std::int32_t flags;
};
static_assert(sizeof(CubeMeasureRecord) == 44);
#pragma GCC diagnostic pop

struct CubeDimension : CubeDimensionRecord {
  std::vector<std::int32_t> positions;  // index of the text of each member, by its number in files
  std::string texts;
};

// One of several parts of nearly equal size, larger parts first.
struct EvenPart {
  EvenPart(std::int64_t things, std::int64_t parts, std::int64_t part)
      : begin(things / parts * part + std::min(things % parts, part)),
        size(things / parts + (part < things % parts ? 1 : 0)) {}

  const std::int64_t begin;
  const std::int64_t size;
};

struct Cube : CubeRecord {
  std::vector<CubeFileRecord> files;
  std::vector<CubeDimension> dimensions;
  std::vector<CubeMeasureRecord> measures;  // those with values

  Status Read(ClientLink& client);

  // The row of a cell contains the texts of its members, then for each measure the values by series and
  // period, then a base value for each measure.
  qjVarList Columns(const Transcoder& ofNames) const;
  std::int64_t RecordLength() const { return BaseOffset() + 8 * std::ssize(measures); }

  EvenPart PeriodsOf(std::size_t file) const {
    return {periods, std::ssize(files), static_cast<std::int64_t>(file)};
  }
  bool HasBases(std::size_t file) const { return file + 1 == files.size(); }
  // Number of values in one cell of a file.
  std::int64_t ValuesOf(std::size_t file) const {
    return (PeriodsOf(file).size * series + (HasBases(file) ? 1 : 0)) * std::ssize(measures);
  }

  // These copy the data of a cell from a file into its row.
  void PlaceValues(std::size_t file, const double* values, std::byte* row) const;
  // Returns false if a member number is invalid.
  bool PlaceMembers(const std::int32_t* members, std::byte* row) const;

 private:
  std::int64_t MeasureOffset() const;
  std::int64_t BaseOffset() const { return MeasureOffset() + 8 * std::ssize(measures) * series * periods; }
};

// One of the files. Functions return ZOLT_E_CUBE_FILES if it doesn't match the description of the cube.
class CubeFile {
 public:
  Status Open(const Folder& folder, const Cube& itsCube, std::size_t number);

  std::int64_t Cells() const { return cells; }
  bool IsForAll() const;  // readable by all users
  // The values of `count` cells from `first` on.
  Status ReadValues(std::int64_t first, std::int64_t count, double* target) const;
  Status ReadMembers(std::int64_t first, std::int64_t count, std::int32_t* target) const;

 private:
  // The values of a group of periods for all cells, which are contiguous.
  struct Group {
    std::int64_t place;   // offset in the file
    std::int64_t values;  // number of values in a cell
    std::int64_t unused;  // number of unused values after them
  };

  const Cube* cube = nullptr;
  Descriptor valueFile, memberFile;
  std::int64_t cells = 0;
  std::int64_t memberPlace = 0;
  std::vector<Group> groups;
};

}  // namespace zolt
