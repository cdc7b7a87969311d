/*
 * Checks that keys typed while the keyboard moves between views reach the right view in the order
 * they were pressed. Plain objects stand in for the views, and what their sessions are sent is
 * collected in a string or list, leaving out key releases. The typing under way is stored per
 * `own` object, so views that share a window share one `own`, and separate tests never do. Where
 * the count of kept keys matters, the page programs really run in a `node:vm` context, and stray
 * keys are reported back through `hearTypedAhead`.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { createContext, runInContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import type { ReportedKey } from '../pages/keys.in-page.ts';
import { keepKeysProgram } from '../pages/page-program.ts';
import type { Frame } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { beginLoan, claimKeyboard } from './loans.ts';
import {
  beginTypingAhead,
  followPress,
  hearTypedAhead,
  receiveTyping,
  returnCaught,
  untilShortcutIsHeard,
  untilTyped,
} from './typing-ahead.ts';
import { noteClick, noteKey } from './writing.ts';

test('a page gives way to the next document once the shortcut that was begun there is complete', async () => {
  const window = {};
  // Both the focus and the zero `pretenders` are needed: without either, `untilShortcutIsHeard`
  // returns at once, and a half-pressed shortcut would count as heard.
  const live = {
    own: { window },
    pretenders: 0,
    state: { current: { focused: true } },
  } as unknown as LiveView;
  const press = (key: string, control: boolean) =>
    noteKey(live.own.window, {
      type: 'keyDown',
      key,
      code: '',
      control,
      alt: false,
      shift: false,
      meta: false,
      isAutoRepeat: false,
      taken: false,
    });
  // The real wait lasts up to two seconds, so no answer within 50 ms means that it is still
  // waiting.
  const isHeard = () => Promise.race([untilShortcutIsHeard(live).then(() => true), sleep(50, false)]);

  expect(await isHeard()).toBe(true);
  press('Control', true);
  press('Shift', true);
  expect(await isHeard()).toBe(false);
  press('t', true);
  expect(await isHeard()).toBe(true);
  press('Control', true);
  // No letter follows this Control. The click alone must end the wait.
  noteClick(live.own.window);
  expect(await isHeard()).toBe(true);
});

test('a letter that an embedded document keeps and has yet to tell of comes before the next one', async () => {
  let written = '';
  /** A document that keeps keys, and tells of them before it answers the next question. */
  function openDocument() {
    // Each document gets a global object of its own, so the two count their kept keys separately,
    // just as `heard` counts by frame.
    const scope = createContext({ Date });
    const untold: string[] = [];
    const frame = {
      async evaluate(program: string) {
        const answer = runInContext(program, scope);
        // Numbers the untold keys as they were counted when kept. With two kept and only the
        // second untold, this gives 2 - 1 + 1 = 2.
        const first = runInContext('globalThis.keyboardLoan?.kept ?? 0', scope) - untold.length + 1;
        for (const [at, key] of untold.splice(0).entries()) hear(key, first + at);
        return answer;
      },
    } as unknown as Frame;
    const hear = (key: string, stray: number) => hearTypedAhead(live, { key, stray, frame }, 'view');
    function type(key: string): void {
      if (runInContext('globalThis.keyboardLoan && ++keyboardLoan.kept', scope)) untold.push(key);
      else written += key;
    }
    // Both documents keep keys from the start. Otherwise the first letter would be written
    // directly and nothing would be under way.
    runInContext(keepKeysProgram(10_000), scope);
    return { frame, type };
  }
  const [page, embedded] = [openDocument(), openDocument()];
  const state = { focused: true, visible: true };
  const session = {
    async send(_: string, { type, key }: { readonly type: string; readonly key: string }) {
      // Runs before `b` itself is written. If the embedded document had stopped keeping keys by
      // now, `c` would go straight into the text and the result would be `acb`.
      if (type !== 'keyUp' && key === 'b') embedded.type('c');
      if (type !== 'keyUp') written += key;
      else if (key === 'a') embedded.type('b');
    },
  };
  const live = {
    own: { link: { call: async () => {} }, window: {} },
    frames: { all: [page.frame, embedded.frame], main: page.frame },
    state: { current: state },
    view: { state },
    session,
  } as unknown as LiveView;

  page.type('a');
  // Any question makes the page tell of `a`. That starts the typing before the answer arrives, so
  // `untilTyped` cannot find it idle and return too early.
  await page.frame.evaluate('true');
  await untilTyped(live, 5_000);
  expect(written).toBe('abc');
});

