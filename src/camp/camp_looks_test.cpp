/*
 * Checks what the player sees in the camp: the words in the windows, the signs of life at the
 * wreck, and whether the princess and the things she uses stay visible and within reach. The
 * window test walks through several states of progress in English and Chinese and saves pictures
 * on the way. The last two tests share two helpers, one that finds every place she can walk to and
 * one that collects the bounds of the standing pictures, and compare the two by geometry alone.
 * Both helpers read the running world, so the camp has to be started before they are called.
 */
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/area_trigger.h"
#include "camp/grounds/ship_effects.h"
#include "camp/npcs/camp_npc_controller.h"
#include "engine/bodies/bodies.h"
#include "engine/bodies/collider.h"
#include "engine/render/light.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/entities/player_controller.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "tutorials/camp_dialogue_trigger.h"

#include <regex>
#include <set>

namespace game {
namespace {

class CampLooks : public PlayFixture {
protected:
    // No text on the screen is a raw key, has an open placeholder, or is Chinese in English. Lists begin at
    // their top.
    void LookAndClose(const std::string& name, const std::string& language) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(IsCampInteractionBlocked());
        // "Menu_Title" is caught at "u_T" and "{0} left" at "{0". Sprite tags are cut out first,
        // because the name inside one may look like a key without ever being shown as text.
        static const std::regex unfinished(R"([A-Za-z]_[A-Z]|\{\d|SkillAttributeValue)"),
            tags("<sprite[^>]*>");
        for (const Label* label : World().FindAll<Label>()) {
            const std::string text = std::regex_replace(std::string(label->Text()), tags, "");
            // In UTF-8 the lead bytes 0xE4 to 0xE9 begin the characters U+4000 to U+9FFF, which
            // include the common Chinese ones. The bytes that follow a lead byte lie between 0x80
            // and 0xBF and cannot match. The parameter is unsigned because a signed char would
            // make these bytes negative.
            const bool isChinese =
                std::ranges::any_of(text, [](unsigned char lead) { return lead >= 0xE4 && lead <= 0xE9; });
            EXPECT_FALSE(std::regex_search(text, unfinished) || (isChinese && language == "en")) << text;
        }
        for (const ScrollView* list : World().FindAll<ScrollView>())
            EXPECT_NEAR(list->VerticalPosition(), 1, 0.001f);
        SavePicture(Format("camp_{0}_{1}", language, name));
        // The window has to be gone before the next talk, so closing it is part of every look.
        PressKey(key::kEscape);
        Run(0.5);
    }
    // Wherever she can walk from where she arrives: the middle of her feet, every quarter of a tile.
    std::vector<Vector2> PlacesOnFoot() const {
        constexpr float kStep = 0.25f;
        const auto& feet = PlayerController::MainPlayer()->Get<CircleCollider>();
        std::vector<Vector2> places{feet.Bounds().center.XY()};
        // Cells are counted in whole steps from the start, so the same place reached by two ways
        // compares equal, which sums of floats would not promise.
        std::set<std::pair<int, int>> seen{{0, 0}};
        std::vector<Vector2Int> steps{{0, 0}};
        std::vector<Collider*> touched;
        // The list grows while it is walked, so it is read by index; a push_back could invalidate
        // iterators. The search ends only because colliders close off the ground on all sides.
        for (std::size_t i = 0; i < steps.size(); ++i)
            for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
                const Vector2Int next = steps[i] + step;
                // A blocked cell is remembered as well, so each cell is tested once, however many
                // neighbours it has.
                if (!seen.emplace(next.x, next.y).second) continue;
                const Vector2 place = places.front() + next.ToFloat() * kStep;
                World().Module<Bodies>().OverlapCircle(place, feet.Radius(), touched,
                                                       {LayerMask::All(), false});
                // Her own collider still stands at the start and would block the cells around it,
                // so it doesn't count.
                std::erase(touched, &feet);
                if (!touched.empty()) continue;
                steps.push_back(next);
                places.push_back(place);
            }
        return places;
    }
    // The pictures of all that stands in the camp.
    std::vector<Rect> ThingsThatStand() const {
        std::vector<Rect> things;
        // A thing without a SpriteRenderer on the same object is left out.
        for (const DepthFromHeight* thing : World().FindAll<DepthFromHeight>())
            if (const auto* picture = thing->TryGet<SpriteRenderer>())
                things.push_back(
                    Rect::FromMinMax(picture->Bounds().Min().XY(), picture->Bounds().Max().XY()));
        return things;
    }
};

