#include "engines/models/observation_layout.h"

namespace zolt {

ObservationLayout::ObservationLayout(const ModelDesign& design, std::size_t classEffects) {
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
  flags = end;
  classPlaces = flags + 1;
  width = classPlaces + classCount;
}

}  // namespace zolt
