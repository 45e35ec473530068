/*
 * Plays movies that would loop or nest without end or use up memory, and checks that the Vm stops
 * them with a message and goes on working. Each movie is built with MovieTags, parsed and loaded
 * into a new Vm. Loading already runs the first frame, so its messages can be read from vm.diags
 * at once, while later frames and onEnterFrame need vm.tick(). The count in vm.account tells a
 * budget spent step by step from one charged for the amount of work, and the Memory tests tick for
 * long and then look at what is left.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing.hpp"

namespace qv_gfx_vm {
namespace {

using demo::ByteBuilder;
using demo::Bytes;
using demo::MovieTags;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(RunawayScripts, EndWithAMessage) {
    // Some cases do heavy work in few steps. The array that holds itself twice has a text that
    // doubles with every level. In the indexOf case s has 2 * 2^20 = 2,097,152 letters, and the
    // searched text differs from it only in its final c, so there is a long near match at every
    // second letter.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"var s = 'x'; while (true) s = s + s;", "step budget exhausted"},
        {"var s = 'x'; for (var i = 0; i < 25; i++) s = s + s; while (true) s == s + 'x';", "step budget exhausted"},
        {"var a = []; a[0] = a; a[1] = a; trace(a);", "step budget exhausted"},
        {"var a = []; while (true) a.push(a, a, a, a, a, a, a, a);", "array is too long"},
        {"var a = []; a['18446744073709551615'] = 1; a.length = 1000000000000000000; new Array(4000000000);",
         "array is too long"},
        {"var a = new Array(1000000); while (true) a.shift();", "step budget exhausted"},
        {"var c = this; while (true) c = c.createEmptyMovieClip('deeper', 1);", "clips are nested too deeply"},
        {"var i = 0; while (true) createEmptyMovieClip('c' + i, i++);", "no room for another clip"},
        {"var o = {}; o.__proto__ = o; while (true) o.missing;", "step budget exhausted"},
        {"var f = Function.prototype.call; f.call(f, f, f, f, f, f, f, f);", "call of a non-function"},
        {"while (true) trace('again');", "step budget exhausted"},
        {"while (true) lineTo(1, 2);", "step budget exhausted"},
        {"var s = 'ab'; for (var i = 0; i < 20; i++) s = s + s; while (true) s.indexOf('abababababababababac');",
         "step budget exhausted"},
    };
    for (const auto& [source, message] : cases) {
        Vm vm;
        vm.load(parsed(MovieTags().run(source).frame()));
        // An assertion, as front() must not be called on an empty list.
        ASSERT_FALSE(vm.diags.empty()) << source;
        EXPECT_THAT(vm.diags.front(), HasSubstr(message)) << source;
        EXPECT_LE(vm.diags.front().size(), 1000U);
        // Events that stay with the host fill the movie's memory, and the trace case may have left
        // many. After that a new tick must leave a Vm that still answers.
        vm.host.events.clear();
        vm.tick();
        EXPECT_EQ(vm.get_path("_x"), Arg(0)) << source;
    }
}

// Each frame that is played again on the way back costs as much as it places.
TEST(RunawayScripts, PayForEveryFrameTheyGoBackTo) {
    MovieTags movie;
    movie.shape(1, {0, 0, 0, 255}, {{{0, 0}, {9, 0}, {9, 9}}});
    // Frame 1 gets 2000 placements and frame 2 the loop, so each gotoAndStop(1) has 2000 shapes to
    // place again.
    for (std::uint16_t depth = 1; depth <= 2000; ++depth) movie.place({.depth = depth, .character = 1});
    movie.frame().run("while (true) { gotoAndStop(1); gotoAndStop(2); }").frame();
    Vm vm;
    vm.load(parsed(movie));
    // Loading has played frame 1 only; the script runs when this tick reaches frame 2.
    vm.tick();
    ASSERT_FALSE(vm.diags.empty());
    EXPECT_THAT(vm.diags.front(), HasSubstr("step budget exhausted"));
    // A block that does nothing but jump can take 5,000,000 steps. So few steps here mean that the
    // placements used up the rest of the budget.
    EXPECT_LT(vm.account.steps(), 20'000U);
}

TEST(LongTexts, CanBeReadLetterByLetter) {
    // The text has 4000 * 3 = 12,000 letters. If charAt were charged for the whole text, the loop
    // would cost 12,000 * 12,000 = 144 million letters. The result also holds any diagnostics, so
    // a bare 4000 shows that there were none.
    EXPECT_EQ(output("var s = ''; for (var i = 0; i < 4000; i++) s += 'a b'; var blanks = 0;"
                     "for (var i = 0; i < s.length; i++) if (s.charAt(i) == ' ') blanks++; trace(blanks);"),
              "4000");
}

TEST(Messages, StayOnOneLine) {
    Vm vm;
    // The escape character and the line feed each come out as one blank, so that a name chosen by
    // the movie can't break up a message.
    vm.load(parsed(MovieTags().run("this['a\x1b[31m\nb']();").frame()));
    EXPECT_THAT(vm.diags, ElementsAre("method a [31m b not found on movieclip [_level0]"));
}

TEST(RunawayScripts, DoNotStopTheTimeline) {
    MovieTags movie;
    // The endless loop and the placement of the box share a frame. Only the script is given up:
    // the box must still be there afterwards.
    movie.sprite(1, MovieTags().frame()).run_first("while (true) {}").place({.character = 1, .name = "box"}).frame();
    Vm vm;
    vm.load(parsed(movie));
    EXPECT_THAT(vm.diags, ElementsAre("script error: step budget exhausted [_level0]"));
    EXPECT_EQ(vm.get_path("box._visible"), Arg(true));
}

// Few steps that each move very many values: they are paid for as well, or such a script would run for minutes.
TEST(RunawayBlocks, PayForWhatOneStepMoves) {
    // Leaves room below 65,535, the most that a 16-bit length can hold, for the 6 bytes that the
    // second definition adds.
    const std::uint16_t many = 65'000;
    const auto calls_forever = [](const ByteBuilder& definition) {
        ByteBuilder block = definition;
        block.u8(0x96).u16(8).u8(7).u32(0).u8(0).nul_text("f").u8(0x3D).u8(0x17);
        // The offset counts from the end of the jump: 11 bytes of push, two actions of one byte
        // and 5 bytes of jump make 18. That leads back to the push behind the definition, so the
        // function is defined once and called again and again.
        return block.u8(0x99).u16(2).u16(static_cast<std::uint16_t>(-18)).u8(0).bytes;
    };
    ByteBuilder pushes;  // function f() { many values, none of them used }
    // The body is many + 3 bytes long: the code of the push, its two bytes of length and the
    // values.
    pushes.u8(0x9B).u16(6).nul_text("f").u16(0).u16(many + 3).u8(0x96).u16(many).fill(many, 2);
    ByteBuilder parameters;  // of a function that does nothing
    // The names share many bytes, one for each parameter, which leaves room for a terminator only.
    // The other 6 bytes are the name f with its terminator, the number of parameters and the body
    // length of 0.
    parameters.u8(0x9B).u16(many + 6).nul_text("f").u16(many).fill(many).u16(0);
    for (const ByteBuilder& definition : {pushes, parameters}) {
        Vm vm;
        vm.load(parsed(MovieTags().tag(12, calls_forever(definition)).frame()));
        EXPECT_THAT(vm.diags, ElementsAre("script error: step budget exhausted [_level0]"));
        EXPECT_LT(vm.account.steps(), 100'000U);
    }
}

TEST(RunawayMovies, PlaceSpritesOnlySoDeep) {
    // Each of the two sprites places the other, twice.
    const auto sprite = [](std::uint16_t other) {
        // With two placements per level the clips would double at every level, so the limit on
        // depth has to act early.
        return MovieTags().place({.depth = 1, .character = other}).place({.depth = 2, .character = other}).frame();
    };
    MovieTags movie;
    movie.sprite(1, sprite(2)).sprite(2, sprite(1)).place({.character = 1}).frame();
    Vm vm;
    vm.load(parsed(movie));
    ASSERT_FALSE(vm.diags.empty());
    EXPECT_THAT(vm.diags.front(), HasSubstr("clips are nested too deeply"));
    // The tree that was cut off must still be one that can be ticked, drawn and dumped; these
    // calls only have to return.
    vm.tick();
    vm.render_nodes();
    vm.dump_tree();
}

// Changes single bytes of a busy movie. Much of it still parses, and then it has to play to some end.
TEST(RunawayMovies, PlayWhateverADamagedFileStillSays) {
    MovieTags box;
    // The third frame carries the label that the script's gotoAndStop('end') looks for.
    box.place({.depth = 1, .character = 1}).frame().place({.depth = 1, .x = 4}).frame().remove(1).label("end").frame();
    MovieTags movie;
    movie.text_field(1, {.text = "Hello"}).sprite(2, box).export_as({{2, "Box"}});
    movie.place({.depth = 3, .character = 2, .name = "box"}).place({.depth = 5, .character = 1, .name = "label"});
    movie.run(
        "function A() { this.a = 1; } A.prototype.who = function() { return 'A' + this.a; };"
        "function B(x) { super(); this.b = x; } B extends A; Object.registerClass('Box', B); var n = 0;"
        "B.prototype.who = function() { return super.who() + arguments.length; };"
        "function onEnterFrame() { n++; var list = [n, new B(3), box]; list.push(list.join('-')); list.reverse();"
        " var c = attachMovie('Box', 'c' + n, n + 10, {v: list}); c.gotoAndStop('end'); c.swapDepths(box);"
        " _global.last = function(a) { return a + c._x; }; last(2); label.text = 'tick ' + n + c._width; lineTo(n, 4);"
        " removeMovieClip('box'); gotoAndPlay(1); this.__proto__ = c; }");
    Bytes file = demo::movie({}, movie.frame().frame());
    int played = 0;
    for (std::size_t at = 15; at < file.size(); at += 2) {
        // Puts the byte from the mirrored position here. As at runs from 15 to size - 1, size - at
        // stays between 1 and size - 15: in a file of 100 bytes, byte 15 is replaced by byte 85
        // and byte 99 by byte 1.
        const std::uint8_t original = std::exchange(file[at], file[file.size() - at]);
        if (const auto damaged = qv_gfx_formats::GfxFile::parse(file)) {
            Vm vm;
            vm.load(*damaged);
            for (int i = 0; i < 3; ++i) vm.tick();
            vm.render_nodes();
            vm.dump_tree();
            ++played;
        }
        // Put back, so that each round differs from the intact file in one byte at most.
        file[at] = original;
    }
    // Keeps the test from passing without having tested much, should the parser refuse nearly
    // every file.
    EXPECT_GT(played, 100);
}

TEST(Memory, IsUsedAgain) {
    MovieTags movie;
    movie.run(
        "var n = 0; var kept = {here: 'still'}; var last;"
        "function onEnterFrame() { n += 1; var popup = createEmptyMovieClip('popup', 5); popup['name' + n] = n;"
        " last = {count: function() { return n; }}; popup.removeMovieClip(); }");
    Vm vm;
    vm.load(parsed(movie.frame()));
    const auto tick = [&](int times) {
        for (int i = 0; i < times; ++i) vm.tick();
        return std::pair(vm.objects.size(), vm.clips.size());
    };
    // The first 3000 ticks bring the counts to their steady level. After 9000 more they must be
    // exactly the same, though every tick makes a clip, an object and a function.
    const auto after_a_while = tick(3000);
    const std::size_t names = vm.names.size();
    EXPECT_EQ(tick(9000), after_a_while);
    // The ticks use 12,000 different names, name1 to name12000. Unused ones go only at a sweep, so
    // the bound is loose.
    EXPECT_LT(vm.names.size(), 2 * names + 1000);
    EXPECT_EQ(vm.get_path("kept.here"), Arg("still"));
    EXPECT_EQ(vm.invoke("last.count").value(), Arg(12000));
    EXPECT_TRUE(vm.diags.empty()) << vm.diags.front();
}

// A movie that holds more than half of what it may, and goes on making texts.
TEST(Memory, IsCollectedBeforeItRunsOut) {
    MovieTags movie;
    // Each of the first five ticks keeps a text of 8 * 2^23 letters, 64 MiB, which makes 320 MiB
    // in the end. Later ticks build 8 MiB and drop it. As n++ comes last, n counts the handlers
    // that ran to their end.
    movie.run(
        "var keep = []; var n = 0; function onEnterFrame() { var s = 'abcdefgh';"
        " for (var i = 0; i < (keep.length < 5 ? 23 : 20); i++) s = s + s; if (keep.length < 5) keep.push(s); n++; }");
    Vm vm;
    vm.load(parsed(movie.frame()));
    for (int i = 0; i < 16; ++i) vm.tick();
    EXPECT_EQ(vm.get_path("n"), Arg(16));
    EXPECT_TRUE(vm.diags.empty()) << vm.diags.front();
}

// As long as the game leaves a movie's events where they are, they fill its memory.
TEST(Memory, IsFreeAgainOnceEventsAreTakenOut) {
    MovieTags movie;
    // The text has 2^23 letters, so the 70 traces below amount to 560 MiB.
    movie.run("var s = 'x'; for (var i = 0; i < 23; i++) s = s + s; function onEnterFrame() { trace(s); }");
    Vm vm;
    vm.load(parsed(movie.frame()));
    for (int i = 0; i < 70; ++i) vm.tick();
    EXPECT_FALSE(vm.diags.empty());
    vm.host.events.clear();
    vm.diags.clear();
    for (int i = 0; i < 10; ++i) {
        vm.tick();
        // Takes the event out in every round; left there, they would fill the memory again.
        EXPECT_EQ(std::exchange(vm.host.events, {}).size(), 1U);
    }
    EXPECT_TRUE(vm.diags.empty()) << vm.diags.front();
}

}  // namespace
}  // namespace qv_gfx_vm
