#include "engine/registry/register.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

enum class Mood { Calm = 2, Angry = 7 };
REGISTER_ENUM(Mood).Value("Calm", Mood::Calm).Value("Angry", Mood::Angry);

struct Wage {
    std::int32_t gold = 3;
    std::vector<float> bonuses;
};
REGISTER_TYPE(Wage).Field("gold", &Wage::gold).Field("bonuses", &Wage::bonuses);

class WorkerBase : public Component {
public:
    std::string title = "hand";
};
REGISTER_TYPE(WorkerBase).Field("title", &WorkerBase::title);

class Smith : public WorkerBase {
public:
    Mood mood = Mood::Calm;
    Wage wage;
    Ref<SceneObject> anvil;
    const std::string& Song() const { return song_; }
    void SetSong(const std::string& song) { song_ = song; }
    void Strike(float force) { struck += force; }
    float struck = 0;

private:
    std::string song_ = "la";
};
REGISTER_TYPE(Smith)
    .Base<WorkerBase>()
    .Field("mood", &Smith::mood)
    .Field("wage", &Smith::wage)
    .Field("anvil", &Smith::anvil)
    .Property("song", &Smith::Song, &Smith::SetSong)
    .Operation("Strike", &Smith::Strike);

TEST(Registry, ReadsBaseFieldsPropertiesAndRecordsByName) {
    const auto object = SceneObject::CreateTemplate("S");
    Smith& smith = object->Add<Smith>();
    const TypeInfo* type = TypeInfo::TryFind("sMITH");
    ASSERT_TRUE(type);
    ReadFields(*type, &smith, ParseJson(R"({"title":"master","mood":"angry","song":"clang",
        "wage":{"gold":9,"bonuses":[1.5,2]}})"), {});
    EXPECT_EQ(smith.title, "master");
    EXPECT_EQ(smith.mood, Mood::Angry);
    EXPECT_EQ(smith.Song(), "clang");
    EXPECT_EQ(smith.wage.bonuses, (std::vector<float>{1.5f, 2}));
    EXPECT_EQ(WriteJson(WriteFields(*type, &smith, {.style = WriteStyle::Content})),
              R"({"title":"master","mood":"Angry","wage":{"gold":9,"bonuses":[1.5,2.0]},"song":"clang"})");
}

}  // namespace
}  // namespace engine
