#include "skills/loot/skill_option_ui.h"

#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "player/weapon_skill_reward_catalog.h"
#include "presentation/audio/audio_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_texts.h"
#include "ui/tooltips/tooltip_tag_config.h"
#include "ui/widgets/looks/rarity_color_controller.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillOptionUI)
    .Field("nameText", &SkillOptionUI::nameText)
    .Field("stackText", &SkillOptionUI::stackText)
    .Field("descriptionText", &SkillOptionUI::descriptionText)
    .Field("activeText", &SkillOptionUI::activeText)
    .Field("restText", &SkillOptionUI::restText)
    .Field("iconImage", &SkillOptionUI::iconImage)
    .Field("selectButton", &SkillOptionUI::selectButton)
    .Field("rarityColorController", &SkillOptionUI::rarityColorController)
    .Field("rarityPips", &SkillOptionUI::rarityPips)
    .Field("rarityPipSprites", &SkillOptionUI::rarityPipSprites)
    .Field("skillTokenIcon", &SkillOptionUI::skillTokenIcon)
    .Field("skillTokenIcon1", &SkillOptionUI::skillTokenIcon1)
    .Field("skillBondIndicator", &SkillOptionUI::skillBondIndicator)
    .Field("skillBondIndicatorImage", &SkillOptionUI::skillBondIndicatorImage)
    .Field("skillBondIndicatorNormalSprite", &SkillOptionUI::skillBondIndicatorNormalSprite)
    .Field("skillBondIndicatorHoverSprite", &SkillOptionUI::skillBondIndicatorHoverSprite)
    .Field("skillBondHintPanel", &SkillOptionUI::skillBondHintPanel)
    .Field("skillBondHintContent", &SkillOptionUI::skillBondHintContent)
    .Field("skillBondHintItemTemplate", &SkillOptionUI::skillBondHintItemTemplate);

namespace {

constexpr Color SkillBondIndicatorNormalColor{0.9f, 0.12f, 0.12f, 1};
constexpr Color SkillBondIndicatorHighlightedColor{1, 1, 1, 1};
constexpr std::int32_t kRewardLevel = 3;

std::int32_t CapLevel(const SkillDataSO& data, std::int32_t level) {
    if (WeaponSkillRewardCatalog::IsReward(&data)) return kRewardLevel;
    return data.MaxStack >= 1 ? std::min(level, data.MaxStack) : level;
}

}  // namespace

void SkillOptionUI::OnCreate() {
    selectButton->clicked.listeners.Add(this, &SkillOptionUI::OnClick);
    if (!skillBondIndicator) return;
    EventTrigger& hover = skillBondIndicator->GetOrAdd<EventTrigger>();
    hover.Add(PointerEventKind::Enter, [this](PointerEvent*) { OnSkillBondIndicatorPointerEnter(); });
    hover.Add(PointerEventKind::Exit, [this](PointerEvent*) { OnSkillBondIndicatorPointerExit(); });
}

void SkillOptionUI::OnUpdate() {
    if (skillData && isForTouch_ != InputHelper::IsTouchInUse()) ShowHowToFire();
}

void SkillOptionUI::OnEnable() {
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { WriteBondLines(); });
    subscriptions_ += KeyBoardManager::OnKeyBindingChanged.Subscribe([this](auto...) {
        if (skillData) ShowHowToFire();
    });
}

void SkillOptionUI::OnDisable() {
    subscriptions_.Clear();
    OnSkillBondIndicatorPointerExit();
}

void SkillOptionUI::OnClick() {
    if (Clock().TimeScale() == 0) return;
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    if (onSelectCallback) onSelectCallback(SkillData(), *this);
    CompleteTweens(Transform());
    Transform().SetLocalScale(Vector3::One());
    PunchScale(Transform(), {-0.05f, -0.05f, -0.05f}, 0.1);
}

// ---- filling the card

