/*
 * Keeps the skills that the player owns and runs them. Events of the skill UI add, remove and
 * level them; each addition or removal changes the active or passive list and then replaces the
 * roster, which indexes the skills by trigger. Skill events, frame updates and the key for active
 * skills all find their skills through that roster. Loops hold on to the roster they began with,
 * so a skill may change the loadout while it runs. Bonds and owned token tags are derived from the
 * loadout and must be refreshed after it changes.
 */
#include "skills/skill_manager.h"

#include "camp/camp_food_run_effect_controller.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "economy/shop_item_pool.h"
#include "engine/animation/feedback_player.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "meta/achievement_events.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/catalogue/token_skills.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_registry.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SkillManager).Field("_skillCastFeedback", &SkillManager::_skillCastFeedback);

Event<> SkillManager::OnActiveSkillUsed;

namespace {

// Only its changes count: a press that adds none, spends nothing and asks nothing was in vain.
std::int32_t shownCasts = 0;

REGISTER_HOOK(ProcessStage::Reset, "SkillManager", [] { SkillManager::OnActiveSkillUsed.Clear(); });

bool Answers(const SkillDataSO& data, ESkillTriggerType trigger) {
    // A record can name one trigger, a list of them, or both; a match in either is enough.
    return data.SkillTriggerType == trigger || std::ranges::count(data.SkillTriggerTypes, trigger) > 0;
}

void RecordLoadoutChange(const SkillDataSO& data, std::string_view reason, std::int32_t level) {
    GameTelemetry::Record("skill_loadout_changed", [&] {
        return JsonValue::Object({{"content_id", data.ID}, {"reason", reason}, {"level_after", level}});
    });
}

bool DidConsumeActiveSkillResource(const Skill* skill, float cooldownBefore, std::int32_t usesBefore) {
    // A null or passive payer never counts as having paid.
    if (!skill || skill->SkillData()->SkillType != ESkillType::Active) return false;
    // A skill limited by uses has paid when its count fell, say from 3 to 2. With any other limit
    // the cooldown must have risen, say from 0 to 8.
    if (skill->SkillData()->SkillCastLimit == ESkillCastLimit::UseTimes)
        return skill->UseTimes() < usesBefore;
    return skill->Cooldown() > cooldownBefore;
}

void PlayCoolingSound() {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Skill_Cooling);
}

// The skills look ready, so each pillar says that it is the reason.
void SayThatPillarsSilence(engine::World& world) {
    auto* texts = FloatingTextManager::TryGetExisting();
    if (!texts) return;
    for (const ObstacleBase* obstacle : world.FindAll<ObstacleBase>())
        if (!obstacle->IsDead() && obstacle->Data() && obstacle->Data()->ID == ObstacleIds::kSilencePillar)
            texts->ShowItemActionFailure(obstacle->Transform().Position(), "SkillsSilenced");
}

bool IsAwaitingInput(const std::shared_ptr<Skill>& skill) {
    // The cast gives null both for an empty pointer and for a skill without the interface, so
    // either one is simply not waiting.
    const auto* interactive = dynamic_cast<const IInteractiveActiveSkill*>(skill.get());
    return interactive && interactive->IsAwaitingInput();
}

// The dice are as dear as what they have rolled. One that is used up asks for no coins.
bool IsTooDear(const std::shared_ptr<Skill>& skill) {
    const Skill* spender = skill->GetResourceConsumptionSkill();
    return spender && spender->CanExecute() && spender->IsTooDear();
}

SkillInventorySystem* TryGetInventory() {
    const SkillUIManager* ui = SkillUIManager::TryGetExisting();
    return ui ? ui->SkillInventorySystem() : nullptr;
}

// One broken skill must not stop the others, nor fill the log in every frame.
template <class Step>
void RunEveryFrame(const Skill& skill, Step&& step) {
    try {
        step();
    } catch (...) {
        // The mark is made per skill id, so a later, different failure of the same skill is not
        // logged either.
        if (GameLog::TryMarkLoggedOnce("SkillFailure/" + skill.SkillData()->ID))
            GameLog::LogException(std::current_exception());
    }
}

}  // namespace

