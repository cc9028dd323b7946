/*
 * Plays the game and reads the speech bubbles to check who says what, when and for how long. The
 * fixture starts at the first shop and silences what is being said there; the tests then either
 * start lines themselves through Say or bring about an event in a fight and wait for its line with
 * Hears. Bubbles and Hears see only what stands in a fully faded-in bubble, and game time goes on
 * while Hears waits, so the order of the checks is part of each test. An expected silence uses up
 * its whole time, and later limits count from there.
 */
#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "engine/base/text.h"
#include "engine/registry/type_info.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/key_board_manager.h"
#include "player/weapon_manager.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/loop/level_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "testing/finger.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "tutorials/dialogue/dialogue_panel.h"

#include <gmock/gmock.h>

#include <ranges>

namespace game {
namespace {

using ::testing::Contains;
using ::testing::ContainsRegex;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::UnorderedElementsAre;
using Mode = DialoguePlayMode;

class Dialogue : public PlayFixture {
protected:
    Dialogue() {
        StartAtFirstShop(*this);
        Run(10);
        // What is said on arrival would otherwise mix with the lines of the tests.
        Find<DialogueManager>().CancelAll();
    }
    DialoguePlayback Say(Mode mode, std::string princess, std::string dragon) {
        // Both lines go into one playback, the first with the default speaker and the second with
        // the dragon. A '|' in a text parts it into lines that are said one by one.
        return Find<DialogueManager>().Play(
            {mode, {{.Text = princess}, {.Text = dragon, .Speaker = DialogueSpeaker::LongLong}}});
    }
    std::vector<std::string> Bubbles() {
        std::vector<std::string> texts;
        // Bubbles that are fading in or out are left out, as their alpha is below 1. The text is
        // what is typed so far, so a line may show up here in part.
        for (CanvasGroup* bubble : World().FindAll<CanvasGroup>())
            if (bubble->Object().TryGetAbove<DialoguePanel>() && bubble->Alpha() == 1)
                texts.push_back(bubble->Object().TryGetBelow<Label>()->Text());
        return texts;
    }
    // Whether a line of this kind is typed out within the time.
    bool Hears(const std::string& kind, double seconds = 8) {
        // Holds each entry of the kind, such as "Dialogue_Win_01", with the names of the keys
        // filled in as the player reads them. Only a whole text matches, so a line that is still
        // being typed doesn't count yet.
        std::vector<std::string> lines;
        for (int i = 1; i <= DialogueLine::CountEntries("Dialogue_" + kind); ++i)
            lines.push_back(KeyBoardManager::NameKeys(
                LocalizationKit::GetLocalizedText("Dialogue", Format("Dialogue_{0}_{1:D2}", kind, i))));
        return RunUntil([&] { return std::ranges::find_first_of(lines, Bubbles()) != lines.end(); }, seconds);
    }
};

TEST_F(Dialogue, QueuedLinesComeOneAfterTheOther) {
    const DialoguePlayback playback = Say(Mode::Queue, "One|Two", "Three");
    std::vector<std::string> said;
    ASSERT_TRUE(RunUntil(
        [&] {
            // Looked at in each frame, so that even a short overlap of two bubbles is caught.
            const std::vector<std::string> shown = Bubbles();
            EXPECT_LE(shown.size(), 1u);
            // A line stands for many frames but is noted once, when it is whole and differs from
            // the last one noted.
            for (const char* line : {"One", "Two", "Three"})
                if (shown == std::vector<std::string>{line} && (said.empty() || said.back() != line))
                    said.push_back(line);
            return playback.IsCompleted();
        },
        20));
    EXPECT_THAT(said, ElementsAre("One", "Two", "Three"));
    EXPECT_FALSE(playback.IsCancelled());
    EXPECT_THAT(Bubbles(), IsEmpty());
}

// The same lines are said in all lands, and no tree grows in the caves.
TEST_F(Dialogue, WhatSheSaysFitsEveryLand) {
    for (const std::string kind : {"Shop", "Night", "Combat", "Win"})
        for (int i = 1; i <= DialogueLine::CountEntries("Dialogue_" + kind); ++i)
            EXPECT_THAT(LocalizationKit::GetLocalizedText("Dialogue", Format("Dialogue_{0}_{1:D2}", kind, i)),
                        Not(ContainsRegex("tree|forest|snow|desert")));
}

TEST_F(Dialogue, AnInterruptionEndsWhatBothAreSaying) {
    const DialoguePlayback first = Say(Mode::Simultaneous, "Stand back!", "I'm hungry.");
    // Long enough for both lines to be typed out, and short enough that neither has begun to fade.
    Run(1.2);
    EXPECT_THAT(Bubbles(), UnorderedElementsAre("Stand back!", "I'm hungry."));
    SavePicture("dialogue");

    Say(Mode::Interrupt, "", "Ouch!");
    // The first playback is cancelled within the call; its bubbles still need a moment to fade,
    // hence the wait before the next look.
    EXPECT_TRUE(first.IsCancelled());
    Run(1);
    EXPECT_THAT(Bubbles(), ElementsAre("Ouch!"));
}

TEST_F(Dialogue, TheSignsForTheEnemiesLieBelowWhatIsSaid) {
    Say(Mode::Simultaneous, "Sleep, my dragon. I'm reading.", "");
    // The line must be typed out and at rest, as two pictures of it are compared below.
    Run(2.5);
    EnemySpawnPointTipUI& sign = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
    const Label* words = nullptr;
    for (const CanvasGroup* bubble : World().FindAll<CanvasGroup>())
        if (bubble->Object().TryGetAbove<DialoguePanel>() && bubble->Alpha() == 1)
            words = bubble->Object().TryGetBelow<Label>();
    ASSERT_TRUE(words);
    // Onto the middle of the bubble, which would make way where it can.
    for (Component* part : words->Object().Parent()->GetAll<Component>())
        if (part->Class().Name() == "BubbleDodger") part->SetEnabled(false);
    // The second argument is taken as a shift from the edge point, so that point is subtracted to
    // bring the sign onto the words.
    sign.Initialize(0, words->Transform().Position() - Vector3(EnemySpawnPointTipUI::EdgePoint(0)));
    Run(0.1);
    const Vector2 middle = Aim(*words).Pixel(World());
    // If the sign stood elsewhere, the pictures would be equal whatever the drawing order.
    ASSERT_LT(Distance(Aim(sign).Pixel(World()), middle), 20);
    // Takes 61 by 17 pixels around the middle of the words.
    const auto around = [&] {
        const Bitmap picture = Picture();
        std::vector<Color32> pixels;
        for (int y = -8; y <= 8; ++y)
            for (int x = -30; x <= 30; ++x)
                pixels.push_back(picture.At(static_cast<int>(middle.x) + x, static_cast<int>(middle.y) + y));
        return pixels;
    };
    const std::vector<Color32> below = around();
    SavePicture("dialogue_over_sign");
    sign.Object().SetActive(false);
    Step();
    // With the sign hidden, not one pixel may change: if it lay above the words or shone through,
    // the pictures would differ.
    EXPECT_TRUE(below == around());
}

TEST_F(Dialogue, WhatIsBeingSaidAndWhatWaitsFollowAChangeOfLanguage) {
    // Looks the text up when it is called, so the same key gives the new language after the
    // switch.
    const auto line = [](const char* key) { return LocalizationKit::GetLocalizedText("Dialogue", key); };
    Say(Mode::Queue, line("Dialogue_Shop_01"), line("Dialogue_Win_01"));
    // The fade takes 0.3 seconds, so the first line is being typed by now. Reword shows such a
    // line whole, which is why the check below needs no further wait.
    Run(0.6);
    Language::Shared().Select(Language::Shared().FindLocale("zh-Hans"));
    EXPECT_THAT(Bubbles(), ElementsAre(line("Dialogue_Shop_01")));
    // The queued line comes only when the first has been read, so the limit is longer than usual.
    EXPECT_TRUE(Hears("Win", 15));
}

// A Chinese line has a third of the letters, and once stood for half as long as it takes to read.
TEST_F(Dialogue, WhatTheCampsPeopleSayCanBeReadInBothLanguages) {
    const Language& language = Language::Shared();
    for (const char* code : {"en", "zh-Hans"})
        for (const char* key : {"CampFunctionUnlock_Antiquarian_Thanks",
                                "CampFunctionUnlock_Illusionist_Dialogue", "AltarRestorer_CampDialogue01"}) {
            // Fetched for the given locale, while the language of the game stays as it is.
            const std::string line = language.Text("Dialogue_NPC", key, {}, language.FindLocale(code));
            Say(Mode::Interrupt, line, "");
            int frames = 0;
            ASSERT_TRUE(RunUntil([&] { return !Bubbles().empty(); }));
            // Counts the frames at full alpha, which are those of typing and holding. The fades
            // don't count as time to read.
            for (; !Bubbles().empty(); ++frames) Step();
            // Five percent are allowed for rounding: a line that needs 4 seconds must stand for
            // more than 3.8.
            EXPECT_GT(frames * kFrameSeconds, SecondsToRead(line) * 0.95) << line;
            Run(1);
        }
}

TEST_F(Dialogue, EveryKindHasLinesInBothLanguages) {
    for (const char* language : {"en", "zh-Hans"}) {
        Start({.language = language});
        // Goes through the kinds by number up to ActiveSkill_Reminder. A kind placed behind that
        // one in the enum wouldn't be checked until this bound is moved.
        for (int i = 0; i <= static_cast<int>(DialogueType::ActiveSkill_Reminder); ++i)
            if (const auto kind = static_cast<DialogueType>(i); kind != DialogueType::Combat_Weapon)
                EXPECT_FALSE(DialogueLine::FromType(kind, DialogueSpeaker::Player).Text.empty())
                    << EnumName(kind);
    }
}

TEST_F(Dialogue, ThreeLossesInAShortTimeAreACrisisOnceInAFight) {
    StartOnOpenBoard(*this);
    std::vector<Ref<TowerBase>> towers;
    // Five towers for the five losses below; each call of lose takes the last one away.
    for (int x = 0; x < 5; ++x) towers.emplace_back(PutUnit(*this, "T_Pistol", {x, 0}).Get<TowerBase>());
    const auto lose = [&] {
        towers.back()->Dead();
        towers.pop_back();
    };
    // In a fight he can't help with this one.
    Find<DragonSkillRuntime>().SetDebugSkill("DS_HandOfCreation");
    StartEmptyFight(*this);
    lose();
    // Makes the first loss too old to count. The next two are then only two in a short time and no
    // crisis, and the fourth loss is the third within the span.
    Run(21);
    lose();
    lose();
    EXPECT_FALSE(Hears("Crisis_LongLong", 4));
    lose();
    EXPECT_TRUE(Hears("Crisis_LongLong"));
    EXPECT_TRUE(Hears("Crisis_Princess"));
    // Again a loss shortly after others, but the crisis of this fight has been spoken of already.
    lose();
    EXPECT_FALSE(Hears("Crisis_LongLong"));
    WinFight(*this);
    EXPECT_TRUE(Hears("Clutch_Win"));
    EXPECT_TRUE(Hears("Win"));
}

// Who is pressed hard has no use for a gamble on the next shop's coins.
TEST_F(Dialogue, InNeedTheDragonOffersHisHelpIfThatChangesTheField) {
    std::vector<std::string> skills;
    for (const Ref<DragonSkillDataSO>& skill : DragonSkillDataCatalog::GetAll())
        if (skill->IsActive()) skills.push_back(skill->id);
    // Collects whether help was offered, over all skills and both kinds of need.
    std::set<bool> answers;
    for (const std::string& id : skills)
        for (const bool isHurtHimself : {false, true}) {
            SCOPED_TRACE(id + (isHurtHimself ? ", hurt himself" : ""));
            StartOnOpenBoard(*this);
            Find<DragonSkillRuntime>().SetDebugSkill(id);
            std::vector<Ref<TowerBase>> guns;
            for (int x = 0; x < 3; ++x)
                guns.emplace_back(PutUnit(*this, "T_Pistol", {x, 0}).Get<TowerBase>());
            StartEmptyFight(*this);
            // The words at the start of the fight would delay the offer or stand in its place.
            Find<DialogueManager>().CancelAll();
            auto& dragon = DragonUnit().Get<TowerBase>();
            if (isHurtHimself)
                Hurt(dragon, dragon.MaxHp() * 6 / 10);
            else
                for (const Ref<TowerBase>& gun : guns) gun->Dead();
            const bool isOffered = Hears("Crisis_Offer", 4);
            const std::size_t before = World().FindAll<ObstacleBase>().size();
            PressKey('q');
            Run(0.2);
            // Whether a skill changes the field is seen by new obstacles after the key is pressed.
            // They must appear exactly where help was offered.
            EXPECT_EQ(World().FindAll<ObstacleBase>().size() > before, isOffered);
            answers.insert(isOffered);
            // Once is enough.
            Run(6);
            Hurt(dragon, 1);
            EXPECT_FALSE(Hears("Crisis_Offer", 4));
        }
    // Both answers must have come up, or the comparison above would also hold for a dragon who
    // never offers anything.
    EXPECT_EQ(answers.size(), 2u);
}

TEST_F(Dialogue, TheDragonNamesTheKeyOrTheButtonThatCallsHim) {
    // Starts afresh for each round, since the offer comes only once in a fight.
    const auto cries = [this](const char* kind) {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        auto& dragon = DragonUnit().Get<TowerBase>();
        Hurt(dragon, dragon.MaxHp() * 6 / 10);
        return Hears(kind, 6);
    };
    EXPECT_TRUE(cries("Crisis_Offer"));
    // The markup stays in the label's text, so the key is looked for together with its tags.
    EXPECT_THAT(Bubbles(), Contains(HasSubstr("<b>Q</b>")));
    // Another action takes his key.
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Sell, EKeySlot::Primary, 'q', true);
    EXPECT_TRUE(cries("Crisis_Offer_Button"));
    // Q calls him again, so in the next round only playing by finger can bring up the line with
    // the button.
    KeyBoardManager::Instance()->ResetAllKeyBindings();
    PlayByFinger(true);
    EXPECT_TRUE(cries("Crisis_Offer_Button"));
    PlayByFinger(false);
}

TEST_F(Dialogue, WhoStandsWhereNothingReachesHimSaysSoUntilThePrincessComes) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartOnOpenBoard(*this, {.language = language});
        // The tower at 11 and the princess at 5 are both far from the archer at -9, so nobody hits
        // him.
        PutTower(*this, "T_Pistol", {11, 3});
        StartEmptyFight(*this);
        PlayerController& princess = *PlayerController::MainPlayer();
        princess.TeleportTo({5, 0});
        EnemyBase& archer = PutEnemy(*this, "Archer", {-9, 0});
        // These two checks follow each other: silence for 14 seconds, then the words within the
        // next 6, that is by second 20. Her answer has one second more.
        EXPECT_FALSE(Hears("OutOfReach", 14));
        EXPECT_TRUE(Hears("OutOfReach", 6));
        EXPECT_TRUE(Hears("OutOfReach_Princess", 1));
        SavePicture(std::string("out_of_reach_") + language);
        // Puts her 1.5 units beside the archer, where she can strike him.
        princess.TeleportTo(archer.Transform().Position().XY() + Vector2{1.5f, 0});
        EXPECT_TRUE(RunUntil([&] { return archer.IsDead(); }, 5));
        Run(0.5);
        // The limit is nearly nothing because the question is whether the line still stands, not
        // whether it comes again.
        EXPECT_FALSE(Hears("OutOfReach", 0.1));
    }
}

