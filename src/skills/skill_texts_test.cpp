#include "skills/skill_texts.h"

#include "engine/scene/rect_transform.h"
#include "engine/ui/text/label.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/skill.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"

#include <gmock/gmock.h>

#include <cmath>

namespace game {
namespace {

class SkillWords : public PlayFixture, public ::testing::WithParamInterface<const char*> {
protected:
    static void ExpectFits(Label& label) {
        const Vector2 needed = label.Layout().Size(), room = label.Rect().LocalRect().Size();
        EXPECT_LE(needed.x, room.x + 1) << label.Text();
        EXPECT_LE(needed.y, room.y + 1) << label.Text();
    }
    static float LightOf(const Color& color) {
        const auto linear = [](float part) { return std::pow(part, 2.2f); };
        return 0.2126f * linear(color.r) + 0.7152f * linear(color.g) + 0.0722f * linear(color.b);
    }
    // Cards and tooltips are cream. Small letters need a contrast of 4.5 to 1.
    static void ExpectReadable(Label& label) {
        const float plate = LightOf(ToColor({0xf6, 0xec, 0xd6}));
        for (const TextQuad& letter : label.Layout().Quads()) {
            const Color ink = letter.takesTextColor ? letter.color * label.Color() : letter.color;
            ASSERT_GE((plate + 0.05f) / (LightOf(ink) + 0.05f), 4.5f) << label.Text();
        }
    }
    static void ExpectNumbers(const Label& label, const SkillDataSO& record, std::int32_t level) {
        const std::vector<float> values = record.GetSkillAttributeValues(level);
        const std::vector<std::string> formats =
            SkillTexts::ExtractFormatsFromDescription(record.Description);
        ASSERT_EQ(formats.size(), values.size());
        for (std::size_t i = 0; i < values.size(); ++i) {
            const std::string number = SkillDataSO::FormatValue(values[i], formats[i]);
            EXPECT_THAT(label.Text(), ::testing::HasSubstr(">" + number + "<"));
            // A rounding format must not show another number than the one that the skill works with.
            EXPECT_NEAR(std::stof(number), values[i] * (formats[i] == "percent" ? 100 : 1), 0.001)
                << label.Text();
        }
        EXPECT_EQ(label.Text().find_first_of("{_"), std::string::npos) << label.Text();
    }
};

// The longest text of a card is that of an upgrade, which shows each number before and after.
TEST_P(SkillWords, EveryCardAndTooltipShowsItsNumbersAndHasRoomForThem) {
    StartAtFirstShop(*this, {.language = GetParam()});
    SkipToLoot(*this);
    OpenChest(*this);
    const std::vector<SkillOptionUI*> cards = OfferedCards(*this);
    SkillOptionUI& card = *cards.at(0);
    SkillInventorySystem& inventory = Find<SkillInventorySystem>();
    std::vector<std::pair<std::size_t, SkillDataSO*>> byLength;

    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict()) {
        SCOPED_TRACE(id);
        SkillItemUI* slot = nullptr;
        for (std::int32_t level = 1; level <= std::min(record->MaxStack, 5); ++level) {
            card.SetSkillData(*record, false, nullptr);
            ExpectNumbers(*card.descriptionText, *record, level);
            for (const Ref<Label>& label : {card.nameText, card.descriptionText, card.restText})
                ExpectFits(*label);
            for (const Ref<Label>& label : {card.descriptionText, card.restText}) ExpectReadable(*label);

            inventory.AddSkillItem(record.Get());
            slot = inventory.GetSkillItem(record.Get());
            ExpectNumbers(*slot->tooltipText, *record, level);
        }
        slot->OnPointerEnter(nullptr);
        Step();
        ExpectFits(*slot->tooltipText);
        ExpectReadable(*slot->tooltipText);
        byLength.emplace_back(card.descriptionText->Text().size(), record.Get());
        inventory.RemoveSkillItem(record.Get(), record->MaxStack);
    }

    std::ranges::stable_sort(byLength, std::greater(), [](const auto& entry) { return entry.first; });
    for (std::size_t i = 0; i < cards.size(); ++i) {
        inventory.AddSkillItem(byLength[i].second);
        cards[i]->SetSkillData(*byLength[i].second, false, nullptr);
    }
    Run(1);
    inventory.GetSkillItem(byLength[0].second)->OnPointerEnter(nullptr);
    Run(0.5);
    SavePicture(std::string("skills_longest_words_") + GetParam());
}

INSTANTIATE_TEST_SUITE_P(Languages, SkillWords, ::testing::Values("en", "zh-Hans"));

}  // namespace
}  // namespace game
