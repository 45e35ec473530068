/*
 * Checks what scripts compute and how the Vm treats blocks of raw bytes. The first half passes
 * source through the demo's compiler and compares the text that output() gives, with traces first
 * and diagnostics after them. The second half puts hand-written bytes into tag 12, which reaches
 * cases that the compiler doesn't produce: missing operands, bad jumps, unknown actions and
 * registers out of range. A few tests use a Vm directly, to read paths or to load several movies
 * one after another.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing.hpp"
#include "writers/script.hpp"

namespace qv_gfx_vm {
namespace {

using demo::ByteBuilder;
using demo::Bytes;
using demo::MovieTags;
using testing::ElementsAre;
using testing::IsEmpty;

struct Case {
    std::string_view source;
    // The traced lines and then the diagnostics, joined by a bar.
    std::string_view output;
};

void expect_outputs(std::initializer_list<Case> cases) {
    // Every source runs in a Vm of its own, so variables and changed prototypes can't reach the
    // next case.
    for (const auto& [source, expected] : cases) EXPECT_EQ(output(source), expected) << source;
}

TEST(Scripts, Compute) {
    // Some results differ from ECMAScript: undefined as a number is NaN, but 1e30 | 0 gives -1
    // instead of 0, typeof null is null, and typeof trace is undefined although it can be called.
    // Whole numbers wrap at 32 bits, so 4294967301 = 2^32 + 5 gives 5, and a shift by 33 is one by
    // 1. Two texts are compared by letters, a number and a text by value.
    expect_outputs({
        {"trace(1 + '2'); trace(1 + true); trace(undefined + 1); trace([] + 1); trace(null + null);", "12|2|NaN|1|0"},
        {"trace(-7 % 3); trace(7 % 0); trace(7.5 % 2); trace(1 / 0); trace('6' / '2');", "-1|NaN|1.5|Infinity|3"},
        {"trace(1000000000000000000000000000000 | 0); trace(4294967301 | 0); trace(2147483648 | 0); trace('x' | 0);",
         "-1|5|-2147483648|0"},
        {"trace(1 << 31); trace(1 << 33); trace(-1 >>> 0); trace(-8 >> 1); trace(6 & 3); trace(6 ^ 3);",
         "-2147483648|2|4294967295|-4|2|5"},
        {"trace('10' < '9'); trace(10 < '9'); trace('x' < 1); trace('x' > 1); trace('ab' > 'a');",
         "true|false|false|false|true"},
        {"trace(null == undefined); trace(null == 0); trace(true == '1'); trace({} == '[object Object]');"
         " trace([1, [2, 3]] == '1,2,3'); trace(1 === '1'); trace('a' === 'a');",
         "true|false|true|true|true|false|true"},
        {"trace(typeof null); trace(typeof this); trace(typeof trace); trace(typeof [].push); trace(typeof 'a');",
         "null|movieclip|undefined|function|string"},
        {"trace([1, undefined, null, [], 'a']); trace({a: 1}); trace([].push); trace(this);",
         "1,,,,a|[object Object]|[type Function]|_level0"},
    });
}

// The compiler of the demo's movies, seen through what its scripts do.
TEST(Scripts, CountBeforeOrAfterTheyAreRead) {
    // In a[n++] = n the index is taken first: it is 1, and the value read after it is 2. So
    // element 0 stays empty and the array reads ",2".
    expect_outputs({
        {"var n = 1; trace(n++ + '/' + n + '/' + ++n + '/' + n-- + '/' + n);", "1/2/3/3/2"},
        {"function f() { var n = 1; var a = []; a[n++] = n; a.n = 5; trace(a + '/' + a.n-- + '/' + a.n); } f();",
         ",2/5/4"},
    });
    // The demo's compiler refuses what it can't translate.
    EXPECT_THROW(demo::script("while (true) { break; }"), std::invalid_argument);
}

TEST(Scripts, FindNamesFromTheInsideOut) {
    // An assignment to an undeclared name inside a function, as with y, creates a variable that
    // outlives the call. Each call of counter has its own n, so a reaches 3 while b is at 1. A
    // method called without its object loses this, which makes g() undefined.
    expect_outputs({
        {"var x = 1; function f() { var x = 2; x = 3; y = 4; trace(x); } f(); trace(x); trace(y);", "3|1|4"},
        {"function counter() { var n = 0; return function() { n += 1; return n; }; }"
         " var a = counter(); var b = counter(); a(); a(); trace(a()); trace(b());",
         "3|1"},
        {"function sum() { var all = 0; for (var i = 0; i < arguments.length; i++) all += arguments[i]; return all; }"
         " trace(sum(1, 2, 3));",
         "6"},
        {"function f() { return function() { return arguments.length; }; } trace(f(1, 2, 3)(7));", "1"},
        {"var o = {n: 5, get: function() { return this.n; }}; trace(o.get()); var g = o.get; trace(g());",
         "5|undefined"},
        {"var a = {b: {c: 7}}; trace(a.b.c); a.b.c = 8; trace(a['b']['c']); trace(_root.a.b.c);", "7|8|8"},
        {"trace(missing()); trace(5 .foo);", "undefined|undefined|call of undefined function missing [_level0]"},
    });
}

TEST(Scripts, ReadPathsOfVariables) {
    MovieTags menu;
    menu.run("var title = 'Menu';").frame();
    const MovieTags movie = MovieTags().sprite(1, menu).place({.character = 1, .name = "menu"});
    Vm vm;
    vm.load(parsed(MovieTags(movie).run("var lap = 3;").frame()));
    // The four spellings that follow mix dots, slashes, a colon and a step to the parent; an empty
    // step, as in menu..title, stays where it is.
    EXPECT_EQ(vm.get_path("menu.title"), Arg("Menu"));
    EXPECT_EQ(vm.get_path("/menu:title"), Arg("Menu"));
    EXPECT_EQ(vm.get_path("menu/../lap"), Arg(3));
    EXPECT_EQ(vm.get_path("menu..title"), Arg("Menu"));
    // A path that breaks off gives no value at all, while a clip is found but gives an empty Arg.
    EXPECT_EQ(vm.get_path("menu.none.title"), std::nullopt);
    EXPECT_EQ(vm.get_path("menu"), Arg());
    EXPECT_EQ(vm.get_path("./:"), std::nullopt);
    vm.set_path("menu.title", "Options");
    // Setting through a clip that isn't there has no effect and must not touch the other title.
    vm.set_path("none.title", "lost");
    EXPECT_EQ(vm.get_path("menu.title"), Arg("Options"));
}

TEST(Scripts, UseArraysAndPrototypes) {
    // The name '+1' means element 1, and writing element 4 leaves a gap at 3 and a length of 5. A
    // length given as the text '2' counts as 0. Elements are not looked up in the prototype, so
    // a[5] stays undefined.
    expect_outputs({
        {"var a = [1, 2, 3]; a['+1'] = 'x'; a[4] = 5; trace(a); trace(a.length); a.length = '2'; trace(a.length);",
         "1,x,3,,5|5|0"},
        {"var a = [1]; Array.prototype['5'] = 9; trace(a[5]); trace(a['push'] === Array.prototype.push);",
         "undefined|true"},
        // The chain is followed through 64 prototypes.
        {"var o = {far: 1}; for (var i = 0; i < 64; i++) { var next = {}; next.__proto__ = o; o = next; }"
         " trace(o.far); var last = {}; last.__proto__ = o; trace(last.far);",
         "1|undefined"},
        {"_global.gfxExtensions = true; trace(gfxVersion); _global.gfxExtensions = 0; trace(gfxVersion);"
         " trace(gfxExtensions);",
         "2.2.64|undefined|0"},
    });
}

TEST(Scripts, ConstructObjectsOfClasses) {
    // super.who() runs A's method on the same object, which gives A1 before B is added. An object
    // returned by a constructor replaces the new one, any other result such as 3 is dropped.
    expect_outputs({
        {"function A() { this.a = 1; } A.prototype.who = function() { return 'A' + this.a; };"
         "function B() { super(); this.b = 2; } B extends A; B.prototype.who = function() { return super.who() + 'B'; "
         "};"
         "function C() { super(); this.c = 3; } C extends B;"
         "var c = new C(); trace(c.a + c.b + c.c); trace(c.who()); trace(c instanceof A); trace(c instanceof Array);",
         "6|A1B|true|false"},
        {"function F() { return {x: 1}; } function G() { this.x = 2; return 3; } trace(new F().x); trace(new G().x);",
         "1|2"},
        {"var n = 5; trace(new n()); trace(new Array(3).length);", "undefined|3|new of a non-function n [_level0]"},
        {"var o = {}; o.f(); o.x = 1; o.x();",
         "method f not found on object [_level0]|method x is not a function [_level0]"},
    });
}

TEST(Scripts, MayNestSoManyCalls) {
    const std::string f = "function f(n) { return n == 0 ? 0 : 1 + f(n - 1); } ";
    // f(127) nests 128 calls, from n = 127 down to 0, and that is the deepest that passes. One
    // more ends the whole script, so the trace behind it doesn't run.
    EXPECT_EQ(output(f + "trace(f(127));"), "127");
    EXPECT_EQ(output(f + "trace(f(128)); trace('not here');"), "script error: call depth limit reached in f [_level0]");
}

// ---- Blocks that no compiler writes

struct Ran {
    // Only the first message, or an empty text if there was none.
    std::string diag;
    std::vector<std::string> traces;
};
Ran ran(const Bytes& block) {
    Vm vm;
    vm.load(parsed(MovieTags().tag(12, block).frame()));
    return {vm.diags.empty() ? "" : vm.diags[0], traced(vm)};
}

TEST(Blocks, StopAfterTheirBudgetOfSteps) {
    // The offset 0xFFFB is -5. It counts from the end of the jump, which is 5 bytes long, so the
    // jump lands on itself.
    const Bytes jump_to_itself = {0x99, 2, 0, 0xFB, 0xFF, 0};
    Vm vm;
    vm.load(parsed(MovieTags().tag(12, jump_to_itself).frame()));
    EXPECT_THAT(vm.diags, ElementsAre("script error: step budget exhausted [_level0]"));
    // The budget is 5,000,000, and the step that goes beyond it is counted as well.
    EXPECT_EQ(vm.account.steps(), 5'000'001U);

    // Until the next call from the game, other scripts fail at their first action.
    vm.load(parsed(MovieTags().tag(12, jump_to_itself).run("trace('too late'); function f() { return 1; }").frame()));
    // Loading keeps old messages: one is from the first movie, two are from the blocks of the
    // second.
    EXPECT_EQ(vm.diags.size(), 3U);
    EXPECT_THAT(traced(vm), IsEmpty());
    // The script that should have defined f was stopped, so f has to be loaded again before it can
    // be called with a new budget.
    vm.load(parsed(MovieTags().run("function f() { return 1; }").frame()));
    EXPECT_EQ(vm.invoke("f").value(), Arg(1));
}

TEST(Blocks, ReadMissingOperandsAsUndefined) {
    const std::uint8_t subtract = 0x0B, trace = 0x26, array = 0x42, duplicate = 0x4C, swap = 0x4D, branch = 0x9D;
    EXPECT_THAT(ran({subtract, trace, 0}).traces, ElementsAre("NaN"));
    // InitArray of 3 with two values there: the top one is the first element.
    ByteBuilder three;
    // The 15 bytes are three numbers of 5 bytes each. The top one, 3, is taken as the count, then
    // 2 and 1 become the first elements and the third is undefined, which is written as nothing.
    three.u8(0x96).u16(15).u8(7).u32(1).u8(7).u32(2).u8(7).u32(3).u8(array).u8(trace).u8(0);
    EXPECT_THAT(ran(three.bytes).traces, ElementsAre("2,1,"));
    // The offset bytes 9, 9 lead far outside the block. An undefined condition doesn't take the
    // branch, so the bad target does no harm.
    EXPECT_THAT(ran({swap, branch, 2, 0, 9, 9, duplicate, trace, 0}).traces, ElementsAre("undefined"));
}

TEST(Blocks, FailWhereTheyAreWrong) {
    // Targets count from the end of the action: 5 + 1 = 0x6 lies behind the block, and 5 - 16 =
    // -11 is shown as an unsigned 64-bit number. The function header ends at 9, and a body of 9
    // bytes would end at 0x12. The push takes 3 + 10 bytes, so the failing call is at 0xd.
    const std::pair<Bytes, std::string_view> cases[] = {
        {{0x2A, 0}, "script error: unsupported opcode 0x2a (Throw) [_level0]"},
        {{0x94, 2, 0, 0, 0, 0}, "script error: unsupported opcode 0x94 (With) [_level0]"},
        {{0x99, 2, 0, 1, 0, 0}, "script error: jump to 0x6 is not an action boundary [_level0]"},
        {{0x99, 2, 0, 0xF0, 0xFF, 0}, "script error: jump to 0xfffffffffffffff5 is not an action boundary [_level0]"},
        {{0x9B, 6, 0, 'f', 0, 0, 0, 9, 0, 0},
         "script error: function body end 0x12 is not an action boundary [_level0]"},
        {{0x96, 10, 0, 7, 0, 0, 0, 0, 3, 0, 'g', 'o', 0, 0x52, 0}, "go() called on undefined at 0xd [_level0]"},
        {{0x96, 2, 0, 8, 3, 0}, "constant 3 outside the pool [_level0]"},
        {{0x8C, 2, 0, 'a', 0, 0}, "GotoLabel a: no such label [_level0]"},
    };
    for (const auto& [block, diag] : cases) EXPECT_EQ(ran(block).diag, diag);
}

TEST(Blocks, ReachClipsByNameAndNumber) {
    const std::uint8_t get_property = 0x22, set_property = 0x23, trace = 0x26, get_url2 = 0x9A, goto_frame2 = 0x9F;
    // Puts the texts first and the number on top; a negative number means that there is none. The
    // length is taken from the finished values.
    const auto push = [](ByteBuilder& block, std::initializer_list<std::string_view> texts, int number = -1) {
        ByteBuilder values;
        for (const std::string_view text : texts) values.u8(0).nul_text(text);
        if (number >= 0) values.u8(7).u32(static_cast<std::uint32_t>(number));
        block.u8(0x96).u16(static_cast<std::uint16_t>(values.size())).append(values.bytes);
    };
    ByteBuilder block;
    push(block, {""}, 0), block.u8(get_property).u8(trace);      // _x of the clip itself
    push(block, {"box"}, 22), block.u8(get_property).u8(trace);  // there is no such property
    // Setting needs clip, property number and value in this order. The helper puts a number last,
    // so the value takes a second push.
    push(block, {"box"}, 0), push(block, {"7.5"}), block.u8(set_property);
    push(block, {"box"}, 0), block.u8(get_property).u8(trace);
    // The label was written as End, so labels are found whatever their case.
    push(block, {"_root.box:end"}), block.u8(goto_frame2).u16(1).u8(0);
    push(block, {"box"}, 4), block.u8(get_property).u8(trace);
    push(block, {"FSCommand:PlaySound", "beep"}), block.u8(get_url2).u16(1).u8(0);

    MovieTags movie;
    movie.sprite(1, MovieTags().frame().label("End").frame()).place({.character = 1, .name = "box"});
    Vm vm;
    vm.load(parsed(movie.tag(12, block.u8(0).bytes).frame()));
    // Has to come before traced(), which takes all events out of the host.
    EXPECT_EQ(vm.host.events.back().second.line(), "playsound beep");
    EXPECT_THAT(traced(vm), ElementsAre("0", "undefined", "7.5", "2"));
    vm.tick();
    EXPECT_EQ(vm.get_path("box._currentframe"), Arg(2));  // and it stopped there
}

TEST(Blocks, DeleteVariablesOfClips) {
    const Bytes delete_this_x = {0x96, 6, 0, 0, 't', 'h', 'i', 's', 0, 0x1C, 0x96, 3, 0, 0, 'x', 0, 0x3A, 0};
    Vm vm;
    // The three blocks belong to one frame and run in order, so the trace reads x after it was
    // deleted.
    vm.load(parsed(MovieTags().run("var x = 1;").tag(12, delete_this_x).run("trace(x);").frame()));
    EXPECT_THAT(traced(vm), ElementsAre("undefined"));
}

TEST(Blocks, ShareFourRegisters) {
    ByteBuilder block;  // 7 into register 5, which is register 1; then another block reads register 9
    // Numbers wrap at four: 5 and 9 both leave 1 when divided by 4. The value also has to last
    // from one block to the next.
    block.u8(0x96).u16(5).u8(7).u32(7).u8(0x87).u16(1).u8(5).u8(0);
    Vm vm;
    vm.load(parsed(MovieTags().tag(12, block.bytes).tag(12, {0x96, 2, 0, 4, 9, 0x26, 0}).frame()));
    EXPECT_THAT(traced(vm), ElementsAre("7"));
}

}  // namespace
}  // namespace qv_gfx_vm
