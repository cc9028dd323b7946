/*
 * Plays a bird sound somewhere on an ellipse around its object, then draws the next random pause.
 * The first pause is drawn in OnStart, so a song never comes at once.
 */
#include "presentation/music/camp_birds.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(CampBirds)
    .Field("pauseSeconds", &CampBirds::pauseSeconds)
    .Field("clearing", &CampBirds::clearing);

void CampBirds::DrawPause() {
    nextSong_ = Clock().Time() + static_cast<double>(random_.Range(pauseSeconds.x, pauseSeconds.y));
}

void CampBirds::OnUpdate() {
    if (Clock().Time() < nextSong_) return;
    DrawPause();
    // With {9, 5}, the direction {0.6, 0.8} gives {5.4, 4}.
    const Vector2 tree = clearing * random_.InsideUnitCircle().Normalized();
    Audio::AudioManager::Instance().PlayOneShotSFXAtPoint(AudioKey::_SFX_Level_Camp_Brid,
                                                          Transform().Position() + Vector3(tree));
}

}  // namespace game
