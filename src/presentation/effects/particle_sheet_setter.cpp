#include "core/prelude.h"
#include "engine/base/random.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/scene/object.h"
#include "engine/scene/routine.h"

#include <numeric>

namespace game {

// Gives the particles of one burst different pictures of their sheet, which the system picks by seed.
class ParticleSheetSetter : public Component {
public:
    std::int32_t spriteCount = 4;
    Ref<ParticleSystem> particle;  // Left open it is the one on this object.

    void OnCreate() override {
        if (!particle) particle = TryGet<ParticleSystem>();
        spriteIndices_.resize(static_cast<std::size_t>(std::max(1, spriteCount)));
        std::iota(spriteIndices_.begin(), spriteIndices_.end(), 0u);
    }
    void OnEnable() override {
        random_.Shuffle(spriteIndices_);
        StartRoutine(SetSpritesAfterBurst());
    }
    void OnDisable() override { StopRoutines(); }

private:
    Routine SetSpritesAfterBurst() {
        co_await NextFrame();
        // One that is played late in a frame, or during a pause, has not burst yet.
        while (particle && particle->LiveCount() == 0 && particle->IsPlaying()) co_await NextFrame();
        if (!particle) co_return;
        particles_.assign(particle->Particles().begin(), particle->Particles().end());
        for (Particle& one : particles_) one.seed = spriteIndices_[currentIndex_++ % spriteIndices_.size()];
        particle->SetParticles(particles_);
    }

    std::vector<std::uint32_t> spriteIndices_;
    std::vector<Particle> particles_;
    std::size_t currentIndex_ = 0;
    // Its own, so that looks draw nothing from the generator of the game.
    Random random_;
};

REGISTER_TYPE(ParticleSheetSetter)
    .Field("spriteCount", &ParticleSheetSetter::spriteCount)
    .Field("particle", &ParticleSheetSetter::particle);
MAY_STAY_EMPTY(ParticleSheetSetter, "particle");

}  // namespace game
