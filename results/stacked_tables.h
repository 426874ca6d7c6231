// Combines result tables of several kinds into one table of the server. It has the columns of all of them;
// columns with equal name and type are merged. Each row contains the name of its result table.
#pragma once

#include <cstddef>
#include <map>
#include <vector>

#include "host/api/results.h"
#include "tables/columns/row_layout.h"
#include "tables/table.h"

namespace zolt {

class StackedTables {
 public:
  explicit StackedTables(const ServerTable& source)
      : encoding(*source.encoding),
        columns{{U"Table", false, source.name.size()},
                {U"_TableName_", false},
                {U"Descr", false},
                {U"Value", false}} {}

  // Must be called for every table before AddColumns.
  void Measure(const QJTable& table);
  // For MergeObjects and BroadcastObject if several processes have measured tables.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
  void AddColumns(RowLayout& layout);
  // Writes into rows that contain only missing values and blanks.
  void Write(const QJTable& table, std::byte* rows, std::size_t rowLength);

 private:
  // A column of the combined table.
  struct Column {
    Text name;
    bool isNumeric;
    std::size_t width = 0;  // width of texts; columns without texts are omitted
    qjVar place{};
  };

  Column& Find(TextView name, bool isNumeric);

  const Transcoder& encoding;
  std::vector<Column> columns;
  std::map<Text, qjVarList> placesOf;  // locations of the columns of each result table
};

}  // namespace zolt
