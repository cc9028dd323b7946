/*
 * Loads the records and gathers one line for each fault in them, in two tables, in the
 * translations and in the labels of templates. GameContentCheck::Run collects all record ids
 * before it checks the first record, so that a recipe may name a record that is loaded later.
 * Parsed files are kept, and each value knows its place in its file. One Language object is shared
 * by the checks and is switched to a locale before each lookup. The two functions at the end
 * decide which locales must be complete: BegunTranslations counts texts against the fallback, and
 * LocalesWithTexts leaves out what that finds.
 */
#include "catalog/black_board/content_rules.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "core/tables/data_table_utils.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/language/language.h"
#include "engine/language/localized_text.h"
#include "engine/render/sprite.h"

#include <algorithm>
#include <set>

namespace game {
namespace {

// CheckMechanisms looks for these in records and in the rows of tables alike; a row that lacks one
// is passed over.
constexpr std::string_view kMechFields[] = {"MechParams", "TagParams", "Params", "BuffParams"};
constexpr std::string_view kLevelMechField = "LevelMechParams";

// What players read about the records of one class: the table, and the ends of its keys.
struct RecordTexts {
    std::string_view className, table;
    // A key is the id with one of these behind it. The empty ending of SkillBondDataSO makes the
    // id alone the key.
    std::vector<std::string_view> endings;
};
const std::vector<RecordTexts>& AllRecordTexts() {
    static const std::vector<RecordTexts> texts{{"TowerDataSO", "Tower", {"_Name", "_Desc"}},
                                                {"GeneDataSO", "Prop", {"_Name", "_Desc"}},
                                                {"ObstacleDataSO", "Obstacle", {"_Name", "_Desc"}},
                                                {"EnemyDataSO", "Enemy", {"_Name", "_Desc"}},
                                                {"WeaponDataSO", "Weapon", {"_Name", "_Desc"}},
                                                {"SkillDataSO", "Skill", {"_Name", "_Desc"}},
                                                {"WeaponSkillDataSO", "WeaponSkill", {"_Name", "_Desc"}},
                                                {"SkillBondDataSO", "SkillBond", {""}},
                                                {"MetaProgressDataSO", "MetaProgress", {"_Name", "_Desc"}}};
    return texts;
}

// Holds what one pass over the content needs. Run moves the gathered faults out at its end, so an
// object serves for one run.
class GameContentCheck {
public:
    // Members are built in the order of their declaration, not of this list. locales_ is computed
    // from files_ and language_, so it has to stay declared after both.
    explicit GameContentCheck(const ContentFiles& files)
        : files_(files), language_(&files), locales_(LocalesWithTexts(files, language_)) {}

    std::vector<std::string> Run() {
        const std::vector<Ref<DataAsset>> records = LoadAll<DataAsset>("SO");
        // All ids have to be known before the next loop, or a recipe would be told off for a part
        // whose record comes later in the list.
        for (const Ref<DataAsset>& record : records)
            if (const JsonValue* id = IdOf(*record)) known_.insert(id->AsText());
        for (const Ref<DataAsset>& record : records) CheckRecord(*record);
        // The game loads neither records nor saves without these.
        for (const char* table : {"EnemyTag", "BossImmuneGE"}) CheckTable(table);
        CheckLanguages();
        CheckTemplates();
        return std::move(faults_);
    }

private:
    // Parses a file when it is first asked for and keeps it for later checks. The result of
    // TryFind is used without a test, so the file has to exist; CheckTable asks for it beforehand.
    // The returned reference stays good while other files are added, since a std::map doesn't move
    // its entries.
    const ContentText& TextOf(const std::string& path) {
        auto found = texts_.find(path);
        if (found == texts_.end()) found = texts_.try_emplace(path, *files_.TryFind(path, "json")).first;
        return found->second;
    }
    const JsonValue* IdOf(const DataAsset& record) { return TextOf(record.AssetPath()).Json().Find("ID"); }

    // The place is worked out from the value, so "at" has to come from this same text.
    void Report(const ContentText& text, const JsonValue& at, const std::string& fault) {
        faults_.push_back(text.Place(at) + fault);
    }

