import { expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { Notifications, ShownNotification } from '#shell/types/index.ts';
import { ORVAN_BUNDLE_ID } from './host-settings.ts';
import { configureNativeNotificationIdentity, showNativeNotification } from './native-notifications.ts';

test('a notification tells of its click, and one that cannot be shown of its failure', async () => {
  const events = createEmitter<{ clicked: undefined }>();
  const options = { title: 'Done', onClick: vi.fn(), onFailed: vi.fn() };
  const show = (show: Notifications['show']) => showNativeNotification(options, { supported: true, show });

  await show(async () => ({ ok: true, value: events as unknown as ShownNotification }));
  events.emit('clicked', undefined);
  expect(options.onClick).toHaveBeenCalledOnce();

  expect(await show(async () => ({ ok: false, code: 'denied', message: 'Refused.' }))).toBeNull();
  expect(await show(() => Promise.reject(new Error('Broken.')))).toBeNull();
  expect(options.onFailed.mock.calls).toEqual([[{ message: 'Refused.' }], [{ message: 'Broken.' }]]);
});

test.each([
  ['win32', false, [[ORVAN_BUNDLE_ID]]],
  ['win32', true, []],
  ['darwin', false, []],
] as const)('the identity on %s, from the store: %s', (platform, isWindowsStore, calls) => {
  const application = { setAppUserModelId: vi.fn() };
  configureNativeNotificationIdentity({ application, platform, appId: undefined, isWindowsStore });
  expect(application.setAppUserModelId.mock.calls).toEqual(calls);
});
