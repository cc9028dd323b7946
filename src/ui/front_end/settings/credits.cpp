#include "ui/front_end/settings/credits.h"

#include "core/language/localization_kit.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"

namespace game {

using Scroller = ProducerListScroller;

REGISTER_TYPE(ProducerSection)
    .Field("title", &ProducerSection::title)
    .Field("lines", &ProducerSection::lines);
REGISTER_TYPE(ProducerListScroller)
    .Field("scrollRect", &Scroller::scrollRect)
    .Field("content", &Scroller::content)
    .Field("textItemPrefab", &Scroller::textItemPrefab)
    .Field("scrollSpeed", &Scroller::scrollSpeed)
    .Field("startDelay", &Scroller::startDelay)
    .Field("loop", &Scroller::loop)
    .Field("useUnscaledTime", &Scroller::useUnscaledTime)
    .Field("extraBottomPadding", &Scroller::extraBottomPadding)
    .Field("sections", &Scroller::sections);
MAY_STAY_EMPTY(ProducerListScroller, "content");
REGISTER_TYPE(AutoScroll).Field("totalTime", &AutoScroll::totalTime);

namespace {

constexpr double kAutoScrollDelay = 0.5;

void SetHeightAbove(SceneObject& object, float y) {
    RectTransform& rect = object.Transform().MakeRect();
    rect.SetAnchoredPosition({rect.AnchoredPosition().x, y});
}

}  // namespace

void Scroller::OnCreate() {
    if (!content && scrollRect) content = scrollRect->Content();
    BuildList();
    ResetPosition();
}

void Scroller::SetSections(std::vector<ProducerSection> newSections) {
    sections = std::move(newSections);
    BuildList();
    ResetPosition();
    StartScroll();
}

void Scroller::BuildList() {
    if (!content || !textItemPrefab)
        return GameLog::LogWarning("ProducerListScroller 缺少 Content 或 TextItemPrefab 引用。");
    ClearChildren();
    for (const ProducerSection& section : sections) {
        CreateText(section.title, true);
        for (const std::string& line : section.lines) CreateText(line, false);
    }
    if (extraBottomPadding > 0) {
        auto& padding = World().Create("BottomPadding", content.Get()).Add<LayoutElement>();
        padding.SetMinHeight(extraBottomPadding);
        padding.SetPreferredHeight(extraBottomPadding);
    }
    Layouts::RebuildNow(*content);
}

void Scroller::ClearChildren() {
    for (int i = content->ChildCount() - 1; i >= 0; --i) {
        // It lives to the end of the frame, and must take no room until then.
        content->Child(i).SetActive(false);
        World().Destroy(content->Child(i));
    }
}

void Scroller::CreateText(const std::string& text, bool isBold) {
    if (text.find_first_not_of(" \t\r\n") == std::string::npos) return;
    Label& label = Instantiate(*textItemPrefab, {.parent = content.Get(), .active = true}).Get<Label>();
    label.SetBold(isBold);
    label.SetText(text);
    if (Language::Shared().Find("Credits", text)) LocalizationKit::SetLocalization(&label, "Credits", text);
}

void Scroller::ResetPosition() {
    if (scrollRect) {
        scrollRect->StopMovement();
        scrollRect->SetVerticalPosition(1);
    }
    if (content) SetHeightAbove(*content, 0);
}

float Scroller::CalculateMaxOffset() const {
    if (!scrollRect || !content) return 0;
    return std::max(0.0f, content->Transform().MakeRect().Size().y - scrollRect->ViewRect().Size().y);
}

void Scroller::StartScroll() {
    StopScroll();
    if (IsActiveAndEnabled() && scrollRect && content) scrollRoutine_ = StartRoutine(Scroll());
}

Routine Scroller::Scroll() {
    if (useUnscaledTime)
        co_await RealDelay(startDelay);
    else
        co_await Delay(startDelay);
    for (;;) {
        const float step = scrollSpeed * (useUnscaledTime ? Clock().UnscaledDelta() : Clock().Delta());
        const float y = content->Transform().MakeRect().AnchoredPosition().y + step;
        const float end = CalculateMaxOffset();
        SetHeightAbove(*content, y < end ? y : loop ? 0 : end);
        if (y >= end && !loop) co_return;
        co_await NextFrame();
    }
}

void AutoScroll::OnCreate() {
    SetHeightAbove(Object(), 0);
    DelayedCall(*this, "StartScroll", kAutoScrollDelay, [this] { StartScroll(); });
}

void AutoScroll::OnUpdate() {
    if (scrollProgress_ > 1 || totalTime <= 0) return;
    scrollProgress_ += Clock().Delta() / totalTime;
    SetHeightAbove(Object(), scrollProgress_ * Transform().MakeRect().Size().y);
}

}  // namespace game
