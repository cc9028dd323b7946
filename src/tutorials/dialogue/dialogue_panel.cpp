/*
 * Each channel has one bubble, which runs through fade in, typing, hold and fade out. ShowLine
 * only finds or makes the channel's track and sets it up; the work is done from OnUpdate, where
 * Advance moves the bubble, fades it and calls Type for the characters that are due. Hurry, End
 * and Reword step in by changing the track's stage or text, and Advance carries on from there.
 * Stop brings a track back to Hidden, and completion is raised only after the walk over the
 * tracks. The width in DynamicTextSizer also tells the typing where the lines will wrap.
 */
#include "tutorials/dialogue/dialogue_panel.h"

#include "engine/base/unicode.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/pointer/press_times.h"
#include "engine/ui/text/label.h"
#include "field/physics2d/light_body.h"
#include "presentation/audio/audio_manager.h"

#include <ranges>

namespace game {

REGISTER_TYPE(DialoguePanel)
    .Field("dialogueTypeSpeed", &DialoguePanel::dialogueTypeSpeed)
    .Field("dialogueLifetimeBase", &DialoguePanel::dialogueLifetimeBase)
    .Field("dialogueLifetimePerCharacter", &DialoguePanel::dialogueLifetimePerCharacter)
    .Field("dialogueLifetimeCharacterScale", &DialoguePanel::dialogueLifetimeCharacterScale)
    .Field("dialogueLifetimeFixed", &DialoguePanel::dialogueLifetimeFixed)
    .Field("charactersPerIdeograph", &DialoguePanel::charactersPerIdeograph)
    .Field("bounceHeight", &DialoguePanel::bounceHeight)
    .Field("bounceDuration", &DialoguePanel::bounceDuration)
    .Field("nonChineseBounceInterval", &DialoguePanel::nonChineseBounceInterval)
    .Field("nonChineseBounceHeightScale", &DialoguePanel::nonChineseBounceHeightScale)
    .Field("nonChineseBounceDurationScale", &DialoguePanel::nonChineseBounceDurationScale)
    .Field("punctuationBounceHeightScale", &DialoguePanel::punctuationBounceHeightScale)
    .Field("followSpeed", &DialoguePanel::followSpeed)
    .Field("offset", &DialoguePanel::offset)
    .Field("followTarget", &DialoguePanel::followTarget)
    .Field("canvasGroup", &DialoguePanel::canvasGroup)
    .Field("body", &DialoguePanel::body)
    .Field("bounceContainer", &DialoguePanel::bounceContainer);
MAY_STAY_EMPTY(DialoguePanel, "followTarget");
REGISTER_TYPE(DynamicTextSizer).Field("maxWidth", &DynamicTextSizer::maxWidth);

namespace {

// The part of the copy that stands where `part` does in the original.
SceneObject* CopyOfPart(const SceneObject* part, const SceneObject& original, SceneObject& copy) {
    // Climbs from the part to the original, then comes down in the copy by the same sibling
    // indices: child 1 of child 0 is found as copy.Child(0).Child(1). A part that doesn't lie
    // under the original runs out of parents and gives null.
    if (!part || part == &original) return part ? &copy : nullptr;
    SceneObject* parent = CopyOfPart(part->Parent(), original, copy);
    return parent ? &parent->Child(part->SiblingIndex()) : nullptr;
}

// Moves past the tags at the offset. A '<' that is never closed is a character like any other.
std::size_t BehindTags(std::string_view text, std::size_t offset) {
    // Several tags in a row are passed in one call: in "<b><i>Hi" offset 0 becomes 6, where the H
    // stands.
    while (offset < text.size() && text[offset] == '<' && text.find('>', offset) != text.npos)
        offset = text.find('>', offset) + 1;
    return offset;
}

// In bytes, of those that begin without a line break in the text.
std::vector<std::size_t> LineStarts(const std::string& text, const Label* label) {
    const DynamicTextSizer* sizer = label ? label->TryGet<DynamicTextSizer>() : nullptr;
    if (!sizer) return {};
    TextLayout layout;
    // The whole text is laid out, not the typed part, since only the whole tells which word will
    // no longer fit on its line.
    layout.Set(text, label->Style(), {sizer->maxWidth, 0});
    std::vector<std::size_t> starts;
    for (const TextLine& line : layout.Lines()) {
        const auto first = static_cast<std::size_t>(line.begin);
        const std::span characters = layout.Markup().characters;
        // Left out are the first line, empty lines and those behind a line break of the text's
        // own, which would otherwise be broken twice. The layout counts characters, so the offset
        // in bytes is taken from the character's source.
        if (line.begin > 0 && line.begin < line.end && characters[first - 1].code != U'\n')
            starts.push_back(static_cast<std::size_t>(characters[first].source));
    }
    return starts;
}

}  // namespace

void DialoguePanel::OnCreate() {
    if (body) body->SetActive(false);
}

DialoguePanel::DialogueTrack& DialoguePanel::GetOrCreateTrack(const std::string& channel) {
    DialogueTrack& track = tracks_[channel];
    // If making the copy throws, the new entry stays in the map without a group. It counts as
    // hidden, and the next call tries again.
    if (track.group) return track;
    if (!canvasGroup || !body) ThrowInvalidOperation("The dialogue panel has no bubble to copy.");
    const SceneObject& original = canvasGroup->Object();
    SceneObject& copy = Instantiate(original, *original.Parent());
    // A bubble named "Bubble" gives "Bubble_Test" for the channel "Test".
    copy.SetName(original.Name() + "_" + channel);
    track.group = &copy.Get<CanvasGroup>();
    track.body = CopyOfPart(body.Get(), original, copy);
    track.bounceContainer = CopyOfPart(bounceContainer.Get(), original, copy);
    track.label = copy.TryGetBelow<Label>(true);
    return track;
}

void DialoguePanel::ShowLine(const std::string& channel, std::string text, SceneObject& target,
                             DialogueTiming timing) {
    DialogueTrack& track = GetOrCreateTrack(channel);
    // A line still standing in this channel is dropped at once, and OnDialogueComplete isn't
    // raised for it.
    Stop(track);
    track.stage = Stage::FadingIn;
    track.text = std::move(text);
    track.timing = timing;
    track.target = &target;
    // Set straight onto its place, because Move closes only a part of the gap each frame and the
    // bubble would glide in from where the last line ended.
    track.body->Transform().SetPosition(LightBody2D::SeenPosition(target) + offset);
    track.body->SetActive(true);
}

void DialoguePanel::Reword(FunctionRef<std::string(const std::string&)> reword) {
    for (auto& [channel, track] : tracks_) {
        if (track.stage == Stage::Hidden) continue;
        track.text = reword(track.text);
        // Nothing is typed yet, so the new words are simply typed from their beginning.
        if (track.stage == Stage::FadingIn) continue;
        // With all bytes shown, the next call of Type finds the end of the text and begins the
        // hold.
        track.shown = track.text.size();
        if (track.label) track.label->SetText(track.text);
    }
}

void DialoguePanel::End(const std::string& channel) {
    const auto found = tracks_.find(channel);
    // Only the stage changes here. Advance fades from the present alpha, so a bubble at 0.5 is
    // gone in 0.15 seconds, and completion follows as usual.
    if (found != tracks_.end() && found->second.stage != Stage::Hidden)
        found->second.stage = Stage::FadingOut;
}

void DialoguePanel::Hurry(const std::string& channel) {
    const auto found = tracks_.find(channel);
    if (found == tracks_.end()) return;
    DialogueTrack& track = found->second;
    // The second half of a double click doesn't end the line that the first has shown.
    if (track.stage == Stage::Holding && track.wholeSeconds >= kDoubleClickSeconds)
        track.stage = Stage::FadingOut;
    if (track.stage != Stage::FadingIn && track.stage != Stage::Typing) return;
    // The rest is taken without hops or sounds, but each character is still counted, because the
    // length of the hold depends on the count. Type then finds the end and starts the hold.
    track.group->SetAlpha(1);
    while ((track.shown = BehindTags(track.text, track.shown)) < track.text.size()) TakeCharacter(track);
    Type(track);
}

void DialoguePanel::Stop(DialogueTrack& track) {
    // The values follow the order of the fields in DialogueTrack, with null for the target. What
    // isn't listed falls back to its default, which makes the stage Hidden and empties the text
    // and the counters.
    track = {track.group, track.body, track.bounceContainer, nullptr, track.label};
    // At the scene's end the bubble may be gone before the panel.
    if (track.label) track.label->SetText("");
    if (track.group) track.group->SetAlpha(0);
    if (track.body) track.body->SetActive(false);
}

void DialoguePanel::StopAllTracks() {
    for (auto& [channel, track] : tracks_) Stop(track);
}

bool DialoguePanel::HasActiveDialogue() const {
    return std::ranges::any_of(tracks_,
                               [](const auto& entry) { return entry.second.stage != Stage::Hidden; });
}

const std::string* DialoguePanel::WholeTextOf(const Label& label) const {
    for (const auto& [channel, track] : tracks_)
        if (track.stage != Stage::Hidden && track.label.Get() == &label) return &track.text;
    return nullptr;
}

void DialoguePanel::OnUpdate() {
    // Only names are kept, and they are raised when each track has had its turn, so a line that a
    // listener shows isn't advanced in the same frame.
    std::vector<std::string> completed;
    for (auto& [channel, track] : tracks_)
        if (track.stage != Stage::Hidden && Advance(track, Clock().Delta())) completed.push_back(channel);
    // Listeners show the next lines, which changes the tracks.
    for (const std::string& channel : completed) OnDialogueComplete.Raise(channel);
}

bool DialoguePanel::Advance(DialogueTrack& track, float seconds) {
    // An enemy that has fallen waits in its pool.
    if (!track.target || !track.target->IsActive()) track.stage = Stage::FadingOut;
    // Has to come after the check of the target, which Move dereferences unless the stage is
    // FadingOut.
    Move(track, seconds);
    if (track.stage == Stage::FadingIn || track.stage == Stage::FadingOut) {
        const bool fadesIn = track.stage == Stage::FadingIn;
        const float alpha =
            std::clamp(track.group->Alpha() + (fadesIn ? seconds : -seconds) / FadeDuration, 0.0f, 1.0f);
        track.group->SetAlpha(alpha);
        // The clamp gives exactly 1, so the comparison holds. Typing starts with the next frame.
        if (fadesIn && alpha == 1) track.stage = Stage::Typing;
        if (fadesIn || alpha > 0) return false;
        Stop(track);
        return true;
    }
    // May fall below 0, and what is overdue is made up for at once. At 10 characters a second, a
    // frame of 0.25 seconds from 0 types three: -0.25, -0.15, -0.05, then 0.05 are left to wait.
    track.waitSeconds -= seconds;
    if (track.stage == Stage::Holding) track.wholeSeconds += seconds;
    while (track.stage == Stage::Typing && track.waitSeconds <= 0) Type(track);
    if (track.stage == Stage::Holding && track.waitSeconds <= 0) track.stage = Stage::FadingOut;
    return false;
}

void DialoguePanel::Type(DialogueTrack& track) {
    track.shown = BehindTags(track.text, track.shown);
    // Reached one call after the last character, so that one also gets its wait before the hold
    // begins. Tags at the end have been passed by then.
    if (track.shown == track.text.size()) {
        track.stage = Stage::Holding;
        track.waitSeconds =
            track.timing.GetDuration(track.characters, dialogueLifetimeBase, dialogueLifetimePerCharacter,
                                     dialogueLifetimeCharacterScale, dialogueLifetimeFixed);
    } else {
        Hop(track, TakeCharacter(track));
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Dialogue);
        // Added rather than set, to keep the time that is overdue. Without a speed the wait
        // doesn't grow, and the loop in Advance types on to the end.
        if (dialogueTypeSpeed > 0) track.waitSeconds += 1 / dialogueTypeSpeed;
    }
    if (track.label) track.label->SetText(TypedText(track));
}

