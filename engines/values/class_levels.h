// The levels of a column: the texts that its values have, and how many rows have each.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "groups/list_levels.h"
#include "groups/scan_groups.h"
#include "tables/table.h"

namespace zolt {

// In their order.
struct CountedLevels {
  std::vector<double> rows;
  // As rows keep them and as the column shows them, one level after the other.
  std::string values, texts;  // none when they are the same; see Texts

  const std::string& Texts() const { return texts.empty() ? values : texts; }
  void Add(double count, std::string_view value, std::string_view text) {
    rows.push_back(count);
    values += value;
    texts += text;
  }
};

// Of rows that are grouped by one column.
Status CollectLevels(const Groups<PartPerGroup<RowCount>>& found, const LevelOrder& order,
                     const MemoryLimit& limit, CountedLevels& levels);

// What a table knows of its class columns since its rows came.
struct KeptLevels {
  std::weak_ptr<const TableFile> file;  // with these rows; after a change the table has another file
  std::vector<std::shared_ptr<const CountedLevels>> columns;  // in the order of the table
};

// When all rows of a new table have come. Collective.
Status KeepLevels(RequestContext& ccx, const std::shared_ptr<ServerTable>& table);

// Class columns in their own format have the levels that the table keeps.
bool IsLevelled(const FormattedColumn& column);

// The different values of a text column and how many rows have each, if the table knows them for the rows
// of `work`; null otherwise. Only the process that talks to the client has some. Collective.
std::shared_ptr<const CountedLevels> FindKeptValues(RequestContext& ccx, const Work& work,
                                                    const FormattedColumn& column);

// The levels that a class column has in the rows of `work`, ordered by their texts; missing values have some,
// too. Where the client is talked to, empty elsewhere. Collective.
Status FindLevels(RequestContext& ccx, const Work& work, const qjVar& column,
                  std::shared_ptr<const CountedLevels>& levels);

// The whole table of `work`, or as much of it as the request may see, whatever rows `work` has.
Status ChooseAllRows(RequestContext& ccx, const Work& work, Work& all);

// Those of the whole table, or as much of it as the request may see, whatever rows it asks about: clients
// know levels by their numbers. Rows without a value have theirs when `keepsMissing` is set. Collective.
Status ListClassLevels(RequestContext& ccx, const Work& work, const FormattedColumn& column,
                       bool keepsMissing, LevelList& levels);

}  // namespace zolt