TEST_F(Dialogue, WhoIsBeingHitOrStillComesSaysNothingOfBeingOutOfReach) {
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", {4, 4});
    StartEmptyFight(*this);
    // With a million hit points the knight outlives the 40 seconds under fire.
    PutEnemy(*this, "Knight", {-8, 0}).SetMaxHp(1'000'000, true);
    EXPECT_FALSE(Hears("OutOfReach", 40));

    // Nor two who come from opposite sides.
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    for (const float side : {-1, 1}) PutEnemy(*this, "Knight", {12 * side, 0});
    EXPECT_FALSE(Hears("OutOfReach", 16));
}

TEST_F(Dialogue, AfterTheWinNobodySaysThatTheFightGoesOn) {
    StartOnOpenBoard(*this);
    std::vector<Ref<TowerBase>> towers;
    for (int x = 0; x < 3; ++x) towers.emplace_back(PutUnit(*this, "T_Pistol", {x, 0}).Get<TowerBase>());
    StartEmptyFight(*this);
    Find<DialogueManager>().CancelAll();
    for (const Ref<TowerBase>& tower : towers) tower->Dead();
    // The win has to fall between the third loss and the princess's words about it.
    Run(1);
    WinFight(*this);
    // Listens for the full 8 seconds, so the line about the win must still be standing or come
    // after that.
    EXPECT_FALSE(Hears("Crisis_Princess"));
    EXPECT_TRUE(Hears("Win"));

    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    PlayerController::MainPlayer()->TeleportTo({5, 0});
    PutEnemy(*this, "Archer", {-9, 0});
    // Stops shortly before the archer complains, which takes more than 14 seconds from his arrival
    // in the test above.
    Run(13);
    Say(Mode::Simultaneous, "One could have a picnic out here, if it weren't for the arrows.", "");
    // Her answer is due only after this line. Without it, the silence checked last would prove
    // nothing.
    ASSERT_TRUE(Hears("OutOfReach"));
    WinFight(*this);
    EXPECT_FALSE(Hears("OutOfReach_Princess", 12));
}

