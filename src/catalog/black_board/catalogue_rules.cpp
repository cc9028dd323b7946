/*
 * Checks the records of units, skills, traits, enemies and weapons against the ids and classes the
 * code knows and against each other, and returns one line of text for each fault. CheckCatalogue
 * makes a CatalogueCheck for a single run, whose steps load the records kind by kind and share the
 * maps of files and pictures. For units, everything that can be had directly is noted first, then
 * the recipes are followed from there, and the outcome is compared with the known ids in both
 * directions. A record has to be entered in files_ before a fault is reported on it, because the
 * report takes the file's name from there.
 */
#include "catalog/black_board/catalogue_rules.h"

#include "catalog/black_board/content_rules.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/skill_data.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/render/sprite.h"

#include <algorithm>
#include <map>
#include <set>

namespace game {
namespace {

// Safes, skills, obstacles and the run itself hand these out.
constexpr std::string_view kGivenIds[] = {
    "T_1000",           "T_MiniDragon", "P_GoldRing",         "P_GoldWatch", "P_PropertyDeed",  "P_TopSecret",
    "P_CenturyDiamond", "P_PiggyBank",  "P_UniversalCoating", "P_RedFruit",  "P_MechanicalSeed"};

// Nothing hands it out, but saves and the developers' console may hold it.
constexpr std::string_view kNeverGivenId = "P_ConvertCoating";

// Its rule is a component of its template, so the tables of the rules don't name it.
constexpr std::string_view kUnitWithOwnComponent = "T_CoinStorage";

// How many values a text asks for: one more than its highest placeholder.
std::size_t CountWanted(std::string_view text) {
    // 'From {0} to {2}' gives 3, although {1} isn't used, and a text without placeholders gives 0.
    // A placeholder is a single digit between braces.
    std::size_t count = 0;
    // Written as i + 2 < size, because size - 2 would wrap around for a text shorter than two
    // characters.
    for (std::size_t i = 0; i + 2 < text.size(); ++i)
        if (text[i] == '{' && text[i + 1] >= '0' && text[i + 1] <= '9' && text[i + 2] == '}')
            count = std::max(count, static_cast<std::size_t>(text[i + 1] - '0') + 1);
    return count;
}

// A text that can't be read is the fault of another check, and has all that is asked of it.
std::size_t CountValues(const std::string& mechanismText) {
    try {
        return TableRowParser::ParseMechData(mechanismText).size();
    } catch (const Error&) {
        // This is the largest std::size_t, so the comparison in CheckPlaceholders can't find more
        // wanted than there is.
        return std::string::npos;
    }
}

// Good for one run, since Run moves the faults out. It keeps a reference to the files, which must
// outlive it.
class CatalogueCheck {
public:
    explicit CatalogueCheck(const ContentFiles& files)
        : content_(files), language_(&files), locales_(LocalesWithTexts(files, language_)) {}

    std::vector<std::string> Run(const KnownIds& known) {
        CheckUnits(known.units);
        CheckSkills(known.skillClasses);
        CheckTraits(known.traits);
        CheckFighters();
        return std::move(faults_);
    }

private:
    void CheckUnits(const std::vector<std::string>& knownIds) {
        for (const Ref<TowerDataSO>& tower : LoadAll<TowerDataSO>("SO/Towers")) {
            // A tower's CombFormula is a row of pairs, each a recipe of its own: four ids are two
            // ways to make it.
            Note(*tower, "Tower", 2);
            CheckPlaceholders(*tower, "Mech", {tower->ID, tower->ID + "_2"}, CountValues(tower->TagParams));
            // A tower with TagParams must have its first text; the one ending in '_2' may be
            // absent.
            if (!tower->TagParams.empty()) CheckTexts(tower->ID, "Mech", {tower->ID});
        }
        // A gene's whole list is one recipe, however long, so that NoteRecipe can report a length
        // other than 2.
        for (const Ref<GeneDataSO>& gene : LoadAll<GeneDataSO>("SO/Genes"))
            Note(*gene, "Prop", gene->CombFormula.size());
        for (const Ref<ObstacleDataSO>& obstacle : LoadAll<ObstacleDataSO>("SO/Obstacles")) {
            files_[obstacle->ID] = obstacle->AssetPath();
            obtainable_.insert(obstacle->ID);
            NotePicture(obstacle->ID, obstacle->Sprite);
            // Their texts are shown as they stand.
            CheckPlaceholders(*obstacle, "Obstacle", {obstacle->ID + "_Desc"}, 0);
        }
        // This has to wait until towers, genes and obstacles are all noted, since a recipe may use
        // parts that are loaded after its product, and has to precede the comparisons below, which
        // read the finished set.
        FollowRecipes();
        for (const std::string& id : knownIds) {
            if (!files_.contains(id))
                ReportMissing(id);
            else if (!obtainable_.contains(id))
                Report(id, "no run can obtain '" + id + "'");
        }
        for (const std::string& id : obtainable_)
            if (files_.contains(id) && id != kUnitWithOwnComponent && std::ranges::count(knownIds, id) == 0)
                Report(id, "the code doesn't know '" + id + "'; add it to kContentIds");
    }

