/*
 * Checks at a steady interval which active enemies of the spawner's list stand outside a
 * rectangle, and moves each to a random place given by the wave manager. Positions on the border
 * count as inside.
 */
#include "field/enemies/enemy_teleporter.h"

#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"

namespace game {

REGISTER_TYPE(EnemyTeleporter)
    .Field("minX", &EnemyTeleporter::minX)
    .Field("maxX", &EnemyTeleporter::maxX)
    .Field("minY", &EnemyTeleporter::minY)
    .Field("maxY", &EnemyTeleporter::maxY)
    .Field("checkInterval", &EnemyTeleporter::checkInterval);

void EnemyTeleporter::OnUpdate() {
    timer_ += Clock().Delta();
    if (timer_ < checkInterval) return;
    // The interval is taken off instead of setting the timer to zero, so the surplus is kept: at
    // 1.02 seconds, 0.02 carries over. One update makes one check at most, even after a long
    // frame.
    timer_ -= checkInterval;
    BringBackStrays();
}

void EnemyTeleporter::BringBackStrays() {
    // Looked up once and kept; it is searched for again only while there is none.
    if (!waveManager_) waveManager_ = World().FindFirst<WaveManager>(true);
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!waveManager_ || !spawner) return;
    int moved = 0;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList()) {
        if (!enemy || !enemy->Object().IsActive()) continue;
        const Vector3 at = enemy->Transform().Position();
        if (at.x >= minX && at.x <= maxX && at.y >= minY && at.y <= maxY) continue;
        // The random position is an offset from the wave manager's own place.
        const Vector3 to = waveManager_->Transform().Position() + waveManager_->GetRandomPosition();
        enemy->Transform().SetPosition(to);
        GameLog::LogErrorFormat("Teleported enemy {0} to {1}", enemy->Name(),
                                Format("({0:F2}, {1:F2}, {2:F2})", to.x, to.y, to.z));
        ++moved;
    }
    if (moved > 0) GameLog::LogErrorFormat("Teleported {0} enemies back into the play area.", moved);
}

}  // namespace game
