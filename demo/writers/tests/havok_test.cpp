/*
 * Builds small packfiles from a made-up table of classes and reads them back through PackfileView,
 * which follows the file's own fixup tables. The tests go from the header and sections to the
 * class descriptions, then to the values inside objects, and end with input that must be refused
 * and with the real physics classes. Most expected offsets come from the layout of garage(), so a
 * change to its members shifts the numbers in several tests.
 */
#include "writers/havok.hpp"

#include <gmock/gmock.h>

#include <stdexcept>

#include "packfile_view.hpp"

namespace demo {
namespace {

using enum HavokType;
using testing::ElementsAre;
using testing::HasSubstr;

// Offsets that follow by hand: Wheel has a byte at 0 and a vector at 16, so it is 32 bytes long and must lie at a
// multiple of 16. Car starts with what it has from Thing (8 bytes).
std::vector<HavokClass> garage() {
    // Car's own members then lie at 8 (kind), 16 (spare, 32 bytes), 48 (gears, 3 * 4), 60 (wheels,
    // 12 bytes), 72 (friends, 8 bytes) and 80 (extra, 8 bytes). That ends at 88, which is rounded
    // up to 96 because the Wheel inside needs a multiple of 16.
    return {
        {"Thing", "", {{"label", text}, {"weight", uint16}}},
        {"Wheel", "", {{"grip", uint8}, {"axle", vector4}}},
        {"Car",
         "Thing",
         {{"kind", enumeration, int8, "", "Kind"},
          {"spare", structure, none, "Wheel"},
          {"gears", real, none, "", "", 3},
          {"wheels", array, structure, "Wheel"},
          {"friends", simple_array, pointer, "Car"},
          {"extra", variant}},
         {{"Colour", {{"RED", 1}}}, {"Kind", {{"RACER", 3}, {"WRECK", -2}}}}},
    };
}

TEST(Havok, HeaderAndSectionsDescribeTheFile) {
    Havok pack(garage());
    pack.add("Thing");
    // The contents are the second object on purpose: a writer that just pointed at the first one
    // would fail below.
    const HavokObject second = pack.add("Thing");
    const Bytes file = pack.write({.user_tag = 77, .contents_version = "v-1", .contents = second});
    // The view keeps a reference to the bytes, so they need a name and must outlive it.
    const PackfileView view(file);

    const Bytes start = {0x57, 0xE0, 0xE0, 0x57, 0x10, 0xC0, 0xC0, 0x10, 77, 0, 0, 0, 5, 0, 0, 0, 4, 1};
    EXPECT_EQ(Bytes(file.begin(), file.begin() + 18), start);
    EXPECT_EQ(view.word(20), 3u);
    // The contents are given as a section and an offset in it, here section 2.
    EXPECT_EQ(view.word(24), 2u);
    EXPECT_EQ(view.word(28), view.object("Thing", 1).offset);
    EXPECT_EQ(view.word(32), 0u);
    EXPECT_EQ(std::string(file.begin() + 40, file.begin() + 44), std::string("v-1\0", 4));

    // The file's header takes 64 bytes and each of the three section headers 48, so the first
    // section starts at 208. Field 6 is the section's length, which leads to the start of the next
    // one and, after the last, to the end of the file.
    std::uint32_t expected_start = 64 + 3 * 48;
    for (std::uint32_t section = 0; section < 3; ++section) {
        EXPECT_EQ(view.header(section, 0), expected_start);
        // The fields are the bounds of tables that lie one behind the other, so they may be equal,
        // for an empty table, but never go back.
        for (int field = 2; field <= 6; ++field)
            EXPECT_GE(view.header(section, field), view.header(section, field - 1));
        expected_start += view.header(section, 6);
    }
    EXPECT_EQ(file.size(), expected_start);

    // A class name is preceded by its signature and a tab.
    const std::size_t names = view.header(0, 0);
    EXPECT_EQ(file[names + 4], '\t');
    EXPECT_EQ(view.text({0, 5}), "hkClass");
}

TEST(Havok, ClassesAreDescribedWithParentsEnumsAndNaturalOffsets) {
    Havok pack(garage());
    pack.add("Car");
    const Bytes file = pack.write();
    const PackfileView view(file);

    const auto car = view.class_record("Car");
    EXPECT_EQ(view.follow(car, 4), view.class_record("Thing"));
    EXPECT_EQ(view.u32(car, 8), 96u);
    EXPECT_EQ(view.u32(car, 20), 2u);
    // Only Car's own members are counted; label and weight are in the record of Thing, reached
    // through the parent pointer. The check is an ASSERT because the loop below reads six records.
    ASSERT_EQ(view.u32(car, 28), 6u);
    EXPECT_EQ(view.u32(view.class_record("Wheel"), 8), 32u);

    // Type, subtype and fixed count in one word; the offset in the upper half of the next.
    std::vector<std::pair<std::uint32_t, std::uint32_t>> codes_and_offsets;
    // A member's record has 24 bytes: pointers to its name at 0, its class at 4 and its enum at 8,
    // then the two words with type and offset.
    const auto members = view.follow(car, 24);
    for (std::uint32_t i = 0; i < 6; ++i)
        codes_and_offsets.emplace_back(view.u32(members, 24 * i + 12), view.u32(members, 24 * i + 16) >> 16);
    EXPECT_THAT(codes_and_offsets,
                ElementsAre(std::pair(24u | 3u << 8, 8u), std::pair(25u, 16u), std::pair(11u | 3u << 16, 48u),
                            std::pair(22u | 25u << 8, 60u), std::pair(26u | 20u << 8, 72u), std::pair(28u, 80u)));
    EXPECT_EQ(view.follow(members, 24 * 3 + 4), view.class_record("Wheel"));

    // Offset 8 of the first record is the enum of "kind". It must lead to Kind although Colour
    // comes first in the table.
    const auto kind = view.follow(members, 8);
    EXPECT_EQ(view.text(view.follow(kind)), "Kind");
    EXPECT_EQ(view.u32(kind, 8), 2u);
    // An item has 8 bytes, the value and then a pointer to the name. The second item is therefore
    // at 8, and its value -2 reads as 0xFFFFFFFE.
    const auto items = view.follow(kind, 4);
    EXPECT_EQ(view.text(view.follow(items, 8 + 4)), "WRECK");
    EXPECT_EQ(view.u32(items, 8), 0xFFFFFFFEu);
}

TEST(Havok, ValuesStandWhereTheClassSays) {
    Havok pack(garage());
    const HavokObject car = pack.add("Car", {{"label", "kart"},
                                             {"weight", 513},
                                             {"kind", "WRECK"},
                                             {"spare", Struct{{"axle", {1, 2, 3}}}},
                                             {"gears", {0.5f, 0.25f, 0.125f}},
                                             {"wheels", {Struct{{"grip", 7}}, Struct{{"axle", {4, 5, 6, 8}}}}}});
    const HavokObject later = pack.add("Thing");
    // An object can be named only once add() has returned it, so a reference to itself or to a
    // later object has to be set afterwards.
    pack.set(car, "friends", {car, later});
    pack.set(car, "extra", later);
    const Bytes file = pack.write();
    const PackfileView view(file);

    const auto place = view.object("Car");
    EXPECT_EQ(view.text(view.follow(place, 0)), "kart");
    // The member has 16 bits and the view reads 32, so this also checks that the padding is zero.
    // The same goes for kind below, where -2 in one byte is 0xFE.
    EXPECT_EQ(view.u32(place, 4), 513u);
    EXPECT_EQ(view.u32(place, 8), 0xFEu);
    // spare is at 16, axle at 16 inside it, and the third number 8 further on.
    EXPECT_EQ(view.f32(place, 16 + 16 + 8), 3.f);
    EXPECT_EQ(view.f32(place, 48 + 8), 0.125f);

    EXPECT_EQ(view.u32(place, 60 + 4), 2u);
    const auto wheels = view.follow(place, 60);
    EXPECT_EQ(wheels.offset % 16, 0u);
    EXPECT_EQ(view.u32(wheels), 7u);
    // The second wheel starts at 32, its axle 16 later, and the fourth number is at 12 in that.
    EXPECT_EQ(view.f32(wheels, 32 + 16 + 12), 8.f);

    const auto friends = view.follow(place, 72);
    EXPECT_EQ(view.follow(friends, 0), place);
    EXPECT_EQ(view.follow(friends, 4), view.object("Thing"));
    // A variant is two pointers, first to the object and then to the description of its class.
    EXPECT_EQ(view.follow(place, 80), view.object("Thing"));
    EXPECT_EQ(view.follow(place, 84), view.class_record("Thing"));
}

TEST(Havok, FlatNumbersFillArraysOfVectorsAndIntegers) {
    // points takes the first 12 bytes of a Mesh, so indices is at 12; the number of elements is 4
    // bytes into each.
    const std::vector<HavokClass> classes = {{"Mesh", "", {{"points", array, vector4}, {"indices", array, uint16}}}};
    Havok pack(classes);
    pack.add("Mesh", {{"points", std::vector<float>{1, 2, 3, 4, 5, 6, 7, 8}},
                      {"indices", std::vector<std::uint32_t>{1, 0xFFFF, 3}}});
    pack.add("Mesh", {{"points", {}}});
    const Bytes file = pack.write();
    const PackfileView view(file);

    const auto mesh = view.object("Mesh");
    // Eight numbers make two vectors: the count is of elements, not of floats.
    EXPECT_EQ(view.u32(mesh, 4), 2u);
    EXPECT_EQ(view.f32(view.follow(mesh), 4 * 7), 8.f);
    EXPECT_EQ(view.u32(mesh, 12 + 4), 3u);
    // Indices lie 2 bytes apart, so one word holds the first two, 1 in the lower half and 0xFFFF
    // in the upper.
    EXPECT_EQ(view.u32(view.follow(mesh, 12)), 0xFFFF0001u);
    // An empty array leaves no entry in the fixup tables.
    EXPECT_FALSE(view.pointers.contains(view.object("Mesh", 1)));
}

TEST(Havok, ClassDescriptionsCanBeLeftOut) {
    Havok pack(garage());
    pack.add("Car", {{"label", "kart"}});
    const Bytes file = pack.write({.with_classes = false});
    // The descriptions would be listed as objects of class hkClass; without them only the Car is
    // left.
    EXPECT_THAT(PackfileView(file).objects, testing::SizeIs(1));
}

TEST(Havok, WhatDoesNotFitTheTableIsRefused) {
    const struct {
        const char* class_name;
        Struct values;
        const char* message;
    } cases[] = {
        {"Boat", {}, "no class 'Boat'"},
        {"Car", {{"wings", 2}}, "class 'Car' has no member 'wings'"},
        {"Car", {{"kind", "TRUCK"}}, "member 'kind' has no item 'TRUCK'"},
        {"Car", {{"weight", 70000}}, "member 'weight' cannot hold 70000"},
        {"Car", {{"weight", 1.5}}, "member 'weight' takes whole numbers"},
        {"Car", {{"weight", "much"}}, "member 'weight' cannot hold a value of this kind"},
        {"Car", {{"wheels", "four"}}, "member 'wheels' cannot hold a value of this kind"},
        {"Car", {{"gears", {1, 2}}}, "member 'gears' takes 3 numbers, not 2"},
        {"Car", {{"label", 5}}, "member 'label' takes a text"},
        {"Car", {{"friends", {HavokObject{9}}}}, "object of another packfile"},
        {"Self", {}, "class 'Self' contains itself"},
    };
    std::vector<HavokClass> classes = garage();
    // Self stands in the table for all cases, yet the others must get their own messages, so its
    // fault may only show when an object of it is written.
    classes.push_back({"Self", "", {{"again", structure, none, "Self"}}});
    for (const auto& [class_name, values, message] : cases) {
        Havok pack(classes);
        // This is outside the try block: add() has to accept the values, and write() is what
        // refuses them.
        pack.add(class_name, values);
        try {
            pack.write();
            ADD_FAILURE() << "accepted: " << message;
        } catch (const std::invalid_argument& error) {
            EXPECT_THAT(error.what(), HasSubstr(message));
        }
    }
}

TEST(Havok, EveryPhysicsClassCanBeWritten) {
    for (const HavokClass& description : havok_physics_classes()) {
        Havok pack(havok_physics_classes());
        // No values are given, so each class must be writable from its defaults alone.
        // class_record() throws when the description is not in the file.
        pack.add(description.name);
        const Bytes file = pack.write();
        EXPECT_NO_THROW(PackfileView(file).class_record(description.name));
    }
}

}  // namespace
}  // namespace demo
