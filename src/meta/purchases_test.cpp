// A purchase is one write of the main save. That a write is whole or not there, however the program dies, is
// shown by the save's own tests.

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "economy/currency_manager.h"
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/skin_selection_panel.h"
#include "meta/token_unlock_state.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "meta/unlocks/unlock_window.h"
#include "run/setup/teleport_panel.h"
#include "save/format/save_file_policy.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "testing/camp_goods.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"

#include <sys/resource.h>
#include <csignal>
#include <filesystem>

namespace game {
namespace {

// While it lives, every write breaks off after a few bytes.
class FullDisk {
public:
    // A write past the limit raises SIGXFSZ, which would end the whole test program. With the
    // signal ignored the write fails with an error instead, as on a full disk. The hard limit
    // stays as it was, since without it the destructor couldn't raise the soft one again.
    FullDisk() : oldHandler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &oldLimit_);
        const rlimit limit{64, oldLimit_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        // The limit goes back before the handler. The other way round, a write in between could
        // still end the program.
        setrlimit(RLIMIT_FSIZE, &oldLimit_);
        std::signal(SIGXFSZ, oldHandler_);
    }

private:
    void (*oldHandler_)(int);
    rlimit oldLimit_{};
};

// The save files by their paths below the data folder.
using Files = std::map<FilePath, std::string>;

// Reads each file beside the main save. The paths are kept relative to the data folder, so that
// PutBack can write them below a different one.
Files FilesNow() {
    Files files;
    for (const auto& entry :
         std::filesystem::directory_iterator(SaveFilePolicy::GetPath("mainsave").parent_path()))
        files[entry.path().lexically_relative(PersistentDirectory())] = ReadTextFile(entry.path());
    return files;
}

class Purchases : public PlayFixture {
protected:
    using Deed = std::function<void()>;
    // Approach and purchase are kept apart, so that a test can note goods and crystals between
    // them, or buy twice without walking up again.
    struct Offer {
        const char* name;
        // Goes up to it, and answers the click or key that buys it.
        std::function<Deed()> approach;
    };
    // The initializers read the running game, so a plain `const Possessions before;` is a snapshot
    // of the moment at which it is declared. It has to stand at the right place among the steps of
    // a test.
    struct Possessions {
        std::vector<std::string> goods = CampGoods::OfProfile().had;
        std::int32_t crystals = Crystals();

        bool operator==(const Possessions&) const = default;
    };

    // Reads the record back from storage, unlike MainProgress, which is the live one. The result
    // is dereferenced unchecked, so a main save must exist by then.
    static MainProgressData Stored() { return *SaveManager::Instance()->TryReadMainSaveSnapshot(); }
    static std::int32_t Crystals() { return CurrencyManager::Instance()->Currency(); }

    // Counts all that crystals can buy.
    static std::size_t GoodsIn(const MainProgressData& record) {
        const RunProgressInputs& inputs = record.Inputs;
        std::size_t goods = 0;
        // Starter tokens and starter weapons are left out, so a record that lists them counts the
        // same as one that doesn't. Each other id adds one.
        for (const IdList* list : {inputs.UnlockedItems(), inputs.UnlockedTokens(), inputs.UnlockedWeapons(),
                                   inputs.UnlockedMetaProgress(), inputs.UnlockedSkinIds(),
                                   record.RepairedWeaponIds(), record.UnlockedScenes()})
            for (const std::string& id : CopyOf(list))
                goods +=
                    !TokenUnlockState::IsStarterToken(id) && !CharacterWeaponUnlockState::IsStarterWeapon(id);
        // A rescued NPC alone adds nothing. The flag adds 1 once the function in the camp is
        // unlocked.
        for (const RescuedNpcRecord& npc : record.PermanentEvents()->RescuedNpcs)
            goods += npc.CampFunctionUnlocked;
        return goods;
    }

