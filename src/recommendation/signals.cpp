/*
 * Works out which mechanisms and playstyles a tower, gene, skill or weapon stands for. Signals
 * come from declared types and tags, from keywords found in names and descriptions, from skill
 * triggers, and from a table of ids for what the texts leave out. All sources feed the two Add
 * overloads, which keep each signal once, so sources may overlap freely. Results for towers and
 * genes are cached by id until the process is reset, while skills and weapons are worked out on
 * each call.
 */
#include "recommendation/signals.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "recommendation/board_snapshot.h"

#include <unordered_map>

namespace game {

REGISTER_ENUM(RecommendationPlaystyleSignal).All();

namespace {

using Mechanism = MechanismExplanationType;
using Playstyle = RecommendationPlaystyleSignal;
using Trigger = ESkillTriggerType;

// Keywords are found as plain substrings, compared byte by byte, so this table and the game's
// texts must share one encoding. Several words may lead to the same mechanism.
constexpr std::pair<std::string_view, Mechanism> kMechanismKeywords[] = {
    {"充能", Mechanism::Charging}, {"绵羊", Mechanism::Sheep},       {"变羊", Mechanism::Sheep},
    {"魔力", Mechanism::Mana},     {"种子", Mechanism::Seed},        {"果实", Mechanism::Fruit},
    {"冰冻", Mechanism::Freeze},   {"寒冰", Mechanism::Freeze},      {"冻结", Mechanism::Freeze},
    {"迟缓", Mechanism::Slow},     {"减速", Mechanism::Slow},        {"爆炸", Mechanism::Explosion},
    {"幻影", Mechanism::Shadow},   {"标记", Mechanism::Mark},        {"质量", Mechanism::Weight},
    {"守卫", Mechanism::Guard},    {"连接器", Mechanism::Connector}, {"连接", Mechanism::Connector},
};

// One word of a row is enough for its playstyle, and rows don't exclude each other: "金币数" stands
// under both StorageValue and CoinScaling, so a text with it gets both. A playstyle may also have
// more than one row, as AdjacencyScaling does.
const std::pair<Playstyle, std::vector<std::string_view>> kPlaystyleKeywords[] = {
    {Playstyle::Attraction, {"聚集", "吸引", "牵引", "黑洞"}},
    {Playstyle::Pierce, {"穿透", "穿甲"}},
    {Playstyle::Tracking, {"追踪", "自动追踪", "自动索敌", "索敌", "锁定"}},
    {Playstyle::DistanceScaling, {"远离公主", "远距", "每远离"}},
    {Playstyle::ShopGrowth,
     {"进入商店时", "商店时", "商店阶段", "刷新费用", "促销", "折扣出售", "统一折扣", "刷新出高级物品",
      "商店有更高概率"}},
    {Playstyle::TreasureAccess, {"宝箱", "保险箱", "可选道具", "打开相邻保险箱", "打开时", "被打开时"}},
    {Playstyle::StorageValue,
     {"固定资产", "视作拥有", "视作拥有虚拟金币", "折算为金币", "虚拟金币", "金币数"}},
    {Playstyle::StorageRecovery,
     {"彻底摧毁", "回到储物箱", "回到仓库", "存入储物箱", "返回仓库", "被摧毁时", "摧毁时", "恢复1耐久度",
      "恢复耐久度"}},
    {Playstyle::CoinScaling,
     {"每持有1金币", "每拥有1金币", "金币数", "金币，", "金币时", "获得金币", "返还金币", "出售价格", "卖价",
      "售价", "卖价永久变为0", "卖价永久变为 0", "出售1个物品", "价值最高的"}},
    {Playstyle::Critical, {"暴击", "暴伤", "暴击率", "暴击伤害"}},
    {Playstyle::ArmorScaling, {"护甲", "伤害免疫", "尖刺"}},
    {Playstyle::Bounce, {"反弹", "折射"}},
    {Playstyle::Split, {"分裂", "裂变"}},
    {Playstyle::Propagation, {"传播", "传递至附近", "层数会传递"}},
    {Playstyle::AdjacencyScaling,
     {"相邻", "相连", "相邻时", "相邻之间", "相邻武器", "相邻物品", "相邻守卫", "相邻防御塔", "每与1个",
      "每与 1 个", "每个相邻", "至少4个", "至少 4 个"}},
    {Playstyle::AdjacencyScaling, {"触碰", "碰撞", "邻近道具", "传输给公主"}},
    {Playstyle::Phantom, {"幻影"}},
};

// The Freeze tag gives Slow, while the word "冰冻" in a text gives Freeze, so an item can end up
// with both mechanisms.
constexpr std::pair<EItemTag, Mechanism> kTagMechanisms[] = {
    {EItemTag::Freeze, Mechanism::Slow}, {EItemTag::Explosive, Mechanism::Explosion},
    {EItemTag::Nature, Mechanism::Seed}, {EItemTag::Heavy, Mechanism::Weight},
    {EItemTag::Mana, Mechanism::Mana},   {EItemTag::Energy, Mechanism::Charging},
    {EItemTag::Guard, Mechanism::Guard},
};

// Triggers missing from this table add no playstyle, and a skill with such a trigger relies on its
// texts and id.
constexpr std::pair<Trigger, Playstyle> kTriggerPlaystyles[] = {
    {Trigger::OnItemTouched, Playstyle::AdjacencyScaling},
    {Trigger::OnLinkChanged, Playstyle::AdjacencyScaling},
    {Trigger::OnShopRefreshed, Playstyle::ShopGrowth},
    {Trigger::OnLootChestSpawned, Playstyle::TreasureAccess},
    {Trigger::OnLootGot, Playstyle::TreasureAccess},
    {Trigger::OnUnitDestroyed, Playstyle::StorageRecovery},
    {Trigger::OnCoinChanged, Playstyle::CoinScaling},
    {Trigger::OnCurrencyChanged, Playstyle::CoinScaling},
};

// What the texts of these genes and skills don't say.
constexpr std::pair<std::string_view, Playstyle> kPlaystylesById[] = {
    {"P_ClassifiedSafe", Playstyle::TreasureAccess},  {"P_SafeKey", Playstyle::TreasureAccess},
    {"P_SafeKey", Playstyle::AdjacencyScaling},       {"P_ValuationCube", Playstyle::CoinScaling},
    {"P_ValuationCube", Playstyle::AdjacencyScaling}, {"P_MortgageContract", Playstyle::StorageValue},
    {"P_MortgageContract", Playstyle::CoinScaling},   {"P_MortgageContract", Playstyle::AdjacencyScaling},
    {"S_GreedCodex", Playstyle::ShopGrowth},          {"S_LoyaltyCard", Playstyle::ShopGrowth},
    {"S_InvisibleHand", Playstyle::AdjacencyScaling}, {"S_Recoverer", Playstyle::CoinScaling},
    {"S_BigPolicy", Playstyle::StorageRecovery},      {"S_BigPolicy", Playstyle::StorageValue},
    {"S_OffshoreVault", Playstyle::StorageValue},     {"S_OffshoreVault", Playstyle::CoinScaling},
    {"S_GreedyHand", Playstyle::AdjacencyScaling},    {"S_GreedyHand", Playstyle::CoinScaling},
};

// Callers of CollectEntitySignals hold references into this map. Adding entries to an
// unordered_map leaves references to the others valid, but the clear on reset ends them all, so
// none may be kept across a reset.
std::unordered_map<std::string, RecommendationSignals> entitySignalCache;
REGISTER_HOOK(ProcessStage::Reset, "RecommendationSignals", [] { entitySignalCache.clear(); });

// Goes through the whole table without stopping at a match, because a key may be listed several
// times: "P_MortgageContract" adds three playstyles. The type of the listed signal selects the Add
// overload.
template <class Table, class Key>
void AddListed(RecommendationSignals& signals, const Table& table, const Key& key) {
    for (const auto& [listed, signal] : table)
        if (listed == key) signals.Add(signal);
}

// Serves both towers and genes, which need only offer MechanismExplanationTypes and Tags. Declared
// mechanisms go in first and so come before those derived from tags or texts.
template <class Record>
RecommendationSignals FromDeclared(const Record& record) {
    RecommendationSignals signals;
    for (const Mechanism mechanism : record.MechanismExplanationTypes) signals.Add(mechanism);
    for (const EItemTag tag : record.Tags) AddListed(signals, kTagMechanisms, tag);
    return signals;
}

void AddFromText(RecommendationSignals& signals, std::string_view text) {
    signals.InferMechanismSignalsFromText(text);
    signals.AddPlaystyleSignalsFromText(text);
}

RecommendationSignals OfTower(const TowerDataSO& tower) {
    RecommendationSignals signals = FromDeclared(tower);
    // The name is searched for playstyles only. A mechanism word in a tower's name has no effect
    // unless a description or the declared data also carries it.
    signals.AddPlaystyleSignalsFromText(tower.Name);
    for (const std::string* text : {&tower.Description, &tower.MechDescription, &tower.MechDescription2})
        AddFromText(signals, *text);
    // Takes piercing from the bullet's own number, so the tower gets the signal even when its
    // texts don't mention it. A value of 1 doesn't count.
    if (tower.BulletPenetrationNum > 1) signals.Add(Playstyle::Pierce);
    return signals;
}

// As with towers, the name can add playstyles but no mechanisms. The item type and the id table
// supply what neither the name nor the description says.
RecommendationSignals OfGene(const GeneDataSO& gene) {
    RecommendationSignals signals = FromDeclared(gene);
    if (gene.ItemType == kFixedAssetItemType) signals.Add(Playstyle::StorageValue);
    AddListed(signals, kPlaystylesById, gene.ID);
    signals.AddPlaystyleSignalsFromText(gene.Name);
    AddFromText(signals, gene.Description);
    return signals;
}

}  // namespace

// Leaves out Unique and anything already present, so the list has no repeats and keeps the order
// in which signals were first found.
void RecommendationSignals::Add(Mechanism mechanism) {
    if (mechanism != Mechanism::Unique && !IsAmong(mechanism, Mechanisms)) Mechanisms.push_back(mechanism);
}

// None is dropped here, so callers can pass on a playstyle without testing it first.
void RecommendationSignals::Add(Playstyle playstyle) {
    if (playstyle != Playstyle::None && !Has(playstyle)) Playstyles.push_back(playstyle);
}

// Adds to what is already there, so it can be called for several texts in turn. An empty text
// matches no keyword.
void RecommendationSignals::InferMechanismSignalsFromText(std::string_view text) {
    for (const auto& [keyword, mechanism] : kMechanismKeywords)
        if (text.find(keyword) != text.npos) Add(mechanism);
}

void RecommendationSignals::AddPlaystyleSignalsFromText(std::string_view text) {
    for (const auto& [playstyle, keywords] : kPlaystyleKeywords)
        if (std::ranges::any_of(keywords,
                                [&](std::string_view word) { return text.find(word) != text.npos; }))
            Add(playstyle);
}

const RecommendationSignals& RecommendationSignals::CollectEntitySignals(const std::string& id) {
    if (const auto known = entitySignalCache.find(id); known != entitySignalCache.end()) return known->second;
    // The assignment yields the stored map element, so the reference returned is to the cache and
    // not to the temporary. Towers are tried before genes, so an id known to both would be read as
    // a tower.
    if (const TowerDataSO* tower = recommendation::FindTower(id))
        return entitySignalCache[id] = OfTower(*tower);
    if (const GeneDataSO* gene = recommendation::FindGene(id)) return entitySignalCache[id] = OfGene(*gene);
    // Unknown ids share one empty result and are not cached, so each call looks them up again and
    // can find a record that has appeared since.
    static const RecommendationSignals none;
    return none;
}

std::vector<Mechanism> RecommendationSignals::CollectSkillMechanismSignals(const SkillDataSO& skill) {
    RecommendationSignals signals;
    signals.InferMechanismSignalsFromText(skill.Name);
    signals.InferMechanismSignalsFromText(skill.Description);
    // A member of a local object is not moved on return by itself, so without std::move the vector
    // would be copied.
    return std::move(signals.Mechanisms);
}

RecommendationSignals RecommendationSignals::CollectSkillSignals(const SkillDataSO& skill) {
    RecommendationSignals signals{.Mechanisms = CollectSkillMechanismSignals(skill)};
    signals.AddPlaystyleSignalsFromText(skill.Name);
    signals.AddPlaystyleSignalsFromText(skill.Description);
    // How an active skill is limited counts as a hint of its own: a cooldown gives StorageRecovery
    // and a number of uses TreasureAccess. Passive skills and other limits add nothing here.
    if (skill.SkillType == ESkillType::Active) {
        if (skill.SkillCastLimit == ESkillCastLimit::Cooldown) signals.Add(Playstyle::StorageRecovery);
        if (skill.SkillCastLimit == ESkillCastLimit::UseTimes) signals.Add(Playstyle::TreasureAccess);
    }
    AddListed(signals, kTriggerPlaystyles, skill.SkillTriggerType);
    // A skill can name its trigger singly, in the list or in both. A trigger found twice still
    // adds its playstyle once.
    for (const Trigger trigger : skill.SkillTriggerTypes) AddListed(signals, kTriggerPlaystyles, trigger);
    AddListed(signals, kPlaystylesById, skill.ID);
    // The portal only costs coins, and the recoverer brings nothing back, whatever their texts mention.
    if (IsWarpPortalId(skill.ID)) {
        signals.Add(Playstyle::StorageRecovery);
        std::erase(signals.Playstyles, Playstyle::CoinScaling);
    }
    // The removals have to stay behind every step that adds playstyles, or a keyword or trigger
    // could bring the signal back. The CoinScaling that the id table gives this skill is kept.
    if (skill.ID == "S_Recoverer") std::erase(signals.Playstyles, Playstyle::StorageRecovery);
    return signals;
}

// Relies on texts alone. Unlike with towers and genes, the name is searched for mechanisms as well
// as playstyles.
RecommendationSignals RecommendationSignals::CollectWeaponSignals(const WeaponDataSO& weapon) {
    RecommendationSignals signals;
    AddFromText(signals, weapon.Name);
    AddFromText(signals, weapon.Description);
    return signals;
}

}  // namespace game
