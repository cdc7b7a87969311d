import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { LoginItemState } from '#shell/types/index.ts';
import { createLaunchAtLogin } from './launch-at-login.ts';

const NOTHING: LoginItemState = { registered: false, enabled: false, needsApproval: false };
const FAILED = { ok: false, code: 'failed', message: 'The system says no.' } as const;

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-login-'));
});
afterEach(() => rm(folder, { recursive: true }));

/** A system with its login item, across launches. */
function createSystem(platform: NodeJS.Platform, state = NOTHING) {
  const system = { state, changes: [] as boolean[], fails: false, obeys: true };
  return Object.assign(system, {
    launch: (build: { packaged?: boolean; isWindowsStore?: boolean; userDataFolder?: string } = {}) =>
      createLaunchAtLogin({
        loginItem: {
          read: async () => (system.fails ? FAILED : { ok: true, value: system.state }),
          async set(enabled) {
            system.changes.push(enabled);
            if (system.fails) return FAILED;
            if (system.obeys) system.state = { ...NOTHING, registered: enabled, enabled };
            return { ok: true };
          },
        },
        platform,
        packaged: true,
        isWindowsStore: false,
        userDataFolder: folder,
        ...build,
      }),
  });
}

test.each(['darwin', 'win32'] as const)(
  'on %s the first launch turns it on, and no later one touches it',
  async (platform) => {
    const system = createSystem(platform);
    expect(await system.launch().initialize()).toMatchObject({ ok: true, enabled: true, message: '' });
    expect(await readFile(join(folder, 'launch-at-login.initialized'), 'utf8')).toBe('1\n');
    // The person turns it off in the system's settings.
    system.state = NOTHING;
    expect(await system.launch().initialize()).toMatchObject({ enabled: false });
    expect(system.changes).toEqual([true]);
  },
);

test('on Linux it waits until the person asks for it', async () => {
  const system = createSystem('linux');
  expect(await system.launch().initialize()).toMatchObject({ available: true, enabled: false });
  expect(system.changes).toEqual([]);
  expect(await system.launch().setEnabled(true)).toMatchObject({ ok: true, enabled: true });
});

test.each([
  ['waits for approval on macOS', 'darwin', { needsApproval: true, enabled: false }, { pending: true }],
  ['was switched off in Startup Apps', 'win32', { needsApproval: false, enabled: false }, { pending: false }],
] as const)('an item that %s stays as it is', async (_what, platform, state, status) => {
  const system = createSystem(platform, { registered: true, ...state });
  const answer = await system.launch().initialize();
  expect(answer).toMatchObject({ enabled: false, registered: true, ...status });
  expect(answer.message?.startsWith('Allow Orvanta in System Settings')).toBe(status.pending);
  expect(system.changes).toEqual([]);
});

test('a refusal is told, and not tried again by the next launch', async () => {
  const system = createSystem('darwin');
  system.obeys = false;
  const ignored = 'Your system did not apply this change. Check your system settings and try again.';
  expect(await system.launch().initialize()).toMatchObject({ ok: false, message: ignored });
  expect(await system.launch().initialize()).toMatchObject({ enabled: false, message: '' });
  system.fails = true;
  const failed = 'Could not change launch at login. Check your system settings and try again.';
  expect(await system.launch().setEnabled(true)).toMatchObject({ ok: false, message: failed });
  expect(await system.launch().status()).toMatchObject({ available: true, error: true });
  await expect(system.launch().setEnabled('yes')).rejects.toThrow('Launch at login requires a boolean.');
});

test('changes nothing where the choice cannot be kept, or is not ours', async () => {
  const system = createSystem('win32');
  const unwritable = system.launch({ userDataFolder: join(folder, 'launch-at-login.initialized', 'below') });
  await system.launch().setEnabled(false);
  expect(await unwritable.initialize()).toMatchObject({ error: true });
  for (const build of [{ packaged: false }, { isWindowsStore: true }]) {
    expect(await system.launch(build).initialize()).toMatchObject({ available: false });
    expect(await system.launch(build).setEnabled(true)).toMatchObject({ available: false, ok: false });
  }
  expect(system.changes).toEqual([false]);
});
