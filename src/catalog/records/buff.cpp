#include "catalog/records/buff.h"

#include "core/logging/game_log.h"
#include "core/tables/data_table_utils.h"
#include "engine/scene/object.h"

namespace game {

std::optional<Buff> Buff::CreateByEffectID(std::string_view effectID, Ref<SceneObject> sourceUnit) {
    if (const BuffEffect* row = DataTableUtils::LoadDataTable<BuffEffect>(effectID))
        return Create(row, sourceUnit);
    GameLog::LogWarningFormat("无效的BuffEffect数据！ID:{0}", effectID);
    return std::nullopt;
}

}  // namespace game
