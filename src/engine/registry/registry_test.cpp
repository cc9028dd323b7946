/*
 * Checks that registered enumerations, components and records can be found by name, read from
 * JSON, written, copied, compared, walked and validated. The sample types are registered at
 * namespace scope, so they are known before a test runs, and the tests reach them through
 * TypeInfo, EnumOf or ValueTypeOf. Expected results are often exact JSON text or an exact message,
 * so the order of the Field calls and the defaults of the sample types are part of what is tested.
 * A new sample type needs a name that no other registered type has.
 */
#include "engine/base/log.h"
#include "engine/registry/operations.h"
#include "engine/registry/records.h"
#include "engine/registry/register.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

// The numbers are out of order, have gaps and go below zero on purpose: declared order starts with
// Calm, sorted order with Grim, and numbers such as 3 and 5 have no name.
enum class Mood { Calm = 2, Angry = 7, Grim = -1 };
REGISTER_ENUM(Mood).Value("Calm", Mood::Calm).Value("Angry", Mood::Angry).Value("Grim", Mood::Grim);
// One byte wide, so 300 can't be held. The named bits are 1 and 2, which makes 3 a valid
// combination and 5 (4 + 1) not.
enum class Tools : std::uint8_t { None = 0, Hammer = 1, Tongs = 2 };
REGISTER_ENUM(Tools)
    .Flags()
    .Value("None", Tools::None)
    .Value("Hammer", Tools::Hammer)
    .Value("Tongs", Tools::Tongs);

// The default of 3 is visible in the expected texts, for instance where an absent wage is written
// as a plain record.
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

// The other base comes first in memory.
struct Singer {
    virtual ~Singer() = default;
    std::int64_t verses = 1;
};
// Because Singer lies in front, the WorkerBase part doesn't start at the Smith's own address.
// Reading "title" through a Smith works only if the offset given to AddBase is added to the base's
// field offset.
class Smith : public Singer, public WorkerBase {
public:
    Mood mood = Mood::Calm;
    Wage wage;
    const std::string& Song() const { return song_; }
    // The added mark shows that a value went through the setter. It also means that writing a song
    // and reading it back doesn't give the same song.
    void SetSong(const std::string& song) { song_ = song + "!"; }
    // Adds up instead of replacing, so that the sum tells whether several calls ran.
    void Strike(float force) { struck += force; }
    float struck = 0;

private:
    std::string song_ = "la";
};
// Singer isn't registered. Its verses are listed as a field of Smith, and Field turns the pointer
// to Singer's member into one of Smith before it takes the offset.
REGISTER_TYPE(Smith)
    .Base<WorkerBase>()
    .Field("mood", &Smith::mood)
    .Field("wage", &Smith::wage)
    .Field("verses", &Smith::verses)
    .Property("song", &Smith::Song, &Smith::SetSong)
    .Loaded([](Smith& smith) { smith.verses = std::min<std::int64_t>(smith.verses, 9); })
    .Operation("Strike", &Smith::Strike);

TEST(Registry, ComponentsReadBaseFieldsAndPropertiesAndWriteWhatDiffers) {
    const auto object = SceneObject::CreateTemplate("S");
    Smith& smith = object->Add<Smith>();
    const TypeInfo* type = TypeInfo::TryFind("sMITH");
    ASSERT_TRUE(type);
    // The address has lost its type from here on. It must be that of the Smith itself, since field
    // offsets are counted from there.
    void* address = type->From(smith);
    ReadFields(*type, address, ParseJson(R"({"title":"master","mood":"angry","song":"clang","verses":12,
        "wage":{"gold":9,"bonuses":[1.5,2]}})"),
               {});
    // ReadFields doesn't run the Loaded function, so until this call verses is still 12; the limit
    // then makes it 9.
    type->RunLoaded(address);
    EXPECT_EQ(smith.title, "master");
    EXPECT_EQ(smith.verses, 9);
    // Content style leaves out fields that equal the defaults, and here each one differs. The
    // base's title comes first, then Smith's own fields in the order of registration.
    EXPECT_EQ(
        WriteJson(WriteFields(*type, address, {.style = WriteStyle::Content})),
        R"({"title":"master","mood":"Angry","wage":{"gold":9,"bonuses":[1.5,2.0]},"verses":9,"song":"clang!"})");
    EXPECT_EQ(type->FindField("Title"), nullptr) << "names of fields are exact";
}

