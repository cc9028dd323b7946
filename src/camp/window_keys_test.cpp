// Enter and Space do what the open window shows, whatever was clicked before. No window is asked how it
// works: what a player gets is compared with what he saw when the key went down.

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/area_trigger.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/base/format.h"
#include "engine/base/text.h"
#include "engine/bodies/collider.h"
#include "engine/language/language.h"
#include "engine/registry/type_info.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/slider.h"
#include "engine/ui/widgets/toggle.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_panel.h"
#include "meta/item_unlocker_panel.h"
#include "meta/modal_window.h"
#include "meta/skin_selection_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "meta/unlocks/unlock_window.h"
#include "meta/unlocks/weapon_skill_unlocker_panel.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/custom_difficulty_selection_panel.h"
#include "run/setup/pure_mode_selection_view.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "skills/loot/fate_choice_selection_panel.h"
#include "skills/skill_manager.h"
#include "testing/camp_goods.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_windows.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/settlement/ranking_panel.h"
#include "ui/settlement/settlement_panel.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace game {
namespace {

// Opens windows of the camp as a player would, clicks on what they show, and then presses keys.
// Windows() has a row for each one tried, with a way to open it and a way to read its offer;
// Open() checks that it really stands there; Press() compares the offer read before the key with
// the goods and runs that came of it. CloseAll() brings the camp back in between, and no window
// may be opened before that.
class WindowKeys : public PlayFixture {
protected:
    struct Window {
        const char* name;
        std::function<void()> open;
        // What its key would get the player, by the look of it. A window that sells nothing answers with all
        // that it shows.
        std::function<std::string()> shown;
    };
    // Press() finds no fault with a key that gets nothing. With too few crystals a wrong purchase
    // would be refused and go unnoticed.
    static constexpr std::int32_t kCrystals = 100'000;
    static constexpr int kLongList = 7;

    // ---- reading the screen
    static std::string TextsBelow(const SceneObject& root) {
        // Toggles and sliders are read as well, since a key could change one without touching a
        // label.
        std::string texts;
        for (const Label* label : root.GetAllBelow<Label>()) texts += label->Text() + "\n";
        for (const Toggle* toggle : root.GetAllBelow<Toggle>()) texts += toggle->IsOn() ? "on " : "off ";
        for (const Slider* slider : root.GetAllBelow<Slider>()) texts += ToText(slider->Value()) + " ";
        return texts;
    }
    template <class Panel>
    std::function<std::string()> LooksOf() const {
        // Looks for the panel each time it is called, not when the row is made, as the window is
        // opened after that. Without a panel the answer is empty.
        return [this] {
            const Panel* window = World().template FindFirst<Panel>(true);
            return window ? TextsBelow(window->Object()) : "";
        };
    }
    std::string ShownOffer() const {
        const auto* window = World().FindFirst<UnlockWindow>();
        return window ? window->SelectedId() : "";
    }
    std::string ShownSkin() const {
        // The skin is told by the picture in the wardrobe's entry, not by what the panel says it
        // has selected: the picture is what the player sees. If two skins shared one, the earlier
        // would be named.
        const auto& wardrobe = Find<SkinSelectionPanel>();
        for (const SkinDefinition& skin : SkinSelectionCatalog::Load()->definitions)
            if (wardrobe.IsOpen() && skin.previewSprite == wardrobe.entry->iconImage->Sprite())
                return skin.id;
        return "";
    }
    std::string ShownRun() const {
        if (!TryFind("SceneCards")) return "";
        std::string run;
        // The lands come before the modes, because NoteRun() writes them in this order. An option
        // is named once for each active mark it has, and the answer begins like "Scene,
        // ModeButton2, ".
        for (const char* list : {"SceneCards", "Right/Mode"}) {
            const SceneObject& options = Find(list);
            for (int i = 0; i < options.ChildCount(); ++i)
                for (const char* mark : {"SelectionMark", "Tick"})
                    if (const SceneObject* found = options.Child(i).FindChild(mark);
                        found && found->IsActive())
                        run += options.Child(i).Name() + ", ";
        }
        // The text of the tier is cut at its first line, so "Difficulty 3" remains of a text that
        // goes on below. Where there is no such text the difficulty is a custom one, hence the
        // fixed words, the same as in NoteRun().
        const SceneObject* tier = TryFind("DifficultyText");
        const std::string difficulty = tier ? tier->Get<Label>().Text() : "Custom difficulty";
        run += difficulty.substr(0, difficulty.find('\n')) + ".";
        if (const auto* picks = World().FindFirst<PureModeSelectionView>()) run += picks->CountText->Text();
        // The rules of a custom difficulty come last, since NoteRun() writes nothing of them. What
        // it writes is then the beginning of this text, which is enough for Press().
        const auto* rules = World().FindFirst<CustomDifficultySelectionPanel>();
        return rules ? run + TextsBelow(rules->Object()) : run;
    }

