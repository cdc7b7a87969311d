import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { prepareProfile } from './profile-preferences.ts';

test('a window that was zoomed as a whole has its size again at the next start, and the profile keeps the rest', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-profile-'));
  try {
    const file = join(folder, 'engine/Default/Preferences');
    await mkdir(join(file, '..'), { recursive: true });
    const zoomed = { per_host_zoom_levels: { x: { window: { zoom_level: 2 } } }, other: 1 };
    await writeFile(file, JSON.stringify({ partition: zoomed, profile: { name: 'Ada' } }));
    await prepareProfile(folder);
    const { partition, profile, translate } = JSON.parse(await readFile(file, 'utf8'));
    expect(partition).toEqual({ other: 1 });
    // Its bar would hang over the window's title and tabs.
    expect(translate).toEqual({ enabled: false });
    expect(profile).toMatchObject({ name: 'Ada', content_settings: { exceptions: { pointer_lock: {} } } });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
