/*
 * Turns mechanism types into explanation texts and the boxes that show them. MEGroup::SetData
 * reduces the types to distinct display types, makes the boxes still lacking, and fills as many as
 * it needs, keeping their number in count. SetShown switches just those boxes, so it has nothing
 * to do before SetData has run, while SetPos places the whole group by the tooltip.
 */
#include "ui/tooltips/mechanism_explanations.h"

#include "core/language/localization_kit.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "run/loop/level_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(MEDisplayer)
    .Field("nameText", &MEDisplayer::nameText)
    .Field("descriptionText", &MEDisplayer::descriptionText);
REGISTER_TYPE(MEGroup).Field("offset", &MEGroup::offset).Field("meGO", &MEGroup::meGO);

using Explanations = MechanismExplanationTypeExtensions;

// Types that share a display type are listed once, in order of first appearance. The result holds
// the display types, not the types passed in.
std::vector<MechanismExplanationType> Explanations::GetDistinctDisplayTypes(std::span<const Type> types) {
    std::vector<Type> distinct;
    for (const Type type : types)
        if (std::ranges::count(distinct, GetDisplayType(type)) == 0) distinct.push_back(GetDisplayType(type));
    return distinct;
}

std::string Explanations::GetLocalizationKey(Type type) {
    // The two greater kinds are handled first because their keys end in "+", which no enum name
    // can contain.
    if (type == Type::GreaterRage) return "ME_Rage+";
    if (type == Type::GreaterSpikeFruit) return "ME_SpikeFruit+";
    return "ME_" + std::string(EnumName(GetDisplayType(type)));
}

// Matching is exact, case included, so "rage" isn't known. The type is written either way: an
// unknown alias gives Unique and false.
bool Explanations::TryParseAlias(std::string_view value, Type& type) {
    constexpr std::pair<std::string_view, Type> kAliases[] = {
        {"Rage", Type::Rage},
        {"GreatRage", Type::GreaterRage},
        {"GreaterRage", Type::GreaterRage},
        {"Rage+", Type::GreaterRage},
        {"Shield", Type::Shield},
        {"ToxicAcidPool", Type::ToxicAcidPool},
        {"ToxicAcidGun", Type::ToxicAcidPool},
        {"SpikeFruit", Type::SpikeFruit},
        {"GreaterSpikeFruit", Type::GreaterSpikeFruit},
        {"SpikeFruit+", Type::GreaterSpikeFruit},
        {"Lifesteal", Type::Lifesteal},
        {"Bloodsucking", Type::Lifesteal},
    };
    const auto* alias = std::ranges::find(kAliases, value, &std::pair<std::string_view, Type>::first);
    const bool isKnown = alias != std::end(kAliases);
    type = isKnown ? alias->second : Type::Unique;
    return isKnown;
}

void MEDisplayer::SetData(MechanismExplanationType type) {
    if (nameText) nameText->Object().SetActive(false);
    LocalizationKit::SetLocalization(descriptionText.Get(), Explanations::TableName,
                                     Explanations::GetLocalizationKey(type));
}

void MEGroup::SetData(std::span<const MechanismExplanationType> types) {
    const std::vector<MechanismExplanationType> shown = Explanations::GetDistinctDisplayTypes(types);
    // Existing boxes are used again: with two there and three kinds to show, one is made. Without
    // a template none are made, and the min below limits the count to what is there.
    for (auto made = Object().GetAllBelow<MEDisplayer>(true).size(); meGO && made < shown.size(); ++made)
        Instantiate(*meGO, {.parent = &Object()});
    // Collected again, so that the boxes just made are among them.
    const std::vector<MEDisplayer*> boxes = Object().GetAllBelow<MEDisplayer>(true);
    meDisplayers.assign(boxes.begin(), boxes.end());
    count = std::min(shown.size(), boxes.size());
    for (std::size_t i = 0; i < count; ++i) boxes[i]->SetData(shown[i]);
}

void MEGroup::SetShown(bool isShown) {
    // The count never exceeds the list, as SetData takes the smaller of the two sizes; first()
    // relies on that. Boxes past the count are left as they are.
    for (const Ref<MEDisplayer>& box : std::span(meDisplayers).first(count))
        if (box) box->Object().SetActive(isShown);
}

void MEGroup::SetPos(const RectTransform& tooltip) {
    const LevelManager* level = LevelManager::TryGetExisting();
    const Vector2 beside = tooltip.Owner().LocalPosition().XY() + Vector2{offset.x, 0};
    Vector2 place;
    // In a fight the group moves left by half the tooltip's width: at x 100 with offset 20 and
    // width 200 it lands at 20. In the shop it moves down by half the height instead.
    if (level && level->State() == LevelState::Combat) place = beside - Vector2{tooltip.Size().x / 2, 0};
    if (level && level->State() == LevelState::Shop) place = beside - Vector2{0, tooltip.Size().y / 2};
    Transform().SetLocalPosition({place, 0});
}

void MEGroup::RebuildLayout() {
    Layouts::RebuildNow(Object());
}

}  // namespace game