    // ---- what the player has got
    // In the words of ShownRun.
    void NoteRun(const TeleportPanel::TeleportSelectionResult& run) {
        // Each mode that the window can hand out needs its row here: the result of the search
        // below is used without asking whether anything was found.
        constexpr std::pair<EGameMode, int> kButtons[] = {{EGameMode::Standard, 1},
                                                          {EGameMode::NoConnector, 2},
                                                          {EGameMode::Survivor, 3},
                                                          {EGameMode::Pure, 4}};
        const DifficultySelectionState& difficulty = run.DifficultySelectionState;
        const std::int32_t tier = difficulty.SelectedLinearTierIndex;
        const std::string name = difficulty.Mode == DifficultyMode::Custom ? "Custom difficulty"
                                 : tier == 0                               ? "Normal"
                                                                           : Format("Difficulty {0}", tier);
        const auto* button = std::ranges::find(kButtons, run.GameMode, &std::pair<EGameMode, int>::first);
        runs_.push_back(Format("{0}, ModeButton{1}, {2}.", run.SceneId, button->second, name));
        // A pure run with seven items ends in "Normal.Picked: 7/12", as ShownRun() puts the count
        // right behind the full stop too.
        if (run.GameMode == EGameMode::Pure)
            runs_.back() +=
                Format("Picked: {0}/12", GameBlackBoard::Instance()->GetPureModeSelectedItemIds().size());
    }

    // ---- opening
    void OpenTeleporterWindow() {
        TeleportPanel::ShowPanel(nullptr, [this](const auto& run) { NoteRun(run); });
        Run(0.5);
    }
    void OfferFacility() {
        // Takes back the unlocking of the cook's facility and saves that before the talk, so the
        // row can be opened again after a key has bought it. The cook must have been rescued
        // already, as the record is used unchecked.
        InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
        progress.TryGetRescueRecord("Cook")->CampFunctionUnlocked = false;
        InRunEventPersistence::SavePermanentState(progress, true, true);
        TalkTo(*this, "Cook");
    }
    std::vector<Window> Windows() {
        const auto offer = [this] { return ShownOffer(); };
        const auto talk = [this](const char* npc) { return [this, npc] { TalkTo(*this, npc); }; };
        return {
            {"upgrades", talk("AssistantRobot"), offer},
            {"tokens", talk("Antiquarian"), offer},
            {"weapons", talk("BlackSmith"), offer},
            {"bonds", talk("Mage"), offer},
            {"lands", talk("AltarRestorer"), offer},
            {"items", [this] { Use(*this, Find<OpenItemUnlocker>()); }, offer},
            {"weapon skills", [this] { Use(*this, Find<CampWeaponSkillBox>()); }, offer},
            {"wardrobe", talk("Illusionist"), [this] { return ShownSkin(); }},
            {"facility", [this] { OfferFacility(); },
             [this] {
                 // These words and the name that CampGoods gives to the facility must begin alike,
                 // one being the start of the other, or Press() takes a right purchase for a wrong
                 // one.
                 const auto* offer = World().FindFirst<CampNpcFunctionUnlockPanel>();
                 return offer && offer->IsOpen() ? "Cook's facility" : "";
             }},
            {"teleporter", [this] { OpenTeleporterWindow(); }, [this] { return ShownRun(); }},
            {"custom difficulty",
             [this] {
                 // The window opens with the saved preference. Setting it to the first tier makes
                 // one step back lead to the last, whatever an earlier row or press has chosen.
                 TeleportPanel::SaveDifficultyPreference(0, 0);
                 OpenTeleporterWindow();
                 // Before the first one stands the last.
                 Click(Find("DifficultyPrevButton"));
                 Run(0.3);
                 Click(Find("CustomDifficultyButton"));
                 Run(0.5);
             },
             [this] { return ShownRun(); }},
            {"items of a pure run",
             [this] {
                 const std::vector<std::string> picks{"T_Pistol",         "T_AK47",       "T_Revolver",
                                                      "T_ChargeGun",      "P_EnergyCell", "P_VortexVane",
                                                      "P_AlloyArmorPlate"};
                 SaveManager::Instance()->SavePureModeItemPreferences(picks);
                 OpenTeleporterWindow();
                 Click(Find("ModeButton4"));
                 PressKey(key::kReturn);
                 Run(1);
             },
             [this] { return ShownRun(); }},
            {"achievements",
             [this] {
                 PressKey(key::kF1);
                 Run(0.5);
             },
             LooksOf<AchievementPanel>()},
            {"handbook",
             [this] {
                 PressKey(key::kTab);
                 Run(2);
             },
             LooksOf<HandBookPanel>()},
            {"settings",
             [this] {
                 PressKey(key::kEscape);
                 Run(0.5);
             },
             LooksOf<SettingPanel>()},
        };
    }

