/*
 * Drives the pad code with hand-made raw events, each holding a control, the id of a pad and a
 * value. The first tests turn sources and profiles into text and back. The later ones push events
 * into a PadTracker, which remembers the state of each pad for drive() and Nav, or feed them to a
 * Learner, which builds a profile one action at a time.
 */
#include "qv-settings/pads.hpp"

#include <gtest/gtest.h>

namespace qv_settings {
namespace {

TEST(PadSource, TextFormsReadBack) {
    // written is the text after a round trip, or nothing where parsing has to refuse. Outer spaces
    // and a spare field after a button are dropped, but a space before the number is not accepted.
    const struct {
        const char* text;
        std::optional<std::string> written;
    } cases[] = {
        {"btn:3", "btn:3"},
        {" btn:3:x ", "btn:3"},
        {"axis:2:-", "axis:2:-"},
        {"axis:5:+:-1", "axis:5:+:-1"},
        {"key:", "key:"},
        {"key:KeyW", "key:KeyW"},
        {"btn:", {}},
        {"btn:-1", {}},
        {"btn: 3", {}},
        {"BTN:3", {}},
        {"axis:2", {}},
        {"axis:2:x", {}},
        {"axis:2:+:inf", {}},
        {"btn", {}},
    };
    for (const auto& [text, written] : cases) {
        const auto source = Source::parse(text);
        EXPECT_EQ(source ? std::optional(source->to_text()) : std::nullopt, written) << text;
    }
}

TEST(PadProfile, KeepsWhatItHadWhenALineCannotBeRead) {
    const std::vector<std::pair<std::string, std::string>> entries{
        {"name", "Mine"},    {"bind.pause", "btn:0, ,btn:1"}, {"bind.pause", "btn:x"}, {"bind.rewind", "btn:4"},
        {"bind.rewind", ""}, {"bind.fly", "btn:1"},
    };
    const auto [profile, warnings] = Profile::from_pairs(entries);
    // The blank item between the commas is skipped, and the unreadable btn:x leaves the earlier
    // list in place. The empty second value clears bind.rewind, so no line is written for it.
    EXPECT_EQ(profile.to_text(), "name = Mine\nbind.pause = btn:0, btn:1\n");
    EXPECT_EQ(warnings,
              (std::vector<std::string>{"bind.pause = btn:x: not a list of btn:N, axis:N:+|-[:rest] or key:NAME",
                                        "bind.fly: unknown action"}));
}

TEST(PadTracker, ReadsDrivingControlsThroughAProfile) {
    PadTracker tracker;
    const auto& standard = Profile::default_standard();
    tracker.push({RawKey::axis(0), 7, -0.7f});
    tracker.push({RawKey::axis(5), 7, 0.4f});
    tracker.push({RawKey::button(2), 7, 1});
    EXPECT_EQ(tracker.drive(7, standard), (PadDrive{.steer = -0.7f, .throttle = 0.4f, .handbrake = true}));
    EXPECT_EQ(tracker.drive(8, standard), PadDrive{});

    Profile resting_low;  // a trigger that rests at -1
    resting_low.set(Action::Brake, {*Source::parse("axis:9:+:-1")});
    tracker.push({RawKey::axis(9), 7, -0.75f});
    // The axis stands 0.25 above its rest of -1, and that distance is the brake value. These
    // numbers are exact in a float, so they can be compared for equality.
    EXPECT_EQ(tracker.drive(7, resting_low).brake, 0.25f);
    tracker.disconnect(7);
    EXPECT_EQ(tracker.drive(7, standard), PadDrive{});
}

TEST(PadNavigation, AHeldControlIsOneKeyPress) {
    PadTracker tracker;
    Nav nav;
    const auto& standard = Profile::default_standard();
    tracker.push({RawKey::button(0), 1, 1});
    tracker.push({RawKey::axis(1), 1, 0.9f});
    // Both controls go down before the first poll, so it gives both keys at once. The second poll
    // finds them still held and gives none.
    EXPECT_EQ(nav.poll(tracker, 1, standard), (std::vector{Key::Up, Key::Accept}));
    EXPECT_TRUE(nav.poll(tracker, 1, standard).empty());
}

TEST(PadLearner, BindsOnePressForEachAction) {
    const auto actions = pads::all_actions();
    Learner learner(1, "Mine", {actions.begin(), actions.end()});
    for (std::uint32_t button = 0; learner.awaited(); ++button) {
        // Ends the loop with a failure if the learner never runs out of actions.
        ASSERT_LT(button, 100u);
        learner.feed({RawKey::button(button), 2, 1});  // another pad
        learner.feed({RawKey::button(button), 1, 1});
        learner.feed({RawKey::button(button), 1, 1});  // still held: binds nothing more
        learner.feed({RawKey::button(button), 1, 0});
    }
    // Action i holding button i and nothing else shows that neither the other pad nor the repeated
    // press moved the learner on.
    for (std::uint32_t i = 0; i < action_count; ++i) {
        ASSERT_EQ(learner.profile().get(actions[i]).size(), 1u);
        EXPECT_EQ(learner.profile().get(actions[i])[0], Source{RawKey::button(i)});
    }
}

// A driver reports where an axis rests just before it first moves; of one that has moved already the level is known.
TEST(PadLearner, BindsPedalsFromWhereverTheyRest) {
    Learner learner(1, "Mine", {Action::SteerLeft, Action::Throttle, Action::Brake}, {{RawKey::axis(3), 1, 1}});
    const auto move = [&](std::uint32_t axis, std::initializer_list<float> positions) {
        for (const float position : positions) learner.feed({RawKey::axis(axis), 1, position});
    };
    move(6, {0, -1, 0});                 // a d-pad
    move(2, {-1, -0.9f, -0.2f, 1, -1});  // rests at one end
    move(3, {0.8f, 0.1f, -1});           // at the other
    // Axis 2 first reports -1, so that is its rest and it is bound upwards. Axis 3 was given as
    // standing at 1, so its first event, 0.8, is already movement downwards. A rest of 0, as on
    // axis 6, is not written.
    EXPECT_EQ(learner.profile().to_text(),
              "name = Mine\nbind.throttle = axis:2:+:-1\nbind.brake = axis:3:-:1\nbind.steer_left = axis:6:-\n");
}

TEST(PadLearner, TakesNothingUntilAllIsLetGo) {
    Learner learner(1, "Mine", {Action::Throttle, Action::Brake});
    learner.feed({RawKey::axis(8), 1, 0.0f});
    learner.feed({RawKey::axis(8), 1, 0.7f});
    learner.feed({RawKey::button(8), 1, 1});  // the same trigger clicks
    learner.feed({RawKey::axis(8), 1, 0.0f});
    learner.feed({RawKey::axis(8), 1, 0.9f});
    // The axis went back to 0, but button 8 is still down, so the push to 0.9 was not taken for
    // Brake. Once both are released, the same push binds it.
    EXPECT_EQ(learner.awaited(), Action::Brake);
    learner.feed({RawKey::axis(8), 1, 0.0f});
    learner.feed({RawKey::button(8), 1, 0});
    learner.feed({RawKey::axis(8), 1, 0.9f});
    EXPECT_EQ(learner.awaited(), std::nullopt);
}

TEST(PadInfo, IsKnownByItsUsbNumbersOrItsName) {
    // 1118 and 654 are 45e and 28e in hexadecimal, each padded to four digits. Without the numbers
    // the key is the name in lower case.
    EXPECT_EQ((PadInfo{.name = "X", .vendor = 1118, .product = 654}.key()), "045e:028e");
    EXPECT_EQ((PadInfo{.name = "Pad X"}.key()), "name:pad x");
}

}  // namespace
}  // namespace qv_settings
