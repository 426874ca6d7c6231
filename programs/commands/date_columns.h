// Columns of a table whose numbers are dates. People see them as their formats say, other programs get
// 2015-01-31 or 2015-01-31T12:30:00.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <unordered_map>

#include "client/rows.h"
#include "host/api/formats.h"
#include "host/api/mistakes.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"

namespace zolt {

class DateColumns {
 public:
  DateColumns() = default;
  DateColumns(const ServerAddress& server, const std::string& table);  // none of a table that isn't there

  bool Has(TextView column) const { return forms.contains(Text(column)); }
  DateKind KindOf(TextView column) const;
  // From now on programs, too, see the dates of a column as this format shows them: MONYY7.
  void Use(TextView column, const std::string& format);
  // A date, or the number as NumberText writes it.
  std::string Show(TextView column, double value, int digits = kFewDigits) const;

  // All columns, for those who read what people write about them. None of a table that isn't there.
  const std::vector<KnownColumn>& All() const { return all; }
  // The same clause or program, but dates that stand beside such columns, as in day > '2015-01-31', are
  // numbers.
  static Text WithNumbers(const WrittenText& written);

  // The same rows with dates as texts.
  std::unique_ptr<RowStream> Dated(std::unique_ptr<RowStream> rows) const;

 private:
  struct Form {
    DateKind kind;
    std::shared_ptr<const Format> format;  // none: as programs get dates, with so many decimals at least
    std::size_t width;
    int decimals = 0;

    void Write(double value, std::span<char> field) const;
  };

  std::vector<KnownColumn> all;
  std::unordered_map<Text, Form, NameHash, NameEqual> forms;
};

}  // namespace zolt
