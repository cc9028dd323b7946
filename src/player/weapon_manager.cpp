/*
 * Keeps one weapon id and brings three things in line with it: the weapon object under the
 * princess, the skill bound to that weapon, and the tokens given at the start of a run. In the
 * camp ChangeWeapon takes an id directly; for combat EquipWeaponForCombat first settles the id
 * from a reload or the main save, then sets up the object or survivor slot, the tokens and the
 * skills in turn. Two skill runtimes, the weapon's and the survivor mode's, are updated side by
 * side. After equipping or clearing them, SyncWeaponSkillInventoryItem copies their state to the
 * skill inventory.
 */
#include "player/weapon_manager.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "core/logging/game_log.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "field/entities/player_controller.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_skill_jack.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

#include <set>

namespace game {

REGISTER_TYPE(WeaponManager);

namespace {

constexpr std::string_view kDefaultWeapon = CharacterWeaponUnlockState::DefaultWeaponId;
constexpr std::string_view kSurvivorSkill = "S_PocketDimension";
constexpr const char* kCombatFolder = "Prefabs/Weapons/";
constexpr const char* kCampFolder = "Prefabs/Weapons/WeaponForCamp/";

// The table of these rows serves three purposes: weapon to token, token to weapon, and the list of
// child objects that ReplaceWeaponObject removes. A weapon without a row would stay under the
// princess after a swap, and ResolveSavedWeaponID would turn it down as a saved choice.
struct WeaponToken {
    std::string_view weapon, token;
};

// A weapon's id is also the name of its object under the princess.
constexpr WeaponToken kWeaponToTokenSkills[] = {
    {"SwordAndShield", "S_DefendToken"}, {"MagicWand", "S_ManaToken"}, {"Shovel", "S_NatureToken"},
    {"Laser", "S_LaserToken"},           {"Bow", "S_BloodToken"},      {"Gun", "S_BulletToken"},
    {"SledgeHammer", "S_HeavyToken"},    {"Orb", "S_GuardToken"},
};

EGameMode CurrentMode() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board ? board->GetGameMode() : EGameMode::Standard;
}

// Goes through the whole table instead of taking the old id, so it clears out whichever listed
// weapon she holds, even when currentWeaponID_ has already moved on.
void ReplaceWeaponObject(PlayerController& player, const SceneObject& weaponTemplate) {
    for (const WeaponToken& row : kWeaponToTokenSkills) {
        SceneObject* old = player.Object().FindPath(row.weapon);
        if (!old) continue;
        // It lasts until the end of the frame, and meanwhile must not be taken for her weapon.
        old->SetActive(false);
        // ChangeWeapon looks for the object by weapon id, so the discarded one gives up its name
        // before a new one may take the same.
        old->SetName("Discarded weapon");
        player.World().Destroy(*old);
    }
    Instantiate(weaponTemplate, player.Object()).SetName(weaponTemplate.Name());
}

}  // namespace

// ---- weapons and their tokens

WeaponManager::Ids WeaponManager::GetConfiguredTokenSkillIDs(std::string_view weaponId) {
    // An id without a row, the empty one included, gives an empty list; "Bow" gives just
    // "S_BloodToken".
    Ids tokens;
    for (const WeaponToken& row : kWeaponToTokenSkills)
        if (row.weapon == weaponId) tokens.emplace_back(row.token);
    return tokens;
}

WeaponManager::Ids WeaponManager::GetConfiguredWeaponIDs(std::string_view tokenId) {
    Ids weapons;
    for (const WeaponToken& row : kWeaponToTokenSkills)
        if (row.token == tokenId) weapons.emplace_back(row.weapon);
    return weapons;
}

std::optional<WeaponManager::Ids> WeaponManager::GetWeaponTokenSkillIDs(std::string_view weaponId) const {
    Ids tokens = GetConfiguredTokenSkillIDs(weaponId);
    return tokens.empty() ? std::nullopt : std::optional(std::move(tokens));
}

std::optional<std::string> WeaponManager::GetCurrentWeaponTokenSkillID() const {
    const std::optional<Ids> tokens = GetCurrentWeaponTokenSkillIDs();
    // front() needs a non-empty list, which holds here because GetWeaponTokenSkillIDs turns an
    // empty one into nullopt.
    return tokens ? std::optional(tokens->front()) : std::nullopt;
}

