#include "engines/models/observation_layout.h"

namespace zolt {

ObservationLayout::ObservationLayout(const ModelDesign& design, const ClassColumns& columns) {
  const std::size_t classEffects = columns.Effects().size();
  std::size_t next = 0;
  const auto placeIf = [&next](bool isThere) { return isThere ? next++ : kNone; };
  response = next++;
  weight = placeIf(design.weight);
  frequency = placeIf(design.frequency);
  trials = placeIf(design.trials);
  offset = placeIf(design.offset);
  plain = next;
  plainCount = design.effects.Effects().size() - classEffects;
  classes = plain + plainCount;
  classCount = classEffects;
  end = classes + classCount;
  hasOnes = columns.HasOnes(design);
  classPlaces = end - hasOnes;
  width = classPlaces + classCount;
}

}  // namespace zolt
