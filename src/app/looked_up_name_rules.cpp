/*
 * Checks the names by which content and code find each other, which would otherwise fail only when
 * they are looked up. It works in two directions: CheckNames takes names written in JSON files and
 * seeks them in a set of what exists, while the later checks start from what exists and ask
 * whether players can meet it and whether its pictures and texts are there. All of them add to one
 * list of faults, which Run hands over at its end. They also share one Language, whose selected
 * locale RequireText changes as it searches.
 */
#include "app/looked_up_name_rules.h"

#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "catalog/black_board/content_rules.h"
#include "catalog/records/achievement_data.h"
#include "catalog/records/achievement_key.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/weapon_data.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/language/language.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_spawner.h"
#include "meta/achievements/achievement_manager.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_runtime.h"
#include "presentation/effects/particle_manager.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "skills/bonds/skill_bond_runtime_service.h"

#include <algorithm>
#include <set>

namespace game {
namespace {

using Names = std::set<std::string>;

constexpr std::string_view kNewObstacles = "SO/Difficulty", kPeople = "DataTable/JsonData";
constexpr std::string_view kBonds = "SO/SkillBonds", kWeaponSkills = "SO/WeaponSkills";
// Other rules make these: snow and worms, engineers.
constexpr std::string_view kMadeByOthers[] = {ObstacleIds::kSnowBall, ObstacleIds::kWormEggs,
                                              "O_EngineerStatue"};

Names ToNames(const std::vector<std::string_view>& list) {
    return {list.begin(), list.end()};
}

// An empty set, as from a folder without records, makes CheckNames leave its check out.
template <class Record>
Names IdsOf(std::string_view folder) {
    Names ids;
    for (const Ref<Record>& record : LoadAll<Record>(folder)) ids.insert(record->ID);
    return ids;
}

class LookedUpNameCheck {
public:
    explicit LookedUpNameCheck(const ContentFiles& files)
        : files_(files), language_(&files), locales_(LocalesWithTexts(files, language_)) {}

    std::vector<std::string> Run() {
        // A language has to be chosen before TextsOf reads the keys of a table further down.
        if (!locales_.empty()) language_.Select(locales_.front());
        CheckNames("SO/Obstacles", "EffectOnDestroyID", "particle effect", ParticleEffects());
        CheckNames("SO/SkinSelection", "achievementKey", "achievement", Achievements());
        CheckNames("SO/Maps", "mapId", "land", Lands());
        // The values of these parameters aren't all obstacles, so only words that begin with 'O_'
        // are looked up.
        CheckNames(kNewObstacles, "ParamValues", "obstacle", IdsOf<ObstacleDataSO>("SO/Obstacles"), "O_");
        CheckNames(kPeople, "RequiredRescuedNpcIds", "person", People());
        CheckNames(kBonds, "RuntimeClassName", "class of bonds",
                   ToNames(SkillBondRuntimeService::RuntimeClassNames()));
        CheckNames(kBonds, "SkillIDs", "skill", Skills());
        CheckNames(kWeaponSkills, "RuntimeClassName", "class of weapon skills",
                   ToNames(WeaponSkillRuntimeFactory::ClassNames()));
        CheckNames(kWeaponSkills, "WeaponID", "weapon", IdsOf<WeaponDataSO>("SO/Weapons"));
        for (const char* member :
             {"localizedTitle", "localizedContent", "localizedTouchContent", "localizedButtonText"})
            CheckNames("Prefabs/Tutorials", member, "tutorial text", TextsOf("Tutorial"));
        CheckObstaclesAreMet();
        CheckLandsAreMet();
        CheckWeaponsAreMet();
        CheckAchievements();
        CheckTexts();
        // Leaves the member empty, so a check is good for one Run.
        return std::move(faults_);
    }

private:
    // ---- what there is