    void CheckRecord(const DataAsset& record) {
        const ContentText& text = TextOf(record.AssetPath());
        const JsonValue* id = text.Json().Find("ID");
        // typeid of a reference gives the class of the object itself, such as TowerDataSO, and not
        // DataAsset.
        const TypeInfo& type = TypeInfo::Get(typeid(record));
        // A class that declares no ID field may do without one. Either way the record is done
        // here, as the checks below need the id for their keys or as the place of a fault.
        if (!id) {
            if (type.FindField("ID")) Report(text, text.Json(), "the record has no ID");
            return;
        }
        const std::string& className = type.Name();
        // The class is part of the key, as in "TowerDataSO:R_Recipe", so a tower and a gene may
        // share an id. The fault is told for the later of two twins, and its other checks still
        // run.
        if (!ids_.insert(className + ":" + id->AsText()).second)
            Report(text, *id, "another " + className + " has the id '" + id->AsText() + "' too");
        CheckMechanisms(text, text.Json());
        CheckRecipe(text);
        CheckPictures(text, *id, record);
        CheckTexts(text, *id, className);
    }

    // Takes the whole JSON of a record or a single row of a table, since both keep mechanism texts
    // under the same names.
    void CheckMechanisms(const ContentText& text, const JsonValue& row) {
        for (const std::string_view field : kMechFields)
            if (const JsonValue* params = row.Find(field))
                CheckMechanism(text, *params, field, params->AsText());
        // One text for each level.
        if (const JsonValue* levels = row.Find(kLevelMechField))
            for (const std::string& level : SplitAny(levels->AsText(), {"|", "\r\n", "\n"}))
                CheckMechanism(text, *levels, kLevelMechField, std::string(Trim(level)));
    }

    void CheckMechanism(const ContentText& text, const JsonValue& at, std::string_view field,
                        const std::string& params) {
        const std::string reading = std::string(field) + " \"" + params + "\"";
        // There are two ways to fail. "float,1;int" throws, as the second piece lacks its value,
        // while "flaot,1" is read but yields a value that holds nothing. Catching the error here
        // lets the other records be checked after a text that can't be read.
        try {
            for (const TableValue& value : TableRowParser::ParseMechData(params))
                if (!value.HasValue()) Report(text, at, reading + " names an unknown type");
        } catch (const Error&) {
            Report(text, at, reading + " can't be read");
        }
    }

    // known_ holds ids without their class, so a part may be a record of any class. The fault is
    // placed at the part itself, which tells apart the lines of a long recipe.
    void CheckRecipe(const ContentText& text) {
        const JsonValue* formula = text.Json().Find("CombFormula");
        if (!formula) return;
        for (const JsonValue& part : formula->Items())
            if (!known_.contains(part.AsText()))
                Report(text, part, "the recipe needs the unknown item '" + part.AsText() + "'");
    }

    // Pictures that a record names are checked when it is loaded; this is for those found by its id.
    void CheckPictures(const ContentText& text, const JsonValue& id, const DataAsset& record) {
        // A class that has none of these fields needs no picture; one that has several gets a line
        // for each that is empty.
        constexpr std::string_view kWanted[] = {"Sprite", "HandbookSprite", "Icon"};
        const TypeInfo& type = TypeInfo::Get(typeid(record));
        // From wants a mutable record, hence the cast; the record is only read here.
        const void* object = type.From(const_cast<DataAsset&>(record));
        for (const std::string_view name : kWanted) {
            const FieldInfo* field = type.FindField(name);
            if (!field) continue;
            // The field comes as an untyped pointer, and the cast takes for granted that it is a
            // Ref<Sprite>. Keep that true for each class when adding a name to kWanted.
            field->Use(object, [&](const void* value) {
                if (!*static_cast<const Ref<Sprite>*>(value))
                    Report(text, id, "'" + id.AsText() + "' has no picture");
            });
        }
    }

