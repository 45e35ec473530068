/*
 * Checks that a packfile written by demo::Havok parses into the right objects, and that unusable
 * headers are refused with the right message. Each test builds the same two-object file in memory.
 * The first reads it as it is, the next two change bytes at fixed places before they parse. Those
 * places follow from the layout: a file header of 64 bytes, then section headers of 48 bytes each.
 */
#include "hkx/packfile.hpp"

#include <gmock/gmock.h>

#include <functional>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/havok.hpp"

namespace {

using demo::Bytes;
using hkx::Packfile;
using testing::HasSubstr;

// A box inside a bounding shape. The box is added first, so the shape points backwards.
Bytes two_shapes() {
    demo::Havok pack(demo::havok_physics_classes());
    const auto box = pack.add("hkpBoxShape", {{"halfExtents", {1.f, 2.f, 3.f}}});
    const auto wrapper = pack.add("hkpBvShape", {{"boundingVolumeShape", box}});
    return pack.write({.user_tag = 7, .contents_version = "Havok test", .contents = wrapper});
}

std::uint32_t word(const Bytes& file, std::size_t at) {
    return qv_base::load_u32(&file.at(at));
}

void set_word(Bytes& file, std::size_t at, std::uint32_t value) {
    // Lowest byte first, the order in which the file keeps its numbers; the cast keeps only the
    // low eight bits of each shift.
    for (std::size_t i = 0; i < 4; ++i) file.at(at + i) = static_cast<std::uint8_t>(value >> (8 * i));
}

TEST(Packfile, ListsObjectsAndFollowsPointers) {
    const Bytes file = two_shapes();
    const auto pack = Packfile::parse(file);
    ASSERT_TRUE(pack) << pack.error().text();
    EXPECT_EQ(pack->contents_version, "Havok test");
    EXPECT_EQ(pack->user_tag, 7u);

    const hkx::Object* box = pack->first_object("hkpBoxShape");
    const hkx::Object* wrapper = pack->contents();
    ASSERT_TRUE(box && wrapper);
    EXPECT_EQ(wrapper->class_name, "hkpBvShape");
    EXPECT_EQ(pack->object_at(box->place), box);
    // A place inside an object is not its start, so one byte further on object_at finds nothing.
    EXPECT_EQ(pack->object_at(box->place + 1), nullptr);

    // One of the wrapper's pointers leads to the box, the other one is null.
    std::vector<hkx::Place> targets;
    for (std::uint32_t at = 0; at < wrapper->size; at += 4) {
        if (const auto target = pack->pointer(wrapper->place + at)) targets.push_back(*target);
    }
    EXPECT_THAT(targets, testing::ElementsAre(box->place));
}

TEST(Packfile, SortsObjectsAndMeasuresThem) {
    Bytes file = two_shapes();
    // This is 160, the third section header, behind the file header and two others.
    const std::size_t objects = 64 + 2 * 48;  // the header of the section that holds them
    const std::uint32_t start = word(file, objects + 20);
    const std::uint32_t data_size = word(file, objects + 24);
    const std::size_t fixups = start + word(file, objects + 32);
    // The records take twelve bytes each. With the first two exchanged the file lists the shape
    // before the box, and only a parser that sorts by place still puts the box first.
    std::swap_ranges(&file[fixups], &file[fixups + 12], &file[fixups + 12]);

    const auto pack = Packfile::parse(file);
    ASSERT_TRUE(pack) << pack.error().text();
    const auto& last = pack->objects.back();
    const auto& before = pack->objects[pack->objects.size() - 2];
    EXPECT_EQ(before.class_name, "hkpBoxShape");
    EXPECT_EQ(last.class_name, "hkpBvShape");
    // A size is the distance to the next object's start, or for the last object to the end of the
    // data.
    EXPECT_EQ(before.place.offset + before.size, last.place.offset);
    EXPECT_EQ(last.place.offset + last.size, data_size);

    // An object that starts behind its section's data has no bytes.
    set_word(file, fixups, data_size + 4);
    const auto beyond = Packfile::parse(file);
    ASSERT_TRUE(beyond);
    EXPECT_EQ(beyond->objects.back().size, 0u);
}

TEST(Packfile, SaysWhatIsWrongWithAFile) {
    // The cut at 64 + 22 leaves 86 bytes, so the word at 0x54, bytes 84 to 87, is the first that
    // does not fit. Byte 64 + 47 is the highest of the last word in the first section header, and
    // 0x7F there makes that number far larger than the file.
    const struct {
        const char* name;
        std::function<void(Bytes&)> damage;
        const char* text;
    } cases[] = {
        {"short", [](Bytes& file) { file.resize(63); }, "tronqué (en-tête @ 0x0)"},
        {"magic", [](Bytes& file) { file[4] = 0; }, "magie invalide"},
        {"pointer size", [](Bytes& file) { file[16] = 8; }, "non supporté : layout Layout { pointer_size: 8, little_"},
        {"big endian", [](Bytes& file) { file[17] = 0; }, "little_endian: false"},
        {"version", [](Bytes& file) { file[12] = 6; }, "non supporté : version de fichier 6"},
        {"many sections", [](Bytes& file) { file[20] = 17; }, "corrompu : 17 sections"},
        {"no sections", [](Bytes& file) { file[20] = 0; }, "corrompu : section des noms de classes absente"},
        {"section headers", [](Bytes& file) { file.resize(64 + 22); }, "tronqué (section @ 0x54)"},
        {"section end", [](Bytes& file) { file[64 + 47] = 0x7F; }, "corrompu : section class names hors du fichier"},
    };
    for (const auto& [name, damage, text] : cases) {
        Bytes file = two_shapes();
        damage(file);
        const auto pack = Packfile::parse(file);
        ASSERT_FALSE(pack) << name;
        EXPECT_THAT(pack.error().text(), HasSubstr(text)) << name;
    }
}

TEST(Packfile, SurvivesDamage) {
    qv_base::expect_survives_damage(two_shapes(), [](auto bytes) { return Packfile::parse(bytes); });
}

}  // namespace
