#include "skills/hud/skill_item_ui.h"

#include "core/language/localization_kit.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/numbers.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "engine/window/screen.h"
#include "field/grid/input/key_board_manager.h"
#include "field/grid/input/mouse_input_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_reward_catalog.h"
#include "run/loop/level_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_texts.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/widgets/looks/rarity_color_controller.h"

namespace game {

REGISTER_TYPE(SkillItemUI)
    .Field("iconImage", &SkillItemUI::iconImage)
    .Field("maskImage", &SkillItemUI::maskImage)
    .Field("bgImage", &SkillItemUI::bgImage)
    .Field("tooltipBackgroundImage", &SkillItemUI::tooltipBackgroundImage)
    .Field("stackText", &SkillItemUI::stackText)
    .Field("tooltipText", &SkillItemUI::tooltipText)
    .Field("activeTip", &SkillItemUI::activeTip)
    .Field("tooltip", &SkillItemUI::tooltip)
    .Field("rarityColorController", &SkillItemUI::rarityColorController)
    .Field("pinkMaskMaterial", &SkillItemUI::pinkMaskMaterial)
    .Field("skillBondPointContainer", &SkillItemUI::skillBondPointContainer)
    .Field("skillBondPointTemplate", &SkillItemUI::skillBondPointTemplate)
    .Field("skillBondHintPanel", &SkillItemUI::skillBondHintPanel)
    .Field("skillBondHintItemTemplate", &SkillItemUI::skillBondHintItemTemplate)
    .Field("skillBondHintSpacing", &SkillItemUI::skillBondHintSpacing)
    .Field("skillBondScreenPadding", &SkillItemUI::skillBondScreenPadding)
    .Field("tooltipFormat", &SkillItemUI::tooltipFormat)
    .Field("passiveBGSprite", &SkillItemUI::passiveBGSprite)
    .Field("activeBGSprite", &SkillItemUI::activeBGSprite)
    .Field("feedbackBounce", &SkillItemUI::feedbackBounce)
    .Field("feedbackFlash", &SkillItemUI::feedbackFlash);
MAY_STAY_EMPTY(SkillItemUI, "passiveBGSprite");

namespace {

constexpr std::int32_t DragonSkillLegendaryRarity = 3, kWeaponSkillRarity = 3, kStatusRarity = 1;
constexpr std::int32_t kHighestWeaponSkillLevel = 3;
// As dark as the dragon's skill while that can't be used.
constexpr Color kRestingIcon{0.38f, 0.34f, 0.4f, 1};
constexpr std::int32_t TooltipSortingOrderOffset = 10;
constexpr std::string_view TooltipSortingLayerName = "TooltipUI";

// Lets an image that is otherwise clear shine up and fade.
class ImageFlash : public Feedback {
public:
    Ref<Image> target;
    float duration = 0.3f;

    float Play(Component&) override {
        Stop();
        if (!target) return 0;
        target->SetAlpha(1);
        fade_ = FadeTo(*target, 0, duration);
        return duration;
    }
    void Stop() override { fade_.Complete(); }

private:
    Tween fade_;
};
REGISTER_TYPE(ImageFlash)
    .Base<Feedback>()
    .Field("target", &ImageFlash::target)
    .Field("duration", &ImageFlash::duration);

bool IsPointerInputOpen() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    return !input || input->IgnoreLevelStateInputEnabled();
}

std::string Describe(const SkillDataSO& skill, std::int32_t level) {
    const std::string description = SkillTexts::Description(skill, level), rest = SkillTexts::Rest(skill);
    return rest.empty() ? description : Format("{0}\n<size=22>{1}</size>", description, rest);
}

void HidePanel(SceneObject* panel) {
    if (!panel) return;
    panel->SetActive(false);
    if (Canvas* canvas = panel->TryGet<Canvas>()) canvas->SetOverridesSorting(false);
}

}  // namespace

// ---- what it shows

void SkillItemUI::Initialize(SkillDataSO& skillData, std::int32_t stack) {
    Show({.skill = &skillData}, stack, skillData.Rarity);
    if (SkillDataManager::IsToken(&skillData) && rarityColorController)
        rarityColorController->SetMaterial(pinkMaskMaterial);
    if (IsActiveSkill()) Object().GetOrAdd<CanvasGroup>();
}

