/*
 * Checks how a Reflection, built from the class descriptions inside a packfile, turns an object's
 * bytes into a tree of Values. The tests declare classes and objects with demo::Havok, write them
 * to bytes, parse those and decode the first object of a class. To get a claim that the writer
 * would not make, a test changes either the file's bytes or the classes of the finished Reflection
 * before it decodes. The later tests pin the bounds: nesting depth, array counts, the memory that
 * decoding may take and the work spent on each structure.
 */
#include "hkx/reflect.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"
#include "writers/havok.hpp"

namespace {

using demo::Bytes;
using demo::Havok;
using demo::HavokType;
using demo::Struct;
using hkx::Packfile;
using hkx::reflect::Reflection;
using hkx::reflect::Value;
using testing::ElementsAre;

// Decodes the first object of a class.
std::expected<Value, hkx::Error> decode(const Bytes& file, std::string_view class_name) {
    const auto pack = Packfile::parse(file);
    if (!pack) return std::unexpected(pack.error());
    const auto reflection = Reflection::from_packfile(*pack);
    if (!reflection) return std::unexpected(reflection.error());
    // The class must have an object in the file, since the pointer from first_object is followed
    // unchecked. A failure of an earlier step comes back as the error.
    return reflection->decode_object(*pack, *pack->first_object(class_name));
}

TEST(Reflection, DecodesMembersByTheirTypes) {
    using enum HavokType;
    Havok pack({{"Base", "", {{"shared", int32}}},
                {"Inner", "", {{"depth", real}}},
                {"Thing",
                 "Base",
                 {{"flag", boolean},
                  {"small", int8},
                  {"wide", uint32},
                  {"huge", int64},
                  {"turn", quaternion},
                  {"place", transform},
                  {"label", text},
                  {"no_label", text},
                  {"other", pointer, structure, "Thing"},
                  {"mode", enumeration, uint8, "", "Mode"},
                  {"odd_mode", enumeration, int16, "", "Mode"},
                  {"inner", structure, none, "Inner"},
                  {"three", real, none, "", "", 3},
                  {"bytes", array, uint8},
                  {"points", array, vector4},
                  {"inners", array, structure, "Inner"},
                  {"labels", simple_array, text},
                  {"nothing", array, int32},
                  {"shared", real},
                  {"odd", function_pointer}},
                 {{"Mode", {{"FIRST", 1}, {"SECOND", 2}}}}}});
    pack.add("Thing", {{"flag", 1},
                       {"small", -5},
                       {"wide", 4000000000},
                       {"huge", -6000000000},
                       {"turn", {0.f, 0.5f, 0.f, 1.f}},
                       {"label", "été"},
                       {"mode", "SECOND"},
                       {"odd_mode", -7},
                       {"inner", Struct{{"depth", 2.5}}},
                       {"three", {1.f, 2.f, 3.f}},
                       {"bytes", {1, 200}},
                       {"points", {1.f, 2.f, 3.f, 4.f, 5.f, 6.f, 7.f, 8.f}},
                       {"inners", {Struct{{"depth", 3.5}}, Struct{{"depth", 4.5}}}},
                       {"labels", {"a", "b"}}});
    const auto thing = decode(pack.write(), "Thing");
    ASSERT_TRUE(thing) << thing.error().text();

    EXPECT_EQ(thing->flag("flag"), true);
    EXPECT_EQ(thing->integer("small"), -5);
    // Past the largest signed 32-bit number, 2147483647; read as signed it would be -294967296.
    EXPECT_EQ(thing->integer("wide"), 4000000000);
    EXPECT_EQ(thing->integer("huge"), -6000000000);
    EXPECT_THAT(thing->floats("turn"), ElementsAre(0, 0.5f, 0, 1));
    EXPECT_EQ(thing->floats("place").size(), 16u);
    EXPECT_EQ(thing->text("label"), "été");
    // The outer pointer says that the member is there, the optional inside it that the text is
    // null. text() would give an empty view in both cases.
    ASSERT_TRUE(thing->get<Value::CString>("no_label"));
    EXPECT_FALSE(thing->get<Value::CString>("no_label")->has_value());
    EXPECT_FALSE(thing->pointer("other"));
    EXPECT_EQ(thing->enum_name("mode"), "SECOND");
    EXPECT_EQ(thing->get<Value::Enum>("odd_mode")->number, -7);
    // Mode names only 1 and 2, so -7 keeps its number and has no name.
    EXPECT_FALSE(thing->get<Value::Enum>("odd_mode")->name);
    EXPECT_EQ(thing->real("inner", "depth"), 2.5f);
    EXPECT_THAT(thing->array("three")->floats(), ElementsAre(1, 2, 3));
    EXPECT_THAT(thing->array("bytes")->integers(), ElementsAre(1, 200));
    EXPECT_EQ(thing->array("points")->size(), 2u);
    // Element 1 starts at float 1 * 4 and so holds 5 to 8. It is read first as a view into the
    // array, then as a Value of its own.
    EXPECT_THAT(thing->array("points")->floats(1), ElementsAre(5, 6, 7, 8));
    EXPECT_THAT((*thing->array("points"))[1].floats(), ElementsAre(5, 6, 7, 8));
    EXPECT_EQ(thing->array("inners")->values()[1].real("depth"), 4.5f);
    EXPECT_EQ(thing->array("labels")->values()[1].text(), "b");
    EXPECT_EQ(thing->array("nothing")->size(), 0u);
    EXPECT_EQ(thing->get<Value::Unsupported>("odd")->type, 21);

    // Base has an int32 of this name and Thing a real. If Thing's came first, integer() would meet
    // another kind and give nothing.
    EXPECT_EQ(thing->integer("shared"), 0) << "the ancestor's member comes first";
    EXPECT_EQ(thing->field("absent"), nullptr);
    EXPECT_FALSE(thing->integer("label")) << "of another kind";
    EXPECT_FALSE(thing->real("absent", "depth"));
}

// A class that is held by another one, that again by another one: Level8 is the outermost of nine.
std::vector<demo::HavokClass> nested_classes(int count) {
    // Level0 is the innermost. Each further class holds the one pushed before it, so a count of 9
    // ends with Level8.
    std::vector<demo::HavokClass> classes = {{"Level0", "", {{"number", HavokType::int32}}}};
    for (int i = 1; i < count; ++i) {
        classes.push_back({"Level" + std::to_string(i),
                           "",
                           {{"inner", HavokType::structure, HavokType::none, "Level" + std::to_string(i - 1)}}});
    }
    return classes;
}

TEST(Reflection, LimitsNesting) {
    // Nine levels still decode; a tenth makes the whole object an error, not just its innermost
    // part.
    Havok nine(nested_classes(9));
    nine.add("Level8");
    EXPECT_TRUE(decode(nine.write(), "Level8"));

    Havok ten(nested_classes(10));
    ten.add("Level9");
    const auto refused = decode(ten.write(), "Level9");
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().text(), "corrompu : structures trop imbriquées");
}

