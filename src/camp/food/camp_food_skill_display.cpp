/*
 * Puts the eaten dish into the skill inventory as a temporary status item and keeps its texts in
 * the chosen language. Show and Hide look the inventory up anew at each call and leave the item
 * alone when there is none. One subscription at file scope fills the slot again after a change of
 * language, with the values of the last Show that got through, so a new count of rounds needs a
 * new Show.
 */
#include "camp/food/camp_food_skill_display.h"

#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "core/language/localization_kit.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "skills/hud/skill_inventory_system.h"

namespace game {

namespace {

Subscription localeChanges;
REGISTER_HOOK(ProcessStage::Reset, "CampFoodSkillDisplay", &CampFoodSkillDisplay::ResetState);

SkillInventorySystem* FindInventory() {
    World* world = World::TryCurrent();
    return world ? world->FindFirst<SkillInventorySystem>(true) : nullptr;
}

void FillSlot(SkillInventorySystem& inventory, CampFoodType food, std::int32_t rounds) {
    const Ref<Sprite> icon = InRunEventNpcVisualCatalog::GetFoodSprite(food);
    inventory.SetTemporaryStatusItem(CampFoodSkillDisplay::StatusId, icon.Get(),
                                     CampFoodSkillDisplay::GetDisplayName(food),
                                     CampFoodSkillDisplay::GetDescription(food, rounds), rounds);
}

}  // namespace

void CampFoodSkillDisplay::Show(CampFoodType food, std::int32_t remainingRounds) {
    SkillInventorySystem* inventory = FindInventory();
    if (remainingRounds < 1 || food == CampFoodType::None || !inventory) return;
    FillSlot(*inventory, food, remainingRounds);
    // The handler copies the food and the rounds, because the arguments are gone by the time it
    // runs.
    localeChanges = Language::Shared().selectedLocaleChanged.Subscribe(
        inventory, [=](const Locale* /*locale*/) { FillSlot(*inventory, food, remainingRounds); });
}

void CampFoodSkillDisplay::Hide() {
    // The subscription goes first, or a later change of language would put the removed item back.
    ResetState();
    if (SkillInventorySystem* inventory = FindInventory()) inventory->RemoveTemporaryStatusItem(StatusId);
}

void CampFoodSkillDisplay::ResetState() {
    localeChanges.Disconnect();
}

std::string CampFoodSkillDisplay::GetDisplayName(CampFoodType food) {
    return LocalizationKit::GetLocalizedText(
        LocalizationTable, food == CampFoodType::None ? GenericNameKey : EnumName(food) + "_Name");
}

std::string CampFoodSkillDisplay::GetDescription(CampFoodType food, std::int32_t remainingRounds) {
    // A negative count is shown as 0.
    return LocalizationKit::GetLocalizedText(LocalizationTable, EnumName(food) + "_Desc") + " " +
           LocalizationKit::GetLocalizedText(LocalizationTable, RemainingRoundsKey,
                                             TextArguments{std::max(0, remainingRounds)});
}

}  // namespace game