TEST(Registry, EnumerationsByNameNumberAndFlags) {
    const EnumInfo& moods = EnumOf<Mood>();
    EXPECT_EQ(moods.Members()[0].name, "Calm");
    EXPECT_EQ(moods.SortedMembers()[0].name, "Grim");
    EXPECT_EQ(EnumName(Mood::Angry), "Angry");
    // A number without a name is written as its digits.
    EXPECT_EQ(EnumName(static_cast<Mood>(5)), "5");
    Mood mood = Mood::Calm;
    EXPECT_TRUE(TryParseEnum(" aNGRY", mood) && mood == Mood::Angry);
    EXPECT_TRUE(TryParseEnum("-1", mood) && mood == Mood::Grim);
    EXPECT_FALSE(TryParseEnum("Happy", mood));
    Tools tools = Tools::None;
    // Names joined by commas are combined as bits, 1 | 2 = 3, and the name is put together again
    // from the bits.
    EXPECT_TRUE(TryParseEnum("Hammer, tongs", tools));
    EXPECT_EQ(EnumName(tools), "Hammer, Tongs");
    EXPECT_TRUE(IsDefinedEnum(tools));
    EXPECT_FALSE(IsDefinedEnum(static_cast<Tools>(5)));
    EXPECT_FALSE(TryParseEnum("300", tools)) << "doesn't fit the enumeration's own size";
}

// ---- records

struct Step {
    // Makes the family polymorphic, which the dynamic_cast to TalkStep below needs.
    virtual ~Step() = default;
    std::string note;
};
struct WaitStep : Step {
    float seconds = 1;
};
struct TalkStep : Step {
    std::vector<std::string> lines;
};
REGISTER_TYPE(Step).Field("note", &Step::note);
REGISTER_TYPE(WaitStep).Base<Step>().Field("seconds", &WaitStep::seconds);
REGISTER_TYPE(TalkStep).Base<Step>().Field("lines", &TalkStep::lines);

// Brings together the kinds of values that records are made of: absent ones, nested records, a
// map, pointers to a class family and a list of bools, whose elements have no address of their
// own.
struct Report {
    std::optional<std::string> name;
    std::optional<std::vector<std::int32_t>> marks;
    std::optional<Wage> wage;
    Mood mood = Mood::Calm;
    Vector2 place;
    OrderedMap<std::string, std::int32_t> stock;
    std::vector<std::shared_ptr<Step>> steps;
    std::vector<bool> ticks;
    double sum = 0.5;
};
REGISTER_TYPE(Report)
    .Field("name", &Report::name)
    .Field("marks", &Report::marks)
    .Field("wage", &Report::wage)
    .Field("mood", &Report::mood)
    .Field("place", &Report::place)
    .Field("stock", &Report::stock)
    .Field("steps", &Report::steps)
    .Field("ticks", &Report::ticks)
    .Field("sum", &Report::sum);

TEST(Records, AbsentIsWrittenAsEmptyOrNull) {
    // In a plain record an absent value looks like an empty one: "" for a text, [] for a list and
    // a default Wage for a record. The mood is a number, as names are kept for Content style.
    EXPECT_EQ(RecordToJson(Report{}),
              R"({"name":"","marks":[],"wage":{"gold":3,"bonuses":[]},"mood":2,"place":{"x":0.0,"y":0.0},)"
              R"("stock":{},"steps":[],"ticks":[],"sum":0.5})");
    EXPECT_EQ(RecordToJson(Report{}, 0, WriteStyle::Telemetry),
              R"({"name":null,"marks":null,"wage":null,"mood":2,"place":{"x":0.0,"y":0.0},)"
              R"("stock":{},"steps":[],"ticks":[],"sum":0.5})");
    // A Report that equals the default one has nothing to write in Content style.
    EXPECT_EQ(RecordToJson(Report{}, 0, WriteStyle::Content), "{}");
}

