/*
 * Decides whether a suspended link should wait, because its living target sleeps and still has the
 * source among its links.
 */
#include "mechanics/links/suspended_links.h"

#include "field/entities/field_item.h"

namespace game {

bool LinkSuspension::IsAwaited(const SceneObject* source, const SceneObject* target) {
    const auto* unit = target ? target->TryGet<FieldItem>() : nullptr;
    return source && unit && !unit->IsDead() && unit->IsTemporarilyDisabled() &&
           unit->HasLink(source->TryGet<ILinkable>());
}

}  // namespace game
