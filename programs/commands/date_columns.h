// Formats the numbers of date columns: for people in the format of the column, for programs as 2015-01-31 or
// 2015-01-31T12:30:00. People also see percentages, which are plain numbers for programs.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <unordered_map>

#include "client/rows.h"
#include "host/api/formats.h"
#include "programs/commands/shown_numbers.h"
#include "row_language/mistakes.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Refuses a column of numbers such as 20240112, and tells how to read dates. `why` follows the number.
[[noreturn]] void RefuseNumbers(const std::string& column, double number, const std::string& why = "");

// Refuses a column of texts, and tells how to get dates from them, or what to write instead.
[[noreturn]] void RefuseTexts(const ServerAddress& server, const std::string& table, const Text& column);

class DateColumns {
 public:
  DateColumns() = default;
  DateColumns(const ServerAddress& server, const std::string& table);  // empty if the table doesn't exist

  bool Has(TextView column) const { return KindOf(column) != DateKind::None; }
  DateKind KindOf(TextView column) const {
    const Form* const form = Find(column);
    return form ? form->kind : DateKind::None;
  }
  bool ArePercentages(TextView column) const { return Find(column) && !Has(column); }
  // Overrides the format of a column, also for programs.
  void Use(TextView column, const std::string& format);
  // A formatted date or percentage, or the result of NumberText for other columns.
  NumberCell Show(TextView column, double value, int digits = kAsNeeded) const;
  // The same for a sum or standard deviation, which isn't a date.
  NumberCell ShowSize(TextView column, double value) const {
    return Has(column) ? NumberText(value) : Show(column, value);
  }

  // Removes points of a curve whose date looks like that of the point before.
  void KeepApart(TextView column, std::vector<double>& x, std::vector<double>& y) const;

  // All columns, for checks of conditions and programs. Empty if the table doesn't exist.
  const std::vector<KnownColumn>& All() const { return all; }
  const KnownColumn* FindColumn(TextView name) const;  // null if there is none

  // Gives a date column the format with which CsvRowWriter writes what Dated returns for programs, and one of
  // percentages that with which it adds their sign.
  void SetFormat(qjVar& column) const;
  // Converts the date columns of a row stream to text, and formatted percentages to those that people see.
  std::unique_ptr<RowStream> Dated(std::unique_ptr<RowStream> rows) const;

 private:
  class DatedRows;
  struct Form {
    DateKind kind;                         // None: percentages
    std::shared_ptr<const Format> format;  // null: ISO 8601 with at least so many decimals
    std::size_t width;
    int decimals = 0;

    void Write(double value, std::span<char> field) const;
  };

  const Form* Find(TextView column) const;  // null for plain numbers and texts

  std::vector<KnownColumn> all;
  std::unordered_map<Text, Form, NameHash, NameEqual> forms;
};

}  // namespace zolt
