/*
 * Checks the scrolling arithmetic of createMessageScrolling without any real layout. Each test
 * builds a small document, pins rectangles to the elements with a stub, and reads either the
 * resulting scrollTop or which element was asked to scroll into view. The rectangles do not follow
 * scrollTop, so a test has to place an element again before it can stand somewhere else. Unless a
 * test adds a header or a command form, nothing covers the ends, and an 800 pixel scroller shows a
 * band from 12 to 800.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createMessageScrolling } from './message-scrolling.ts';

/**
 * Replaces the measurement on this one element; calling it again moves the element. It returns the
 * element so that placing and passing on fit in one expression, and throws on null so that a wrong
 * selector fails here.
 */
function place(element: Element | null, top: number, bottom: number): Element {
  if (!element) throw new Error('There is no such element.');
  element.getBoundingClientRect = () => ({ top, bottom, height: bottom - top }) as DOMRect;
  return element;
}

/**
 * Since the task does not own the document here, offsets go straight into scrollTop and
 * revealMessage is not reached. The reset does nothing, so a scrollTop set by a test survives
 * settling.
 */
function scrollingIn(scroller: Element, latest: Element | null = null) {
  return createMessageScrolling({
    conversation: { revealMessage: () => undefined, lastMessageElement: () => latest },
    taskViewportScroller: () => scroller,
    resetViewportPosition: () => undefined,
    taskOwnsBrowserDocument: () => false,
  });
}

// Header and form leave a band from 90 + 12 = 102 to 700 - 16 = 684. The second message ends 100
// below it and gets 12 more: 1112. The third begins 20 above it: 1000 - 20 - 12 = 968. The last is
// 1200 high, more than the band's 582, so its start is aligned: 1000 + 400 - 102 = 1298.
test.each([
  ['stays where it is when all of it shows', [200, 400], 1000],
  ['comes out from behind the field for the next one', [500, 784], 1112],
  ['comes out from behind the header of the task', [82, 300], 968],
  ['begins below the header when it is longer than the window', [400, 1600], 1298],
])('a message %s', (_name, [top = 0, bottom = 0], scrollTop) => {
  document.body.innerHTML =
    '<main><header class="task-header"></header><p></p><form id="command-form"></form></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  scroller.scrollTop = 1000;
  place(document.querySelector('header'), 0, 90);
  place(document.querySelector('form'), 700, 780);
  scrollingIn(scroller).scrollConversationMessageIntoView(place(document.querySelector('p'), top, bottom));
  expect(scroller.scrollTop).toBe(scrollTop);
});

/** Gives what to call when the observed element has grown. */
function growth(): () => void {
  // Holds the callback of the observer constructed last, and does nothing before one exists or
  // after disconnect.
  let grow: () => void = () => undefined;
  class Observer {
    constructor(callback: () => void) {
      grow = callback;
    }
    observe() {}
    disconnect() {
      grow = () => undefined;
    }
  }
  vi.stubGlobal('ResizeObserver', Observer);
  onTestFinished(() => void vi.unstubAllGlobals());
  // Looks the callback up at each call, because the observer is constructed after this function
  // has returned.
  return () => grow();
}

// Both begin at 1000 and are then found at 900. With 900 as the lowest place, the shorter
// conversation explains the move, and the answer's end at 810 adds 10 + 12 = 22. With 1100, place
// 1000 could still be reached, so the person must have scrolled and the rising ends.
test.each([
  ['goes on rising when the conversation got shorter', 900, 900, 922],
  ['stays where the person has scrolled up to', 900, 1100, 900],
])('a growing answer %s', (_name, scrollTop, furthest, expected) => {
  const grow = growth();
  document.body.innerHTML = '<main><p></p><p></p></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  Object.defineProperties(scroller, {
    scrollHeight: { value: furthest + 800 },
    clientHeight: { value: 800 },
  });
  const [question = null, answer = null] = document.querySelectorAll('p');
  place(question, 500, 540);
  scroller.scrollTop = 1000;
  scrollingIn(scroller).raiseGrowingAnswer(place(answer, 560, 700));
  // The first call records 1000 as the expected place; it must come before scrollTop is changed,
  // or there would be nothing to compare with.
  grow();
  scroller.scrollTop = scrollTop;
  place(answer, 560, 810);
  grow();
  expect(scroller.scrollTop).toBe(expected);
});

test('an answer whose question is at the top grows on below, and takes along who scrolls to its end, but not while they select', () => {
  const grow = growth();
  document.body.innerHTML = '<main><p></p><p class="is-live-streaming"></p></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  let scrollHeight = 1000;
  Object.defineProperties(scroller, {
    scrollHeight: { get: () => scrollHeight },
    clientHeight: { value: 800 },
  });
  const growTo = (height: number) => {
    scrollHeight = height;
    grow();
    // The engine goes no further than to the end.
    scroller.scrollTop = Math.min(scroller.scrollTop, height - 800);
    return scroller.scrollTop;
  };
  const [question = null, answer = null] = document.querySelectorAll('p');
  // The question's top is already above the band's start at 12, so there is no room to rise and
  // the first growth ends the rising.
  place(question, 0, 40);
  scroller.scrollTop = 200;
  scrollingIn(scroller).raiseGrowingAnswer(place(answer, 60, 900));
  expect([growTo(1000), growTo(1400)]).toEqual([200, 200]);
  // 600 is the lowest place after the growth to 1400 (1400 - 800), so from here the view follows
  // the end.
  scroller.scrollTop = 600;
  expect([growTo(1500), growTo(1600)]).toEqual([700, 800]);
  // Imitates a pressed pointer. That growth is skipped entirely and the remembered end stays 800,
  // which is why following resumes at 1660.
  const held = vi.spyOn(scroller, 'matches').mockImplementation((selector) => selector === ':active');
  expect(growTo(1650)).toBe(800);
  held.mockRestore();
  expect(growTo(1660)).toBe(860);
  // Well above the last end of 860, so the reader is left alone.
  scroller.scrollTop = 500;
  expect([growTo(1700), growTo(1800)]).toEqual([500, 500]);
});

