// What a table tells of items or users: a row for each, by the text that names it.
//
//   Descriptions films;
//   RETURN_IF_FAILED(films.Read(ccx, work, U"film", Descriptions::All));
//   const char* const row = films.Find("Alien");
//
// All processes read their rows; what they tell lies where the client is talked to.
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
  enum Columns { None, All };  // that are kept beside the names

  enum Place { AtClient, Everywhere };  // what all rows tell, or in each process what its own ones do

  // Of rows with the same name the first one counts. Collective.
  Status Read(RequestContext& ccx, const Work& work, TextView key, Columns wanted, Place place = AtClient);
  // What lies where the client is talked to, for all. Collective.
  static Status Share(RequestContext& ccx, std::shared_ptr<const Descriptions>& all);

  const TextKeys& Names() const { return names; }
  TextKeys TakeNames() && { return std::move(names); }
  const NameForm& Form() const { return form; }
  // Tells how rows are to be read; has none itself.
  const SharedTable& Table() const { return table; }
  const char* Row(std::uint32_t number) const { return rows.data() + number * rowLength; }  // of a name
  // Where that stands among the rows of all processes.
  std::int64_t PlaceOf(std::uint32_t number) const { return places[number]; }
  const char* Find(std::string_view name) const;  // null for a name that has no row

 private:
  TextKeys names;
  NameForm form;
  SharedTable table;
  std::size_t rowLength = 0;
  AreaVector<char> rows;  // in the order of the names
  AreaVector<std::int64_t> places;
};

using SharedDescriptions = std::shared_ptr<const Descriptions>;

}  // namespace zolt
