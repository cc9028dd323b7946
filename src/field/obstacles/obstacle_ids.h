/*
 * Gives each obstacle id one spelling, which the rules compare as whole text with the id of a
 * binding or of an entity's data. The spawner is handed the same constants when a rule makes a new
 * obstacle.
 */
#pragma once

#include <string_view>

// The content ids of the obstacles that rules speak of.
namespace game::ObstacleIds {

constexpr std::string_view kAetherium = "O_Aetherium";
constexpr std::string_view kAncientTentacle = "O_AncientTentacle";
// The bonuses for bushes and remains repeat their ids as literals in the adjacency service, so a
// change here or to kRemains has to be made there too.
constexpr std::string_view kBush = "O_Bush";
constexpr std::string_view kCreepSpore = "O_CreepSpore";
constexpr std::string_view kCursedVault = "O_CursedVault";
constexpr std::string_view kFrostfiendStone = "O_FrostfiendStone";
constexpr std::string_view kGoldMine = "O_GoldMine";
constexpr std::string_view kLegacyBox = "O_LegacyBox";
constexpr std::string_view kLockedSafe = "O_LockedSafe";
constexpr std::string_view kMagicStone = "O_MagicStone";
constexpr std::string_view kMagneticVein = "O_MagneticVein";
constexpr std::string_view kMineShaft = "O_MineShaft";
constexpr std::string_view kMirrorCrystal = "O_MirrorCrystal";
// No kind of kBush: ids are compared whole, so bush rules don't apply to it.
constexpr std::string_view kRedFruitBush = "O_RedFruitBush";
constexpr std::string_view kRemains = "O_Remains";
constexpr std::string_view kSeekerCrystal = "O_SeekerCrystal";
constexpr std::string_view kSilencePillar = "O_SilencePillar";
constexpr std::string_view kSnowBall = "O_SnowBall";
constexpr std::string_view kSnowman = "O_Snowman";
constexpr std::string_view kStone = "O_Stone";
constexpr std::string_view kTombStone = "O_TombStone";
constexpr std::string_view kUniversalClay = "O_UniversalClay";
constexpr std::string_view kUtopia = "O_Utopia";
constexpr std::string_view kVineThicket = "O_VineThicket";
constexpr std::string_view kWineBucket = "O_WineBucket";
constexpr std::string_view kWorm = "O_Worm";
constexpr std::string_view kWormEggs = "O_WormEggs";

}  // namespace game::ObstacleIds
