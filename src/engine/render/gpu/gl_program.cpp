/*
 * Builds GL programs from the engine's shaders and feeds them the values of a draw.
 * GlPrograms::For works out from the draw state which effects are on and whether a mask is drawn,
 * and makes the program for that combination when it is first asked for. FragmentSource puts the
 * shader's text between a shared start and end, with a uniform for each property. Use then sends
 * the values that differ from what the program holds. Switches, tints and plain uniforms look
 * their values up through FindValue, so they agree about which set wins.
 */
#include "engine/render/gpu/gl_program.h"

#include "engine/base/log.h"

namespace engine {
namespace {

// The locations must match PlaceOf in gl_mesh.cpp. vOverlay unpacks four six-bit numbers from the
// float aUv0.z: 258048, which is 63 << 12, gives 1 in x and 0 in the rest. Together they take 24
// bits, which a 32-bit float still holds exactly.
constexpr const char* kVertexSource = R"(#version 300 es
layout(location = 0) in vec3 aPosition;
layout(location = 1) in vec4 aColor;
layout(location = 2) in vec4 aUv0;
layout(location = 3) in vec2 aUv1;
uniform mat4 uToClip;
uniform mat4 uToWorld;
uniform vec4 uTint;
out vec4 vColor;
out vec4 vTint;
out vec4 vUv0;
out vec2 vUv1;
out vec2 vWorld;
flat out vec4 vOverlay;
void main() {
    vec4 world = uToWorld * vec4(aPosition, 1.0);
    gl_Position = uToClip * world;
    vColor = aColor * uTint;
    vTint = vec4(vColor.rgb * vColor.a, vColor.a);
    vUv0 = aUv0;
    vUv1 = aUv1;
    vWorld = world.xy;
    vOverlay = vec4((ivec4(int(aUv0.z)) >> ivec4(12, 6, 0, 18)) & 63) / 63.0;
}
)";

constexpr const char* kFragmentStart = R"(
precision highp float;
in vec4 vColor;
in vec4 vTint;
in vec4 vUv0;
in vec2 vUv1;
in vec2 vWorld;
flat in vec4 vOverlay;
uniform float uTime;
uniform vec2 uPictureSize;
out vec4 outColor;
#define vScreen (gl_FragCoord.xy / uPictureSize)
)";
// The shader's own text must define Shade. A discarded pixel writes nothing, the stencil buffer
// included, so clear parts of a mask's picture don't count.
constexpr const char* kFragmentEnd = R"(
void main() {
    outColor = Shade();
#ifdef IS_MASK
    if (outColor.a < 0.01) discard;
#endif
}
)";

// Writes the GLSL declaration of a property. The type of its standard value picks the GLSL type,
// and the length of a standard array fixes the declared length, with at least 1 because GLSL
// refuses empty arrays.
struct Declaration {
    std::string operator()(float) const { return "float " + name; }
    std::string operator()(std::int32_t) const { return "int " + name; }
    std::string operator()(const Vector4&) const { return "vec4 " + name; }
    std::string operator()(const Color&) const { return "vec4 " + name; }
    std::string operator()(const Ref<Texture>&) const { return "sampler2D " + name; }
    std::string operator()(const std::vector<float>& v) const { return "float " + name + Length(v.size()); }
    std::string operator()(const std::vector<Vector4>& v) const { return "vec4 " + name + Length(v.size()); }
    static std::string Length(std::size_t count) {
        return "[" + std::to_string(std::max<std::size_t>(count, 1)) + "]";
    }
    const std::string& name;
};

std::string FragmentSource(const Shader& shader, std::uint32_t switches, bool isMask) {
    const ShaderInfo& info = shader.Info();
    std::string source = "#version 300 es\n";
    // Bit i stands for switch i: 5 defines the first and the third. The defines follow #version,
    // which must be the first line, and precede the code that tests them.
    for (std::size_t i = 0; i < info.switches.size(); ++i)
        if (switches >> i & 1) source += "#define USE" + info.switches[i] + "\n";
    if (isMask) source += "#define IS_MASK\n";
    source += kFragmentStart;
    for (const ShaderProperty& property : info.properties)
        source += "uniform " + std::visit(Declaration{property.name}, property.standard) + ";\n";
    return source + info.fragment + kFragmentEnd;
}

std::string InfoText(GLuint object, decltype(glGetShaderiv) getLength, decltype(glGetShaderInfoLog) getText) {
    GLint length = 0;
    getLength(object, GL_INFO_LOG_LENGTH, &length);
    std::string text(static_cast<std::size_t>(std::max(length, 1)), '\0');
    getText(object, length, nullptr, text.data());
    text.resize(std::strlen(text.c_str()));
    return text;
}