TEST(Reflection, NeedsTheClassDescriptions) {
    Havok pack(demo::havok_physics_classes());
    pack.add("hkpBoxShape");
    const auto box = decode(pack.write({.with_classes = false}), "hkpBoxShape");
    ASSERT_FALSE(box);
    EXPECT_EQ(box.error().text(), "corrompu : classe hkpBoxShape sans réflexion");
}

TEST(Reflection, RefusesImpossibleArrays) {
    Havok writer({{"List", "", {{"numbers", HavokType::array, HavokType::int32}}}});
    writer.add("List", {{"numbers", {1, 2, 3}}});
    Bytes file = writer.write();
    // The array is the first member of its class, so it starts at the object's place: four bytes
    // of pointer, then the count. The lambda runs at once, while the file is still whole, and only
    // the position is kept.
    const auto count_at = [&] {
        const auto pack = Packfile::parse(file);
        const hkx::Place place = pack->first_object("List")->place;
        return pack->sections[place.section].data_start + place.offset + 4;
    }();

    // Byte 3 is the highest of the count, so 3 becomes 0x80000003, which is negative as a signed
    // number.
    file[count_at + 3] = 0x80;
    EXPECT_EQ(decode(file, "List").error().text(), "corrompu : taille de tableau négative");
    // 0x70000003 is 1879048195 and still positive. At four bytes each that makes 7516192780 bytes,
    // too many for 32 bits and for the file, so the read ends as truncated.
    file[count_at + 3] = 0x70;  // 1.9 billion numbers
    const auto cut_off = decode(file, "List");
    ASSERT_FALSE(cut_off);
    EXPECT_EQ(cut_off.error().kind, hkx::Error::Kind::Truncated);
    EXPECT_EQ(cut_off.error().detail, "champ");
}

// Elements without a size would never leave the data, however many the file claims.
TEST(Reflection, ReadsNoElementsWithoutASize) {
    Havok writer({{"Item", "", {{"number", HavokType::int32}}},
                  {"List", "", {{"items", HavokType::array, HavokType::structure, "Item"}}}});
    writer.add("List", {{"items", {Struct{}, Struct{}}}});
    const Bytes file = writer.write();
    const auto pack = Packfile::parse(file);
    auto reflection = Reflection::from_packfile(*pack);
    // The file stays whole and only the parsed class is changed. A size of 0 or below makes this
    // one member unsupported, while the list around it still decodes.
    for (const int size : {0, -4}) {
        reflection->classes.at("Item").size = size;
        const auto list = reflection->decode_object(*pack, *pack->first_object("List"));
        ASSERT_TRUE(list) << list.error().text();
        ASSERT_TRUE(list->get<Value::Unsupported>("items")) << size;
        EXPECT_EQ(list->get<Value::Unsupported>("items")->type, 25);
    }
}

