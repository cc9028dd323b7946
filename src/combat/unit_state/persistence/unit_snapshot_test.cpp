/*
 * Checks the codec from end to end on one full unit: its JSON form, the refusal of missing or
 * contradictory parts, random damage, copies, and batches with new ids. FullMetadata and
 * FullSnapshot build the shared sample afresh on each call, so a test can spoil its own without
 * touching the others. One test stands apart and pins the JSON of an empty session state.
 */
#include "combat/ability_system/error_expectations.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/records/gameplay_session_state.h"
#include "engine/base/test_mode.h"
#include "engine/registry/records.h"

#include <gmock/gmock.h>

#include <limits>

namespace game {
namespace {

using Codec = UnitSnapshotCodec;
// The high half uses varied digits and the low half is 2, so the expected text
// 0123456789abcdef0000000000000002 reveals swapped or badly padded halves.
constexpr UnitId kTower(0x0123456789abcdef, 2);
constexpr UnitId kGene(3, 4);
constexpr UnitId kParent(5, 6);

// One of everything that a unit can keep.
UnitPersistenceMetadataPtr FullMetadata() {
    // This identity comes from a unit and has a route but no run source; ofRun below is the
    // reverse. Together they cover both the filled and the absent form of the optional parts.
    const auto ofUnit = AttributeSourceIdentity::Create({.ruleId = "Gene.BouquetVase",
                                                         .instanceKey = "Attack",
                                                         .originalUnit = kGene,
                                                         .contentId = "P_BouquetVase",
                                                         .contentVersion = "gene-v1-7",
                                                         .route = std::span(&kParent, 1)});
    const auto ofRun = AttributeSourceIdentity::Create({.ruleId = "技能.成长",
                                                        .instanceKey = "Slot",
                                                        .runSourceId = "Skill.Growth",
                                                        .contentId = "S_Growth",
                                                        .contentVersion = "1"});
    // Target and save policy are fixed here because the copy and remap code refuses sources that
    // aim at another unit or are saved under another policy.
    const auto source = [](const AttributeSourceIdentityPtr& identity, const char* key,
                           GameplayModifierValue value, std::vector<AttributeDependencyInput> inputs = {}) {
        return UnitAttributeSource::Create({.target = kTower,
                                            .identity = identity,
                                            .attributeKey = key,
                                            .operation = AttributeModifierOperation::BaseValueAdd,
                                            .value = value,
                                            .scope = kPermanentScope,
                                            .savePolicy = AttributeSourceSavePolicy::Unit,
                                            .occurrences = 3,
                                            .dependencies = std::move(inputs)});
    };
    // The largest 64-bit integer is among the values because it would not survive a detour through
    // a double. Progress is given with the blade first, yet the file is expected to list kind 9
    // before kind 12.
    return UnitPersistenceMetadata::Create(
        {{UnitProgressKind::CursedBladeUsed, 1}, {UnitProgressKind::MechanicalSeedPlacedRoundCount, -1}},
        {{UnitAttachmentSlot::Coating, "P_DiamondCoating", "1"}},
        UnitLineage::Create(UnitCreationKind::Combination, {kParent, kGene}),
        {source(ofUnit, "Combat.Attack", {2, 4},
                {{kGene, "Combat.Attack", 7, 0.1f}, {UnitId(), "Count", 0, 3}}),
         source(ofRun, "Combat.MaximumHealth", std::numeric_limits<std::int64_t>::min())},
        {{"Coating.Diamond.MaximumHealthInput", std::numeric_limits<std::int64_t>::max()},
         {"Weight.PersonalPermanentBonus", 1.5f, ofRun}});
}

UnitPersistentSnapshot FullSnapshot() {
    UnitPersistentSnapshot snapshot;
    snapshot.FormatVersion = 8;
    snapshot.UnitId = kTower.ToString();
    snapshot.DefinitionId = "T_Pistol";
    snapshot.Context = UnitContext::Field;
    snapshot.Revision = 12;
    snapshot.Health = 80;
    snapshot.Armor = -3;
    snapshot.Mana = 7;
    snapshot.Metadata = Codec::EncodeMetadata(FullMetadata());
    return snapshot;
}

TEST(UnitSnapshot, EveryKindOfRecordSurvivesTheFile) {
    const UnitPersistentSnapshot snapshot = FullSnapshot();
    const std::string json = RecordToJson(snapshot);
    // Pins the field order and the numbers behind the enums, such as 2 for Field. Saved files
    // contain those numbers, so renumbering an enum has to fail here.
    EXPECT_THAT(
        json,
        testing::StartsWith(
            R"({"FormatVersion":8,"UnitId":"0123456789abcdef0000000000000002","DefinitionId":"T_Pistol","Context":2,"Revision":12,"Health":80,"Armor":-3,"Mana":7,"Metadata":{"Progress":[{"Kind":9,"Value":-1},{"Kind":12,"Value":1}],"Attachments":[{"Slot":1,"ContentId":"P_DiamondCoating","ContentVersion":"1"}],"PermanentSources":[{"Target":)"));
    const auto read = RecordFromJson<UnitPersistentSnapshot>(json);
    ASSERT_TRUE(read);
    const UnitPersistenceMetadataPtr metadata = Codec::ValidatePersistent(*read);
    // Swaps in metadata that has been decoded and encoded, then compares both fields and text: the
    // trip must neither lose nor reorder anything.
    UnitPersistentSnapshot again = *read;
    again.Metadata = Codec::EncodeMetadata(metadata);
    EXPECT_TRUE(HaveEqualFields(again, snapshot));
    EXPECT_EQ(RecordToJson(again), json);
    EXPECT_EQ(RecordToJson(Codec::Clone(*read)), json);

    // Empty lists have to appear as [] because DecodeMetadata refuses a missing list.
    const auto empty = Codec::EncodeMetadata(UnitPersistenceMetadata::Empty());
    EXPECT_EQ(RecordToJson(empty), R"({"Progress":[],"Attachments":[],"PermanentSources":[],)"
                                   R"("MechanismValues":[],"CreationKind":1,"ParentUnits":[]})");
}

TEST(UnitSnapshot, RefusesWhatIsMissingOrContradictsItself) {
    using Snapshot = UnitPersistentSnapshot;
    constexpr char kRoot[] = "单位快照与当前检查点契约不匹配。";
    constexpr char kLists[] = "单位快照缺少机制进度、附着物、永久来源或血缘结构。";
    constexpr char kKinds[] = "数值类型缺失或包含其他类型的矛盾字段。";
    struct Case {
        const char* message;
        std::function<void(Snapshot&)> spoil;
        ErrorKind kind = ErrorKind::Argument;
    };
    const auto source = [](Snapshot& s) -> AttributeSourceSnapshot& {
        return *s.Metadata->PermanentSources->front();
    };
    // back() is the value that has a source, and front() has none; the last case below needs a
    // route to remove.
    const auto mechanism = [](Snapshot& s) -> UnitMechanismValueSnapshot& {
        return *s.Metadata->MechanismValues->back();
    };
    // Version 7 is refused here, so migration has to be a separate step before validation.
    // resize(9) lengthens the dependency list with missing elements. The bad ratio and the NaN
    // pass the check for mixed kinds and fail with an out-of-range error instead.
    const Case cases[] = {
        {kRoot, [](Snapshot& s) { s.FormatVersion = 7; }},
        {kRoot, [](Snapshot& s) { s.FormatVersion = 9; }},
        {kRoot, [](Snapshot& s) { s.DefinitionId = " "; }},
        {kRoot, [](Snapshot& s) { s.Revision = -1; }},
        {kRoot, [](Snapshot& s) { s.Health = -1; }},
        {kRoot, [](Snapshot& s) { s.Mana = -1; }},
        {kRoot, [](Snapshot& s) { s.Context = UnitContext(3); }},
        {kLists, [](Snapshot& s) { s.Metadata.reset(); }},
        {kLists, [](Snapshot& s) { s.Metadata->ParentUnits.reset(); }},
        {"机制进度记录缺失。", [](Snapshot& s) { s.Metadata->Progress->front().reset(); }},
        {"附着物记录缺失。", [](Snapshot& s) { s.Metadata->Attachments->front().reset(); }},
        {"机制输入记录缺失。", [](Snapshot& s) { s.Metadata->MechanismValues->front().reset(); }},
        {"单位身份缺失或格式无效。", [](Snapshot& s) { s.UnitId = std::string(32, '0'); }, ErrorKind::Format},
        {"单位身份缺失或格式无效。", [&](Snapshot& s) { source(s).Route->push_back("x"); },
         ErrorKind::Format},
        {"个人永久来源目标与单位身份不一致。", [](Snapshot& s) { s.UnitId = UnitId(9, 9).ToString(); }},
        {"来源快照缺失结构或包含矛盾的数值类型。", [&](Snapshot& s) { source(s).Dependencies.reset(); }},
        {"来源依赖记录缺失。", [&](Snapshot& s) { source(s).Dependencies->resize(9); }},
        {"来源或公式依赖缺少带类型的数值。", [&](Snapshot& s) { source(s).Value.reset(); }},
        {kKinds, [&](Snapshot& s) { source(s).Value->Kind = {}; }},
        {kKinds, [&](Snapshot& s) { source(s).Value->FloatValue = 0.5f; }},
        {"",
         [&](Snapshot& s) {
             source(s).Value = {GameplayModifierValueKind::Ratio, 0, 0, 3, 0};
         },
         ErrorKind::ArgumentOutOfRange},
        {"", [&](Snapshot& s) { mechanism(s).Value->FloatValue = std::numeric_limits<float>::quiet_NaN(); },
         ErrorKind::ArgumentOutOfRange},
        {"机制来源缺少路径结构。", [&](Snapshot& s) { mechanism(s).Source->Route.reset(); }},
    };
    for (const Case& each : cases) {
        // A fresh snapshot for each case keeps the damage of one from hiding the next.
        Snapshot snapshot = FullSnapshot();
        each.spoil(snapshot);
        ExpectError(each.kind, each.message, [&] { Codec::ValidatePersistent(snapshot); });
    }

    Snapshot old = FullSnapshot();
    old.FormatVersion = 7;
    Codec::MigratePersistent(&old);
    EXPECT_TRUE(HaveEqualFields(old, FullSnapshot()));
    old.FormatVersion = 6;
    Codec::MigratePersistent(&old);
    EXPECT_EQ(old.FormatVersion, 6);
}

TEST(UnitSnapshot, AnIdentityOfEmptyTextsIsNone) {
    UnitPersistentSnapshot snapshot = FullSnapshot();
    auto& values = *snapshot.Metadata->MechanismValues;
    // front() starts without a source, so this one consists of an empty route and default texts.
    // Both validation and cloning have to drop it.
    values.front()->Source = AttributeIdentitySnapshot{.Route = std::vector<std::string>()};
    EXPECT_FALSE(Codec::ValidatePersistent(snapshot)->MechanismValues()[0].source);
    EXPECT_FALSE(Codec::Clone(snapshot).Metadata->MechanismValues->front()->Source);
    values.front()->Value.reset();
    ExpectError(ErrorKind::Argument, "单位快照数值缺失。", [&] { Codec::Clone(snapshot); });
}

// A damaged save may lose a unit, never the game: whatever stands in the file is refused with an error, or is
// a sound unit that can be saved again.
TEST(UnitSnapshot, DamagedSnapshotsAreRefusedOrSound) {
    const std::string good = RecordToJson(FullSnapshot());
    // Fragments that are awkward for a reader: 9223372036854775808 is one more than the largest
    // signed 64-bit integer, 1e999 exceeds a double, and others put a value of one type where
    // another is expected.
    constexpr std::string_view kSpice[] = {
        "null", "-1",      "9223372036854775808", "1e999", "\"\"", "{}", "[]", "8", "0.5",
        "NaN",  "\\u0000", "\"Route\"",           ",",     "true"};
    std::int64_t refused = 0, sound = 0;
    for (RandomTest test(300'000); test.Next();) {
        const std::string damaged = Damage(good, kSpice, test.Source());
        // Just Error counts as a refusal. Any other exception leaves the loop and fails the test.
        try {
            auto snapshot = RecordFromJson<UnitPersistentSnapshot>(damaged);
            // Text that yields no snapshot counts neither as refused nor as sound.
            if (!snapshot) continue;
            Codec::MigratePersistent(&*snapshot);
            const auto metadata = Codec::ValidatePersistent(*snapshot);
            snapshot->Metadata = Codec::EncodeMetadata(metadata);
            // A snapshot is counted as sound after its metadata has been encoded, cloned and
            // validated a second time, not merely read once.
            Codec::ValidatePersistent(Codec::Clone(*snapshot));
            ++sound;
        } catch (const Error&) {
            ++refused;
        }
    }
    // Refusals have to outnumber sound results; otherwise the damage would be too mild to say much
    // about refusing.
    EXPECT_GT(refused, sound);
}

TEST(GameplaySessionState, StartsAsAnEmptySessionOfVersion12) {
    // The last three statistics are written as quoted text, the counts before them as plain
    // numbers; a change in how they are written shows up here.
    EXPECT_EQ(
        RecordToJson(GameplaySessionState()),
        R"({"Version":12,"RandomState":0,"CombatPhase":false,"Units":[],"RetiredSources":[],"Links":[],)"
        R"("Session":{"Effects":[],"Attributes":[],"Integers":[],"Tags":[]},)"
        R"("Player":{"Effects":[],"Attributes":[],"Integers":[],"Tags":[]},)"
        R"("Statistics":{"CommittedHits":0,"Kills":0,"HealthLost":"0","ArmorAbsorbed":"0","Overkill":"0"}})");
}

TEST(UnitSnapshot, ACopyIsAUnitOfItsOwn) {
    const UnitPersistentSnapshot original = FullSnapshot();
    const UnitPersistentSnapshot copy = Codec::CreateCopy(original);
    EXPECT_TRUE(HaveEqualFields(original, FullSnapshot()));
    EXPECT_NE(copy.UnitId, original.UnitId);
    EXPECT_EQ(copy.Revision, 0);
    EXPECT_EQ(copy.Health, original.Health);
    const auto metadata = Codec::ValidatePersistent(copy);
    EXPECT_EQ(metadata->Lineage()->Kind(), UnitCreationKind::Copy);
    EXPECT_THAT(metadata->Lineage()->Parents(), testing::ElementsAre(kTower));
    EXPECT_EQ(metadata->PermanentSources()[0]->Target().ToString(), copy.UnitId);
    // The 7 differs from the expected 0 and from the 1 of the original, so neither an echoed
    // argument nor a kept value can pass.
    EXPECT_EQ(metadata->GetProgress(UnitProgressKind::CursedBladeUsed, 7), 0) << "its blade is new";
}

TEST(UnitSnapshot, ABatchGetsNewIdentitiesThatStillFitTogether) {
    UnitPersistentSnapshot gene = FullSnapshot();
    gene.UnitId = kGene.ToString();
    // The full metadata has sources aimed at kTower, which ValidateOwner would refuse under the id
    // kGene.
    gene.Metadata = Codec::EncodeMetadata(UnitPersistenceMetadata::Empty());
    // The first snapshot names kGene as a parent before the snapshot of kGene itself comes up, so
    // both must arrive at the same new id.
    const UnitPersistentSnapshot batch[] = {FullSnapshot(), gene};
    int asked = 0;
    const auto mapped = Codec::RemapBatch(batch, [&](const std::string& source) {
        ++asked;
        return "New." + source;
    });
    // Skill.Growth is used by one permanent source and one mechanism value, and the second use
    // must be answered from memory. The other identity has no run source and asks nothing.
    EXPECT_EQ(asked, 1) << "two bonuses share the run source";
    EXPECT_EQ(mapped.units.size(), 3u) << "the parent outside the batch too";
    EXPECT_EQ(mapped.snapshots[1].UnitId, mapped.units.At(kGene).ToString());
    const auto metadata = Codec::ValidatePersistent(mapped.snapshots[0]);
    EXPECT_THAT(metadata->Lineage()->Parents(),
                testing::ElementsAre(mapped.units.At(kParent), mapped.units.At(kGene)));
    OrderedSet<UnitId> referenced;
    Codec::CollectReferencedUnits(mapped.snapshots[0], referenced);
    EXPECT_EQ(referenced.size(), 3u);
    // No old id may survive, be it in parents, targets, routes or dependencies.
    EXPECT_FALSE(referenced.Contains(kTower) || referenced.Contains(kGene) || referenced.Contains(kParent));

    const UnitPersistentSnapshot twice[] = {gene, gene};
    ExpectError(ErrorKind::Argument, "重映射包含重复单位身份。",
                [&] { Codec::RemapBatch(twice, [](const std::string& source) { return source; }); });
    // A single run source is enough here: the blank name is refused by itself, without a second
    // one to collide with.
    ExpectError(ErrorKind::Argument, "本局来源映射缺失或将不同来源合并。",
                [&] { Codec::RemapBatch(batch, [](const std::string&) { return " "; }); });
}

}  // namespace
}  // namespace game
