#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/ship_effects.h"
#include "camp/npcs/camp_npc_controller.h"
#include "engine/render/light.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "tutorials/camp_dialogue_trigger.h"

#include <regex>

namespace game {
namespace {

class CampLooks : public PlayFixture {
protected:
    // No text on the screen is a raw key, has an open placeholder, or is Chinese in English. Lists begin at
    // their top.
    void LookAndClose(const std::string& name, const std::string& language) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(IsCampInteractionBlocked());
        static const std::regex unfinished(R"([A-Za-z]_[A-Z]|\{\d|SkillAttributeValue)"),
            tags("<sprite[^>]*>");
        for (const Label* label : World().FindAll<Label>()) {
            const std::string text = std::regex_replace(std::string(label->Text()), tags, "");
            const bool isChinese =
                std::ranges::any_of(text, [](unsigned char lead) { return lead >= 0xE4 && lead <= 0xE9; });
            EXPECT_FALSE(std::regex_search(text, unfinished) || (isChinese && language == "en")) << text;
        }
        for (const ScrollView* list : World().FindAll<ScrollView>())
            EXPECT_NEAR(list->VerticalPosition(), 1, 0.001f);
        SavePicture(Format("camp_{0}_{1}", language, name));
        PressKey(key::kEscape);
        Run(0.5);
    }
};

TEST_F(CampLooks, EveryWindowHasItsWordsInBothLanguages) {
    for (const std::string language : {"en", "zh-Hans"}) {
        SCOPED_TRACE(language);
        StartInCamp(*this, {.language = language}, [] { InRunEventPersistence::ResetNpcRescueProgress(); });
        SavePicture(Format("camp_{0}_empty", language));

        StartInFullCamp(*this, false, 60, {.language = language});
        SavePicture(Format("camp_{0}_newcomers", language));
        TalkTo(*this, "BlackSmith");
        TalkTo(*this, "BlackSmith");
        LookAndClose("facility", language);

        StartInFullCamp(*this, true, 120, {.language = language});
        Find<ShipElectric>().DebugPlayAllNow();
        Step(5);
        SavePicture(Format("camp_{0}_full", language));
        for (const char* npcId : {"BlackSmith", "Antiquarian", "AltarRestorer", "BookSpirit", "Mage",
                                  "Illusionist", "AssistantRobot"}) {
            TalkTo(*this, npcId);
            LookAndClose(npcId, language);
        }
        Use(*this, Find<OpenItemUnlocker>());
        LookAndClose("ship", language);
        Use(*this, Find<CampWeaponSkillBox>());
        LookAndClose("box", language);
    }
}

TEST_F(CampLooks, TheWreckCracklesAndAsksToBeLookedAtUntilItWas) {
    StartInCamp(*this);
    const SpriteRenderer& mark = Find<ShipExclamationMarkHint>().Get<SpriteRenderer>();
    EXPECT_FALSE(mark.IsEnabled());
    ASSERT_TRUE(CampDialogueTrigger::ResetArea("item"));
    EXPECT_TRUE(mark.IsEnabled());

    ShipElectric& leaks = Find<ShipElectric>();
    const auto arcs = [&] {
        return std::ranges::count_if(leaks.Object().GetAllBelow<SpriteRenderer>(), &Component::IsEnabled);
    };
    const Light& fire = Find("Firelight").Get<Light>();
    const float glow = fire.intensity;
    leaks.DebugStopAllNow();
    EXPECT_EQ(arcs(), 0);
    leaks.DebugRebuildRuntimePoints();
    EXPECT_TRUE(RunUntil([&] { return arcs() > 0; }, leaks.maxIdleTime));
    EXPECT_NE(fire.intensity, glow);
    EXPECT_TRUE(RunUntil([&] { return arcs() == 0; }, 3));
    leaks.DebugPlayAllNow();
    EXPECT_EQ(arcs(), std::ssize(leaks.electricPoints));

    PutPrincessAt(*this, Find<OpenItemUnlocker>().Transform().Position().XY());
    EXPECT_TRUE(RunUntil([&] { return !mark.IsEnabled(); }, 30));
}

}  // namespace
}  // namespace game