    // Looks up each ending in each locale of locales_: with two languages a tower takes four
    // lookups. A missing key has no place of its own, so the fault points to the id of the record.
    // Classes that AllRecordTexts doesn't list pass without a lookup.
    void CheckTexts(const ContentText& text, const JsonValue& id, const std::string& className) {
        for (const RecordTexts& wanted : AllRecordTexts())
            if (wanted.className == className)
                for (const std::string_view ending : wanted.endings)
                    for (const Locale* locale : locales_) {
                        // Find answers for the selected locale, so this has to come before it. The
                        // selection isn't put back afterwards; whoever looks up next selects for
                        // itself.
                        language_.Select(locale);
                        const std::string key = id.AsText() + std::string(ending);
                        if (!language_.Find(wanted.table, key))
                            ReportText(text, id, key, *locale, wanted.table);
                    }
    }

    static std::string Path(const Locale& locale, std::string_view table) {
        return "Localization/" + locale.code + "/" + std::string(table) + ".json";
    }

    void CheckTable(const std::string& name) {
        const std::string path = Format("{0}/{1}", DataTableUtils::jsonDataResourcesLoadPath, name);
        // Without a file there is no text to take a place from, so this fault is written without
        // line and column.
        if (!files_.TryFind(path, "json")) {
            faults_.push_back(path + ".json: the table is missing");
            return;
        }
        const ContentText& text = TextOf(path);
        for (const JsonValue& row : text.Json().Items()) CheckMechanisms(text, row);
    }

    void CheckLanguages() {
        if (locales_.empty())
            faults_.push_back("Localization/locales.json: no language can be read, so the game has no texts");
        // Goes through all locales, also those that have only begun, while CheckTextTable compares
        // with those in locales_ alone. So the texts of a begun language are looked up in the
        // others, but not the other way round.
        for (const Locale& locale : language_.Locales()) {
            const std::string folder = "Localization/" + locale.code;
            // The table is the path below the folder: "Localization/en/Tower" gives "Tower".
            for (const ContentFile* file : files_.FindBelow(folder, "json"))
                CheckTextTable(locale, TextOf(file->path), file->path.substr(folder.size() + 1));
        }
    }

    // A text that one language has and another lacks. In one that has only begun nothing is missing, but its
    // texts may have misspelled keys.
    void CheckTextTable(const Locale& locale, const ContentText& text, const std::string& table) {
        for (const auto& [key, value] : text.Json().Members())
            if (!value.IsText()) Report(text, value, "a text is wanted");
        for (const Locale* other : locales_) {
            // Compares addresses, which works because locales_ points to the very locales that
            // language_ lists.
            if (other == &locale) continue;
            language_.Select(other);
            for (const auto& [key, value] : text.Json().Members()) {
                const TextEntry translated = language_.Find(table, key);
                if (!translated)
                    Report(text, value, "the text '" + key + "' is missing in " + Path(*other, table));
                else if (value.IsText() && AskForOthers(value.AsText(), translated.text))
                    Report(text, value, "'" + key + "' asks for other values in " + Path(*other, table));
            }
        }
    }

    // One text may leave out what the other tells, but of two that each have a value of their own, one is
    // wrong.
    static bool AskForOthers(std::string_view one, std::string_view other) {
        const std::set<char> first = PlaceholdersOf(one), second = PlaceholdersOf(other);
        // "{0} {1}" and "{0}" agree, because the second set lies within the first; "{0}" and "{1}"
        // don't, as neither holds the other. A text without placeholders agrees with any.
        // std::ranges::includes needs sorted ranges, which std::set provides.
        return !std::ranges::includes(first, second) && !std::ranges::includes(second, first);
    }
    // Takes the one digit right after a brace, so "{0:F1}" counts as 0, and "{12}" would count as
    // 1. Repeated placeholders count once.
    static std::set<char> PlaceholdersOf(std::string_view text) {
        std::set<char> numbers;
        for (std::size_t i = 1; i < text.size(); ++i)
            if (text[i - 1] == '{' && text[i] >= '0' && text[i] <= '9') numbers.insert(text[i]);
        return numbers;
    }

