#include "skills/catalogue/skill_dice.h"

#include "engine/base/random.h"
#include "run/loop/level_manager.h"
#include "save/format/save_fields.h"
#include "save/run_checkpoint_data.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/fate_choice_selection_panel.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_registry.h"
#include "skills/skill_ui_manager.h"

namespace game {

REGISTER_SKILL(Skill_Dice);

REGISTER_SAVE_FIELDS({SaveField::Of<std::string>(Skill_Dice::FateChoiceAskedSkillSaveKey, {.run = 66},
                                                 RunOnlyKeys)});

namespace {

bool HasFateChoice() {
    return SkillBondRuntimeService::IsActive("B_FateChoice");
}

}  // namespace

Skill_Dice::Skill_Dice(SkillDataSO& data) : ActiveSkill(data) {
    RestoreChoice();
    subscriptions += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (state == LevelState::Combat) return Transform();
        Revert();
        AskAgain();
    });
    LevelManager* level = LevelManager::TryGetExisting();
    if (!level) return;
    subscriptions += level->OnCombatEnd.Subscribe([this] { OnCombatEnd(); });
    subscriptions += level->OnEndlessContinuationStarted.Subscribe([this] {
        const Ref<SkillDataSO> rolled = deferredFateChoiceSkillData;
        ClearBondLock();
        if (rolled && HasFateChoice()) Ask(rolled.Get());
    });
}

void Skill_Dice::Cleanup() {
    subscriptions.Clear();
    ClearBondLock();
    FateChoiceSelectionPanel::CancelActiveConfirmation();
    if (const auto rolled = std::exchange(transformedSkill, nullptr)) rolled->Cleanup();
}

// ---- being another skill

SkillDataSO* Skill_Dice::Roll() {
    SkillDataList candidates;
    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict())
        if (record->SkillType == ESkillType::Active && id != SkillData()->ID &&
            SkillSpawnKit::PassesRuntimeSkillFilters(record.Get()))
            candidates.push_back(record);
    candidates = SkillSpawnKit::FilterByTokenSystem(std::move(candidates));
    if (candidates.empty()) return nullptr;
    if (lockedSkillData) {
        if (HasFateChoice() && std::ranges::count(candidates, lockedSkillData) > 0)
            return lockedSkillData.Get();
        ClearBondLock();
    }
    return Random::Shared().Pick(candidates).Get();
}

void Skill_Dice::Transform() {
    SkillDataSO* record = transformedSkill ? nullptr : Roll();
    if (!record) return;
    const SkillRegistry::Factory create = SkillRegistry::TryFind(record->SkillClassName);
    if (!create) return GameLog::LogError("[Skill_Dice] 找不到技能类: " + record->SkillClassName);
    try {
        transformedSkill = create(*record);
    } catch (const std::exception& failure) {
        return GameLog::LogError("[Skill_Dice] 创建技能实例失败: " + record->SkillClassName +
                                 ", 错误: " + failure.what());
    }
    SkillManager::Instance()->BindServicesTo(*transformedSkill);
    while (transformedSkill->Stack() < Stack()) transformedSkill->LevelUp();
    transformedSkill->SetLinkedItemUI(LinkedItemUI());
    transformedSkill->ResetResources();
    GameLog::LogFormat("[Skill_Dice] 变身为: {0}（等级 {1}）", record->Name, Stack());
    ShowInSlot(record);
}

void Skill_Dice::Revert() {
    const auto rolled = std::exchange(transformedSkill, nullptr);
    if (!rolled) return;
    // Nobody else would end what it has running.
    rolled->Cleanup();
    ActiveSkill::ResetResources();
    GameLog::LogInfo("[Skill_Dice] 恢复原状");
    ShowInSlot(nullptr);
}

void Skill_Dice::ShowInSlot(SkillDataSO* shown) {
    if (SkillItemUI* slot = LinkedItemUI()) slot->ShowInPlace(shown);
    UpdateResourceRatioUI();
    SkillUIManager::CallSkillDisplayChanged(DisplayData());
}

SkillDataSO* Skill_Dice::DisplayData() const {
    return transformedSkill ? transformedSkill->SkillData() : SkillData();
}

std::int32_t Skill_Dice::UseTimesMax() const {
    return transformedSkill ? transformedSkill->UseTimesMax() : ActiveSkill::UseTimesMax();
}

bool Skill_Dice::CheckCanExecute() const {
    return transformedSkill ? transformedSkill->CanExecute() : ActiveSkill::CheckCanExecute();
}