    static Names ParticleEffects() {
        Names names;
        const Ref<SceneObject> effects = Load<SceneObject>("Prefabs/Gameplay/Effects");
        const auto* manager = effects ? effects->TryGetBelow<ParticleManager>(true) : nullptr;
        // The size of the literal counts its closing zero, hence the 1: nine characters are cut
        // off, and 'Particle_Smoke' becomes 'Smoke'. The name of each root must be at least that
        // long, or substr throws.
        if (manager)
            for (const Ref<ParticleSystem>& effect : manager->particleTemplates)
                if (effect) names.insert(effect->Object().Root().Name().substr(std::size("Particle_") - 1));
        return names;
    }
    // The members of the enum, not the records: whether a key has a rule as well is asked in
    // CheckAchievements.
    static Names Achievements() {
        Names names;
        for (const EnumInfo::Member& member : EnumOf<AchievementKey>().Members()) names.emplace(member.name);
        return names;
    }
    static Names Lands() {
        return {std::begin(SceneUnlockProgress::SceneIds), std::end(SceneUnlockProgress::SceneIds)};
    }
    // Those of weapons count for bonds too.
    static Names Skills() {
        Names names = IdsOf<SkillDataSO>("SO/Skill");
        names.merge(IdsOf<WeaponSkillDataSO>(kWeaponSkills));
        return names;
    }
    // A person exists if an 'NpcId' anywhere below the folder names them. CheckNames holds the ids
    // of required persons, written below the same folder, against these.
    Names People() const {
        Names names;
        ForEachMember(kPeople, "NpcId",
                      [&](const ContentText&, const JsonValue& id) { names.insert(id.AsText()); });
        return names;
    }
    Names TextsOf(std::string_view table) const {
        const auto keys = language_.Keys(table);
        return {keys.begin(), keys.end()};
    }

    // ---- what is written

    template <class Visit>
    void ForEachMember(std::string_view folder, std::string_view member, Visit visit) const {
        // Visits the texts that stand under the member's name at any depth of objects and arrays:
        // "a" gives one visit, ["a", "b"] gives two, and numbers or nulls give none. The
        // ContentText lives only as long as its file's turn, so a visitor has to copy what it
        // keeps.
        for (const ContentFile* file : files_.FindBelow(folder, "json")) {
            const ContentText text(*file);
            // A lambda can't name itself, so it is handed to itself as an argument. The return
            // type is written out because it can't be deduced from a body that calls itself first.
            const auto walk = [&](const auto& self, const JsonValue& within) -> void {
                if (within.IsArray())
                    for (const JsonValue& item : within.Items()) self(self, item);
                if (!within.IsObject()) return;
                for (const auto& [name, value] : within.Members()) {
                    if (name == member && value.IsText()) visit(text, value);
                    if (name == member && value.IsArray())
                        for (const JsonValue& item : value.Items())
                            if (item.IsText()) visit(text, item);
                    // Goes on below a match too, for the same name may stand deeper. Texts aren't
                    // visited twice by this, since a bare text is neither array nor object and
                    // ends the walk.
                    self(self, value);
                }
            };
            walk(walk, text.Json());
        }
    }

    // Several may stand in one text. With a prefix only words that begin so are meant.
    void CheckNames(std::string_view folder, std::string_view member, std::string_view kind,
                    const Names& known, std::string_view prefix = {}) {
        if (known.empty()) return;  // What lists them can't be read, and that is told.
        ForEachMember(folder, member, [&](const ContentText& text, const JsonValue& value) {
            for (const std::string& part : SplitAny(value.AsText(), {"|", ";", ","})) {
                // The comparison gives 0 or 1, so one leading minus is cut off. With the prefix
                // 'O_' the text '-O_A;3' gives 'O_A', which is looked up, and '3', which is passed
                // over. Empty parts, as after a last separator, are no fault.
                const std::string name(Trim(part.substr(part.starts_with('-'))));
                if (!name.empty() && name.starts_with(prefix) && !known.contains(name))
                    faults_.push_back(text.Place(value) + Format("there is no {0} '{1}'", kind, name));
            }
        });
    }

    // ---- what players meet

