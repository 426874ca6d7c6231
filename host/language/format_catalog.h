// Formats that users define: labels for ranges of values.
//
//   <formats>
//    <format name="AGEGRP" type="number">
//     <range from="0" to="17" label="Child"/>
//     <range from="18" label="Adult"/>
//     <missing label="Unknown"/>
//    </format>
//    <format name="$SEX" type="text">
//     <range from="M" label="Male"/>
//     <other label="?"/>
//    </format>
//   </formats>
//
// The first range that holds a value counts. "missing" labels the missing values that no range names, "other"
// the rest; without them BEST and $ show the value.
#pragma once

#include <map>
#include <memory>

#include "host/api/formats.h"

namespace zolt {

struct LabelSet;
struct TextForm;

class FormatCatalog {
 public:
  // A text that isn't well-formed, or has a document type, gives an empty catalogue. Equal texts share one.
  static std::shared_ptr<const FormatCatalog> Load(TextView xml);

  // Null when the catalogue doesn't hold the name, which is in upper case.
  std::shared_ptr<const Format> Find(const Text& name, const TextForm& form) const;

 private:
  friend class CatalogReader;
  std::map<Text, std::shared_ptr<const LabelSet>> formats;
};

}  // namespace zolt
