#pragma once

#include "core/prelude.h"
#include "engine/base/json.h"

namespace game {

// What the page posts. The fields' names are the members of the JSON; any of them may be left out.
struct DbgHelperWebCommand {
    std::string command = {}, text = {};
    std::int32_t index = 0, index2 = 0;
    bool enabled = false;
    float value = 0, value2 = 0;
    // The user was asked first.
    bool confirmed = false;

    // A member of the wrong type counts as absent, and a number that doesn't fit as the nearest that does.
    // Throws for a text that is no JSON.
    static DbgHelperWebCommand FromJson(std::string_view json);
};

struct DbgHelperWebOption {
    std::string id, label;
};

struct DbgHelperWebTowerProperty {
    // The detail explains the value, over several lines.
    std::string name, detail;
    float realValue = 0, baseValue = 0, addBonus = 0, percentBonus = 0;
};

struct DbgHelperWebTowerState {
    std::string entityId, specifiedId;
    std::vector<DbgHelperWebTowerProperty> properties;
};

// Only the page reads it, so it is made as JSON at once; `web_state.cpp` lists its members.
using DbgHelperWebState = JsonValue;

struct DbgHelperWebResponse {
    bool ok = false;
    std::string message = {};
    // Requests of one frame share it.
    std::shared_ptr<const DbgHelperWebState> state = {};

    std::string ToJson() const;
};

inline DbgHelperWebResponse WebFailure(std::string message) {
    return {false, std::move(message)};
}

}  // namespace game
