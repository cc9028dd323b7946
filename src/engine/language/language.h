#pragma once

#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/language/text_argument.h"

#include <span>

namespace engine {

class ContentFiles;
class TextBinding;

struct Locale {
    // "zh-Hans".
    std::string code;
    // In its own words: "简体中文".
    std::string name;
    // Two letters, or empty.
    std::string language;
    // The code of the locale whose texts stand in for missing ones; empty for none.
    std::string fallback;
};

// One text as it is written, and why there is none.
struct TextEntry {
    enum class State { Found, NoTable, NoEntry, EmptyValue };
    State state = State::NoTable;
    std::string_view text;
    explicit operator bool() const { return state == State::Found; }
};

// The languages that the game ships, the one that is selected, and the texts by table and key.
class Language : public Receiver {
public:
    // Reads the list of locales. Their texts come when they are first needed.
    // Without files: from the game's content.
    explicit Language(const ContentFiles* files = nullptr);
    Language(const Language&) = delete;
    ~Language();

    // The last one that was made; without any, the game's own.
    static Language& Shared();
    // Forgets the shipped language and its selected locale; the next Shared() reads it anew.
    static void ResetShared();

    std::span<const Locale> Locales() const { return locales_; }
    const Locale* FindLocale(std::string_view code) const;

    // Asks once which locale to begin with. A selector that fails is logged: then none is selected, and the
    // start is complete all the same.
    using Selector = std::function<const Locale*(std::span<const Locale>)>;
    void Start(const Selector& selector);
    bool IsStarted() const { return isStarted_; }

    const Locale* Selected() const { return selected_; }
    // All bound texts change first, then the event is raised; a listener that fails is logged. Nothing
    // happens for the locale that is selected already.
    void Select(const Locale* locale);
    Event<const Locale*> selectedLocaleChanged;

    // In the selected locale only.
    TextEntry Find(std::string_view table, std::string_view key) const;
    // In the selected or the given locale, then its fallbacks; the key itself when there is none. Without
    // arguments the text comes as it is written, braces included.
    std::string Text(std::string_view table, std::string_view key, const TextArguments& arguments = {},
                     const Locale* locale = nullptr) const;
    // Arguments that don't fit are logged once; the text then stays unfilled. Besides values, "{0}
    // {0:wound|wounds}" and "every {0:tile|{0} tiles}" give what to say for one, and for any other number.
    static std::string Fill(std::string_view text, const TextArguments& arguments);
    // Only the choice between one and several, for texts whose values come in by other ways.
    static std::string ChooseForms(std::string_view text, const TextArguments& arguments);

    // Those of the selected locale and its fallbacks.
    std::vector<std::string_view> Keys(std::string_view table) const;
    int CountKeys(std::string_view table, std::string_view prefix) const;

private:
    friend class TextBinding;
    using Table = OrderedMap<std::string, std::string>;
    using Tables = OrderedMap<std::string, Table>;

    const Tables& TablesOf(const Locale& locale) const;
    const Locale* FallbackOf(const Locale& locale) const { return FindLocale(locale.fallback); }
    static TextEntry FindIn(const Tables& tables, std::string_view table, std::string_view key);

    const ContentFiles* files_;
    std::vector<Locale> locales_;
    mutable OrderedMap<std::string, Tables> loaded_;
    const Locale* selected_ = nullptr;
    bool isStarted_ = false;
    Language* before_;
    // Raised before the event that everybody hears.
    Event<> refresh_;
};

}  // namespace engine
