#pragma once

#include "engine/base/event.h"

namespace engine::detail {

// Each live registration of any event, with its owner, if it has one, and the type of what listens.
void VisitListeners(FunctionRef<void(const Life& owner, const std::type_info& type)> visit);

}  // namespace engine::detail
