/*
 * Equips the dragon's skills by its selected skin, decides when the active one may be used, and
 * keeps their state through levels and saved runs. A request from the inventory passes CanActivate
 * and then TryCarryOut, and is counted only if both agree. Some effects merely set a pending flag,
 * which a later shop, chest or token choice clears. Ensure creates the runtime on the inventory's
 * object and configures it; a state restored earlier waits until then. Whatever changes uses or
 * stage ends in RefreshFrontendState, which brings the inventory's display up to date.
 */
#include "skills/dragon/dragon_skill_runtime.h"

#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "core/language/localization_kit.h"
#include "economy/storage_box_controller.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/player_controller.h"
#include "meta/skin_selection_save_service.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/new_meta_skill_helpers.h"

namespace game {

REGISTER_TYPE(DragonSkillRuntime);

REGISTER_TYPE(DragonSkillUsageSaveRecord)
    .Field("SkillId", &DragonSkillUsageSaveRecord::SkillId)
    .Field("UsedCount", &DragonSkillUsageSaveRecord::UsedCount);

REGISTER_TYPE(DragonDestroyedItemRecord)
    .Field("ItemId", &DragonDestroyedItemRecord::ItemId)
    .Field("IsWeapon", &DragonDestroyedItemRecord::IsWeapon)
    .Field("RotationTimes", &DragonDestroyedItemRecord::RotationTimes)
    .Field("MaximumHealth", &DragonDestroyedItemRecord::MaximumHealth)
    .Field("Reward", &DragonDestroyedItemRecord::Reward)
    .Field("Snapshot", &DragonDestroyedItemRecord::Snapshot);

// A member needs three places to survive a saved run: this list, ExportState and RestoreState.
// RemainingCooldown is only listed, and RestoreState does not read it.
REGISTER_TYPE(DragonSkillRunState)
    .Field("Usage", &DragonSkillRunState::Usage)
    .Field("DestroyedItems", &DragonSkillRunState::DestroyedItems)
    .Field("GamblePending", &DragonSkillRunState::GamblePending)
    .Field("DragonforgePending", &DragonSkillRunState::DragonforgePending)
    .Field("GreatHaulPending", &DragonSkillRunState::GreatHaulPending)
    .Field("WaveRound", &DragonSkillRunState::WaveRound)
    .Field("WaveUsedCount", &DragonSkillRunState::WaveUsedCount)
    .Field("RemainingCooldown", &DragonSkillRunState::RemainingCooldown);

REGISTER_SAVE_FIELDS({SaveField::Of<DragonSkillRunState>(DragonSkillRuntime::SaveKey, {.run = 32},
                                                         RunOnlyKeys)});

// EquipSkin raises this once for each passive skill, and UnequipPassives raises the counterpart
// for each one it removes, so listeners can undo what they did.
Event<DragonSkillDataSO*> DragonSkillRuntime::OnPassiveSkillEquipped;
Event<DragonSkillDataSO*> DragonSkillRuntime::OnPassiveSkillUnequipped;

namespace {

// Set in OnCreate and emptied in OnDestroy; the static methods reach the runtime through it.
Ref<DragonSkillRuntime> current;
// Holds a state that arrived before there was a runtime. Configure takes it out, so it is applied
// once.
std::optional<DragonSkillRunState> pendingRestoreState;

// These four outlive any single runtime, so a process reset has to empty them, or old listeners
// and an old run would reach into the next one.
REGISTER_HOOK(ProcessStage::Reset, "DragonSkillRuntime", [] {
    current = nullptr;
    pendingRestoreState.reset();
    DragonSkillRuntime::OnPassiveSkillEquipped.Clear();
    DragonSkillRuntime::OnPassiveSkillUnequipped.Clear();
});

// Shop alone is mask 2 and both stages together are 1 | 2 = 3; whatever else the mask holds is
// reported as combat only.
std::string_view StageNoticeOf(const DragonSkillDataSO& skill) {
    constexpr std::int32_t kAnywhere = DragonSkillDataSO::kInShop | DragonSkillDataSO::kInCombat;
    if (skill.UseStageMask() == DragonSkillDataSO::kInShop) return "DS_Notice_ShopOnly";
    return skill.UseStageMask() == kAnywhere ? "DS_Notice_ShopOrCombatOnly" : "DS_Notice_CombatOnly";
}

// Without a player the notice appears at the origin, and without the floating texts it goes to the
// log alone.
void ShowNotice(std::string_view key, const TextArguments& arguments, bool isNegative) {
    const std::string text =
        LocalizationKit::GetLocalizedText(DragonSkillDataSO::LocalizationTable, key, arguments);
    const PlayerController* player = NewMetaSkillHelpers::MainPlayer();
    if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
        texts->ShowDragonSkillNotice(player ? player->Transform().Position() : Vector3(), text, isNegative);
    GameLog::LogInfo("DragonSkillRuntime: " + text);
}

}  // namespace

// Returns true so that an effect can end with it and report success in the same statement.
bool DragonSkillRuntime::Announce(std::string_view key, const TextArguments& arguments) {
    ShowNotice(key, arguments, false);
    return true;
}

// The counterpart of Announce: its false travels up through TryCarryOut and keeps the use from
// being counted.
bool DragonSkillRuntime::Refuse(std::string_view key, const TextArguments& arguments) {
    ShowNotice(key, arguments, true);
    return false;
}

// ---- its life

DragonSkillRuntime* DragonSkillRuntime::Current() {
    return current.Get();
}

// May be called repeatedly for the same inventory: the existing runtime is found again and
// configured anew. Null comes back only for a null inventory.
DragonSkillRuntime* DragonSkillRuntime::Ensure(SkillInventorySystem* inventory) {
    if (!inventory) return nullptr;
    DragonSkillRuntime& runtime = inventory->Object().GetOrAdd<DragonSkillRuntime>();
    runtime.Configure(*inventory);
    return &runtime;
}

void DragonSkillRuntime::OnCreate() {
    current = this;
}

void DragonSkillRuntime::Configure(SkillInventorySystem& inventory) {
    inventory_ = inventory;
    // Later calls skip this block; subscribing again would make each request run the skill twice.
    if (!std::exchange(subscribed, true)) {
        subscriptions_ += SkillInventorySystem::OnDragonSkillRequested.Subscribe(
            this, &DragonSkillRuntime::OnDragonSkillRequested);
        subscriptions_ +=
            SkinSelectionSaveService::OnSkinSelected.Subscribe([this](SkinSelectionOwner owner) {
                if (owner == SkinSelectionOwner::Dragon) RefreshSelectedSkill();
            });
        subscriptions_ +=
            LevelManager::OnSwitchLevelState.Subscribe(this, &DragonSkillRuntime::OnLevelStateChanged);
        // An item that returns to the box by any way has to leave the list of destroyed ones.
        subscriptions_ +=
            StorageBoxController::OnStorageItemStored.Subscribe(this, &DragonSkillRuntime::ForgetDestroyed);
        EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &DragonSkillRuntime::OnTowerDead);
        EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &DragonSkillRuntime::OnGeneDead);
    }
    // The exchange empties the waiting state, so a further Configure does not throw the run back
    // to it. RestoreState selects the skill itself, which is why the other branch is only needed
    // without a state.
    if (pendingRestoreState)
        RestoreState(std::exchange(pendingRestoreState, std::nullopt));
    else
        RefreshSelectedSkill();
}