    void CheckObstaclesAreMet() {
        // A world of its own, so that the changes made to the pools below stay within this check.
        World world;
        auto& spawner = world.Create("Obstacles").Add<ObstacleSpawner>();
        // Asked before any difficulty has changed the pools, so that its obstacles can't hide a
        // land that has none of its own.
        for (const std::string& land : Lands())
            if (spawner.ResolvePool(land, true).empty())
                faults_.push_back("SO/Obstacles: none belongs to the land '" + land + "'");
        // Puts the changes of all difficulties on the one spawner, as it is enough that some
        // difficulty brings an obstacle. The text is split only at ';', so whatever follows an id
        // after another sign reaches the spawner with it. A part such as '-O_A' doesn't begin with
        // 'O_' and is passed over here, though CheckNames looks its id up.
        ForEachMember(kNewObstacles, "ParamValues", [&](const ContentText&, const JsonValue& value) {
            for (const std::string& level : Split(value.AsText(), ";"))
                if (level.starts_with("O_")) spawner.ApplyPoolChange(level);
        });
        // Begins with those that no pool needs to bring, then adds the pools of all lands as they
        // are after the changes.
        Names met(std::begin(kMadeByOthers), std::end(kMadeByOthers));
        for (const std::string& land : Lands())
            for (const std::string& id : spawner.ResolvePool(land, true)) met.insert(id);
        for (const Ref<ObstacleDataSO>& record : LoadAll<ObstacleDataSO>("SO/Obstacles"))
            if (!met.contains(record->ID))
                faults_.push_back(Format("{0}.json: neither a land nor a difficulty brings '{1}'",
                                         record->AssetPath(), record->ID));
    }

    // Each land needs a theme on the board, a card in the teleport panel that lies on no other
    // card, a picture, and texts for its name and description. One that lacks several of them gets
    // a fault for each.
    void CheckLandsAreMet() {
        // The original land counts as there without standing in 'availableMaps'.
        Names themes{std::string(GameplayMapThemeController::OriginalMapId)};
        const Ref<SceneObject> board = Load<SceneObject>("Prefabs/Gameplay/Board");
        if (const auto* maps = board ? board->TryGetBelow<GameplayMapThemeController>(true) : nullptr)
            for (const Ref<GameplayMapTheme>& theme : maps->availableMaps)
                if (theme) {
                    themes.insert(theme->mapId);
                    if (std::string reason; !theme->IsValid(reason))
                        faults_.push_back(theme->AssetPath() +
                                          ".json: a land has a 'mapId', an 'environmentPrefab' and two "
                                          "'gridSprites'");
                }
        const Ref<SceneObject> window = Load<SceneObject>("Prefabs/UI/Teleport/TeleportPanel");
        Names pictures;
        for (const Ref<Sprite>& picture : LoadAll<Sprite>("Sprites/Unlock")) pictures.insert(picture->Name());
        std::vector<std::pair<std::string, Rect>> cards;
        for (const std::string& land : Lands()) {
            if (!themes.contains(land))
                faults_.push_back("Prefabs/Gameplay/Board.json: 'availableMaps' lacks the land '" + land +
                                  "'");
            const SceneObject* card =
                window ? window->FindPath("MainPanel/Left/Scene/SceneCards/" + land) : nullptr;
            // Told only if the panel itself was loaded: otherwise one missing panel would give a
            // fault for every land.
            if (window && !card)
                faults_.push_back("Prefabs/UI/Teleport/TeleportPanel.json: there is no card for the land '" +
                                  land + "'");
            if (const RectTransform* rect = card ? card->Transform().TryRect() : nullptr) {
                // The local rectangle is moved by the anchored position: one that begins at -50
                // with an anchored x of 120 begins at 70. As the cards are children of the same
                // object, such places can be compared, provided that their anchors are the same.
                Rect place = rect->LocalRect();
                place.x += rect->AnchoredPosition().x;
                place.y += rect->AnchoredPosition().y;
                // The list holds only the cards of earlier lands, so a card never meets itself and
                // each pair is compared once.
                for (const auto& [other, taken] : cards)
                    if (taken.Overlaps(place))
                        faults_.push_back(
                            Format("Prefabs/UI/Teleport/TeleportPanel.json: the card '{0}' lies on '{1}'",
                                   land, other));
                cards.emplace_back(land, place);
            }
            if (!pictures.contains("Land" + land))
                faults_.push_back("Art/unlock.json: there is no picture 'Land" + land + "'");
            for (const char* ending : {"Name", "Description"})
                RequireText("UI_Teleport", "Scene" + land + ending);
        }
    }

