#include "actions/files/cube.h"

#include <cstring>

#include "runtime/process/users.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::int64_t kNumberBytes = sizeof(double);

template <typename Value>
Status ReadArray(const Descriptor& file, std::int64_t place, std::int64_t count, Value* target) {
  const std::span values(target, static_cast<std::size_t>(count));
  return file.ReadAt(place, std::as_writable_bytes(values)).Ok() ? Status() : ZOLT_E_CUBE_FILES;
}

Status ReadDimension(ClientLink& client, std::vector<CubeDimension>& dimensions) {
  CubeDimension dimension{};
  std::vector<std::int32_t> otherPositions;  // unused, like `otherTexts`
  std::string otherTexts;
  RETURN_IF_FAILED(client.Read(static_cast<CubeDimensionRecord&>(dimension)));
  const std::int32_t count = dimension.memberCount;
  if (dimension.width < 1) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(client.Read(otherPositions, count));
  RETURN_IF_FAILED(client.Read(dimension.positions, count));
  RETURN_IF_FAILED(client.Read(dimension.texts, std::int64_t{count} * dimension.width));
  RETURN_IF_FAILED(client.Read(otherTexts, std::int64_t{count} * dimension.width));
  const auto isText = [count](std::int32_t position) { return position >= 0 && position < count; };
  if (!std::ranges::all_of(dimension.positions, isText)) return ZOLT_E_INVALID_OPTION;
  dimensions.push_back(std::move(dimension));
  return {};
}

// Hidden files belong to the server, such as its key.
Descriptor OpenData(const Folder& folder, std::string_view path) {
  const bool isHidden = path.starts_with('.') || path.find("/.") != path.npos;
  return isHidden ? Descriptor() : folder.Open(path);
}

}  // namespace

Status Cube::Read(ClientLink& client) {
  constexpr std::int64_t kMostValues = std::int64_t{1} << 27;  // in a row
  constexpr std::int32_t kMostGroups = 1 << 16;
  RETURN_IF_FAILED(client.Read(static_cast<CubeRecord&>(*this)));
  const bool isValid = dimensionCount >= 0 && fileCount > 0 && periods > 0 && series > 0 && groups > 0 &&
                       groups <= kMostGroups && cellCount >= 0 &&
                       std::int64_t{series} * periods <= kMostValues;
  if (!isValid) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(client.Read(files, fileCount));
  for (std::int32_t i = 0; i < dimensionCount; ++i) RETURN_IF_FAILED(ReadDimension(client, dimensions));
  RETURN_IF_FAILED(client.Read(measures, measureCount));
  std::erase_if(measures, [](const auto& measure) { return measure.flags & measure.kIsMissing; });
  return std::ssize(measures) <= kMostValues / (std::int64_t{series} * periods) ? Status()
                                                                                : ZOLT_E_INVALID_OPTION;
}

std::int64_t Cube::MeasureOffset() const {
  std::int64_t offset = 0;
  for (const CubeDimension& dimension : dimensions) offset += (std::int64_t{dimension.width} + 7) / 8 * 8;
  return offset;
}

qjVarList Cube::Columns(const Transcoder& ofNames) const {
  qjVarList columns(qjVarList::Namesakes::Keep);
  std::int64_t offset = 0;
  const auto add = [&](qjVar column, std::int64_t bytes) {
    SetUniqueName(column.name, columns, column);
    column.offset = static_cast<std::int32_t>(offset);
    columns.AddVar(std::move(column));
    offset += (bytes + 7) / 8 * 8;
  };
  for (const CubeDimension& dimension : dimensions) {
    add(CharacterColumn(FieldText(dimension.name), dimension.width), dimension.width);
  }
  for (const CubeMeasureRecord& measure : measures) {
    add(NumericColumn(ofNames.Decode(FieldText(measure.name))), kNumberBytes * series * periods);
  }
  for (const CubeMeasureRecord& measure : measures) {
    add(NumericColumn(ofNames.Decode(FieldText(measure.name)) + U"_BASE"), kNumberBytes);
  }
  return CompleteColumns(columns, static_cast<std::int32_t>(offset), true);
}