TEST_F(Dialogue, ABadlyHurtUnitCallsForAidOnceAndOnlyWhenThereIsAny) {
    StartOnOpenBoard(*this);
    TowerBase& tower = PutUnit(*this, "T_Pistol", {0, 0}).Get<TowerBase>();
    StartEmptyFight(*this);
    const auto hurt = [&](std::int32_t damage) {
        DamageInfo hit;
        hit.damage = damage;
        tower.TakeDamage(hit);
    };
    // Leaves 3 hit points, so that the two later hits of 1 don't kill the tower.
    hurt(tower.MaxHp() - 3);
    // As badly hurt as it will be below, but without the skill there is no aid to call for.
    EXPECT_FALSE(Hears("FirstAid", 4));
    GrantSkill(*this, "S_FirstAidKit");
    hurt(1);
    EXPECT_TRUE(Hears("FirstAid", 4));
    // Lets the first call fade, or the next check would hear it again.
    Run(5);
    hurt(1);
    EXPECT_FALSE(Hears("FirstAid", 4));
}

TEST_F(Dialogue, NobodyChatsOnOverTheFallenDragon) {
    StartOnOpenBoard(*this);
    std::vector<Ref<TowerBase>> towers;
    for (int x = 0; x < 4; ++x) towers.emplace_back(PutUnit(*this, "T_Pistol", {x, 0}).Get<TowerBase>());
    GrantSkill(*this, "S_FirstAidKit");
    StartEmptyFight(*this);
    Say(Mode::Interrupt, "I still have a trick up my sleeve.", "");
    Say(Mode::Simultaneous, "", "Mine!");
    Run(1.5);
    ASSERT_EQ(Bubbles().size(), 2u);
    // One frame later neither bubble may be at full alpha any more.
    DragonUnit().Get<TowerBase>().Dead();
    Step();
    EXPECT_THAT(Bubbles(), IsEmpty());

    // The enemies strike on for a moment.
    Hurt(*towers.back(), towers.back()->MaxHp() - 1);
    towers.pop_back();
    for (const Ref<TowerBase>& tower : towers) tower->Dead();
    Step();
    // Asks the panel rather than Bubbles, which wouldn't see a line that has only begun to fade
    // in.
    EXPECT_FALSE(Find<DialoguePanel>().HasActiveDialogue());
}

