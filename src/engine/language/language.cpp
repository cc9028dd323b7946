/*
 * Finds texts by table and key in the selected locale, then along its fallbacks, and fills their
 * places with arguments. The list of locales is read in the constructor; the tables of a locale
 * are read when first asked for and stay in loaded_, so later lookups need no files. Select()
 * moves the selection, lets bound texts refresh and then raises the public event. Damaged content
 * is logged and recorded as a fault, and the rest stays usable. The instance made last is the one
 * that Shared() gives, and its end brings back the one before.
 */
#include "engine/language/language.h"

#include "engine/base/log.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_text.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>

namespace engine {
namespace {

constexpr std::string_view kFolder = "Localization";
// A broken chain of fallbacks ends here.
constexpr int kMostFallbacks = 8;

Language* current = nullptr;
std::unique_ptr<Language> shipped;

std::string TextOf(const JsonValue& object, std::string_view member) {
    const JsonValue* value = object.Find(member);
    return value ? value->AsText() : std::string();
}

// Asked each time: a start option may replace the game's content.
const ContentFiles& FilesOf(const ContentFiles* files) {
    return files ? *files : GameContent();
}

// Between the colon and the brace of a place "{0:one|several}".
struct Forms {
    std::size_t argument = 0;
    std::string_view one, several;
    std::size_t end = 0;  // Behind the brace.
};

// What begins at an opening brace, unless it is a plain place. The forms may contain places themselves.
std::optional<Forms> TryReadForms(std::string_view text, std::size_t brace) {
    Forms forms;
    const auto [after, error] =
        std::from_chars(text.data() + brace + 1, text.data() + text.size(), forms.argument);
    std::size_t at = static_cast<std::size_t>(after - text.data());
    if (error != std::errc() || at >= text.size() || text[at] != ':') return std::nullopt;
    const std::size_t begin = ++at;
    std::size_t bar = text.npos;
    // The closing brace at depth 0 ends the place, and the first bar at depth 0 parts it.
    // "{1:tile|{1} tiles}" has its bar at 7 and its end at 17, which gives "tile" and "{1} tiles";
    // a second bar would belong to the second form.
    for (int depth = 0; at < text.size(); ++at) {
        if (text[at] == '{') ++depth;
        if (text[at] == '}' && depth-- == 0) break;
        if (text[at] == '|' && depth == 0 && bar == text.npos) bar = at;
    }
    if (at == text.size() || bar == text.npos) return std::nullopt;
    forms.one = text.substr(begin, bar - begin);
    forms.several = text.substr(bar + 1, at - bar - 1);
    forms.end = at + 1;
    return forms;
}

// Values often come as texts, in a colour of their own: "<color=red>1</color>".
bool IsOne(const TextArgument& argument) {
    const std::string shown = Format("{0}", argument.Lend());
    std::string plain;
    for (std::size_t at = 0; at < shown.size(); ++at) {
        // A tag is skipped up to its ">"; a "<" that is never closed counts as text.
        // "<color=red>1</color>" leaves "1", while "1%" and "11" stay as they are and are not one.
        const std::size_t end = shown[at] == '<' ? shown.find('>', at) : shown.npos;
        if (end == shown.npos)
            plain += shown[at];
        else
            at = end;
    }
    return plain == "1";
}

void TellFault(const std::string& fault) {
    LogError(fault);
    AddContentFault(fault, FaultReach::Looks);
}

std::vector<Locale> ReadLocales(const ContentFiles& files) {
    std::vector<Locale> locales;
    const ContentFile* list = files.TryFind(std::string(kFolder) + "/locales", "json");
    if (!list) {
        LogWarning("There are no languages: Localization/locales.json is missing.");
        AddContentFault("Localization/locales.json: the file is missing", FaultReach::Looks);
        return locales;
    }
    // The game must start without its texts too: everybody waits for the language.
    try {
        const ContentText text(*list);
        // Locales read before a wrong one are kept, since each is added as soon as it is read.
        for (const JsonValue& locale : text.Json().Items())
            locales.push_back({TextOf(locale, "code"), TextOf(locale, "name"), TextOf(locale, "language"),
                               TextOf(locale, "fallback")});
    } catch (const Error& error) {
        LogError("The list of languages can't be read: " + error.Message());
        AddContentFault(error.Message(), FaultReach::Looks);
    }
    return locales;
}

}  // namespace

// The list is read before `current` is exchanged, since members are initialised as they are
// declared. Nothing changes locales_ afterwards, so pointers to its entries stay good as long as
// this instance.
Language::Language(const ContentFiles* files)
    : files_(files), locales_(ReadLocales(FilesOf(files))), before_(std::exchange(current, this)) {}

Language::~Language() {
    if (current == this) current = before_;
}

Language& Language::Shared() {
    if (current) return *current;
    shipped = std::make_unique<Language>();
    return *shipped;
}

void Language::ResetShared() {
    if (current == shipped.get()) shipped.reset();
}

const Locale* Language::FindLocale(std::string_view code) const {
    const auto found = std::ranges::find(locales_, code, &Locale::code);
    return found == locales_.end() ? nullptr : &*found;
}

void Language::Start(const Selector& selector) {
    if (isStarted_) return;
    const Locale* chosen = nullptr;
    try {
        chosen = selector(locales_);
    } catch (...) {
        LogException(std::current_exception());
    }
    // Set before Select(), so that listeners already find the start complete. A null choice raises
    // nothing if nothing was selected before.
    isStarted_ = true;
    Select(chosen);
}

void Language::Select(const Locale* locale) {
    if (locale == selected_) return;
    // Loaded before the switch, so the files are read and their faults told before a bound text
    // asks.
    if (locale) TablesOf(*locale);
    selected_ = locale;
    refresh_.RaiseLogged();
    selectedLocaleChanged.RaiseLogged(selected_);
}

const Language::Tables& Language::TablesOf(const Locale& locale) const {
    if (const Tables* loaded = loaded_.Find(locale.code)) return *loaded;
    const ContentFiles& files = FilesOf(files_);
    const auto folderOf = [](const Locale& owner) { return std::string(kFolder) + "/" + owner.code; };
    // A locale without any texts of its own has those of its fallback.
    const Locale* owner = &locale;
    // Ends at the first locale that has files, or after eight rounds if fallbacks name each other
    // in a circle. Without a further fallback the owner stays the same and the rounds just run
    // out.
    for (int i = 0; i < kMostFallbacks && files.FindBelow(folderOf(*owner), "json").empty(); ++i)
        if (const Locale* fallback = FallbackOf(*owner)) owner = fallback;
    Tables tables;
    const std::string folder = folderOf(*owner);
    for (const ContentFile* file : files.FindBelow(folder, "json")) {
        try {
            const ContentText text(*file);
            Table& table = tables[file->path.substr(folder.size() + 1)];
            for (const auto& [key, value] : text.Json().Members()) {
                if (value.IsText())
                    table.InsertOrAssign(key, value.AsText());
                else
                    TellFault(text.Place(value) + "a text is wanted");
            }
        } catch (const Error& error) {
            TellFault(error.Message());
        }
    }
    // Kept under the code that was asked for, not the owner's; an empty result is kept too, so
    // missing files aren't sought again.
    return loaded_[locale.code] = std::move(tables);
}

TextEntry Language::FindIn(const Tables& tables, std::string_view table, std::string_view key) {
    const Table* entries = tables.Find(table);
    if (!entries) return {TextEntry::State::NoTable, {}};
    const std::string* text = entries->Find(key);
    if (!text) return {TextEntry::State::NoEntry, {}};
    // An empty text counts as missing, so Text() goes on to the fallback.
    if (text->empty()) return {TextEntry::State::EmptyValue, {}};
    return {TextEntry::State::Found, *text};
}

TextEntry Language::Find(std::string_view table, std::string_view key) const {
    return selected_ ? FindIn(TablesOf(*selected_), table, key) : TextEntry{};
}

std::string Language::Text(std::string_view table, std::string_view key, const TextArguments& arguments,
                           const Locale* locale) const {
    if (!locale) locale = selected_;
    // At most eight locales are tried, the first included, and a fallback's tables are loaded only
    // when the search gets to it.
    for (int i = 0; locale && i < kMostFallbacks; ++i, locale = FallbackOf(*locale))
        if (const TextEntry entry = FindIn(TablesOf(*locale), table, key)) return Fill(entry.text, arguments);
    return std::string(key);
}

std::string Language::Fill(std::string_view text, const TextArguments& arguments) {
    if (arguments.empty()) return std::string(text);
    std::vector<FormatArgument> lent;
    for (const TextArgument& argument : arguments) lent.push_back(argument.Lend());
    std::string filled;
    if (TryFormatList(filled, ChooseForms(text, arguments), lent)) return filled;
    // Shared by all instances until the program ends, and kept by text, not by key.
    static std::set<std::string, std::less<>> told;
    if (told.find(text) == told.end()) {
        told.emplace(text);
        LogWarning("The arguments don't fit this text: " + std::string(text));
    }
    return std::string(text);
}

std::string Language::ChooseForms(std::string_view text, const TextArguments& arguments) {
    std::string chosen;
    while (true) {
        const std::size_t brace = text.find('{');
        chosen += text.substr(0, brace);
        if (brace == text.npos) return chosen;
        const std::optional<Forms> forms = TryReadForms(text, brace);
        if (forms && forms->argument < arguments.size()) {
            // The chosen form isn't scanned again; its places wait for the formatter.
            chosen += IsOne(arguments[forms->argument]) ? forms->one : forms->several;
            text.remove_prefix(forms->end);
        } else {
            // Just the brace is copied, so the scan goes on within what follows it.
            chosen += '{';
            text.remove_prefix(brace + 1);
        }
    }
}

std::vector<std::string_view> Language::Keys(std::string_view table) const {
    // Views into loaded_, so they must not outlive this instance. A key that both a locale and its
    // fallback have comes once, at its first place.
    std::vector<std::string_view> keys;
    std::set<std::string_view> seen;
    const Locale* locale = selected_;
    for (int i = 0; locale && i < kMostFallbacks; ++i, locale = FallbackOf(*locale))
        if (const Table* entries = TablesOf(*locale).Find(table))
            for (const auto& [key, text] : *entries)
                if (seen.insert(key).second) keys.push_back(key);
    return keys;
}

int Language::CountKeys(std::string_view table, std::string_view prefix) const {
    return static_cast<int>(
        std::ranges::count_if(Keys(table), [&](std::string_view key) { return key.starts_with(prefix); }));
}

}  // namespace engine
