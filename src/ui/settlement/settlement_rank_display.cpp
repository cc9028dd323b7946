/*
 * Runs one card of the podium, and registers the fields of the card and of its configuration under
 * their names. Load hands over the sprites and the tile prefab and has to come before Initialize,
 * which finds the entity behind an id, sizes the preview and lays its grid. PrepareForEntrance
 * sets the starting pose for PlayEntranceAnim, and ResetAnimState brings the card to rest from
 * wherever an entrance has left it. The badge swings and bounces on its own, apart from that
 * sequence.
 */
#include "ui/settlement/settlement_rank_display.h"

#include "core/logging/game_log.h"
#include "economy/item_record.h"
#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "ui/front_end/stat_number_formatter.h"
#include "ui/settlement/damage_source.h"

namespace game {

// Shared by all cards and raised without saying which; it comes between the trophy's fall and its
// bounce.
Event<> SettlementRankDisplay::OnGoldTrophyLanded;

REGISTER_ENUM(SettlementConfig::RankType).All();
REGISTER_TYPE(SettlementConfig::RankConfig)
    .Field("RankLevelSprite", &SettlementConfig::RankConfig::RankLevelSprite)
    .Field("RankPlatformSprite", &SettlementConfig::RankConfig::RankPlatformSprite)
    .Field("GridTilePrefab", &SettlementConfig::RankConfig::GridTilePrefab)
    .Field("LabelSprite", &SettlementConfig::RankConfig::LabelSprite);
REGISTER_TYPE(SettlementConfig)
    .Field("VictoryBannerSprite", &SettlementConfig::VictoryBannerSprite)
    .Field("DefeatBannerSprite", &SettlementConfig::DefeatBannerSprite)
    .Field("GoldRank", &SettlementConfig::GoldRank)
    .Field("SilverRank", &SettlementConfig::SilverRank)
    .Field("BronzeRank", &SettlementConfig::BronzeRank)
    .Field("MvpIcon", &SettlementConfig::MvpIcon)
    .Field("SvpIcon", &SettlementConfig::SvpIcon)
    .Field("WBasePrefab", &SettlementConfig::WBasePrefab)
    .Field("TBasePrefab", &SettlementConfig::TBasePrefab)
    .Field("SBasePrefab", &SettlementConfig::SBasePrefab)
    .Field("DividerPrefab", &SettlementConfig::DividerPrefab);
REGISTER_TYPE(SettlementRankDisplay)
    .Field("RankType", &SettlementRankDisplay::RankType)
    .Field("contentRect", &SettlementRankDisplay::contentRect)
    .Field("previewTransform", &SettlementRankDisplay::previewTransform)
    .Field("gridContainer", &SettlementRankDisplay::gridContainer)
    .Field("shownCellSize", &SettlementRankDisplay::shownCellSize)
    .Field("previewRoom", &SettlementRankDisplay::previewRoom)
    .Field("badgeReach", &SettlementRankDisplay::badgeReach)
    .Field("rankLevel", &SettlementRankDisplay::rankLevel)
    .Field("rankPlatform", &SettlementRankDisplay::rankPlatform)
    .Field("msvpIcon", &SettlementRankDisplay::msvpIcon)
    .Field("weaponIcon", &SettlementRankDisplay::weaponIcon)
    .Field("damageLabel", &SettlementRankDisplay::damageLabel)
    .Field("killCountLabel", &SettlementRankDisplay::killCountLabel)
    .Field("damageText", &SettlementRankDisplay::damageText)
    .Field("killCountText", &SettlementRankDisplay::killCountText)
    .Field("princessSprite", &SettlementRankDisplay::princessSprite);

namespace {

constexpr float CELL_SIZE = 64;
constexpr float ENTRANCE_OFFSET_Y = -20;
constexpr double STATS_DURATION = 0.6;
constexpr double TROPHY_PUNCH_DURATION = 0.3;
constexpr float GOLD_TROPHY_DROP_HEIGHT = 400;
constexpr double GOLD_TROPHY_DROP_DURATION = 0.5;
constexpr double kGoldTrophyBounceSeconds = 0.4;
constexpr float MSVP_SWING_ANGLE = 7.5f;
// There and back again.
constexpr double MSVP_SWING_DURATION = 1.2;
constexpr float MSVP_BOUNCE_SCALE = 0.15f;
constexpr double MSVP_BOUNCE_DURATION = 0.4;
constexpr double MSVP_BOUNCE_MIN_INTERVAL = 2, MSVP_BOUNCE_MAX_INTERVAL = 5;

// The event is static and outlives the cards, so its subscribers have to be dropped on a reset.
REGISTER_HOOK(ProcessStage::Reset, "SettlementRankDisplay",
              [] { SettlementRankDisplay::OnGoldTrophyLanded.Clear(); });

void ShowNumber(const Ref<Label>& label, std::int64_t value) {
    if (label) label->SetText(UIStatNumberFormatter::FormatValue(value));
}

// Begins at 0 whatever the label shows. The label is the target, which is how KillAllTweens finds
// the count.
void CountLabelUp(const Ref<Label>& label, std::int64_t target) {
    if (!label) return;
    TweenValue<std::int64_t>([] { return std::int64_t{0}; },
                             [label](std::int64_t value) { ShowNumber(label, value); }, target,
                             STATS_DURATION)
        .SetEase(Ease::OutQuad)
        .SetUnscaled()
        .SetTarget(*label);
}

CanvasGroup& GroupOf(const Component& element) {
    return element.Object().GetOrAdd<CanvasGroup>();
}

}  // namespace

// Points into this config, so the result must not outlive it; nullptr for a value outside the
// three ranks.
const SettlementConfig::RankConfig* SettlementConfig::GetRankConfig(RankType rank) const {
    switch (rank) {
        case RankType::Gold: return &GoldRank;
        case RankType::Silver: return &SilverRank;
        case RankType::Bronze: return &BronzeRank;
    }
    return nullptr;
}

void SettlementRankDisplay::Load(const SettlementConfig::RankConfig& config) {
    gridTilePrefab_ = config.GridTilePrefab;
    if (rankLevel) rankLevel->SetSprite(config.RankLevelSprite);
    if (rankPlatform) rankPlatform->SetSprite(config.RankPlatformSprite);
    if (damageLabel) damageLabel->SetSprite(config.LabelSprite);
    if (killCountLabel) killCountLabel->SetSprite(config.LabelSprite);
}

void SettlementRankDisplay::Initialize(const std::string& entityId) {
    GameLog::LogInfo("Initializing SettlementRankDisplay for entityId: " + entityId);
    DamageSource source = DamageSource::Resolve(entityId);
    source.ApplySkin(princessSprite);
    currentData_ = source.record;
    SetupDisplay(source.picture, source.cells);
    if (source.kind == DamageSource::Kind::Unknown)
        GameLog::LogWarning("[Settlement] 排名卡片未找到对应展示数据，entityId: " + entityId +
                            "，将保持空白卡面。");
}

// 0 both without a record, for instance before Initialize, and when the record's ID has no item.
std::int32_t SettlementRankDisplay::GetRarity() const {
    const auto item = currentData_ ? ItemRecord::TryFind(currentData_->ID) : std::nullopt;
    return item ? static_cast<std::int32_t>(item->rarity) : 0;
}

// Both cell counts must be at least 1, as the room is divided by the size; SetupDisplay sees to
// it.
void SettlementRankDisplay::ResizePreview(Vector2Int cells) {
    const Vector2 size = cells.ToFloat() * CELL_SIZE;
    // The tightest of three limits wins. With a shownCellSize of 48 and room for 160 by 120, 3 by
    // 1 cells are 192 by 64 and get 0.75 from the cell size; 4 by 1 cells are 256 wide and get 160
    // / 256 = 0.625.
    const float scale = std::min({shownCellSize / CELL_SIZE, previewRoom.x / size.x, previewRoom.y / size.y});
    if (weaponIcon) weaponIcon->Rect().SetSizeDelta(size);
    if (gridContainer) gridContainer->Transform().MakeRect().SetSizeDelta(size);
    if (previewTransform) {
        previewTransform->Transform().MakeRect().SetSizeDelta(size);
        previewTransform->Transform().SetLocalScale({scale, scale, 1});
    }
    // Takes the scaled size as its own, because UnitHeight reads the height from here.
    if (contentRect) contentRect->Transform().MakeRect().SetSizeDelta(size * scale);
    if (!msvpIcon) return;
    // On a wide unit it gives way to the inside, and upwards, so as not to lie on the unit instead.
    if (!badgePlace_) badgePlace_ = msvpIcon->Rect().AnchoredPosition();
    // How far the badge would go beyond badgeReach, or 0. A shown width of 160, a place at 30 and
    // a reach of 100 give 80 + 30 - 100 = 10, so it moves 10 left and 10 up. Counted from
    // badgePlace_, so repeated calls don't add up.
    const float tooFar = std::max(0.0f, size.x * scale / 2 + badgePlace_->x - badgeReach);
    msvpIcon->Rect().SetAnchoredPosition(*badgePlace_ + Vector2{-tooFar, tooFar});
}

void SettlementRankDisplay::SetupDisplay(const Ref<Sprite>& sprite, Vector2Int cells) {
    cells = {std::max(1, cells.x), std::max(1, cells.y)};
    ResizePreview(cells);
    if (weaponIcon) {
        weaponIcon->SetSprite(sprite);
        weaponIcon->SetEnabled(static_cast<bool>(sprite));
    }
    if (!gridContainer) return;
    // DestroyNow shortens the child list at once, which this loop needs to end; taking the last
    // child leaves the others in their places.
    while (gridContainer->ChildCount() > 0)
        World().DestroyNow(gridContainer->Child(gridContainer->ChildCount() - 1));
    if (!gridTilePrefab_ || !sprite) return;
    // Place of the first tile, chosen so that the grid lies evenly about zero: for 3 by 2 cells it
    // is (-64, -32), with columns at -64, 0 and 64 and rows at -32 and 32.
    const Vector2 first = (Vector2::One() - cells.ToFloat()) * (CELL_SIZE / 2);
    for (int y = 0; y < cells.y; ++y) {
        for (int x = 0; x < cells.x; ++x) {
            RectTransform& tile = Instantiate(*gridTilePrefab_, *gridContainer).Transform().MakeRect();
            tile.SetAnchoredPosition(first + Vector2Int{x, y}.ToFloat() * CELL_SIZE);
            tile.SetSizeDelta({CELL_SIZE, CELL_SIZE});
        }
    }
}

float SettlementRankDisplay::UnitHeight() const {
    return contentRect ? contentRect->Transform().MakeRect().Size().y : 0;
}

// Makes up for the height by which the other unit exceeds this one: a podium of 200, with units of
// 120 there and 48 here, becomes 272. A lower unit there brings it back to 200.
void SettlementRankDisplay::RaiseAbove(float otherUnitHeight) {
    RectTransform& podium = Transform().MakeRect();
    // Remembered once, or a second call would add to a podium already raised.
    if (!podiumHeight_) podiumHeight_ = podium.Size().y;
    podium.SetHeight(*podiumHeight_ + std::max(0.0f, otherUnitHeight - UnitHeight()));
}

// The targets wait for CountUp; until then the labels read 0, so this belongs before the entrance.
void SettlementRankDisplay::SetStats(std::int64_t damage, std::int32_t kills) {
    targetDamage_ = damage;
    targetKills_ = kills;
    ShowNumber(damageText, 0);
    ShowNumber(killCountText, 0);
}

void SettlementRankDisplay::RememberRestingPlaces() {
    // Once only: an entrance that was cut short has left the card somewhere on its way.
    if (std::exchange(knowsRestingPlaces_, true)) return;
    restingPosition_ = Transform().MakeRect().AnchoredPosition();
    if (rankLevel) trophyRestingPosition_ = rankLevel->Rect().AnchoredPosition();
}

void SettlementRankDisplay::PrepareForEntrance() {
    // Before the card is moved, or the offset place would be taken for the resting one.
    RememberRestingPlaces();
    GroupOf(*this).SetAlpha(0);
    Transform().MakeRect().SetAnchoredPosition(restingPosition_ + Vector2{0, ENTRANCE_OFFSET_Y});
    Transform().SetLocalScale(Vector3::One() * 0.5f);
    if (rankLevel && RankType == SettlementRankType::Gold) GroupOf(*rankLevel).SetAlpha(0);
}

// The seconds are those of the card's own arrival; for gold another 0.5 of falling, 0.4 of
// bouncing and 0.6 of counting follow, 1.5 together.
Tween SettlementRankDisplay::PlayEntranceAnim(double seconds) {
    return Sequence()
        .Append(FadeTo(GroupOf(*this), 1, seconds))
        .Join(AnchoredMoveTo(Transform(), restingPosition_, seconds).SetEase(Ease::OutBack))
        .Join(ScaleTo(Transform(), 1, seconds).SetEase(Ease::OutBack))
        .AppendCall([this] {
            // The drop dereferences rankLevel, so a gold card without a trophy takes the punch,
            // which still counts up the numbers.
            RankType == SettlementRankType::Gold&& rankLevel ? PlayTrophyDrop() : PlayTrophyPunch();
        })
        .SetUnscaled()
        .SetTarget(*this);
}

void SettlementRankDisplay::PlayTrophyPunch() {
    CountUp();
    if (!rankLevel) return;
    PunchScale(rankLevel->Transform(), {0.2f, 0.2f, 0}, TROPHY_PUNCH_DURATION, 2, 0.5f).SetUnscaled();
    PunchAngle(rankLevel->Transform(), 5, TROPHY_PUNCH_DURATION, 4, 0.5f).SetUnscaled();
}

void SettlementRankDisplay::PlayTrophyDrop() {
    engine::Transform& trophy = rankLevel->Transform();
    // Moved up while still transparent, so it isn't seen at its resting place first.
    rankLevel->Rect().SetAnchoredPosition(trophyRestingPosition_ + Vector2{0, GOLD_TROPHY_DROP_HEIGHT});
    GroupOf(*rankLevel).SetAlpha(1);
    Sequence()
        .Append(
            AnchoredMoveTo(trophy, trophyRestingPosition_, GOLD_TROPHY_DROP_DURATION).SetEase(Ease::InQuad))
        .AppendCall([] { OnGoldTrophyLanded.Raise(); })
        .Append(PunchPosition(trophy, {0, 9, 0}, kGoldTrophyBounceSeconds, 3, 0.5f))
        .Join(PunchScale(trophy, {0.25f, 0.25f, 0}, kGoldTrophyBounceSeconds, 3, 0.5f))
        .Join(PunchAngle(trophy, 8, kGoldTrophyBounceSeconds, 6, 0.5f))
        .AppendCall([this] { CountUp(); })
        .SetUnscaled()
        .SetTarget(*this);
}

void SettlementRankDisplay::CountUp() {
    CountLabelUp(damageText, targetDamage_);
    CountLabelUp(killCountText, targetKills_);
}

void SettlementRankDisplay::ShowMsvpIcon(const Ref<Sprite>& sprite) {
    if (!msvpIcon) return;
    msvpIcon->SetSprite(sprite);
    msvpIcon->Object().SetActive(static_cast<bool>(sprite));
    // A new sprite on a badge already swinging changes the picture and leaves the motion alone; an
    // empty one hides and stops it.
    sprite ? StartBadge() : StopBadge();
}

void SettlementRankDisplay::StartBadge() {
    if (badgeSwing_.IsActive()) return;
    // Starts at one end, so that going back and forth swings evenly between -7.5 and 7.5 degrees,
    // 0.6 seconds each way.
    msvpIcon->Transform().SetLocalAngle(-MSVP_SWING_ANGLE);
    badgeSwing_ = LocalTurnTo(msvpIcon->Transform(), MSVP_SWING_ANGLE, MSVP_SWING_DURATION / 2)
                      .SetEase(Ease::InOutSine)
                      .SetLoops(-1, LoopKind::BackAndForth)
                      .SetUnscaled();
    ScheduleBadgeBounce();
}

// Sets itself up anew on completion, so a fresh delay of 2 to 5 seconds is drawn for each bounce
// and badgeBounce_ holds the one StopBadge has to kill. It scales while the swing turns, so the
// two don't disturb each other.
void SettlementRankDisplay::ScheduleBadgeBounce() {
    badgeBounce_ = PunchScale(msvpIcon->Transform(), {MSVP_BOUNCE_SCALE, MSVP_BOUNCE_SCALE, 0},
                              MSVP_BOUNCE_DURATION, 2, 0.5f)
                       .SetDelay(Random::Shared().Range(MSVP_BOUNCE_MIN_INTERVAL, MSVP_BOUNCE_MAX_INTERVAL))
                       .SetUnscaled()
                       .OnComplete([this] { ScheduleBadgeBounce(); });
}

void SettlementRankDisplay::StopBadge() {
    badgeSwing_.Kill();
    badgeBounce_.Kill();
    if (!msvpIcon) return;
    msvpIcon->Transform().SetLocalAngle(0);
    msvpIcon->Transform().SetLocalScale(Vector3::One());
}

// The tweens have different targets, so each is addressed on its own: the sequences by the card,
// the punches by the trophy, the counts by their labels. The badge stays still afterwards until
// ShowMsvpIcon is called with a sprite.
void SettlementRankDisplay::KillAllTweens() {
    KillTweens(*this);
    if (rankLevel) KillTweens(rankLevel->Transform());
    if (damageText) KillTweens(*damageText);
    if (killCountText) KillTweens(*killCountText);
    StopBadge();
}

void SettlementRankDisplay::ResetAnimState() {
    KillAllTweens();
    // If no entrance has come before, the present place counts as the resting one.
    RememberRestingPlaces();
    GroupOf(*this).SetAlpha(1);
    Transform().MakeRect().SetAnchoredPosition(restingPosition_);
    Transform().SetLocalScale(Vector3::One());
    if (!rankLevel) return;
    rankLevel->Rect().SetAnchoredPosition(trophyRestingPosition_);
    rankLevel->Transform().SetLocalScale(Vector3::One());
    rankLevel->Transform().SetLocalAngle(0);
    // An entrance cut short before the drop has left gold's trophy transparent.
    GroupOf(*rankLevel).SetAlpha(1);
}

}  // namespace game
