#include "actions/stats/association_records.h"

#include "runtime/text/strings.h"

namespace zolt {

std::vector<AssociationRecord> AssociationsOf(const CountTable& table, bool withMeasures, bool withTests) {
  std::vector<AssociationMeasure> all;
  if (withMeasures) all = MeasureAssociation(table);
  if (withTests) {
    const std::vector<AssociationMeasure> tests = TestIndependence(table);
    all.insert(all.end(), tests.begin(), tests.end());
  }
  std::vector<AssociationRecord> records;
  for (const AssociationMeasure& one : all) {
    AssociationRecord& record = records.emplace_back();
    FillField(record.name, FromAscii(one.name));
    record.value = one.value;
    record.errorOrFreedom = IsMissing(one.df) ? one.error : one.df;
    record.lower = one.lower;
    record.upper = one.upper;
    record.probability = one.probability;
    record.reserved2 = record.reserved3 = record.reserved4 = kMissing;
  }
  return records;
}

}  // namespace zolt
