import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { LiveView } from './live-view.ts';
import { untilShortcutIsHeard } from './typing-ahead.ts';
import { noteClick, noteKey } from './writing.ts';

test('a page gives way to the next document once the shortcut that was begun there is complete', async () => {
  const window = {};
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
  const isHeard = () => Promise.race([untilShortcutIsHeard(live).then(() => true), sleep(50, false)]);

  expect(await isHeard()).toBe(true);
  press('Control', true);
  press('Shift', true);
  expect(await isHeard()).toBe(false);
  press('t', true);
  expect(await isHeard()).toBe(true);
  press('Control', true);
  noteClick(live.own.window);
  expect(await isHeard()).toBe(true);
});
