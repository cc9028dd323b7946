/*
 * Builds the game's texts as players would see them, in each language that has texts, and gathers
 * what is wrong with them. Run selects a locale, the Check methods build the texts through the
 * game's own classes, and Read searches them for unfilled placeholders, wrong plurals and family
 * names without a capital. Report looks up the text in the selected locale's table, to give its
 * place in the file. So the catalogues must be filled before the loop begins, and the locale
 * selected before a text is built.
 */
#include "app/shown_text_rules.h"

#include "catalog/black_board/content_rules.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/unit_texts.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/enumerators.h"
#include "engine/base/holds.h"
#include "engine/content/content_text.h"
#include "engine/language/language.h"
#include "engine/scene/world.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_texts.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/tooltips/item_tooltip_displayers.h"

#include <map>
#include <regex>
#include <set>

namespace game {
namespace {

// These tables are shown as they stand.
constexpr std::string_view kPlainTables[] = {"Achievement", "DragonSkill", "Enemy", "Food",
                                             "ME",          "Obstacle",    "Skin",  "Weapon"};
constexpr std::int32_t kHighestLevelRead = 5;

// Removes the tags and keeps what they enclose, so that a number in bold still stands beside its
// word: "<b>1</b> coins" becomes "1 coins", which Read can then find.
std::string WithoutMarkup(const std::string& text) {
    static const std::regex markup("</?(color|b|size)[^>]*>");
    return std::regex_replace(text, markup, "");
}

// By which words, in English, a skill's text tells what it is about.
constexpr std::pair<ESkillNeed, const char*> kWordsOfNeeds[] = {
    {ESkillNeed::Acid, "acid"},
    {ESkillNeed::CommonItem, "common item"},
    {ESkillNeed::Connector, "connector"},
    {ESkillNeed::Explosion, "explosions?\\b(?! of guns)|explodes?"},
    {ESkillNeed::FamilyGun, "gun of a family"},
    {ESkillNeed::FixedAsset, "fixed asset"},
    {ESkillNeed::Frost, "freezes?|frozen|thaw"},
    {ESkillNeed::Fruit, "fruit"},
    {ESkillNeed::Guard, "guard"},
    {ESkillNeed::GunExplosion, "explosions of guns"},
    {ESkillNeed::GunInHand, "wand or shop gun"},
    {ESkillNeed::Knockback, "knocked back"},
    {ESkillNeed::Laser, "laser.*(?:bounce|pierce)"},
    {ESkillNeed::LaserHit, "laser(?!s that fire at random|.*(?:bounce|pierce))"},
    {ESkillNeed::Lava, "lava"},
    {ESkillNeed::Mana, "mana"},
    {ESkillNeed::Mark, "marks? stack"},
    {ESkillNeed::Orbit, "orbit"},
    {ESkillNeed::Phantom, "phantom"},
    {ESkillNeed::Poison, "poison"},
    {ESkillNeed::Rage, "rage"},
    {ESkillNeed::Seed, "seed"},
    {ESkillNeed::Sheep, "sheep"},
    {ESkillNeed::Spike, "spikes"},
    {ESkillNeed::StrayLaser, "lasers that fire at random"},
    {ESkillNeed::Wall, "wall"},
    {ESkillNeed::Wound, "wound"},
};
// A new need must get its words above, or the build stops here.
static_assert(std::size(kWordsOfNeeds) + 1 == kEvery<ESkillNeed>.size(), "all but Anything have words");

// Finds the needs that an English text speaks of. The order of the steps counts: exceptions go,
// guns of a family are noted, family names go, and only then are the single words sought. "Poison
// guns freeze enemies" gives FamilyGun and Frost, but not Poison.
std::vector<ESkillNeed> NeedsNamedIn(std::string text) {
    // Items of a family are there wherever the skill is offered, but they may all be charms.
    static const std::regex excepted("but [A-Z][a-z]+ guns"), families("[A-Z][a-z]+ (?:item|gun)s?"),
        familyGuns("(?!Each|All|Any)[A-Z][a-z]+ guns?");
    // "All but Laser guns" asks for no gun of a family, so the exception goes before families are
    // sought.
    text = std::regex_replace(text, excepted, "");
    std::vector<ESkillNeed> named;
    if (std::regex_search(text, familyGuns)) named.push_back(ESkillNeed::FamilyGun);
    // Without this, "Poison guns" would count as Poison below, where capitals make no difference.
    text = std::regex_replace(text, families, "");
    // Only the beginning of a word is fixed: "seed" also finds "seeds", but "rage" isn't found in
    // "average".
    for (const auto& [need, words] : kWordsOfNeeds)
        if (std::regex_search(text, std::regex("\\b(?:" + std::string(words) + ")", std::regex::icase)))
            named.push_back(need);
    return named;
}

// Remembers the selected language and the faults already told, and serves for one Run, which moves
// the list out.
class ShownTextCheck {
public:
    // Keeps a reference to the files, so they must outlive the check.
    explicit ShownTextCheck(const ContentFiles& files) : files_(files), language_(&files) {}

