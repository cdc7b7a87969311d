import { afterEach, expect, onTestFinished, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { createTypingPlace } from './typing-place.ts';

afterEach(() => vi.unstubAllGlobals());

/** A page with the field, and the host that outlives it. `quit` is an ordinary end of the application. */
function open() {
  document.body.innerHTML = '<textarea id="ask"></textarea>';
  onTestFinished(() => document.body.replaceChildren());
  const field = document.querySelector('textarea')!;
  let [lasting, passing] = [{}, {}];
  vi.stubGlobal('orvanBrowser', {
    readUnsentFields: async () => ({ fields: { ...lasting, ...passing } }),
    async keepUnsentFields(_: string, fields: object, secret: object) {
      [lasting, passing] = [fields, secret];
    },
  });
  const expectFieldBeside = vi.fn();
  const show = (isInternal = false) =>
    createTypingPlace(
      {
        document: { isInternal },
        stores: { browser: { snapshot: () => ({ activeBrowserViewId: 'shop' }) } },
        keyboard: { expectFieldBeside },
        lifetime: {
          listen: (target: EventTarget, type: string, hear: () => void) =>
            target.addEventListener(type, hear),
        },
      } as unknown as PageParts,
      field,
    );
  function quit(): void {
    passing = {};
  }
  return { field, show, expectFieldBeside, quit };
}

test.each([
  { end: 'in the field', leave: () => {}, next: 'shop', isKept: true },
  { end: 'in the page', leave: (field: HTMLElement) => field.blur(), next: 'shop', isKept: false },
  { end: 'in a window that was closed before', leave: () => {}, next: 'of another window', isKept: false },
])('after a quit $end the next start gives the keyboard to the field: $isKept', async (given) => {
  const { field, show, expectFieldBeside, quit } = open();
  show();
  field.focus();
  given.leave(field);
  quit();
  await show().keepFromPage(given.next);
  expect(expectFieldBeside).toHaveBeenCalledTimes(given.isKept ? 1 : 0);
});

test('a document in a tab does not speak for the field of its window', async () => {
  const { field, show, expectFieldBeside } = open();
  show(true);
  field.focus();
  await show().keepFromPage('shop');
  expect(expectFieldBeside).not.toHaveBeenCalled();
});