    Deed ClickOn(const Button& button) {
        // Holds the button by reference, so the deed can be used only as long as the button's
        // window exists.
        return [this, &button] { Click(button); };
    }
    Deed OfferOf(const std::string& id) {
        // The window must be open already. An empty id keeps whatever the window has selected by
        // itself.
        UnlockWindow& window = *Ref(World().FindFirst<UnlockWindow>());
        if (!id.empty()) window.Select(id);
        return ClickOn(*window.unlockButton);
    }
    Deed OfferOf(const char* keeper, const std::string& id) {
        TalkTo(*this, keeper);
        return OfferOf(id);
    }
    Deed OfferAt(const Component& station) {
        Use(*this, station);
        return OfferOf("");
    }
    WeaponStand& Altar() const { return Find("OrbAltar").Get<WeaponStand>(); }
    Deed OfferOfRepair() {
        // Puts her 0.7 below the altar, from where the key is meant for it. The deed is a key
        // press, since a repair has no window with a button.
        PutPrincessAt(*this, Altar().Transform().Position().XY() - Vector2{0, 0.7f});
        return [this] { PressKey('e'); };
    }

    // One of each kind.
    std::vector<Offer> Offers() {
        // Nothing is approached yet. The tests call each approach in turn, after Leave has ended
        // the offer before it, because only then is the camp free for the next one.
        return {{"upgrade", [this] { return OfferOf("AssistantRobot", ""); }},
                {"token", [this] { return OfferOf("Antiquarian", "S_ManaToken"); }},
                {"weapon", [this] { return OfferOf("BlackSmith", "Bow"); }},
                {"bond", [this] { return OfferOf("Mage", ""); }},
                {"land", [this] { return OfferOf("AltarRestorer", "Snow"); }},
                {"item", [this] { return OfferAt(Find<OpenItemUnlocker>()); }},
                {"weapon skill", [this] { return OfferAt(Find<CampWeaponSkillBox>()); }},
                {"repair", [this] { return OfferOfRepair(); }},
                {"skin",
                 [this] {
                     TalkTo(*this, "Illusionist");
                     auto& wardrobe = Find<SkinSelectionPanel>();
                     // The button can be used only on a skin that can be claimed now, so this
                     // leafs on to the first of those. Ten turns are the limit, so a wardrobe
                     // without one fails the test and doesn't hang it.
                     for (int page = 0; page < 10 && !wardrobe.actionButton->IsInteractable(); ++page)
                         wardrobe.ShowNextPage();
                     return ClickOn(*wardrobe.actionButton);
                 }},
                {"facility", [this] {
                     InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
                     // Locks the cook's function again, so that there is something to buy. This is
                     // saved before the panel opens, and callers count the goods after the
                     // approach, so the count starts without it.
                     progress.TryGetRescueRecord("Cook")->CampFunctionUnlocked = false;
                     InRunEventPersistence::SavePermanentState(progress, true, true);
                     TalkTo(*this, "Cook");
                     return ClickOn(*Find<CampNpcFunctionUnlockPanel>().confirmButton);
                 }}};
    }

    // Lets a scene play to its end, and closes a window that has stayed open.
    void Leave(FunctionRef<void()> eachFrame = [] {}) {
        const auto* forge = World().FindFirst<CampWeaponUnlockPresentation>();
        // Escape is pressed only for a window that is still there. While the forge scene plays it
        // is left out, and the wait below sees the scene to its end.
        if (!forge->IsPlaying() && (World().FindFirst<UnlockWindow>() || Find<SkinSelectionPanel>().IsOpen()))
            PressKey(key::kEscape);
        // Gives a scene time to begin. Without it the wait could end at once, before anything
        // blocks the camp.
        Run(0.5);
        // The comma runs eachFrame at each poll and then yields the check alone, so a caller can
        // look at the files while the scene plays. A camp that stays blocked for 30 seconds fails.
        ASSERT_TRUE(RunUntil([&] { return eachFrame(), !IsCampInteractionBlocked(); }, 30));
        Run(0.5);
    }

    void ExpectTwoToPayOnce(FunctionRef<void(const Deed& click)> buy) {
        StartInFullCamp(*this, true, 5000);
        for (const Offer& offer : Offers()) {
            SCOPED_TRACE(offer.name);
            const Deed click = offer.approach();
            const std::int32_t before = Crystals();
            // The first call must cost something, or the second would prove nothing. The second
            // follows without a new approach and must leave the balance as it is.
            buy(click);
            const std::int32_t left = Crystals();
            EXPECT_LT(left, before);
            buy(click);
            EXPECT_EQ(Crystals(), left);
            Leave();
        }
    }

