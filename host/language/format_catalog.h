// User-defined formats, which map ranges of values to labels.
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
// If several ranges contain a value the first one counts. "missing" is the label of missing values that are
// in no range, "other" that of all remaining values. Without these elements the value is shown in the format
// BEST or $.
#pragma once

#include <map>
#include <memory>

#include "host/api/formats.h"

namespace zolt {

struct LabelSet;
struct TextForm;

class FormatCatalog {
 public:
  // Returns an empty catalog if the text isn't well-formed or has a document type. Equal texts share a
  // catalog.
  static std::shared_ptr<const FormatCatalog> Load(TextView xml);

  // Null if the catalog doesn't contain the format. `name` must be in upper case.
  std::shared_ptr<const Format> Find(const Text& name, const TextForm& form) const;

 private:
  friend class CatalogReader;
  std::map<Text, std::shared_ptr<const LabelSet>> formats;
};

}  // namespace zolt