    std::vector<std::string> Run() {
        // The catalogues fill themselves from the records as they do in a run.
        World world;
        world.Create("GameBlackBoard").Add<GameBlackBoard>();
        // Refers into the world, which therefore has to live until the loop is over.
        const auto& skills = world.Create("Skills").Add<SkillDataManager>();
        for (const Locale* locale : LocalesWithTexts(files_, language_)) {
            language_.Select(locale);
            for (const auto& [id, tower] : GameBlackBoard::TowersSO) CheckTower(*tower);
            for (const auto& [id, gene] : GameBlackBoard::GenesSO) CheckGene(*gene);
            for (const auto* records : {&skills.SkillDataDict(), &skills.TokenDataDict()})
                for (const auto& [id, skill] : *records) CheckSkill(*skill);
            // The needs are found by English words, so this can't be asked of other languages.
            // Tokens are left out.
            if (language_.Selected()->code == "en")
                for (const auto& [id, skill] : skills.SkillDataDict()) CheckNeeds(*skill);
            CheckNames(skills);
            CheckWeaponSkills();
            for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas())
                Read("SkillBond", bond->ID, bond->GetDescription());
            for (const auto& [id, upgrade] : GameBlackBoard::MetaProgressSO) CheckUpgrade(*upgrade);
            CheckDragonSkills();
            // Of these tables only the descriptions and the keys that begin with "ME_" are read,
            // not the names.
            for (const std::string_view table : kPlainTables)
                for (const std::string_view key : language_.Keys(table))
                    if (key.ends_with("_Desc") || key.starts_with("ME_"))
                        Read(table, key, language_.Text(table, key));
        }
        return std::move(faults_);
    }

private:
    void CheckTower(const TowerDataSO& tower) {
        const std::string key = tower.ID + "_Desc", text = UnitTexts::Description(tower.ID);
        Read("Tower", key, text);
        // The second group holds the number and stays empty for "pierces everything". With a
        // BulletPenetrationNum of 2, "pierces 2 enemies" passes, while "pierces 3 enemies" and
        // "pierces everything" are told of. A text that doesn't speak of piercing passes.
        static const std::regex pierces("pierces (everything|([0-9]+) enem)");
        std::smatch promise;
        if (tower.BulletPenetrationNum > 0 && std::regex_search(text, promise, pierces) &&
            promise[2] != ToText(tower.BulletPenetrationNum))
            Report("Tower", key, Format("'{0}' pierces {1} enemies", tower.ID, tower.BulletPenetrationNum));
        // A gun that loads after each shot never fires at the speed on its card.
        static const std::regex rests("(Rests |停歇)([0-9.]+)");
        // Charging towers are exempt, and so is a gun with more than one shot in its clip.
        const bool loadsEachTime =
            tower.IsGun() && tower.ClipCapacity == 1 && tower.LoadDuration > 0 &&
            !TowerTooltipCombatUtility::IsChargingTower(tower.MechanismExplanationTypes);
        // A missing sentence is told of just like a wrong number. With a LoadDuration of 1.5,
        // "Rests 1.5 s" passes.
        if (loadsEachTime &&
            !(std::regex_search(text, promise, rests) && promise[2] == ToText(tower.LoadDuration)))
            Report("Tower", key, Format("'{0}' rests {1} s after each shot", tower.ID, tower.LoadDuration));

        // The second line gets what the first leaves.
        const std::int32_t firstCount = TowerTooltipDisplayer::CountPlaceholders(tower.MechDescription);
        // With two placeholders in the first line and three values, the first two values go to the
        // first line and the third to the second. A first line without placeholders leaves them
        // all to the second.
        TextArguments first, second;
        for (const TableValue& value : TableRowParser::ParseMechData(tower.TagParams))
            (std::ssize(first) < firstCount ? first : second).emplace_back(value.ToText());
        // The record's own line only tells whether there is one and how many values it takes; the
        // text that is read comes from the table.
        if (!tower.MechDescription.empty()) Read("Mech", tower.ID, language_.Text("Mech", tower.ID, first));
        if (!tower.MechDescription2.empty())
            Read("Mech", tower.ID + "_2", language_.Text("Mech", tower.ID + "_2", second));
    }

