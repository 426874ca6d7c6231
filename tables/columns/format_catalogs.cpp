/*
 * Takes the content between the outer `<formats>` tags of each catalog and puts it, in order, into
 * one new element.
 */
#include "tables/columns/format_catalogs.h"

namespace zolt {

Text JoinCatalogs(std::span<const Text> catalogs) {
  if (catalogs.size() <= 1) return catalogs.empty() ? Text() : catalogs.front();
  Text joined = U"<formats>";
  for (const TextView catalog : catalogs) {
    const std::size_t begin = catalog.find(U'>', catalog.find(U"<formats"));
    const std::size_t end = catalog.rfind(U"</formats");
    // `<formats/>` has no end tag, so it adds nothing.
    if (begin < end && end != catalog.npos) joined += catalog.substr(begin + 1, end - begin - 1);
  }
  return joined += U"</formats>";
}

}  // namespace zolt
