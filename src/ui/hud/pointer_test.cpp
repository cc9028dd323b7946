// A pointer that visits everything which answers to it, in every phase, and knows of nothing beforehand.

#include "core/vocabulary/level_state.h"
#include "engine/base/test_mode.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/selectable.h"
#include "engine/window/screen.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_item_ui.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/tooltips/tooltip_trigger.h"

#include <set>

namespace game {
namespace {

// VisitAll finds the controls through the graphics in the world, hovers over them and compares the
// words on the labels with and without the pointer. It then hovers over the units through their
// tooltip triggers. The parameter sets the size of the screen.
class Pointer : public PlayFixture, public ::testing::WithParamInterface<PlayOptions> {
protected:
    // Goes to everything that answers to the pointer, and says what is wrong there.
    void VisitAll(const std::string& phase) {
        SCOPED_TRACE(phase);
        std::size_t count = 0;
        // The list is made once, but a visit may destroy or hide controls further down it, hence
        // the Refs and the check below.
        for (const Ref<SceneObject>& control : Controls()) {
            if (!control || !control->IsActive()) continue;
            const std::optional<Place> place = FindPlaceOn(*control);
            if (!place) continue;
            ++count;
            // Leaving first takes away the last control's words and makes the next move a fresh
            // entry.
            MoveTo(kAside);
            MoveTo(Aim::OnScreen(place->pixel));
            Step(2);
            const bool speaks = ExpectItSaysAllItCan(*control);
            // What lies over it may speak for it.
            if (place->cover && !speaks)
                ADD_FAILURE() << place->cover->Path() << " lies over " << control->Path();
            // Tapping is tried where hovering gave words and a tap has no other use. The control
            // is checked again, as its handlers have run since.
            if (speaks && control && !IsPressed(*control)) ExpectATapTellsTheSame(*control, place->pixel);
        }
        count += VisitUnits();
        // Keeps a phase from passing because nothing was found in it.
        EXPECT_GT(count, 1u);
        MoveTo(kAside);
        Step(2);
    }

private:
    // Two different points, so that going from one to the other is a real movement of the mouse.
    const Aim kAside = Aim::OnScreen({1, 1}), kNowhere = Aim::OnScreen({3, 3});
    // The cover is null where the control can be reached at that pixel.
    struct Place {
        Vector2 pixel;
        const SceneObject* cover = nullptr;
    };
    using Words = std::set<std::pair<const Label*, std::string>>;

    // Climbs from the object to the nearest one, itself included, with a handler for enter, click,
    // down or drag. A label inside a button leads to the button; null means that nothing up to the
    // root answers.
    static const SceneObject* ControlAbove(const SceneObject* object) {
        const auto answers = [](const Component* part) {
            return dynamic_cast<const PointerEnterHandler*>(part) ||
                   dynamic_cast<const PointerClickHandler*>(part) ||
                   dynamic_cast<const PointerDownHandler*>(part) || dynamic_cast<const DragHandler*>(part);
        };
        while (object && std::ranges::none_of(object->GetAll<Component>(), answers))
            object = object->Parent();
        return object;
    }
    // An object counts as within itself. When the climb runs out of parents, inner is null and the
    // answer is false.
    static bool IsWithin(const SceneObject* inner, const SceneObject* outer) {
        while (inner && inner != outer) inner = inner->Parent();
        return inner;
    }
    std::vector<Ref<SceneObject>> Controls() {
        std::vector<Ref<SceneObject>> controls;
        // Several graphics, such as a button's picture and its label, may lead to the same
        // control, which is listed once.
        std::set<const SceneObject*> known;
        for (const Graphic* graphic : World().FindAll<Graphic>())
            if (const SceneObject* control = ControlAbove(&graphic->Object());
                control && known.insert(control).second)
                controls.emplace_back(const_cast<SceneObject&>(*control));
        return controls;
    }