void SkillItemUI::InitializeWeaponSkill(WeaponSkillDataSO& skillData, std::int32_t level) {
    Show({.weaponSkill = &skillData}, Clamp(level, 1, kHighestWeaponSkillLevel), kWeaponSkillRarity);
}

void SkillItemUI::InitializeDragonSkill(DragonSkillDataSO& skillData, std::function<void()> onClick) {
    Show({.dragonSkill = &skillData, .dragonSkillClick = std::move(onClick)}, 0, DragonSkillLegendaryRarity);
    UpdateDragonSkillKeyDisplay();
    bgImage->SetMaterial(nullptr);
    if (Image* keyCap = activeTip->TryGet<Image>()) keyCap->SetMaterial(nullptr);
}

void SkillItemUI::InitializeTemporaryStatus(std::string statusId, Sprite* icon, std::string displayName,
                                            std::string description, std::int32_t remainingRounds) {
    Show({.statusId = std::move(statusId)}, 0, kStatusRarity);
    UpdateTemporaryStatus(icon, std::move(displayName), std::move(description), remainingRounds);
}

void SkillItemUI::UpdateTemporaryStatus(Sprite* icon, std::string displayName, std::string description,
                                        std::int32_t remainingRounds) {
    if (content_.statusId.empty()) return;
    content_.statusIcon = icon;
    content_.statusName = std::move(displayName);
    content_.statusDescription = std::move(description);
    SetStack(std::max(remainingRounds, 0));
}

void SkillItemUI::Show(Content content, std::int32_t stack, std::int32_t rarity) {
    ResetBondHints();
    content_ = std::move(content);
    maskImage->SetKind(ImageKind::Filled);
    maskImage->SetFillMethod(FillMethod::Vertical);
    maskImage->SetFillAmount(0);
    bgImage->SetSprite(IsActiveSkill() || content_.dragonSkill ? activeBGSprite : passiveBGSprite);
    if (activeTip) activeTip->SetActive(static_cast<bool>(content_.dragonSkill));
    if (rarityColorController) rarityColorController->SetRarityByInt(rarity);
    SetStack(stack);
    tooltip->SetActive(false);
    Refit();
}

void SkillItemUI::SetStack(std::int32_t stack) {
    _stack = WeaponSkillRewardCatalog::IsReward(SkillData()) ? kHighestWeaponSkillLevel : stack;
    UpdateUI();
    UpdateTooltip();
}

void SkillItemUI::ShowInPlace(SkillDataSO* shown) {
    if (!content_.skill) return;
    content_.shownInPlace = shown;
    if (rarityColorController) rarityColorController->SetRarityByInt(ShownSkill()->Rarity);
    SetStack(_stack);
}

SkillDataSO* SkillItemUI::ShownSkill() const {
    return content_.shownInPlace ? content_.shownInPlace.Get() : SkillData();
}

bool SkillItemUI::IsActiveSkill() const {
    return content_.skill && content_.skill->SkillType == ESkillType::Active;
}

void SkillItemUI::UpdateUI() {
    if (content_.dragonSkill)
        iconImage->SetSprite(content_.dragonSkill->icon);
    else if (content_.weaponSkill)
        iconImage->SetSprite(content_.weaponSkill->GetDisplayIcon());
    else
        iconImage->SetSprite(content_.skill ? ShownSkill()->Icon : content_.statusIcon);
    UpdateBrightness();
    // One that only rests has none to count, and its level would be taken for uses.
    const bool countsUses = IsActiveSkill() && NewMetaSkillHelpers::IsInCombat();
    ShowStackText(countsUses ? usesLeft_.value_or(0) : _stack, (!countsUses || usesLeft_) &&
                                                                   !content_.dragonSkill &&
                                                                   !SkillDataManager::IsToken(SkillData()));
}

void SkillItemUI::UpdateBrightness() {
    const bool isResting = IsActiveSkill() && !NewMetaSkillHelpers::IsInCombat();
    iconImage->SetColor(isResting ? kRestingIcon : Color::White());
}

void SkillItemUI::SetUsesLeft(std::optional<std::int32_t> uses) {
    if (std::exchange(usesLeft_, uses) != uses) UpdateUI();
}

void SkillItemUI::SetBehindButton(bool isBehind) {
    isBehindButton_ = isBehind;
    UpdateUI();
}

