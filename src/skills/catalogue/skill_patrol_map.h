#pragma once

#include "skills/skill.h"

namespace game {

// A closed way round a region of cells, along their outer edges and against the clock.
class PatrolRoute {
public:
    // Of several regions it takes the one with the longest border. `origin` is the middle of cell (0, 0).
    static PatrolRoute Around(const std::vector<Vector2Int>& cells, Vector2 origin, float cellSize);

    // 0 when there is no route.
    float Length() const { return patrolLength; }
    // Distances wrap round.
    Vector2 SamplePath(float distance) const;
    float FindClosestPathDistance(Vector2 position) const;

private:
    // All stretches are one cell long.
    std::vector<Vector2> patrolPath;
    float patrolLength = 0;
};

// For a while the guards leave the princess and walk round the open grid, evenly spaced.
class Skill_PatrolMap : public ActiveSkill {
public:
    static bool IsActive();
    struct PatrolTarget {
        Vector2 position;
        float speed = 0;
    };
    // Empty while no patrol is under way.
    static std::optional<PatrolTarget> TryResolvePatrolTarget(std::int32_t slotIndex,
                                                              std::int32_t activeCount,
                                                              float playerMoveSpeed);

    explicit Skill_PatrolMap(SkillDataSO& data);
    ~Skill_PatrolMap() override;
    using ActiveSkill::Execute;
    void Execute() override;
    void LogicUpdate() override;
    void Cleanup() override;

private:
    void Run(float seconds);

    PatrolRoute route;
    float remainingDuration = 0, activationTime = 0, startDistance = 0;
    Subscription levelState;
};

}  // namespace game