void Skill_Dice::UpdateResourceRatioUI() {
    if (transformedSkill)
        transformedSkill->UpdateResourceRatioUI();
    else
        ActiveSkill::UpdateResourceRatioUI();
}

void Skill_Dice::LevelUp() {
    ActiveSkill::LevelUp();
    if (transformedSkill) transformedSkill->LevelUp();
}

// The rolled skill is held while it runs, as it may end the combat.
void Skill_Dice::LogicUpdate() {
    const auto rolled = transformedSkill;
    if (!rolled) return ActiveSkill::LogicUpdate();
    rolled->LogicUpdate();
    SetCooldown(rolled->Cooldown());
    SetUseTimes(rolled->UseTimes());
}

void Skill_Dice::ResetResources() {
    ActiveSkill::ResetResources();
    if (transformedSkill) transformedSkill->ResetResources();
}

void Skill_Dice::Execute() {
    if (const auto rolled = transformedSkill) rolled->Execute();
}

bool Skill_Dice::IsAwaitingInput() const {
    const auto* rolled = dynamic_cast<const IInteractiveActiveSkill*>(transformedSkill.get());
    return rolled && rolled->IsAwaitingInput();
}

void Skill_Dice::SubmitInput() {
    if (const auto rolled = std::dynamic_pointer_cast<IInteractiveActiveSkill>(transformedSkill))
        rolled->SubmitInput();
}

// ---- keeping it

std::string Skill_Dice::GetFateChoiceLockedSkillId() const {
    return lockedSkillData && HasFateChoice() ? lockedSkillData->ID : std::string();
}

std::string Skill_Dice::GetFateChoiceAskedSkillId() const {
    // Whoever goes on without end is asked only after the run has been saved.
    const Ref<SkillDataSO>& rolled = askedSkillData ? askedSkillData : deferredFateChoiceSkillData;
    return rolled ? rolled->ID : std::string();
}

void Skill_Dice::ClearBondLock() {
    lockedSkillData = askedSkillData = nullptr;
    ClearDeferredFateChoice();
    ++fateChoiceRequestVersion;
}

void Skill_Dice::RestoreChoice() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || !saves->CurrentRun()) return;
    const auto find = [this](const std::string& id) {
        SkillDataSO* record = SkillDataManager::GetPersistentSkillData(id);
        const bool canBeRolled =
            record && record->ID != SkillData()->ID && record->SkillType == ESkillType::Active;
        return canBeRolled ? record : nullptr;
    };
    lockedSkillData = find(saves->CurrentRun()->FateChoiceLockedSkillId());
    const SaveValue* asked = saves->CurrentRun()->TryGetValue(FateChoiceAskedSkillSaveKey);
    const std::string* askedId = asked ? asked->TryGet<std::string>() : nullptr;
    askedSkillData = askedId ? find(*askedId) : nullptr;
}

// A lock lasts for one combat.
void Skill_Dice::OnCombatEnd() {
    ClearBondLock();
    if (!HasFateChoice() || !transformedSkill) return;
    const LevelManager& level = *Ref(LevelManager::Instance());
    if (!level.IsInSettlementPhase())
        Ask(DisplayData());
    else if (level.ShouldDeferPostCombatChoiceUntilEndlessContinuation())
        deferredFateChoiceSkillData = DisplayData();
}

void Skill_Dice::Ask(SkillDataSO* rolled) {
    const bool isAsked = FateChoiceSelectionPanel::ShowConfirmation(
        rolled, Stack(),
        [self = weak_from_this(), version = fateChoiceRequestVersion, rolled = Ref(rolled)](bool keeps) {
            if (const auto dice = std::static_pointer_cast<Skill_Dice>(self.lock());
                dice && dice->fateChoiceRequestVersion == version)
                dice->OnAnswer(rolled.Get(), keeps);
        });
    askedSkillData = isAsked ? rolled : nullptr;
}

void Skill_Dice::AskAgain() {
    if (askedSkillData && HasFateChoice() && !FateChoiceSelectionPanel::IsAsking()) Ask(askedSkillData.Get());
}

void Skill_Dice::OnAnswer(SkillDataSO* rolled, bool keeps) {
    ClearBondLock();
    if (keeps && HasFateChoice()) lockedSkillData = rolled;
    SaveManager* saves = SaveManager::TryGetExisting();
    if (saves && !saves->IsReloadingScene() && saves->SaveLevel()) saves->SaveAutoSave(false);
}

}  // namespace game