void SkillOptionUI::SetSkillData(SkillDataSO& data, bool unfoldUpgradeInfo, SelectHandler onSelect) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    const Skill* owned = skills ? skills->FindSkillById(data.ID) : nullptr;
    const std::int32_t next =
        (owned ? owned->Stack() : 0) + 1 + SkillBondCombatEffects::GetFarTreasureOfferLevelBonus(&data);
    Levels levels{.target = CapLevel(data, next)};
    if (owned && !WeaponSkillRewardCatalog::IsReward(&data)) {
        if (unfoldUpgradeInfo)
            levels.target = owned->Stack();
        else
            levels.current = owned->Stack();
    }
    Fill(data, levels, std::move(onSelect));
}

void SkillOptionUI::SetSkillPreview(SkillDataSO& data, std::int32_t level) {
    Fill(data, {.target = CapLevel(data, std::max(level, 1))}, nullptr);
}

void SkillOptionUI::Fill(SkillDataSO& data, const Levels& levels, SelectHandler onSelect) {
    skillData = data;
    onSelectCallback = std::move(onSelect);
    iconImage->SetSprite(data.Icon);
    const std::string table = SkillTexts::Table(data), key = SkillTexts::Key(data.ID);
    LocalizationKit::SetLocalization(nameText.Get(), table, key + "_Name");
    stackText->SetText(levels.current ? Format("Lv.{0} → Lv.{1}", *levels.current, levels.target)
                                      : Format("Lv.{0}", levels.target));
    ShowHowToFire();
    ShowTokenIcons();
    LocalizationKit::SetLocalization(
        descriptionText.Get(), table, key + "_Desc",
        SkillTexts::CardArguments(data, levels.current.value_or(levels.target), levels.target));
    restText->Object().SetActive(SkillTexts::HasRestToTell(data));
    LocalizationKit::SetLocalization(restText.Get(), "UI_Gameplay", "SkillRest",
                                     SkillTexts::RestArguments(data));
    GameLog::LogFormat("技能稀有度：{0}", data.Rarity);
    if (rarityColorController) rarityColorController->SetRarityByInt(data.Rarity);
    if (rarityPips && data.Rarity >= 1 && data.Rarity <= std::ssize(rarityPipSprites))
        rarityPips->SetSprite(rarityPipSprites[static_cast<std::size_t>(data.Rarity - 1)]);
    RebuildBondHint();
}

void SkillOptionUI::ShowHowToFire() {
    isForTouch_ = InputHelper::IsTouchInUse();
    if (!activeText) return;
    activeText->Object().SetActive(skillData->SkillType == ESkillType::Active);
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    std::string key;
    if (keys && !isForTouch_) key = keys->GetKeyName(EKeyBoardType::ActiveSkill);
    if (key.empty())
        LocalizationKit::SetLocalization(activeText.Get(), "UI_Gameplay", "LootActive");
    else
        LocalizationKit::SetLocalization(activeText.Get(), "UI_Gameplay", "LootActiveKey", {key});
}

void SkillOptionUI::ShowTokenIcons() {
    std::vector<EItemTag> tags;
    if (!SkillDataManager::IsToken(SkillData()))
        tags = SkillTokenRequirementHelper::GetRequiredTags(SkillData());
    const Ref<TooltipTagConfigSO> tagConfigSO = Load<TooltipTagConfigSO>("SO/Tooltip/TooltipTagConfigSO");
    std::size_t index = 0;
    for (const Ref<Image>& icon : {skillTokenIcon, skillTokenIcon1}) {
        const Ref<Sprite> sprite =
            tagConfigSO && index < tags.size() ? tagConfigSO->GetTagSprite(tags[index]) : nullptr;
        ++index;
        if (!icon) continue;
        icon->SetSprite(sprite);
        icon->Object().SetActive(static_cast<bool>(sprite));
    }
}

// ---- bonds