// Her words would lie behind the bar.
TEST_F(Dialogue, ThePrincessSaysNothingWhileSheSharpensHerWeapons) {
    GrantSkill(*this, "S_WhetstoneV2");
    StartEmptyFight(*this);
    Say(Mode::Interrupt, "We're closed today!", "");
    Run(1);
    ASSERT_EQ(Bubbles().size(), 1u);
    PressKey(key::kSpace);
    // Covers the 0.3 seconds of the fade.
    Run(0.5);
    EXPECT_THAT(Bubbles(), IsEmpty());
    Say(Mode::Queue, "Just a moment.", "Take your time.");
    Run(1.5);
    // Her line in the queue is passed over and doesn't hold up the dragon's answer.
    EXPECT_THAT(Bubbles(), ElementsAre("Take your time."));
    for (int press = 0; press < 3; ++press) PressKey(key::kSpace);
    Run(5);
    // The sharpening is over, so she is heard again.
    Say(Mode::Queue, "Sharp!", "");
    Run(1);
    EXPECT_THAT(Bubbles(), ElementsAre("Sharp!"));
}

// Or the eye loses its place.
TEST_F(Dialogue, NoLetterChangesItsLineWhileTheRestIsTyped) {
    int wrapped = 0;
    for (const char* code : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = code});
        Run(8);
        auto& panel = Find<DialoguePanel>();
        // One character a frame, so each step of the loop below adds a single letter to compare.
        panel.dialogueTypeSpeed = 1 / kFrameSeconds;
        // The bubble of a channel is made by its first line, and the label is looked up in it
        // right after.
        panel.ShowLine("Test", "…", DragonUnit().Object(), {});
        Label& label = *Find("Bubble_Test").TryGetBelow<Label>();
        for (const char* table : {"Dialogue", "Dialogue_NPC"})
            for (const std::string_view key : Language::Shared().Keys(table))
                for (const std::string& text : Split(Language::Shared().Text(table, key), "|")) {
                    // A text that fits on one line has no letter that could change its line.
                    if (TextLayout::Measure(text, label.Style()).x < label.Get<DynamicTextSizer>().maxWidth)
                        continue;
                    SCOPED_TRACE(text);
                    ++wrapped;
                    // The language may change before the first letter.
                    panel.ShowLine("Test", "Who sells such a thing? We have no room for any more of them.",
                                   DragonUnit().Object(), {});
                    // Still fading in, so Reword only swaps the text and the typing starts with
                    // the new words. The breaks must come from these and not from the line before.
                    panel.Reword([&](const std::string&) { return text; });
                    // The line of each letter.
                    std::vector<std::size_t> before;
                    while (label.Text() != text) {
                        Step();
                        std::vector<std::size_t> now;
                        const TextLayout& layout = label.Layout();
                        for (std::size_t line = 0; line < layout.Lines().size(); ++line)
                            for (int i = layout.Lines()[line].begin; i < layout.Lines()[line].end; ++i)
                                if (layout.Markup().characters[static_cast<std::size_t>(i)].code > ' ')
                                    now.push_back(line);
                        // Letters typed earlier must keep their line: after 0, 0, 1 the list 0, 0,
                        // 1, 1 is right, while 0, 1, 1, 1 means that the second letter has jumped.
                        ASSERT_TRUE(std::ranges::equal(before, now | std::views::take(before.size())));
                        before = std::move(now);
                    }
                }
    }
    // Guards against a wider bubble or shorter texts that would leave the loop with next to
    // nothing to check.
    EXPECT_GT(wrapped, 10);
}

