// One connection, one request, one answer.
#pragma once

#include <memory>

#include "server/admission.h"
#include "threads/instance.h"

namespace zolt {

void Serve(InstanceState& instance, Admission& admission, std::shared_ptr<QJSocket> socket);

// For a client that gets no thread.
void Refuse(InstanceState& instance, std::shared_ptr<QJSocket> socket);

}  // namespace zolt