// Nine levels, each of which says that it holds the next one 32 times in four bytes each.
TEST(Reflection, RefusesObjectsThatOutgrowTheirFile) {
    Havok writer(nested_classes(9));
    for (int i = 0; i < 64; ++i) writer.add("Level8");
    const Bytes file = writer.write();
    const auto pack = Packfile::parse(file);
    auto reflection = Reflection::from_packfile(*pack);
    // Eight levels of 32 structures and 32 numbers at the bottom make 32 to the ninth power, about
    // 35 trillion numbers. Nine levels are within the nesting limit, so it is the bound on the
    // contents that has to stop this.
    for (auto& [name, level] : reflection->classes) level.members[0].c_array_size = 32;
    const auto decoded = reflection->decode_object(*pack, *pack->first_object("Level8"));
    ASSERT_FALSE(decoded);
    EXPECT_EQ(decoded.error().text(), "corrompu : contenu trop grand pour le fichier");
}

// The table is nearly all of the file, and each of its numbers lies in three arrays.
TEST(Reflection, DecodesArraysInsideOfArrays) {
    using enum HavokType;
    Havok writer({{"Cell", "", {{"numbers", real, none, "", "", 4}}},
                  {"Row", "", {{"cells", structure, none, "Cell", "", 4}}},
                  {"Table", "", {{"rows", array, structure, "Row"}}}});
    // A row is 4 cells of 4 floats, 64 bytes, so 500 rows take 32,000 bytes. The bound that
    // refuses outsized contents must leave room for this.
    writer.add("Table", {{"rows", demo::HavokValue::List(500, Struct{})}});
    const auto table = decode(writer.write(), "Table");
    ASSERT_TRUE(table) << table.error().text();
    EXPECT_EQ(table->array("rows")->values()[499].array("cells")->values()[3].array("numbers")->size(), 4u);
}

TEST(Reflection, LimitsWhatObjectsTakeTogether) {
    Havok writer({{"List", "", {{"numbers", HavokType::array, HavokType::uint8}}}});
    // Each number is one byte in the file but a 64-bit integer in the decoded array, so 1,000
    // bytes of list take at least 8,000 bytes of memory.
    writer.add("List", {{"numbers", std::vector<std::uint32_t>(1000)}});
    const Bytes file = writer.write();
    const auto pack = Packfile::parse(file);
    const auto reflection = Reflection::from_packfile(*pack);
    const hkx::Place list = pack->first_object("List")->place;
    // One limit goes into all the calls below, so what each decoding takes adds up.
    hkx::reflect::MemoryLimit limit(*pack);
    EXPECT_TRUE(reflection->decode_object(*pack, list, "List", limit));
    int decoded = 1;
    while (decoded < 1000 && reflection->decode_object(*pack, list, "List", limit)) ++decoded;
    // At 1000 the loop would have ended without a refusal.
    EXPECT_LT(decoded, 1000);
    EXPECT_TRUE(limit.is_spent());
    EXPECT_FALSE(limit.take(1)) << "what is spent stays spent, however little is asked for";
}

// 63 ancestors with long names stand behind each of 30,000 structures of one byte; nobody may look them all up anew.
TEST(Reflection, DecodesManyStructuresOfAnOldFamily) {
    // The ancestors' names share their first 900 characters, so putting two of them in order walks
    // through all of these. Doing that for 63 ancestors and 30,000 structures would compare about
    // 1.7 billion characters.
    const auto generation = [](int i) { return i == 63 ? "Item" : std::string(900, 'x') + std::to_string(i); };
    // Only the oldest class has a member, so the one byte of an Item comes from the far end of the
    // chain.
    std::vector<demo::HavokClass> classes = {{generation(0), "", {{"flag", HavokType::boolean}}}};
    for (int i = 1; i < 64; ++i) classes.push_back({generation(i), generation(i - 1), {}});
    classes.push_back({"List", "", {{"items", HavokType::array, HavokType::structure, generation(63)}}});
    Havok writer(classes);
    writer.add("List", {{"items", demo::HavokValue::List(30'000, Struct{})}});
    qv_base::expect_reads_cheaply(
        writer.write(), [](auto bytes) { return decode(Bytes(bytes.begin(), bytes.end()), "List").has_value(); });
}

TEST(Reflection, SurvivesDamage) {
    using enum HavokType;
    Havok writer({{"Base", "", {{"name", text}}},
                  {"Thing",
                   "Base",
                   {{"mode", enumeration, uint8, "", "Mode"},
                    {"numbers", array, int32},
                    {"bases", array, structure, "Base"},
                    {"turn", quaternion}},
                   {{"Mode", {{"FIRST", 1}}}}}});
    writer.add("Thing", {{"name", "a"}, {"numbers", {1, 2}}, {"bases", {Struct{{"name", "b"}}}}});
    qv_base::expect_survives_damage(writer.write(), [](auto bytes) {
        const auto pack = Packfile::parse(bytes);
        if (!pack) return false;
        const auto reflection = Reflection::from_packfile(*pack);
        if (!reflection) return false;
        // Damage can take away the object or its class name, so the pointer is tested here, where
        // decode relies on the object being there.
        const hkx::Object* thing = pack->first_object("Thing");
        return thing && reflection->decode_object(*pack, *thing).has_value();
    });
}

}  // namespace