// True for a weapon without a row, since all_of over an empty list is true. ResolveSavedWeaponID
// is stricter and demands at least one token.
bool WeaponManager::HasUnlockedRequiredToken(std::string_view weaponId) const {
    return std::ranges::all_of(GetConfiguredTokenSkillIDs(weaponId), [](const std::string& token) {
        return TokenUnlockState::IsTokenUnlocked(token);
    });
}

std::string WeaponManager::ResolveSavedWeaponID(const MainProgressData* main) {
    const std::string id = main ? main->SelectedWeaponId() : "";
    const Ids tokens = GetConfiguredTokenSkillIDs(id);
    const auto isUnlocked = [&](const std::string& token) {
        return TokenUnlockState::IsTokenUnlocked(&main->Inputs, token);
    };
    // The order matters when main is null: the id is then empty, so there are no tokens and the
    // test stops before isUnlocked would dereference main.
    const bool isUsable = !tokens.empty() && CharacterWeaponUnlockState::IsWeaponUnlocked(main, id) &&
                          std::ranges::all_of(tokens, isUnlocked);
    return isUsable ? id : std::string(kDefaultWeapon);
}

WeaponManager::Ids WeaponManager::ResolveStartingTokenSkillIds(
    EGameMode mode, std::string_view weaponId, const TagLists& selectedItemTags,
    std::span<const Ref<SkillDataSO>> tokenCatalog) {
    // Outside the pure mode the tags and the catalog are ignored.
    if (mode != EGameMode::Pure) return GetConfiguredTokenSkillIDs(weaponId);
    std::set<EItemTag> tags;
    // Tags up to and including Normal don't count. With item lists {Normal, A} and {A}, where A
    // lies above Normal, the set holds only A, and each catalog token tagged A is picked once.
    for (const std::vector<EItemTag>& list : selectedItemTags)
        for (const EItemTag tag : list)
            if (tag > EItemTag::Normal) tags.insert(tag);
    // A set gives each id once and in sorted order, whatever the order of the catalog.
    std::set<std::string> tokens;
    for (const Ref<SkillDataSO>& token : tokenCatalog)
        if (SkillDataManager::IsToken(token.Get()) &&
            std::ranges::any_of(token->ItemTags, [&](EItemTag tag) { return tags.contains(tag); }))
            tokens.insert(token->ID);
    return {tokens.begin(), tokens.end()};
}

WeaponManager::TagLists WeaponManager::GetPureModeSelectedItemTags(const GameBlackBoard* board) {
    TagLists lists;
    if (!board || board->GetGameMode() != EGameMode::Pure) return lists;
    for (const std::string& id : board->GetPureModeSelectedItemIds()) {
        // Towers are asked before genes, so an id with a record in both contributes the tower's
        // tags. An id with neither adds no list.
        if (const auto* tower = GameBlackBoard::TowersSO.Find(id); tower && *tower)
            lists.push_back((*tower)->Tags);
        else if (const auto* gene = GameBlackBoard::GenesSO.Find(id); gene && *gene)
            lists.push_back((*gene)->Tags);
    }
    return lists;
}

// ---- hooks

void WeaponManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &WeaponManager::OnLevelStateChanged);
    // OnDisable cleans up the runtimes but leaves the id, so enabling again can bind the weapon's
    // skill from it.
    if (currentWeaponID_.empty()) return;
    weaponSkill_.BindWeapon(currentWeaponID_);
    SyncWeaponSkillInventoryItem();
}

void WeaponManager::OnUpdate() {
    weaponSkill_.LogicUpdate();
    survivorSkill_.LogicUpdate();
}

void WeaponManager::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &WeaponManager::OnLevelStateChanged);
    weaponSkill_.Cleanup();
    survivorSkill_.Cleanup();
    SyncWeaponSkillInventoryItem();
}

void WeaponManager::OnLevelStateChanged(LevelState state) {
    // The id survives the settlement, which lets EquipWeaponSkills equip from it again.
    if (state != LevelState::Settlement) return;
    weaponSkill_.ClearActiveRuntime();
    survivorSkill_.ClearActiveRuntime();
    SyncWeaponSkillInventoryItem();
}

// ---- the carried weapon

void WeaponManager::ResetSelectionFromMainSave(const MainProgressData* main) {
    weaponSkill_.Cleanup();
    survivorSkill_.Cleanup();
    currentWeaponID_ = ResolveSavedWeaponID(main);
    SyncWeaponSkillInventoryItem();
}

