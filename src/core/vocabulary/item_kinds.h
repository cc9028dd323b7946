#pragma once

#include <cstdint>

namespace game {

// How rare an item is: its price, its colour and when shops offer it.
enum class EItemRarity : std::int32_t { Rank1, Rank2, Rank3, Rank4, Rank5, Unique };

// How an item comes into play. DIABLE hides it, and every recipe that needs or makes it.
enum class EItemType : std::int32_t { Combination, Sellable, Spawnable, DIABLE };

}  // namespace game
