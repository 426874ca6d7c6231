// Result tables with other columns than the client expects.
#include <gtest/gtest.h>

#include "client/results.h"

namespace zolt {
namespace {

TEST(ResultShape, IsCheckedBeforeCellsAreRead) {
  const struct {
    std::string columns;  // of a table with one row
    Shape shape;
    bool fits;
  } cases[] = {{"tnn", {"tnn"}, true},      {"tnn", {"t"}, true},        {"tnn", {""}, true},
               {"tnn", {"tnnn"}, false},    {"tnn", {"ttn"}, false},     {"tnn", {".."}, true},
               {"tnt", {"", "nt"}, true},   {"tnt", {"", "tn"}, false},  {"t", {"", "tn"}, false},
               {"tn", {"t", "n", 1}, true}, {"tn", {"t", "n", 2}, false}};
  for (const auto& [columns, shape, fits] : cases) {
    QJTable table(U"Answer");
    std::vector<cDesc> descriptions;
    for (const char type : columns) {
      descriptions.push_back({U"Column", type == 'n' ? CellType::Numeric : CellType::Character});
    }
    table.AddColumns(descriptions);
    table.EndRow();
    if (fits) {
      EXPECT_NO_THROW(CheckShape(table, shape)) << columns << ' ' << shape.first << ' ' << shape.last;
    } else {
      EXPECT_THROW(CheckShape(table, shape), std::runtime_error)
          << columns << ' ' << shape.first << ' ' << shape.last;
    }
  }
}

}  // namespace
}  // namespace zolt
