import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '#shared/coded-error.ts';
import { FRAME_PAGE_URL } from './installation.ts';
import { ENGINE_FOLDER } from './launch.ts';

interface Preferences {
  profile?: { content_settings?: { exceptions?: Record<string, Record<string, unknown>> } };
}

const ALLOWED = 1;

/**
 * Without this the engine refuses to lock the pointer for any page in a window, whatever the host has answered: the
 * frame page around them must be allowed to, and this is the one permission that only the profile's own file gives.
 * The engine must not be running.
 */
export async function allowPointerLock(folder: string): Promise<void> {
  const file = join(folder, ENGINE_FOLDER, 'Default', 'Preferences');
  const text = await readFile(file, 'utf8').catch((error) => {
    if (errorCode(error) === 'ENOENT') return '{}';
    throw error;
  });
  const { profile, ...others }: Preferences = JSON.parse(text);
  const settings = profile?.content_settings;
  const locks = settings?.exceptions?.pointer_lock;
  const pattern = `${FRAME_PAGE_URL},*`;
  if (locks?.[pattern]) return;
  const exceptions = { ...settings?.exceptions, pointer_lock: { ...locks, [pattern]: { setting: ALLOWED } } };
  const changed = { ...others, profile: { ...profile, content_settings: { ...settings, exceptions } } };
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(`${file}.new`, JSON.stringify(changed), { mode: 0o600, flush: true });
  await rename(`${file}.new`, file);
}
