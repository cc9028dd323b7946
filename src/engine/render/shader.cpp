/*
 * Collects shader descriptions while the program starts and turns them into shaders when Find or
 * All is first called. Registration only stores a function pointer, and AddRegistered later calls
 * it and passes the result to Add. Shaders are owned through pointers in one list, so their
 * addresses stay the same as it grows.
 */
#include "engine/render/shader.h"

namespace engine {

void AddStandardShaders();

namespace {

std::vector<std::unique_ptr<Shader>>& AllShaders() {
    static std::vector<std::unique_ptr<Shader>> shaders;
    return shaders;
}

// A static inside a function is made on first use, so registrations from other files can reach it
// during their own start.
std::vector<ShaderInfo (*)()>& Waiting() {
    static std::vector<ShaderInfo (*)()> waiting;
    return waiting;
}

// Shaders are made on first need, not at the start of the program, where the order of files is open.
void AddRegistered() {
    [[maybe_unused]] static const bool isFilled = (AddStandardShaders(), true);
    // The list is swapped for an empty one first, so each description is used once and later
    // registrations wait for the next call.
    for (const auto describe : std::exchange(Waiting(), {})) Shader::Add(describe());
}

}  // namespace

bool detail::AddShaderLater(ShaderInfo (*describe)()) {
    Waiting().push_back(describe);
    return true;
}

std::vector<Shader*> Shader::All() {
    AddRegistered();
    std::vector<Shader*> all;
    for (const auto& shader : AllShaders()) all.push_back(shader.get());
    return all;
}

// Keeps ids_ parallel to info_.properties; StandardOf uses a position in one as the index into the
// other.
Shader::Shader(ShaderInfo info) : info_(std::move(info)) {
    for (const ShaderProperty& property : info_.properties) ids_.push_back(PropertyIdOf(property.name));
    for (const std::string& name : info_.switches) switchIds_.push_back(PropertyIdOf(name));
    for (const std::string& name : info_.tints) tintIds_.push_back(PropertyIdOf(name));
}

Shader* Shader::Find(std::string_view name) {
    AddRegistered();
    for (const auto& shader : AllShaders()) {
        const auto& aliases = shader->info_.aliases;
        // Names and aliases are tested together, shader by shader, so an earlier shader's alias
        // wins over a later one's name.
        if (shader->Name() == name || std::find(aliases.begin(), aliases.end(), name) != aliases.end())
            return shader.get();
    }
    return nullptr;
}

Shader& Shader::Add(ShaderInfo info) {
    for (const auto& shader : AllShaders())
        if (shader->Name() == info.name) return *shader;
    return *AllShaders().emplace_back(new Shader(std::move(info)));
}

const PropertyValue* Shader::StandardOf(PropertyId id) const {
    const auto at = std::find(ids_.begin(), ids_.end(), id);
    return at == ids_.end() ? nullptr
                            : &info_.properties[static_cast<std::size_t>(at - ids_.begin())].standard;
}

}  // namespace engine
