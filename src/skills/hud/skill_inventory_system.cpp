#include "skills/hud/skill_inventory_system.h"

#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/layout/grid_layout.h"
#include "engine/ui/layout/layouts.h"
#include "field/grid/input/key_board_manager.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_reward_catalog.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/passive_skill_pager.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillInventorySystem)
    .Field("activeSkillPanel", &SkillInventorySystem::activeSkillPanel)
    .Field("passiveSkillPager", &SkillInventorySystem::passiveSkillPager)
    .Field("activeSkillItemTemplate", &SkillInventorySystem::activeSkillItemTemplate)
    .Field("passiveSkillItemTemplate", &SkillInventorySystem::passiveSkillItemTemplate)
    .Field("activeSkillCapacity", &SkillInventorySystem::activeSkillCapacity)
    .Field("passiveSkillCapacity", &SkillInventorySystem::passiveSkillCapacity);

Event<DragonSkillDataSO*> SkillInventorySystem::OnDragonSkillRequested;

namespace {

constexpr std::int32_t kRewardLevel = 3;

REGISTER_HOOK(ProcessStage::Reset, "SkillInventorySystem",
              [] { SkillInventorySystem::OnDragonSkillRequested.Clear(); });

}  // namespace

void SkillInventorySystem::OnStart() {
    DragonSkillRuntime::Ensure(this);
    if (WeaponManager* weapons = World().FindFirst<WeaponManager>(true))
        weapons->SyncWeaponSkillInventoryItem();
}

void SkillInventorySystem::OnUpdate() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (dragonSkillItem && keys && keys->GetKeyDown(EKeyBoardType::DragonSkill)) PressDragonSkill();
    FitActivePanel();
}

// In the shop the storage box stands above the corner, so a second row has room only when the slots shrink:
// to what a finger still hits.
void SkillInventorySystem::FitActivePanel() {
    constexpr int kColumns = 2;
    constexpr float kCompactScale = 0.76f, kHeight = 76, kCompactHeight = 44;
    // Keys and levels don't shrink with their slots.
    constexpr Vector2 kRoomBetweenRows{0, 18};
    if (!activeSkillPanel) return;
    engine::Transform& panel = activeSkillPanel->Transform();
    const float scale =
        LevelManager::CurrentState() == LevelState::Shop && activeSkillPanel->ChildCount() > kColumns
            ? kCompactScale
            : 1;
    if (panel.LocalScale().x == scale) return;
    panel.SetLocalScale(Vector3::One() * scale);
    RectTransform& rect = panel.MakeRect();
    rect.SetAnchoredPosition({rect.AnchoredPosition().x, scale < 1 ? kCompactHeight : kHeight});
    if (auto* grid = activeSkillPanel->TryGet<GridLayout>())
        grid->SetSpacing(grid->Spacing() + kRoomBetweenRows * (scale < 1 ? 1.0f : -1.0f));
    for (SkillItemUI* slot : activeSkillPanel->GetAllBelow<SkillItemUI>()) slot->Refit();
}

// ---- the skills of the run

void SkillInventorySystem::AddSkillItem(SkillDataSO* skillData, std::int32_t stack) {
    if (!skillData) return;
    const bool isReward = WeaponSkillRewardCatalog::IsReward(skillData);
    if (isReward &&
        (GetSkillItemByID(skillData->ID) || NewMetaSkillHelpers::IsCarriedWeaponSkill(skillData->ID)))
        return;
    std::int32_t levelUps = isReward ? kRewardLevel : Clamp(stack, 1, kHighestLevel);
    Ref<SkillItemUI> slot = GetSkillItem(skillData);
    if (slot) {
        slot->SetStack(AddSaturating(slot->Stack(), levelUps));
    } else {
        slot = TryAddNewSkill(*skillData, levelUps);
        if (!slot) return;
        SkillUIManager::CallSkillAdded(skillData);
        levelUps = isReward ? 0 : levelUps - 1;
    }
    for (; levelUps > 0; --levelUps) SkillUIManager::CallSkillLevelUp(skillData);

    if (slot && slot->Stack() > skillData->MaxStack && !IsTokenSkill(skillData))
        GameLog::LogErrorFormat(this, "SkillInventorySystem: 技能 {0} 超出等级上限，当前 {1}，上限 {2}",
                                skillData->ID, slot->Stack(), skillData->MaxStack);
    UpdateInventoryUI();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Skill_AddValue);
}

