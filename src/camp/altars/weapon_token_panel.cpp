/*
 * Finds the nearest altar that the player touches and puts a shared card and an interact prompt
 * over it. One of the enabled triggers makes this search for the rest once a frame and keeps the
 * result in a variable that they share. A new result refills the card and restarts its animation,
 * while the prompt is checked again each frame. The card itself then turns the altar's world
 * position into a place on its canvas. Apart from this, the last two types let a box open a window
 * once its function is available.
 */
#include "camp/altars/weapon_token_panel.h"

#include "camp/altars/weapon_stand.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/weapon_data.h"
#include "core/language/localization_kit.h"
#include "core/variants/content_variant_text.h"
#include "engine/bodies/collider.h"
#include "engine/language/localized_text.h"
#include "engine/render/camera.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/player_controller.h"
#include "meta/item_unlocker_panel.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_manager.h"
#include "skills/skill_data_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

namespace game {
namespace {

constexpr const char* UiTableName = "UI_Unlock";
constexpr const char *WeaponDescTableName = "Weapon", *TowerDescTableName = "Tower";
constexpr const char* TokenLockedLocalizationKey = "WeaponStand_TokenLocked";
constexpr float kHiddenScale = 0.95f;
constexpr Color kInk{0, 0, 0, 1}, kNotYetInk{0.55f, 0.1f, 0.1f, 1}, kTooDearInk{0.75f, 0.08f, 0.08f, 1};

// The enabled triggers, in the order in which they were enabled. These are plain pointers, so
// OnDisable has to take a trigger out before it goes away.
std::vector<WeaponTokenTrigger*> allTriggers;
// The trigger that has the card and the prompt now, or null when no altar is near.
Ref<WeaponTokenTrigger> currentTrigger;

REGISTER_HOOK(ProcessStage::Reset, "WeaponTokenTrigger", [] { allTriggers.clear(); });

// A missing box and a box without a label both give null, so the two setters below skip them
// alike.
Label* LabelIn(const Ref<SceneObject>& box) {
    return box ? box->TryGetBelow<Label>(true) : nullptr;
}

// Writes finished text. The counterpart for text that stays bound to a table is BindInfoText, and
// a label may pass from one to the other as the altars change.
void SetInfoText(const Ref<SceneObject>& box, const std::string& text, Color color = kInk) {
    Label* label = LabelIn(box);
    if (!label) return;
    // A binding left by an earlier BindInfoText would otherwise stay in charge of the label and
    // could put its own text over this one.
    if (auto* binding = label->TryGet<LocalizedText>()) binding->SetEnabled(false);
    label->SetText(ContentVariantTextSprites::ResolveText(text));
    label->SetColor(color);
}

void BindInfoText(const Ref<SceneObject>& box, std::string table, std::string key,
                  TextArguments arguments = {}) {
    Label* label = LabelIn(box);
    if (!label) return;
    LocalizationKit::SetLocalization(label, std::move(table), std::move(key), std::move(arguments));
    // SetInfoText may have switched the binding off on this same label.
    label->Get<LocalizedText>().SetEnabled(true);
    // ShowRepair can leave TInfo in a red ink, which must not carry over to the next altar's text.
    label->SetColor(kInk);
}

bool TryBindLocalizedDescription(const Ref<SceneObject>& box, const std::string& table,
                                 const std::string& key) {
    // A lookup without an entry gives the key back, so "Bow_Desc" returned for "Bow_Desc" means
    // that there is no such text. The box is then left alone and the caller can try another table.
    if (LocalizationKit::GetLocalizedTextOrOriginal(table, key) == key) return false;
    BindInfoText(box, table, key);
    return true;
}

// Looks at the first id alone: a list that starts with an empty id counts as no token.
bool HasToken(std::span<const std::string> tokenIds) {
    return !tokenIds.empty() && !tokenIds.front().empty();
}

// Empty when she has them all.
std::string FirstLockedToken(std::span<const std::string> tokenIds) {
    const auto found = std::ranges::find_if_not(
        tokenIds, [](const std::string& id) { return TokenUnlockState::IsTokenUnlocked(id); });
    return found == tokenIds.end() ? "" : *found;
}

// Without a sprite the image is switched off, so no blank or old picture stays on the card.
void ShowPicture(const Ref<Image>& image, Ref<Sprite> sprite) {
    if (!image) return;
    // This has to come before the next line, which moves the sprite away and leaves nothing to
    // test.
    image->SetEnabled(static_cast<bool>(sprite));
    image->SetSprite(std::move(sprite));
}

}  // namespace

REGISTER_TYPE(WeaponTokenPanel)
    .Field("showDuration", &WeaponTokenPanel::showDuration)
    .Field("hideDuration", &WeaponTokenPanel::hideDuration)
    .Field("floatDistance", &WeaponTokenPanel::floatDistance)
    .Field("floatDuration", &WeaponTokenPanel::floatDuration)
    .Field("WInfo", &WeaponTokenPanel::WInfo)
    .Field("TInfo", &WeaponTokenPanel::TInfo)
    .Field("WImage", &WeaponTokenPanel::WImage)
    .Field("TImage", &WeaponTokenPanel::TImage)
    .Field("tokenLockedSprite", &WeaponTokenPanel::tokenLockedSprite)
    .Field("PivotRectTransform", &WeaponTokenPanel::PivotRectTransform)
    .Field("ContentRectTransform", &WeaponTokenPanel::ContentRectTransform)
    .Field("Offset", &WeaponTokenPanel::Offset);
REGISTER_TYPE(WeaponTokenTrigger).Field("offset", &WeaponTokenTrigger::offset);
REGISTER_TYPE(OpenWeaponSkillUnlocker)
    .Base<InteractionSpot>()
    .Field("panel", &OpenWeaponSkillUnlocker::panel)
    .Field("allowDirectInteraction", &OpenWeaponSkillUnlocker::allowDirectInteraction);
REGISTER_TYPE(CampWeaponSkillBox).Base<InteractionSpot>();

// ---- the card

void WeaponTokenPanel::OnCreate() {
    // The resting place and scale are read before a tween has touched them. Showing and hiding
    // both start from or lead to these values, so the card doesn't drift however often it is
    // interrupted.
    contentBaseLocalPosition_ = ContentRectTransform->Transform().LocalPosition();
    contentOriginalLocalScale_ = ContentRectTransform->Transform().LocalScale();
    contentHiddenLocalScale_ = contentOriginalLocalScale_ * kHiddenScale;
    // Adds the group if it is missing, because the animations later fetch it without a test.
    ContentRectTransform->GetOrAdd<CanvasGroup>().SetAlpha(0);
    ContentRectTransform->SetActive(false);
}

void WeaponTokenPanel::OnLateUpdate() {
    const Canvas* canvas = Object().TryGetAbove<Canvas>();
    const Camera* camera = World().Module<Cameras>().Main();
    if (!ContentRectTransform->IsActive() || !canvas || !camera) return;
    Vector2 place;
    // The target goes from world to screen and from there into this panel's own rectangle. If that
    // conversion fails, the pivot keeps its last place. The bobbing moves the content inside the
    // pivot, so the two positions don't overwrite each other.
    if (ScreenToLocal(Transform().MakeRect(), camera->WorldToScreen(targetPos_ + Offset).XY(),
                      canvas->EventCamera(), place))
        PivotRectTransform->Transform().SetLocalPosition({place.x, place.y, 0});
}

// Show calls this with false to clear the token text and picture of the last altar, so a weapon
// without a token shows neither.
void WeaponTokenPanel::SetRepairMode(bool isRepair) {
    if (TInfo) TInfo->SetActive(isRepair);
    ShowPicture(TImage, isRepair ? tokenLockedSprite : nullptr);
}

void WeaponTokenPanel::Show(Vector3 position, const std::string& weaponId,
                            std::span<const std::string> tokenIds) {
    SetRepairMode(false);
    BindWeaponInfo(weaponId);
    UpdateWImage(weaponId);
    if (HasToken(tokenIds)) {
        BindTokenInfo(tokenIds);
        UpdateTImage(tokenIds);
    }
    PlayShowAnimation(position);
}

// The description comes from the first source that has one. For an id "Bow" these are "Bow_Desc"
// in the weapon table, "T_Bow_Desc" in the tower table, the record's own Description, and at last
// the bare id "Bow".
void WeaponTokenPanel::BindWeaponInfo(const std::string& weaponId) {
    BindInfoText(ContentRectTransform->FindBelow("WName"), WeaponDescTableName, weaponId + "_Name");
    if (TryBindLocalizedDescription(WInfo, WeaponDescTableName, weaponId + "_Desc") ||
        TryBindLocalizedDescription(WInfo, TowerDescTableName, "T_" + weaponId + "_Desc"))
        return;
    const Ref<WeaponDataSO> record = Load<WeaponDataSO>("SO/Weapons/" + weaponId);
    SetInfoText(WInfo, record && !record->Description.empty() ? record->Description : weaponId);
}

void WeaponTokenPanel::UpdateWImage(const std::string& weaponId) const {
    if (const Ref<WeaponDataSO> record = Load<WeaponDataSO>("SO/Weapons/" + weaponId))
        ShowPicture(WImage, record->UISprite);
}

// With tokens A and B of which B is locked, the text names B as the one still missing. With both
// unlocked it describes A, the first of the list.
void WeaponTokenPanel::BindTokenInfo(std::span<const std::string> tokenIds) {
    if (TInfo) TInfo->SetActive(true);
    if (const std::string locked = FirstLockedToken(tokenIds); locked.empty())
        BindInfoText(TInfo, "Skill", tokenIds.front() + "_Desc");
    else
        BindInfoText(TInfo, UiTableName, TokenLockedLocalizationKey,
                     {LocalizationKit::GetLocalizedText("Skill", locked + "_Name")});
}

void WeaponTokenPanel::UpdateTImage(std::span<const std::string> tokenIds) const {
    // The same test as in BindTokenInfo, so the lock picture and the lock text appear together.
    if (!FirstLockedToken(tokenIds).empty()) return ShowPicture(TImage, tokenLockedSprite);
    const SkillDataManager* skills = SkillDataManager::TryGetExisting();
    const SkillDataSO* token = skills ? skills->GetSkillData(tokenIds.front()) : nullptr;
    ShowPicture(TImage, token ? token->Icon : nullptr);
}

void WeaponTokenPanel::ShowRepair(Vector3 position, const WeaponStand* stand) {
    if (!stand) return;
    SetRepairMode(true);
    // The altar itself, which has no weapon to show.
    ShowPicture(WImage, stand->brokenAltarSprite);
    BindInfoText(ContentRectTransform->FindBelow("WName"), UiTableName, "AltarRepair_Title");
    BindInfoText(WInfo, UiTableName, "AltarRepair_StandBroken");
    // The conditions are asked in the order in which they must be met, and the first that fails
    // picks the text. A rescued restorer whose function is still locked gives
    // "AltarRepair_NeedRestorerSetup", whatever the player can pay.
    const auto [key, color] =
        !stand->IsRestorerRescued()            ? std::pair("AltarRepair_NeedRestorer", kNotYetInk)
        : !stand->IsRestorerFunctionUnlocked() ? std::pair("AltarRepair_NeedRestorerSetup", kNotYetInk)
        : !stand->CanAffordRepair()            ? std::pair("AltarRepair_CostInsufficient", kTooDearInk)
                                               : std::pair("AltarRepair_CostReady", kInk);
    std::string text = LocalizationKit::GetLocalizedText(UiTableName, key, {stand->RepairCost()});
    if (!WeaponStand::CanMeetRestorer())
        text += "\n" + LocalizationKit::GetLocalizedText(UiTableName, "AltarRepair_PlayToMeetRestorer");
    // The text may be joined from two entries and has its own colour, so it is set as finished
    // text and not bound to one key.
    SetInfoText(TInfo, text, color);
    PlayShowAnimation(position);
}

// Both tweens change the content. A hide that kept running would fade a card just shown again and
// switch it off at its end.
void WeaponTokenPanel::KillAnimTweens() {
    fadeTweener_.Kill();
    floatTweener_.Kill();
}

void WeaponTokenPanel::PlayShowAnimation(Vector3 position) {
    targetPos_ = position;
    isShow_ = true;
    KillAnimTweens();
    // The word class is needed because the component's method Transform() hides the type of the
    // same name.
    class Transform& content = ContentRectTransform->Transform();
    CanvasGroup& group = ContentRectTransform->Get<CanvasGroup>();
    ContentRectTransform->SetActive(true);
    // Starts from the hidden state even if the card is already up, so that a change of altar plays
    // the whole entrance again.
    group.SetAlpha(0);
    content.SetLocalScale(contentHiddenLocalScale_);
    content.SetLocalPosition(contentBaseLocalPosition_);
    // Runs on unscaled time, so a slowed or paused game doesn't hold it up. OutBack goes a little
    // past full size before it settles.
    fadeTweener_ =
        Sequence()
            .Append(FadeTo(group, 1, showDuration))
            .Join(ScaleTo(content, contentOriginalLocalScale_, showDuration).SetEase(Ease::OutBack))
            .SetUnscaled()
            .LinkTo(Object());
    // Moves to and fro without end. With the default values the card rises 8 units in 1.2 seconds
    // and takes as long to come back.
    floatTweener_ = LocalMoveYTo(content, contentBaseLocalPosition_.y + floatDistance, floatDuration)
                        .SetEase(Ease::InOutSine)
                        .SetLoops(-1, LoopKind::BackAndForth);
}

// IsShown turns false at once, but the content stays active until the fade is over, and
// OnLateUpdate keeps it over the altar for that time.
void WeaponTokenPanel::Hide() {
    isShow_ = false;
    KillAnimTweens();
    fadeTweener_ =
        Sequence()
            .Append(FadeTo(ContentRectTransform->Get<CanvasGroup>(), 0, hideDuration))
            .Join(ScaleTo(ContentRectTransform->Transform(), contentHiddenLocalScale_, hideDuration)
                      .SetEase(Ease::OutQuad))
            .SetUnscaled()
            .LinkTo(Object())
            .OnComplete([this] { ContentRectTransform->SetActive(false); });
}

// ---- which altar has it

WeaponStand* WeaponTokenTrigger::CurrentStand() {
    return currentTrigger ? currentTrigger->TryGet<WeaponStand>() : nullptr;
}

void WeaponTokenTrigger::OnEnable() {
    allTriggers.push_back(this);
}

void WeaponTokenTrigger::OnDisable() {
    std::erase(allTriggers, this);
    if (currentTrigger == this) ClearCurrentInteraction();
}

// The variable is emptied before anything is hidden, so further calls find null and do nothing.
// UpdatePanel calls this in each frame without a near altar, and the hide animation would
// otherwise start over every time.
void WeaponTokenTrigger::ClearCurrentInteraction() {
    if (const Ref<WeaponTokenTrigger> trigger = std::exchange(currentTrigger, nullptr))
        trigger->HidePanelAndButton();
}

void WeaponTokenTrigger::HidePanelAndButton() const {
    if (auto* panel = World().FindFirst<WeaponTokenPanel>()) panel->Hide();
    HideInteractPrompt();
}

// The first of them chooses for all.
void WeaponTokenTrigger::OnUpdate() {
    if (allTriggers.front() == this) UpdatePanel();
}

void WeaponTokenTrigger::UpdatePanel() {
    // Blocked interaction counts as touching no altar, which also takes down a card that is
    // already up.
    WeaponTokenTrigger* nearest = IsCampInteractionBlocked() ? nullptr : FindNearestTouched();
    if (!nearest) return ClearCurrentInteraction();
    const WeaponStand& stand = nearest->Get<WeaponStand>();
    // The card is filled on a change of altar and not in each frame, which would restart its
    // entrance. It is shared and simply gets new content, whereas the prompt belongs to one
    // trigger and has to be taken from the old one.
    if (currentTrigger != nearest) {
        if (currentTrigger) currentTrigger->HideInteractPrompt();
        currentTrigger = nearest;
        nearest->ShowPanel(stand);
    }
    // Repeated each frame, since a repair or a taken weapon can change the answer while she stands
    // there.
    nearest->ShowInteractPrompt(stand);
}

WeaponTokenTrigger* WeaponTokenTrigger::FindNearestTouched() {
    const PlayerController* player = PlayerController::MainPlayer();
    const Collider* body = player ? player->TryGet<Collider>() : nullptr;
    if (!body) return nullptr;
    WeaponTokenTrigger* nearest = nullptr;
    float least = std::numeric_limits<float>::max();
    for (WeaponTokenTrigger* trigger : allTriggers) {
        const Vector3 way = trigger->Transform().Position() - player->Transform().Position();
        const float distance = way.Length();
        const auto touches = [&](const Collider* area) { return area->IsTrigger() && area->Overlaps(*body); };
        // The cheap distance test comes first and spares the collider tests for farther altars. It
        // is strict, so of two altars at the same distance the one enabled earlier wins.
        if (distance >= least || !std::ranges::any_of(trigger->Object().GetAll<Collider>(), touches) ||
            !trigger->CanShowStandInfo())
            continue;
        nearest = trigger;
        least = distance;
    }
    return nearest;
}

bool WeaponTokenTrigger::CanShowStandInfo() const {
    const WeaponStand* stand = TryGet<WeaponStand>();
    return stand && stand->CanShowInfo();
}

void WeaponTokenTrigger::ShowPanel(const WeaponStand& stand) const {
    auto* panel = World().FindFirst<WeaponTokenPanel>();
    if (!panel) return;
    if (stand.IsBroken()) return panel->ShowRepair(Transform().Position(), &stand);
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    // No manager and no entry for the weapon both end as an empty list, and Show then leaves out
    // the token. The list handed over is a temporary that lives until Show returns, so the panel
    // must not keep the span.
    const auto tokens = weapons ? weapons->GetWeaponTokenSkillIDs(stand.weaponName) : std::nullopt;
    panel->Show(Transform().Position(), stand.weaponName, tokens.value_or(WeaponManager::Ids()));
}

void WeaponTokenTrigger::ShowInteractPrompt(const WeaponStand& stand) const {
    // A broken altar asks for a repair and a whole one for taking its weapon. If that isn't
    // possible now, the prompt goes but the card stays.
    if (!(stand.IsBroken() ? stand.CanRepair() : stand.CanTakeWeapon())) return HideInteractPrompt();
    if (auto* prompt = InteractBtnManager::TryGetExisting())
        prompt->PopUp(this, Transform().Position() + offset);
}

void WeaponTokenTrigger::HideInteractPrompt() const {
    if (auto* prompt = InteractBtnManager::TryGetExisting()) prompt->PopDown(this);
}

// ---- weapon skills

bool OpenWeaponSkillUnlocker::IsFunctionAvailable() const {
    return InRunEventPersistence::IsAssistantRobotBoxInteractionUnlocked();
}

void CampWeaponSkillBox::OnCreate() {
    if (Collider* area = TryGet<Collider>()) area->SetTrigger(true);
}

bool CampWeaponSkillBox::CanInteract() {
    // The opener is looked up until one is found and then kept. Interact uses it without a test,
    // so it relies on this method having returned true before.
    if (!opener_) opener_ = World().FindFirst<OpenWeaponSkillUnlocker>(true);
    return opener_ && opener_->IsFunctionAvailable();
}

}  // namespace game
