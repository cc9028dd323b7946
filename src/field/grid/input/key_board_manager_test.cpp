#include "field/grid/input/key_board_manager.h"

#include "engine/window/key_layout.h"
#include "field/grid/input/input_fixture.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Action = EKeyBoardType;
constexpr EKeySlot kPrimary = EKeySlot::Primary, kSecondary = EKeySlot::Secondary;

struct KeyBoardManagerTest : InputFixture {
    KeyBoardManager& keys = AddKeys();
    std::vector<std::string> changes;
    Subscription heard = KeyBoardManager::OnKeyBindingChanged.Subscribe(
        [this](Action action, EKeySlot slot, std::int32_t code) {
            changes.push_back(KeyBoardManager::GetPreferenceKey(action, slot) + "=" + std::to_string(code));
        });
};

TEST_F(KeyBoardManagerTest, BeginsWithTheDefaultsAndWritesNothing) {
    EXPECT_EQ(keys.GetKeyCode(Action::RotateItemClockwise, kPrimary), key::kMouse1);
    EXPECT_EQ(keys.GetKeyCode(Action::RotateItemClockwise, kSecondary), 'r');
    EXPECT_EQ(keys.GetKeyCode(Action::Start, kPrimary), key::kNone);
    EXPECT_EQ(keys.GetKeyCode(Action::Sell, kPrimary), key::kNone);
    for (int i = 0; i < kKeyBoardTypeCount; ++i)
        EXPECT_FALSE(
            Preferences::Shared().Has(KeyBoardManager::GetPreferenceKey(static_cast<Action>(i), kPrimary)));
}

TEST_F(KeyBoardManagerTest, AChangedKeySurvivesARestart) {
    EXPECT_TRUE(keys.SetKeyBinding(Action::Interact, kPrimary, 'f', false));
    Preferences::Shared().SetInt("KeyBinding_Escape_Primary", 'x');
    Preferences::Shared().Flush();
    ForgetPreferences();

    World next;
    auto& reborn = next.Create("Keys").Add<KeyBoardManager>();
    reborn.LoadAllKeyBindings();
    EXPECT_EQ(reborn.GetKeyCode(Action::Interact, kPrimary), 'f');
    // Fixed keys are never read back.
    EXPECT_EQ(reborn.GetKeyCode(Action::Escape, kPrimary), key::kEscape);
}

// A French player of the days when keys went by what they print.
struct KeysStoredByWhatTheyPrint : KeyBoardManagerTest {
    void Store(std::initializer_list<std::pair<const char*, std::int32_t>> stored) {
        for (const auto& [name, code] : stored)
            Preferences::Shared().SetInt(Format("KeyBinding_{0}", name), code);
        KeyLayout::Shared().Set(
            {{'w', 'z'}, {'z', 'w'}, {'a', 'q'}, {'q', 'a'}, {'m', ','}, {';', 'm'}, {'6', '-'}, {'-', ')'}});
        keys.LoadAllKeyBindings();
        // Only once.
        keys.LoadAllKeyBindings();
    }
    std::int32_t Key(Action action) { return keys.GetKeyCode(action, kPrimary); }
};

TEST_F(KeysStoredByWhatTheyPrint, StayTheOnesThatWerePressed) {
    Store({{"Up_Primary", 'z'},
           {"Left_Primary", 'q'},
           {"DragonSkill_Primary", 'a'},
           {"Sell_Primary", 'm'},
           {"Refresh_Primary", '-'}});
    EXPECT_EQ(Key(Action::Up), 'w');
    EXPECT_EQ(Key(Action::Left), 'a');
    EXPECT_EQ(Key(Action::DragonSkill), 'q');
    EXPECT_EQ(Key(Action::Sell), ';');
    EXPECT_EQ(Key(Action::Refresh), '6');
    EXPECT_EQ(Key(Action::Down), 's');
    // What is stored from now on goes by the place.
    keys.SetKeyBinding(Action::Sell, kPrimary, 'z', false);
    keys.LoadAllKeyBindings();
    EXPECT_EQ(Key(Action::Sell), 'z');
}

TEST_F(KeysStoredByWhatTheyPrint, LeaveTheOthersWhereTheyWereIfTheyLieInTheWay) {
    Store({{"Sell_Primary", 'z'}});
    EXPECT_EQ(Key(Action::Sell), 'w');
    EXPECT_EQ(Key(Action::Up), 'z');
    EXPECT_EQ(Key(Action::Left), 'q');
}

