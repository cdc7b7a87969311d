import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { reportDamage } from '#common/storage/damage-reports.ts';
import { createDamageNotices } from './damage-notices.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

test('damage is told once, when there is a window', () => {
  let hasWindow = false;
  const shown: string[] = [];
  const tell = createDamageNotices((notice) => hasWindow && shown.push(notice) > 0);
  const lastShown = () => shown.splice(0).map((notice) => /read (.*), because/.exec(notice)?.[1]);

  reportDamage('settings');
  reportDamage('credentials');
  hasWindow = true;
  tell();
  tell();
  expect(lastShown()).toEqual(['your settings and your saved sign-ins']);

  reportDamage('tasks');
  expect(lastShown()).toEqual(['part of your task history']);
  expect(console.warn).toHaveBeenLastCalledWith(expect.stringContaining('read part of your task history,'));
});