TEST_F(Dialogue, TheDevelopersKeypadMakesBothSpeak) {
    // The component is found in the registry by the name of its type, so this test needs no header
    // for it.
    World().Create("Keypad").AddComponent(*TypeInfo::TryFind("DialogueTest")->Component());
    PressKey(key::kKeypad0 + 3);
    Run(1);
    EXPECT_EQ(Bubbles().size(), 2u);
}

TEST_F(Dialogue, AnUnusedSkillIsRememberedHalfAMinuteIntoTheFight) {
    GrantSkill(*this, "S_FirstAidKit");
    StartEmptyFight(*this);
    EXPECT_FALSE(Hears("ActiveSkill_Reminder", 28));
    // Counts on from the 28 seconds of silence, so the reminder must come by second 43.
    EXPECT_TRUE(Hears("ActiveSkill_Reminder", 15));
}

TEST_F(Dialogue, NobodyIsRemindedOfASkillThatAPillarSilences) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_FirstAidKit");
    ObstacleBase& pillar = PutObstacle(*this, "O_SilencePillar", {0, 0});
    StartEmptyFight(*this);
    // Longer than the 43 seconds by which the reminder comes in the test above, so it is the
    // pillar that holds it back.
    EXPECT_FALSE(Hears("ActiveSkill_Reminder", 45));
    pillar.Dead();
    EXPECT_TRUE(Hears("ActiveSkill_Reminder", 5));
}