// Whether the run is being settled can change in the middle of a fight, and no event subscribed
// here tells of it, so readiness is asked for every frame.
void DragonSkillRuntime::OnUpdate() {
    if (NewMetaSkillHelpers::IsInCombat()) RefreshFrontendState();
}

// The passives go first, while the object is still whole, so their listeners hear of it.
void DragonSkillRuntime::OnDestroy() {
    UnequipPassives();
    subscriptions_.Clear();
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &DragonSkillRuntime::OnTowerDead);
    EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &DragonSkillRuntime::OnGeneDead);
    // Another runtime may have taken the place already, and it must not be wiped out by the end of
    // this one.
    if (current == this) current = nullptr;
}

void DragonSkillRuntime::OnLevelStateChanged(LevelState state) {
    if (state == LevelState::Combat) {
        const LevelManager* level = LevelManager::TryGetExisting();
        // Without a level manager the rounds are counted on from the last one, so -1 becomes 0.
        waveRound = level ? level->Round() : waveRound + 1;
        waveUsedCount = 0;
    } else if (state == LevelState::Shop && dragonforgePending) {
        // A forge that was still pending when the last shop closed gets its choice in this one.
        BeginDragonforgeTokenSelection();
    } else if (state == LevelState::Standby && !SaveManager::IsRunBeingRestored()) {
        // Standby starts a run afresh, except during a restore, where the reset would wipe what
        // RestoreState has just filled in.
        ResetRunStateForDebug();
    }
    RefreshFrontendState();
}

// ---- which skill it is

void DragonSkillRuntime::RefreshSelectedSkill() {
    EquipSkin(SkinSelectionSaveService::GetSelectedSkinId(SkinSelectionOwner::Dragon));
}