void SkillItemUI::ShowStackText(std::int32_t number, bool isVisible) {
    if (!stackText) return;
    // The number stands on a disc, which comes and goes with it.
    stackText->Object().Parent()->SetActive(isVisible && !isBehindButton_);
    stackText->SetText(ToText(number));
}

void SkillItemUI::UpdateTooltip() {
    std::string name = content_.statusName, description = content_.statusDescription;
    if (const SkillDataSO* skill = ShownSkill()) {
        name = SkillTexts::Name(*skill);
        description = Describe(*skill, _stack);
    } else if (content_.weaponSkill) {
        name = content_.weaponSkill->GetLocalizedName();
        description = content_.weaponSkill->GetDescription(_stack, true);
    } else if (content_.dragonSkill) {
        name = content_.dragonSkill->GetLocalizedName();
        description = content_.dragonSkill->GetLocalizedDescription();
    }
    if (name.empty()) return;
    tooltipText->SetText(Format(tooltipFormat, name, description));
    Layouts::RebuildNow(*tooltip);
    for (const BondLine& line : bondLines_) line.text->SetText(BuildSkillBondHintText(*line.bond));
}

SceneObject& SkillItemUI::CreatePreview(const std::string& name, const std::string& description,
                                        SceneObject& parent) const {
    SceneObject& card = Instantiate(*tooltip, parent);
    if (Label* text = card.TryGetBelow<Label>(true)) text->SetText(Format(tooltipFormat, name, description));
    for (Graphic* graphic : card.GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
    card.Transform().SetLocalScale(Vector3::One());
    card.SetActive(true);
    return card;
}

SceneObject& SkillItemUI::CreateDescriptionPreview(const SkillDataSO& skillData, SceneObject& parent,
                                                   std::int32_t level) const {
    SceneObject& card = CreatePreview(SkillTexts::Name(skillData), Describe(skillData, level), parent);
    Ref<Material> material;
    if (SkillDataManager::IsToken(&skillData))
        material = pinkMaskMaterial;
    else if (rarityColorController)
        material = rarityColorController->GetMaterialByRarity(
            static_cast<EItemRarity>(Clamp(skillData.Rarity - 1, 0, static_cast<int>(EItemRarity::Unique))));
    if (auto* colors = card.TryGetBelow<RarityColorController>(true); colors && material)
        colors->SetMaterial(material);
    return card;
}

// ---- charge and feedback

void SkillItemUI::SetMaskRatio(float ratio) {
    maskImage->SetFillAmount(1 - ratio);
    if (ratio < 1) isCharged = false;
}

void SkillItemUI::PlayChargedFeedback(bool isActive, float ratio) {
    if (!isActive || ratio < 1 || isCharged) return;
    isCharged = true;
    PlayBounceFeedback();
    PlayFlashFeedback();
}

void SkillItemUI::PlayBounceFeedback() {
    if (feedbackBounce) feedbackBounce->Play();
}

void SkillItemUI::PlayFlashFeedback() {
    if (feedbackFlash) feedbackFlash->Play();
}

void SkillItemUI::SetDragonSkillUsageDisplay(std::int32_t remainingUses, bool visible) {
    if (content_.dragonSkill) ShowStackText(std::max(remainingUses, 0), visible);
}

void SkillItemUI::UpdateKeyDisplay(EKeyBoardType action) {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    Label* text = activeTip ? activeTip->TryGetBelow<Label>() : nullptr;
    if (!keys || !text) return;
    text->SetText(keys->GetKeyName(action));
    // A key may be given to something else.
    activeTip->Get<Image>().SetEnabled(!text->Text().empty());
}

void SkillItemUI::OnKeyBindingChanged(EKeyBoardType action, EKeySlot, std::int32_t) {
    if ((action == EKeyBoardType::DragonSkill && content_.dragonSkill) ||
        (action == EKeyBoardType::ActiveSkill && IsActiveSkill()))
        UpdateKeyDisplay(action);
}

void SkillItemUI::SetCombatVisible(bool isVisible) {
    CanvasGroup* group = TryGet<CanvasGroup>();
    if (!IsActiveSkill() || !group) return;
    group->SetAlpha(isVisible ? 1 : 0);
    group->SetBlocksPointer(isVisible);
    group->SetInteractable(isVisible);
}

// ---- bonds

void SkillItemUI::ResetBondHints() {
    if (skillBondHintPanel) skillBondHintPanel->SetActive(false);
    if (skillBondPointContainer) skillBondPointContainer->SetActive(false);
    for (const Ref<SceneObject>& point : std::exchange(skillBondPointItems, {}))
        if (point) World().DestroyNow(*point);
    for (const BondLine& line : std::exchange(bondLines_, {}))
        if (line.object) World().DestroyNow(*line.object);
}

void SkillItemUI::RefreshSkillBondHints(std::span<const Ref<SkillBondDataSO>> bonds) {
    ResetBondHints();
    if (!content_.skill) return;
    for (const Ref<SkillBondDataSO>& bond : bonds) {
        if (bond->SkillIDs.size() != 2 || !SkillBondAvailability::IsUnlocked(bond.Get())) continue;
        if (!TryAddBondLine(*bond) || !SkillBondRuntimeService::IsActive(bond->ID)) continue;
        if (!skillBondPointTemplate || !skillBondPointContainer) continue;
        skillBondPointItems.emplace_back(Instantiate(*skillBondPointTemplate, *skillBondPointContainer));
        skillBondPointContainer->SetActive(true);
    }
}

bool SkillItemUI::TryAddBondLine(SkillBondDataSO& bond) {
    if (!skillBondHintItemTemplate || !skillBondHintPanel) return false;
    SceneObject& line = Instantiate(*skillBondHintItemTemplate, *skillBondHintPanel);
    Image* plate = line.TryGetBelow<Image>(true);
    Label* text = line.TryGetBelow<Label>(true);
    if (!plate || !text) {
        World().DestroyNow(line);
        return false;
    }
    if (tooltipBackgroundImage) {
        plate->SetSprite(tooltipBackgroundImage->Sprite());
        plate->SetMaterial(tooltipBackgroundImage->Material());
    }
    text->SetMaskable(false);
    text->SetText(BuildSkillBondHintText(bond));
    bondLines_.push_back({line, text, bond});
    return true;
}

std::string SkillItemUI::BuildSkillBondHintText(const SkillBondDataSO& bond) {
    return LocalizationKit::GetLocalizedText("UI_Gameplay", "SkillBondLine",
                                             {bond.GetSkillDisplayNames(" + "), bond.GetDescription()});
}

// Below the tooltip where it fits or where there is more room, else above it; always within the screen.
void SkillItemUI::PlaceBondPanel() {
    RectTransform& panel = skillBondHintPanel->Transform().MakeRect();
    Camera* camera = CameraOf(Transform());
    const auto tip = tooltip->Transform().MakeRect().WorldCorners(), own = panel.WorldCorners();
    const Vector2 bottom = WorldToScreen(camera, tip[0]), top = WorldToScreen(camera, tip[1]);
    const Vector2 size = WorldToScreen(camera, own[2]) - WorldToScreen(camera, own[0]);
    const Vector2 screen = World().Module<Screen>().Size();
    const float padding = skillBondScreenPadding, spacing = skillBondHintSpacing;

    const float roomBelow = bottom.y - padding, roomAbove = screen.y - top.y - padding;
    const bool hangsBelow = roomBelow >= size.y + spacing || roomBelow >= roomAbove;
    const float lowest = hangsBelow ? size.y + padding : padding;
    const float highest = std::max(lowest, screen.y - padding - (hangsBelow ? 0 : size.y));
    const Vector2 place{Clamp(bottom.x, padding, std::max(padding, screen.x - padding - size.x)),
                        Clamp(hangsBelow ? bottom.y - spacing : top.y + spacing, lowest, highest)};
    panel.SetPivot({0, hangsBelow ? 1.0f : 0.0f});
    if (Vector3 world;
        ScreenToWorld(skillBondHintPanel->Parent()->Transform().MakeRect(), place, camera, world))
        skillBondHintPanel->Transform().SetPosition(world);
}

// ---- the pointer

bool SkillItemUI::IsHitAt(Vector2 screenPoint) const {
    const CanvasGroup::Combined groups = CanvasGroup::Above(Object());
    if (!Object().IsActive() || !groups.isInteractable || !groups.blocksPointer) return false;
    Camera* camera = CameraOf(Transform());
    for (SceneObject* at = &Object(); at; at = at->Parent()) {
        const Component* mask = at->TryGet<RectMask>();
        if (!mask) mask = at->TryGet<ImageMask>();
        const bool limits = at == &Object() || (mask && mask->IsEnabled());
        if (limits && !ContainsScreenPoint(at->Transform().MakeRect(), screenPoint, camera)) return false;
    }
    return true;
}

void SkillItemUI::OnPointerEnter(PointerEvent* event) {
    if (!IsPointerInputOpen()) return;
    if (event && (MobileTooltipInteraction::Enabled() || !IsHitAt(event->position))) return;
    ShowTooltip();
}

void SkillItemUI::OnPointerExit(PointerEvent*) {
    if (!_tooltipPinned) DismissTooltip();
}

void SkillItemUI::OnPointerClick(PointerEvent* event) {
    if (!IsPointerInputOpen() || (event && event->button != PointerButton::Left)) return;
    const bool casts = IsActiveSkill() || content_.dragonSkill;
    // A finger reads a slot, except where it must cast: the dragon's skills also serve in the shop.
    if (MobileTooltipInteraction::Enabled() && !(casts && NewMetaSkillHelpers::IsInCombat())) {
        if (event && event->isDragging) return;
        const bool castsOnSecondTap = content_.dragonSkill && MobileTooltipInteraction::IsSecondTap(this);
        _tooltipPinned = MobileTooltipInteraction::Toggle(this, [self = Ref(this)] {
            if (self) self->DismissTooltip();
        });
        if (_tooltipPinned) ShowTooltip();
        if (!castsOnSecondTap) return;
    }
    if (content_.dragonSkillClick)
        content_.dragonSkillClick();
    else if (SkillManager* skills = SkillManager::TryGetExisting(); skills && casts)
        skills->TryExecuteManualSkill();
}

// The slots shrink where they are many; what they say must still be readable.
void SkillItemUI::KeepSize(SceneObject& panel) const {
    const Canvas* around = Object().TryGetAbove<Canvas>();
    const float slot = Transform().WorldScale().x;
    if (around && slot > 0)
        panel.Transform().SetLocalScale(Vector3::One() * (around->Transform().WorldScale().x / slot));
}

void SkillItemUI::Refit() {
    if (activeTip) KeepSize(*activeTip);
    if (stackText) KeepSize(*stackText->Object().Parent());
    if (tooltip->IsActive()) ShowTooltip();
}

void SkillItemUI::ShowTooltip() {
    tooltip->SetActive(true);
    KeepSize(*tooltip);
    UpdateTooltip();
    LiftAboveAll(*tooltip);
    if (bondLines_.empty()) return;
    skillBondHintPanel->SetActive(true);
    KeepSize(*skillBondHintPanel);
    Layouts::RebuildNow(*skillBondHintPanel);
    PlaceBondPanel();
    LiftAboveAll(*skillBondHintPanel);
}

// Takes the panel out of the pager's mask and puts it above the other screens.
void SkillItemUI::LiftAboveAll(SceneObject& panel) const {
    const Canvas* around = Object().TryGetAbove<Canvas>();
    if (!around) return;
    panel.VisitBelow([&](SceneObject& part) { part.SetLayer(around->Object().Layer()); });
    for (Graphic* graphic : panel.GetAllBelow<Graphic>(true)) {
        graphic->SetPointerTarget(false);
        graphic->SetMaskable(false);
    }
    const Canvas& root = around->Root();
    Canvas& canvas = panel.GetOrAdd<Canvas>();
    canvas.SetOverridesSorting(true);
    canvas.SetSortingLayer(sorting_layers::Exists(TooltipSortingLayerName)
                               ? sorting_layers::IdOf(TooltipSortingLayerName)
                               : root.SortingLayer());
    canvas.SetSortingOrder(root.SortingOrder() + TooltipSortingOrderOffset);
}

void SkillItemUI::DismissTooltip() {
    _tooltipPinned = false;
    HidePanel(tooltip.Get());
    HidePanel(skillBondHintPanel.Get());
}

void SkillItemUI::OnEnable() {
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { UpdateTooltip(); });
    subscriptions_ += KeyBoardManager::OnKeyBindingChanged.Subscribe(this, &SkillItemUI::OnKeyBindingChanged);
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState) {
        if (IsActiveSkill()) UpdateUI();
    });
    UpdateTooltip();
}

void SkillItemUI::OnDisable() {
    if (MobileTooltipInteraction::IsPinned(this)) MobileTooltipInteraction::CancelGesture();
    subscriptions_.Clear();
    DismissTooltip();
}

}  // namespace game