    void CheckGene(const GeneDataSO& gene) {
        const std::string key = gene.ID + "_Desc", text = UnitTexts::Description(gene.ID);
        Read("Prop", key, text);
        // Many weigh something themselves, and it is mostly the gun's weight that counts.
        static const std::regex ownerless("Linked.*(every [0-9.]+ weight(?! of)|point of weight)");
        // "Linked guns gain 1 damage for every 5 weight" is told of, and "for every 5 weight of
        // the gun" passes.
        if (std::regex_search(text, ownerless)) Report("Prop", key, "it doesn't tell whose weight counts");
    }

    void CheckSkill(const SkillDataSO& skill) {
        const std::string table = SkillTexts::Table(skill), key = SkillTexts::Key(skill.ID) + "_Desc";
        // A MaxStack of 0 is read at level 1, one of 3 at levels 1 to 3, and one of 20 at levels 1
        // to 5.
        const std::int32_t highest = std::clamp(skill.MaxStack, 1, kHighestLevelRead);
        for (std::int32_t level = 1; level <= highest; ++level) {
            // The card's arguments and Description fill the text in two ways, and either may leave
            // a placeholder open, so both are read at each level.
            Read(table, key, language_.Text(table, key, SkillTexts::CardArguments(skill, level, level)));
            Read(table, key, SkillTexts::Description(skill, level));
        }
        for (const std::string& page : HandbookTexts::GetSkillDescriptions(skill)) Read(table, key, page);
    }

    // A skill that says nothing of what it is about is offered to whom it can't help. Those without a record
    // come with a weapon.
    void CheckNeeds(const SkillDataSO& skill) {
        if (Holds(skill.Needs, ESkillNeed::Anything) || skill.AssetPath().empty()) return;
        // The tags go first, since one between two words, as in "common <b>item</b>", would hide
        // them from the patterns.
        const std::string text = WithoutMarkup(SkillTexts::Description(skill, 1));
        const auto report = [&](std::string_view field, std::string_view subject) {
            faults_.push_back(
                Format("{0}.json: the text speaks of '{1}', and {2} must name it, or 'Needs' Anything",
                       skill.AssetPath(), subject, field));
        };
        for (const ESkillNeed need : NeedsNamedIn(text))
            if (!Holds(skill.Needs, need) && !Holds(skill.Brings, need))
                report("'Needs' or 'Brings'", EnumName(need));
        // Only names with a space are sought, because a name of one word may just be a plain word
        // of the text. Capitals must match, and a skill that has any NeededItem is left alone.
        const auto checkItem = [&](const std::string& id) {
            const std::string name = UnitTexts::Name(id);
            if (skill.NeededItem.empty() && name.find(' ') != name.npos && text.find(name) != text.npos)
                report("'NeededItem'", id);
        };
        for (const auto& [id, tower] : GameBlackBoard::TowersSO) checkItem(id);
        for (const auto& [id, gene] : GameBlackBoard::GenesSO) checkItem(id);
    }

    void CheckWeaponSkills() {
        for (const Ref<WeaponSkillDataSO>& skill : WeaponSkillDataCatalog::GetAllSkillData()) {
            const std::string key = skill->ID + "_Desc";
            for (std::int32_t level = 1; level <= WeaponSkillDataSO::MaxLevel; ++level)
                Read("WeaponSkill", key, skill->GetDescription(level, true));
            // Of the upgrades, only the step from level 1 to 2 is read.
            Read("WeaponSkill", key, skill->GetUpgradeDescription(1, 2));
        }
    }

    void CheckUpgrade(const MetaProgressDataSO& upgrade) {
        // The unfilled text is the same for each level, so it is fetched once and
        // GetDescriptionForLevel fills it. An upgrade whose highest level is 0 isn't read.
        const std::string key = upgrade.ID + "_Desc", text = language_.Text("MetaProgress", key);
        for (std::int32_t level = 1; level <= upgrade.GetMaxLevel(); ++level)
            Read("MetaProgress", key, upgrade.GetDescriptionForLevel(level, text));
    }