    Rect OnScreen(const RectTransform& rect) const {
        const auto corners = rect.WorldCorners();
        Camera* camera = CameraOf(rect.Owner());
        // Corners 0 and 2 lie opposite each other and serve as the minimum and the maximum.
        return Rect::FromMinMax(WorldToScreen(camera, corners[0]), WorldToScreen(camera, corners[2]));
    }
    // The dim behind a window, which a click may close: what it covers isn't meant to be reached.
    bool IsCurtain(const PointerHit& hit) const {
        const RectTransform* rect = hit.object->Transform().TryRect();
        const Vector2 screen = World().Module<Screen>().Size();
        const Rect area = rect ? OnScreen(*rect) : Rect();
        // Allows a pixel on each side: on a screen 1280 wide, an area from 0.5 to 1279.5 still
        // spans the width.
        return area.x <= 1 && area.y <= 1 && area.XMax() >= screen.x - 1 && area.YMax() >= screen.y - 1;
    }
    // Its middle, or a place that something else covers. Empty when the pointer isn't meant to reach it, as
    // behind a window or beyond a list's edge.
    std::optional<Place> FindPlaceOn(const SceneObject& control) {
        const RectTransform* rect = control.Transform().TryRect();
        if (!rect) return std::nullopt;
        const Rect area = OnScreen(*rect);
        std::optional<Place> found;
        // The middle comes first, then four points halfway to the edges. An area at (100, 200) of
        // size (80, 40) is tried at (140, 220), (120, 220), (160, 220), (140, 210) and (140, 230).
        for (const Vector2 share :
             {Vector2{0.5f, 0.5f}, {0.25f, 0.5f}, {0.75f, 0.5f}, {0.5f, 0.25f}, {0.5f, 0.75f}}) {
            Place place{area.Min() + share * area.Size()};
            std::vector<PointerHit> hits;
            World().Module<PointerEvents>().CollectHits(place.pixel, hits);
            // The frontmost hit that belongs to this control. The point is passed over if there is
            // none, or if a curtain lies in front of it.
            const auto own = std::ranges::find_if(
                hits, [&](const PointerHit& hit) { return ControlAbove(hit.object.Get()) == &control; });
            if (own == hits.end() ||
                std::any_of(hits.begin(), own, [this](const PointerHit& hit) { return IsCurtain(hit); }))
                continue;
            const SceneObject* top = hits.front().object.Get();
            const SceneObject* taker = ControlAbove(top);
            // The top object is no cover if it is part of this control or belongs to a control
            // around it, and a control that is itself a curtain may be covered.
            if (!IsCurtain(*own) && !IsWithin(top, &control) && !(taker && IsWithin(&control, taker)))
                place.cover = top;
            // The first usable point stands unless a later one is covered, so a cover on any of
            // the five is the one that gets reported.
            if (!found || (place.cover && !found->cover)) found = place;
        }
        return found;
    }

    // Numbers run on.
    Words Read() {
        Words words;
        for (const Label* label : World().FindAll<Label>()) {
            // Text that is faded out entirely by the groups above it counts as not there.
            if (label->Text().empty() || CanvasGroup::Above(label->Object()).alpha == 0) continue;
            std::string text = PlainText(label->Text());
            // "Wave 3" and "Wave 4" both become "Wave ", so a counter that moves between two
            // readings makes no difference.
            std::erase_if(text, [](char c) { return (c >= '0' && c <= '9') || c == '.'; });
            // Paired with its label, so the same text on another label is a new entry.
            words.emplace(label, text);
        }
        return words;
    }
    // Lists the texts of whole that from lacks, one to a line. It is empty when from has them all,
    // whatever else from may hold.
    static std::string Missing(const Words& from, const Words& whole) {
        std::string missing;
        for (const auto& word : whole)
            if (!from.contains(word)) missing += word.second + "\n";
        return missing;
    }
    // Its handlers may also be called by hand, which must bring nothing that the pointer hasn't brought.
    // Answers whether its own words were there.
    bool ExpectItSaysAllItCan(const SceneObject& control) {
        const std::vector<Component*> parts = control.GetAll<Component>();
        // Read while the pointer rests on the control, so this is what hovering has brought by
        // itself.
        const Words seen = Read();
        for (Component* part : parts)
            if (auto* handler = dynamic_cast<PointerEnterHandler*>(part)) handler->OnPointerEnter(nullptr);
        Step();
        EXPECT_EQ(Missing(seen, Read()), "") << "is not said by " << control.Path();
        for (Component* part : parts)
            if (auto* handler = dynamic_cast<PointerExitHandler*>(part)) handler->OnPointerExit(nullptr);
        Step();
        // What disappears with the exit was the control's own. If a tip was in seen and is gone
        // now, the answer is true; words that stay on the screen don't count.
        return !Missing(Read(), seen).empty();
    }

