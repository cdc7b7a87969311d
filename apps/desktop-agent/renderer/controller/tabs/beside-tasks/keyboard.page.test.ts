/*
 * Runs createKeyboard() on a small document with a stubbed host, and checks which field a tab
 * returns to and when the web page gets the keyboard. open() builds the fields and hands out ways
 * to type and to act as the host. Each test goes through the real listeners on window and
 * document, so the order of its events matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { createKeyboard } from './keyboard.ts';

/** A web page with the address box, Ask's field and another one beside it. */
function open() {
  // The order of the fields is that of the destructuring below. Only the first textarea lies in a
  // .composer, which makes it the field that is noted beside a page.
  document.body.innerHTML = '<input><div class="composer"><textarea></textarea></div><textarea></textarea>';
  onTestFinished(() => document.body.replaceChildren());
  onTestFinished(() => void vi.unstubAllGlobals());
  const [box, ask, other] = document.querySelectorAll<HTMLElement>('input, textarea');
  // An address box counts as half typed only while its tab has an entry here.
  const typedAddresses = new Map([['shop', 'shop.exam']]);
  const pageTookKeyboard = vi.fn();
  let followWindow = (_: object) => {};
  const focusPage = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('orvanBrowser', {
    focusPage,
    onWindowState(listener: typeof followWindow) {
      followWindow = listener;
    },
  });
  // With isClaimed() false and the committed mode 'native', showsWebPage() is true; without that
  // goToPage() would do nothing.
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ isClaimed: () => false, pageTookKeyboard }) });
  const keyboard = createKeyboard({
    stores: {
      browser: {
        // Depth 0 means that no tab is being activated. Otherwise going to the page wouldn't clear
        // the noted field.
        snapshot: () => ({ activeBrowserViewId: 'shop', browserTabActivationDepth: 0 }),
        resources: { typedAddresses },
      },
      view: { browserAddress: box },
    },
    browserSurface: { committed: { mode: 'native' } },
    forgetMessageField() {},
    lifetime: {
      listen: (target: EventTarget, type: string, hear: () => void, options: object) =>
        target.addEventListener(type, hear, options),
    },
  } as unknown as PageParts);
  const press = (field: HTMLElement | undefined, how: KeyboardEventInit) =>
    field?.dispatchEvent(new KeyboardEvent('keydown', { ...how, bubbles: true }));
  // The window is in front but this document lacks the keyboard, which createKeyboard() takes as a
  // move to the web page.
  const goToPage = () => followWindow({ focused: true, shellFocused: false });
  return { box, ask, other, focusPage, keyboard, typedAddresses, press, goToPage, pageTookKeyboard };
}

test('a shortcut that was pressed in the page is no typing in the field that was used before it', () => {
  const { ask, keyboard, press, goToPage, pageTookKeyboard } = open();
  press(ask, { key: 'a' });
  expect(keyboard.fieldBeside('shop')).toBe(ask);
  expect(pageTookKeyboard).not.toHaveBeenCalled();
  goToPage();
  expect(pageTookKeyboard).toHaveBeenCalled();
  // With Ctrl held the field isn't noted again, so the null from goToPage() stays.
  press(ask, { key: 'l', ctrlKey: true });
  expect(keyboard.fieldBeside('shop')).toBeNull();
});

test.for([
  ['was opened', ({ typedAddresses }) => typedAddresses.delete('shop')],
  ['was left for the page', ({ goToPage }) => goToPage()],
  ['was left for another field', ({ other, press }) => press(other, { key: 'a' })],
] satisfies [string, (opened: ReturnType<typeof open>) => unknown][])(
  'a tab gives the keyboard back to a half address until that %s',
  ([, leave]) => {
    const opened = open();
    const { box, keyboard } = opened;
    if (box) keyboard.expectFieldBeside('shop', box);
    expect(keyboard.fieldBeside('shop')).toBe(box);
    leave(opened);
    expect(keyboard.isInAddress('shop')).toBe(false);
    // Going to the page leaves null, the other two ways give undefined; both mean that the box
    // isn't focused again.
    expect(keyboard.fieldBeside('shop')).not.toBe(box);
  },
);

test.for([
  ['goes with it', true],
  ['stays', false],
] as const)(
  'after a button that was pressed with a key and %s the page has the keyboard: %s',
  async ([, isGone]) => {
    const { focusPage } = open();
    document.body.insertAdjacentHTML(
      'beforeend',
      '<div class="ui-popover"><button>Don’t allow</button></div>',
    );
    const button = document.querySelector('button');
    if (button) button.checkVisibility = () => true;
    button?.focus();
    // A click from script has detail 0, by which the handler knows a press with a key.
    button?.click();
    if (isGone) button?.remove();
    // The handler waits for nextFrame() twice before it decides, so the check has to come later
    // than that.
    for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame);
    expect(focusPage).toHaveBeenCalledTimes(isGone ? 1 : 0);
  },
);