    void CheckSkills(const std::vector<std::string>& classNames) {
        // Starts with every class and loses those that a record names. Two records may share a
        // class, as erasing it again does nothing.
        std::set<std::string> unused(classNames.begin(), classNames.end());
        for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO")) {
            files_[skill->ID] = skill->AssetPath();
            unused.erase(skill->SkillClassName);
            if (std::ranges::count(classNames, skill->SkillClassName) == 0)
                Report(skill->ID, "there is no skill class '" + skill->SkillClassName +
                                      "'; a new one needs REGISTER_SKILL");
            NotePicture(skill->ID, skill->Icon);
            CheckPlaceholders(*skill, "Skill", {skill->ID + "_Desc"}, skill->SkillAttributeConfigs.size());
        }
        // A class is excused if the file of its record exists but gave no record. 'Skill_Dash'
        // would look for 'S_Dash'; in a name without '_', npos + 1 wraps to 0 and the whole name
        // is used.
        for (const std::string& className : unused)
            if (!HasFile("S_" + className.substr(className.find('_') + 1)))
                faults_.push_back("SO/Skill: no record names the skill class '" + className + "'");
    }

    void CheckTraits(const std::vector<std::string>& knownIds) {
        for (const Ref<EnemyTagSO>& trait : LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags")) {
            files_[trait->ID] = trait->AssetPath();
            NotePicture(trait->ID, trait->Icon);
            // The texts go by what follows the last '_': 'GE_ET_Angry' needs 'Angry_Name' and
            // 'Angry_Desc'.
            const std::string name = trait->ID.substr(trait->ID.rfind('_') + 1);
            CheckTexts(trait->ID, "EnemyTag", {name + "_Name", name + "_Desc"});
            // Values are parted by semicolons, so '20,30;fast' counts as two, not three.
            CheckPlaceholders(*trait, "EnemyTag", {name + "_Desc"},
                              Split(trait->LocalizationParams, ";").size());
        }
        for (const std::string& id : knownIds)
            if (!files_.contains(id)) ReportMissing(id);
    }

    // Towers, genes and obstacles get their templates at start-up; these must bring their own.
    void CheckFighters() {
        for (const Ref<EnemyDataSO>& enemy : LoadAll<EnemyDataSO>("SO/Enemys")) {
            files_[enemy->ID] = enemy->AssetPath();
            NotePicture(enemy->ID, enemy->HandbookSprite);
            // A template given in the record is enough. Without one, the file is looked up by
            // Name, not by ID as for weapons.
            if (!enemy->EnemyPrefab) CheckTemplate(enemy->ID, "Prefabs/Enemys/E_" + enemy->Name);
        }
        for (const Ref<WeaponDataSO>& weapon : LoadAll<WeaponDataSO>("SO/Weapons")) {
            files_[weapon->ID] = weapon->AssetPath();
            CheckTemplate(weapon->ID, "Prefabs/Weapons/" + weapon->ID);
        }
    }

    void CheckTemplate(const std::string& id, const std::string& path) {
        if (!content_.TryFind(path, "json")) Report(id, "there is no template " + path);
    }

    // Two pictures of one drawing are refused when they are made.
    void NotePicture(const std::string& id, const Ref<Sprite>& picture) {
        if (!picture) return;
        // Keyed by the loaded picture's address and shared by all kinds of records, so a skill
        // that reuses a tower's picture is reported too. The first id noted stays the owner.
        const auto [owner, isNew] = pictures_.try_emplace(picture.Get(), id);
        if (!isNew) Report(id, "'" + owner->second + "' has the same picture");
    }

    // A record that is there, and can't be read, is the fault of another check.
    bool HasFile(const std::string& id) const {
        // The slash makes the whole file name match: 'Gun' isn't found in 'SO/Towers/T_SniperGun'.
        // These paths carry no '.json'.
        return std::ranges::any_of(content_.FindBelow("SO", "json"),
                                   [&](const ContentFile* file) { return file->path.ends_with("/" + id); });
    }

    void ReportMissing(const std::string& id) {
        if (!HasFile(id)) faults_.push_back("SO: the known id '" + id + "' has no record");
    }

    void Report(const std::string& id, const std::string& fault) {
        // The id must be noted already: for an unknown one, operator[] would add an empty entry
        // that later looks like a record.
        faults_.push_back(files_[id] + ".json: " + fault);
    }

