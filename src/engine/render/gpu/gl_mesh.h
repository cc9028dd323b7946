#pragma once

#include "engine/render/mesh.h"

#include <GLES3/gl3.h>

#include <unordered_map>

namespace engine {

// The graphics device's copies of meshes.
class GlMeshes {
public:
    GlMeshes() = default;
    GlMeshes(const GlMeshes&) = delete;
    ~GlMeshes();

    // Brings it up to date and draws its index range with the current program.
    void Draw(Mesh& mesh);
    void Sweep();

private:
    struct Copy {
        Life life;
        GLuint array = 0, indices = 0;
        std::array<GLuint, 4> streams{};
        std::array<std::uint32_t, 4> versions{};
        std::uint32_t layoutVersion = 0, indexVersion = 0;
        bool isEmpty = true;
    };
    static void Free(Copy& copy);
    static void Update(Copy& copy, Mesh& mesh);

    std::unordered_map<std::int32_t, Copy> copies_;
};

}  // namespace engine