GLuint Compile(GLenum kind, const std::string& source, std::string& failure) {
    const GLuint shader = glCreateShader(kind);
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint isGood = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isGood);
    if (!isGood) failure += InfoText(shader, glGetShaderiv, glGetShaderInfoLog);
    return shader;
}

GLuint Link(const Shader& shader, std::uint32_t switches, bool isMask) {
    std::string failure;
    const GLuint vertex = Compile(GL_VERTEX_SHADER, kVertexSource, failure);
    const GLuint fragment = Compile(GL_FRAGMENT_SHADER, FragmentSource(shader, switches, isMask), failure);
    GLuint program = glCreateProgram();
    if (failure.empty()) {
        glAttachShader(program, vertex);
        glAttachShader(program, fragment);
        glLinkProgram(program);
        GLint isGood = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &isGood);
        // The space keeps the failure from being empty when the driver gives no text. A compile
        // error without text ends up here too, since linking then fails.
        if (!isGood) failure = InfoText(program, glGetProgramiv, glGetProgramInfoLog) + " ";
    }
    glDeleteShader(vertex);
    glDeleteShader(fragment);
    if (failure.empty()) return program;
    LogError("The shader '" + shader.Name() + "' can't be used, and what has it stays invisible: " + failure);
    glDeleteProgram(program);
    return 0;
}

// A set's picture wins over the one that is drawn, and that over the material's.
Texture* TextureFor(const DrawState& state, PropertyId id) {
    static const PropertyId kMainTexture = PropertyIdOf("_MainTex");
    if (id == kMainTexture && state.texture) {
        for (const PropertySet* set : {state.materialProperties, state.properties})
            if (Texture* texture = set ? set->GetTexture(id) : nullptr) return texture;
        return state.texture;
    }
    const PropertyValue* value = FindValue(state, id);
    return value ? AsTexture(*value) : nullptr;
}

// A number counts for the alpha alone.
Color TintOf(const DrawState& state, const Shader& shader, PropertyId id) {
    const PropertyValue* value = FindValue(state, id);
    if (!value) value = shader.StandardOf(id);
    if (!value) return {};
    if (std::holds_alternative<float>(*value)) return Color::White().WithAlpha(AsFloat(*value));
    const Vector4 v = AsVector(*value);
    return {v.x, v.y, v.z, v.w};
}

}  // namespace

// Null means that nobody has set it: Use and TintOf then take the shader's standard, and For
// leaves the switch off.
const PropertyValue* FindValue(const DrawState& state, PropertyId id) {
    for (const PropertySet* set : {state.materialProperties, state.properties})
        if (set)
            if (const PropertyValue* value = set->TryGet(id)) return value;
    return state.material ? state.material->Values().TryGet(id) : nullptr;
}

// The shader must outlive the program: shader_ refers to it, and the slots point at its standard
// values. After a refused link there are no slots and IsReady is false.
GlProgram::GlProgram(const Shader& shader, std::uint32_t switches, bool isMask)
    : program_(Link(shader, switches, isMask)), shader_(shader) {
    if (!program_) return;
    toClipPlace_ = glGetUniformLocation(program_, "uToClip");
    toWorldPlace_ = glGetUniformLocation(program_, "uToWorld");
    tintPlace_ = glGetUniformLocation(program_, "uTint");
    timePlace_ = glGetUniformLocation(program_, "uTime");
    sizePlace_ = glGetUniformLocation(program_, "uPictureSize");
    glUseProgram(program_);
    // The program begins with zeros, which no matrix that is used equals.
    toClip_.m.fill(0);
    toWorld_.m.fill(0);
    int unit = 0;
    const std::span<const PropertyId> ids = shader.PropertyIds();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        const ShaderProperty& property = shader.Info().properties[i];
        const GLint place = glGetUniformLocation(program_, property.name.c_str());
        // Not used by this variant.
        if (place < 0) continue;
        Slot slot{ids[i], place, &property.standard, -1, property.standard};
        if (std::holds_alternative<Ref<Texture>>(property.standard)) {
            // The sampler keeps its unit for the program's life, so Use needs to change just the
            // texture bound there.
            slot.unit = unit++;
            glUniform1i(place, slot.unit);
        } else {
            Send(slot, property.standard);
        }
        slots_.push_back(std::move(slot));
    }
}

GlProgram::~GlProgram() {
    if (program_) glDeleteProgram(program_);
}

