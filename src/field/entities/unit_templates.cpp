/*
 * Walks through the tower, gene and obstacle records and fills in what their templates lack. Each
 * record goes through Complete, which finds or makes the object and then dresses it from the
 * record; towers go on to look for a bullet. Objects made here belong to madeTemplates, while the
 * records merely refer to them, so an entry may go only after its record has.
 */
#include "field/entities/unit_templates.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/holds.h"
#include "engine/bodies/collider.h"
#include "engine/content/assets.h"
#include "engine/content/tree_copy.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/grid/grid_cells_group.h"
#include "field/physics2d/cell_rectangles.h"

namespace game {

namespace {

// They last as long as the records that they were made for.
struct MadeTemplate {
    // Tests as empty once the record is gone, which is how CompleteRecords finds the entries to
    // drop.
    Ref<Asset> record;
    std::unique_ptr<SceneObject> object;
};
std::vector<MadeTemplate> madeTemplates;

REGISTER_HOOK(ProcessStage::AfterFirstScene, "UnitTemplates", &UnitTemplates::CompleteRecords);

template <class Record>
SceneObject& FindOrMake(Record& record, const std::string& folder, const std::string& plainKind) {
    // With a prefab of its own, the record gets the loaded object itself, and what Complete sets
    // is written onto that.
    if (const auto own = Load<SceneObject>("Prefabs/" + folder + "/" + record.ID)) return *own;
    // The vector may move its entries as it grows, but each object sits behind a unique_ptr, so
    // references given out earlier stay good.
    SceneObject& made = *madeTemplates.emplace_back(&record, SceneObject::CreateTemplate(record.ID)).object;
    TreeCopy(*Load<SceneObject>("Prefabs/Units/" + plainKind), made);
    return made;
}

// Rows run along x and columns along y. The filled cells are merged into rectangles, and each
// rectangle becomes one trigger box.
void AddPointerBoxes(SceneObject& unit, GridCellsShape shape) {
    const IntMatrix matrix = GridCellsGroup::MatrixOf(shape);
    // Puts the middle of the matrix at the object's origin: with 3 rows and 1 column it is (1, 0),
    // so the cells lie at x -1, 0 and 1.
    const Vector2 middle = Vector2Int{matrix.Rows() - 1, matrix.Columns() - 1}.ToFloat() / 2;
    std::vector<Vector2> places;
    for (int x = 0; x < matrix.Rows(); ++x)
        for (int y = 0; y < matrix.Columns(); ++y)
            if (matrix.At(x, y) != 0) places.push_back(Vector2Int{x, y}.ToFloat() - middle);
    const CellMatrix cells = MakeCellMatrix(places);
    for (const CompositeRect& rect : MergeCells(cells)) {
        const Vector2 size = Vector2Int{rect.Width, rect.Height}.ToFloat();
        auto& box = unit.Add<BoxCollider>();
        box.SetTrigger(true);
        box.SetSize(size);
        // The last term goes from the centre of the rectangle's first cell to the centre of the
        // whole: nothing for 1 by 1, (1, 0) for 3 by 1.
        box.SetOffset(cells.origin + Vector2Int{rect.X, rect.Y}.ToFloat() + (size - Vector2::One()) / 2);
    }
}

template <class Record>
void Complete(Ref<SceneObject>& unit, Record& record, const std::string& folder,
              const std::string& plainKind) {
    if (!unit) unit = FindOrMake(record, folder, plainKind);
    if (auto* entity = unit->TryGet<EntityWithData>(); entity && entity->specifiedID.empty())
        entity->specifiedID = record.ID;
    const SceneObject* body = unit->FindPath("BodyHolder/Body");
    if (auto* picture = body ? body->TryGet<SpriteRenderer>() : nullptr; picture && !picture->Sprite())
        picture->SetSprite(record.Sprite);
    if (auto* cells = unit->TryGetBelow<GridCellsGroup>()) cells->SetCellsShape(record.Shape);
    // A collider already on the object itself is kept as it is, and no boxes are added beside it.
    if (!unit->TryGet<Collider>()) AddPointerBoxes(*unit, record.Shape);
}

void CompleteTower(TowerDataSO& tower) {
    const bool isTrap = Holds(tower.MechanismExplanationTypes, MechanismExplanationType::Trap);
    // Being a gun is asked first, so a gun that also bears the trap mark still starts from the
    // plain tower.
    Complete(tower.TowerTemplate, tower, "Towers", tower.IsGun() ? "Tower" : isTrap ? "Trap" : "Wall");
    // Must follow Complete, since TowerTemplate may have been empty until then.
    auto* solver = tower.TowerTemplate->TryGetBelow<TowerAttackSolver_Bullet>();
    if (!solver || solver->BulletPrefab) return;
    const std::string name = tower.ID.starts_with("T_") ? tower.ID.substr(2) : tower.ID;
    solver->BulletPrefab = Load<SceneObject>("Prefabs/Bullet/" + name + "_Bullet");
    // Between the tower's own bullet and the plain one, its tags are tried in order. The first
    // that has a family bullet wins, and the check inside skips the rest.
    for (const EItemTag tag : tower.Tags)
        if (!solver->BulletPrefab)
            solver->BulletPrefab =
                Load<SceneObject>(Format("Prefabs/Bullet/{0}Family_Bullet", EnumName(tag)));
    if (!solver->BulletPrefab) solver->BulletPrefab = Load<SceneObject>("Prefabs/Bullet/Bullet");
}

}  // namespace

void UnitTemplates::CompleteRecords() {
    std::erase_if(madeTemplates, [](const MadeTemplate& made) { return !made.record; });
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (tower) CompleteTower(*tower);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (gene) Complete(gene->GeneTemplate, *gene, "Genes", "Gene");
    for (const auto& [id, obstacle] : GameBlackBoard::ObstaclesSO)
        if (obstacle) Complete(obstacle->ObstacleTemplate, *obstacle, "Obstacles", "Obstacle");
}

}  // namespace game