    // ---- clicking
    bool IsReachedByClick(const Component& control) const {
        // What can't be used doesn't count. Otherwise the topmost thing under the pointer decides:
        // a hit on a button's label climbs to the nearest parent that takes clicks, the button. If
        // something else lies over it, the climb ends elsewhere and the answer is no.
        if (const auto* widget = control.TryGet<Selectable>(); widget && !widget->CanBeUsed()) return false;
        std::vector<PointerHit> hits;
        World().Module<PointerEvents>().CollectHits(Aim(control).Pixel(World()), hits);
        const SceneObject* under = hits.empty() ? nullptr : hits.front().object.Get();
        while (under && !under->TryGet<PointerClickHandler>()) under = under->Parent();
        return under == &control.Object();
    }
    // All that a click would reach now. Of a long list the first two entries stand for the others.
    std::vector<Component*> Controls() const {
        std::vector<Component*> controls;
        std::map<const SceneObject*, int> entries;
        for (auto* handler : World().FindAll<PointerClickHandler>()) {
            // An object may have several handlers for clicks. It is compared with the last one
            // kept, which leaves out doubles as long as the handlers of one object come one after
            // the other.
            auto* control = dynamic_cast<Component*>(handler);
            const bool isNew = controls.empty() || &controls.back()->Object() != &control->Object();
            if (!isNew || !IsReachedByClick(*control)) continue;
            ++entries[control->Object().Parent()];
            controls.push_back(control);
        }
        std::erase_if(controls, [&](const Component* control) {
            return entries[control->Object().Parent()] > kLongList &&
                   entries[control->Object().Parent()]-- > 2;
        });
        return controls;
    }
    Component* TryFindControl(const std::string& path) const {
        // Searches by path at each call, because a list may be built anew after a purchase and its
        // old entries be gone. Of several controls with the same path the first that can be
        // reached is taken.
        for (auto* handler : World().FindAll<PointerClickHandler>())
            if (auto* control = dynamic_cast<Component*>(handler);
                control->Object().Path() == path && IsReachedByClick(*control))
                return control;
        return nullptr;
    }
    // Windows hold the player up in one of two ways, by locking the input or by pausing time. If
    // either is so, something counts as open.
    bool IsFree() const { return !GameplayInputGate::IsLocked() && !Find<TimeManager>().IsPaused(); }
    void Open(const Window& window) {
        // A ground that is already there would pass for that of the new window, and the checks
        // below would look at the wrong one.
        if (const SceneObject* ground = TryFindWindowGround(*this))
            ThrowInvalidOperation(
                Format("'{0}' is there before anybody opens its window. Does an OnCreate of its own call "
                       "ModalWindow's?",
                       ground->Path()));
        window.open();
        Run(0.5);
        if (IsFree()) ThrowInvalidOperation(Format("The window '{0}' doesn't open.", window.name));
        SceneObject* ground = TryFindWindowGround(*this);
        if (!ground)
            ThrowInvalidOperation(Format("Nothing takes the clicks beside the window '{0}'.", window.name));
        const SceneObject& root = ground->Root();
        const auto& canvas = root.Get<Canvas>();
        EXPECT_TRUE(canvas.Mode() != CanvasMode::Camera || canvas.EventCamera())
            << "Camp.json gives the Canvas of " << root.Name() << " no camera, so it covers the pointer.";
        NoteKinds<ModalWindow>();
        NoteKinds<UnlockWindow>();
        ExpectATitle();
        // It may still grow, so the size of its letters says nothing.
        EXPECT_EQ(DescribeTextFaults(root), "");
        // Text may stick out by less than half the size of its letters: with letters of 24 in a
        // place 30 high, anything below 42 will do, 42 itself will not. Labels without a rectangle
        // or without words are passed over.
        for (Label* label : World().FindAll<Label>())
            if (const RectTransform* place = label->Transform().TryRect(); place && !label->Text().empty())
                EXPECT_LT(label->DrawnSize().y, place->Size().y + label->Size() / 2)
                    << label->Object().Path() << " has no room for: " << label->Text();
    }
    // The kit's own word on a window means that its template gives it none.
    void ExpectATitle() const {
        const SceneObject* kit = Load<SceneObject>("Prefabs/UI/Kit/Window")->FindChild("Title");
        for (const Label* label : World().FindAll<Label>())
            EXPECT_NE(label->Text(), kit->Get<Label>().Text()) << label->Object().Path();
    }
    template <class Family>
    void NoteKinds() {
        // Family is a base class, so typeid on the object gives the kind that was really opened.
        for (const Family* window : World().template FindAll<Family>())
            if (window->IsOpen()) opened_.insert(&TypeInfo::Get(typeid(*window)));
    }
    template <class Family>
    void ExpectToHaveOpenedAll() const {
        // Goes by the registry of types, not by Windows(): a new kind of window fails here until
        // it gets a row. The comparison is by address, so the registry must have one entry for
        // each type.
        for (const TypeInfo* kind : TypeInfo::All())
            if (!kind->IsAbstract() && kind->IsA<Family>())
                EXPECT_TRUE(opened_.contains(kind)) << "Windows() has no row for a " << kind->Name();
    }
    void CloseAll() {
        // Escape in a free camp opens the settings, so the key is pressed only while something is
        // open. Up to three presses allow for windows that stand on one another.
        for (int tries = 0; tries < 3 && !IsFree(); ++tries) {
            PressKey(key::kEscape);
            Settle();
        }
        // Whoever has been paid may have to thank first.
        ASSERT_TRUE(RunUntil([&] { return IsFree(); }, 30));
    }
    void Settle() {
        Run(0.4);
        // The forge is used without asking whether it was found, so this is for tests in the camp,
        // not for those in a run.
        const auto* forge = World().FindFirst<CampWeaponUnlockPresentation>();
        ASSERT_TRUE(RunUntil([&] { return !forge->IsPlaying(); }, 30));
    }

