/*
 * Walks through the title, the settings, a run and the camp, and on each screen switches the
 * language while the screen stays open, to see that its texts follow. ExpectAllTextsFollow does
 * the switching and examines the texts; the tests only bring up one screen after another and close
 * it again. Since Escape opens the settings when nothing else is open, the number of Escapes
 * between two screens matters.
 */
#include "engine/language/language.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "core/language/content_variant_localization.h"
#include "engine/storage/preferences.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/dropdown.h"
#include "field/entities/tower_stats.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_panel.h"
#include "meta/item_unlocker_panel.h"
#include "meta/skin_selection_panel.h"
#include "run/loop/level_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/settlement/ranking_panel.h"

namespace game {
namespace {

class ChangeOfLanguage : public PlayFixture {
protected:
    // There and back again, with the screen as it stands.
    void ExpectAllTextsFollow(std::string_view screen) {
        SCOPED_TRACE(screen);
        // English comes last, so the steps after a call find English names again, such as "Item 0:
        // English".
        for (const char* code : {"zh-Hans", "en"}) {
            ContentVariantLocalization::ApplyPlayerLanguage(Language::Shared().FindLocale(code));
            // The texts get three frames to follow before they are examined.
            Step(3);
            EXPECT_EQ(DescribeTextFaults(*this), "") << code;
        }
    }
    void Escape() {
        PressKey(key::kEscape);
        Run(0.6);
    }
    void Press(std::string_view path) {
        Click(Find(path));
        Run(0.5);
    }
};

TEST_F(ChangeOfLanguage, OnlyThoseThatExistAreOfferedAndTheChoiceIsStored) {
    StartAtTitle(*this);
    ExpectAllTextsFollow("title");
    Press("OpenSettings");
    ExpectAllTextsFollow("general");
    Press("LanguageChoice/Dropdown");
    EXPECT_NE(TryFind("Item 0: English"), nullptr);
    EXPECT_EQ(Find("LanguageChoice/Dropdown").Get<Dropdown>().Options().size(), 2u);
    Press("Item 1: 简体中文");
    EXPECT_EQ(DescribeTextFaults(*this), "");
    // The stored value is the locale's code, not the name that the list shows.
    EXPECT_EQ(Preferences::Shared().GetText(ContentVariantLocalization::LanguagePrefsKey), "zh-Hans");
    Press("KeysTab");
    ExpectAllTextsFollow("keys");
}

TEST_F(ChangeOfLanguage, EveryScreenOfARunFollows) {
    StartAtFirstShop(*this);
    PutUnit(*this, "T_Pistol", {4, 4});
    Run(6);
    MoveTo(AimAtCell({4, 4}));
    ExpectAllTextsFollow("shop");
    Find<RankingPanel>().ShowRanking(true);
    Run(0.6);
    ExpectAllTextsFollow("ranking");
    Escape();
    Find<HandBookPanel>().Open();
    Run(0.6);
    ExpectAllTextsFollow("handbook");
    Escape();
    // The first Escape closes the handbook; this one finds nothing open and brings up the
    // settings, whose Quit button is pressed next.
    Escape();
    Press("Content/Buttons/Quit");
    ExpectAllTextsFollow("question");
    Escape();
    // One Escape for the question and one for the settings beneath it.
    Escape();

    SkipToLoot(*this);
    Run(6);
    ExpectAllTextsFollow("loot");
    OpenChest(*this);
    ExpectAllTextsFollow("cards");
    TakeCard(*this);
    PlayToState(*this, LevelState::OpenChunk);
    Run(6);
    ExpectAllTextsFollow("chunks");
    PlayToNextShop(*this);
    // Some damage is on record before the defeat, so the settlement doesn't come up with empty
    // statistics.
    Find<TowerStats>().OnEnemyTakeDamage("T_Pistol", 40);
    LevelManager::Instance()->Defeat();
    Run(12);
    // A line that is being spoken is finished in the language it began in.
    Find<DialogueManager>().CancelAll();
    ExpectAllTextsFollow("settlement");
}

TEST_F(ChangeOfLanguage, EveryScreenOfTheCampFollows) {
    StartInCamp(*this);
    Run(6);
    ExpectAllTextsFollow("camp");
    Find<AchievementPanel>().Open();
    Run(0.6);
    ExpectAllTextsFollow("achievements");
    Escape();
    Find<SkinSelectionPanel>().Open();
    Run(0.6);
    ExpectAllTextsFollow("skins");
    Escape();
    OpenTeleporter(*this);
    ExpectAllTextsFollow("teleporter");
}

TEST_F(ChangeOfLanguage, EveryWindowOfTheCampsPeopleFollows) {
    StartInFullCamp(*this, true, 1000);
    for (const InRunEventDefinition& event : InRunEventCatalog::All()) {
        TalkTo(*this, event.NpcId);
        // The talk is cut short, so that what is examined is the window that remains after it.
        Find<DialogueManager>().CancelAll();
        Run(0.5);
        ExpectAllTextsFollow(event.NpcId);
        // Only when something still holds the input: with no window open, Escape would bring up
        // the settings over the next visit.
        if (GameplayInputGate::IsLocked()) Escape();
    }
}

}  // namespace
}  // namespace game