// Values are ordered by group of periods, series and period.
void Cube::PlaceValues(std::size_t file, const double* values, std::byte* row) const {
  const std::int64_t count = std::ssize(measures), all = std::int64_t{series} * periods;
  std::byte* const first = row + MeasureOffset();
  const EvenPart ofFile = PeriodsOf(file);
  for (std::int32_t group = 0; group < groups; ++group) {
    const EvenPart ofGroup(ofFile.size, groups, group);
    for (std::int64_t one = 0; one < series; ++one) {
      const std::int64_t begin = one * periods + ofFile.begin + ofGroup.begin;
      for (std::int64_t place = begin; place < begin + ofGroup.size; ++place) {
        for (std::int64_t measure = 0; measure < count; ++measure) {
          std::memcpy(first + (measure * all + place) * kNumberBytes, values++, sizeof(double));
        }
      }
    }
  }
  if (HasBases(file)) std::memcpy(row + BaseOffset(), values, measures.size() * sizeof(double));
}

bool Cube::PlaceMembers(const std::int32_t* members, std::byte* row) const {
  for (const CubeDimension& dimension : dimensions) {
    const std::int32_t member = *members++;
    if (member < 0 || member >= dimension.memberCount) return false;
    const auto width = static_cast<std::size_t>(dimension.width);
    const auto position = static_cast<std::size_t>(dimension.positions[static_cast<std::size_t>(member)]);
    std::memcpy(row, dimension.texts.data() + position * width, width);
    row += (width + 7) / 8 * 8;
  }
  return true;
}

Status CubeFile::Open(const Folder& folder, const Cube& itsCube, std::size_t number) {
  cube = &itsCube;
  const CubeFileRecord& record = cube->files[number];
  valueFile = OpenData(folder, FieldText(record.valuePath));
  memberFile = OpenData(folder, FieldText(record.memberPath));
  if (!valueFile || !memberFile) return ZOLT_E_CUBE_FILES;
  std::int64_t place = (std::int64_t{cube->cellCount} + 7) / 8 * 8;
  const std::int64_t members = std::int64_t{cube->dimensionCount} * std::int64_t{sizeof(std::int32_t)};
  if (cube->isByCell) {
    std::int32_t counted;
    RETURN_IF_FAILED(ReadArray(valueFile, place + 4, 1, &counted));
    cells = counted;
    groups.push_back({place + 8 + 8 * std::int64_t{cube->groups}, cube->ValuesOf(number), 0});
    memberPlace = groups[0].place + cells * groups[0].values * kNumberBytes;
    const bool isWhole = cells >= 0 && memberPlace + cells * members <= valueFile.Size();
    return isWhole ? Status() : ZOLT_E_CUBE_FILES;
  }
  cells = cube->cellCount;
  const std::int64_t size = valueFile.Size();
  const std::int64_t ofPeriod = cube->series * std::ssize(cube->measures);
  for (std::int32_t group = 0; group < cube->groups; ++group) {
    std::int64_t values = EvenPart(cube->PeriodsOf(number).size, cube->groups, group).size * ofPeriod;
    if (group + 1 == cube->groups && cube->HasBases(number)) values += std::ssize(cube->measures);
    groups.push_back({place, values, ofPeriod});
    place += cells * (values + ofPeriod) * kNumberBytes;
    if (place > size) return ZOLT_E_CUBE_FILES;  // checked in each step to prevent an overflow
  }
  return cells * members <= memberFile.Size() ? Status() : ZOLT_E_CUBE_FILES;
}

bool CubeFile::IsForAll() const {
  return Readers(valueFile.Number()).AreAll() && Readers(memberFile.Number()).AreAll();
}

Status CubeFile::ReadValues(std::int64_t first, std::int64_t count, double* target) const {
  if (cube->isByCell) {
    const Group& all = groups[0];
    return ReadArray(valueFile, all.place + first * all.values * kNumberBytes, count * all.values, target);
  }
  std::int64_t ofCell = 0;
  for (const Group& group : groups) ofCell += group.values;
  std::vector<double> read;
  for (const Group& group : groups) {
    const std::int64_t step = group.values + group.unused;
    read.resize(static_cast<std::size_t>(count * step));
    RETURN_IF_FAILED(
        ReadArray(valueFile, group.place + first * step * kNumberBytes, count * step, read.data()));
    for (std::int64_t cell = 0; cell < count; ++cell) {
      std::copy_n(read.data() + cell * step, group.values, target + cell * ofCell);
    }
    target += group.values;
  }
  return {};
}

Status CubeFile::ReadMembers(std::int64_t first, std::int64_t count, std::int32_t* target) const {
  const std::int64_t each = cube->dimensionCount;
  const Descriptor& file = cube->isByCell ? valueFile : memberFile;
  const std::int64_t place = memberPlace + first * each * std::int64_t{sizeof(std::int32_t)};
  return ReadArray(file, place, count * each, target);
}

}  // namespace zolt
