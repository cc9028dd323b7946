/*
 * Turns the scene that cameras drew into the final picture, with a glow around bright colours,
 * then saturation and a tint. BeginScene sizes the buffer the cameras draw into, and Finish,
 * called afterwards, takes its size and texture from there. With bloom above 0, Finish picks the
 * bright parts at a quarter of the width and height, blurs them and adds them back; Run does one
 * such pass. The programs are built at the first Finish.
 */
#include "engine/render/gpu/gl_post.h"

#include "engine/base/log.h"

#include <string>

namespace engine {
namespace {

// One triangle that covers everything.
constexpr const char* kVertex = R"(#version 300 es
out vec2 vPlace;
void main() {
    vPlace = vec2(float(gl_VertexID & 1), float(gl_VertexID >> 1)) * 2.0;
    gl_Position = vec4(vPlace * 2.0 - 1.0, 0.0, 1.0);
}
)";
// uValues means something else in each program: the threshold in x, the blur's step in xy, or the
// glow's strength in x and the saturation in y.
constexpr const char* kStart = R"(#version 300 es
precision highp float;
in vec2 vPlace;
uniform sampler2D uSource;
uniform vec4 uValues;
out vec4 outColor;
)";

// What lies above the threshold, at a quarter of the size.
constexpr const char* kPickBright = R"(
void main() {
    vec2 texel = 1.0 / vec2(textureSize(uSource, 0));
    vec3 sum = vec3(0.0);
    for (int i = 0; i < 4; ++i) {
        vec3 c = texture(uSource, vPlace + (vec2(float(i & 1), float(i >> 1)) * 2.0 - 1.0) * texel).rgb;
        float level = max(c.r, max(c.g, c.b));
        sum += min(c, vec3(16.0)) * max(level - uValues.x, 0.0) / max(level, 0.001);
    }
    outColor = vec4(sum / 4.0, 1.0);
}
)";
// Blurs along one axis per pass. The weights add up to 1 (0.2270 + 2 × 0.3162 + 2 × 0.0703), so an
// even area keeps its brightness.
constexpr const char* kBlur = R"(
void main() {
    vec2 step = uValues.xy / vec2(textureSize(uSource, 0));
    vec3 sum = texture(uSource, vPlace).rgb * 0.2270;
    sum += (texture(uSource, vPlace + step * 1.3846).rgb + texture(uSource, vPlace - step * 1.3846).rgb) * 0.3162;
    sum += (texture(uSource, vPlace + step * 3.2308).rgb + texture(uSource, vPlace - step * 3.2308).rgb) * 0.0703;
    outColor = vec4(sum, 1.0);
}
)";
// Saturation 0 gives grey, 1 leaves the colour as it is, and more pushes it away from grey.
constexpr const char* kJoin = R"(
uniform sampler2D uGlow;
uniform vec4 uTint;
void main() {
    vec3 c = texture(uSource, vPlace).rgb + texture(uGlow, vPlace).rgb * uValues.x;
    c = mix(vec3(dot(c, vec3(0.299, 0.587, 0.114))), c, uValues.y) * uTint.rgb;
    outColor = vec4(c, 1.0);
}
)";

GLuint Compile(GLenum kind, const std::string& source) {
    const GLuint shader = glCreateShader(kind);
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    return shader;
}

GLuint Link(const char* fragment) {
    const GLuint program = glCreateProgram();
    for (const GLuint shader :
         {Compile(GL_VERTEX_SHADER, kVertex), Compile(GL_FRAGMENT_SHADER, std::string(kStart) + fragment)}) {
        glAttachShader(program, shader);
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    GLint isGood = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &isGood);
    if (!isGood) LogError("The glow of bright colours can't be drawn: its shader was refused.");
    return program;
}

void SetValues(GLuint program, const char* name, float x, float y, float z = 0, float w = 0) {
    glUseProgram(program);
    glUniform4f(glGetUniformLocation(program, name), x, y, z, w);
}

}  // namespace

GlPost::~GlPost() {
    for (const GLuint program : {pickBright_, blur_, join_}) glDeleteProgram(program);
    glDeleteVertexArrays(1, &array_);
}

const GlBuffer* GlPost::BeginScene(int width, int height) {
    scene_.Resize(width, height);
    return scene_.IsComplete() ? &scene_ : nullptr;
}

void GlPost::MakePrograms() {
    if (array_) return;
    glGenVertexArrays(1, &array_);
    pickBright_ = Link(kPickBright);
    blur_ = Link(kBlur);
    join_ = Link(kJoin);
    glUseProgram(join_);
    // uSource stays at the default unit 0, where Run binds its source.
    glUniform1i(glGetUniformLocation(join_, "uGlow"), 1);
}

void GlPost::Run(GLuint program, GLuint source, const GlBuffer& target) {
    glUseProgram(program);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, source);
    glBindFramebuffer(GL_FRAMEBUFFER, target.Name());
    glViewport(0, 0, target.Width(), target.Height());
    // No vertex buffer is read: the numbers 0, 1 and 2 give the corners (−1, −1), (3, −1) and (−1,
    // 3), which enclose the whole view.
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

void GlPost::Finish(const PostProfile& profile, const GlBuffer& picture) {
    MakePrograms();
    glBindVertexArray(array_);
    // State left over from drawing would clip or mix the passes. It isn't put back afterwards.
    glDisable(GL_BLEND);
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_STENCIL_TEST);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    for (GlBuffer* buffer : {&bright_, &blurred_})
        buffer->Resize(std::max(scene_.Width() / 4, 1), std::max(scene_.Height() / 4, 1));
    if (profile.bloom > 0) {
        // At threshold 1, a colour (2, 1, 0.5) has level 2 and is scaled by (2 − 1) / 2 to (1,
        // 0.5, 0.25).
        SetValues(pickBright_, "uValues", profile.bloomThreshold, 0);
        Run(pickBright_, scene_.Texture(), bright_);
        // A texture can't be read while it is drawn to, so the passes swap between two buffers:
        // along x into blurred_, then along y back into bright_, where the join looks for the
        // glow.
        for (const float reach : {1.0f, 2.5f}) {
            SetValues(blur_, "uValues", reach, 0);
            Run(blur_, bright_.Texture(), blurred_);
            SetValues(blur_, "uValues", 0, reach);
            Run(blur_, blurred_.Texture(), bright_);
        }
    }
    SetValues(join_, "uValues", profile.bloom, profile.saturation);
    SetValues(join_, "uTint", profile.tint.r, profile.tint.g, profile.tint.b, 1);
    // Comes before Run, which switches back to unit 0.
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, bright_.Texture());
    Run(join_, scene_.Texture(), picture);
}

}  // namespace engine