// What she says as fights begin, most of it before it is typed out.
std::set<std::string> WordsForFights(GameDriver& game) {
    std::set<std::string> words;
    for (int fight = 0; fight < 40; ++fight) {
        // Only the event is raised and no fight is played, which makes forty beginnings cheap. One
        // alone would show no more than the line picked that time.
        LevelManager::OnSwitchLevelState.Raise(LevelState::Combat);
        game.Step();
        for (const Label* label : game.World().FindAll<Label>())
            if (const std::string* line = game.Find<DialoguePanel>().WholeTextOf(*label)) words.insert(*line);
    }
    return words;
}

TEST_F(Dialogue, ThePrincessPraisesHerWeaponOnlyWhereSheCarriesIt) {
    for (const EGameMode mode : {EGameMode::Standard, EGameMode::Survivor}) {
        StartAtFirstShop(*this);
        GameBlackBoard::Instance()->SetGameMode(mode);
        for (const std::string weapon : {"Gun", "SwordAndShield"}) {
            WeaponManager::Instance()->ChangeWeapon(weapon);
            const std::string praise =
                LocalizationKit::GetLocalizedText("Dialogue", "Dialogue_Weapon_" + weapon + "_01");
            // Checked both ways: in Standard the praise must be among the words, in Survivor it
            // must be missing although the same weapon has been chosen.
            EXPECT_EQ(WordsForFights(*this).contains(praise), mode == EGameMode::Standard) << praise;
        }
    }
}

}  // namespace
}  // namespace game
