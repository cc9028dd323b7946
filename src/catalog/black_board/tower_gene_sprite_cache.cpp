/*
 * Loads the pictures of towers and genes once, at creation, and answers later requests from one
 * map by id. It reads the content folders itself, so it doesn't depend on the registry being
 * filled first. A request first swaps ids that borrow a picture, then looks in the map, then lets
 * the content variant choose what is shown.
 */
#include "catalog/black_board/tower_gene_sprite_cache.h"

#include "catalog/black_board/game_black_board.h"
#include "core/variants/content_variant.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {
namespace {

// Ids that show another item's picture.
struct Stand {
    std::string_view id, shown;
};
constexpr Stand kStands[] = {{GameBlackBoard::SCENE_BASEMENT_TOWER_ID, GameBlackBoard::BASEMENT_TOWER_ID},
                             {GameBlackBoard::LegacyToxicCoatingGeneId, GameBlackBoard::PoisonPowderGeneId},
                             {GameBlackBoard::LegacyIronPaddleGeneId, GameBlackBoard::IronRulerGeneId}};

// Takes one step only: the result isn't looked up again. An id that isn't listed comes back as a
// view of the caller's own text.
std::string_view Shown(std::string_view id) {
    for (const Stand& stand : kStands)
        if (stand.id == id) return stand.shown;
    return id;
}

}  // namespace

REGISTER_TYPE(TowerGeneSpriteCache);

void TowerGeneSpriteCache::OnCreate() {
    dontDestroyOnLoad = true;
    Singleton::OnCreate();
    int towers = 0, genes = 0;
    // TryAdd gives true only for a new id, so repeats aren't counted. A record without a picture
    // is stored too.
    for (const auto& tower : LoadAll<TowerDataSO>("SO/Towers"))
        towers += spriteByItemId_.TryAdd(tower->ID, tower->Sprite);
    for (const auto& gene : LoadAll<GeneDataSO>("SO/Genes"))
        genes += spriteByItemId_.TryAdd(gene->ID, gene->Sprite);
    isReady_ = true;
    GameLog::LogFormat("[TowerGeneSpriteCache] 已预加载 {0} 个 Tower 与 {1} 个 Gene 精灵图。", towers, genes);
}

Ref<Sprite> TowerGeneSpriteCache::GetSprite(std::string_view itemId) const {
    Ref<Sprite> sprite;
    TryGetSprite(itemId, sprite);
    return sprite;
}

bool TowerGeneSpriteCache::TryGetSprite(std::string_view itemId, Ref<Sprite>& sprite) const {
    sprite = nullptr;
    if (itemId.empty()) return false;
    const Ref<Sprite>* cached = spriteByItemId_.Find(Shown(itemId));
    // The variant is applied at each request, so the map keeps the records' own pictures. The
    // return value comes from the lookup, not from the picture.
    sprite = ContentVariantRuntime::ResolveSprite(cached ? *cached : nullptr);
    return cached != nullptr;
}

}  // namespace game