// The old passives are taken off before the new ones come on, so no listener holds both sets. The
// wave's count starts over, while the totals stay, as they are kept by skill id. A skin without an
// active skill leaves currentSkill null, and the inventory is given that null too.
void DragonSkillRuntime::EquipSkin(std::string_view skinId) {
    UnequipPassives();
    currentSkill = DragonSkillDataCatalog::FindActiveBySkinId(skinId);
    for (const Ref<DragonSkillDataSO>& passive : DragonSkillDataCatalog::FindPassivesBySkinId(skinId)) {
        currentPassiveSkills.push_back(passive);
        OnPassiveSkillEquipped.Raise(passive.Get());
    }
    const LevelManager* level = LevelManager::TryGetExisting();
    waveUsedCount = 0;
    waveRound = level ? level->Round() : -1;
    if (inventory_) inventory_->SetDragonSkillItem(currentSkill.Get());
    RefreshFrontendState();
}

// Goes from the last to the first, and raises the event before the pop, while the entry still
// holds the skill.
void DragonSkillRuntime::UnequipPassives() {
    for (; !currentPassiveSkills.empty(); currentPassiveSkills.pop_back())
        OnPassiveSkillUnequipped.Raise(currentPassiveSkills.back().Get());
}

// Only selects and stores the skin that belongs to the skill. Nothing is equipped in here; that
// happens when OnSkinSelected reports the dragon's new skin. False if the skill is unknown, its
// skin is missing or not the dragon's, or the selection could not be saved.
bool DragonSkillRuntime::SelectSkinForSkill(std::string_view skillId) {
    const DragonSkillDataSO* skill = DragonSkillDataCatalog::FindById(skillId);
    const SkinSelectionCatalog* skins = SkinSelectionCatalog::Load();
    const SkinDefinition* skin = skill && skins ? skins->FindSkin(skill->dragonSkinId) : nullptr;
    if (!skin || skin->owner != SkinSelectionOwner::Dragon) {
        GameLog::LogWarningFormat("DragonSkillRuntime: 龙技能 {0} 没有对应的龙皮肤，无法装配。", skillId);
        return false;
    }
    if (SkinSelectionSaveService::UnlockAndSelectForDebug(skin)) return true;
    GameLog::LogWarningFormat("DragonSkillRuntime: 无法保存龙皮肤 {0}，龙技能未切换。", skill->dragonSkinId);
    return false;
}

// ---- using it

std::optional<std::int32_t> DragonSkillRuntime::RemainingUses() const {
    // Stays without a value when neither limit is set, which means unlimited and not zero.
    // currentSkill must not be null here.
    std::optional<std::int32_t> left;
    if (currentSkill->totalUseLimit >= 1) {
        const std::int32_t* used = totalUseCounts.Find(currentSkill->id);
        left = currentSkill->totalUseLimit - (used ? *used : 0);
    }
    // The tighter limit wins: with 3 uses in the run and 1 spent, 2 are left, but a limit of 1 in
    // a wave brings it down to 1. Without a total, INT32_MAX lets the wave's limit through
    // unchanged.
    if (currentSkill->perWaveUseLimit >= 1)
        left = std::min(left.value_or(INT32_MAX), currentSkill->perWaveUseLimit - waveUsedCount);
    // Saved counts can lie above the limit, for instance 4 of 3, and would otherwise show as -1.
    if (left) left = std::max(*left, 0);
    return left;
}

// Expects a skill and an empty notice. The notice is filled for a wrong stage or a round that
// comes too early; a used up skill or a run being settled gives false without one.
bool DragonSkillRuntime::CanActivate(std::string_view& notice) const {
    // The fight still goes on around a dragon that has fallen.
    if (LevelManager::IsRunBeingSettled()) return false;
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!level || !currentSkill->CanUseInLevelState(level->State()))
        notice = StageNoticeOf(*currentSkill);
    else if (level->Round() < currentSkill->minimumRoundIndex)
        notice = "DS_Notice_WaveLocked";
    // An empty optional differs from 0, so a skill without limits passes as well.
    return notice.empty() && RemainingUses() != 0;
}

// There is no state between ready and not ready, so the ratio is 1 or 0. The second argument of
// the usage display tells a real 0 from a skill without a limit.
void DragonSkillRuntime::RefreshFrontendState() {
    if (!inventory_ || !currentSkill) return;
    std::string_view notice;
    inventory_->SetDragonSkillReadyRatio(CanActivate(notice) ? 1 : 0);
    const std::optional<std::int32_t> left = RemainingUses();
    inventory_->SetDragonSkillUsageDisplay(left.value_or(0), left.has_value());
}

