// Frequencies and cross tables in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests the frequencies of columns. Followed by their names and formats.
struct QJPLIM_FREQ_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;
  Slot formatNames;
  std::int32_t formatNameChars;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_FREQ_PARMS) == 32);

// The levels of a column. Followed by their numbers of rows, their values and their texts.
struct QJPLIM_CLASSINFO {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t type;        // 1: numeric
  std::int32_t valueWidth;  // bytes, like `textWidth`
  std::int32_t textWidth;
  std::int32_t levels;
  std::int32_t reserved;
  Slot counts;
  Slot values;
  Slot texts;
};
static_assert(sizeof(QJPLIM_CLASSINFO) == 192);
static_assert(offsetof(QJPLIM_CLASSINFO, levels) == 160);

// Requests a cross table of one or two columns.
struct QJPLIM_CROSSTAB_PARMS {
  static constexpr std::int32_t kOfRows = 1;  // for marginFlags: statistics of each row of the table
  static constexpr std::int32_t kOfColumns = 2;
  static constexpr std::int32_t kOfAll = 4;
  static constexpr std::int32_t kPackTexts = 8;  // for our client: send very wide texts without padding

  QJChar rowVar[36];
  QJChar colVar[36];
  QJChar weight[36];
  QJChar rowFormatName[36];
  QJChar colFormatName[36];
  std::int32_t rowBins;  // 0: a row for each value
  std::int32_t colBins;
  double rowMin, rowMax;  // bounds of the bins; missing: computed from the values
  double colMin, colMax;
  std::int32_t aggregatorFlags;
  std::int32_t marginFlags;
};
static_assert(sizeof(QJPLIM_CROSSTAB_PARMS) == 768);
static_assert(offsetof(QJPLIM_CROSSTAB_PARMS, rowMin) == 728);

// The cross table of one group. Followed by the codes of the statistics, the cells, their positions in a
// sparse table, the values and labels of rows and columns, the group's key, the margins and the measures of
// association.
struct QJPLIM_CROSSTAB {
  Slot reserved0;
  QJChar rowName[36];
  QJChar colName[36];
  std::int32_t groupKeyLength;
  std::int32_t rowNameLength;
  std::int32_t colNameLength;
  std::int32_t rowType;  // 1: numeric, 2: character, 0: table without rows
  std::int32_t colType;
  std::int32_t rowRawWidth;    // bytes
  std::int32_t rowLabelWidth;  // 0: lengths and unpadded texts replace values and labels
  std::int32_t colRawWidth;
  std::int32_t colLabelWidth;
  std::int32_t sparse;
  std::int32_t rowCount;
  std::int32_t colCount;
  std::int32_t cellCount;
  std::int32_t statCount;
  Slot arrays[11];
  std::int32_t measureCount;
  std::int32_t reserved1;
  Slot reserved2;
};
static_assert(sizeof(QJPLIM_CROSSTAB) == 456);
static_assert(offsetof(QJPLIM_CROSSTAB, statCount) == 348);
static_assert(offsetof(QJPLIM_CROSSTAB, measureCount) == 440);

// A measure of association between both columns, or a test of their independence.
struct AssociationRecord {
  QJChar name[36];
  double value;
  double reserved2;
  double errorOrFreedom;  // standard error of a measure, or degrees of freedom of a test
  double lower, upper;
  double reserved3, reserved4;
  double probability;
};
static_assert(sizeof(AssociationRecord) == 208);

}  // namespace zolt
#pragma GCC diagnostic pop