TEST(Records, ReadingIgnoresWhatIsUnknownOrOfTheWrongType) {
    // Mixes members that are null, unknown, incomplete or of the wrong type; reading must still
    // succeed.
    const auto read = RecordFromJson<Report>(R"({"name":null,"marks":[1,"x",3],"mood":"Angry","place":{"y":4},
        "more":1,"stock":{"b":2,"a":1},"steps":null,"sum":"much","ticks":[true,false]})");
    ASSERT_TRUE(read);
    EXPECT_FALSE(read->name);
    // The bad element keeps its place as 0, so the later elements don't move up.
    EXPECT_EQ(*read->marks, (std::vector<std::int32_t>{1, 0, 3}));
    EXPECT_EQ(read->mood, Mood::Calm) << "only numbers in plain records";
    EXPECT_EQ(read->place, (Vector2{0, 4}));
    // The map keeps the order of the JSON and doesn't sort its keys.
    EXPECT_EQ(read->stock.begin()->first, "b");
    EXPECT_EQ(read->sum, 0.5);
    EXPECT_EQ(RecordFromJson<Report>(R"({"mood":"angry"})", ReadStyle::TableRows)->mood, Mood::Angry);
    EXPECT_FALSE(RecordFromJson<Report>(" "));
    try {
        RecordFromJson<Report>("{");
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Kind(), ErrorKind::Argument);
    }
}

TEST(Records, CopiesAreDeepAndKeepEachKind) {
    Report report;
    auto talk = std::make_shared<TalkStep>();
    talk->lines = {"hi"};
    // Two different derived classes and a null, as copying has to keep the class of each element.
    report.steps = {std::make_shared<WaitStep>(), talk, nullptr};
    Report copy;
    ValueTypeOf<Report>().Assign(&copy, &report);
    EXPECT_TRUE(HaveEqualFields(copy, report));
    // Changes the original after the copy was made. If the two shared their steps, they would
    // still be equal.
    talk->lines[0] = "bye";
    EXPECT_FALSE(HaveEqualFields(copy, report));
    // The class is written beside the fields so that reading can make the right one. The null step
    // is written as the fields of an empty Step, without a class.
    const std::string text = RecordToJson(copy);
    EXPECT_THAT(text, testing::HasSubstr(R"("steps":[{"class":"WaitStep","note":"","seconds":1.0},)"
                                         R"({"class":"TalkStep","note":"","lines":["hi"]},{"note":""}])"));
    const auto again = RecordFromJson<Report>(text);
    EXPECT_EQ(dynamic_cast<TalkStep&>(*again->steps[1]).lines[0], "hi");
}

TEST(Records, ValuesAreWalkedAndChecked) {
    Report report;
    // These are the Int32 values to be found: the wage is absent and the stock is empty, so
    // neither adds a path.
    report.marks = {4, 5};
    std::vector<std::string> paths;
    VisitValues(report, [&](const std::string& path, const ValueType& type, const void*) {
        if (type.Kind() == ValueKind::Int32) paths.push_back(path);
    });
    EXPECT_EQ(paths, (std::vector<std::string>{"marks/0", "marks/1"}));
    CheckValues(report);
    const auto failure = [](const Report& wrong) -> std::string {
        try {
            CheckValues(wrong);
            return "";
        } catch (const Error& error) {
            return error.Message();
        }
    };
    report.place.y = INFINITY;
    EXPECT_EQ(failure(report), "非有限浮点数。");
    // Put back so that the mood is the sole thing wrong in the next check, as CheckValues stops at
    // the first.
    report.place.y = 0;
    report.mood = static_cast<Mood>(3);
    EXPECT_EQ(failure(report), "未知枚举值：Mood。");
}

struct Shape {
    std::int32_t whole = 0;
    float number = 0;
    bool flag = false;
    std::string text;
    std::vector<Wage> wages;
    std::vector<Wage> unopenedChunks;
    Vector2 place;
};
REGISTER_TYPE(Shape)
    .Field("whole", &Shape::whole)
    .Field("number", &Shape::number)
    .Field("flag", &Shape::flag)
    .Field("text", &Shape::text)
    .Field("wages", &Shape::wages)
    .Field("unopenedChunks", &Shape::unopenedChunks)
    .Field("place", &Shape::place);

