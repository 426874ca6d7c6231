// The levels of a column, which are the distinct texts of its values, and the number of rows with each.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "groups/list_levels.h"
#include "groups/scan_groups.h"
#include "tables/table.h"

namespace zolt {

// The levels of a column, ordered by text, with the number of rows of each.
struct CountedLevels {
  std::vector<double> rows;
  // Concatenated stored values and displayed texts. `texts` is empty if both are the same; use Texts().
  std::string values, texts;
  // The ends of the values in very wide columns, where they have no trailing blanks. Otherwise empty.
  std::vector<std::size_t> ends{};

  const std::string& Texts() const { return texts.empty() ? values : texts; }
  // The value or text of a level, padded to the width of its column.
  std::string Value(std::size_t level, std::size_t width) const { return Pad(values, level, width); }
  std::string Text(std::size_t level, std::size_t width) const { return Pad(Texts(), level, width); }
  // The value of a text column without trailing blanks.
  std::string_view Trimmed(std::size_t level) const;
  void Add(double count, std::string_view value, std::string_view text) {
    rows.push_back(count);
    values += value;
    texts += text;
  }
  void AddLong(double count, std::string_view value) {
    rows.push_back(count);
    values += value;
    ends.push_back(values.size());
  }

 private:
  std::string Pad(const std::string& all, std::size_t level, std::size_t width) const;
};

// Sorts the levels of rows grouped by a single column.
Status CollectLevels(const Groups<StatePerGroup<RowCount>>& found, const LevelOrder& order,
                     const MemoryLimit& limit, CountedLevels& levels);

// The levels of a table's class columns, computed when the table is created.
struct StoredLevels {
  std::weak_ptr<const TableFile> file;                        // they are valid for this state of the table
  std::vector<std::shared_ptr<const CountedLevels>> columns;  // in the order of the table
};

// Computes the levels of a new table once all its rows are there. Collective.
Status StoreLevels(RequestContext& ccx, const std::shared_ptr<ServerTable>& table);

// Whether the column is a class column in its own format, whose levels the table stores.
bool HasStoredLevels(const FormattedColumn& column);

// Returns the distinct values of a text column with their numbers of rows if the table stores them for the
// rows of `visible`, otherwise null. Only the coordinator has them. Collective.
std::shared_ptr<const CountedLevels> FindStoredValues(RequestContext& ccx, const VisibleTable& visible,
                                                      const FormattedColumn& column);

// Finds the levels of a class column in the rows of `visible`, ordered by text and including missing values.
// Empty except on the coordinator. Collective.
Status FindLevels(RequestContext& ccx, const VisibleTable& visible, const qjVar& column,
                  std::shared_ptr<const CountedLevels>& levels);

// Selects the whole table of `visible`, as far as the request may see it.
Status ChooseAllRows(RequestContext& ccx, const VisibleTable& visible, VisibleTable& all);

// Lists the levels in the whole table, as far as the request may see it, since clients refer to levels by
// number whichever rows they query. Missing values have levels if `keepsMissing` is set. Collective.
Status ListClassLevels(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                       bool keepsMissing, LevelList& levels);

}  // namespace zolt
