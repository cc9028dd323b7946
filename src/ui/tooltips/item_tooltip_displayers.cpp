/*
 * Fills the tooltip panels of towers, genes and obstacles from a data record. SetData is the way
 * in: it compares the record with a stored snapshot, redoes the hint when its inputs have changed,
 * fills name and picture when the snapshot has changed, and then hands the record to
 * SetSpecificData on each refill. The subclasses redo tags, rarity and mechanism texts on that
 * same flag, and pass their figures through Stat::Change, which lets through only those that
 * differ. The order matters: the flag must be set before either filling step, and a subclass
 * resets its stats whenever the flag is true.
 */
#include "ui/tooltips/item_tooltip_displayers.h"

#include "catalog/black_board/unit_texts.h"
#include "core/language/localization_kit.h"
#include "core/tables/table_row_parser.h"
#include "core/variants/content_variant.h"
#include "economy/unit_moves.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/text/sprite_sheet.h"
#include "engine/ui/widgets/progress_bar.h"
#include "field/entities/base_register.h"
#include "ui/recipe_help/recipe_rows.h"
#include "ui/recipe_help/storage_recipe_button.h"
#include "ui/settlement/damage_source.h"
#include "ui/tooltips/mechanism_explanations.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_layout.h"
#include "ui/widgets/looks/rarity_color_controller.h"

#include <charconv>