void SkillOptionUI::RebuildBondHint() {
    for (const BondLine& line : std::exchange(bondLines_, {}))
        if (line.object) World().DestroyNow(*line.object);
    OnSkillBondIndicatorPointerExit();
    if (!skillBondIndicator || !skillBondHintPanel || !skillBondHintContent || !skillBondHintItemTemplate)
        return;

    const SkillManager* skills = SkillManager::TryGetExisting();
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas()) {
        const std::vector<std::string>& ids = bond->SkillIDs;
        if (!onSelectCallback || !skills || ids.size() != 2 || std::ranges::count(ids, skillData->ID) != 1)
            continue;
        const Skill* partner = skills->FindSkillById(ids[0] == skillData->ID ? ids[1] : ids[0]);
        if (partner && SkillBondAvailability::IsUnlocked(bond.Get()))
            AddBondLine(*bond, *partner->SkillData());
    }
    WriteBondLines();
    skillBondIndicator->SetActive(!bondLines_.empty());
}

void SkillOptionUI::AddBondLine(SkillBondDataSO& bond, const SkillDataSO& partner) {
    SceneObject& line =
        Instantiate(*skillBondHintItemTemplate, {.parent = skillBondHintContent.Get(), .active = true});
    if (SceneObject* own = line.FindPath("TopIcons/SkillIcon_Current"))
        own->Get<Image>().SetSprite(skillData->Icon);
    if (SceneObject* other = line.FindPath("TopIcons/SkillIcon_Partner"))
        other->Get<Image>().SetSprite(partner.Icon);
    bondLines_.push_back({line, bond});
}

void SkillOptionUI::WriteBondLines() {
    for (const BondLine& line : bondLines_)
        if (SceneObject* text = line.object->FindChild("Text_Description"))
            text->Get<Label>().SetText(line.bond->GetDescription());
    if (!bondLines_.empty()) Layouts::RebuildNow(*skillBondHintPanel);
}

void SkillOptionUI::ConfigureSkillBondHintPanelPosition(bool isRightmostOption) {
    if (!skillBondHintPanel) return;
    RectTransform& panel = skillBondHintPanel->Transform().MakeRect();
    if (!authoredBondPlacement_)
        authoredBondPlacement_ = {panel.AnchorMin(), panel.AnchorMax(), panel.Pivot(),
                                  panel.AnchoredPosition()};
    const Placement& left = *authoredBondPlacement_;
    const Placement right{{1 - left.anchorMax.x, left.anchorMin.y},
                          {1 - left.anchorMin.x, left.anchorMax.y},
                          {1 - left.pivot.x, left.pivot.y},
                          {-left.position.x, left.position.y}};
    const Placement& place = isRightmostOption ? left : right;
    panel.SetAll(place.anchorMin, place.anchorMax, place.pivot, place.position, panel.SizeDelta());
}

void SkillOptionUI::OnSkillBondIndicatorPointerEnter() {
    if (bondLines_.empty()) return;
    skillBondIndicatorImage->SetSprite(skillBondIndicatorHoverSprite);
    skillBondIndicatorImage->SetColor(SkillBondIndicatorHighlightedColor);
    KillTweens(skillBondIndicator->Transform());
    ScaleTo(skillBondIndicator->Transform(), 1.08f, 0.12).SetUnscaled();
    skillBondHintPanel->SetActive(true);
    Layouts::RebuildNow(*skillBondHintPanel);
    // A canvas of its own draws the panel above the neighbouring cards.
    const Canvas& around = Object().TryGetAbove<Canvas>()->Root();
    Canvas& lifted = skillBondHintPanel->GetOrAdd<Canvas>();
    lifted.SetOverridesSorting(true);
    lifted.SetSortingLayer(around.SortingLayer());
    lifted.SetSortingOrder(around.SortingOrder() + 1);
}

void SkillOptionUI::OnSkillBondIndicatorPointerExit() {
    if (skillBondHintPanel) skillBondHintPanel->SetActive(false);
    if (!skillBondIndicator || !skillBondIndicatorImage) return;
    KillTweens(skillBondIndicator->Transform());
    skillBondIndicator->Transform().SetLocalScale(Vector3::One());
    skillBondIndicatorImage->SetSprite(skillBondIndicatorNormalSprite);
    skillBondIndicatorImage->SetColor(SkillBondIndicatorNormalColor);
}

}  // namespace game
