import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorCode } from '#shared/coded-error.ts';
import { FRAME_PAGE_URL } from './installation.ts';
import { ENGINE_FOLDER } from './launch.ts';

interface Preferences {
  partition?: { per_host_zoom_levels?: object };
  translate?: object;
  profile?: { content_settings?: { exceptions?: Record<string, Record<string, unknown>> } };
}

const ALLOWED = 1;
const NO_TRANSLATION = { enabled: false };

/**
 * Writes what only the profile's own file can say. The engine must not be running.
 *
 * Without its permission there the engine refuses to lock the pointer for any page in a window, whatever the
 * host has answered: the frame page around them must be allowed to. And where a wheel has once zoomed that
 * page, with all that is in it, nothing else brings it back to its size; websites have a zoom of their own,
 * which the host keeps. In another language than ours the engine would offer to translate that page, in a bar
 * over the title and the tabs.
 */
export async function prepareProfile(folder: string): Promise<void> {
  const file = join(folder, ENGINE_FOLDER, 'Default', 'Preferences');
  const text = await readFile(file, 'utf8').catch((error) => {
    if (errorCode(error) === 'ENOENT') return '{}';
    throw error;
  });
  const { profile, partition, translate, ...others }: Preferences = JSON.parse(text);
  const settings = profile?.content_settings;
  const locks = settings?.exceptions?.pointer_lock;
  const pattern = `${FRAME_PAGE_URL},*`;
  const { per_host_zoom_levels: zooms, ...otherPartition } = partition ?? {};
  if (locks?.[pattern] && !zooms && isDeepStrictEqual(translate, NO_TRANSLATION)) return;
  const exceptions = { ...settings?.exceptions, pointer_lock: { ...locks, [pattern]: { setting: ALLOWED } } };
  const changed = {
    ...others,
    partition: otherPartition,
    translate: NO_TRANSLATION,
    profile: { ...profile, content_settings: { ...settings, exceptions } },
  };
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(`${file}.new`, JSON.stringify(changed), { mode: 0o600, flush: true });
  await rename(`${file}.new`, file);
}