TEST(Records, StrictShapeNamesTheFault) {
    // An empty message means that the JSON is accepted. 1.0 is no whole number because of how it
    // is written, 3000000000 is above the Int32 limit of 2147483647, and 1e39 is beyond the
    // largest float, about 3.4e38.
    const struct {
        const char* json;
        const char* message;
    } cases[] = {
        {R"({"whole":1,"number":2,"text":null,"wages":null,"other":[]})", ""},
        {R"({"whole":null})", "数值字段不能为 null。"},
        {R"({"whole":1.0})", "整数类型错误。"},
        {R"({"whole":3000000000})", "整数溢出。"},
        {R"({"whole":99999999999999999999})", "整数溢出。"},
        {R"({"number":"1"})", "浮点类型错误。"},
        {R"({"number":1e39})", "非有限数值或浮点溢出。"},
        {R"({"flag":0})", "布尔类型错误。"},
        {R"({"text":1})", "字符串类型错误。"},
        {R"({"wages":{}})", "集合类型错误。"},
        {R"({"wages":[1]})", "对象类型错误。"},
        {R"({"place":{"x":"1"}})", "浮点类型错误。"},
        {R"({"place":[1,2]})", "对象类型错误。"},
    };
    for (const auto& test : cases) {
        std::string message;
        try {
            // Parsed anew for each case, since CheckShape takes a tree that it may change.
            JsonValue json = ParseJson(test.json);
            CheckShape(json, ValueTypeOf<Shape>());
        } catch (const Error& error) {
            message = error.Message();
        }
        EXPECT_EQ(message, test.message) << test.json;
    }
}

TEST(Records, BadListElementsAreTakenOutUnlessKeptWhole) {
    // ShapeCheck holds just a span, so this array has to outlive it.
    constexpr std::string_view kKept[] = {"unopenedChunks"};
    const ShapeCheck mending{.dropsBadElements = true, .keptWhole = kKept};
    JsonValue json = ParseJson(R"({"wages":[{"gold":"x"},{"gold":2},3,{"bonuses":[1,true]}]})");
    LogCapture log;
    CheckShape(json, ValueTypeOf<Shape>(), mending);
    // The first wage and the 3 are gone. The last wage stays, because its bad element is taken out
    // of the inner list, bonuses, and the wage itself is then good.
    EXPECT_EQ(WriteJson(json), R"({"wages":[{"gold":2},{"bonuses":[1]}]})");
    EXPECT_TRUE(log.Has(LogType::Warning, "存档跳过非法 Wage 条目：整数类型错误。"));
    // The same bad wage as above, but in a list that is kept whole, so the error reaches the
    // caller.
    json = ParseJson(R"({"unopenedChunks":[{"gold":"x"}]})");
    EXPECT_THROW(CheckShape(json, ValueTypeOf<Shape>(), mending), Error);
}

// ---- classes by name

class Skill {
public:
    // Create hands out a unique_ptr to the base, which deletes the FireSkill through this
    // destructor.
    virtual ~Skill() = default;
    virtual std::string Name() const = 0;
};
class FireSkill : public Skill {
public:
    std::string Name() const override { return "fire"; }
};
// Skill is abstract and so can't be default-constructed; TypeBuilder therefore gives it no way to
// be created, and Create returns null.
REGISTER_TYPE(Skill);
REGISTER_TYPE(FireSkill).Base<Skill>();

TEST(Registry, MakesClassesOfOneFamilyByName) {
    EXPECT_EQ(TypeInfo::TryFind("IceSkill"), nullptr);
    // This class can be made, but it isn't a Skill.
    EXPECT_EQ(TypeInfo::TryFind("WaitStep")->Create<Skill>(), nullptr);
    EXPECT_EQ(TypeInfo::TryFind("Skill")->Create<Skill>(), nullptr);
    const std::unique_ptr<Skill> skill = TypeInfo::TryFind("fireskill")->Create<Skill>();
    EXPECT_EQ(skill->Name(), "fire");
    EXPECT_EQ(TypeInfo::Get(typeid(*skill)).Name(), "FireSkill");
}

