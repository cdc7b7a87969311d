import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { LaunchAtLoginStatus } from '#shared/installation/contract.ts';
import type { LoginItem } from '#shell/types/index.ts';

/** Whether the system opens the application when the person signs in. The system keeps the choice. */
export interface LaunchAtLogin {
  status(): Promise<LaunchAtLoginStatus>;
  /** Fails only when it isn't given a boolean. */
  setEnabled(enabled: unknown): Promise<LaunchAtLoginStatus>;
  /** Turns it on at the first launch ever, where applications usually do so. Later launches change nothing. */
  initialize(): Promise<LaunchAtLoginStatus>;
}

export function createLaunchAtLogin(options: {
  readonly loginItem: LoginItem;
  readonly platform: NodeJS.Platform;
  readonly packaged: boolean;
  readonly isWindowsStore: boolean;
  readonly userDataFolder: string;
}): LaunchAtLogin {
  const { loginItem, platform, packaged, isWindowsStore, userDataFolder } = options;
  const isAvailable = packaged && !isWindowsStore;
  /** On a Linux desktop nothing starts by itself before the person has asked for it. */
  const isOnByDefault = platform === 'darwin' || platform === 'win32';

  async function status(): Promise<LaunchAtLoginStatus> {
    if (!isAvailable) {
      const message = isWindowsStore
        ? 'Launch at login is unavailable in this installation.'
        : 'Available in the installed desktop app.';
      return { available: false, enabled: false, registered: false, pending: false, message };
    }
    const state = await loginItem.read();
    if (!state.ok) {
      const message = 'Could not check launch at login. Try again.';
      return { available: true, enabled: false, registered: false, pending: false, error: true, message };
    }
    const { registered, enabled, needsApproval: pending } = state.value;
    const message = pending
      ? `Allow ${BRAND_NAME} in System Settings → General → Login Items, then try again.`
      : '';
    return { available: true, enabled: enabled && !pending, registered, pending, message };
  }

  async function setEnabled(enabled: unknown): Promise<LaunchAtLoginStatus> {
    if (typeof enabled !== 'boolean') throw new TypeError('Launch at login requires a boolean.');
    if (!isAvailable) return { ...(await status()), ok: false };
    // The mark comes first: whatever happens now, no later launch turns on what the person did not want.
    const isDone = (await markDecided()) !== 'failed' && (await loginItem.set(enabled)).ok;
    const now = await status();
    if (!isDone) {
      const message = 'Could not change launch at login. Check your system settings and try again.';
      return { ...now, ok: false, message };
    }
    const hasChanged = now.enabled === enabled;
    const refused = 'Your system did not apply this change. Check your system settings and try again.';
    return { ...now, ok: !now.error && hasChanged, message: now.message || (hasChanged ? '' : refused) };
  }

  async function initialize(): Promise<LaunchAtLoginStatus> {
    const now = await status();
    if (!isOnByDefault || !now.available || now.error) return now;
    const mark = await markDecided();
    if (mark === 'failed') {
      const message = 'Could not save launch at login setup. Try again in App preferences.';
      return { ...now, error: true, message };
    }
    // What the system or the person has decided already stands.
    if (mark === 'there' || now.registered || now.pending) return now;
    return setEnabled(true);
  }

  async function markDecided(): Promise<'made' | 'there' | 'failed'> {
    try {
      await mkdir(userDataFolder, { recursive: true, mode: 0o700 });
      await writeFile(join(userDataFolder, 'launch-at-login.initialized'), '1\n', {
        flag: 'wx',
        mode: 0o600,
      });
      return 'made';
    } catch (error) {
      return error instanceof Error && 'code' in error && error.code === 'EEXIST' ? 'there' : 'failed';
    }
  }

  return Object.freeze({ status, setEnabled, initialize });
}