void WeaponManager::ChangeWeapon(std::string id) {
    if (id.empty()) id = kDefaultWeapon;
    if (!CharacterWeaponUnlockState::IsWeaponUnlocked(id)) {
        GameLog::LogWarning("WeaponManager: 武器 '" + id + "' 尚未解锁，已回退至默认武器。");
        id = kDefaultWeapon;
    }
    PlayerController* player = PlayerController::MainPlayer();
    // False without a player, or when she already holds this very weapon. With "Gun" current and
    // its object present, "Gun" needs nothing, while "Bow" does, as does "Gun" if its object is
    // gone.
    const bool needsObject = player && !(currentWeaponID_ == id && player->Object().FindPath(id));
    const Ref<SceneObject> weaponTemplate = Load<SceneObject>(kCampFolder + id);
    // She keeps the old weapon and its skill when the new one can't be made.
    if (needsObject && !weaponTemplate)
        return GameLog::LogWarning("Weapon with ID '" + id + "' not found in Resources/" + kCampFolder);
    weaponSkill_.BindWeapon(id);
    SyncWeaponSkillInventoryItem();
    if (needsObject) ReplaceWeaponObject(*player, *weaponTemplate);
    // Set last, because needsObject compares against the old id and the early return must leave it
    // unchanged.
    currentWeaponID_ = id;
}

void WeaponManager::EquipWeaponForCombat() {
    // SelectWeaponForRun comes last since it may change the id and clean up both skills, which
    // must not happen when either manager is absent.
    if (!LevelManager::TryGetExisting() || !SkillManager::TryGetExisting() || !SelectWeaponForRun()) return;
    if (CurrentMode() == EGameMode::Survivor) {
        SurvivorWeaponSlot::Ensure(PlayerController::MainPlayer());
    } else {
        survivorSkill_.ClearActiveRuntime();
        weaponSkill_.BindWeapon(currentWeaponID_);
        ShowCombatWeapon();
    }
    ApplyWeaponTokenSkills();
    EquipWeaponSkills();
}

void WeaponManager::EquipImportedWeapon() {
    if (CurrentMode() == EGameMode::Survivor) return;
    // Takes the id as it stands, without asking the save or the unlocks, so SetCurrentWeaponID has
    // to come first.
    weaponSkill_.BindWeapon(currentWeaponID_);
    ShowCombatWeapon();
    EquipWeaponSkills();
}

void WeaponManager::EquipWeaponSkills() {
    weaponSkill_.EquipBoundSkill(currentWeaponID_);
    if (CurrentMode() == EGameMode::Survivor) EquipSurvivorSkill();
    SyncWeaponSkillInventoryItem();
}

// A continued run keeps its weapon; a new one takes the player's choice.
bool WeaponManager::SelectWeaponForRun() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // During a reload the main save's choice is not read; only an empty or locked id is replaced.
    if (saves && saves->IsReloadingScene()) {
        if (currentWeaponID_.empty() || !CharacterWeaponUnlockState::IsWeaponUnlocked(currentWeaponID_))
            currentWeaponID_ = kDefaultWeapon;
        return true;
    }
    const std::shared_ptr<const MainProgressData> main = saves ? saves->TryReadMainSaveSnapshot() : nullptr;
    // No save manager at all still leads to the default weapon through a null main. A manager
    // whose save can't be read ends the equipping instead, before object, tokens or skills are
    // touched.
    if (saves && !main) {
        GameLog::LogError("WeaponManager: the main save can't be read, so the princess gets no weapon.");
        return false;
    }
    ResetSelectionFromMainSave(main.get());
    return true;
}

void WeaponManager::ShowCombatWeapon() {
    PlayerController* player = PlayerController::MainPlayer();
    if (!player) return;
    // The combat prefab is preferred and the camp's is the fallback: "Prefabs/Weapons/Bow", then
    // "Prefabs/Weapons/WeaponForCamp/Bow". If neither loads, the object she holds stays.
    for (const char* folder : {kCombatFolder, kCampFolder})
        if (const Ref<SceneObject> found = Load<SceneObject>(folder + currentWeaponID_))
            return ReplaceWeaponObject(*player, *found);
    GameLog::LogWarning("WeaponManager: 战斗武器 '" + currentWeaponID_ + "' 未找到，路径: " + kCombatFolder +
                        currentWeaponID_);
}

