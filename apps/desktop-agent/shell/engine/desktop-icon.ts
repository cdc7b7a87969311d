import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { userFolder } from '../system/user-folder.ts';

/** How engines call the icons of what they have installed: "chrome-gnkobgcm…-Default.desktop" */
const ICON_NAME = /^\w+-[a-p]{32}-.+\.desktop$/;

/**
 * Takes away the icon that the engine has put on the person's desktop when the application was installed in it. It opens
 * the bare engine, which then keeps the application from starting.
 */
export async function removeDesktopIcon(engineFolder: string): Promise<void> {
  if (process.platform !== 'linux') return;
  const desktop = await userFolder('DESKTOP', 'Desktop');
  const names = await readdir(desktop).catch(() => []);
  for (const name of names.filter((one) => ICON_NAME.test(one))) {
    const icon = join(desktop, name);
    const text = await readFile(icon, 'utf8').catch(() => '');
    if (text.includes(`--user-data-dir=${engineFolder}`)) await rm(icon, { force: true });
  }
}
