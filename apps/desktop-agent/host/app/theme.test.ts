import { expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import { createTheme } from './theme.ts';

test.each([
  [null, { mode: 'system', resolved: 'dark' }, '#1c2222', 2],
  ['sepia', { mode: 'system', resolved: 'dark' }, '#1c2222', 2],
  [' Light ', { mode: 'light', resolved: 'light' }, '#f4f2ee', 1],
])('the stored mode %j, when the system turns dark', (stored, record, background, notices) => {
  const system = createEmitter<{ changed: { dark: boolean } }>();
  const appearance = { on: system.on, mode: 'system' as const, dark: false, setMode: vi.fn() };
  const window = { setBackground: vi.fn(async () => {}) };
  const announce = vi.fn();
  const theme = createTheme({
    appearance,
    storedMode: () => stored,
    ownPages: () => [],
    windows: () => [window],
    announce,
  });
  theme.applyStoredTheme();
  expect(appearance.setMode).toHaveBeenCalledWith(record.mode);

  appearance.dark = true;
  system.emit('changed', { dark: true });
  expect(announce).toHaveBeenCalledTimes(notices);
  expect(announce).toHaveBeenLastCalledWith(record);
  expect(window.setBackground).toHaveBeenLastCalledWith(background);
});