namespace game {

REGISTER_TYPE(ItemTooltipDisplayer)
    .Base<TooltipDisplayer>()
    .Field("nameText", &ItemTooltipDisplayer::nameText)
    .Field("descriptionText", &ItemTooltipDisplayer::descriptionText)
    .Field("iconImage", &ItemTooltipDisplayer::iconImage)
    .Field("mechDescriptionText", &ItemTooltipDisplayer::mechDescriptionText)
    .Field("mechTagEffectText", &ItemTooltipDisplayer::mechTagEffectText)
    .Field("mechDescriptionText2", &ItemTooltipDisplayer::mechDescriptionText2)
    .Field("mechTagEffectText2", &ItemTooltipDisplayer::mechTagEffectText2)
    .Field("itemTags", &ItemTooltipDisplayer::itemTags)
    .Field("rarityColorController", &ItemTooltipDisplayer::rarityColorController)
    .Field("rarityText", &ItemTooltipDisplayer::rarityText)
    .Field("mechGroups", &ItemTooltipDisplayer::mechGroups)
    .Field("mechGroups2", &ItemTooltipDisplayer::mechGroups2)
    .Field("mechTagEffectColors", &ItemTooltipDisplayer::mechTagEffectColors)
    .Field("meBody", &ItemTooltipDisplayer::meBody)
    .Field("meDescTexts", &ItemTooltipDisplayer::meDescTexts);
REGISTER_TYPE(TowerTooltipDisplayer)
    .Base<ItemTooltipDisplayer>()
    .Field("AttackText", &TowerTooltipDisplayer::AttackText)
    .Field("DpsText", &TowerTooltipDisplayer::DpsText)
    .Field("AttackSpeedText", &TowerTooltipDisplayer::AttackSpeedText)
    .Field("AttackRangeText", &TowerTooltipDisplayer::AttackRangeText)
    .Field("HpText", &TowerTooltipDisplayer::HpText)
    .Field("CriticText", &TowerTooltipDisplayer::CriticText)
    .Field("ChargeTimeIcon", &TowerTooltipDisplayer::ChargeTimeIcon);
REGISTER_TYPE(GeneTooltipDisplayer)
    .Base<ItemTooltipDisplayer>()
    .Field("hpText", &GeneTooltipDisplayer::hpText);

namespace {

// The figures at which a bar is empty or full.
constexpr float kFullAttack = 100, kFullDps = 300, kFullHp = 150, kFullCritic = 100;
constexpr float MinAttackSpeedBarValue = 0, MaxAttackSpeedBarValue = 4;
// A range of 4.5 fills half of the bar: (4.5 - 2) / (7 - 2).
constexpr float MinAttackRangeBarValue = 2, MaxAttackRangeBarValue = 7;
constexpr float MinChargeTimeBarSeconds = 2, MaxChargeTimeBarSeconds = 10;

constexpr std::string_view CtrlHideKey = "CtrlHide", CtrlHideAndAltShowRecipeKey = "CtrlHideAndAltShowRecipe";
// These serve both the panel's speed row and DescribeFigures, so the two show the same heading.
constexpr std::string_view AttackSpeedTooltipKey = "Attack Speed", ChargeTimeTooltipKey = "Charge Time";
// The headings of a tower's figures, in their order.
constexpr std::string_view kRowKeys[] = {"Attack",       "Dps", AttackSpeedTooltipKey,
                                         "Attack Range", "Hp",  "Critic"};

void SetShown(SceneObject* object, bool isShown) {
    if (object) object->SetActive(isShown);
}

// Switches the whole object that holds the component, so whatever else sits on it or below it goes
// too.
void SetShown(const Component* part, bool isShown) {
    if (part) part->Object().SetActive(isShown);
}

// Null for an object without a parent and past either end: step -1 from the first child gives
// index -1.
SceneObject* SiblingOf(const SceneObject& object, int step) {
    const int index = object.SiblingIndex() + step;
    const SceneObject* parent = object.Parent();
    return parent && index >= 0 && index < parent->ChildCount() ? &parent->Child(index) : nullptr;
}

// Looks only at the very next sibling and checks its name, so that a panel without a divider there
// doesn't have some other part hidden.
SceneObject* DividerAfter(const SceneObject& object) {
    SceneObject* next = SiblingOf(object, 1);
    return next && next->Name().find("Divider") != std::string::npos ? next : nullptr;
}

// A null holder, a child that isn't there and a child without a T all give null, so the caller has
// one check to make.
template <class T>
T* PartOf(const SceneObject* holder, std::string_view name) {
    const SceneObject* child = holder ? holder->FindChild(name) : nullptr;
    return child ? child->TryGet<T>() : nullptr;
}

// A panel is refilled when the language changes, so its labels need no binding.
void Write(const Ref<Label>& label, std::string_view table, std::string_view key,
           const TextArguments& arguments = {}) {
    TooltipTextBinding::SetResolved(label.Get(), LocalizationKit::GetLocalizedText(table, key, arguments));
}

// An empty key also clears the text, so no words of an earlier record stay behind in the hidden
// group.
void SetMechGroup(std::span<const Ref<SceneObject>> group, const Ref<Label>& text, const std::string& key,
                  const TextArguments& arguments) {
    for (const Ref<SceneObject>& member : group) SetShown(member.Get(), !key.empty());
    if (key.empty())
        TooltipTextBinding::SetResolved(text.Get(), "");
    else
        Write(text, "Mech", key, arguments);
}

TextArgument ToArgument(const TableValue& value) {
    return value.IsNumber() ? TextArgument(static_cast<float>(value.Number())) : TextArgument(value.ToText());
}

// The two descriptions share one list of values: the second gets what the first leaves.
std::pair<TextArguments, TextArguments> SplitParamsForDescriptions(const TowerTooltipData& tower) {
    // If the first description uses {0} and {1}, the count is 2: of the values a, b, c it gets a
    // and b, and c becomes the first value of the second list. The numbering of the second
    // description thus starts again at 0.
    const std::int32_t firstCount = TowerTooltipDisplayer::CountPlaceholders(tower.MechDescription);
    TextArguments first, second;
    for (const TableValue& value : TableRowParser::ParseMechData(tower.TagParams))
        (std::ssize(first) < firstCount ? first : second).push_back(ToArgument(value));
    return {std::move(first), std::move(second)};
}

}  // namespace

// The greatest value is part of the comparison because the text may show it: 50 of 100 turning
// into 50 of 150 must be written again though the value is the same. NaN counts as equal to NaN
// here; a plain comparison would find it changed on each refill. Without a text the answer is
// false, so a caller may use the text freely after true.
bool ItemTooltipDisplayer::Stat::Change(float value, float fill, std::int64_t most) {
    const bool isMostKnown = std::exchange(shownMost, most) == most;
    if (!text || (isMostKnown && shown && (*shown == value || (std::isnan(*shown) && std::isnan(value)))))
        return false;
    shown = value;
    // The bar is looked for below the text's parent, so a text needs a parent, while the bar
    // itself may be missing.
    if (auto* bar = text->Object().Parent()->TryGetBelow<ProgressBar>(true)) bar->SetFill(fill);
    return true;
}

bool ItemTooltipDisplayer::UseRecipeButtonHint() {
    return MobileTooltipInteraction::Enabled() || StorageRecipeButton::HasActiveButton();
}

// A null record reaches the base class and goes no further, which leaves the labels and the flag
// as the last record set them.
void ItemTooltipDisplayer::SetData(TooltipDataPtr record) {
    TooltipDisplayer::SetData(record);
    if (!record) return;
    // Must come before SetCommonData and SetSpecificData: the first is called only on this flag,
    // and the second asks for it through StaticContentChanged.
    staticContentChanged_ = staticContent_.Update(*record, PresentationRevision());
    const bool usesRecipeButton = UseRecipeButtonHint();
    // The hint also depends on things outside the record: where the panel is used, whether a
    // recipe button is there, and the shop phase. Each is compared with its value at the last
    // refresh, so the recipe rows aren't built on each refill.
    if (staticContentChanged_ || currentUsageContext != previousUsageContext_ ||
        usesRecipeButton != previousRecipeButtonHint_ || unit_moves::IsShopPhase() != wasShopPhase_) {
        RefreshHint(*record, usesRecipeButton);
        previousUsageContext_ = currentUsageContext;
        previousRecipeButtonHint_ = usesRecipeButton;
        wasShopPhase_ = unit_moves::IsShopPhase();
        RequestLayout();
    }
    if (staticContentChanged_) SetCommonData(*record);
    // Not tied to the flag, since figures such as health may change while the rest of the record
    // stays the same.
    SetSpecificData(*record);
}

void ItemTooltipDisplayer::RefreshHint(const ITooltipData& record, bool usesRecipeButton) {
    const SceneObject* hideTipsText = UIPanel ? UIPanel->FindPath("Body_HideTips/Text_HideTips") : nullptr;
    auto* hint = hideTipsText ? hideTipsText->TryGet<Label>() : nullptr;
    if (!hint) return;
    SceneObject& hideTipsBody = *hint->Object().Parent();
    // Read once, before the first SetActive below overwrites it. The optional tells "not read yet"
    // from "hidden", and the desktop branch can return to this state after the recipe branch has
    // switched the body.
    if (!desktopHideTipsVisible_) desktopHideTipsVisible_ = hideTipsBody.IsActiveSelf();
    // Nobody is sent to look for the recipes of the dragon, or of an item that has none, nor in a fight,
    // where the list doesn't open.
    const bool hasRecipesToShow = currentUsageContext == TooltipUsageContext::Field &&
                                  unit_moves::IsShopPhase() && !BuildRecipeRows(record.ID).empty();
    // With a recipe button the body shows only when there are recipes to open. Without one it
    // keeps its first visibility, and only the wording depends on the recipes.
    if (usesRecipeButton) {
        hideTipsBody.SetActive(hasRecipesToShow);
        hint->SetSheet(Load<SpriteSheet>("Sprite Assets/CheckRecipes"));
        Write(hint, "UI_Mobile", "Recipe_TapHint");
    } else {
        hideTipsBody.SetActive(*desktopHideTipsVisible_);
        Write(hint, TooltipTableName, hasRecipesToShow ? CtrlHideAndAltShowRecipeKey : CtrlHideKey);
    }
}

void ItemTooltipDisplayer::SetCommonData(const ITooltipData& record) {
    // Only ids that begin with P or T have their texts looked up here; for others the labels are
    // left alone at this step.
    if (record.ID.starts_with('P') || record.ID.starts_with('T')) {
        TooltipTextBinding::SetResolved(nameText.Get(), UnitTexts::Name(record.ID));
        TooltipTextBinding::SetResolved(descriptionText.Get(), UnitTexts::Description(record.ID));
    }
    if (!iconImage || !record.Sprite) return;
    Ref<Sprite> picture = ContentVariantRuntime::ResolveSprite(record.Sprite);
    // The skin is applied before name and picture are read, so both follow it. The name replaces
    // the one written above, which is why this comes second.
    if (BaseRegister::IsDragonTowerId(record.ID)) {
        DamageSource dragon = DamageSource::Resolve(record.ID);
        dragon.ApplySkin();
        TooltipTextBinding::SetResolved(nameText.Get(), dragon.name);
        picture = dragon.picture;
    }
    iconImage->SetSprite(picture);
}

// Tags fill the slots in order. With three slots and one tag, the second and third slots are
// hidden; tags beyond the last slot aren't shown. A tag without a sprite hides its slot too, so no
// picture of an earlier record remains.
void ItemTooltipDisplayer::SetTags(std::span<const EItemTag> tags) {
    for (std::size_t i = 0; i < itemTags.size(); ++i) {
        Sprite* icon = i < tags.size() ? GetTagSprite(tags[i]) : nullptr;
        SetShown(itemTags[i].Get(), icon != nullptr);
        if (auto* image = icon && itemTags[i] ? itemTags[i]->TryGetBelow<Image>(true) : nullptr)
            image->SetSprite(icon);
    }
    // The line between rarity and families has nothing to part where there are none.
    if (SceneObject* row = itemTags.empty() || !itemTags[0] ? nullptr : itemTags[0]->Parent())
        SetShown(SiblingOf(*row, -1), !tags.empty());
}

void ItemTooltipDisplayer::SetRarity(std::int32_t rarity) {
    const auto rank = static_cast<EItemRarity>(rarity);
    if (rarityColorController) {
        // The badges beside the panel take the material of the same rank, so they change together
        // with the panel.
        rarityColorController->SetRarity(rank);
        badgeStrip.SetBuffBadgeMaterial(rarityColorController->GetMaterialByRarity(rank));
    }
    // The rank's enum name is the key in the table, so renaming a rank needs the same change
    // there.
    Write(rarityText, "UI_Handbook", EnumName(rank));
}

void ItemTooltipDisplayer::SetMechGroups(const std::string& dataId, const TextArguments& mechParams) {
    SetMechGroup(mechGroups, mechDescriptionText, dataId, mechParams);
}

void ItemTooltipDisplayer::SetMechGroups2(const std::string& dataId, const TextArguments& mechParams) {
    // An id "T1" becomes the key "T1_2". An empty id must stay empty: with the suffix it would
    // count as a key, and the group would show instead of hiding.
    SetMechGroup(mechGroups2, mechDescriptionText2, dataId.empty() ? dataId : dataId + "_2", mechParams);
}

void ItemTooltipDisplayer::SetMechTagEffect(Label* line, std::int32_t state) {
    if (!line) return;
    SetShown(line, state != TowerTooltipData::NoTagEffect);
    // Only the inactive state takes the first colour. If the list is too short, the line keeps the
    // colour it has.
    const std::size_t color = state == TowerTooltipData::TagEffectInactive ? 0 : 1;
    if (color < mechTagEffectColors.size()) line->SetColor(mechTagEffectColors[color]);
    switch (state) {
        case TowerTooltipData::NoTagEffect: TooltipTextBinding::SetResolved(line, ""); break;
        case TowerTooltipData::TagEffectInactive: Write(line, TooltipTableName, "MechNotActive"); break;
        case TowerTooltipData::TagEffectActive: Write(line, TooltipTableName, "MechActive"); break;
        // Any state other than the three named ones is itself the number put into the text, shown
        // in the active colour.
        default: Write(line, TooltipTableName, "MechCount", {state});
    }
}

void ItemTooltipDisplayer::SetMEGroups(std::span<const MechanismExplanationType> types) {
    using Explanations = MechanismExplanationTypeExtensions;
    // Without a body nothing is shown, and the texts in the list aren't touched.
    if (!meBody) return;
    const std::vector<MechanismExplanationType> shown = Explanations::GetDistinctDisplayTypes(types);
    // All children go first, headings included, because the last record may have shown more of
    // them. The loop below then brings back a pair for each kind.
    for (int i = 0; i < meBody->ChildCount(); ++i) meBody->Child(i).SetActive(false);
    SetShown(SiblingOf(*meBody, 1), !shown.empty());
    // Kinds beyond the number of texts are left out. The entries used must be set, since the
    // heading is found from the text's own object, one step before it.
    for (std::size_t i = 0; i < std::min(shown.size(), meDescTexts.size()); ++i) {
        SetShown(meDescTexts[i].Get(), true);
        SetShown(SiblingOf(meDescTexts[i]->Object(), -1), true);
        Write(meDescTexts[i], Explanations::TableName, Explanations::GetLocalizationKey(shown[i]));
    }
}

void TowerTooltipDisplayer::OnCreate() {
    ItemTooltipDisplayer::OnCreate();
    // The order must match the Row enum, because WriteStats and ShowLabels use a Row as the index.
    stats_ = {{{AttackText}, {DpsText}, {AttackSpeedText}, {AttackRangeText}, {HpText}, {CriticText}}};
    const SceneObject* speedRow = AttackSpeedText ? AttackSpeedText->Object().Parent() : nullptr;
    attackSpeedLabelIcon_ = PartOf<Image>(speedRow, "Icon");
    attackSpeedHeaderText_ = PartOf<Label>(speedRow, "Text_Header");
    // Kept so that a tower with an attack speed gets its icon back after one with a charge time
    // was shown in the same panel.
    if (attackSpeedLabelIcon_) defaultAttackSpeedIcon_ = attackSpeedLabelIcon_->Sprite();
}

void TowerTooltipDisplayer::SetSpecificData(const ITooltipData& record) {
    const auto* tower = dynamic_cast<const TowerTooltipData*>(&record);
    if (!tower) return;
    // Done on each refill, as a trap's range row depends on its current range and can come or go
    // while the lasting part stays the same.
    ShowLabels(*tower);
    if (StaticContentChanged()) {
        SetAttackSpeedPresentation(tower->UsesChargeTimeDisplay);
        // Forces every figure to be written again, because an equal value may need another bar: 3
        // fills 0.75 of the bar as an attack speed, but 0.875 as a charge time. It has to come
        // before WriteStats.
        for (Stat& stat : stats_) stat.shown.reset();
        SetTags(tower->Tags);
        SetRarity(tower->Rarity);
        SetMechanisms(*tower);
    }
    WriteStats(*tower);
}

bool TowerTooltipDisplayer::HasStat(const TowerTooltipData& tower, Row row) {
    // Walls and the dragon show health alone, whatever other figures their records hold.
    if (tower.IsWall || BaseRegister::IsDragonTowerId(tower.ID)) return row == kHp;
    const bool isTrap =
        std::ranges::count(tower.MechanismExplanationTypes, MechanismExplanationType::Trap) > 0;
    // It strikes when it is stepped on: how much that is in a second lies with the enemies. Spikes reach no
    // farther than they are, unless a charm makes them longer.
    return !isTrap || (row != kDps && (row != kRange || tower.AttackRange > 0));
}

// The separator before a row shows only when that row does and some row above it does too. For a
// wall only health remains, and as the first visible row it gets no separator. For a trap without
// range, attack comes first and the separators before speed, health and critic show.
void TowerTooltipDisplayer::ShowLabels(const TowerTooltipData& tower) {
    bool isFirst = true;
    for (std::size_t i = 0; i < stats_.size(); ++i) {
        if (!stats_[i].text) continue;
        SceneObject& row = *stats_[i].text->Object().Parent()->Parent();
        const bool isShown = HasStat(tower, static_cast<Row>(i));
        // The layout is requested only when a row really appears or goes, since this runs on each
        // refill.
        if (row.IsActiveSelf() != isShown) RequestLayout();
        row.SetActive(isShown);
        if (i > 0) SetShown(SiblingOf(row, -1), isShown && !isFirst);
        isFirst = isFirst && !isShown;
    }
}

// A missing charge icon falls back to the usual one, while the heading still changes.
void TowerTooltipDisplayer::SetAttackSpeedPresentation(bool isChargeTime) {
    Write(attackSpeedHeaderText_, TooltipTableName,
          isChargeTime ? ChargeTimeTooltipKey : AttackSpeedTooltipKey);
    if (attackSpeedLabelIcon_)
        attackSpeedLabelIcon_->SetSprite(isChargeTime && ChargeTimeIcon ? ChargeTimeIcon
                                                                        : defaultAttackSpeedIcon_);
}

std::string TowerTooltipDisplayer::FigureText(const TowerTooltipData& tower, Row row) {
    switch (row) {
        case kAttack: return TowerTooltipCombatUtility::FormatAttack(tower.Attack, "F1");
        case kDps: return Format("{0:F1}", tower.AttackDPS);
        case kSpeed: return Format("{0:F1}", tower.AttackSpeed);
        case kRange: return Format("{0:F1}", tower.AttackRange);
        case kHp: return tower.HealthText();
        // The chance is held in percent already, so 25 gives "25%" and fills a quarter of the bar.
        case kCritic: return Format("{0:F0}%", tower.AttackCritic);
        case kRowCount: break;
    }
    return "";
}

void TowerTooltipDisplayer::WriteStats(const TowerTooltipData& tower) {
    const auto write = [&](Row row, float value, float fill, std::int64_t most = 0) {
        // Change is true only for a row that has a text, so it can be used here unchecked. Hidden
        // rows are written as well, so they are up to date when ShowLabels brings them back.
        if (stats_[row].Change(value, fill, most)) stats_[row].text->SetText(FigureText(tower, row));
    };
    write(kAttack, tower.Attack, tower.Attack / kFullAttack);
    write(kDps, tower.AttackDPS, tower.AttackDPS / kFullDps);
    write(kSpeed, tower.AttackSpeed,
          tower.UsesChargeTimeDisplay
              ? CalculateChargeTimeBarValue(tower.AttackSpeed)
              : CalculateBarValueInRange(tower.AttackSpeed, MinAttackSpeedBarValue, MaxAttackSpeedBarValue));
    write(kRange, tower.AttackRange,
          CalculateBarValueInRange(tower.AttackRange, MinAttackRangeBarValue, MaxAttackRangeBarValue));
    // Health alone passes its greatest value, so a change in that rewrites the text even when the
    // health is the same.
    write(kHp, tower.Hp, tower.Hp / kFullHp, tower.MostHp);
    write(kCritic, tower.AttackCritic, tower.AttackCritic / kFullCritic);
}

// A line may end between two figures, but not within one.
std::string ItemTooltipDisplayer::DescribeFigure(const std::string& heading, std::string_view value) {
    constexpr std::string_view kFixedBlank = "\u00A0";
    return Format("{0}{1}<b>{2}</b>", ReplaceAll(heading, " ", kFixedBlank), kFixedBlank, value);
}

// Uses HasStat and FigureText just as the panel does, so the list leaves out the same rows and
// gives the same figures. It needs no panel.
std::vector<std::string> TowerTooltipDisplayer::DescribeFigures(const TowerTooltipData& tower) {
    std::vector<std::string> figures;
    for (int i = 0; i < kRowCount; ++i) {
        const auto row = static_cast<Row>(i);
        if (!HasStat(tower, row)) continue;
        const std::string_view heading =
            row == kSpeed && tower.UsesChargeTimeDisplay ? ChargeTimeTooltipKey : kRowKeys[row];
        figures.push_back(DescribeFigure(LocalizationKit::GetLocalizedText(TooltipTableName, heading),
                                         FigureText(tower, row)));
    }
    return figures;
}

std::vector<std::string> TowerTooltipDisplayer::DescribeMechanisms(const TowerTooltipData& tower) {
    // The record's descriptions serve only to tell whether there is a text and how many values it
    // takes; the words come from the "Mech" table, under the id and the id with "_2".
    const auto [first, second] = SplitParamsForDescriptions(tower);
    std::vector<std::string> texts;
    if (!tower.MechDescription.empty())
        texts.push_back(LocalizationKit::GetLocalizedText("Mech", tower.ID, first));
    if (!tower.MechDescription2.empty())
        texts.push_back(LocalizationKit::GetLocalizedText("Mech", tower.ID + "_2", second));
    return texts;
}

// Each tag line is set after its group, so that if it is one of the group's members, its own state
// decides last whether it shows.
void TowerTooltipDisplayer::SetMechanisms(const TowerTooltipData& tower) {
    const auto [first, second] = SplitParamsForDescriptions(tower);
    SetMechGroups(tower.MechDescription.empty() ? "" : tower.ID, first);
    SetMechTagEffect(mechTagEffectText.Get(), tower.MechTagEffectState);
    SetMechGroups2(tower.MechDescription2.empty() ? "" : tower.ID, second);
    SetMechTagEffect(mechTagEffectText2.Get(), tower.MechTagEffectState2);
    SetMEGroups(tower.MechanismExplanationTypes);
}

// Turned round, because a shorter charge is better: 2 seconds fill the bar, 6 fill half of it, and
// 10 or more leave it empty.
float TowerTooltipDisplayer::CalculateChargeTimeBarValue(float seconds) {
    return 1 - CalculateBarValueInRange(seconds, MinChargeTimeBarSeconds, MaxChargeTimeBarSeconds);
}

float TowerTooltipDisplayer::CalculateBarValueInRange(float value, float min, float max) {
    // Equal bounds would divide by zero, so they give an empty bar. Values outside the bounds stop
    // at the ends: a range of 8 between 2 and 7 gives 1, not 1.2.
    return min == max ? 0 : Clamp01((value - min) / (max - min));
}

// Goes by the highest number, not by how many braces there are: "{0} {0}" gives 1, and "{2}" alone
// gives 3, since values are handed out by position.
std::int32_t TowerTooltipDisplayer::CountPlaceholders(std::string_view text) {
    std::int32_t count = 0;
    const char* end = text.data() + text.size();
    // The search goes on one character after the last brace, so in "{{1}" the first brace fails
    // and the second still counts, giving 2.
    for (std::size_t open = text.find('{'); open != text.npos; open = text.find('{', open + 1)) {
        std::uint16_t index = 0;
        const auto [after, error] = std::from_chars(text.data() + open + 1, end, index);
        // Only digits closed at once by a brace count, so "{x}", "{}" and "{0:F1}" are passed
        // over, as is a number above 65535, which doesn't fit the index.
        if (error == std::errc() && after != end && *after == '}') count = std::max(count, index + 1);
    }
    return count;
}

void GeneTooltipDisplayer::OnCreate() {
    ItemTooltipDisplayer::OnCreate();
    hp_.text = hpText;
}

void GeneTooltipDisplayer::SetCommonData(const ITooltipData& record) {
    const auto* obstacle = dynamic_cast<const ObstacleTooltipData*>(&record);
    // Set for both kinds, so that the icon returns when a gene follows an obstacle in the same
    // panel.
    SetShown(iconImage.Get(), !obstacle);
    // Obstacles carry their own name and description, so the lookup by id is left out for them.
    if (!obstacle) return ItemTooltipDisplayer::SetCommonData(record);
    TooltipTextBinding::SetResolved(nameText.Get(), obstacle->Name);
    TooltipTextBinding::SetResolved(descriptionText.Get(), obstacle->Description);
}

void GeneTooltipDisplayer::SetSpecificData(const ITooltipData& record) {
    const auto* gene = dynamic_cast<const GeneTooltipData*>(&record);
    if (!gene) return;
    if (StaticContentChanged()) {
        const auto* obstacle = dynamic_cast<const ObstacleTooltipData*>(gene);
        const bool isTerrain = dynamic_cast<const TerrainTooltipData*>(gene) != nullptr;
        if (SceneObject* propertyBody = UIPanel ? UIPanel->FindChild("Body_Props") : nullptr) {
            // A terrain tile has no properties to show, so their body goes together with the
            // divider after it.
            propertyBody->SetActive(!isTerrain);
            SetShown(DividerAfter(*propertyBody), !isTerrain);
        }
        hp_.shown.reset();
        // Comes before SetTags: if the divider after the rarity is also the one before the tags, a
        // gene without tags must have it hidden again.
        SetCategoryLayout(obstacle != nullptr);
        SetTags(gene->Tags);
        if (obstacle) {
            // The controller is set directly, because SetRarity would also change the badge
            // material and write a rarity's name where the obstacle's kind belongs.
            if (rarityColorController)
                rarityColorController->SetRarity(isTerrain ? EItemRarity::Rank3 : EItemRarity::Rank1);
            TooltipTextBinding::SetResolved(rarityText.Get(), obstacle->CategoryLabel);
        } else {
            SetRarity(gene->Rarity);
        }
        // Genes have no mechanism texts of their own here; the empty ids clear what the groups
        // held.
        SetMechGroups("");
        SetMechGroups2("");
        SetMEGroups(gene->MechanismExplanationTypes);
    }
    if (hp_.Change(gene->Hp, gene->Hp / kFullHp, gene->MostHp)) hpText->SetText(gene->HealthText());
}

// The tag row is found as the parent of the first tag. Both parts are set for either kind, so a
// gene gets back what an obstacle hid.
void GeneTooltipDisplayer::SetCategoryLayout(bool isObstacle) {
    if (!itemTags.empty() && itemTags.front()) SetShown(itemTags.front()->Parent(), !isObstacle);
    if (rarityText) SetShown(DividerAfter(*rarityText->Object().Parent()), !isObstacle);
}

}  // namespace game