test('what is typed after a press of the mouse that had to wait is for the tab that it chooses', async () => {
  const happened: string[] = [];
  const isChosen = Promise.withResolvers<void>();
  const own = { link: { call: async () => {} }, window: {} };
  function openView(name: string): LiveView {
    // A view that already has the focus counts as having the keyboard, so neither `on` nor
    // `takeKeyboard` is needed here.
    const state = { focused: true, visible: true };
    // `call` stays pending like a page that is still choosing a tab, which holds up whatever was
    // typed after the click.
    const main = { evaluate: async () => true, call: () => isChosen.promise };
    async function send(_: string, { type, key = '' }: { readonly type: string; readonly key?: string }) {
      if (type !== 'keyUp') happened.push(`${name}: ${key || type}`);
    }
    const parts = { own, frames: { all: [main], main }, state: { current: state }, view: { state } };
    return { ...parts, session: { send } } as unknown as LiveView;
  }
  const [page, letter] = [openView('page'), openView('letter')];
  // Only for the window's own page does a repeated click wait for that choice.
  Object.assign(own.window, { page: page.view });

  const field = Promise.withResolvers<void>();
  const received = receiveTyping(page, undefined, field.promise);
  // Without a `pressedAt` all three count as pressed at 0, and equal times stay in order of
  // arrival.
  for (const stroke of [{ key: 'a' }, { key: '', pressedIn: page }, { key: 'b' }])
    hearTypedAhead(page, stroke, 'view');
  field.resolve();
  await expect.poll(() => happened).toContain('page: mouseReleased');
  // Takes over while `b` still waits in the shared list. When the page's turn resumes below, it is
  // no longer the latest and stops without taking another key.
  await receiveTyping(letter);
  isChosen.resolve();
  await received;
  expect(happened).toEqual(['page: a', 'page: mousePressed', 'page: mouseReleased', 'letter: b']);
});

test('a field that was clicked while a slow page gets the keyboard keeps it, and has what is typed there in order', async () => {
  let written = '';
  const own = { link: { call: async () => {} }, window: {} };
  function openView(focused: boolean, evaluate: (program: string) => Promise<unknown>) {
    const state = { focused, visible: true };
    const main = { evaluate, call: async () => {} } as unknown as Frame;
    const view = { state, window: { state: { focused: false } }, on: () => () => {} };
    const parts = { own, frames: { all: [main], main }, pretenders: 0, state: { current: state }, view };
    const session = {
      async send(_: string, { type, key }: { readonly type: string; readonly key: string }) {
        if (type !== 'keyUp') written += key;
      },
    };
    return { ...parts, session, takeKeyboard: vi.fn(async () => {}) } as unknown as LiveView;
  }
  const scope = createContext({ Date });
  const field = openView(true, async (program) => runInContext(program, scope));
  const untyped = [...'ab'];
  const busy = openView(false, async () => {
    // The click comes during the first question to the slow page. It has to precede the letter,
    // because it makes the field keep keys: `a` then becomes stray 1, and `b`, typed at the next
    // question, stray 2.
    if (untyped.length === 2) followPress(field, Date.now(), false);
    const key = untyped.shift();
    const stray = key && runInContext('globalThis.keyboardLoan && ++keyboardLoan.kept', scope);
    const frame = field.frames.main;
    if (stray) hearTypedAhead(field, { key, stray, frame, pressedAt: Date.now() }, 'view');
    else written += key ?? '';
  });
  Object.assign(own.window, { page: field.view });

  await receiveTyping(busy);
  expect(written).toBe('ab');
  // The click is first in the list, so the keys are handed to the field before the slow page ever
  // asks for the keyboard.
  expect(busy.takeKeyboard).not.toBeCalled();
});

