/*
 * Shows the run's difficulty level on the HUD and explains it in a tooltip while the pointer is on
 * it. Each late update compares the run's current snapshot with a stored copy, and a difference
 * leads to Refresh, which replaces the copy and updates visibility, level text and tooltip. The
 * tooltip text is built from that copy, not from the live snapshot. Entering sets a hover flag
 * before refreshing, and hiding clears it, so a refresh knows whether details are open.
 */
#include "ui/hud/difficulty_indicator.h"

#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/text/label.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/hud/enemy_enhance_progress_tooltip.h"
#include "run/modes/difficulty_manager.h"
#include "run/setup/teleport_ui_localization.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(DifficultyIndicator)
    .Field("icon", &DifficultyIndicator::icon)
    .Field("normalSprite", &DifficultyIndicator::normalSprite)
    .Field("highlightSprite", &DifficultyIndicator::highlightSprite)
    .Field("levelText", &DifficultyIndicator::levelText)
    .Field("tooltip", &DifficultyIndicator::tooltip);
// ShowDetails searches the world for a tooltip when this field is empty.
MAY_STAY_EMPTY(DifficultyIndicator, "tooltip");

namespace {

// The texts mark their numbers for the portal's light paper. The tooltip is dark.
constexpr std::string_view kColorOnLight = "#C40000", kColorOnDark = "#FF9C8A";

const RunDifficultySnapshot* TryGetCurrentSnapshot() {
    const DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    return difficulty ? difficulty->CurrentSnapshot() : nullptr;
}

}  // namespace

void DifficultyIndicator::OnEnable() {
    // A language change leaves the snapshot equal, so OnLateUpdate would not notice it.
    localeSubscription_ =
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { Refresh(); });
    Refresh();
}

void DifficultyIndicator::OnDisable() {
    localeSubscription_.Disconnect();
    HideDetails();
    snapshot_.reset();
}

void DifficultyIndicator::OnLateUpdate() {
    const RunDifficultySnapshot* current = TryGetCurrentSnapshot();
    // An empty copy differs from any snapshot, so the first one causes a refresh. With no current
    // snapshot, a refresh comes only while an old copy is still held.
    if (current ? snapshot_ != *current : snapshot_.has_value()) Refresh();
}

void DifficultyIndicator::Refresh() {
    const RunDifficultySnapshot* current = TryGetCurrentSnapshot();
    snapshot_ = current ? std::optional(*current) : std::nullopt;
    // Level() reads the stored copy, so the copy must be replaced before this line.
    const bool isShown = Level() >= 1;
    if (auto* visibility = TryGet<CanvasGroup>()) {
        visibility->SetAlpha(isShown ? 1 : 0);
        visibility->SetBlocksPointer(isShown);
        visibility->SetInteractable(isShown);
    }
    if (auto* element = TryGet<LayoutElement>()) element->SetIgnoresLayout(!isShown);
    if (levelText) levelText->SetText(ToText(Level()));
    if (!isShown) HideDetails();
    // If the level is hidden, HideDetails has just cleared the flag and nothing reopens. Otherwise
    // an open tooltip gets the new text.
    if (isHovered_) ShowDetails();
}

void DifficultyIndicator::OnPointerEnter(PointerEvent* /*event*/) {
    // Asks for the live snapshot, since the stored copy may lag behind until the next late update.
    if (GetLevel(TryGetCurrentSnapshot()) == 0) return;
    isHovered_ = true;
    if (icon) icon->SetSprite(highlightSprite);
    Refresh();
}

void DifficultyIndicator::OnPointerExit(PointerEvent* /*event*/) {
    if (!MobileTooltipInteraction::IsPinned(this)) HideDetails();
}

void DifficultyIndicator::OnPointerClick(PointerEvent* event) {
    MobileTooltipInteraction::HandleClick(
        *this, event, [=, this] { OnPointerEnter(event); }, [this] { HideDetails(); });
}

void DifficultyIndicator::HideDetails() {
    // The old flag decides: a call while nothing is hovered, as from Refresh at level 0, leaves
    // the tooltip alone. The icon is reset either way.
    if (std::exchange(isHovered_, false) && tooltip) tooltip->HideTooltip();
    if (icon) icon->SetSprite(normalSprite);
}

void DifficultyIndicator::OnScroll(PointerEvent* event) {
    if (isHovered_ && tooltip) tooltip->ScrollDetails(event);
}

void DifficultyIndicator::ShowDetails() {
    if (!tooltip) tooltip = World().FindFirst<EnemyEnhanceProgressTooltip>(true);
    // DescribeDifficulty reads the copy without a check of its own, so it must be present here.
    if (tooltip && snapshot_) tooltip->ShowDetails(Object(), DescribeDifficulty());
}

std::string DifficultyIndicator::DescribeDifficulty() const {
    using Texts = TeleportUILocalization;
    const std::int32_t level = Level();
    if (snapshot_->Mode != DifficultyMode::Custom) {
        std::string text =
            "<b>" + Texts::Get("DifficultyFormat", Format("难度 {0}", level), {level}) + "</b>";
        // Preset levels add up: level 3 lists the descriptions of tiers 1, 2 and 3.
        for (std::int32_t tier = 1; tier <= level; ++tier)
            text += "\n- " + Texts::Get(Format("Difficulty{0}Description", tier), "");
        return text;
    }
    std::string text = Format("<b>{0} · {1}</b>", Texts::Get("CustomDifficultyName", "自定义难度"), level);
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    // Entries at level 0 or below, and those with no definition, get no line. Without a profile
    // that holds for all of them, and the heading stands alone.
    for (const DifficultyModifierSnapshotEntry& entry : snapshot_->ActiveModifiers)
        if (const auto* definition =
                profile && entry.Level > 0 ? ResolveDefinition(*profile, entry) : nullptr)
            text += "\n- " + ReplaceAll(Texts::GetCustomDifficultyDescription(*definition, entry.Level),
                                        kColorOnLight, kColorOnDark);
    if (level > DifficultyRewardRules::HighestRewardedLevel)
        text += "\n" + Texts::Get("DifficultyRewardLimit", "", {DifficultyRewardRules::HighestRewardedLevel});
    return text;
}

// Older saves have no selection key, and several choices may share one modifier.
const CustomDifficultyModifierDefinition* DifficultyIndicator::ResolveDefinition(
    const DifficultyProfile& profile, const DifficultyModifierSnapshotEntry& entry) {
    if (const auto* chosen = profile.GetCustomModifier(entry.SelectionKey)) return chosen;
    // With no match by key, the parameter values tell apart choices that share a modifier. If two
    // choices give 10 and 20 at the entry's level, an entry holding 20 finds the second.
    for (const CustomDifficultyModifierDefinition& candidate : profile.CustomModifiers())
        if (candidate.ModifierId == entry.ModifierId &&
            DifficultyParameterUtility::BuildTypedParamValues(
                candidate.ParamTypes, candidate.GetParamValues(entry.Level)) == entry.ParamValues)
            return &candidate;
    // The last resort matches by modifier alone, so its values may differ from the entry's.
    return profile.GetFirstCustomModifierById(entry.ModifierId);
}

}  // namespace game