// The standard's type decides, not the value's, because the uniform was declared by it. An array
// is cut to the declared room: six floats for a room of four send four, while two leave the last
// two as they were. An empty array, or a value of another type for an array, sends nothing.
void GlProgram::Send(Slot& slot, const PropertyValue& value) {
    const PropertyValue& kind = *slot.standard;
    if (std::holds_alternative<float>(kind)) {
        glUniform1f(slot.place, AsFloat(value));
    } else if (std::holds_alternative<std::int32_t>(kind)) {
        glUniform1i(slot.place, AsInt(value));
    } else if (std::holds_alternative<Vector4>(kind) || std::holds_alternative<Color>(kind)) {
        const Vector4 v = AsVector(value);
        glUniform4f(slot.place, v.x, v.y, v.z, v.w);
    } else if (const auto* floats = std::get_if<std::vector<float>>(&value); floats && !floats->empty()) {
        const auto room = std::get_if<std::vector<float>>(&kind);
        if (room)
            glUniform1fv(slot.place, static_cast<GLsizei>(std::min(floats->size(), room->size())),
                         floats->data());
    } else if (const auto* vectors = std::get_if<std::vector<Vector4>>(&value);
               vectors && !vectors->empty()) {
        const auto room = std::get_if<std::vector<Vector4>>(&kind);
        // Reads the vectors as one run of floats, so Vector4 must be x, y, z and w without gaps.
        if (room)
            glUniform4fv(slot.place, static_cast<GLsizei>(std::min(vectors->size(), room->size())),
                         &vectors->front().x);
    }
    // Noted even when nothing was sent, so that Use doesn't try the same value again.
    slot.current = value;
}

void GlProgram::Use(const DrawState& state, const GlFrame& frame, const Matrix4* toWorld,
                    GlTextures& textures) {
    static const Matrix4 kIdentity;
    if (!toWorld) toWorld = &kIdentity;
    glUseProgram(program_);
    // Uniforms stay in a program between draws, so an equal matrix needs no new call.
    if (!(toClip_ == frame.worldToClip))
        glUniformMatrix4fv(toClipPlace_, 1, GL_FALSE, (toClip_ = frame.worldToClip).m.data());
    if (!(toWorld_ == *toWorld))
        glUniformMatrix4fv(toWorldPlace_, 1, GL_FALSE, (toWorld_ = *toWorld).m.data());
    Color tint;
    for (const PropertyId id : shader_.TintIds()) tint = tint * TintOf(state, shader_, id);
    if (!(tint == tint_)) {
        tint_ = tint;
        glUniform4f(tintPlace_, tint.r, tint.g, tint.b, tint.a);
    }
    if (timePlace_ >= 0) glUniform1f(timePlace_, frame.seconds);
    if (sizePlace_ >= 0) glUniform2f(sizePlace_, frame.pictureSize.x, frame.pictureSize.y);
    for (Slot& slot : slots_) {
        if (slot.unit >= 0) {
            // Texture units belong to the context, not to the program, so another program may have
            // changed them since.
            textures.Bind(slot.unit, TextureFor(state, slot.id));
            continue;
        }
        const PropertyValue* value = FindValue(state, slot.id);
        // Without this, a value from an earlier draw would stay for a state that sets none.
        if (!value) value = slot.standard;
        if (!(*value == slot.current)) Send(slot, *value);
    }
}

GlProgram* GlPrograms::For(const DrawState& state) {
    const Shader& shader = state.material->Shader();
    std::uint32_t switches = 0;
    const std::span<const PropertyId> ids = shader.SwitchIds();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        const PropertyValue* value = FindValue(state, ids[i]);
        // A switch is on when its value differs from the shader's standard.
        if (value && !(*value == *shader.StandardOf(ids[i]))) switches |= 1u << i;
    }
    const Clip::Step step = state.clip.step;
    const bool isMask = step != Clip::Step::Draw && step != Clip::Step::DrawBehind;
    // Shader 7 with switches 5 and a mask gives 7 << 32 | 11. The switches shift left by one
    // within 32 bits, so no more than 31 fit.
    const std::uint64_t key =
        static_cast<std::uint64_t>(shader.InstanceId()) << 32 | switches << 1 | (isMask ? 1u : 0u);
    std::unique_ptr<GlProgram>& program = programs_[key];
    // A refused program is kept as well, so it is compiled and logged once, not on each draw.
    if (!program) program = std::make_unique<GlProgram>(shader, switches, isMask);
    return program->IsReady() ? program.get() : nullptr;
}

}  // namespace engine