void DragonSkillRuntime::OnDragonSkillRequested(DragonSkillDataSO* skill) {
    if (!skill || currentSkill != skill) return;
    std::string_view notice;
    // The order matters: TryCarryOut changes the game and may run only after CanActivate has
    // agreed. If it fails, the notice is still empty, so the effect's own message is not followed
    // by a second one.
    if (!CanActivate(notice) || !TryCarryOut(*skill)) {
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Skill_Cooling);
        if (!notice.empty()) Refuse(notice);
        return;
    }
    // The wave's count rises for each use, the total only for skills that have a total limit.
    ++waveUsedCount;
    if (skill->totalUseLimit > 0) ++totalUseCounts[skill->id];
    // Recorded after the counting, so that the exported state already includes this use.
    GameTelemetry::Record("dragon_skill_state_changed", [&] {
        return JsonValue::Object({{"skill_id", skill->id},
                                  {"reason", "activation_committed"},
                                  {"state", ExportTelemetrySummary()},
                                  {"effect_coverage", "activation_and_pending_state_only"}});
    });
    RefreshFrontendState();
}

// Goes by id because the skin may have changed since the use: the total belongs to the named
// skill, while the wave's count is corrected only if that skill is still equipped. Neither falls
// below 0.
void DragonSkillRuntime::GiveBackUse(const std::string& skillId) {
    if (std::int32_t* used = totalUseCounts.Find(skillId); used && *used > 0) --*used;
    if (currentSkill && currentSkill->id == skillId) waveUsedCount = std::max(0, waveUsedCount - 1);
}

// ---- saved runs

DragonSkillRunState DragonSkillRuntime::ExportState() const {
    // The equipped skills are not part of the state; RestoreState derives them from the selected
    // skin.
    DragonSkillRunState state{.DestroyedItems = destroyedItems,
                              .GamblePending = gamblePending,
                              .DragonforgePending = dragonforgePending,
                              .GreatHaulPending = greatHaulPending,
                              .WaveRound = waveRound,
                              .WaveUsedCount = waveUsedCount};
    for (const auto& [id, count] : totalUseCounts) state.Usage.push_back({id, count});
    return state;
}

// A call without a state matters too: it resets a living runtime, or drops a state that was still
// waiting.
void DragonSkillRuntime::RestoreWhenAvailable(std::optional<DragonSkillRunState> state) {
    if (current)
        current->RestoreState(state);
    else
        pendingRestoreState = std::move(state);
}

// The order is fixed: RefreshSelectedSkill sets the wave's round and count to fresh values, so the
// saved ones have to be written after it. Without a state the run stays reset.
void DragonSkillRuntime::RestoreState(const std::optional<DragonSkillRunState>& state) {
    ResetRunStateForDebug();
    RefreshSelectedSkill();
    if (!state) return;
    // Entries without an id are dropped, and a negative count is read as 0, since it would add
    // uses beyond the limit.
    for (const DragonSkillUsageSaveRecord& usage : state->Usage)
        if (!usage.SkillId.empty())
            totalUseCounts.InsertOrAssign(usage.SkillId, std::max(usage.UsedCount, 0));
    destroyedItems = state->DestroyedItems;
    gamblePending = state->GamblePending;
    dragonforgePending = state->DragonforgePending;
    greatHaulPending = state->GreatHaulPending;
    waveRound = state->WaveRound;
    waveUsedCount = std::max(state->WaveUsedCount, 0);
    RefreshFrontendState();
    // A run saved inside the shop may bring no further change to Shop, so the choice is opened
    // from here. In other states OnLevelStateChanged does it at the next shop.
    if (dragonforgePending && LevelManager::CurrentState() == LevelState::Shop)
        BeginDragonforgeTokenSelection();
}

// Despite its name this is the regular reset as well, used on Standby and before each restore. The
// equipped skills and waveRound stay as they are.
void DragonSkillRuntime::ResetRunStateForDebug() {
    totalUseCounts.clear();
    destroyedItems.clear();
    gamblePending = dragonforgePending = greatHaulPending = false;
    waveUsedCount = 0;
    RefreshFrontendState();
}

// Holds a null skill id if no active skill is equipped. Of the destroyed items only their number
// goes out.
JsonValue DragonSkillRuntime::ExportTelemetrySummary() const {
    JsonValue::Object counts;
    for (const auto& [id, count] : totalUseCounts) counts.push_back({id, count});
    return JsonValue::Object({{"skill_id", currentSkill ? JsonValue(currentSkill->id) : JsonValue()},
                              {"wave_round", waveRound},
                              {"wave_used_count", waveUsedCount},
                              {"gamble_pending", gamblePending},
                              {"forge_pending", dragonforgePending},
                              {"haul_pending", greatHaulPending},
                              {"total_used_counts", counts},
                              {"destroyed_candidate_count", destroyedItems.size()}});
}

}  // namespace game