// ---- the manager's own life

void SkillManager::OnEnable() {
    // What goes into subscriptions_ is dropped in one call by OnDisable. The two EventsManager
    // listeners below are not part of it and have to be removed one by one, with the same
    // arguments.
    subscriptions_ += ShopItemPool::TokenStateChanged.Subscribe(this, &SkillManager::OnTokenStateChanged);
    subscriptions_ += SkillUIManager::OnSkillAdded.Subscribe(this, &SkillManager::AddSkill);
    subscriptions_ += SkillUIManager::OnSkillRemoved.Subscribe(this, &SkillManager::RemoveSkill);
    subscriptions_ += SkillUIManager::OnSkillLevelUp.Subscribe(this, &SkillManager::LevelUpSkill);
    subscriptions_ += SkillEventManager::OnSkillTriggered.Subscribe(this, &SkillManager::ExecuteSkill);
    subscriptions_ +=
        SkillEventManager::OnSkillTriggeredWithObject.Subscribe(this, &SkillManager::ExecuteSkillWithObject);
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(this, &SkillManager::OnSwitchLevelState);
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &SkillManager::OnTowerDead);
    EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &SkillManager::OnGeneDead);
    // Global effects are static and can outlast a manager, so they are reset before the bonds are
    // worked out from the current roster.
    ResetAllGlobalEffects();
    if (cursedVaultCurses) cursedVaultCurses->EnsureRegistered();
    SkillBondRuntimeService::Refresh(roster_->all, guardPhantoms);
}

void SkillManager::OnDisable() {
    _skillBondRefreshPending = false;
    // A failing clean-up must not leave listeners behind that point to a disabled manager. The
    // batch holds failures back and throws only after everything is unsubscribed.
    CombatCleanupBatch batch;
    batch.Run([&] { CleanupAllSkills(); });
    batch.Run(&SkillBondRuntimeService::Cleanup);
    runtimeSkillFilters.clear();
    subscriptions_.Clear();
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &SkillManager::OnTowerDead);
    EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &SkillManager::OnGeneDead);
    batch.ThrowIfFailed();
}

void SkillManager::OnUpdate() {
    // While a restore blocks play, no skill is updated, the key is not read, and a pending bond
    // refresh waits.
    if (const SaveManager* saves = SaveManager::TryGetExisting(); saves && saves->IsGameplayRestoreBlocked())
        return;
    // However often the flag was set since the last frame, the bonds are refreshed once.
    if (_skillBondRefreshPending) RefreshSkillBondState();
    // As long as the roster is unchanged, each skill is updated without a search. Once a skill has
    // replaced it, the remaining ones are looked up first: one that was removed gets no further
    // update, and one that was added waits for the next frame.
    for (const std::shared_ptr<const Roster> roster = roster_; const auto& skill : roster->all)
        if (roster == roster_ || FindSkill(skill->SkillData()) == skill.get())
            RunEveryFrame(*skill, [&] { skill->LogicUpdate(); });
    SkillBondRuntimeService::LogicUpdate();
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (keys && keys->GetKeyDown(EKeyBoardType::ActiveSkill)) TryExecuteManualSkill();
}

void SkillManager::OnFixedUpdate() {
    if (!NewMetaSkillHelpers::IsInCombat()) return;
    // This reference keeps the list and its skills alive if one of them changes the loadout during
    // the step.
    const std::shared_ptr<const Roster> roster = roster_;
    for (const auto& skill : roster->byTrigger[static_cast<std::size_t>(ESkillTriggerType::OnFixedUpdate)])
        RunEveryFrame(*skill, [&] { skill->Execute(); });
}

void SkillManager::OnSwitchLevelState(LevelState state) {
    // Other states leave counters and resources as they are.
    if (state != LevelState::Loot && state != LevelState::Combat) return;
    NewMetaSkillRuntime::ResetCombatState();
    if (wallHitArmor) wallHitArmor->ResetCombatState();
    if (damageNegation) damageNegation->ResetSandbagCombatState();
    // Resources are refilled on the way into Loot only; entering Combat clears combat state but
    // gives back no uses or cooldowns.
    if (state == LevelState::Loot) ResetSkill();
}