TEST(Registry, TypeNamesAreUnambiguous) {
    // The extra parentheses keep the macro from splitting its argument at the comma between the
    // template arguments.
    EXPECT_EQ((ValueTypeOf<OrderedMap<std::string, std::vector<Wage>>>().Name()), "Map<String,List<Wage>>");
    EXPECT_EQ(ValueTypeOf<std::optional<float>>().Name(), "Optional<Single>");
    EXPECT_EQ(ValueTypeOf<Ref<Smith>>().Name(), "Ref<Smith>");
}

TEST(Registry, CurvesAndColoursReadBackTheSame) {
    // Each text has to come back letter for letter, so it must be spelled the way the writer does
    // it: 1.0 and not 1, and no spaces.
    struct {
        std::string_view json;
        const ValueType& type;
    } const cases[] = {
        {R"([[0.0,1.0,0.0,"hold"],[1.0,2.0,0.5,0.0]])", ValueTypeOf<Curve>()},
        {R"({"colors":[[0.0,[1.5,0.0,0.0,1.0]]],"alphas":[[0.0,1.0],[1.0,0.0]]})", ValueTypeOf<Gradient>()},
        {R"(["GridUnit","Obstacle","Base"])", ValueTypeOf<LayerMask>()},
        {"2147483648", ValueTypeOf<LayerMask>()},
        {"[0.1,0.2,0.3]", ValueTypeOf<Vector3>()},
    };
    for (const auto& test : cases) {
        const std::shared_ptr<void> value = test.type.Make();
        ASSERT_TRUE(test.type.Read(value.get(), ParseJson(test.json), {})) << test.json;
        EXPECT_EQ(WriteJson(test.type.Write(value.get(), {.style = WriteStyle::Content})), test.json);
    }
    LayerMask dashStoppers;
    ASSERT_TRUE(ValueTrait<LayerMask>::Read(dashStoppers, ParseJson(R"(["GridUnit","Obstacle","Base"])")));
    // 65536 + 1024 + 128, one bit for each of the three names.
    EXPECT_EQ(dashStoppers.bits, 66688u);
}

// ---- operations

// Knows one object by the name ".".
class OneObject : public ReferenceNames {
public:
    explicit OneObject(SceneObject& object) : object_(object) {}
    // Takes any name for the one object and lets the wanted type pick its part of it, here the
    // Smith. It must not be called once the object is gone.
    Tracked* Find(std::string_view, const ReferenceTarget& wanted) const override {
        return wanted.from(object_);
    }
    std::string NameOf(const Tracked&) const override { return "."; }

private:
    SceneObject& object_;
};

TEST(Operations, PassTheEventsArgumentOrAConstantAndSkipTheDead) {
    auto object = SceneObject::CreateTemplate("S");
    Smith& smith = object->Add<Smith>();
    const OneObject names(*object);
    Operations<float> hit;
    // The first call has no "with" and gets the event's own argument, 5; the second always gets
    // 100. The third reaches an operation that Smith doesn't register itself.
    const std::string_view text =
        R"([{"target":".","call":"Smith.Strike"},{"target":".","call":"Smith.Strike","with":100.0},)"
        R"({"target":".","call":"Smith.SetEnabled","with":false}])";
    ASSERT_TRUE(ValueTypeOf<Operations<float>>().Read(&hit, ParseJson(text), {.references = &names}));
    int heard = 0;
    // Counts only if both strikes, 5 + 100, have happened by then. The smith is already disabled
    // at that point and the listener is still called.
    hit.listeners.Add(&smith, [&](float) { heard += smith.struck == 105; });
    hit.Run(5);
    EXPECT_EQ(smith.struck, 105);
    EXPECT_EQ(heard, 1) << "run-time listeners come after the authored ones";
    EXPECT_FALSE(smith.IsEnabled());
    // The listener added at run time isn't part of the text.
    EXPECT_EQ(WriteJson(hit.Write({.references = &names})), text);
    // The smith goes with its object, and the last Run has to pass over the calls and the listener
    // bound to it.
    object.reset();
    hit.Run(5);
}

}  // namespace
}  // namespace engine