    void Press(const Window& window, std::int32_t key) {
        const std::string shown = window.shown();
        const std::vector<std::string> before = CampGoods::OfProfile().had;
        const std::int32_t crystals = CurrencyManager::Instance()->Currency();
        const bool wasFree = IsFree();
        PressKey(key);
        Settle();
        std::vector<std::string> got;
        // Goods count as gained only if they weren't there before. The runs are cleared once they
        // are copied, so each press answers for its own.
        for (const std::string& good : CampGoods::OfProfile().had)
            if (std::ranges::count(before, good) == 0) got.push_back(good);
        got.insert(got.end(), runs_.begin(), runs_.end());
        runs_.clear();
        std::string fault;
        // A key that gets nothing must also cost nothing, leave the window as it was and open no
        // other. Escape may change the look or open the settings. Text that is merely added at the
        // end is no change.
        if (got.empty()) {
            if (CurrencyManager::Instance()->Currency() != crystals) fault = "crystals are gone";
            if (key != key::kEscape && !window.shown().starts_with(shown))
                fault = "it now shows " + Difference(shown, window.shown());
            if (wasFree && !IsFree() && key != key::kEscape) fault = "a window opened";
        } else if (key == key::kEscape || shown.empty() || got.size() > 1 ||
                   (!got.front().starts_with(shown) && !shown.starts_with(got.front()))) {
            // Something was gained wrongly: by Escape, without an offer, more than one thing at
            // once, or not what was shown. Either text may be the beginning of the other, as when
            // "Custom difficulty." is followed by its rules in the offer.
            for (const std::string& good : got) fault += good + " is begun or bought";
        }
        if (!fault.empty())
            ADD_FAILURE() << KeyName(key) << " with '" << shown.substr(0, 60) << "' on show: " << fault;
    }