void SkillManager::OnTowerDead(TowerBase* tower) {
    if (!tower || !NewMetaSkillHelpers::IsInCombat() || NewMetaSkillHelpers::IsBasement(tower)) return;
    // Calls the skills directly instead of raising the event, so other listeners of the event do
    // not hear of this death. The answer is not needed.
    ExecuteSkillWithObject(ESkillTriggerType::OnUnitDestroyed, Ref(tower->Transform()));
}

void SkillManager::OnGeneDead(GeneBase* gene) {
    if (!gene || !NewMetaSkillHelpers::IsInCombat()) return;
    ExecuteSkillWithObject(ESkillTriggerType::OnUnitDestroyed, Ref(gene->Transform()));
}

// ---- what the player owns

SkillDataManager* SkillManager::SkillDataManager() const {
    // The method has the same name as the class and hides it here, hence the qualified name.
    return TryGet<game::SkillDataManager>();
}

SkillList SkillManager::GetAllSkills() const {
    // Returns a copy, so callers can loop over it while skills come and go.
    return roster_->all;
}

const SkillList& SkillManager::GetSkillsByType(ESkillType type) const {
    // This is the live list, not a copy: adding or removing a skill during a loop over it would
    // invalidate the iterators. Any type other than Active counts as passive.
    return type == ESkillType::Active ? activeSkills_ : passiveSkills_;
}

SkillList SkillManager::GetSkillsByTriggerType(ESkillTriggerType trigger) const {
    return roster_->byTrigger.at(static_cast<std::size_t>(trigger));
}

SkillList SkillManager::GetManualActiveSkills() const {
    SkillList skills = GetSkillsByTriggerType(ESkillTriggerType::OnManual);
    // The trigger list may hold passive skills that also answer OnManual; the key must not cast
    // those.
    std::erase_if(skills,
                  [](const auto& skill) { return skill->SkillData()->SkillType != ESkillType::Active; });
    return skills;
}

Skill* SkillManager::FindSkill(const SkillDataSO* skillData) const {
    for (const auto& skill : roster_->all)
        if (skill->SkillData() == skillData) return skill.get();
    return nullptr;
}

Skill* SkillManager::FindSkillById(std::string_view id) const {
    const game::SkillDataManager* store = SkillDataManager();
    // The id is first turned into the store's record, then matched by address. Without a store
    // nothing is found.
    return store ? FindSkill(store->GetSkillData(id)) : nullptr;
}

std::int32_t SkillManager::GetSkillCount(std::optional<ESkillType> type) const {
    return static_cast<std::int32_t>(type ? GetSkillsByType(*type).size() : roster_->all.size());
}

void SkillManager::RebuildRoster() {
    // A roster is built in full and then swapped in, never edited in place, because running loops
    // may still hold the old one. Call this after every change to the two lists. Active skills
    // come first, then passive ones, each in the order they were added, and the trigger lists keep
    // that order.
    auto roster = std::make_shared<Roster>();
    roster->all = activeSkills_;
    roster->all.insert(roster->all.end(), passiveSkills_.begin(), passiveSkills_.end());
    for (std::size_t trigger = 0; trigger < kTriggerCount; ++trigger)
        for (const auto& skill : roster->all)
            if (Answers(*skill->SkillData(), static_cast<ESkillTriggerType>(trigger)))
                roster->byTrigger[trigger].push_back(skill);
    roster_ = std::move(roster);
}

// ---- the life of a skill

void SkillManager::AddSkill(SkillDataSO* skillData) {
    if (!skillData) return;
    // A weapon skill enters only as a reward, and only if the player neither owns it already nor
    // carries it on a weapon. The bare record of a weapon skill is refused.
    if (WeaponSkillRewardCatalog::IsReward(skillData)) {
        if (HasSkillById(skillData->ID) || NewMetaSkillHelpers::IsCarriedWeaponSkill(skillData->ID)) return;
    } else if (WeaponSkillDataCatalog::IsWeaponSkillId(skillData->ID)) {
        return;
    }
    const std::shared_ptr<Skill> skill = CreateSkill(*skillData);
    if (!skill) return;
    AddToSkillList(skill, skillData->SkillType);
    LinkSkillToSkillItemUI(*skill);
    // Comes after the services are bound and the slot is linked, so the skill has both when its
    // resources are set.
    skill->ResetResources();
    RefreshSkillBondState();
    AchievementEvents::TriggerSkillAdded();
    RecordLoadoutChange(*skillData, "added", skill->Stack());
}

