/*
 * Turns entries of the language tables into the bubbles that are shown, and works out how long
 * each one stays. A line is drawn by key prefix and may hold several bubbles in one text;
 * DialogueData splits it, so what is played has one bubble per line. Translate goes the other way,
 * from a shown bubble back to its entry, and relies on the same splitting to find its place there.
 */
#include "tutorials/dialogue/dialogue_data.h"

#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "field/grid/input/key_board_manager.h"

namespace game {

REGISTER_ENUM(DialogueType).All();

namespace {

constexpr std::string_view kTable = "Dialogue", kNpcTable = "Dialogue_NPC";

// Blank pieces are left out and don't count: "Hi| |Go" gives "Hi" and "Go", with "Go" at index 1.
std::vector<std::string> BubblesOf(std::string_view text) {
    std::vector<std::string> bubbles;
    for (const std::string& piece : Split(text, "|"))
        if (!IsBlank(piece)) bubbles.emplace_back(Trim(piece));
    return bubbles;
}

}  // namespace

// A negative scale becomes 0, which leaves just the base duration. No scale stays empty, so
// GetDuration takes the one its caller passes.
DialogueTiming DialogueTiming::CharacterScaled(std::optional<float> scale) {
    return {DialogueTimingMode::CharacterScaled, 0,
            scale ? std::optional(std::max(0.0f, *scale)) : std::nullopt};
}

float DialogueTiming::GetDuration(int characterCount, float baseDuration, float perCharacter,
                                  float characterScale, float fixedDuration) const {
    // With 20 characters at 0.05 and a base of 1, Normal gives 1 + 1 = 2 and a scale of 0.5 gives
    // 0.5 + 1 = 1.5. A fixed duration ignores the length of the text.
    const float reading = static_cast<float>(characterCount) * perCharacter;
    switch (Mode) {
        case DialogueTimingMode::Normal: return reading + baseDuration;
        case DialogueTimingMode::FixedDuration: return Value < 0 ? fixedDuration : Value;
        case DialogueTimingMode::CharacterScaled:
            return reading * CharacterScaleOverride.value_or(characterScale) + baseDuration;
    }
    return 0;
}

// The target counts as custom even when it is null, so such a line is dropped by
// DialogueManager::Play and doesn't fall back to the speaker.
DialogueLine DialogueLine::Over(SceneObject* target, std::string text, std::optional<DialogueTiming> timing) {
    return {std::move(text), DialogueSpeaker::Player, target, true, timing};
}

DialogueLine DialogueLine::FromType(DialogueType type, DialogueSpeaker speaker, SceneObject* target) {
    // The enumerator's name is part of the key, so renaming one also changes which entries are
    // looked up.
    return FromKeyPrefix("Dialogue_" + EnumName(type), speaker, target);
}

int DialogueLine::CountEntries(std::string_view keyPrefix) {
    const std::string start = std::string(keyPrefix) + "_";
    return static_cast<int>(std::ranges::count_if(Language::Shared().Keys(kTable), [&](std::string_view key) {
        // Just digits may follow the prefix: "Dialogue_Combat" counts "Dialogue_Combat_01" but not
        // "Dialogue_Combat_Weapon_01".
        return key.size() > start.size() && key.starts_with(start) &&
               key.find_first_not_of("0123456789", start.size()) == key.npos;
    }));
}

DialogueLine DialogueLine::FromKeyPrefix(std::string_view keyPrefix, DialogueSpeaker speaker,
                                         SceneObject* target) {
    DialogueLine line{{}, speaker, target, target != nullptr};
    // The count serves as the highest number, so entries must run from 01 without a gap: three of
    // them draw from _01, _02 and _03.
    if (const int count = CountEntries(keyPrefix); count > 0)
        line.Text = KeyBoardManager::NameKeys(LocalizationKit::GetLocalizedText(
            kTable, Format("{0}_{1:D2}", keyPrefix, Random::Shared().RangeInclusive(1, count))));
    return line;
}

// Lines reach us as words, from many hands, so their entry is looked up backwards. It is rare enough.
std::string DialogueLine::Translate(const std::string& spoken, std::string_view localeCode) {
    const Language& language = Language::Shared();
    const Locale *before = language.FindLocale(localeCode), *selected = language.Selected();
    for (const std::string_view table : {kTable, kNpcTable})
        for (const std::string_view key : language.Keys(table)) {
            // The spoken words already have their keys named, so the entries need the same
            // treatment before they can match.
            const auto bubblesIn = [&](const Locale* locale) {
                return BubblesOf(KeyBoardManager::NameKeys(language.Text(table, key, {}, locale)));
            };
            const std::vector<std::string> old = bubblesIn(before);
            const auto index = static_cast<std::size_t>(std::ranges::find(old, spoken) - old.begin());
            if (index == old.size()) continue;
            // If the new language has fewer bubbles in this entry, the search goes on, and in the
            // end the old words stay.
            if (const auto now = bubblesIn(selected); index < now.size()) return now[index];
        }
    return spoken;
}

DialogueData::DialogueData(DialoguePlayMode playMode, const std::vector<DialogueLine>& lines,
                           std::optional<float> continuationCharacterScale)
    : PlayMode(playMode),
      GroupContinuationTiming(DialogueTiming::CharacterScaled(continuationCharacterScale)) {
    // Each bubble is a copy of its line, so speaker, target and timing carry over to it.
    for (const DialogueLine& line : lines)
        for (const std::string& bubble : BubblesOf(line.Text)) Lines.emplace_back(line).Text = bubble;
}

}  // namespace game
