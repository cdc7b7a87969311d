import { expect, test, vi } from 'vitest';
import type { WindowStateMessage } from '#shared/windows/contract.ts';
import type { PageParts } from '../page-parts.ts';
import { createSoleListener } from './sole-listener.ts';

test('who comes to another window is no longer heard in the one before, and nobody else falls silent', async () => {
  const ends: (() => void)[] = [];
  function open(isInternal = false) {
    let tell: (state: WindowStateMessage) => void = () => {};
    const onWindowState = (listener: typeof tell) => {
      tell = listener;
    };
    vi.stubGlobal('window', { orvanBrowser: { onWindowState } });
    const lifetime = { add: (end: () => void) => void ends.push(end) };
    const listener = createSoleListener({ document: { isInternal }, lifetime } as unknown as PageParts);
    const fallSilent = vi.fn();
    listener.onOther(fallSilent);
    const focus = (focused: boolean) => tell({ focused, fullScreen: false, shellFocused: focused });
    return { listener, focus, times: () => fallSilent.mock.calls.length };
  }
  const [first, second, document] = [open(), open(), open(true)];
  const times = () => [first, second, document].map((page) => page.times());
  second.focus(true);
  second.focus(true);
  await expect.poll(times).toEqual([1, 0, 0]);
  first.listener.listens();
  await expect.poll(times).toEqual([1, 1, 1]);
  for (const end of ends) end();
  vi.unstubAllGlobals();
});