std::shared_ptr<Skill> SkillManager::CreateSkill(SkillDataSO& skillData) {
    // The class name in the record selects the factory. An unknown name is logged, and AddSkill
    // then stops before it has changed anything.
    if (const SkillRegistry::Factory create = SkillRegistry::TryFind(skillData.SkillClassName))
        return create(skillData);
    GameLog::LogError("找不到技能类: " + skillData.SkillClassName);
    return nullptr;
}

void SkillManager::AddToSkillList(const std::shared_ptr<Skill>& skill, ESkillType skillType) {
    // Services are bound before the roster is rebuilt, because from then on a trigger can reach
    // the skill.
    BindServicesTo(*skill);
    (skillType == ESkillType::Active ? activeSkills_ : passiveSkills_).push_back(skill);
    RebuildRoster();
}

void SkillManager::LinkSkillToSkillItemUI(Skill& skill) {
    const SkillInventorySystem* inventory = TryGetInventory();
    // A missing slot is logged, but the skill stays in the loadout and runs without one.
    if (SkillItemUI* slot = inventory ? inventory->GetSkillItemByID(skill.SkillData()->ID) : nullptr)
        skill.SetLinkedItemUI(slot);
    else
        GameLog::LogError("找不到技能关联的UI: " + skill.SkillData()->ID);
}

void SkillManager::RemoveSkill(SkillDataSO* skillData) {
    Skill* found = FindSkill(skillData);
    if (!found) return;
    // The lists are about to drop the skill; this reference keeps it alive for the steps that
    // follow.
    const std::shared_ptr<Skill> skill = found->shared_from_this();
    // Its slot is gone already, so the skill must go too, even when its clean-up fails.
    CombatCleanupBatch batch;
    batch.Run([&] { CleanupSkill(*skill); });
    RemoveFromSkillList(*skill, skillData->SkillType);
    RecordLoadoutChange(*skillData, "removed", 0);
    // The tags are gathered from the passive list, so this has to wait until the skill is out of
    // it.
    if (dynamic_cast<Skill_TagTokenBase*>(skill.get())) RefreshOwnedTokenTags();
    RefreshSkillBondState();
    // The caller learns of a failed clean-up only now, when lists, tags and bonds agree again.
    batch.ThrowIfFailed();
}

void SkillManager::RemoveFromSkillList(const Skill& skill, ESkillType skillType) {
    std::erase_if(skillType == ESkillType::Active ? activeSkills_ : passiveSkills_,
                  [&](const auto& other) { return other.get() == &skill; });
    RebuildRoster();
}

void SkillManager::CleanupSkill(Skill& skill) {
    skill.Cleanup();
}

void SkillManager::CleanupAllSkills() {
    // Each skill gets its clean-up even if an earlier one throws. The lists themselves are not
    // emptied.
    CombatCleanupBatch batch;
    for (const auto& skill : GetAllSkills()) batch.Run([&] { CleanupSkill(*skill); });
    batch.ThrowIfFailed();
}

void SkillManager::LevelUpSkill(SkillDataSO* skillData) {
    // Goes through the id, so the record passed in need not be the same object as the one in the
    // store.
    Skill* skill = skillData ? FindSkillById(skillData->ID) : nullptr;
    if (!skill) return;
    skill->LevelUp();
    RecordLoadoutChange(*skillData, "upgraded", skill->Stack());
}

// ---- running

void SkillManager::ExecuteSkill(ESkillTriggerType trigger) {
    const std::shared_ptr<const Roster> roster = roster_;
    for (const auto& skill : roster->byTrigger.at(static_cast<std::size_t>(trigger))) skill->Execute();
}