TEST_F(CampLooks, EveryWindowHasItsWordsInBothLanguages) {
    for (const std::string language : {"en", "zh-Hans"}) {
        SCOPED_TRACE(language);
        StartInCamp(*this, {.language = language}, [] { InRunEventPersistence::ResetNpcRescueProgress(); });
        SavePicture(Format("camp_{0}_empty", language));

        StartInFullCamp(*this, false, 60, {.language = language});
        SavePicture(Format("camp_{0}_newcomers", language));
        // It takes two talks with the same person before the window is looked at.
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
    // Counts the sprites below the wreck that are enabled at this moment; each call counts afresh.
    const auto arcs = [&] {
        return std::ranges::count_if(leaks.Object().GetAllBelow<SpriteRenderer>(), &Component::IsEnabled);
    };
    const Light& fire = Find("Firelight").Get<Light>();
    // Taken before the arcs are stopped. Later any difference will do, whether the light grew or
    // faded.
    const float glow = fire.intensity;
    leaks.DebugStopAllNow();
    EXPECT_EQ(arcs(), 0);
    leaks.DebugRebuildRuntimePoints();
    // After the rebuild an arc has to come by itself, within the longest idle time that the wreck
    // allows.
    EXPECT_TRUE(RunUntil([&] { return arcs() > 0; }, leaks.maxIdleTime));
    EXPECT_NE(fire.intensity, glow);
    EXPECT_TRUE(RunUntil([&] { return arcs() == 0; }, 3));
    leaks.DebugPlayAllNow();
    EXPECT_EQ(arcs(), std::ssize(leaks.electricPoints));

    // No key is pressed here; being at the wreck has to be enough to take the mark away.
    PutPrincessAt(*this, Find<OpenItemUnlocker>().Transform().Position().XY());
    EXPECT_TRUE(RunUntil([&] { return !mark.IsEnabled(); }, 30));
}

// Wherever she can walk, her crown is in sight.
TEST_F(CampLooks, ThePrincessNeverVanishesBehindAnything) {
    StartInFullCamp(*this, true, 0);
    constexpr float kCrown = 0.3f, kEdge = 0.15f;
    const auto& feet = PlayerController::MainPlayer()->Get<CircleCollider>();
    const SpriteRenderer& body =
        PlayerController::MainPlayer()->Object().FindPath("BodyHolder/Body")->Get<SpriteRenderer>();
    const Vector2 start = feet.Bounds().center.XY();
    // Her picture measured from the middle of her feet, so it can be laid over every place without
    // moving her there.
    const Rect look = Rect::FromMinMax(body.Bounds().Min().XY() - start, body.Bounds().Max().XY() - start);
    const std::vector<Rect> things = ThingsThatStand();
    const std::vector<Vector2> places = PlacesOnFoot();
    for (const Vector2 at : places)
        for (const Rect& thing : things) {
            // Take a thing from x = 0 to 2 and y = 0 to 3, and a look from -0.5 to 0.5 across and
            // -0.2 to 1.5 up. At (1, 1.6) her crown begins at 2.8, below the top at 3, so she is
            // covered; at (1, 1.9) it begins at 3.1 and shows. kEdge still calls her covered when
            // up to 0.15 of her sticks out at a side.
            const bool isBehind = at.y + look.y > thing.y,
                       isCovered = at.x + look.x > thing.x - kEdge &&
                                   at.x + look.XMax() < thing.XMax() + kEdge &&
                                   at.y + look.YMax() - kCrown < thing.YMax();
            EXPECT_FALSE(isBehind && isCovered && at.y < thing.YMax()) << at.x << ", " << at.y;
        }
    // If she were shut in at the start, the loops above would pass with next to nothing to
    // compare.
    EXPECT_GT(places.size(), 500u);
}

TEST_F(CampLooks, WhateverSheUsesIsSeenAndReachedOnFoot) {
    StartInFullCamp(*this, true, 0);
    const std::vector<Rect> things = ThingsThatStand();
    const std::vector<Vector2> places = PlacesOnFoot();
    for (const InteractionSpot* spot : World().FindAll<InteractionSpot>()) {
        const auto* area = spot->TryGet<Collider>();
        if (!area || !area->IsTrigger()) continue;
        const Rect reach = Rect::FromMinMax(area->Bounds().Min().XY(), area->Bounds().Max().XY());
        // The middle of her feet has to get inside the area; touching it with their rim doesn't
        // count.
        EXPECT_TRUE(std::ranges::any_of(places, [&](Vector2 place) { return area->Contains(place); }))
            << "She can't walk to " << spot->Object().Path();
        // A spot may have a picture of its own, or belong to a standing thing whose bounds overlap
        // its area.
        EXPECT_TRUE(spot->Object().TryGetBelow<SpriteRenderer>() ||
                    std::ranges::any_of(things, [&](const Rect& thing) { return thing.Overlaps(reach); }))
            << "No picture shows that there is " << spot->Object().Path();
    }
}

}  // namespace
}  // namespace game
