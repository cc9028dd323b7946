/*
 * Draws a picture into an offscreen canvas and then copies it to the window. BeginPicture chooses
 * the target: the canvas itself, or a scene buffer when a post profile is given and the buffer is
 * available. Draw runs once per view and feeds its batches through clip, mask, blend and program
 * state. EndScene turns the scene into the canvas, so later views draw straight on top, and
 * EndPicture shows the result. Much GL state is remembered in fields to skip repeated calls, so
 * code that changes it directly must reset those fields.
 */
#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/render/gpu/gl_buffer.h"
#include "engine/render/gpu/gl_mesh.h"
#include "engine/render/gpu/gl_post.h"
#include "engine/render/gpu/gl_program.h"
#include "engine/render/graphics_device.h"
#include "engine/window/window.h"

namespace engine {
namespace {

struct PixelBox {
    GLint x, y;
    GLsizei width, height;
    bool operator==(const PixelBox&) const = default;
};
// Rounds the edges rather than the size, so neighbours meet without gap or overlap. A rect from
// 0.4 to 1.6 becomes pixels 0 to 2, and one starting at 1.6 begins at 2. GL rejects negative
// sizes, hence the floor of 0.
PixelBox ToPixels(const Rect& rect) {
    const int left = RoundToInt(rect.x), bottom = RoundToInt(rect.y);
    return {left, bottom, std::max(RoundToInt(rect.XMax()) - left, 0),
            std::max(RoundToInt(rect.YMax()) - bottom, 0)};
}

class GlDevice final : public GraphicsDevice {
public:
    explicit GlDevice(Window& window) : window_(window) {
        glGenVertexArrays(1, &array_);
        glBindVertexArray(array_);
        glGenBuffers(1, &vertices_);
        glGenBuffers(1, &indices_);
        // The vertex array must be bound first because it stores the index buffer binding. The
        // vertex buffer must be bound before the attributes are set, since each pointer captures
        // the buffer bound at that moment.
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_);
        glBindBuffer(GL_ARRAY_BUFFER, vertices_);
        const auto attribute = [](GLuint place, GLint count, std::size_t offset) {
            glEnableVertexAttribArray(place);
            glVertexAttribPointer(place, count, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                                  reinterpret_cast<const void*>(offset));
        };
        attribute(0, 3, offsetof(Vertex, position));
        attribute(1, 4, offsetof(Vertex, color));
        attribute(2, 4, offsetof(Vertex, uv0));
        attribute(3, 2, offsetof(Vertex, uv1));
        // For meshes without colours.
        glVertexAttrib4f(1, 1, 1, 1, 1);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
    }
    ~GlDevice() override {
        // The members free their own GL objects after this body, so they too rely on this context
        // being current.
        window_.MakeCurrent();
        glDeleteVertexArrays(1, &array_);
        glDeleteBuffers(1, &vertices_);
        glDeleteBuffers(1, &indices_);
        glDeleteTextures(1, &background_);
    }

    void BeginPicture(int width, int height, float seconds, const PostProfile* profile) override {
        window_.MakeCurrent();
        canvas_.Resize(width, height);
        const GlBuffer* scene = profile ? post_.BeginScene(width, height) : nullptr;
        // Stays null when no scene buffer could be had; the picture is then drawn straight into
        // the canvas and EndScene does nothing.
        profile_ = scene ? profile : nullptr;
        glBindFramebuffer(GL_FRAMEBUFFER, scene ? scene->Name() : canvas_.Name());
        frame_.seconds = seconds;
        frame_.pictureSize = {static_cast<float>(width), static_cast<float>(height)};
        // Scissor and colour mask also limit glClear. Left over from the last view, they would
        // keep parts of the old picture.
        glDisable(GL_SCISSOR_TEST);
        glDisable(GL_DEPTH_TEST);
        glDisable(GL_CULL_FACE);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        // Resizing the canvas may have put its texture on unit 0 without textures_ knowing.
        textures_.ForgetBindings();
        constexpr int kPicturesBetweenSweeps = 120;
        // Sweeps on pictures 120, 240 and so on, about every two seconds at 60 pictures a second.
        if (++pictures_ % kPicturesBetweenSweeps == 0) {
            textures_.Sweep();
            meshes_.Sweep();
        }
    }