SkillValue SkillManager::ExecuteSkillWithObject(ESkillTriggerType trigger, const SkillValue& value) {
    const std::shared_ptr<const Roster> roster = roster_;
    // Each skill receives the answer of the one before it, so order matters: 10 becomes 30 if one
    // skill adds 5 and the next doubles, but 25 the other way round.
    SkillValue result = value;
    for (const auto& skill : roster->byTrigger.at(static_cast<std::size_t>(trigger)))
        result = skill->Execute(result);
    result = NewMetaSkillRuntime::ModifySkillEventValue(trigger, result);
    // Camp food comes last and is given the original value as well as the changed one.
    return CampFoodRunEffectController::ModifySkillEventValue(trigger, result, value);
}

bool SkillManager::AreActiveSkillsSilenced() const {
    // Without the obstacle service nothing is silenced.
    return obstacles && obstacles->IsActiveSkillBlocked();
}

void SkillManager::TryExecuteManualSkill() {
    if (!NewMetaSkillHelpers::IsInCombat()) return;
    SkillList skills = GetManualActiveSkills();
    if (skills.empty()) return;
    // A skill that awaits input takes the press for itself, and nothing new is cast. This holds
    // even when the game is paused or input is locked: the press is then used up without effect.
    // It comes before the silence check, so pillars do not block the later presses of a skill
    // already cast.
    if (const auto waiting = std::ranges::find_if(skills, IsAwaitingInput); waiting != skills.end()) {
        if (Clock().TimeScale() > 0 && !GameplayInputGate::IsLocked())
            dynamic_cast<IInteractiveActiveSkill&>(**waiting).SubmitInput();
        return;
    }
    const bool isSilenced = AreActiveSkillsSilenced();
    if (isSilenced) SayThatPillarsSilence(World());
    // One moment is taken for all skills, in unscaled time, so that slow motion or a pause does
    // not stretch a burst.
    const auto isBurst = [now = Clock().UnscaledTime()](const std::shared_ptr<Skill>& skill) {
        Skill* payer = skill->GetResourceConsumptionSkill();
        return payer && payer->Burst().Takes(now);
    };
    // Skills whose payer is still in a burst drop out of this press. If none of the rest can run,
    // the press ends without the cooling sound; if one can, the rest go on without them. The test
    // for an empty remainder is covered too, since none_of is then true.
    if (!isSilenced && std::erase_if(skills, isBurst) > 0 && std::ranges::none_of(skills, &Skill::CanExecute))
        return;
    // One ready skill is enough to go on; the sound is for a press that finds none.
    if (isSilenced || std::ranges::none_of(skills, &Skill::CanExecute)) return PlayCoolingSound();
    // Whatever the player took first.
    std::ranges::stable_partition(skills, &Skill::HelpsOthersToReach);
    CastReadySkills(skills);
}

void SkillManager::CastReadySkills(const SkillList& skills) {
    const std::int32_t castsBefore = shownCasts;
    bool wasUsed = false;
    for (const auto& skill : skills) {
        Skill* spender = skill->GetResourceConsumptionSkill();
        // The payer can be a different skill from the one cast. Holding it keeps it valid for the
        // comparison below even if the cast removes it from the loadout.
        const std::shared_ptr<Skill> payer = spender ? spender->shared_from_this() : nullptr;
        // Whether a cast took place is judged by comparing the payer before and after. The values
        // are read anew for each skill, so when two share a payer, the second is measured from
        // what the first left.
        const float cooldownBefore = payer ? payer->Cooldown() : 0;
        const std::int32_t usesBefore = payer ? payer->UseTimes() : 0;
        skill->Execute();
        if (!DidConsumeActiveSkillResource(payer.get(), cooldownBefore, usesBefore)) continue;
        wasUsed = true;
        // Only a spent use starts a burst; a payer that went on cooldown starts none.
        if (payer->UseTimes() < usesBefore) payer->Burst().Begin(Clock().UnscaledTime());
        GameTelemetry::Record("skill_cast_committed", [&] {
            return JsonValue::Object({{"skill_id", skill->SkillData()->ID},
                                      {"resource_skill_id", payer->SkillData()->ID},
                                      {"uses_before", usesBefore},
                                      {"uses_after", payer->UseTimes()},
                                      {"cooldown_before", cooldownBefore},
                                      {"cooldown_after", payer->Cooldown()},
                                      {"effect_coverage", "resource_consumption_only"}});
        });
    }
    const PlayerController* player = PlayerController::MainPlayer();
    auto* texts = FloatingTextManager::TryGetExisting();
    // The press failed only if nothing was spent, no cast was shown and no skill now waits for
    // input. A single skill that is too dear decides the wording for all.
    if (!wasUsed && shownCasts == castsBefore && std::ranges::none_of(skills, IsAwaitingInput) && player &&
        texts)
        texts->ShowSkillFailure(player->Transform().Position(), std::ranges::any_of(skills, IsTooDear)
                                                                    ? "SkillTooDear"
                                                                    : "SkillWithoutTarget");
    // Raised once per press, even if three skills were cast by it.
    if (wasUsed) OnActiveSkillUsed.Raise();
}

