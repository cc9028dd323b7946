// A purchase is one write of the main save. That a write is whole or not there, however the program dies, is
// shown by the save's own tests.

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "economy/currency_manager.h"
#include "engine/base/log.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/skin_selection_panel.h"
#include "meta/token_unlock_state.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "meta/unlocks/unlock_window.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"

#include <sys/inotify.h>
#include <sys/resource.h>
#include <unistd.h>
#include <csignal>

namespace game {
namespace {

// While it lives, every write breaks off after a few bytes.
class FullDisk {
public:
    FullDisk() : oldHandler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &oldLimit_);
        const rlimit limit{64, oldLimit_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &oldLimit_);
        std::signal(SIGXFSZ, oldHandler_);
    }

private:
    void (*oldHandler_)(int);
    rlimit oldLimit_{};
};

// Counts how often the main save is replaced.
class MainSaveWatch {
public:
    // Without the event that comes between them, two replacements would be told as one.
    MainSaveWatch() { inotify_add_watch(watch_, path_.parent_path().c_str(), IN_MOVED_TO | IN_MOVED_FROM); }
    ~MainSaveWatch() { close(watch_); }

    int Writes() {
        alignas(inotify_event) char buffer[4096];
        for (ssize_t size = 0; (size = read(watch_, buffer, sizeof buffer)) > 0;)
            for (const char* at = buffer; at < buffer + size;) {
                const auto& event = *reinterpret_cast<const inotify_event*>(at);
                writes_ += (event.mask & IN_MOVED_TO) != 0 && path_.filename() == event.name;
                at += sizeof event + event.len;
            }
        return writes_;
    }

private:
    FilePath path_ = SaveFilePolicy::GetPath("mainsave");
    int watch_ = inotify_init1(IN_NONBLOCK), writes_ = 0;
};

class Purchases : public PlayFixture {
protected:
    static MainProgressData Stored() { return *SaveManager::Instance()->TryReadMainSaveSnapshot(); }
    static std::int32_t Crystals() { return CurrencyManager::Instance()->Currency(); }

    // Counts all that crystals can buy.
    static std::size_t GoodsIn(const MainProgressData& record) {
        const RunProgressInputs& inputs = record.Inputs;
        std::size_t goods = 0;
        for (const IdList* list : {inputs.UnlockedItems(), inputs.UnlockedTokens(), inputs.UnlockedWeapons(),
                                   inputs.UnlockedMetaProgress(), inputs.UnlockedSkinIds()})
            for (const std::string& id : CopyOf(list))
                goods +=
                    !TokenUnlockState::IsStarterToken(id) && !CharacterWeaponUnlockState::IsStarterWeapon(id);
        for (const RescuedNpcRecord& npc : record.PermanentEvents()->RescuedNpcs)
            goods += npc.CampFunctionUnlocked;
        return goods;
    }

    Button& OfferOf(const std::string& id) {
        UnlockWindow& window = *Ref(World().FindFirst<UnlockWindow>());
        if (!id.empty()) window.Select(id);
        return *window.unlockButton;
    }
    Button& OfferOf(const char* keeper, const std::string& id) {
        TalkTo(*this, keeper);
        return OfferOf(id);
    }
};

TEST_F(Purchases, GoodsAndCrystalsChangeInOneWriteOrNotAtAll) {
    const std::pair<const char*, std::function<Button&()>> offers[] = {
        {"upgrade", [this]() -> Button& { return OfferOf("AssistantRobot", ""); }},
        {"token", [this]() -> Button& { return OfferOf("Antiquarian", "S_ManaToken"); }},
        {"weapon", [this]() -> Button& { return OfferOf("BlackSmith", "Bow"); }},
        {"item",
         [this]() -> Button& {
             Use(*this, Find<OpenItemUnlocker>());
             return OfferOf("");
         }},
        {"skin",
         [this]() -> Button& {
             TalkTo(*this, "Illusionist");
             auto& wardrobe = Find<SkinSelectionPanel>();
             for (int page = 0; page < 10 && !wardrobe.actionButton->IsInteractable(); ++page)
                 wardrobe.ShowNextPage();
             return *wardrobe.actionButton;
         }},
        {"facility", [this]() -> Button& {
             InRunEventPermanentState progress = InRunEventPersistence::LoadPermanentState();
             progress.TryGetRescueRecord("Cook")->CampFunctionUnlocked = false;
             InRunEventPersistence::SavePermanentState(progress, true, true);
             TalkTo(*this, "Cook");
             return *Find<CampNpcFunctionUnlockPanel>().confirmButton;
         }}};

    StartInFullCamp(*this, true, 5000);
    for (const auto& [name, openOffer] : offers) {
        SCOPED_TRACE(name);
        Button& buy = openOffer();
        const std::size_t goods = GoodsIn(Stored());
        const std::int32_t crystals = Crystals();
        {
            const LogCapture refusal;
            const FullDisk disk;
            Click(buy);
        }
        // What is live goes into the next write of any kind.
        for (const MainProgressData& record : {Stored(), SaveManager::Instance()->MainProgress()}) {
            EXPECT_EQ(GoodsIn(record), goods);
            EXPECT_EQ(record.CurrencyBalance(), crystals);
        }
        EXPECT_EQ(Crystals(), crystals);

        MainSaveWatch watch;
        std::optional<MainProgressData> firstWrite;
        const Subscription payments = CurrencyManager::OnUpdateCurrency.Subscribe([&](std::int32_t) {
            if (watch.Writes() == 1) firstWrite = Stored();
        });
        Click(buy);
        ASSERT_TRUE(firstWrite);
        ASSERT_LT(Crystals(), crystals);
        for (const MainProgressData& record : {*firstWrite, Stored()}) {
            EXPECT_EQ(GoodsIn(record), goods + 1);
            EXPECT_EQ(record.CurrencyBalance(), Crystals());
        }
        if (World().FindFirst<UnlockWindow>() ? !GameplayInputGate::IsLocked()
                                              : Find<SkinSelectionPanel>().IsOpen())
            PressKey(key::kEscape);
        ASSERT_TRUE(RunUntil([] { return !IsCampInteractionBlocked(); }, 30));
        Run(0.5);
    }

    const MainProgressData before = Stored();
    StartInCamp(*this);
    EXPECT_EQ(GoodsIn(Stored()), GoodsIn(before));
    EXPECT_EQ(Crystals(), before.CurrencyBalance());
}

TEST_F(Purchases, ARepairThatCannotBeSavedDoesNotBegin) {
    StartInFullCamp(*this, true, 1000);
    WeaponStand& altar = Find("OrbAltar").Get<WeaponStand>();
    bool hasBegun = false;
    {
        const LogCapture refusal;
        const FullDisk disk;
        hasBegun = altar.repairPresentation->TryPlay(&altar);
    }
    EXPECT_FALSE(hasBegun || IsCampInteractionBlocked());
    EXPECT_EQ(Crystals(), 1000);
    EXPECT_EQ(Stored().CurrencyBalance(), 1000);
}

}  // namespace
}  // namespace game
