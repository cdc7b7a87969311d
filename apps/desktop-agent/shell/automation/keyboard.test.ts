import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';

import { shellError } from '../engine/errors.ts';
import type { PageSessions } from '../internals.ts';
import type { PageView, Views } from '../types/index.ts';
import { createKeyboard } from './keyboard.ts';

const gone = () => shellError('gone', 'The page has been closed.');

/** The keyboard of a window in which the person has another page than automation's `view`. */
function shareWindow(
  catchStrayKeys: PageSessions['catchStrayKeys'],
  isBehindPanel: PageSessions['isBehindPanel'] = () => false,
) {
  const window = {};
  // Being focused in the same `window` object makes this view the owner that the keyboard is
  // borrowed from. With no frames, no page is asked for a caret or an open list.
  const persons = { window, state: { focused: true }, frames: [] } as unknown as PageView;
  const focus = vi.fn(async () => {});
  const view = { window, state: { focused: false }, frames: [], focus } as unknown as PageView;
  const keyboard = createKeyboard({ all: [persons, view] } as unknown as Views, {
    awaitKey: async () => {},
    // Without an heir the loan goes through `catchStrayKeys`, not the path for a window that the
    // person has left.
    heir: async () => undefined,
    isBehindPanel,
    leaveKeyboardTo: async () => {},
    leftView: async () => undefined,
    untilTyped: async () => {},
    takeKeyboard: focus,
    catchStrayKeys,
  });
  return { keyboard, view, focus };
}

test.for([
  ['is closed in that moment', async () => Promise.reject(gone())],
  [
    'has just been closed',
    () => {
      // Thrown before any promise exists; `takeFrom` is async and turns this into a rejection, so
      // both cases end in the same catch.
      throw gone();
    },
  ],
] as const)(
  'a key reaches its page also when the tab that has the keyboard %s',
  async ([, catchStrayKeys]) => {
    const { keyboard, view, focus } = shareWindow(catchStrayKeys);
    expect(await keyboard.lend(view, async () => 'pressed', 'a')).toBe('pressed');
    expect(focus).toHaveBeenCalledOnce();
  },
);

test('a key that came before the keyboard had reached its page is pressed once more', async () => {
  const heard = ['frame page', 'frame page', 'page'];
  const giveBack = vi.fn(async () => false);
  const press = vi.fn(async () => heard.shift());
  // Judges the latest press only, which has settled by the time the keyboard asks. Two misses and
  // one hit make three presses, all within one loan that is given back once.
  const hasMissed = async () => press.mock.settledResults.at(-1)?.value !== 'page';
  const { keyboard, view } = shareWindow(async () => ({ hasMissed, giveBack }));
  expect(await keyboard.lend(view, press, 'a')).toBe('page');
  expect([press.mock.calls.length, giveBack.mock.calls.length]).toEqual([3, 1]);
});

test('a key waits until the dialog that the person has open is closed', async () => {
  // Two looks find the dialog open, 50 ms apart, and the third lets the key through. The work
  // returns the latest answer, so `false` proves that it ran after the closing.
  const isOpen = vi
    .fn(() => false)
    .mockReturnValueOnce(true)
    .mockReturnValueOnce(true);
  const { keyboard, view } = shareWindow(async () => Promise.reject(gone()), isOpen);
  expect(await keyboard.lend(view, async () => isOpen.mock.results.at(-1)?.value, 'a')).toBe(false);
});

test('a pressed button is let go before the keyboard goes back, and all else comes after that', async () => {
  const done: string[] = [];
  const giveBack = async () => {
    // Long enough for the release to overtake the return: a press without a key lets `inOrder` go
    // on as soon as it is sent, while the next `lend` waits for the whole loan to end.
    await sleep(20);
    return done.push('keyboard back') > 0;
  };
  const { keyboard, view } = shareWindow(async () => ({ hasMissed: async () => false, giveBack }));
  const note = (what: string) => async () => void done.push(what);
  await Promise.all([
    keyboard.lend(view, note('press')),
    keyboard.inOrder(note('release')),
    keyboard.lend(view, note('second press')),
    keyboard.inOrder(note('second release')),
  ]);
  expect(done).toEqual([
    'press',
    'release',
    'keyboard back',
    'second press',
    'second release',
    'keyboard back',
  ]);
});

test("a key that waits long in a window that the person has left doesn't make automation's view theirs", async () => {
  const window = {};
  let holder: PageView;
  const leaveKeyboardTo = vi.fn((view: PageView) => view.focus());
  function createView(): PageView {
    const view = { window, state: {}, frames: [], focus } as unknown as PageView;
    return view;

    async function focus(): Promise<void> {
      holder = view;
    }
  }
  const [persons, view] = [createView(), createView()];
  await persons.focus();
  const keyboard = createKeyboard({ all: [persons, view] } as unknown as Views, {
    awaitKey: async () => {},
    heir: async () => holder,
    isBehindPanel: () => false,
    leaveKeyboardTo,
    leftView: async () => undefined,
    untilTyped: async () => {},
    takeKeyboard: (view) => view.focus(),
    catchStrayKeys: async () => Promise.reject(new Error('Nobody types here.')),
  });
  await keyboard.lend(view, async () => {});
  // Outlasts the 300 ms idle timer, which therefore fires while the second loan is already queued.
  // By then `heir` answers with automation's view, so the person's page is known only from the
  // remembered loan, which must survive until the timer's own turn. Each loan's timer then hands
  // the keyboard to `persons`.
  void keyboard.inOrder(() => sleep(400));
  await keyboard.lend(view, async () => {});
  await expect.poll(() => leaveKeyboardTo.mock.calls).toEqual([[persons], [persons]]);
});
