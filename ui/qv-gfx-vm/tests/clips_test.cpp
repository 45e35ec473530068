/*
 * Checks how clips live on the timeline and under scripts, and how the scenario runner tells of
 * it. Each test builds a small movie from tags, often starting from box_movie(), parses it, loads
 * it into a Vm and then drives it by ticks, by calls or by a script of steps. The results are read
 * from variables, the traced lines, the tree, the drawn nodes and the complaints. Scripts of the
 * first frame run during load, before any tick, and traced() gives only what came since it was
 * last asked.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv-gfx-vm/runner.hpp"
#include "testing.hpp"

namespace qv_gfx_vm {
namespace {

using demo::MovieTags;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A shape of 10 x 20 px in a sprite of two frames.
MovieTags box_movie() {
    MovieTags box;
    box.place({.depth = 1, .character = 1}).frame().frame();
    MovieTags movie;
    movie.shape(1, {255, 0, 0, 255}, {{{0, 0}, {10, 0}, {10, 20}, {0, 20}}}).sprite(2, box).export_as({{2, "Box"}});
    // The first frame is left open, so that a caller can add scripts or more tags to it before
    // calling frame().
    return movie.place({.depth = 3, .character = 2, .name = "box", .x = 10, .y = -2});
}

TEST(Scenarios, TellWhatAMovieDoes) {
    MovieTags movie = box_movie();
    // The two calls of a function that does not exist make two events, but a single diag line with
    // (x2) at the end.
    movie.run("function add(a, b) { trace('adding'); return a + b; } var o = {}; missing(); missing();").frame();
    const auto transcript = runner::scenario(parsed(movie), R"(
        # comments and empty lines are passed over
        tree
        tick 3
        get box._width
        get box._currentframe
        get o
        get nothing
        set box._x "12.5"
        call add "a b" 2e0
        call o
        call nothing
        fire box onRelease
        fire o onRelease
        key up 13
        tree)");
    ASSERT_TRUE(transcript) << transcript.error();
    // Three ticks take the box from frame 1 over 2 and 1 to 2 again. The object o is there but has
    // no plain value to show, so it reads Some(Undefined), while an unknown name reads None. The
    // answer of add stands above its trace, as events are written last. Firing at a clip without
    // such a handler is no error; firing at something that is no clip is one.
    EXPECT_EQ(*transcript, R"(load
  f0 external missing()
  f0 external missing()
> tree
0 "_level0" ch0 Sprite f1/1 x=0 y=0 a=100
  3 "box" ch2 Sprite f1/2 x=10 y=-2 a=100
    1 "" ch1 Static f1/0 x=0 y=0 a=100
> tick 3
> get box._width
  = Some(Num(10.0))
> get box._currentframe
  = Some(Num(2.0))
> get o
  = Some(Undefined)
> get nothing
  = None
> set box._x "12.5"
> call add "a b" 2e0
  = Str("a b2")
  f3 trace "adding"
> call o
  error: o is not a function
> call nothing
  error: no function nothing
> fire box onRelease
> fire o onRelease
  error: no clip o
> key up 13
> tree
0 "_level0" ch0 Sprite f1/1 x=0 y=0 a=100
  3 "box" ch2 Sprite f2/2 x=12.5 y=-2 a=100
    1 "" ch1 Static f1/0 x=0 y=0 a=100
diag: call of undefined function missing [_level0] (x2)
)");
}

TEST(Scenarios, EndAtAStepThatTheyDoNotKnow) {
    const auto movie = parsed(box_movie().frame());
    // The count of words is part of knowing a step, so a tick without its number is an unknown
    // step and not a bad number.
    EXPECT_EQ(runner::scenario(movie, "tick").error(), "unknown step: tick");
    EXPECT_EQ(runner::scenario(movie, "tick -1").error(), "tick -1: invalid digit found in string");
    EXPECT_EQ(runner::scenario(movie, "key down 256").error(), "key down 256: number too large to fit in target type");
    EXPECT_EQ(runner::parse_arg("TRUE"), Arg("TRUE"));
    EXPECT_EQ(runner::parse_arg("\""), Arg("\""));
}

TEST(Scenarios, CanBeMereTicks) {
    const auto played =
        runner::run(parsed(MovieTags().run("trace('a \\ b'); onEnterFrame = function() { f(); };").frame()), 2);
    EXPECT_EQ(played.trace(), "f0 trace \"a \\\\ b\"\nf1 external f()\nf2 external f()\n");
    // The same complaint is kept once for each tick here; only a scenario folds repeats into one
    // line.
    EXPECT_EQ(played.diags.size(), 2U);
}

// ---- Timelines

TEST(Timelines, QueueOnlyTheScriptsOfTheFrameTheyReach) {
    MovieTags movie;
    for (const char* frame : {"trace(1); stop();", "trace(2);", "trace(3);"}) movie.run(frame).frame();
    movie.label("End").run("trace(4);").frame();
    Vm vm;
    vm.load(parsed(movie));
    // The first frame has stopped the movie during load, so this tick adds no trace of frame 2.
    vm.tick();
    EXPECT_THAT(traced(vm), ElementsAre("1"));
    // Gives only what the jump itself traced; frames that are jumped over must not show up.
    const auto go = [&](const char* how, const Arg& where) {
        vm.set_path("where", where);
        vm.invoke(how, {where});
        return traced(vm);
    };
    EXPECT_THAT(go("gotoAndStop", "end"), ElementsAre("4"));  // labels in any case
    EXPECT_THAT(go("gotoAndStop", " 2 "), ElementsAre("2"));
    EXPECT_THAT(go("gotoAndStop", 2), ElementsAre("2"));
    // Numbers beyond either end are held to the last or first frame without a complaint: 99 goes
    // to frame 4, and -5 further down to frame 1.
    EXPECT_THAT(go("gotoAndStop", 99), ElementsAre("4"));
    // There is no frame after the last, yet its script runs once more.
    EXPECT_THAT(go("nextFrame", 0), ElementsAre("4"));
    EXPECT_THAT(go("gotoAndPlay", -5), ElementsAre("1"));
    EXPECT_THAT(vm.diags, IsEmpty());
    // An unknown label, unlike a number out of range, moves nothing and complains.
    EXPECT_THAT(go("gotoAndStop", "nowhere"), IsEmpty());
    EXPECT_THAT(vm.diags, ElementsAre("goto nowhere: no such frame or label in _level0"));
}

TEST(Timelines, GoBackToHowItWas) {
    MovieTags movie = box_movie();
    movie.run("var n = 0;").frame();
    // Frame 2 moves and fades the box and adds a shape at depth 4; frame 3 puts another character
    // in the box's place. Going back must undo each of these.
    movie.place({.depth = 3, .x = 50, .alpha = 0}).place({.depth = 4, .character = 1}).frame();
    movie.remove(3).place({.depth = 3, .character = 1, .name = "other"}).frame();
    Vm vm;
    vm.load(parsed(movie));
    vm.invoke("gotoAndStop", {2});
    EXPECT_EQ(vm.get_path("box._x"), Arg(50));
    vm.set_path("box.kept", true);
    vm.invoke("gotoAndStop", {1});
    EXPECT_EQ(vm.get_path("box._x"), Arg(10));
    EXPECT_EQ(vm.get_path("box._alpha"), Arg(100));
    EXPECT_EQ(vm.get_path("box.kept"), Arg(true));  // it is still the same clip
    // Two spaces after a line break mark a direct child of the root, so this looks for anything
    // left at depth 4.
    EXPECT_THAT(vm.dump_tree(), Not(HasSubstr("\n  4 ")));
    vm.invoke("gotoAndStop", {2});
    // From here on the place and the fading belong to the script, and going back to frame 1 no
    // longer resets them.
    vm.set_path("box._x", 33);
    vm.set_path("box._alpha", 60);
    vm.invoke("gotoAndStop", {1});
    EXPECT_EQ(vm.get_path("box._x"), Arg(33));  // scripts have the last word
    EXPECT_EQ(vm.get_path("box._alpha"), Arg(60));

    // The box is removed on frame 3, so the way back has to make a new clip, without the variable
    // and with the place from its tag.
    vm.invoke("gotoAndStop", {3});
    vm.invoke("gotoAndStop", {1});
    EXPECT_EQ(vm.get_path("box.kept"), std::nullopt);  // made anew
    EXPECT_EQ(vm.get_path("box._x"), Arg(10));
    EXPECT_EQ(vm.get_path("other"), std::nullopt);
}

TEST(Timelines, TakeBackEffectsAndBlending) {
    MovieTags movie = box_movie();
    movie.frame();
    movie.place({.depth = 3, .x = 10, .y = -2, .blend = demo::Placement::add, .effects = {{}}}).frame();
    Vm vm;
    vm.load(parsed(movie));
    // Kept as the picture to compare with; nodes are equal when they look the same, so it does not
    // matter that the movie has moved in between.
    const auto plain = vm.render_nodes();
    vm.invoke("gotoAndStop", {2});
    EXPECT_FALSE(vm.render_nodes() == plain);
    vm.invoke("gotoAndStop", {1});
    EXPECT_TRUE(vm.render_nodes() == plain);
}

// The second item is as bright as it came, though the first one was faded.
TEST(Timelines, ChangeNothingOnTheFrameWhereTheyStand) {
    MovieTags movie = box_movie();
    movie.place({.depth = 3, .alpha = 0}).frame();
    movie.place({.depth = 3, .character = 1, .replaces = true}).frame();
    Vm vm;
    vm.load(parsed(movie));
    // The second turn asks for the frame on which the movie already stands.
    for (int time = 0; time < 2; ++time) {
        vm.invoke("gotoAndStop", {2});
        EXPECT_EQ(vm.get_path("box._alpha"), Arg(100));
    }
}

TEST(Timelines, StayWhereABareGotoSendsThem) {
    // gotoAndStop(2) and gotoAndStop('two'), as movies say it about their own timeline
    const std::vector<demo::Bytes> gotos = {{0x81, 2, 0, 1, 0, 0}, {0x8C, 4, 0, 't', 'w', 'o', 0, 0}};
    for (const demo::Bytes& script : gotos) {
        Vm vm;
        vm.load(parsed(MovieTags().tag(12, script).frame().label("two").frame().frame()));
        // The jump has already run during load. A movie that still played would be on frame 3
        // after this tick.
        vm.tick();
        EXPECT_EQ(vm.get_path("_currentframe"), Arg(2));
    }
}

TEST(Timelines, ReplaceAClipWhereItStands) {
    MovieTags movie = box_movie();
    movie.run("box._x = 33; box._alpha = 50;").frame();
    demo::ByteBuilder replace;  // another character at depth 3, without a matrix or a name
    replace.u8(0x03).u16(3).u16(1);
    movie.tag(26, replace.bytes).frame();
    Vm vm;
    vm.load(parsed(movie));
    vm.tick();
    // What the tag leaves out carries over: the name and the place, even the x that the script has
    // set. The script's alpha of 50 does not; the new character starts at 100.
    EXPECT_THAT(vm.dump_tree(), HasSubstr("  3 \"box\" ch1 Static f1/0 x=33 y=-2 a=100\n"));
}

// ---- Clips that scripts make

TEST(Clips, AreAttachedWithTheirClass) {
    MovieTags movie = box_movie();
    // The constructor already finds the name, the value 4 from the last argument of attachMovie
    // and the width 10 of the content, which traces as "g410". Its own 9 then replaces the 4. The
    // next free depth is one above the clip at 7.
    movie.run(
        "function Gauge() { trace(this._name + this.value + this._width); this.value = 9; }"
        "Gauge extends MovieClip; Gauge.prototype.show = function() { return this.value; };"
        "Object.registerClass('Box', Gauge); var g = attachMovie('Box', 'g', 7, {value: 4, _x: 30});"
        "trace(g.show() + ' ' + g._x); trace(getNextHighestDepth()); trace(attachMovie('none', 'x', 1));");
    Vm vm;
    vm.load(parsed(movie.frame()));
    EXPECT_THAT(traced(vm), ElementsAre("g410", "9 30", "8", "undefined"));
    EXPECT_THAT(vm.diags, ElementsAre("attachMovie: no export named none [_level0]"));
}

TEST(Clips, SwapDepthsWithSiblingsOnly) {
    MovieTags movie = box_movie();
    // The clip a changes places with the box, 7 for 3. A child cannot trade depths with its parent
    // or its parent's sibling, so inner stays at 1. Once removed, a can no longer move anything,
    // and the box stays at 7.
    movie.run(
        "var a = createEmptyMovieClip('a', 7); a.swapDepths(box); trace(a.getDepth() + '/' + box.getDepth());"
        "var inner = a.createEmptyMovieClip('inner', 1); inner.swapDepths(box); inner.swapDepths(a);"
        "trace(inner.getDepth() + '/' + box.getDepth()); a.swapDepths(20); trace(a.getDepth());"
        "a.removeMovieClip(); a.swapDepths(box); a.swapDepths(3); trace(box.getDepth()); removeMovieClip('box');"
        "trace(box);");
    Vm vm;
    vm.load(parsed(movie.frame()));
    EXPECT_THAT(traced(vm), ElementsAre("3/7", "1/7", "20", "7", "undefined"));
    EXPECT_EQ(vm.dump_tree(), "0 \"_level0\" ch0 Sprite f1/1 x=0 y=0 a=100\n");
}

TEST(Clips, AnswerTheirProperties) {
    MovieTags movie = box_movie();
    // Sizes follow the scale without its sign: 10 x 20 px at 200 and -100 percent give 20 and 20.
    // A text that is no number leaves _x at 10, but null sets it to 0. Setting _width does nothing
    // here. After the new name, the old one finds nothing.
    movie.run(
        "box._xscale = 200; box._yscale = -100; trace(box._width + '/' + box._height + '/' + _width);"
        "box._x = 'x'; trace(box._x); box._x = null; trace(box._x); box._visible = '0'; trace(box._visible);"
        "trace(box._target + '/' + box._parent + '/' + _parent); box._width = 5; trace(box._width);"
        "box._name = 'crate'; trace(box + '/' + crate);");
    Vm vm;
    vm.load(parsed(movie.frame()));
    EXPECT_THAT(traced(vm), ElementsAre("20/20/20", "10", "0", "false", "_level0/box/_level0/undefined", "20",
                                        "undefined/_level0.crate"));
}

TEST(TextFields, HoldAndMeasureTheirText) {
    MovieTags movie;
    movie.text_field(1, {.font = 5, .size = 24, .text = "Lap 1"}).place({.character = 1, .name = "lap"});
    Vm vm;
    vm.load(parsed(movie.run("function Set(n) { lap.text = 'Lap ' + n; }").frame()));
    EXPECT_EQ(vm.get_path("lap.text"), Arg("Lap 1"));
    // Without a measure from the host there is no width to tell.
    EXPECT_EQ(vm.get_path("lap.textWidth"), std::nullopt);
    vm.host.metrics.measure = [](std::uint16_t font, double size, std::string_view text) {
        // Not real sizes, but numbers that show what was passed in: 5 * 24 = 120 for font and
        // size, and 6 for the characters of "Lap 12".
        return std::pair(font * size, static_cast<double>(text.size()));
    };
    vm.invoke("Set", {12});
    EXPECT_EQ(vm.get_path("lap.textWidth"), Arg(120));
    EXPECT_EQ(vm.get_path("lap.textHeight"), Arg(6));
    // A closing bracket outside a tag stays, while a tag that never closes is dropped up to the
    // end.
    EXPECT_EQ(clip::strip_tags("<b>bold</b>1>0<i"), "bold1>0");
}

// ---- A movie's life

TEST(Movies, CallTheirHandlersEveryTick) {
    MovieTags movie = box_movie();
    movie.run(
        "var n = 0; box.onEnterFrame = function() { n += 1; trace(this._name + n + '/' + getTimer()); };"
        "Key.addListener({onKeyDown: function() { trace(Key.getCode()); }});");
    Vm vm;
    vm.load(parsed(movie.frame()));
    for (int i = 0; i < 3; ++i) vm.tick();
    // The clock fits thirty ticks a second, cut down to whole milliseconds: 33.3, 66.7 and 100.
    EXPECT_THAT(traced(vm), ElementsAre("box1/33", "box2/66", "box3/100"));
    // With both of these set, the box's onEnterFrame is no longer called.
    vm.set_path("_global.gfxExtensions", true);
    vm.set_path("box.noAdvance", true);
    vm.tick();
    EXPECT_THAT(traced(vm), IsEmpty());
    // Key listeners are called at once, without waiting for a tick.
    vm.key_event(true, 38, 0);
    EXPECT_THAT(traced(vm), ElementsAre("38"));
    EXPECT_EQ(vm.invoke("missing").error().message, "no function missing");
}

TEST(Movies, LeaveNothingToTheNextOneButGlobals) {
    Vm vm;
    EXPECT_EQ(vm.invoke("f").error().message, "no movie loaded");
    MovieTags first = box_movie();
    // Leaves two things in _global that reach back into this movie: a clip, and a function that
    // uses the movie's own variables.
    first.run("var secret = 5; _global.old = box; _global.f = function() { secret = 6; return [box, _root.fresh]; };");
    vm.load(parsed(first.frame()));
    MovieTags second;
    second.run(
        "var fresh = 1; trace(old._x); trace(f()); old.x = 1; trace(secret); old.createEmptyMovieClip('a', 1);"
        "old.gotoAndPlay(2); old.swapDepths(this); trace(old.x);");
    vm.load(parsed(second.frame()));
    // The old clip's _x reads 0 and not its former 10. The old function no longer finds the box,
    // but its _root is the new movie's, hence ",1". The secret it sets does not show up here, and
    // a variable set on the old clip is not kept.
    EXPECT_THAT(traced(vm), ElementsAre("0", ",1", "undefined", "undefined"));
    // The calls on the old clip have added nothing to the new movie.
    EXPECT_EQ(vm.dump_tree(), "0 \"_level0\" ch0 Sprite f1/1 x=0 y=0 a=100\n");
}

// A map of a city has that many marks.
TEST(Clips, AreFoundByNameAmongThousands) {
    MovieTags movie;
    movie.sprite(1, MovieTags().frame()).export_as({{1, "Mark"}});
    // Each turn looks its clip up by name five times, 25000 times in all, so a walk through all
    // siblings for each would be felt. The sum reaches 5000 only if every lookup finds the right
    // clip.
    movie.run(
        "var sum = 0; for (var i = 0; i < 5000; i++) { attachMovie('Mark', 'mark' + i, i); this['mark' + i]._x = i;"
        " this['mark' + i]._y = i; this['mark' + i]._alpha = 50; this['mark' + i].n = 1; sum += this['mark' + i].n; }");
    Vm vm;
    vm.load(parsed(movie.frame()));
    EXPECT_THAT(vm.diags, IsEmpty());
    EXPECT_EQ(vm.get_path("sum"), Arg(5000));
}

TEST(Clips, AreFoundAgainAfterANamesakeHasGone) {
    // Of two clips with one name, the one at the lower depth is found, which here is also the
    // older one. When it takes another name or goes, the name must lead to the clip that still has
    // it: c is second at depth 2, and after its removal the clip at depth 3. A child's name is not
    // found from its parent's parent.
    EXPECT_EQ(output("var first = createEmptyMovieClip('a', 1); var second = createEmptyMovieClip('b', 2);"
                     "second._name = 'a'; trace(a === first); second._name = 'c'; trace(a === first);"
                     "createEmptyMovieClip('c', 3); trace(c === second); second.removeMovieClip(); trace(c.getDepth());"
                     "first.createEmptyMovieClip('d', 1); trace(typeof d); trace(typeof first.d);"),
              "true|true|true|3|undefined|movieclip");
}

}  // namespace
}  // namespace qv_gfx_vm