    // All that a kill during `play` could leave behind: the files after each write, and at each call of the
    // function that `play` is given.
    static std::set<Files> RemainsOf(FunctionRef<void(FunctionRef<void()>)> play) {
        // A set, so equal states count once: ten looks between two writes add a single entry, and
        // each entry later costs a whole start of the game.
        std::set<Files> remains;
        const auto look = [&] { remains.insert(FilesNow()); };
        // Subscribed only for the length of this call, so writes made before or after `play` don't
        // get in.
        const Subscription writes = SaveFileStore::Written.Subscribe([&](const FilePath&) { look(); });
        play(look);
        return remains;
    }

    static void PutBack(const Files& files) {
        for (const auto& [path, text] : files) {
            CreateFolder((PersistentDirectory() / path).parent_path());
            WriteFile(PersistentDirectory() / path, text);
        }
    }

    Possessions AfterStartingFrom(const Files& files) {
        // The running game ends before the data folder changes, and the second Quit comes before
        // the temporary folder goes away. Otherwise one game could write into the folder of the
        // other. `found` is read in between, once the camp has started from these files.
        Quit();
        const TemporaryDataFolder folder;
        PutBack(files);
        StartInCamp(*this);
        const Possessions found;
        Quit();
        return found;
    }
};

TEST_F(Purchases, GoodsAndCrystalsChangeInOneWriteOrNotAtAll) {
    StartInFullCamp(*this, true, 5000);
    for (const Offer& offer : Offers()) {
        SCOPED_TRACE(offer.name);
        // The approach comes before the counts, since it may itself write the save, as it does for
        // the cook.
        const Deed buy = offer.approach();
        const std::size_t goods = GoodsIn(Stored());
        const Possessions before;
        {
            // The disk is full only inside this block, so the limit is lifted before the record is
            // read and the purchase tried again.
            const LogCapture refusal;
            const FullDisk disk;
            buy();
        }
        // What is live goes into the next write of any kind.
        for (const MainProgressData& record : {Stored(), SaveManager::Instance()->MainProgress()}) {
            EXPECT_EQ(GoodsIn(record), goods);
            EXPECT_EQ(record.CurrencyBalance(), before.crystals);
        }
        // The stored and live records were compared by count. This compares the goods as the camp
        // lists them, by name.
        EXPECT_TRUE(Possessions() == before);

        // The same deed again, without a new approach: a refusal must leave the offer open. Now
        // exactly one thing is added, and the stored balance agrees with the live one.
        buy();
        ASSERT_LT(Crystals(), before.crystals);
        EXPECT_EQ(GoodsIn(Stored()), goods + 1);
        EXPECT_EQ(Stored().CurrencyBalance(), Crystals());
        Leave();
    }
}

// What lies under the pointer after a purchase is often the next, dearer thing.
TEST_F(Purchases, ADoubleClickPaysOnce) {
    ExpectTwoToPayOnce([](const Deed& click) { click(); });
}

TEST_F(Purchases, AKeyThatIsPressedTwicePaysOnce) {
    // The click goes unused. Return has to buy the offer by itself, since the shared check wants
    // the first press to cost something.
    ExpectTwoToPayOnce([this](const Deed&) { PressKey(key::kReturn); });
}

TEST_F(Purchases, AKillAtAnyMomentLeavesTheGoodsOrTheCrystals) {
    struct Purchase {
        const char* name;
        Possessions before;
        std::set<Files> remains;
        Possessions after;
    };
    std::vector<Purchase> purchases;
    StartInFullCamp(*this, true, 5000);
    for (const Offer& offer : Offers()) {
        const Deed buy = offer.approach();
        // Only the name is given, so `before` is filled from the running game here, after the
        // approach and ahead of the deed. The reference holds until the next emplace_back.
        Purchase& purchase = purchases.emplace_back(Purchase{offer.name});
        purchase.remains = RemainsOf([&](FunctionRef<void()> look) {
            // The deed is followed to the end of its scene, with a look at each poll, so the files
            // are caught during the scene as well as after each write.
            buy();
            Leave(look);
        });
        // Takes a new snapshot, now that the purchase and its scene are over. Until here `after`
        // held the same as `before`.
        purchase.after = {};
    }

    // A loop of its own, since AfterStartingFrom quits the game in which the purchases are made.
    for (const auto& [name, before, remains, after] : purchases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(after.goods.size(), before.goods.size() + 1);
        EXPECT_LT(after.crystals, before.crystals);
        EXPECT_FALSE(remains.empty());
        for (const Files& files : remains) {
            // A start from these files must show one side or the other. The new thing with the old
            // balance, or the old goods with less money, matches neither.
            const Possessions found = AfterStartingFrom(files);
            EXPECT_TRUE(found == before || found == after) << found.crystals << " crystals";
        }
    }
}

TEST_F(Purchases, AnEntryFeeBuysARunOrComesBack) {
    const RunChoice choice{.mode = EGameMode::Survivor};
    StartInCamp(*this, {}, [&] { UnlockForChoice(choice, false); });
    const std::int32_t before = Crystals();
    // Only the writes are looked at here. They cover the way from the paid fee to the run that can
    // be continued.
    const std::set<Files> remains = RemainsOf([&](FunctionRef<void()>) { SetOut(*this, choice); });
    const std::int32_t after = Stored().CurrencyBalance();
    EXPECT_EQ(after, before - TeleportPanel::GetModeEntryCost(choice.mode));

    std::set<bool> kinds;
    for (const Files& files : remains) {
        Quit();
        const TemporaryDataFolder folder;
        PutBack(files);
        StartAtTitle(*this);
        SaveManager& saves = *SaveManager::Instance();
        const bool hasRun = saves.CheckCanContinue();
        kinds.insert(hasRun);
        // A new game gives up the run, which had its worth.
        for (int starts = 0; starts < 2; ++starts) {
            EXPECT_TRUE(saves.TryPrepareNewGame());
            EXPECT_EQ(Stored().CurrencyBalance(), hasRun ? after : before) << "start " << starts;
        }
        Quit();
    }
    // Both kinds must have turned up, with a run and without. If one were missing, half of the
    // expectations above would have gone untested.
    EXPECT_EQ(kinds.size(), 2u);
}

TEST_F(Purchases, ARepairThatIsCutShortIsTakenBackWholeOrKept) {
    StartInFullCamp(*this, true, 1000);
    CampAltarRepairPresentation& scene = *Altar().repairPresentation;
    const Deed buy = OfferOfRepair();
    const Possessions before;
    // Switches the scene off after a second, while the altar is still broken. The writes up to
    // then, that of the taking back included, are kept for the end.
    const std::set<Files> remains = RemainsOf([&](FunctionRef<void()>) {
        buy();
        Run(1);
        EXPECT_TRUE(Altar().IsBroken()) << "It is whole before the restorer has touched it.";
        scene.SetEnabled(false);
    });
    EXPECT_TRUE(Possessions() == before);

    scene.SetEnabled(true);
    Run(1);
    buy();
    {
        // Now the disk is full at the moment of the interruption. The taking back can't be
        // written, so the repair has to stand, with the altar whole and its price paid.
        const LogCapture refusal;
        const FullDisk disk;
        scene.SetEnabled(false);
    }
    EXPECT_TRUE(Altar().IsRepaired());
    EXPECT_EQ(Crystals(), before.crystals - Altar().RepairCost());

    const Possessions kept;
    // These files come from the first attempt, which was taken back. A kill during it may leave
    // the camp as it was or with the repair done and paid, but nothing between.
    for (const Files& files : remains) {
        const Possessions found = AfterStartingFrom(files);
        EXPECT_TRUE(found == before || found == kept) << found.crystals << " crystals";
    }
}

TEST_F(Purchases, ARepairThatCannotBeSavedDoesNotBegin) {
    StartInFullCamp(*this, true, 1000);
    WeaponStand& altar = Find("OrbAltar").Get<WeaponStand>();
    bool hasBegun = false;
    {
        const LogCapture refusal;
        const FullDisk disk;
        // Calls the scene directly, since its answer is what counts: no start, no blocked camp,
        // and the full 1000 crystals both live and stored.
        hasBegun = altar.repairPresentation->TryPlay(&altar);
    }
    EXPECT_FALSE(hasBegun || IsCampInteractionBlocked());
    EXPECT_EQ(Crystals(), 1000);
    EXPECT_EQ(Stored().CurrencyBalance(), 1000);
}

}  // namespace
}  // namespace game