    static std::string Difference(std::string_view before, std::string_view after) {
        // From "Price 5" and "Price 7" this leaves "7": the later text from the first difference
        // on, cut after 60 characters.
        const auto at = std::ranges::mismatch(before, after).in2 - after.begin();
        return std::string(after.substr(static_cast<std::size_t>(at), 60));
    }

    std::vector<std::string> runs_;
    std::set<const TypeInfo*> opened_;
};

TEST_F(WindowKeys, DoWhatIsShownWhateverWasClickedBefore) {
    StartInFullCamp(*this, true, kCrystals);
    ASSERT_TRUE(SaveManager::Instance()->SetTeleportUnlocksForDebug(1, 1) &&
                SaveManager::Instance()->SetDifficultyUnlockForDebug(16, true));
    for (const Window& window : Windows()) {
        SCOPED_TRACE(window.name);
        // The handbook fills its page frame by frame, and needs all of them.
        std::optional<UnwatchedTime> wait;
        if (window.name != std::string_view("handbook")) wait.emplace(*this);
        Open(window);
        std::vector<std::string> paths;
        for (const Component* control : Controls())
            if (const std::string path = control->Object().Path(); std::ranges::count(paths, path) == 0)
                paths.push_back(path);
        EXPECT_FALSE(paths.empty());
        for (const std::string& path : paths) {
            if (IsFree()) Open(window);
            const Component* control = TryFindControl(path);
            // The list has moved on with what was bought.
            if (!control) continue;
            SCOPED_TRACE("after a click on " + path);
            Click(*control);
            Settle();
            Run(0.6);
            // Enter and Space come twice, on the window and after Escape. Once that has closed it
            // there is no offer left, so the second pair must get nothing, even from the control
            // that was clicked. If the click had already closed the window, Escape opens the
            // settings, and the pair is tried on them.
            for (const std::int32_t key :
                 {key::kReturn, key::kSpace, key::kEscape, key::kReturn, key::kSpace})
                Press(window, key);
            CloseAll();
        }
        CloseAll();
    }
    ExpectToHaveOpenedAll<ModalWindow>();
    ExpectToHaveOpenedAll<UnlockWindow>();
}

// A press counts where it was let go: neither on a window that Escape has closed meanwhile, nor on one that
// is still shrinking.
TEST_F(WindowKeys, AWindowThatIsClosingTakesNoPressAndLeavesNoHint) {
    StartInFullCamp(*this, true, kCrystals);
    ASSERT_TRUE(SaveManager::Instance()->SetTeleportUnlocksForDebug(1, 1) &&
                SaveManager::Instance()->SetDifficultyUnlockForDebug(16, true));
    for (const Window& window : Windows()) {
        SCOPED_TRACE(window.name);
        Open(window);
        std::vector<std::string> paths;
        for (const Component* control : Controls())
            if (const auto* button = control->TryGet<Button>()) paths.push_back(button->Object().Path());
        for (const std::string& path : paths)
            for (const bool isHeld : {true, false}) {
                if (IsFree()) Open(window);
                const SceneObject* button = TryFind(path);
                if (!button) continue;
                SCOPED_TRACE(path + (isHeld ? " is held" : " is clicked"));
                const std::vector<std::string> before = CampGoods::OfProfile().had;
                MoveTo(*button);
                // Each button is tried in two ways: pressed before Escape and let go on the
                // closing window, or clicked in full two frames after Escape.
                if (isHeld) HoldKey(key::kMouse0);
                PressKey(key::kEscape);
                Step(2);
                if (!isHeld && button->IsActive()) Click(*button);
                ReleaseKey(key::kMouse0);
                // The pointer leaves for the corner, so a hint that is still there afterwards is
                // one that was left behind.
                MoveTo(Aim::OnScreen({1, 1}));
                Run(0.8);
                EXPECT_EQ(CampGoods::OfProfile().had, before);
                const auto* hint = World().FindFirst<HoverInfoBubblePanel>();
                EXPECT_FALSE(hint && hint->body->IsActive());
                CloseAll();
            }
    }
}

// The dark ground round a window closes it only when it is pressed and let go there.
// Who opened it by a double click, or clicked on while it came, sees it grow under his pointer.
TEST_F(WindowKeys, AClickWhileAWindowGrowsDoesNotCloseIt) {
    StartInFullCamp(*this, true, kCrystals);
    // Presses and lets go without moving, right after the opening. The 0.6 seconds let the window
    // finish growing, or closing if the click was wrongly taken for one on the ground.
    const auto clickAtOnce = [&](const std::string& name) {
        SCOPED_TRACE(name);
        HoldKey(key::kMouse0);
        ReleaseKey(key::kMouse0);
        Run(0.6);
        EXPECT_FALSE(IsFree());
        CloseAll();
    };
    MoveTo(Aim::OnScreen({640, 360}));
    for (ItemUnlockerPanel* window : World().FindAll<ItemUnlockerPanel>(true)) {
        window->Open();
        ASSERT_TRUE(window->IsOpen());
        clickAtOnce(window->Name());
    }
    Find<SkinSelectionPanel>().Open();
    clickAtOnce("wardrobe");
    for (const std::int32_t key : {key::kF1, key::kTab, key::kEscape}) {
        // The window must come as the key goes down, not when it is let go, as the click follows
        // while the key is still held.
        HoldKey(key);
        EXPECT_FALSE(IsFree());
        clickAtOnce(KeyName(key));
        ReleaseKey(key);
    }
}

TEST_F(WindowKeys, ADragBetweenAWindowAndItsGroundClosesNothing) {
    StartInFullCamp(*this, true, kCrystals);
    ASSERT_TRUE(SaveManager::Instance()->SetTeleportUnlocksForDebug(1, 1) &&
                SaveManager::Instance()->SetDifficultyUnlockForDebug(16, true));
    const Vector2 ground{20, 400};
    const auto hitAt = [this](Vector2 pixel) {
        std::vector<PointerHit> hits;
        World().Module<PointerEvents>().CollectHits(pixel, hits);
        return hits.front().object;
    };
    for (const Window& window : Windows()) {
        SCOPED_TRACE(window.name);
        Open(window);
        Run(1);
        const std::string shown = window.shown();
        // Seven points on one height, from x 160 to x 1120, each tried in both directions. Where
        // the ground itself is hit there is no border to cross, and the point is skipped.
        for (int column = 1; column < 8; ++column)
            for (const bool isInward : {true, false}) {
                const Vector2 inside{160 * static_cast<float>(column), 118};
                if (hitAt(inside) == hitAt(ground)) continue;
                MoveTo(Aim::OnScreen(isInward ? ground : inside));
                HoldKey(key::kMouse0);
                MoveTo(Aim::OnScreen(isInward ? inside : ground));
                ReleaseKey(key::kMouse0);
                MoveTo(Aim::OnScreen({1, 1}));
                Run(0.3);
                ASSERT_FALSE(IsFree()) << column;
                ASSERT_EQ(window.shown(), shown) << column;
            }
        CloseAll();
    }
}

TEST_F(WindowKeys, AnOpenWindowFollowsTheLanguage) {
    StartInFullCamp(*this, true, kCrystals);
    ASSERT_TRUE(SaveManager::Instance()->SetTeleportUnlocksForDebug(1, 1) &&
                SaveManager::Instance()->SetDifficultyUnlockForDebug(16, true));
    Language& language = Language::Shared();
    for (const Window& window : Windows()) {
        SCOPED_TRACE(window.name);
        Open(window);
        // The language is shared beyond this window, so it must be set back before the next one is
        // opened, and for the tests that follow.
        const Locale* before = language.Selected();
        for (const Locale& locale : language.Locales())
            if (locale.code == "zh-Hans") language.Select(&locale);
        Run(0.5);
        EXPECT_EQ(DescribeTextFaults(*this), "");
        language.Select(before);
        Run(0.5);
        CloseAll();
    }
}

// Also those that have no row above.
TEST_F(WindowKeys, EscapeClosesWhateverOpensInTheCamp) {
    StartInFullCamp(*this, true, kCrystals);
    const UnwatchedTime wait(*this);
    int windows = 0;
    for (const InteractionSpot* spot : World().FindAll<InteractionSpot>()) {
        const auto* area = spot->TryGet<Collider>();
        if (!area || !area->IsTrigger()) continue;
        Use(*this, *spot);
        // Some speak first.
        (void)RunUntil([&] { return TryFindWindowGround(*this) != nullptr; }, 20);
        Run(1);
        // A spot that opens no window adds nothing. The count at the end sees to it that the test
        // doesn't pass without windows.
        windows += TryCloseByEscape(*this);
        CloseAll();
    }
    for (const Component* control : Controls()) {
        Click(*control);
        Run(1);
        windows += TryCloseByEscape(*this);
    }
    EXPECT_GT(windows, 10);
}

// In a run no window has a key of its own but those that close it. So whatever was clicked, Enter and Space
// leave all that the screen says, and all that the player has.
class RunWindowKeys : public WindowKeys {
protected:
    using Situation = std::map<std::string, std::string>;

