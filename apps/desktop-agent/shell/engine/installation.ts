import type { EngineSession } from './connection.ts';
import { removeDesktopIcon } from './desktop-icon.ts';

/** Names the application inside the engine for ever: partitions hang on it. */
const FIXED_KEY = 'orvanta-desktop-frame-page-00001';

/** The engine's own prefix for a key that a developer chose. */
const DEVELOPER_KEY = [0, 0, 2];

/** Address of the frame page; also the id under which the application is installed. */
export const FRAME_PAGE_URL = `isolated-app://${base32([...Buffer.from(FIXED_KEY), ...DEVELOPER_KEY])}/`;

/** The host name of the frame page's server, whatever port that has today. */
export const INSTALL_HOST = 'shell.localhost';

const OWN_PERMISSIONS = [
  'window-management',
  'clipboard-read',
  'clipboard-write',
  'notifications',
  'geolocation',
  'camera',
  'microphone',
  'idle-detection',
];

/** Makes the application known to the engine's profile. Quick when it is, about a second the first time. */
export async function ensureInstalled(browser: EngineSession, engineFolder: string): Promise<void> {
  const origin = FRAME_PAGE_URL.slice(0, -1);
  await Promise.all([
    ...OWN_PERMISSIONS.map((name) =>
      browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin }),
    ),
    installOnce(browser, engineFolder),
  ]);
}

async function installOnce(browser: EngineSession, engineFolder: string): Promise<void> {
  if (await isInstalled(browser)) return;
  await browser.send('PWA.install', {
    manifestId: FRAME_PAGE_URL,
    installUrlOrBundleUrl: `http://${INSTALL_HOST}/`,
  });
  await removeDesktopIcon(engineFolder);
}

/**
 * Whether the engine has the application installed. Asking also waits for the engine to have read its list of
 * applications.
 */
function isInstalled(browser: EngineSession): Promise<boolean> {
  return browser.send('PWA.getOsAppState', { manifestId: FRAME_PAGE_URL }).then(
    () => true,
    () => false,
  );
}

function base32(bytes: readonly number[]): string {
  const bits = bytes.map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const digits = bits.match(/.{1,5}/g) ?? [];
  return digits
    .map((digit) => 'abcdefghijklmnopqrstuvwxyz234567'[Number.parseInt(digit.padEnd(5, '0'), 2)])
    .join('');
}