void WeaponManager::ApplyWeaponTokenSkills() {
    const SkillDataManager* records = SkillDataManager::TryGetExisting();
    SkillManager* skills = SkillManager::TryGetExisting();
    if (!records || !skills) return;
    SkillDataList catalog;
    for (const auto& [id, token] : records->TokenDataDict()) catalog.push_back(token);
    const TagLists tags = GetPureModeSelectedItemTags(GameBlackBoard::TryGetExisting());
    for (const std::string& id :
         ResolveStartingTokenSkillIds(CurrentMode(), currentWeaponID_, tags, catalog)) {
        // Skipping tokens she already has keeps a repeated call, as in a continued run, from
        // adding them twice.
        if (skills->HasSkillById(id)) continue;
        SkillDataSO* token = records->GetSkillData(id);
        const SkillUIManager* screen = SkillUIManager::TryGetExisting();
        if (!token)
            GameLog::LogWarning("WeaponManager: 找不到武器信物数据 '" + id + "'");
        else if (!screen || !screen->SkillInventorySystem())
            GameLog::LogWarning("WeaponManager: SkillUIManager 或 SkillInventorySystem 未找到");
        else
            screen->SkillInventorySystem()->AddSkillItem(token, 1);
    }
}

// ---- skills

std::string_view WeaponManager::ActiveWeaponSkillId() const {
    // The view points into the skill record's own ID, so copy it if it must outlast that record.
    const WeaponSkillRuntime* runtime = ActiveWeaponSkillRuntime();
    return runtime ? std::string_view(runtime->SkillData()->ID) : std::string_view();
}

ICheckpointSkillProgress* WeaponManager::ActiveJackProgress() const {
    // The cast gives null both when no skill runs and when another kind does.
    return dynamic_cast<WeaponSkill_Jack*>(ActiveWeaponSkillRuntime());
}

void WeaponManager::EquipSurvivorSkill() {
    // A pocket dimension that is already running is left alone, so equipping again doesn't restart
    // it.
    if (const WeaponSkillRuntime* running = ActiveSurvivorSkillRuntime();
        running && running->SkillData()->ID == kSurvivorSkill)
        return;
    const Ref<WeaponSkillDataSO> data =
        Load<WeaponSkillDataSO>(std::string("SO/WeaponSkills/").append(kSurvivorSkill));
    if (!data) throw Error(ErrorKind::InvalidOperation, "幸存者模式缺少 S_PocketDimension 配置。");
    survivorSkill_.DebugEquipSkill(data.Get(), 1);
    SyncWeaponSkillInventoryItem();
}

void WeaponManager::RefreshWeaponSkillLevel() {
    weaponSkill_.RefreshCurrentSkillLevel();
    SyncWeaponSkillInventoryItem();
}

bool WeaponManager::DebugEquipWeaponSkill(WeaponSkillDataSO* data, std::int32_t level) {
    const bool isRunning = weaponSkill_.DebugEquipSkill(data, level);
    SyncWeaponSkillInventoryItem();
    return isRunning;
}

void WeaponManager::SyncWeaponSkillInventoryItem() {
    const auto* screen = World().FindFirst<SkillUIManager>(true);
    SkillInventorySystem* inventory = screen ? screen->SkillInventorySystem() : nullptr;
    if (!inventory) return;
    const WeaponSkillRuntime* weapon = ActiveWeaponSkillRuntime();
    // Both entries are written on every call, so callers needn't say which skill changed. A skill
    // that isn't running is passed as null with level 1.
    inventory->SetWeaponSkillItem(weapon ? weapon->SkillData() : nullptr, weapon ? weapon->SkillLevel() : 1);
    const WeaponSkillRuntime* survivor = ActiveSurvivorSkillRuntime();
    inventory->SetSurvivorSkillItem(survivor ? survivor->SkillData() : nullptr,
                                    survivor ? survivor->SkillLevel() : 1);
}

void WeaponManager::BindConnectorService(ConnectorRuntimeService* service) {
    weaponSkill_.BindConnectorService(service);
    survivorSkill_.BindConnectorService(service);
}

void WeaponManager::UnbindConnectorService(ConnectorRuntimeService* service) {
    weaponSkill_.UnbindConnectorService(service);
    survivorSkill_.UnbindConnectorService(service);
}

}  // namespace game
