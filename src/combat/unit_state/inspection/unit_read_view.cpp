#include "combat/unit_state/inspection/unit_read_view.h"

#include "engine/base/error.h"

namespace game {

float UnitReadView::Read(EUnitProperty property) const {
    if (property < EUnitProperty::Atk || property > EUnitProperty::MoveSpeed) ThrowOutOfRange("property");
    return values[static_cast<std::size_t>(property)];
}

}  // namespace game