    // The texts that labels show, told for the file that asks for them and not for those that contain it.
    void CheckTemplates() {
        for (const ContentFile* file : files_.FindBelow("Prefabs", "json")) {
            const Ref<SceneObject> object = Load<SceneObject>(file->path);
            if (!object) continue;  // The check of all files tells why.
            for (const LocalizedText* label : object->GetAllBelow<LocalizedText>(true))
                for (const Locale* locale : locales_) {
                    language_.Select(locale);
                    // A label with an empty key asks for no text.
                    if (label->Key().empty() || language_.Find(label->Table(), label->Key())) continue;
                    const ContentText& text = TextOf(file->path);
                    // A label that came from another template isn't written in this file, so the
                    // search gives nullptr and nothing is told here.
                    if (const JsonValue* key = TryFindShownKey(text.Json(), label->Key()))
                        ReportText(text, *key, label->Key(), *locale, label->Table());
                }
        }
    }

    // Searches depth first through arrays and objects for a "LocalizedText" whose "key" is the
    // wanted one, and returns the first. Two labels with the same key are therefore both reported
    // at the place of the first.
    static const JsonValue* TryFindShownKey(const JsonValue& within, const std::string& key) {
        if (within.IsArray())
            for (const JsonValue& item : within.Items())
                if (const JsonValue* found = TryFindShownKey(item, key)) return found;
        if (!within.IsObject()) return nullptr;
        for (const auto& [name, value] : within.Members()) {
            const JsonValue* written = name == "LocalizedText" ? value.Find("key") : nullptr;
            if (written && written->IsText() && written->AsText() == key) return written;
            if (const JsonValue* found = TryFindShownKey(value, key)) return found;
        }
        return nullptr;
    }

    void ReportText(const ContentText& text, const JsonValue& at, const std::string& key,
                    const Locale& locale, std::string_view table) {
        Report(text, at, "there is no text '" + key + "' in " + Path(locale, table));
    }

    // Only a reference: the content files have to outlive the check.
    const ContentFiles& files_;
    Language language_;
    const std::vector<const Locale*> locales_;
    std::map<std::string, ContentText> texts_;
    // By class and id, to find twins.
    std::set<std::string> ids_;
    std::set<std::string> known_;
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckGameContent(const ContentFiles& files) {
    return GameContentCheck(files).Run();
}

// Keeps a locale without fallback even if it has no files, so that its missing texts are told. One
// with a fallback needs files of its own. With "en", "de" and "at", where "at" falls back to "de"
// and has no folder, the result is "en" and "de". The pointers lead into the given language, which
// has to outlive them.
std::vector<const Locale*> LocalesWithTexts(const ContentFiles& files, const Language& language) {
    const std::vector<BegunTranslation> begun = BegunTranslations(files, language);
    std::vector<const Locale*> locales;
    for (const Locale& locale : language.Locales())
        if (std::ranges::count(begun, &locale, &BegunTranslation::locale) == 0 &&
            (locale.fallback.empty() || !files.FindBelow("Localization/" + locale.code, "json").empty()))
            locales.push_back(&locale);
    return locales;
}

// Goes through the tables of the fallback and counts the locale's own table of the same name
// beside each. A table that the fallback lacks isn't counted, but a misspelled key within a shared
// table is.
std::vector<BegunTranslation> BegunTranslations(const ContentFiles& files, const Language& language) {
    const auto countTexts = [](const ContentFile* table) {
        return table ? ContentText(*table).Json().Members().size() : 0;
    };
    std::vector<BegunTranslation> begun;
    for (const Locale& locale : language.Locales()) {
        const std::string own = "Localization/" + locale.code, others = "Localization/" + locale.fallback;
        if (locale.fallback.empty() || files.FindBelow(own, "json").empty()) continue;
        BegunTranslation translation{&locale, 0, 0};
        for (const ContentFile* table : files.FindBelow(others, "json")) {
            try {
                // Kept aside until the other table is counted too: if either can't be read,
                // neither sum changes, and the share isn't skewed.
                const std::size_t texts =
                    countTexts(files.TryFind(own + table->path.substr(others.size()), "json"));
                translation.all += countTexts(table);
                translation.texts += texts;
            } catch (const Error&) {
                // The check of all files tells of it.
            }
        }
        // Nine tenths in whole numbers: 2 of 3 texts gives 20 < 27, so the translation has only
        // begun, while 9 of 10 gives 90 < 90 and counts as complete. With no texts at all the
        // comparison is false too.
        if (translation.texts * 10 < translation.all * 9) begun.push_back(translation);
    }
    return begun;
}

}  // namespace game
