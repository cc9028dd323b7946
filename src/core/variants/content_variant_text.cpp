/*
 * Swaps sprite sheets in label texts by renaming them: ResolveText puts an alias in place of a
 * sheet's name, and ResolveAsset later turns that alias into the replacement sheet. The profile is
 * read at the first text that needs it in a language-locked variant, and Read then installs
 * ResolveAsset as the sheet provider. Both sides share the alias tables, which last until Reset.
 */
#include "core/variants/content_variant_text.h"

#include "engine/base/format.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/text/label.h"

#include <optional>

namespace game {

using Mapping = ContentVariantTextSpriteProfile::Mapping;
REGISTER_TYPE(ContentVariantTextSpriteProfile::Mapping)
    .Field("Original", &Mapping::Original)
    .Field("Replacement", &Mapping::Replacement);
REGISTER_TYPE(ContentVariantTextSpriteProfile)
    .Field("Overrides", &ContentVariantTextSpriteProfile::Overrides);
REGISTER_TYPE(ContentVariantText);

namespace {

struct Aliases {
    // From a sheet's name to its alias, and on to what is shown.
    std::map<std::string, std::string, std::less<>> names;
    // Keyed by alias, not by the sheet's own name, so asking for an original name finds nothing
    // here.
    std::map<std::string, Ref<SpriteSheet>, std::less<>> sheets;
};
// Empty means not read yet; present without names means there is nothing to replace.
std::optional<Aliases> aliases;
// Part of each alias, so names change after a Reset: ContentVariant_0_Blood becomes
// ContentVariant_1_Blood.
int session = 0;
REGISTER_HOOK(ProcessStage::Reset, "ContentVariantTextSprites", [] {
    ContentVariantTextSprites::Reset();
    // Must follow the call above, which itself raises the number.
    session = 0;
});

void Read() {
    // Set before loading, so a missing profile is remembered as an empty table and not looked up
    // for each text.
    aliases.emplace();
    const auto profile = Load<ContentVariantTextSpriteProfile>(ContentVariantTextSpriteProfile::ResourcePath);
    if (!profile) return;
    Aliases read;
    for (const auto& [original, replacement] : profile->Overrides) {
        const std::string alias = Format("ContentVariant_{0}_{1}", session, original->AssetName());
        if (!read.names.emplace(original->AssetName(), alias).second) {
            // Takes back the empty table from above. Otherwise the next text would find it and
            // pass unchanged instead of failing again.
            aliases.reset();
            ThrowArgument("The sheet '" + original->AssetName() + "' is replaced twice.");
        }
        read.sheets.emplace(alias, replacement);
    }
    // Stored only when complete, and before the provider that reads it is installed.
    aliases = std::move(read);
    SpriteSheet::SetSheetProvider(&ContentVariantTextSprites::ResolveAsset);
}

// Behind the quote that opens the name in `<sprite="…"`; none when this is no such tag.
std::optional<std::size_t> NameStart(std::string_view text, std::size_t at) {
    constexpr std::string_view kTag = "<sprite";
    const auto skipBlanks = [&] {
        while (at < text.size() && IsBlank(text.substr(at, 1))) ++at;
    };
    at += kTag.size();
    skipBlanks();
    // The increment steps past the character just tested. In `<sprite name="Blood">` the test
    // meets "n" instead of "=", so the tag is left alone.
    if (at >= text.size() || text[at++] != '=') return std::nullopt;
    skipBlanks();
    if (at >= text.size() || text[at++] != '"') return std::nullopt;
    return at;
}

}  // namespace

std::string ContentVariantTextSprites::ResolveText(const std::string& text) {
    if (text.empty() || !ContentVariantRuntime::IsLanguageLocked()) return text;
    if (!aliases) Read();
    if (aliases->names.empty()) return text;
    std::string resolved;
    std::size_t done = 0;
    for (std::size_t at = text.find("<sprite"); at != text.npos; at = text.find("<sprite", at + 1)) {
        const std::optional<std::size_t> start = NameStart(text, at);
        // A tag of another form and a name without a closing quote both end up as npos and are
        // skipped.
        const std::size_t end = start ? text.find('"', *start) : text.npos;
        if (end == text.npos) continue;
        const auto alias = aliases->names.find(std::string_view(text).substr(*start, end - *start));
        if (alias == aliases->names.end()) continue;
        // Copies up to and including the opening quote, then the alias. For `<sprite="Blood"
        // index=0>` the name runs from 9 to 14, so copying resumes at the closing quote and keeps
        // the index.
        resolved.append(text, done, *start - done).append(alias->second);
        done = end;
    }
    // Adds the rest; without a replacement that is the whole text, as done is still 0.
    return resolved.append(text, done);
}

// Never reads the profile itself: an alias can only come from a text resolved since the last
// Reset.
Ref<SpriteSheet> ContentVariantTextSprites::ResolveAsset(const std::string& name) {
    if (!aliases) return nullptr;
    const auto found = aliases->sheets.find(name);
    return found == aliases->sheets.end() ? nullptr : found->second;
}

void ContentVariantTextSprites::Reset() {
    SpriteSheet::SetSheetProvider(nullptr);
    aliases.reset();
    ++session;
}

void ContentVariantText::OnCreate() {
    if (Label* label = TryGet<Label>()) label->SetPreprocessor(&ContentVariantTextSprites::ResolveText);
}

}  // namespace game
