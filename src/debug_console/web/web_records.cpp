/*
 * Turns the JSON that the page posts into a command, and a response back into JSON. The
 * registrations give the member names under which options, tower properties and tower states are
 * written as records, so renaming one changes what the page receives. Reading forgives missing or
 * mistyped members, but broken syntax still throws.
 */
#include "debug_console/web/web_records.h"

#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(DbgHelperWebOption)
    .Field("id", &DbgHelperWebOption::id)
    .Field("label", &DbgHelperWebOption::label);
REGISTER_TYPE(DbgHelperWebTowerProperty)
    .Field("name", &DbgHelperWebTowerProperty::name)
    .Field("detail", &DbgHelperWebTowerProperty::detail)
    .Field("realValue", &DbgHelperWebTowerProperty::realValue)
    .Field("baseValue", &DbgHelperWebTowerProperty::baseValue)
    .Field("addBonus", &DbgHelperWebTowerProperty::addBonus)
    .Field("percentBonus", &DbgHelperWebTowerProperty::percentBonus);
REGISTER_TYPE(DbgHelperWebTowerState)
    .Field("entityId", &DbgHelperWebTowerState::entityId)
    .Field("specifiedId", &DbgHelperWebTowerState::specifiedId)
    .Field("properties", &DbgHelperWebTowerState::properties);

DbgHelperWebCommand DbgHelperWebCommand::FromJson(std::string_view json) {
    // A blank body gives a command with its defaults and never reaches the parser;
    // ExecuteWebCommand then refuses it for its empty command.
    if (IsBlank(json)) return {};
    const JsonValue root = ParseJson(RepairUtf8(json));
    const auto text = [&](std::string_view name) {
        const JsonValue* member = root.Find(name);
        return member && member->IsText() ? member->AsText() : "";
    };
    const auto flag = [&](std::string_view name) {
        const JsonValue* member = root.Find(name);
        return member && member->IsBool() && member->AsBool();
    };
    const auto number = [&](std::string_view name) {
        // Clamping while the number is still a double keeps the later cast to float defined: 1e300
        // becomes about 3.4e38.
        constexpr double kMost = std::numeric_limits<float>::max();
        const JsonValue* member = root.Find(name);
        return member && member->IsNumber() ? Clamp(ParseDouble(member->Digits()), -kMost, kMost) : 0;
    };
    return {.command = text("command"),
            .text = text("text"),
            .index = ToInt32(number("index")),
            .index2 = ToInt32(number("index2")),
            .enabled = flag("enabled"),
            .value = static_cast<float>(number("value")),
            .value2 = static_cast<float>(number("value2")),
            .confirmed = flag("confirmed")};
}

std::string DbgHelperWebResponse::ToJson() const {
    // The message is the one part written here that needs escaping. A failure without state gives
    // {"ok":false,"message":"x","state":null}, so the state member is present either way.
    std::string json = ok ? R"({"ok":true,"message":)" : R"({"ok":false,"message":)";
    AppendJsonText(json, message);
    return json + R"(,"state":)" + (state ? WriteJson(*state) : "null") + "}";
}

}  // namespace game
