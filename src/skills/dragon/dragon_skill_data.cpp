/*
 * Holds the rules of a dragon skill record and a catalogue that finds records by id or skin. The
 * catalogue loads its records on first use and keeps them in one shared list until the process's
 * reset stage clears it. The lookups by skin build on FindAllBySkinId, which works on a copy and
 * drops empty records, so those after it can use each record without a check.
 */
#include "skills/dragon/dragon_skill_data.h"

#include "core/content/pictures.h"
#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"

namespace game {

REGISTER_ENUM(DragonSkillActivationMode).All();
REGISTER_ENUM(DragonSkillKind).All();

REGISTER_TYPE(DragonSkillDataSO)
    .Field("id", &DragonSkillDataSO::id)
    .Field("dragonSkinId", &DragonSkillDataSO::dragonSkinId)
    .Field("activationMode", &DragonSkillDataSO::activationMode)
    .Field("kind", &DragonSkillDataSO::kind)
    .Field("displayName", &DragonSkillDataSO::displayName)
    .Field("description", &DragonSkillDataSO::description)
    .Field("icon", &DragonSkillDataSO::icon)
    .Field("cooldown", &DragonSkillDataSO::cooldown)
    .Field("totalUseLimit", &DragonSkillDataSO::totalUseLimit)
    .Field("perWaveUseLimit", &DragonSkillDataSO::perWaveUseLimit)
    .Field("minimumRoundIndex", &DragonSkillDataSO::minimumRoundIndex)
    .Field("mechParam", &DragonSkillDataSO::mechParam)
    .Field("useStageMask", &DragonSkillDataSO::useStageMask)
    .Field("stonewallSpawnCount", &DragonSkillDataSO::stonewallSpawnCount)
    .Field("goldMineChance", &DragonSkillDataSO::goldMineChance)
    .Field("coinCost", &DragonSkillDataSO::coinCost)
    .Field("gambleJackpotChance", &DragonSkillDataSO::gambleJackpotChance)
    .Field("gambleWinChance", &DragonSkillDataSO::gambleWinChance)
    .Field("gambleDrawChance", &DragonSkillDataSO::gambleDrawChance);

namespace {

DragonSkillDataCatalog::Records cached;

// After a reset the next GetAll finds the list empty and loads the records anew.
REGISTER_HOOK(ProcessStage::Reset, "DragonSkillDataCatalog", [] { cached.clear(); });

}  // namespace

void DragonSkillDataSO::OnAssetEnabled() {
    // The picture's path is built from the id, so renaming a skill means renaming its sprite too.
    FillPicture(icon, "Sprites/Skills/" + id);
}

std::int32_t DragonSkillDataSO::UseStageMask() const {
    // A mask set in the data wins over the defaults by kind; 0 means unset and so cannot be used
    // to forbid a skill everywhere.
    if (useStageMask != 0) return useStageMask;
    if (kind == DragonSkillKind::Chronoreverse) return kInCombat | kInShop;
    return kind == DragonSkillKind::Dragonforge || kind == DragonSkillKind::HandOfCreation ? kInShop
                                                                                           : kInCombat;
}

bool DragonSkillDataSO::CanUseInLevelState(LevelState state) const {
    // States other than shop and combat give 0, which shares no bit with any mask, so the skill is
    // refused there.
    const std::int32_t stage = state == LevelState::Shop     ? kInShop
                               : state == LevelState::Combat ? kInCombat
                                                             : 0;
    return (UseStageMask() & stage) != 0;
}

std::int32_t DragonSkillDataSO::ResolveGambleMultiplier(float roll) const {
    // The chances are stacked into bands along the roll. With a jackpot of 0.1, a win of 0.3 and a
    // draw of 0.4, a roll of 0.05 pays 3, 0.35 pays 2, 0.6 pays 1 and 0.9 pays 0. A roll right on
    // a border belongs to the next band, so a chance of 0 is not hit by a roll of 0.
    if (roll < gambleJackpotChance) return 3;
    if (roll < gambleJackpotChance + gambleWinChance) return 2;
    return roll < gambleJackpotChance + gambleWinChance + gambleDrawChance ? 1 : 0;
}

std::string DragonSkillDataSO::GetLocalizedName() const {
    const Locale* locale = Language::Shared().Selected();
    // In Simplified Chinese the record's own name is used without asking the table, so a table
    // entry for that language has no effect here. With no language selected the table is asked,
    // and the same name serves as fallback.
    if (locale && locale->code == "zh-Hans") return displayName;
    return LocalizationKit::GetLocalizedTextOrFallback(LocalizationTable, NameLocalizationKey(), displayName);
}

std::string DragonSkillDataSO::GetLocalizedDescription() const {
    return LocalizationKit::GetLocalizedTextOrFallback(LocalizationTable, DescriptionLocalizationKey(),
                                                       description);
}

const DragonSkillDataCatalog::Records& DragonSkillDataCatalog::GetAll() {
    // Emptiness stands for not loaded, so a folder without records is searched again at each call.
    // Callers get a reference to the shared list, which a reset empties under them.
    if (cached.empty()) cached = LoadAll<DragonSkillDataSO>("SO/Skill");
    return cached;
}

DragonSkillDataSO* DragonSkillDataCatalog::FindById(std::string_view id) {
    for (const auto& record : GetAll())
        if (record && record->id == id) return record.Get();
    return nullptr;
}

DragonSkillDataSO* DragonSkillDataCatalog::FindBySkinId(std::string_view skinId) {
    // Takes the first match in load order, active or passive; FindActiveBySkinId is the one that
    // looks at the mode.
    const Records records = FindAllBySkinId(skinId);
    return records.empty() ? nullptr : records.front().Get();
}

DragonSkillDataCatalog::Records DragonSkillDataCatalog::FindAllBySkinId(std::string_view skinId) {
    // A copy, since erasing from the shared list would lose the other skins' records for later
    // lookups.
    Records records = GetAll();
    std::erase_if(records, [&](const auto& record) { return !record || record->dragonSkinId != skinId; });
    return records;
}

DragonSkillDataSO* DragonSkillDataCatalog::FindActiveBySkinId(std::string_view skinId) {
    // Should a skin have several active skills, the first loaded wins and the others are passed
    // over.
    for (const auto& record : FindAllBySkinId(skinId))
        if (record->IsActive()) return record.Get();
    return nullptr;
}

DragonSkillDataCatalog::Records DragonSkillDataCatalog::FindPassivesBySkinId(std::string_view skinId) {
    Records records = FindAllBySkinId(skinId);
    std::erase_if(records, [](const auto& record) { return !record->IsPassive(); });
    return records;
}

}  // namespace game