    void Draw(const DrawView& view, const DrawSink& sink) override {
        view_ = ToPixels(view.pixels);
        frame_.worldToClip = view.worldToClip;
        glViewport(view_.x, view_.y, view_.width, view_.height);
        glEnable(GL_SCISSOR_TEST);
        // Must come before the clear, so that a view on the left half doesn't wipe the one on the
        // right. Forcing it makes scissor_ and GL agree at the start of the view.
        SetScissor(view_, true);
        if (view.isClearing) {
            // A picture is opaque, whatever the alpha of a theme's background.
            glClearColor(view.clearColor.r, view.clearColor.g, view.clearColor.b, 1);
            glClear(GL_COLOR_BUFFER_BIT);
        }
        if (view.batches.empty()) return;
        // The vertices are the whole sink's, while the indices belong to this view, and a batch's
        // firstIndex counts from the start of the view's indices. A sink with meshes alone has
        // nothing to upload.
        if (!sink.Vertices().empty()) {
            glBindBuffer(GL_ARRAY_BUFFER, vertices_);
            glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(sink.Vertices().size_bytes()),
                         sink.Vertices().data(), GL_STREAM_DRAW);
            // The index buffer binding belongs to the bound vertex array. After a mesh was drawn,
            // uploading without this line could overwrite that mesh's indices.
            glBindVertexArray(array_);
            glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(view.indices.size_bytes()),
                         view.indices.data(), GL_STREAM_DRAW);
        }
        // Masks and covers don't carry over between views. They are cleared only when a batch
        // first needs them, and the level of -1 makes the first SetMask go through even if the
        // step is unchanged.
        areMasksClean_ = areCoversClean_ = false;
        maskLevel_ = -1;
        glDisable(GL_STENCIL_TEST);
        for (const DrawSink::Batch& batch : view.batches) DrawBatch(batch);
        glDisable(GL_DEPTH_TEST);
    }

    void EndScene() override {
        // Null as well after a first call, so a second one is harmless.
        if (!profile_) return;
        post_.Finish(*profile_, canvas_);
        profile_ = nullptr;
        textures_.ForgetBindings();
        glBindFramebuffer(GL_FRAMEBUFFER, canvas_.Name());
    }

    GraphicsFacts Facts() const override {
        const auto ask = [](GLenum what) {
            const GLubyte* text = glGetString(what);
            // glGetString returns null on failure, which must not reach the text fields.
            return text ? reinterpret_cast<const char*>(text) : "Unknown";
        };
        return {.name = ask(GL_RENDERER),
                .vendor = ask(GL_VENDOR),
                .interface = ask(GL_VERSION),
                .shaderLevel = ask(GL_SHADING_LANGUAGE_VERSION),
                .textureBytes = textures_.Bytes()};
    }

    void EndPicture() override {
        glDisable(GL_SCISSOR_TEST);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        // A hidden window gets no copy and no swap, but the canvas keeps the picture for
        // ReadPicture.
        if (!window_.IsVisible()) return;
        const Vector2Int size = window_.PixelSize();
        const PixelBox target = ToPixels(window_.PictureRect());
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
        // Clears the window only where the picture leaves bars around it.
        if (target.width != size.x || target.height != size.y) {
            glClearColor(0, 0, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
        }
        glBindFramebuffer(GL_READ_FRAMEBUFFER, canvas_.Name());
        const bool isSameSize = target.width == canvas_.Width() && target.height == canvas_.Height();
        // At equal size, nearest copies the pixels exactly; otherwise linear smooths the scaling.
        glBlitFramebuffer(0, 0, canvas_.Width(), canvas_.Height(), target.x, target.y,
                          target.x + target.width, target.y + target.height, GL_COLOR_BUFFER_BIT,
                          isSameSize ? GL_NEAREST : GL_LINEAR);
        window_.Swap();
    }

    void Finish() override {
        window_.MakeCurrent();
        glFinish();
    }

    Bitmap ReadPicture() override {
        Bitmap image;
        // Before the first picture there is no canvas, and the caller gets an empty bitmap.
        // Otherwise rows run from the bottom up, as GL stores them.
        if (canvas_.Width() == 0) return image;
        window_.MakeCurrent();
        image.width = canvas_.Width();
        image.height = canvas_.Height();
        image.pixels.resize(static_cast<std::size_t>(image.width) * static_cast<std::size_t>(image.height));
        glBindFramebuffer(GL_FRAMEBUFFER, canvas_.Name());
        glReadPixels(0, 0, image.width, image.height, GL_RGBA, GL_UNSIGNED_BYTE, image.pixels.data());
        return image;
    }

private:
    void DrawBatch(const DrawSink::Batch& batch) {
        DrawState state = batch.state;
        if (!state.material) state.material = &Material::ForSprites();
        GlProgram* program = programs_.For(state);
        // The program is looked up first, so a batch that can't be drawn leaves clip and mask
        // state untouched.
        if (!program || !SetClip(state.clip)) return;
        SetBlend(state.material->Shader().Info().blend);
        static const PropertyId kMainTexture = PropertyIdOf("_MainTex");
        // The batch's own texture wins over the material's main texture.
        const Texture* picture = state.texture ? state.texture : state.material->GetTexture(kMainTexture);
        // The copy is made anew for each batch that reads the background, so it includes what
        // earlier batches drew. It must precede Use, which needs the finished texture.
        if (picture == &Texture::Background()) CopyBackground();
        program->Use(state, frame_, batch.mesh ? &batch.toWorld : nullptr, textures_);
        if (batch.mesh) {
            meshes_.Draw(*batch.mesh);
            return;
        }
        glBindVertexArray(array_);
        // The last argument is a byte offset into the bound index buffer: firstIndex 6 starts at
        // byte 24.
        glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(batch.indexCount), GL_UNSIGNED_INT,
                       reinterpret_cast<const void*>(batch.firstIndex * sizeof(std::uint32_t)));
    }

    void CopyBackground() {
        if (!background_) glGenTextures(1, &background_);
        textures_.ForgetBindings();
        glActiveTexture(GL_TEXTURE0);
        glBindTexture(GL_TEXTURE_2D, background_);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        // Copies from the framebuffer being drawn to. While a scene is open its colours may exceed
        // 1, so the copy needs float channels to keep them.
        glCopyTexImage2D(GL_TEXTURE_2D, 0, profile_ ? GL_RGBA16F : GL_RGBA8, 0, 0, canvas_.Width(),
                         canvas_.Height(), 0);
        textures_.SetBackground(background_);
    }

    // False when nothing is left to see.
    bool SetClip(const Clip& clip) {
        // Goes first because clearing masks or covers widens the scissor to the view; the batch's
        // own box has to be set after that.
        SetMask(clip);
        if (!clip.hasRect) {
            SetScissor(view_, false);
            return true;
        }
        // Maps clip space, -1 to 1, onto the view's pixels. In a view at x = 100 with width 400, a
        // clip x of 0 lands on 300.
        const auto toPixel = [&](Vector2 corner) {
            const Vector3 p = frame_.worldToClip.MultiplyPoint(Vector3(corner));
            return Vector2{static_cast<float>(view_.x) + (p.x + 1) / 2 * static_cast<float>(view_.width),
                           static_cast<float>(view_.y) + (p.y + 1) / 2 * static_cast<float>(view_.height)};
        };
        const Vector2 a = toPixel(clip.rect.Min()), b = toPixel(clip.rect.Max());
        // The projection may flip an axis, so the corners are sorted before they are trimmed to
        // the view.
        const Vector2 low{std::max(std::min(a.x, b.x), static_cast<float>(view_.x)),
                          std::max(std::min(a.y, b.y), static_cast<float>(view_.y))};
        const Vector2 high{std::min(std::max(a.x, b.x), static_cast<float>(view_.x + view_.width)),
                           std::min(std::max(a.y, b.y), static_cast<float>(view_.y + view_.height))};
        const PixelBox box = ToPixels(Rect::FromMinMax(low, high));
        if (box.width == 0 || box.height == 0) return false;
        SetScissor(box, false);
        return true;
    }

    void SetScissor(const PixelBox& box, bool isForced) {
        // Relies on scissor_ matching GL's box, so glScissor should be called nowhere else in this
        // class.
        if (!isForced && box == scissor_) return;
        scissor_ = box;
        glScissor(box.x, box.y, box.width, box.height);
    }

    void SetMask(const Clip& clip) {
        // Consecutive batches with the same level and step need no new state. The rect is left out
        // because it affects only the scissor.
        if (clip.maskLevel == maskLevel_ && clip.step == maskStep_) return;
        maskLevel_ = clip.maskLevel;
        maskStep_ = clip.step;
        const bool isShape = clip.step == Clip::Step::BeginMask || clip.step == Clip::Step::EndMask;
        // Mask shapes write only stencil and covers only depth; neither may leave colour in the
        // picture.
        const GLboolean isColoring = isShape || clip.step == Clip::Step::Cover ? GL_FALSE : GL_TRUE;
        glColorMask(isColoring, isColoring, isColoring, isColoring);
        SetDepth(clip.step);
        if (clip.maskLevel == 0 && !isShape) {
            glDisable(GL_STENCIL_TEST);
            return;
        }
        glEnable(GL_STENCIL_TEST);
        if (!areMasksClean_) {
            // glClear obeys the scissor. With an earlier batch's smaller box, old mask levels
            // would survive outside it.
            SetScissor(view_, false);
            glClear(GL_STENCIL_BUFFER_BIT);
            areMasksClean_ = true;
        }
        // A shape counts once where it covers itself: the first pixel leaves the level that is tested.
        const int tested = clip.maskLevel + (clip.step == Clip::Step::EndMask ? 1 : 0);
        // BeginMask at level 0 tests for 0 and raises those pixels to 1. Content at level 1 then
        // shows only where the stencil is 1. EndMask at level 0 tests for 1 and lowers them to 0
        // again.
        glStencilFunc(GL_EQUAL, tested, 0xff);
        glStencilOp(GL_KEEP, GL_KEEP,
                    !isShape                             ? GL_KEEP
                    : clip.step == Clip::Step::BeginMask ? GL_INCR
                                                         : GL_DECR);
    }

    void SetDepth(Clip::Step step) {
        // Only covers and what is drawn behind them use depth; other steps are layered by batch
        // order alone.
        if (step != Clip::Step::Cover && step != Clip::Step::DrawBehind) return glDisable(GL_DEPTH_TEST);
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_LEQUAL);
        if (!areCoversClean_) {
            SetScissor(view_, false);
            // glClear skips depth while depth writes are off, and an earlier DrawBehind may have
            // left them off.
            glDepthMask(GL_TRUE);
            glClear(GL_DEPTH_BUFFER_BIT);
            areCoversClean_ = true;
        }
        // Covers record their depth, while batches drawn behind are tested against it without
        // hiding one another.
        glDepthMask(step == Clip::Step::Cover ? GL_TRUE : GL_FALSE);
    }

    // Expects colours already multiplied by alpha. Half-transparent red, (0.5, 0, 0, 0.5), over
    // white gives (1, 0.5, 0.5).
    static void SetBlend(BlendMode blend) {
        if (blend == BlendMode::Opaque) return glDisable(GL_BLEND);
        glEnable(GL_BLEND);
        // The picture stays opaque under added light.
        if (blend == BlendMode::Add)
            glBlendFuncSeparate(GL_ONE, GL_ONE, GL_ZERO, GL_ONE);
        else
            glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    }

    Window& window_;
    GlBuffer canvas_{GlBuffer::Kind::Picture};
    GlPost post_;
    // Null while cameras draw straight into the picture.
    const PostProfile* profile_ = nullptr;
    GlTextures textures_;
    GlPrograms programs_;
    GlMeshes meshes_;
    GlFrame frame_;
    // The box last given to GL is kept in scissor_; view_ is the current view in canvas pixels.
    PixelBox view_{}, scissor_{};
    GLuint array_ = 0, vertices_ = 0, indices_ = 0, background_ = 0;
    int pictures_ = 0;
    int maskLevel_ = -1;
    Clip::Step maskStep_ = Clip::Step::Draw;
    bool areMasksClean_ = false, areCoversClean_ = false;
};

}  // namespace

std::unique_ptr<GraphicsDevice> GraphicsDevice::Create(Window& window) {
    if (!window.HasContext()) {
        return nullptr;
    }
    // The constructor makes GL calls at once, so the context has to be current before it runs.
    window.MakeCurrent();
    return std::make_unique<GlDevice>(window);
}

}  // namespace engine