    template <class Record>
    void Note(const Record& record, std::string_view table, std::size_t recipeLength) {
        // Comes first, because the calls below may report on this id.
        files_[record.ID] = record.AssetPath();
        NotePicture(record.ID, record.Sprite);
        // The shop offers an item for one of its tags.
        if ((record.CanSell && !record.Tags.empty()) || std::ranges::count(kGivenIds, record.ID) > 0 ||
            record.ID == kNeverGivenId)
            obtainable_.insert(record.ID);
        // A multiset ignores the order of the parts but keeps doubles, so A with B equals B with
        // A, and A with A still counts as two.
        std::multiset<std::string> parts;
        for (const std::string& part : record.CombFormula) {
            parts.insert(part);
            // With a length of 2, the list A, B, C, D is noted as A with B, then C with D; the
            // exchange empties the set for the next recipe.
            if (parts.size() == recipeLength) NoteRecipe(std::exchange(parts, {}), record.ID);
        }
        CheckPlaceholders(record, table, {record.ID + "_Desc"}, CountValues(record.MechParams));
    }

    void NoteRecipe(const std::multiset<std::string>& parts, const std::string& result) {
        // Of three, the first and either other would do. No book tells that, and the storage box refuses.
        if (parts.size() != 2) Report(result, Format("its recipe has {0} parts, not 2", parts.size()));
        // The recipe must be entered before Needs is asked, so that a circle shows up when its
        // last recipe is noted. If A needs B and B needs A, the second of them is reported.
        const auto [recipe, isNew] = recipes_.try_emplace(parts, result);
        if (!isNew) Report(result, "its recipe makes '" + recipe->second + "' too");
        std::set<std::string> seen;
        if (Needs(result, result, seen)) Report(result, "its recipe needs '" + result + "' itself");
    }

    // Whether `part` goes into `product`, by the recipes noted so far.
    bool Needs(const std::string& product, const std::string& part, std::set<std::string>& seen) const {
        // Each product is followed once; otherwise a circle that doesn't contain the part would
        // recurse without end.
        if (!seen.insert(product).second) return false;
        for (const auto& [parts, result] : recipes_)
            if (result == product && std::ranges::any_of(parts, [&](const std::string& id) {
                    // The direct comparison has to come first: when an item is tested against
                    // itself it is already in the seen set, and following it again would give
                    // false.
                    return id == part || Needs(id, part, seen);
                }))
                return true;
        return false;
    }

    void FollowRecipes() {
        const auto isAtHand = [&](const std::string& id) { return obtainable_.contains(id); };
        // Repeats until a pass adds nothing. Say A and B are at hand, A with C makes D, and B with
        // B makes C: the first pass finds C, the second D, and the third ends it. Ids are only
        // ever added, so it must end.
        for (bool hasGrown = true; std::exchange(hasGrown, false);)
            for (const auto& [parts, result] : recipes_)
                if (std::ranges::all_of(parts, isAtHand)) hasGrown |= obtainable_.insert(result).second;
    }

    void CheckTexts(const std::string& id, std::string_view table, const std::vector<std::string>& keys) {
        for (const Locale* locale : locales_) {
            // Find looks in the selected language, so each language is selected before its texts
            // are asked for.
            language_.Select(locale);
            for (const std::string& key : keys)
                if (!language_.Find(table, key))
                    Report(id, Format("there is no text '{0}' in {1}/{2}.json", key, locale->code, table));
        }
    }

    // The texts share the values: each takes as many as it asks for.
    template <class Record>
    void CheckPlaceholders(const Record& record, std::string_view table, const std::vector<std::string>& keys,
                           std::size_t valueCount) {
        for (const Locale* locale : locales_) {
            language_.Select(locale);
            std::size_t wanted = 0;
            // Counts are added up, not shared: two texts that each use {0} and {1} want four
            // values. The sum starts anew for each language, as one translation may ask for more
            // than another.
            for (const std::string& key : keys) wanted += CountWanted(language_.Find(table, key).text);
            if (wanted > valueCount)
                Report(record.ID, Format("the text '{0}' in {1} asks for {2} values", keys.front(),
                                         locale->code, wanted));
        }
    }

    const ContentFiles& content_;
    Language language_;
    // Built from language_, so it has to stay declared after it.
    const std::vector<const Locale*> locales_;
    // By id.
    std::map<std::string, std::string> files_;
    // Holds what is sold, handed out or an obstacle, and then whatever recipes make of it.
    std::set<std::string> obtainable_;
    std::map<const Sprite*, std::string> pictures_;
    // From the parts to the first item they make; a second item from the same parts is reported
    // and not entered.
    std::map<std::multiset<std::string>, std::string> recipes_;
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckCatalogue(const ContentFiles& files, const KnownIds& known) {
    return CatalogueCheck(files).Run(known);
}

}  // namespace game
