#include "app/all_content_rules.h"

#include "app/locked_picture_rules.h"
#include "app/looked_up_name_rules.h"
#include "app/record_value_rules.h"
#include "app/shown_text_rules.h"
#include "catalog/black_board/catalogue_rules.h"
#include "catalog/black_board/content_rules.h"
#include "catalog/records/tower_data.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/content/reference/mechanism_reference.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/statuses/status_runtime_service.h"
#include "engine/audio/sound_system.h"
#include "engine/base/json.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/content_check.h"
#include "engine/content/unset_references.h"
#include "engine/storage/files.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "presentation/audio/audio_event_database.h"
#include "run/difficulty/difficulty_content_rules.h"
#include "run/waves/wave_content_rules.h"
#include "skills/skill_registry.h"

#include <algorithm>
#include <functional>
#include <regex>
#include <set>

namespace game {
namespace {

// The first two do nothing, and the records of the last are made from the weapon skills.
constexpr std::string_view kSkillsWithoutRecord[] = {"Skill_EnergyToken", "Skill_VValle",
                                                     "Skill_WeaponReward"};

KnownIds IdsOfTheCode() {
    KnownIds known;
    for (const std::string_view id : CombatContentDefinitionCatalog::AllContentIds())
        known.units.emplace_back(id);
    for (const MechanismRow* row : EnemyTraitConfiguration::Table().Rows())
        for (const std::string_view id : row->ids) known.traits.emplace_back(id);
    for (const std::string_view name : SkillRegistry::ClassNames())
        if (std::ranges::count(kSkillsWithoutRecord, name) == 0) known.skillClasses.emplace_back(name);
    return known;
}

// A bullet without a record of its looks is never fired.
std::vector<std::string> CheckBullets(const ContentFiles& files) {
    std::vector<std::string> faults;
    for (const ContentFile* file : files.FindBelow("Prefabs/Bullet", "json")) {
        const Ref<SceneObject> bullet = Load<SceneObject>(file->path);
        if (bullet && !BulletRuntimeTemplateRegistry::TryResolve(bullet.Get()))
            faults.push_back(Format("{0}: the bullet's looks are missing: {1}/{2}{3}.json", file->Name(),
                                    BulletRuntimeTemplateRegistry::ProjectileTemplateFolder,
                                    BulletRuntimeTemplateRegistry::SanitizeAssetName(bullet->Name()),
                                    BulletRuntimeTemplateRegistry::TemplateSuffix));
    }
    return faults;
}

// Without its numbers a trait isn't given to anybody, and without its look nobody sees who has it.
std::vector<std::string> CheckTraits(const ContentFiles& files) {
    constexpr const char* kNumbers = "DataTable/JsonData/EnemyTag";
    std::vector<std::string> faults;
    const ContentFile* table = files.TryFind(kNumbers, "json");
    if (!table) return faults;  // The check of all records tells it.
    const JsonValue numbers = ParseJson(ReadTextFile(table->file));
    const auto hasNumbers = [&](std::string_view id) {
        return std::ranges::any_of(numbers.Items(), [&](const JsonValue& row) {
            const JsonValue* name = row.Find("ID");
            return name && name->AsText() == id;
        });
    };
    for (const MechanismRow* row : EnemyTraitConfiguration::Table().Rows())
        for (const std::string_view id : row->ids) {
            if (!hasNumbers(id))
                faults.push_back(Format("{0}.json: the trait '{1}' has no row", kNumbers, id));
            const std::string record = Format("SO/Enemys/EnemyTags/{0}.json", id);
            const std::string look = Format("Prefabs/Effect/{0}", id);
            const EnemyTraitRule* rule = EnemyTraitRule::Find(id);
            if (!rule)
                faults.push_back(record + ": no row of enemy_trait_rules.cpp says what the trait does");
            else if (rule->visual != EnemyTraitRule::VisualPlace::None && !files.TryFind(look, "json"))
                faults.push_back(Format("{0}: the trait's look is missing: {1}.json", record, look));
        }
    return faults;
}

// What a gun's neighbors of a family add to it is a row of the code's; without one their number does nothing.
std::vector<std::string> CheckTagEffects() {
    std::vector<std::string> faults;
    for (const Ref<TowerDataSO>& tower : LoadAll<TowerDataSO>("SO/Towers")) {
        TowerTagConfiguration tags;
        std::vector<EItemTag> families;
        if (!tower->TagParams.empty() && TowerTagConfiguration::TryParse(tower->ID, tower->TagParams, tags) &&
            !StatusRuntimeService::TryGetTowerTagEffectRequirements(tags, families))
            faults.push_back(tower->AssetPath() +
                             ".json: no row of tower_tag_effects.cpp says what 'TagParams' do");
    }
    return faults;
}

// A key without an event is silent.
std::vector<std::string> CheckSounds() {
    constexpr const char* kDatabase = "Audio/AudioEventDatabase";
    std::vector<std::string> faults;
    const auto report = [&](AudioKey key, std::string_view fault) {
        faults.push_back(Format("{0}.json: the sound '{1}' has {2}", kDatabase, EnumName(key), fault));
    };
    const Ref<Audio::AudioEventDatabase> database = Load<Audio::AudioEventDatabase>(kDatabase);
    if (!database) return faults;  // The check of all files tells why.
    std::set<AudioKey> heard{AudioKey::None};
    for (const Audio::AudioEventEntry& entry : database->events) {
        heard.insert(entry.Key);
        const SoundInstance sound = SoundSystem::Shared().Create(entry.EventReference);
        if (!sound.IsValid()) report(entry.Key, "an event that no file in Audio/Events holds");
        sound.Release();
    }
    for (const EnumInfo::Member& member : EnumOf<AudioKey>().Members())
        if (const auto key = static_cast<AudioKey>(member.value); !heard.contains(key))
            report(key, "no event");
    return faults;
}

// Other alphabets come out as question marks.
std::vector<std::string> CheckEncoding(const ContentFiles& files) {
    std::vector<std::string> faults;
    for (const ContentFile* file : files.FindBelow("", "json")) {
        const std::vector<std::string> lines = Split(ReadTextFile(file->file), "\n");
        const auto wrong = std::ranges::find_if_not(lines, &IsValidUtf8);
        if (wrong != lines.end())
            faults.push_back(Format("{0}:{1}:1: the file must be saved as UTF-8", file->Name(),
                                    wrong - lines.begin() + 1));
    }
    return faults;
}

// A fault without a line gets the one where the first thing that it names stands in its file, or the file's
// own name: a record's id.
std::string WithLine(const ContentFiles& files, const std::string& fault) {
    constexpr std::string_view kFileEnd = ".json: ";
    const std::size_t end = fault.find(kFileEnd);
    const ContentFile* file = end == fault.npos ? nullptr : files.TryFind(fault.substr(0, end), "json");
    if (!file) return fault;
    // What is no JSON tells its line in its own way.
    static const std::regex own(R"(\.json: (.*) \(line (\d+), column (\d+)\)\.$)");
    if (std::regex_search(fault, own)) return std::regex_replace(fault, own, ".json:$2:$3: $1");
    const std::string text = ReadTextFile(file->file), message = fault.substr(end + kFileEnd.size());
    std::vector<std::string> names = Split(message, "'");
    names.push_back(file->path.substr(file->path.rfind('/') + 1));
    for (const std::string& part : names) {
        const std::size_t at = part.empty() ? text.npos : text.find('"' + part + '"');
        if (at == text.npos) continue;
        const TextPlace place = PlaceInText(text, at);
        return Format("{0}:{1}:{2}: {3}", file->Name(), place.line, place.column, message);
    }
    return fault;
}

}  // namespace

std::vector<std::string> CheckAllContent() {
    const ContentFiles& files = GameContent();
    std::vector<std::string> faults = CheckContent(files);
    const std::function<std::vector<std::string>()> checks[] = {
        [&] { return CheckEncoding(files); },
        [&] { return CheckGameContent(files); },
        [&] { return CheckCatalogue(files, IdsOfTheCode()); },
        [&] { return CheckMechanisms(files); },
        [&] { return CheckBullets(files); },
        [&] { return CheckTraits(files); },
        &CheckTagEffects,
        &CheckSounds,
        &CheckDifficultyContent,
        &CheckWaves,
        &CheckRecordValues,
        [&] { return CheckReferences(files); },
        [&] { return CheckLookedUpNames(files); },
        [&] { return CheckLockedPictures(files); },
        [&] { return CheckShownTexts(files); }};
    for (const auto& check : checks) {
        try {
            const std::vector<std::string> found = check();
            faults.insert(faults.end(), found.begin(), found.end());
        } catch (const Error& error) {
            // A file that holds no JSON ends the check that meets it. The first one has mostly told of it.
            if (std::ranges::count(faults, error.Message()) == 0) faults.push_back(error.Message());
        }
    }
    for (std::string& fault : faults) fault = WithLine(files, fault);
    return faults;
}

}  // namespace game