TEST_F(KeyBoardManagerTest, AKeyOnceGivenToDraggingGoesBackToWhoLostIt) {
    keys.SetKeyBinding(Action::Drag, kSecondary, 'w', true);
    ASSERT_EQ(keys.GetKeyCode(Action::Up, kPrimary), key::kNone);
    keys.LoadAllKeyBindings();
    EXPECT_EQ(keys.GetKeyCode(Action::Up, kPrimary), 'w');
    EXPECT_EQ(keys.GetKeyCode(Action::Drag, kSecondary), key::kNone);
}

TEST_F(KeyBoardManagerTest, TakesAKeyFromAnotherActionOnlyWhenToldTo) {
    EXPECT_FALSE(keys.SetKeyBinding(Action::ActiveSkill, kPrimary, 'w', false));
    EXPECT_TRUE(changes.empty());
    EXPECT_TRUE(keys.SetKeyBinding(Action::ActiveSkill, kPrimary, 'w', true));
    EXPECT_THAT(changes,
                testing::ElementsAre("KeyBinding_Up_Primary=0", "KeyBinding_ActiveSkill_Primary=119"));
    EXPECT_EQ(Preferences::Shared().GetInt("KeyBinding_Up_Primary", -1), 0);
    // The other slot still works.
    SetKey(key::kUp, true);
    Step();
    EXPECT_TRUE(keys.GetKeyDown(Action::Up));

    for (const Action fixed : {Action::Escape, Action::TooltipToggle, Action::HoverCombineRecipe})
        EXPECT_FALSE(keys.SetKeyBinding(fixed, kPrimary, 'p', true));
    EXPECT_FALSE(keys.SetKeyBinding(Action::Sell, kPrimary, key::kLeftControl, true));
    // No key is never in anybody's way.
    EXPECT_TRUE(keys.SetKeyBinding(Action::Sell, kPrimary, key::kNone, false));
}

TEST_F(KeyBoardManagerTest, ResettingTellsOfEverySlot) {
    keys.SetKeyBinding(Action::DragonSkill, kPrimary, 'z', false);
    changes.clear();
    keys.ResetAllKeyBindings();
    EXPECT_EQ(std::ssize(changes), 2 * kKeyBoardTypeCount);
    EXPECT_EQ(keys.GetKeyCode(Action::DragonSkill, kPrimary), 'q');
}

TEST_F(KeyBoardManagerTest, ALockedGateSilencesAllButTheKeysForOpenWindows) {
    for (int i = 0; i < kKeyBoardTypeCount; ++i)
        if (const std::int32_t code = keys.GetKeyCode(static_cast<Action>(i), kPrimary)) SetKey(code, true);
    Step();
    GameplayInputGate::LockAll(this);
    for (int i = 0; i < kKeyBoardTypeCount; ++i) {
        const auto action = static_cast<Action>(i);
        const bool staysOpen = action == Action::HandBook || KeyBoardManager::IsFixedSystemKey(action);
        EXPECT_EQ(keys.GetKeyDown(action), staysOpen) << i;
        EXPECT_EQ(keys.GetKey(action), staysOpen) << i;
    }
    GameplayInputGate::UnlockAll(this);
    EXPECT_TRUE(keys.GetKeyDown(Action::ActiveSkill));
}

TEST_F(KeyBoardManagerTest, ListsWhatCanBeBoundAndNamesIt) {
    EXPECT_EQ(KeyBoardData::AvailableKeyCodes.size(), 104u);
    EXPECT_EQ(KeyBoardData::KeyCodeDisplayNames.size(), 63u);
    EXPECT_THAT(KeyBoardData::AvailableKeyCodes, testing::Not(testing::Contains(key::kLeftControl)));
    const std::pair<std::int32_t, const char*> kNames[]{{key::kNone, ""},
                                                        {'a', "<b>A</b>"},
                                                        {key::kLeftControl, "<b>Ctrl</b>"},
                                                        {'7', "<b>7</b>"},
                                                        {'\\', "<b>\\</b>"},
                                                        {key::kKeypad0 + 7, "<b>Numpad 7</b>"},
                                                        {key::kF12, "<b>F12</b>"},
                                                        {key::kMouse2, "<b>Mouse2</b>"},
                                                        {9999, "<b>9999</b>"},
                                                        {key::kUp, "<b><size=140%>▲</size></b>"}};
    for (const auto& [code, name] : kNames) EXPECT_EQ(KeyBoardData::GetKeyDisplayName(code), name);
}

}  // namespace
}  // namespace game