void SkillManager::NotifyDeferredActiveSkillUsed() {
    OnActiveSkillUsed.Raise();
}

void SkillManager::PlaySkillCastFeedback() {
    // Counted even without a feedback to play, because CastReadySkills reads the change as a sign
    // that something happened.
    ++shownCasts;
    if (_skillCastFeedback) _skillCastFeedback->Play();
}

void SkillManager::RefreshUseTimesSkillResources() {
    // During combat a refill would give back uses already spent.
    if (NewMetaSkillHelpers::IsInCombat()) return;
    // Works on a copy, in case a reset changes the list.
    for (const auto& skill : SkillList(activeSkills_))
        if (skill->SkillData()->SkillCastLimit == ESkillCastLimit::UseTimes) skill->ResetResources();
}

void SkillManager::ResetSkill() {
    for (const auto& skill : GetAllSkills()) skill->ResetResources();
}

void SkillManager::ResetAllGlobalEffects() {
    GlobalSkillEffect::ResetAll();
    ResetBoundServices();
    GameLog::LogInfo("[SkillManager] 已重置所有全局静态效果");
}

// ---- bonds, tokens and offers

void SkillManager::RefreshSkillBondState() {
    // Cleared before the work, so a request made during the refresh survives until the next frame.
    _skillBondRefreshPending = false;
    SkillBondRuntimeService::Refresh(GetAllSkills(), guardPhantoms);
    if (SkillInventorySystem* inventory = TryGetInventory()) inventory->RefreshSkillBondIndicators();
}

void SkillManager::RefreshOwnedTokenTags() {
    ShopItemPool* pool = ShopItemPool::TryFind();
    if (!pool) return;
    // Normal is always owned. Tokens with {A, B} and {B} give {Normal, A, B}.
    std::vector<EItemTag> tags{EItemTag::Normal};
    for (const auto& skill : passiveSkills_)
        if (const auto* token = dynamic_cast<const Skill_TagTokenBase*>(skill.get()))
            for (const EItemTag tag : token->TokenTags())
                SkillTokenRequirementHelper::AddUniqueTag(tags, tag);
    // The enabled flag is passed back as it was; only the tags are new.
    pool->RestoreTokenState(pool->tokenSystemEnabled, tags);
}

void SkillManager::RegisterRuntimeSkillFilter(const void* source,
                                              std::function<bool(const SkillDataSO&)> predicate) {
    // The source serves only as a key: registering again under the same one replaces its filter. A
    // null source or an empty predicate is ignored.
    if (source && predicate) runtimeSkillFilters.InsertOrAssign(source, std::move(predicate));
}

void SkillManager::UnregisterRuntimeSkillFilter(const void* source) {
    // A source whose predicate refers to itself must call this before it goes, since the predicate
    // is run for every offer that is checked.
    runtimeSkillFilters.Remove(source);
}

bool SkillManager::PassesRuntimeSkillFilters(const SkillDataSO& skillData) const {
    // One refusal is enough to reject a record; with no filters every record passes.
    for (const auto& [source, accepts] : runtimeSkillFilters)
        if (!accepts(skillData)) return false;
    return true;
}

}  // namespace game
