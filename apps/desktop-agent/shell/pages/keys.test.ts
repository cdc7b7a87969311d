import { expect, test, vi } from 'vitest';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { IsolatedEnd } from './isolated-end.in-page.ts';
import { againMark, PRESSED_AGAIN, type ReportedKey, watchKeys } from './keys.in-page.ts';

/** What the host hears of keys that were pressed so many milliseconds before a busy page got to them. */
function hearLate(presses: readonly (readonly [key: string, msAgo: number])[]): string[] {
  const closesTab = { key: 'w', control: true, take: 'before-page', leadsAway: true, repeats: true };
  vi.stubGlobal('window', { rules: [closesTab] });
  vi.stubGlobal('document', {});
  vi.stubGlobal('Element', class {});
  const heard: string[] = [];
  let down = (_: object) => {};
  const end: Partial<IsolatedEnd> = {
    listen(type: string, listener: unknown) {
      if (type === 'keydown') down = listener as typeof down;
    },
    send: (_, press) => void heard.push((press as ReportedKey).key),
  };
  const composed = { settle() {}, takes: () => false, released() {} };
  watchKeys(
    end as IsolatedEnd,
    'keys',
    'rules',
    'loan',
    PRESSED_AGAIN.inView,
    false,
    shortcutKey,
    () => composed,
    againMark,
    () => false,
  );
  const event = {
    isTrusted: true,
    type: 'keydown',
    location: 0,
    code: '',
    composedPath: () => [],
    preventDefault() {},
    stopImmediatePropagation() {},
  };
  const now = performance.now();
  for (const [key, msAgo] of presses)
    down({ ...event, key, ctrlKey: key === 'w', getModifierState: () => false, timeStamp: now - msAgo });
  vi.unstubAllGlobals();
  return heard;
}

test('who presses a key again because a busy page does nothing yet closes one tab, not three', () => {
  expect(
    hearLate([
      ['w', 4_000],
      ['Control', 3_100],
      ['w', 3_000],
      ['w', 2_000],
    ]),
  ).toEqual(['w', 'Control']);
  expect(
    hearLate([
      ['w', 4_000],
      ['w', 3_800],
      ['w', 3_600],
    ]),
  ).toEqual(['w']);
  // On a page that hears it soon, or after something else, it means the next tab, too.
  expect(
    hearLate([
      ['w', 200],
      ['w', 100],
    ]),
  ).toEqual(['w', 'w']);
  expect(
    hearLate([
      ['w', 4_000],
      ['a', 3_000],
      ['w', 2_000],
    ]),
  ).toEqual(['w', 'a', 'w']);
  expect(
    hearLate([
      ['w', 4_000],
      ['w', -1_000],
    ]),
  ).toEqual(['w', 'w']);
});
