import { expect, test } from 'vitest';
import { createMessageScrolling } from './message-scrolling.ts';

function place(element: Element | null, top: number, bottom: number): Element {
  if (!element) throw new Error('There is no such element.');
  element.getBoundingClientRect = () => ({ top, bottom, height: bottom - top }) as DOMRect;
  return element;
}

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
  const { scrollConversationMessageIntoView } = createMessageScrolling({
    conversation: { revealMessage: () => undefined, lastMessageElement: () => null },
    taskViewportScroller: () => scroller,
    resetViewportPosition: () => undefined,
    taskOwnsBrowserDocument: () => false,
  });
  scrollConversationMessageIntoView(place(document.querySelector('p'), top, bottom));
  expect(scroller.scrollTop).toBe(scrollTop);
});
