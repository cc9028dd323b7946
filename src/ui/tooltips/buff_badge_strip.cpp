/*
 * Shows a tooltip's buffs as a strip of badges beside its panel. BuffBadgeStrip looks up its root
 * and the badge prefab in Attach, which has to come first, and then keeps a pool of badges that it
 * fills, hides and reuses as the data changes. For each badge it turns keys or plain texts into a
 * title and a value, and BuffDisplayer joins these into one line of text and fits its width to it.
 * Placing the strip is a separate step, and KeepBelow corrects that place afterwards.
 */
#include "ui/tooltips/buff_badge_strip.h"

#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/text/label.h"

namespace game {

REGISTER_TYPE(BuffDisplayer).Field("contentText", &BuffDisplayer::contentText);

namespace {

// Takes the place of the layout's own horizontal padding on a badge that has no VerticalLayout.
constexpr float FallbackRootHorizontalPadding = 70;

// Trimmed, and with one space, or one line break, for each run of blanks.
std::string Normalize(std::string_view text, bool keepsLineBreaks) {
    std::string result;
    // The blank that is still owed. It is written only before the next letter, so blanks at the
    // end vanish, and those at the start are dropped because the result is still empty.
    char blank = 0;
    for (const char letter : text) {
        const bool isBreak = letter == '\n' || letter == '\r';
        if (isBreak || letter == ' ' || letter == '\t') {
            // A line break outranks the spaces around it: "a \n b" becomes "a\nb" if breaks are
            // kept, and "a b" if not.
            if (blank != '\n') blank = isBreak && keepsLineBreaks ? '\n' : ' ';
            continue;
        }
        if (blank && !result.empty()) result += blank;
        blank = 0;
        result += letter;
    }
    return result;
}

// A colon is that of the title's own script, whichever the badge names.
std::string_view SeparatorAfter(std::string_view title, std::string_view separator) {
    // The title must not be empty, since its last byte is read below. A separator other than a
    // colon is used as it is.
    if (!separator.empty() && separator != ":" && separator != "：") return separator;
    // In UTF-8 each byte of a character beyond ASCII is 0x80 or more, so the last byte is enough
    // to tell. The cast is needed because a plain char may be signed and would then be below 0x80
    // every time.
    const bool isLatin = static_cast<unsigned char>(title.back()) < 0x80;
    return isLatin ? ": " : "：";
}

std::string TitleOf(const TooltipBuffBadgeData& badge) {
    const auto text = [](std::string_view key) {
        return LocalizationKit::GetLocalizedText(TooltipTableName, key);
    };
    // Without a title key the display name is used, and the badge's own key is looked up only if
    // that name is empty.
    if (badge.TitleLocalizationKey.empty())
        return !badge.DisplayName.empty() || badge.Key.empty() ? badge.DisplayName : text(badge.Key);
    std::string title = text(badge.TitleLocalizationKey);
    // This break survives only because Rewrite passes the same flag on to SetData, which would
    // otherwise turn it into a space.
    if (badge.UseTwoLineLayout && !badge.DetailLocalizationKey.empty())
        title += "\n" + text(badge.DetailLocalizationKey);
    return title;
}

std::string ValueOf(const TooltipBuffBadgeData& badge) {
    if (badge.ValueLocalizationKey.empty()) return badge.Value;
    TextArguments arguments;
    if (badge.ValueLocalizationArgument) arguments.push_back(*badge.ValueLocalizationArgument);
    return LocalizationKit::GetLocalizedText(TooltipTableName, badge.ValueLocalizationKey, arguments);
}

}  // namespace

void BuffDisplayer::SetData(std::string_view title, std::string_view value, std::string_view valueSeparator,
                            bool preserveTitleLineBreaks) {
    if (!contentText) return;
    std::string text = Normalize(title, preserveTitleLineBreaks);
    const std::string figure = Normalize(value, false);
    // The separator stands only between two texts, so a badge with just a title or just a value
    // shows no stray colon.
    if (!text.empty() && !figure.empty()) text += SeparatorAfter(text, valueSeparator);
    contentText->SetText(text + figure);
    RefreshContentLayout();
}

// Needs contentText, which SetData has checked, and has to run after the text is set because it
// measures it. A text 100.3 wide with a padding of 70 asks for 70 + 101 = 171, within the limits.
void BuffDisplayer::RefreshContentLayout() {
    const auto* group = TryGet<VerticalLayout>();
    const float padding =
        group ? group->Padding().Along(LayoutAxis::Horizontal) : FallbackRootHorizontalPadding;
    auto& element = Object().GetOrAdd<LayoutElement>();
    // The height follows from the width, by the badge's own layout.
    element.SetPreferredWidth(
        Clamp(padding + std::ceil(contentText->PreferredSize().x), MinBadgeWidth, MaxBadgeWidth));
    element.SetMinHeight(MinBadgeHeight);
}

void BuffDisplayer::SetBackgroundMaterial(Material* material) {
    // Given null, the badge keeps the material it has.
    if (auto* background = TryGet<Image>(); background && material) background->SetMaterial(material);
}

void BuffBadgeStrip::Attach(const SceneObject& panel) {
    root_ = panel.FindChild("BuffBadgeRoot");
    const Ref<SceneObject> badge = Load<SceneObject>("Prefabs/UI/Tooltip/Buff");
    buffBadgeTemplate_ = badge ? badge->TryGet<BuffDisplayer>() : nullptr;
}

SceneObject* BuffBadgeStrip::ActiveRoot() const {
    return root_ && root_->IsActiveSelf() ? root_.Get() : nullptr;
}

bool BuffBadgeStrip::RefreshBuffBadges(std::span<const TooltipBuffBadgeData> badges,
                                       std::int32_t presentationRevision) {
    if (!root_ || !buffBadgeTemplate_) return false;
    // Being active while there are no badges, or inactive while there are some, means that the
    // strip is about to appear or vanish.
    bool hasChanged = root_->IsActiveSelf() == badges.empty();
    root_->SetActive(!badges.empty());
    if (badges.empty()) return hasChanged;

    // The pool only grows. New badges start inactive, so the loop below sees them switched on and
    // writes them.
    while (buffBadgeInstances_.size() < badges.size())
        buffBadgeInstances_.push_back(
            {Instantiate(*buffBadgeTemplate_, {.parent = root_.Get(), .active = false})});
    // Another revision rewrites each badge in use, even where its data is the same.
    const bool isStale =
        std::exchange(badgePresentationRevision_, presentationRevision) != presentationRevision;
    for (std::size_t i = 0; i < buffBadgeInstances_.size(); ++i) {
        Slot& slot = buffBadgeInstances_[i];
        if (!slot.badge) continue;
        const bool isUsed = i < badges.size();
        const bool isSwitched = slot.badge->Object().IsActiveSelf() != isUsed;
        slot.badge->Object().SetActive(isUsed);
        hasChanged |= isSwitched;
        // Going from three badges to two hides the third without writing it. When it comes back it
        // counts as switched and is written again, so old text can't reappear.
        if (!isUsed || (!isStale && !isSwitched && slot.shown.HasSamePresentation(badges[i]))) continue;
        slot.shown = badges[i];
        Rewrite(*slot.badge, slot.shown);
        hasChanged = true;
    }
    return hasChanged;
}

void BuffBadgeStrip::Rewrite(BuffDisplayer& badge, const TooltipBuffBadgeData& data) const {
    badge.Object().SetName(Format("BuffBadge_{0}", data.Key));
    badge.SetBackgroundMaterial(buffBadgeMaterial_.Get());
    badge.SetData(TitleOf(data), ValueOf(data), data.ValueSeparator, data.UseTwoLineLayout);
}

void BuffBadgeStrip::SetBuffBadgeMaterial(Material* material) {
    if (std::exchange(buffBadgeMaterial_, material) == material) return;
    // Hidden badges get it too.
    for (const Slot& slot : buffBadgeInstances_)
        if (slot.badge) slot.badge->SetBackgroundMaterial(material);
}

void BuffBadgeStrip::RefreshBuffBadgePosition(bool isOnRightSide) {
    auto* column = ActiveRoot() ? root_->TryGet<VerticalLayout>() : nullptr;
    if (!column) return;
    RectTransform& rect = *root_->Transform().TryRect();
    // On the right the strip hangs from the panel's lower right corner by its own lower left one,
    // and on the left the other way round, so it grows away from the panel.
    const Vector2 corner{isOnRightSide ? 1.0f : 0.0f, 0};
    rect.SetAll(corner, corner, {1 - corner.x, 0},
                {isOnRightSide ? BuffBadgeHorizontalOffset : -BuffBadgeHorizontalOffset, 0},
                rect.SizeDelta());
    column->SetChildAlignment(isOnRightSide ? LayoutAlignment::LowerLeft : LayoutAlignment::LowerRight);
    // Puts the first badge at the bottom, next to the corner the strip hangs from.
    column->SetReversed(true);
}

float BuffBadgeStrip::Height() const {
    return ActiveRoot() ? Layouts::PreferredSize(*root_, LayoutAxis::Vertical) : 0;
}

// Only ever moves the strip down. It has to follow RefreshBuffBadgePosition, which sets the
// position afresh and would undo the shift.
void BuffBadgeStrip::KeepBelow(const RectTransform& area, float top) {
    if (!ActiveRoot()) return;
    RectTransform& rect = *root_->Transform().TryRect();
    const Rect taken = BoundsIn(area, rect);
    // Area units for each unit of the strip. If a strip 100 high takes up 50 in the area, the
    // scale is 0.5, and rising 20 above the top means moving it by 20 / 0.5 = 40. The lower bound
    // of 1 avoids dividing by a height of zero.
    const float scale = taken.height / std::max(rect.Size().y, 1.0f);
    if (taken.YMax() > top && scale > 0)
        rect.SetAnchoredPosition(rect.AnchoredPosition() - Vector2{0, (taken.YMax() - top) / scale});
}

}  // namespace game