SkillItemUI* SkillInventorySystem::TryAddNewSkill(SkillDataSO& skillData, std::int32_t stack) {
    const bool isActive = IsActiveSkill(&skillData);
    SkillItemUI* slot = TryMakeSlot(isActive, "SkillInventorySystem: 技能预制体缺少 SkillItemUI。");
    if (!slot) return nullptr;
    slot->Initialize(skillData, stack);

    Slots& side = isActive ? activeSkill_ : passiveSkill_;
    if (!side.empty() && std::ssize(side) >= (isActive ? activeSkillCapacity : passiveSkillCapacity))
        RemoveSkillItem(side.front()->SkillData(), side.front()->Stack());
    side.insert(!isActive && IsTokenSkill(&skillData) ? side.begin() : side.end(), slot);
    playerSkill_.insert(isActive ? playerSkill_.begin() : playerSkill_.end(), slot);
    if (isActive) slot->Object().MoveToFront();
    return slot;
}

void SkillInventorySystem::RemoveSkillItem(SkillDataSO* skillData, std::int32_t stack) {
    SkillItemUI* slot = GetSkillItem(skillData);
    if (slot && slot->Stack() > stack) {
        const std::int32_t level = slot->Stack() - std::max(stack, 0);
        slot->SetStack(level);
        const SkillManager* skills = SkillManager::TryGetExisting();
        if (Skill* skill = skills ? skills->FindSkill(skillData) : nullptr) {
            skill->SetStack(level);
            skill->UpdateValues();
        }
    } else {
        DestroySlot(slot);
        SkillUIManager::CallSkillRemoved(skillData);
    }
    UpdateInventoryUI();
}

SkillItemUI* SkillInventorySystem::GetSkillItem(const SkillDataSO* skillData) const {
    for (const Ref<SkillItemUI>& slot : playerSkill_)
        if (slot && slot->SkillData() == skillData) return slot.Get();
    return nullptr;
}

SkillItemUI* SkillInventorySystem::GetSkillItemByID(std::string_view id) const {
    for (const Ref<SkillItemUI>& slot : playerSkill_)
        if (slot && slot->SkillData()->ID == id) return slot.Get();
    return nullptr;
}

bool SkillInventorySystem::IsTokenSkill(const SkillDataSO* skillData) {
    return SkillDataManager::IsToken(skillData);
}

bool SkillInventorySystem::IsActiveSkill(const SkillDataSO* skillData) {
    return skillData && skillData->SkillType == ESkillType::Active;
}

void SkillInventorySystem::RefreshSkillBondIndicators() {
    const SkillBondList satisfied =
        SkillBondDataCatalog::GetSatisfiedSkillBondDatas(NewMetaSkillHelpers::OwnedSkillIds());
    for (const Ref<SkillItemUI>& slot : playerSkill_) {
        if (!slot) continue;
        SkillBondList own = satisfied;
        std::erase_if(own, [&](const auto& bond) {
            return std::ranges::count(bond->SkillIDs, slot->SkillData()->ID) == 0;
        });
        slot->RefreshSkillBondHints(own);
    }
}

// ---- slots that are only shown

void SkillInventorySystem::SetWeaponSkillItem(WeaponSkillDataSO* skillData, std::int32_t level) {
    SetWeaponSlot(weaponSkillItem, skillData, level);
}

void SkillInventorySystem::SetSurvivorSkillItem(WeaponSkillDataSO* skillData, std::int32_t level) {
    SetWeaponSlot(survivorSkillItem, skillData, level);
}

void SkillInventorySystem::SetWeaponSlot(Ref<SkillItemUI>& slot, WeaponSkillDataSO* skillData,
                                         std::int32_t level) {
    if (!skillData) {
        if (!slot) return;
        DestroySlot(std::exchange(slot, nullptr));
    } else {
        if (!slot) slot = TryMakeSlot(false, "SkillInventorySystem: 技能预制体缺少 SkillItemUI。");
        if (!slot) return;
        slot->InitializeWeaponSkill(*skillData, level);
    }
    UpdateInventoryUI();
}

void SkillInventorySystem::SetDragonSkillItem(DragonSkillDataSO* skillData) {
    if (!skillData) return ClearDragonSkillItem();
    if (!dragonSkillItem)
        dragonSkillItem =
            TryMakeSlot(true, "SkillInventorySystem: 主动技能预制体缺少 SkillItemUI，无法创建龙技能槽。");
    if (!dragonSkillItem) return;
    dragonSkillItem->InitializeDragonSkill(*skillData, [self = Ref(this)] {
        if (self) self->PressDragonSkill();
    });
    dragonSkillItem->Object().MoveToEnd();
    UpdateInventoryUI();
}

void SkillInventorySystem::ClearDragonSkillItem() {
    DestroySlot(std::exchange(dragonSkillItem, nullptr));
    UpdateInventoryUI();
}

