#include "ui/handbook/handbook_filter_panel.h"

#include "core/language/localization_kit.h"
#include "engine/registry/register.h"
#include "engine/ui/widgets/toggle.h"
#include "presentation/audio/audio_manager.h"
#include "ui/handbook/handbook_lock_tip.h"
#include "ui/handbook/handbook_script.h"

namespace game {

using Panel = HandbookFilterPanel;

REGISTER_TYPE(HandbookFilterPanel);
REGISTER_TYPE(HandbookFamilyName);

namespace {

struct CheckBox {
    const char* key;
    bool isForItems, isForLoot;
};

// The first six stand for the rarities, in their order.
constexpr std::int32_t kRarityCount = 6;
constexpr CheckBox kBoxes[] = {
    {"Rank1", true, false},       {"Rank2", true, false},        {"Rank3", true, true},
    {"Rank4", true, true},        {"Rank5", true, true},         {"Rank6", false, true},
    {"ShopItem", true, false},    {"CombItem", true, false},     {"SpawnItem", true, false},
    {"ActiveSkill", false, true}, {"PassiveSkill", false, true}, {"Token", false, true},
};

// Coatings have no switch.
using enum EItemTag;
constexpr EItemTag kTags[] = {Normal, Explosive, Bullet,      Freeze, Connect, Poison, Guard,  Defend,
                              Blood,  Wealth,    AllPowerful, Nature, Heavy,   Mana,   Energy, Laser};

}  // namespace

Toggle* Panel::Box(const std::string& name) const {
    const SceneObject* object = Object().FindBelow(name);
    return object ? object->TryGet<Toggle>() : nullptr;
}

void Panel::OnCreate() {
    for (const CheckBox& box : kBoxes)
        if (Toggle* toggle = Box(std::string("Check_") + box.key))
            toggle->valueChanged.listeners.Add(this, [this, &box](bool) { ToggleCheckBox(box.key); });
    for (const EItemTag tag : kTags)
        if (Toggle* toggle = Box("Tag_" + EnumName(tag)))
            toggle->valueChanged.listeners.Add(this, [this, tag](bool) { ToggleTag(tag); });
}

void Panel::SetSharedFilterUIVisible(bool isVisible) {
    Object().SetActive(isVisible);
}

void Panel::ShowFor(bool isItemTab, bool isSelection) {
    isLoot_ = !isItemTab;
    isSelection_ = isSelection;
    SyncCheckBoxVisuals();
}

void Panel::SyncCheckBoxVisuals() {
    for (const CheckBox& box : kBoxes)
        if (Toggle* toggle = Box(std::string("Check_") + box.key)) {
            toggle->Object().SetActive(isLoot_ ? box.isForLoot : box.isForItems);
            toggle->SetOnWithoutNotice(!InForce().off[isLoot_].contains(box.key));
        }
    for (const EItemTag tag : kTags)
        if (Toggle* toggle = Box("Tag_" + EnumName(tag)))
            toggle->SetOnWithoutNotice(InForce().tags.contains(tag));
}

template <class T>
void Panel::Flip(std::set<T>& set, const T& value, bool meansOn) {
    const bool isAdded = set.erase(value) == 0;
    if (isAdded) set.insert(value);
    Audio::AudioManager::Instance().PlayCheckBoxSFX(isAdded == meansOn);
    SyncCheckBoxVisuals();
    Changed.Raise();
}

void Panel::ToggleCheckBox(const std::string& key) {
    Flip(InForce().off[isLoot_], key, false);
}

void Panel::ToggleTag(EItemTag tag) {
    Flip(InForce().tags, tag, true);
}

HandbokFilter Panel::Filter() const {
    const Choices& choices = isSelection_ ? selection_ : normal_;
    HandbokFilter filter;
    SyncRarity(choices, filter);
    SyncFilterTagsFromCheckBoxes(choices, filter);
    return filter;
}

// All of them is the same as none.
void Panel::SyncFilterTagsFromCheckBoxes(const Choices& choices, HandbokFilter& filter) {
    if (choices.tags.size() < std::size(kTags)) filter.FilterTags = choices.tags;
}

// The kinds go with the rarities.
void Panel::SyncRarity(const Choices& choices, HandbokFilter& filter) const {
    const auto isOn = [&](const char* key) { return !choices.off[isLoot_].contains(key); };
    for (std::int32_t rank = 0; rank < kRarityCount; ++rank)
        if (!isOn(kBoxes[rank].key)) filter.FilterRarities.erase(static_cast<EItemRarity>(rank));
    // The few unique items have no box of their own, and go with the legendary ones.
    if (!isLoot_ && !isOn("Rank5")) filter.FilterRarities.erase(EItemRarity::Unique);
    filter.FilterSellable = isOn("ShopItem");
    filter.FilterCombItem = isOn("CombItem");
    filter.FilterSpawnItem = isOn("SpawnItem");
    filter.FilterActiveSkill = isOn("ActiveSkill");
    filter.FilterPassiveSkill = isOn("PassiveSkill");
    filter.FilterToken = isOn("Token");
}

void HandbookFamilyName::OnPointerEnter(PointerEvent* /*event*/) {
    if (const HandbookScript* handbook = Object().TryGetAbove<HandbookScript>())
        handbook->lockTip->ShowLockTip(Transform().Position(),
                                       LocalizationKit::GetLocalizedText("UI_Gameplay", Name()));
}

void HandbookFamilyName::OnPointerExit(PointerEvent* /*event*/) {
    if (const HandbookScript* handbook = Object().TryGetAbove<HandbookScript>())
        handbook->lockTip->CloseLockTip();
}

}  // namespace game
