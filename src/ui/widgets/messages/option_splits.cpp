/*
 * Gathers the rectangles of the options that are switched on, in list order, and hands them to the
 * animator in one call.
 */
#include "ui/widgets/messages/option_splits.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace game {

REGISTER_TYPE(OptionSplits)
    .Field("options", &OptionSplits::options)
    .Field("animator", &OptionSplits::animator)
    .Operation("PlayOptionSplit", &OptionSplits::PlayOptionSplit);

void OptionSplits::PlayOptionSplit() {
    std::vector<RectTransform*> cards;
    for (const Ref<SceneObject>& option : options)
        if (option && option->IsActiveSelf()) cards.push_back(&option->Transform().MakeRect());
    // With no card on or no animator set, nothing plays. No callback is passed, so the end of the
    // movement isn't reported.
    if (!cards.empty() && animator)
        animator->PlayOptionSplit(cards, static_cast<std::int32_t>(cards.size()), nullptr);
}

}  // namespace game