void SkillInventorySystem::SetDragonSkillReadyRatio(float ratio) {
    if (!dragonSkillItem) return;
    dragonSkillItem->SetMaskRatio(Clamp01(ratio));
    dragonSkillItem->PlayChargedFeedback(true, Clamp01(ratio));
}

void SkillInventorySystem::SetDragonSkillUsageDisplay(std::int32_t remainingUses, bool visible) {
    if (dragonSkillItem) dragonSkillItem->SetDragonSkillUsageDisplay(remainingUses, visible);
}

// The other presses of a hasty burst would spend uses of which a run has two or three.
void SkillInventorySystem::PressDragonSkill() {
    const double now = Clock().UnscaledTime();
    if (dragonSkillBurst_.Takes(now)) return;
    const DragonSkillRuntime* dragon = DragonSkillRuntime::Current();
    const std::int32_t used = dragon ? dragon->UsesInWave() : 0;
    RequestDragonSkill();
    if (dragon && dragon->UsesInWave() > used) dragonSkillBurst_.Begin(now);
}

void SkillInventorySystem::RequestDragonSkill() {
    if (!dragonSkillItem) return;
    dragonSkillItem->PlayBounceFeedback();
    OnDragonSkillRequested.Raise(dragonSkillItem->DragonSkillData());
}

void SkillInventorySystem::SetTemporaryStatusItem(const std::string& statusId, Sprite* icon,
                                                  std::string displayName, std::string description,
                                                  std::int32_t remainingRounds) {
    if (IsBlank(statusId)) return;
    if (SkillItemUI* shown = FindTemporaryStatus(statusId)) {
        shown->UpdateTemporaryStatus(icon, std::move(displayName), std::move(description), remainingRounds);
    } else if (SkillItemUI* slot = TryMakeSlot(
                   false, "SkillInventorySystem: 限时状态 " + statusId + " 的预制体缺少 SkillItemUI。")) {
        slot->InitializeTemporaryStatus(statusId, icon, std::move(displayName), std::move(description),
                                        remainingRounds);
        temporaryStatusItems.emplace_back(slot);
    }
    UpdateInventoryUI();
}

void SkillInventorySystem::RemoveTemporaryStatusItem(std::string_view statusId) {
    DestroySlot(FindTemporaryStatus(statusId));
    UpdateInventoryUI();
}

SkillItemUI* SkillInventorySystem::FindTemporaryStatus(std::string_view statusId) const {
    for (const Ref<SkillItemUI>& slot : temporaryStatusItems)
        if (slot && slot->TemporaryStatusId() == statusId) return slot.Get();
    return nullptr;
}

// ---- making, placing and ending slots

SkillItemUI* SkillInventorySystem::TryMakeSlot(bool isActive, std::string_view templateFault) {
    if (!isActive && !TryGetPager()) return nullptr;
    SceneObject& made = isActive
                            ? Instantiate(*activeSkillItemTemplate, *activeSkillPanel)
                            : Instantiate(*passiveSkillItemTemplate, *passiveSkillPager->itemStagingRoot);
    if (SkillItemUI* slot = made.TryGet<SkillItemUI>()) return slot;
    World().DestroyNow(made);
    GameLog::LogError(templateFault, this);
    return nullptr;
}

void SkillInventorySystem::DestroySlot(Ref<SkillItemUI> slot) {
    if (!slot) return;
    for (Slots* slots : {&playerSkill_, &activeSkill_, &passiveSkill_, &temporaryStatusItems})
        std::erase(*slots, slot);
    // Switched off, it leaves the layout now and not at the end of the frame.
    slot->Object().SetActive(false);
    World().Destroy(slot->Object());
}

PassiveSkillPager* SkillInventorySystem::TryGetPager() {
    if (!passiveSkillPager) passiveSkillPager = Object().TryGetBelow<PassiveSkillPager>(true);
    if (!passiveSkillPager) GameLog::LogError("SkillInventorySystem 缺少 PassiveSkillPager 引用", this);
    return passiveSkillPager.Get();
}

void SkillInventorySystem::UpdateInventoryUI() {
    Layouts::RebuildNow(*activeSkillPanel);
    PassiveSkillPager* pager = TryGetPager();
    if (!pager) return;
    Slots shown{weaponSkillItem, survivorSkillItem};
    shown.insert(shown.end(), temporaryStatusItems.rbegin(), temporaryStatusItems.rend());
    shown.insert(shown.end(), passiveSkill_.begin(), passiveSkill_.end());
    pager->Refresh(shown);
}

}  // namespace game