    // Chinese players read the record's own name, so whoever changes the text alone changes nothing.
    void CheckDragonSkills() {
        for (const Ref<DragonSkillDataSO>& skill : DragonSkillDataCatalog::GetAll())
            if (const std::string key = skill->NameLocalizationKey(), name = skill->GetLocalizedName();
                language_.Text("DragonSkill", key) != name)
                Report("DragonSkill", key, Format("players read '{0}', the record's displayName", name));
    }

    // Whoever is offered the second of two would take it for the first.
    void CheckNames(const SkillDataManager& skills) {
        // Begins empty for each locale, as two names may differ in one language and be the same in
        // another. Skills and tokens share it, so a skill can't have a token's name either.
        std::map<std::string, std::string> idsByName;
        for (const auto* records : {&skills.SkillDataDict(), &skills.TokenDataDict()})
            for (const auto& [id, skill] : *records) {
                if (skill->DebugOnly) continue;
                // try_emplace keeps the first owner. Of three skills with one name, the second and
                // the third are each told of beside the first.
                const auto [owner, isNew] = idsByName.try_emplace(SkillTexts::Name(*skill), id);
                if (!isNew)
                    Report(SkillTexts::Table(*skill), SkillTexts::Key(id) + "_Name",
                           Format("'{0}' and '{1}' can be offered under one name", owner->second, id));
            }
    }

    void Read(std::string_view table, std::string_view key, const std::string& shown) {
        const std::string text = WithoutMarkup(shown);
        // A brace or the tag of an attribute value that is still there means that nothing was put
        // in its place.
        static const std::regex unfilled(R"([{}]|<\w*AttributeValue)");
        if (std::regex_search(text, unfilled)) Report(table, key, "players read \"" + text + "\"");

        // A word that follows may make it right: "3 wound damage".
        static const std::regex miscounted(
            "(?:^|[ +])(1 (?:more |extra )?(?:bounce|bullet|coin|phantom|round|second|seed|tile|wound)s|"
            "(?:[02-9]|[0-9.]+[0-9]) (?:more |extra )?(?:bounce|coin|phantom|round|second|seed|tile|wound)"
            "(?=[.,;]|$| (?:and|every|for|of|off|on|sooner|to|when|within|you)))");
        std::smatch count;
        // "1 coins" and "10 coin." are told of. The number must stand at the beginning or after a
        // space or a plus, so the last digit of "21 coins" isn't taken for a 1. Group 1 leaves
        // that space or plus out of the message.
        if (std::regex_search(text, count, miscounted))
            Report(table, key, "players read \"" + count.str(1) + "\"");

        // "Explosive items" are a family, and "explosive items" whatever explodes.
        static const std::regex family(
            "\\b(?:blood|bullet|defen[ds]e?|energy|explosive|freeze|heavy|laser|mana|nature|poison|wealth) "
            "(?:gun|item)s?\\b");
        // Capitals count in this pattern: "laser guns" is told of, and "Laser guns" passes.
        if (std::regex_search(text, count, family))
            Report(table, key, "the family of \"" + count.str() + "\" has no capital");
    }

    // Each once, whatever the level.
    void Report(std::string_view table, std::string_view key, const std::string& fault) {
        const std::string path = Format("Localization/{0}/{1}", language_.Selected()->code, table);
        // Only the part before the first double quotation mark is compared. What players read at
        // levels 1 and 2 may differ in its numbers, but both faults begin with "players read" and
        // count as one. A fault without such a mark is compared as a whole.
        if (!told_.insert(Format("{0}:{1}:{2}", path, key, fault.substr(0, fault.find('"')))).second) return;
        // Tables are kept by path, so one with many faults is set up once.
        auto known = texts_.find(path);
        if (known == texts_.end()) {
            const ContentFile* file = files_.TryFind(path, "json");
            if (!file) return;  // Another check tells of a missing table.
            known = texts_.emplace(path, *file).first;
        }
        const JsonValue* text = known->second.Json().Find(key);
        // A key that the table lacks adds nothing, as there is no place to point to.
        if (text) faults_.push_back(known->second.Place(*text) + fault);
    }

    const ContentFiles& files_;
    Language language_;
    std::map<std::string, ContentText> texts_;
    // The path in each entry contains the locale's code, so the same fault is told once for each
    // language.
    std::set<std::string> told_;
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckShownTexts(const ContentFiles& files) {
    return ShownTextCheck(files).Run();
}

}  // namespace game
