import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

/**
 * A folder that every desktop has for the person, such as `DESKTOP`, whose usual name is "Desktop". On Linux it may have
 * another name or place, which the desktop's settings tell; the home folder itself is how they say that there is none.
 */
export async function userFolder(
  key: 'DESKTOP' | 'DOWNLOAD',
  usualName: string,
  {
    home = homedir(),
    platform = process.platform,
    settingsFolder = process.env.XDG_CONFIG_HOME || join(home, '.config'),
  } = {},
): Promise<string> {
  const usual = join(home, usualName);
  if (platform !== 'linux') return usual;
  const settings = await readFile(join(settingsFolder, 'user-dirs.dirs'), 'utf8').catch(() => '');
  const entry = new RegExp(`^XDG_${key}_DIR="(.+?)/?"$`, 'm').exec(settings)?.[1];
  const named = entry?.replace(/^\$HOME/, () => home) ?? '';
  return isAbsolute(named) ? named : usual;
}
