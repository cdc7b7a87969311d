// Plain JavaScript, because preparing a fresh checkout asks before there is anything to run TypeScript with.
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

export const BROWSER_SETTING = 'ORVAN_BROWSER';

const LINUX_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
];

const MAC_PROGRAMS = [
  'Chromium.app/Contents/MacOS/Chromium',
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];

const WINDOWS_PROGRAMS = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/**
 * The browser whose engine draws the application: the one named in the setting, else the first one installed.
 *
 * @param {Record<string, string | undefined>} [env]
 * @param {NodeJS.Platform} [platform]
 * @returns {string | undefined} the program's path; undefined where there is none
 */
export function findBrowser(env = process.env, platform = process.platform) {
  const named = env[BROWSER_SETTING]?.trim();
  if (named) return isProgram(named) ? named : undefined;
  return candidates(env, platform).find(isProgram);
}

/**
 * What to tell a person who has none.
 *
 * @param {Record<string, string | undefined>} [env]
 */
export function missingBrowserMessage(env = process.env) {
  const named = env[BROWSER_SETTING]?.trim();
  if (named) return `${BROWSER_SETTING} names ${named}, which is not a program that can be run.`;
  return `Orvanta needs Chromium, Google Chrome or Microsoft Edge. Install one of them, or name its program in ${BROWSER_SETTING}.`;
}

/**
 * @param {Record<string, string | undefined>} env
 * @param {NodeJS.Platform} platform
 */
function candidates(env, platform) {
  if (platform === 'darwin') return underEach(['/Applications', `${env.HOME}/Applications`], MAC_PROGRAMS);
  if (platform === 'win32')
    return underEach([env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']], WINDOWS_PROGRAMS);
  return underEach((env.PATH ?? '').split(delimiter), LINUX_NAMES);
}

/**
 * @param {(string | undefined)[]} folders
 * @param {string[]} programs
 */
function underEach(folders, programs) {
  const known = folders.filter((folder) => folder !== undefined && folder !== '');
  return programs.flatMap((program) => known.map((folder) => join(/** @type {string} */ (folder), program)));
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
