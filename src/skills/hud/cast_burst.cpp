#include "core/prelude.h"
#include "engine/animation/feedback_player.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "field/entities/player_controller.h"

namespace game {
namespace {

// Lets particles fly where the princess stands: a cast is hers, whatever it does and wherever.
class BurstAtPrincess : public Feedback {
public:
    Ref<ParticleSystem> system;

    float Play(Component&) override {
        const PlayerController* princess = PlayerController::MainPlayer();
        if (!system || !princess) return 0;
        system->Transform().SetPosition(princess->BodyPosition());
        // One that still plays would not begin anew.
        system->StopAndClear();
        system->Play();
        return system->duration;
    }
    void Stop() override {
        if (system) system->StopEmitting();
    }
};
REGISTER_TYPE(BurstAtPrincess).Base<Feedback>().Field("system", &BurstAtPrincess::system);

}  // namespace
}  // namespace game