    // Such a control does something else when it is tapped; a finger that rests on it reads it.
    static bool IsPressed(const SceneObject& control) {
        return control.TryGet<Selectable>() || control.TryGet<PointerDownHandler>() ||
               (LevelManager::IsInCombat() && control.TryGet<SkillItemUI>());
    }
    // And the next touch takes it away.
    void ExpectATapTellsTheSame(const SceneObject& control, Vector2 pixel) {
        // Copied now, since the control may be gone after the tap.
        const std::string path = control.Path();
        MoveTo(kAside);
        Run(0.3);
        // Words that stand there without the pointer are left out of the comparison below.
        const Words before = Read();
        MoveTo(Aim::OnScreen(pixel));
        Run(0.3);
        const Words hovered = Read();
        MoveTo(kAside);
        Tap(Aim::OnScreen(pixel));
        Run(0.3);
        const Words tapped = Read();
        // Compares the text alone, because a tap may show the same words on another label.
        for (const auto& word : hovered)
            EXPECT_TRUE(before.contains(word) || IsSaid(tapped, word.second)) << path << ": " << word.second;
        Tap(kNowhere);
        Run(0.3);
        // The mouse has the word again.
        MoveTo(kNowhere);
        MoveTo(kAside);
    }
    static bool IsSaid(const Words& words, const std::string& text) {
        return std::ranges::any_of(words, [&](const auto& word) { return word.second == text; });
    }

    // What stands on the field, lies in the tray or is on offer.
    std::size_t VisitUnits() {
        std::size_t count = 0;
        const std::vector<TooltipTrigger*> units = World().FindAll<TooltipTrigger>();
        // Held as Refs, as units may disappear while the pointer is on its way through the list.
        for (const Ref<TooltipTrigger>& unit : std::vector<Ref<TooltipTrigger>>(units.begin(), units.end())) {
            // Skips units that are gone, and counts none while tooltips can't be shown by
            // hovering.
            if (!unit || !TooltipTrigger::CanShowTooltipByHover()) continue;
            MoveTo(*unit);
            Step(2);
            ++count;
            EXPECT_TRUE(unit->IsTooltipActive()) << unit->Object().Path();
        }
        return count;
    }
};

// One run goes from the title to the settlement, and the phases after the shop build on what the
// earlier ones left, so their order matters.
TEST_P(Pointer, NothingLiesOverAControlAndWhatHasATipShowsIt) {
    StartAtTitle(*this, GetParam());
    VisitAll("title");
    StartInFullCamp(*this, true, 500, GetParam());
    VisitAll("camp");
    if (LongTests())
        for (const char* npcId : {"BlackSmith", "Antiquarian", "AltarRestorer", "BookSpirit", "Mage",
                                  "Illusionist", "AssistantRobot"}) {
            TalkTo(*this, npcId);
            VisitAll(npcId);
            PressKey(key::kEscape);
            Run(0.6);
        }
    OpenTeleporter(*this);
    VisitAll("portal");

    StartAtFirstShop(*this, GetParam());
    for (const char* id : {"S_Fan", "S_Feather", "S_Coal", "S_Thorns", "S_FreezeToken"})
        GrantSkill(*this, id);
    // Puts a unit in the tray and two on the field, so VisitUnits has more to meet than the shop's
    // offers.
    DropIntoTray(*this, "T_AK47");
    BuyOnto(*this, "T_Pistol", FreeSpot());
    BuyOnto(*this, "P_Scope", FreeSpot());
    Run(1);
    VisitAll("shop");
    for (const char* window : {"HandbookButton", "RankingButton", "SettingsButton"}) {
        Click(Find(window));
        // Gives the window time to open before its controls are located on the screen.
        Run(1.5);
        VisitAll(window);
        PressKey(key::kEscape);
        Run(1);
    }
    StartEmptyFight(*this);
    // Until she has said her piece.
    Run(3);
    VisitAll("fight");
    SkipToLoot(*this);
    Run(1);
    VisitAll("chests");
    OpenChest(*this);
    VisitAll("loot");
    TakeCard(*this);
    PlayToState(*this, LevelState::OpenChunk);
    Run(2);
    VisitAll("land");
    LevelManager::Instance()->DebugVictory();
    const SettlementPanel& settlement = Find<SettlementPanel>();
    // Waits for the entrance to begin and then to end. The second wait alone could succeed before
    // the panel has started to move.
    ASSERT_TRUE(RunUntil([&] { return settlement.IsEntering(); }));
    ASSERT_TRUE(RunUntil([&] { return !settlement.IsEntering(); }, 20));
    VisitAll("settlement");
}

// The rows are named by width alone, so the widths must differ, also from the default one. The
// other two are a narrow 4:3 screen and a wide 20:9 one.
INSTANTIATE_TEST_SUITE_P(, Pointer,
                         ::testing::Values(PlayOptions{}, PlayOptions{.width = 960, .height = 720},
                                           PlayOptions{.width = 1600, .height = 720}),
                         [](const auto& row) { return "Width" + std::to_string(row.param.width); });

}  // namespace
}  // namespace game
