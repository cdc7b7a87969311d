// Linux desktops keep which program opens what in lists of their own, by the names of desktop entries. Reading the
// lists is quick; changing them is left to the desktops' tool, which takes seconds.
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import {
  desktopEntry,
  desktopEntryName,
  isPlainWord,
  launchCommand,
  shellWord,
} from '#shell/system/desktop-entry.ts';
import { runProgram } from '#shell/system/run-program.ts';
import type { DefaultBrowserParts, WebProtocol } from './default-browser.ts';

const LIMIT_MS = 60_000;
const WEB_TYPES = [
  'text/html',
  ...['http', 'https', 'about', 'unknown'].map((scheme) => `x-scheme-handler/${scheme}`),
];
const TYPES = [...WEB_TYPES, 'x-scheme-handler/orvanta'];

/** How the types begin in each entry that the application has written. A package's has another one second. */
const OWN_MARK = `MimeType=${WEB_TYPES.join(';')};`;

export function createLinuxDefaultBrowser({
  applicationName,
  iconFile,
  env = process.env,
}: {
  readonly applicationName: string;
  readonly iconFile: string;
  readonly env?: NodeJS.ProcessEnv;
}): NonNullable<DefaultBrowserParts['linux']> & { readonly renewDefault: () => Promise<void> } {
  const packageEntry = desktopEntryName(applicationName);
  const places = placesOf(env);
  const [ownFolder = '', ...sharedFolders] = places.data.map((folder) => join(folder, 'applications'));
  // Under the package's name it would hide the package from the desktop's menu, for ever.
  const ownEntry = desktopEntryName(`${applicationName} unpacked`);
  /** Starts an application whose own path would need quotes, which not every opener of links understands. */
  const starter = join(ownFolder, `${ownEntry}.sh`);
  const needsStarter = isPlainWord(starter) && !launchCommand().every(isPlainWord);
  const entry = desktopEntry(
    applicationName,
    {
      Icon: iconFile,
      StartupWMClass: applicationName,
      Categories: 'Network;WebBrowser;',
      MimeType: `${TYPES.join(';')};`,
      ...(needsStarter && { Exec: `sh ${starter} %U` }),
    },
    '%U',
  );

  async function isProtocolDefault(protocol: WebProtocol): Promise<boolean> {
    const chosen = await defaultFor(`x-scheme-handler/${protocol}`);
    if (chosen !== packageEntry && chosen !== ownEntry) return false;
    const text = await findEntry(chosen);
    // What was written for an unpacked copy may start one that has been moved or removed.
    return text !== undefined && (!isOwn(text) || commandOf(text) === commandOf(entry));
  }

  /** The first entry that is there, from the list that counts most. */
  async function defaultFor(type: string): Promise<string | undefined> {
    const lists = await Promise.all(places.lists.map(readText));
    for (const candidate of lists.flatMap((list) => defaultsIn(list ?? '', type)))
      if (await findEntry(candidate)) return candidate;
    return undefined;
  }

  async function findEntry(name: string): Promise<string | undefined> {
    for (const folder of [ownFolder, ...sharedFolders]) {
      const text = await readText(join(folder, name));
      if (text !== undefined) return text;
    }
    return undefined;
  }

  async function requestDefault(): Promise<void> {
    // Earlier versions wrote theirs under the package's name.
    const former = join(ownFolder, packageEntry);
    if (isOwn((await readText(former)) ?? '')) await rm(former);
    const isPackaged = (await findEntry(packageEntry)) !== undefined;
    if (!isPackaged) await writeOwnEntry();
    const entryName = isPackaged ? packageEntry : ownEntry;
    await runProgram('xdg-settings', ['set', 'default-web-browser', entryName], { env, timeoutMs: LIMIT_MS });
    // That leaves out the application's own links, and on some desktops the lists altogether.
    await runProgram('xdg-mime', ['default', entryName, ...TYPES], { env, timeoutMs: LIMIT_MS });
  }

  async function writeOwnEntry(): Promise<void> {
    await mkdir(ownFolder, { recursive: true });
    if (needsStarter) await writeFile(starter, `exec ${launchCommand().map(shellWord).join(' ')} "$@"\n`);
    await writeFile(join(ownFolder, ownEntry), entry);
  }

  /** Has links open in this copy when the one that the person chose for them was moved, or replaced by this one. */
  async function renewDefault(): Promise<void> {
    if ((await defaultFor('x-scheme-handler/https')) !== ownEntry) return;
    const [, program] = /^TryExec=(.+)$/m.exec((await findEntry(ownEntry)) ?? '') ?? [];
    if (!program || existsSync(program)) return;
    await ((await findEntry(packageEntry)) === undefined ? writeOwnEntry() : requestDefault());
  }

  return Object.freeze({ isProtocolDefault, requestDefault, renewDefault });
}

/** Where desktops look, in their order. */
function placesOf(env: NodeJS.ProcessEnv): { readonly data: string[]; readonly lists: string[] } {
  const home = env.HOME || homedir();
  const folders = (own: string | undefined, otherwise: string, shared: string) => [
    own || join(home, otherwise),
    ...shared.split(':').filter(Boolean),
  ];
  const data = folders(env.XDG_DATA_HOME, '.local/share', env.XDG_DATA_DIRS || '/usr/local/share:/usr/share');
  const config = folders(env.XDG_CONFIG_HOME, '.config', env.XDG_CONFIG_DIRS || '/etc/xdg');
  const desktops = (env.XDG_CURRENT_DESKTOP ?? '').toLowerCase().split(':').filter(Boolean);
  const names = [...desktops.map((desktop) => `${desktop}-mimeapps.list`), 'mimeapps.list'];
  const lists = [...config, ...data.map((folder) => join(folder, 'applications'))];
  return { data, lists: lists.flatMap((folder) => names.map((name) => join(folder, name))) };
}

/** The entries that a list names as defaults for the type. */
function defaultsIn(list: string, type: string): string[] {
  const [, section = ''] = /^\[Default Applications\]$([^[]*)/m.exec(list) ?? [];
  const line = section.split('\n').find((candidate) => candidate.startsWith(`${type}=`));
  return (line?.slice(type.length + 1) ?? '')
    .split(';')
    .map((name) => name.trim())
    .filter(Boolean);
}

/** Whether the application has written it. */
function isOwn(entry: string): boolean {
  return entry.split('\n').some((line) => line.startsWith(OWN_MARK));
}

/**
 * The command of an entry, with the program that is looked for first: a starter has the same name for each
 * copy.
 */
function commandOf(entry: string): string | undefined {
  return entry.match(/^(?:Try)?Exec=.*$/gm)?.join('\n');
}

function readText(file: string): Promise<string | undefined> {
  return readFile(file, 'utf8').catch(() => undefined);
}
