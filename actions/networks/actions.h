// Neural networks that tell columns from others.
#pragma once

#include "request/request.h"

namespace zolt {

Status ArtificialNeuralNet(RequestContext& ccx);

}  // namespace zolt
