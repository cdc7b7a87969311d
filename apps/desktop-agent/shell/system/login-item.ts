import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { Done, LoginItem, LoginItemState, Outcome } from '../types/index.ts';
import { desktopEntry, desktopEntryName } from './desktop-entry.ts';

/** Starts the application at login on a Linux desktop, which starts what lies in this folder. */
export function createLoginItem(
  name: string,
  folder = join(process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'autostart'),
): LoginItem {
  const path = join(folder, desktopEntryName(name));

  async function read(): Promise<Outcome<LoginItemState>> {
    const entry = await readFile(path, 'utf8').catch(() => undefined);
    const switchedOff = /^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(entry ?? '');
    const [, program = process.execPath] = /^TryExec=(.+)$/m.exec(entry ?? '') ?? [];
    // The copy that was to open has been removed, or replaced by this one in another place.
    if (!switchedOff && !existsSync(program)) {
      const renewed = await set(true);
      if (!renewed.ok) return renewed;
    }
    const registered = entry !== undefined;
    return { ok: true, value: { registered, enabled: registered && !switchedOff, needsApproval: false } };
  }

  async function set(enabled: boolean): Promise<Done> {
    try {
      if (enabled) {
        await mkdir(dirname(path), { recursive: true });
        await writeFile(path, desktopEntry(name, { Icon: basename(path, '.desktop') }));
      } else await rm(path, { force: true });
      return { ok: true };
    } catch (error) {
      return { ok: false, code: 'failed', message: error instanceof Error ? error.message : String(error) };
    }
  }

  return Object.freeze({ read, set });
}
