// Attributes of items or users from a table: a row for each name.
//
//   Descriptions films;
//   RETURN_IF_FAILED(films.Read(ccx, visible, U"film", Descriptions::All));
//   const char* const row = films.Find("Alien");
//
// All processes read their rows; by default only the coordinator gets the result.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "engines/recommender/ratings.h"
#include "groups/text_keys.h"
#include "request/request.h"
#include "tables/table.h"

namespace zolt {

class Descriptions {
 public:
  enum Columns { None, All };  // columns to store besides the names

  // Whether the coordinator gets the rows of all processes, or each process its own rows.
  enum Place { AtClient, Everywhere };

  // If rows have the same name, the first one counts. Collective.
  Status Read(RequestContext& ccx, const VisibleTable& visible, TextView key, Columns wanted,
              Place place = AtClient);
  // Sends what the coordinator has to all processes. Collective.
  static Status Share(RequestContext& ccx, std::shared_ptr<const Descriptions>& all);

  const TextKeys& Names() const { return names; }
  TextKeys TakeNames() && { return std::move(names); }
  const NameForm& Form() const { return form; }
  // Describes how to read rows; has none itself.
  const SharedTable& Table() const { return table; }
  // The row of a name.
  const char* Row(std::uint32_t number) const { return rows.data() + number * rowLength; }
  // The row number in the whole table.
  std::int64_t PlaceOf(std::uint32_t number) const { return places[number]; }
  const char* Find(std::string_view name) const;  // null if the name has no row

 private:
  TextKeys names;
  NameForm form;
  SharedTable table;
  std::size_t rowLength = 0;
  AreaVector<char> rows;  // by name
  AreaVector<std::int64_t> places;
};

using SharedDescriptions = std::shared_ptr<const Descriptions>;

}  // namespace zolt