test('a letter reaches its own page before a key acts that was pressed after it and leads to another', async () => {
  const happened: string[] = [];
  const own = { link: { call: async () => {} }, window: {} };
  const main = { evaluate: async () => true } as unknown as Frame;
  async function send(_: string, { type, key }: { readonly type: string; readonly key: string }) {
    if (type !== 'keyUp') happened.push(key);
  }
  const state = { focused: true, visible: true };
  const parts = { own, frames: { all: [main], main }, state: { current: state }, view: { state } };
  const page = { ...parts, session: { send } } as unknown as LiveView;

  const received = receiveTyping(page);
  hearTypedAhead(page, { key: 'r', pressedAt: 1 }, 'frame-page');
  const leading = { key: 't', control: true, leadsAway: true, pressedAt: 2 } as ReportedKey;
  // `r` was pressed at 1 and still waits, so this key from 2 is queued behind it instead of acting
  // now.
  expect(beginTypingAhead(page, main, leading)).toBe(false);
  await received;
  expect(happened).toEqual(['r', 't']);
  // Nothing waits any more, so the same key may act at once.
  expect(beginTypingAhead(page, main, { ...leading, pressedAt: undefined })).toBe(true);
});

test('whoever goes on while their letters come back from automation finds no newer one before them', async () => {
  let written = '';
  const own = { link: { call: async () => {} }, window: {} };
  const state = { focused: true, visible: true };
  function openView(evaluate: Frame['evaluate']) {
    const main = { evaluate } as unknown as Frame;
    return { own, frames: { all: [main], main }, state: { current: state }, view: { state } };
  }
  const scope = createContext({ Date });
  const next = {
    ...openView(async (program) => runInContext(program, scope)),
    session: {
      async send(_: string, { type, key }: { readonly type: string; readonly key: string }) {
        if (type !== 'keyUp') written += key;
      },
    },
    async takeKeyboard() {
      const [frame] = next.frames.all;
      // Typed the moment the keyboard arrives. If this page had not been told to keep keys
      // beforehand, `b` would be written before the caught `a`.
      const stray = runInContext('globalThis.keyboardLoan && ++keyboardLoan.kept', scope);
      if (stray) hearTypedAhead(next, { key: 'b', stray, frame }, 'view');
      else written += 'b';
    },
  } as unknown as LiveView;
  // Being asked to keep keys makes `next` claim the keyboard. `returnCaught` then sees that the
  // owner has changed and asks `next` as well before going on.
  const left = openView(async () => void claimKeyboard(next)) as unknown as LiveView;

  const loan = beginLoan(openView(async () => true) as unknown as LiveView, left);
  await returnCaught(loan, [{ key: 'a' }]);
  expect(written).toBe('ab');
});

test('what the person typed while automation pressed something is theirs also behind a question that this has opened', async () => {
  const written: string[] = [];
  // The frame page says that a dialog has the keyboard.
  const own = { link: { call: async () => true }, window: { state: { focused: true } } };
  function openView(name: string): LiveView {
    // The focus never comes, so only the regular look for an open dialog can end the wait early.
    const state = { focused: false, visible: true };
    const main = { evaluate: async () => true, call: async () => {} } as unknown as Frame;
    async function send(_: string, { type, key }: { readonly type: string; readonly key: string }) {
      if (type !== 'keyUp') written.push(`${name}: ${key}`);
    }
    const view = { state, window: own.window, on: () => () => {} };
    const parts = { own, frames: { all: [main], main }, state: { current: state }, view, session: { send } };
    return { ...parts, takeKeyboard: async () => {} } as unknown as LiveView;
  }
  const loan = beginLoan(openView('shop'), openView('chat'));
  // The full wait for the keyboard would take ten seconds. The race gives up after five, with
  // nothing written if the dialog goes unnoticed.
  await Promise.race([returnCaught(loan, [{ key: 'a' }]), sleep(5_000)]);
  // Without the keyboard, the letter falls back to the source, which is the loan's owner and not
  // the view that automation was using.
  expect(written).toEqual(['chat: a']);
});
