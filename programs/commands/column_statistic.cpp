#include "programs/commands/column_statistic.h"

#include <algorithm>
#include <map>

#include "actions/stats/wire.h"
#include "engines/aggregates/aggregators.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

const std::map<std::string, std::int32_t> kStatistics{{"n", statistic::n},
                                                      {"sum", statistic::sum},
                                                      {"mean", statistic::mean},
                                                      {"min", statistic::min},
                                                      {"max", statistic::max}};

}  // namespace

ColumnStatistic::ColumnStatistic(const std::string& word, const DateColumns& columns, const char* usual)
    : name(word), how(usual) {
  const SuffixedColumn taken(word, columns);
  if (kStatistics.contains(taken.how)) name = taken.name, how = taken.how;
  statistic = kStatistics.at(how);
}

std::string ColumnStatistic::Statistics() { return Choices(kStatistics); }

void ColumnStatistic::Check(const DateColumns& dates) const {
  const std::size_t colon = std::min(name.rfind(':'), name.size());
  const std::string column = name.substr(0, colon), suffix = name.substr(std::min(colon + 1, name.size()));
  const std::string known = SuggestStatistic(column, suffix);
  const auto isThere = [&](const std::string& wanted) {
    return std::ranges::any_of(dates.All(), [text = Decode(wanted)](const KnownColumn& each) {
      return IsSameName(each.name, text);
    });
  };
  if (!known.empty() && isThere(column) && !isThere(name))
    throw std::runtime_error("Unknown statistic \"" + suffix + "\"." + known);
  if (statistic == statistic::sum) CheckHasSum(name, dates);
}

std::string ColumnStatistic::Show(double value, const DateColumns& dates) const {
  const ValueRelation valueRelation = ValueRelationOf(statistic);
  if (valueRelation == ValueRelation::None) return NumberText(value);
  return dates.Show(Decode(name), value, valueRelation == ValueRelation::Value ? kAllDigits : kFewDigits);
}

}  // namespace zolt