// What is typed stays on the line on which it will be read.
std::string DialoguePanel::TypedText(const DialogueTrack& track) {
    std::string typed = track.text.substr(0, track.shown);
    if (track.shown == track.text.size()) return typed;
    // From the last start to the first, since an inserted break moves the bytes behind it. With
    // starts at 10 and 20 and 25 bytes shown, the break at 20 goes in first and leaves 10 valid.
    for (const std::size_t start : std::views::reverse(LineStarts(track.text, track.label.Get())))
        if (start < track.shown) typed.insert(start, "\n");
    return typed;
}

char32_t DialoguePanel::TakeCharacter(DialogueTrack& track) const {
    const char32_t character = NextCharacter(track.text, track.shown);
    track.characters += IsCjk(character) ? charactersPerIdeograph : 1;
    return character;
}

void DialoguePanel::Hop(DialogueTrack& track, char32_t character) const {
    const auto bounce = BounceOf(character, track.letters);
    // A character without a bounce lets a hop that is under way finish.
    if (!bounce) return;
    track.hopHeight = bounce->height;
    track.hopSeconds = bounce->seconds;
    track.hopElapsed = 0;
}

void DialoguePanel::Move(DialogueTrack& track, float seconds) const {
    if (track.bounceContainer) {
        track.hopElapsed += seconds;
        // The hop is a parabola: at a quarter of its time it has 0.75 of its height, at half of it
        // the whole. Before the first hop both times are 0 or the elapsed one is greater, so
        // nothing is divided by 0.
        const float share = track.hopElapsed < track.hopSeconds ? track.hopElapsed / track.hopSeconds : 0;
        track.bounceContainer->Transform().SetLocalPosition(
            {0, track.hopHeight * 4 * share * (1 - share), 0});
    }
    // The target may be gone by now, so the bubble fades where it stands.
    if (track.stage == Stage::FadingOut) return;
    const Vector3 at = track.body->Transform().Position(),
                  wanted = LightBody2D::SeenPosition(*track.target) + offset;
    // At a followSpeed of 10, a frame of 0.02 seconds covers a fifth of the gap. The clamp keeps a
    // frame longer than 0.1 seconds from overshooting.
    track.body->Transform().SetPosition(at + (wanted - at) * std::clamp(followSpeed * seconds, 0.0f, 1.0f));
}

void DynamicTextSizer::OnLateUpdate() {
    const Label* label = TryGet<Label>();
    LayoutElement* element = TryGet<LayoutElement>();
    if (!label || !element) return;
    // The breaks that TypedText puts in count too: as soon as a second line begins, the text gets
    // the full width for which those breaks were worked out.
    const bool isNarrow =
        label->PreferredSize().x < maxWidth && label->Text().find('\n') == std::string::npos;
    element->SetPreferredWidth(isNarrow ? -1 : maxWidth);
}

}  // namespace game