// The end at 840 is 40 below the band, plus 12 makes 52. At 750 the end is still in view; the
// answer's start is missing above, but that negative amount is cut to zero.
test.each([
  ['what is added below it comes into view', 840, 1052],
  ['something above it has gone', 750, 1000],
])('who reads the end of a long answer stays there when %s', (_name, end, scrollTop) => {
  document.body.innerHTML = '<main><p class="is-live-streaming"></p></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  const answer = place(document.querySelector('p'), -1000, 800);
  scroller.scrollTop = 1000;
  const returnToPlace = scrollingIn(scroller, answer).placeOfReader();
  place(answer, end - 1800, end);
  returnToPlace?.();
  expect(scroller.scrollTop).toBe(scrollTop);
});

test('at the end of a turn the approval that waits comes into view, not the message before it', () => {
  document.body.innerHTML = '<main><p></p><div id="task-inline-approval"><button></button></div></main>';
  const shown: Element[] = [];
  const approval = place(document.getElementById('task-inline-approval'), 700, 1100);
  approval.scrollIntoView = () => void shown.push(approval);
  const scroller = place(document.querySelector('main'), 0, 800);
  // The approval has a child, so settling returns before it looks at messages.
  scrollingIn(scroller).settleCompletedConversationViewport(false);
  expect(shown).toEqual([approval]);
});

test.each([
  ['that is taller than the window a short message stays', innerHeight, false, 'P'],
  ['that has room only without it an answer stays', innerHeight - 300, true, 'P'],
  ['that has room only without it no other message stays', innerHeight - 300, false, 'DIV'],
])('above an approval %s in view', (_name, height, isAnswer, expected) => {
  document.body.innerHTML =
    '<main><section id="messages"><p></p><p data-transient="true"></p></section><div id="task-inline-approval"><button></button></div></main>';
  const shown: string[] = [];
  const heights = { P: 60, DIV: height };
  // The keys serve as selectors too. 'P' finds the first paragraph, so the transient one records
  // nothing if it is scrolled to.
  for (const [name, offsetHeight] of Object.entries(heights)) {
    const element = document.querySelector<HTMLElement>(name)!;
    Object.defineProperty(element, 'offsetHeight', { value: offsetHeight });
    element.scrollIntoView = () => void shown.push(name);
    place(element, name === 'P' ? 0 : 100, 1000);
  }
  const scroller = place(document.querySelector('main'), 0, 800);
  scrollingIn(scroller).settleCompletedConversationViewport(true, isAnswer);
  expect(shown).toEqual([expected]);
});

// The form's missing part is 900 - 800 + 12 = 112. For 1800 it would be 1012, but the answer's
// start may rise by 600 - 12 = 588 at most.
test.each([
  ['comes into view', 900, 112],
  ['comes into view as far as the answer stays there', 1800, 588],
  ['moves nothing when it is there', 750, 0],
])('the form below an answer %s', (_name, end, scrollTop) => {
  document.body.innerHTML = '<main><p></p><div id="task-inline-jira-setup"><form></form></div></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  place(document.querySelector('form'), 710, end);
  const answer = place(document.querySelector('p'), 600, 700);
  scrollingIn(scroller, answer).settleCompletedConversationViewport(false);
  expect(scroller.scrollTop).toBe(scrollTop);
});

// The review is 300 high and fits the band of 388, so its end counts rather than its start: 500 -
// 400 + 12 = 112.
test('the answers to a review in the first message come into view, also in a small window', () => {
  document.body.innerHTML = '<main><article><section class="action-review"></section></article></main>';
  const scroller = place(document.querySelector('main'), 0, 400);
  place(document.querySelector('section'), 200, 500);
  scrollingIn(scroller, document.querySelector('article')).settleCompletedConversationViewport(false);
  expect(scroller.scrollTop).toBe(112);
});

test('a long answer is shown from its start, but not to who has read it to its end', () => {
  document.body.innerHTML = '<main><p></p></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  const answer = place(document.querySelector('p'), -1000, 700);
  scroller.scrollTop = 1012;
  const { settleCompletedConversationViewport } = scrollingIn(scroller, answer);
  // The third argument says the answer was read, which returns before any scrolling. Without it,
  // the 1700 pixel answer is aligned by its start: 1012 - 1000 - 12 = 0.
  settleCompletedConversationViewport(true, false, true);
  expect(scroller.scrollTop).toBe(1012);
  settleCompletedConversationViewport(true);
  expect(scroller.scrollTop).toBe(0);
});

test('a message further down is one until the person has come to it', () => {
  document.body.innerHTML = '<main><p></p></main>';
  const scroller = place(document.querySelector('main'), 0, 800);
  const message = place(document.querySelector('p'), 900, 940);
  const reached = vi.fn();
  const { isFurtherDown } = scrollingIn(scroller);
  expect(isFurtherDown(message, reached)).toBe(true);
  scroller.dispatchEvent(new Event('scroll'));
  expect(reached).not.toHaveBeenCalled();

  // Above the view also counts as reached. The second scroll event shows that the listener was
  // removed after the first report.
  place(message, -200, -160);
  scroller.dispatchEvent(new Event('scroll'));
  scroller.dispatchEvent(new Event('scroll'));
  expect(reached).toHaveBeenCalledOnce();
  expect(isFurtherDown(message, reached)).toBe(false);
});