    // The answer has a text for each path on the screen, so a difference can be named by its
    // place. Objects with the same path add their texts together.
    Situation Look() const {
        Situation seen;
        const auto add = [&](const Component& part, const std::string& text) {
            // Those who speak don't wait for the player.
            if (const std::string path = part.Object().Path(); !path.starts_with("Dialogue/"))
                seen[path] += text + " ";
        };
        for (const Label* label : World().FindAll<Label>()) add(*label, label->Text());
        for (const Toggle* toggle : World().FindAll<Toggle>()) add(*toggle, toggle->IsOn() ? "on" : "off");
        for (const Slider* slider : World().FindAll<Slider>()) add(*slider, ToText(slider->Value()));
        // What the screen may not say is kept under a place of its own: a key that spends coins,
        // takes a skill or moves the run on is found out even if no label changes.
        seen["the run"] = Format("{0} coins, {1} skills, {2}, {3}", Find<CoinManager>().Coin(),
                                 Find<SkillManager>().GetSkillCount(),
                                 EnumName(LevelManager::CurrentState().value_or(LevelState::Standby)),
                                 Find<TimeManager>().IsPaused()  ? "paused"
                                 : GameplayInputGate::IsLocked() ? "locked"
                                                                 : "free");
        for (const Ref<ShopSlot>& slot : Find<ShopController>().Slots())
            seen["the run"] += slot->ShopItem() ? ", " + slot->ShopItem()->ID() : "";
        return seen;
    }
    // Coins fly, and a new phase comes by and by.
    Situation LookWhenStill() {
        Situation seen = Look();
        for (int tries = 0; tries < 20; ++tries) {
            Run(1.5);
            // The exchange stores the new look and hands back the old one, so two looks 1.5
            // seconds apart are compared. After 20 tries, 30 seconds, the last look is taken even
            // if things still move.
            if (std::exchange(seen, Look()) == seen) break;
        }
        return seen;
    }
    bool IsLeaving() const {
        // Between two scenes the things on the screen can't be relied on, so this is asked before
        // controls are looked for.
        return !LevelManager::TryGetExisting() || TransitionManager::Instance()->IsTransition() ||
               SaveManager::Instance()->IsReloadingScene();
    }