    // Without a token the princess sets out with her gun instead.
    void CheckWeaponsAreMet() {
        for (const Ref<WeaponDataSO>& weapon : LoadAll<WeaponDataSO>("SO/Weapons")) {
            const std::string record = weapon->AssetPath() + ".json: ";
            if (WeaponManager::GetConfiguredTokenSkillIDs(weapon->ID).empty())
                faults_.push_back(record + "weapon_manager.cpp names no token for '" + weapon->ID + "'");
            const std::string inCamp = "Prefabs/Weapons/WeaponForCamp/" + weapon->ID;
            // Looks for the file without loading the template.
            if (!files_.TryFind(inCamp, "json")) faults_.push_back(record + "there is no template " + inCamp);
        }
    }

    void CheckAchievements() {
        for (const Ref<AchievementDataSO>& record : LoadAll<AchievementDataSO>("SO/Achievements")) {
            // A key may well be a member of the enum, which is all that CheckNames asks of it, and
            // still have no handler.
            if (!AchievementHandlerRegistry::Find(record->Key))
                faults_.push_back(
                    Format("{0}.json: there is no rule for '{1}'", record->AssetPath(), record->Key));
            for (const char* ending : {"_Name", "_Desc"}) RequireText("Achievement", record->Key + ending);
        }
    }

    // Those that no template asks for, and whose keys are made up from an id.
    void CheckTexts() {
        // Without a profile the texts of its rules and tiers are left out.
        if (const auto difficulty = DifficultyProfile::LoadRuntimeProfile(true)) {
            for (const CustomDifficultyModifierDefinition& rule : difficulty->CustomModifiers())
                RequireText("UI_Teleport", "CustomDifficulty_" + rule.SelectionKey);
            // The last tier is included: with a highest index of 3 the texts
            // 'Difficulty1Description' to 'Difficulty3Description' are required.
            for (std::int32_t tier = 1; tier <= difficulty->GetMaxLinearTierIndex(); ++tier)
                RequireText("UI_Teleport", Format("Difficulty{0}Description", tier));
        }
        // People for whom the catalog has nothing need none of these texts.
        for (const std::string& person : People())
            if (const auto* facility = CampNpcFunctionUnlockCatalog::TryGet(person))
                for (const std::string& key : {facility->FeatureNameKey(), facility->RequestDialogueKey(),
                                               facility->ThankYouDialogueKey()})
                    RequireText("Dialogue_NPC", key);
        // One of them is drawn by its number.
        for (const std::string& key : TextsOf("Dialogue")) {
            // Finds where the digits at the end begin, and each numbered key then asks for the one
            // before it. In 'Talk_03' they begin at 5, so 'Talk_02' has to exist, and that one
            // asks for 'Talk_01', where it ends: a gap in the numbers is found. A key without
            // digits at its end gives its own length and is passed over. One of digits alone gives
            // 0, as npos + 1 wraps round.
            const std::size_t number = key.find_last_not_of("0123456789") + 1;
            if (number < key.size() && key.substr(number) != "01")
                RequireText("Dialogue",
                            key.substr(0, number) + Format("{0:D2}", ParseDigits(key.substr(number)) - 1));
        }
    }

    // A text that only one language lacks is told by another check.
    void RequireText(std::string_view table, const std::string& key) {
        if (locales_.empty()) return;  // Without a list of languages no text is there, and that is told.
        // The first language that has the text is enough. The search leaves language_ on whichever
        // locale it tried last, so nothing after it may count on the one that Run selected.
        for (const Locale* locale : locales_) {
            language_.Select(locale);
            if (language_.Find(table, key)) return;
        }
        // Reached only if no language has the text; the file of the first one stands for them all.
        faults_.push_back(
            Format("Localization/{0}/{1}.json: there is no text '{2}'", locales_.front()->code, table, key));
    }

    const ContentFiles& files_;
    // Declared before locales_, which is worked out from it: members are made in the order of
    // their declaration, whatever the constructor's list says.
    Language language_;
    const std::vector<const Locale*> locales_;
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckLookedUpNames(const ContentFiles& files) {
    return LookedUpNameCheck(files).Run();
}

}  // namespace game
