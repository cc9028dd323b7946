/*
 * Keeps one list of content faults for the whole process and tells from it whether what the play
 * needs is whole. AddContentFault fills it, and SetContentFolders empties it through
 * ForgetContentFaults.
 */
#include "engine/content/content_faults.h"

#include <algorithm>

namespace engine {
namespace {

std::vector<ContentFault>& Faults() {
    static std::vector<ContentFault> faults;
    return faults;
}

}  // namespace

// An unlisted folder counts as play. The slash belongs to the match: "Art/Tree" is looks,
// "Artwork/Tree" is play.
FaultReach ReachOfContent(std::string_view path) {
    constexpr std::string_view kOnlyLooks[] = {"Localization/", "Agreement/", "Art/", "Sprites/", "Sounds/"};
    const bool isPlayed =
        std::ranges::none_of(kOnlyLooks, [&](std::string_view folder) { return path.starts_with(folder); });
    return isPlayed ? FaultReach::Play : FaultReach::Looks;
}

bool IsContentWhole() {
    return std::ranges::none_of(Faults(),
                                [](const ContentFault& fault) { return fault.reach == FaultReach::Play; });
}

const std::vector<ContentFault>& ContentFaults() {
    return Faults();
}

// After "SO/B.json:1:2: bad", the text "SO/A.json:3:4: SO/B.json:1:2: bad" is left out. It works
// in this order alone: had the longer one come first, both would stay.
void AddContentFault(std::string text, FaultReach reach) {
    // What contains a damaged file fails with its words.
    const bool isKnown =
        std::ranges::any_of(Faults(), [&](const ContentFault& known) { return text.ends_with(known.text); });
    if (!isKnown) Faults().push_back({std::move(text), reach});
}

void ForgetContentFaults() {
    Faults().clear();
}

}  // namespace engine