    void Open(const std::string& window) {
        // Starts over each time, so that no earlier click has a hand in it. The name must be one
        // of those below; any other leaves the shop free and fails at the end.
        StartAtFirstShop(*this);
        if (window == "settings") PressKey(key::kEscape);
        if (window == "handbook") PressKey(key::kTab);
        if (window == "ranking") Find<RankingPanel>().ShowRanking(true);
        if (window == "cards") {
            // The second active skill is asked about.
            GrantSkill(*this, "S_Coal");
            SkipToLoot(*this);
            OpenChest(*this);
        }
        if (window == "enemies' card") {
            StartFight(*this);
            WinFight(*this);
            PlayToState(*this, LevelState::EnemyEnhance);
        }
        if (window == "dice question")
            FateChoiceSelectionPanel::ShowConfirmation(&SkillRecord("S_Coal"), 1, [](bool) {});
        if (window == "settlement") {
            Find<LevelManager>().Defeat();
            // It isn't entering before it begins either, so the start is waited for first; the
            // second wait alone could end at once.
            ASSERT_TRUE(RunUntil([&] { return Find<SettlementPanel>().IsEntering(); }));
            ASSERT_TRUE(RunUntil([&] { return !Find<SettlementPanel>().IsEntering(); }, 20));
        }
        LookWhenStill();
        ASSERT_FALSE(IsFree());
    }
};

TEST_F(RunWindowKeys, EscapeClosesWhateverOpensInTheShop) {
    StartAtFirstShop(*this);
    std::vector<std::string> paths;
    for (const Component* control : Controls()) paths.push_back(control->Object().Path());
    int windows = 0;
    for (const std::string& path : paths) {
        // If a click has led out of the shop, the shop is set up again, and the paths taken from
        // the first one are sought in it.
        if (LevelManager::CurrentState() != LevelState::Shop) StartAtFirstShop(*this);
        const Component* control = TryFindControl(path);
        if (!control) continue;
        Click(*control);
        Run(1);
        windows += TryCloseByEscape(*this);
    }
    EXPECT_GT(windows, 1);
}

TEST_F(RunWindowKeys, PressNothingThatWasClicked) {
    const UnwatchedTime wait(*this);
    for (const char* window :
         {"settings", "handbook", "ranking", "cards", "enemies' card", "dice question", "settlement"}) {
        SCOPED_TRACE(window);
        Open(window);
        std::vector<std::string> paths;
        for (const Component* control : Controls()) paths.push_back(control->Object().Path());
        EXPECT_GT(paths.size(), 1u);
        for (const std::string& path : paths) {
            Component* control = IsLeaving() ? nullptr : TryFindControl(path);
            if (!control) {
                Open(window);
                control = TryFindControl(path);
            }
            // Other cards are offered.
            if (!control) continue;
            SCOPED_TRACE("after a click on " + path);
            Click(*control);
            Run(0.3);
            if (IsLeaving()) continue;
            // The effects of the click must be over, or they would be laid at the door of the
            // keys.
            Situation before = LookWhenStill();
            for (const std::int32_t key : {key::kReturn, key::kSpace}) {
                PressKey(key);
                Run(0.5);
                ASSERT_FALSE(IsLeaving()) << KeyName(key);
                const Situation after = Look();
                // A place that is new is compared with an empty text, and so is reported as well.
                for (const auto& [place, text] : after)
                    if (before[place] != text)
                        ADD_FAILURE()
                            << KeyName(key) << " makes " << text << "of " << before[place] << "at " << place;
                // Space is measured against what Enter has left, so one change isn't reported
                // twice.
                before = after;
            }
        }
    }
}

}  // namespace
}  // namespace game
