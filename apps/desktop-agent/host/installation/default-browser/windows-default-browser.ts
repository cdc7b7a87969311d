// What Windows has registered for web links, read with its own tools.
import { type ExecFileOptions, execFile } from 'node:child_process';
import { membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { WebProtocol } from './default-browser.ts';
import { REGISTRY_PROBE } from './registry-probe.ts';

const LIMIT_MS = 2_000;
const DEFAULT_VALUE = '(Default)';
const REGISTERED = 'Software\\RegisteredApplications';

/** Runs a program to its end. */
export type RunTool = (program: string, args: readonly string[]) => Promise<ToolEnd>;

export interface ToolEnd {
  /** Null when it could not run, or was ended: by the time limit, say. */
  readonly exitCode: number | null;
  readonly output: string;
}

/** A text value; empty when there is none, null when that cannot be told. */
export type ReadRegistryValue = (key: string, name: string) => Promise<string | null>;

/** For whom the application is registered; empty when it is not. */
export type RegistrationScope = 'user' | 'machine' | '';

export async function readWindowsRegistryValue(
  key: string,
  name: string,
  run: RunTool = runTool,
): Promise<string | null> {
  const which = name === DEFAULT_VALUE ? ['/ve'] : ['/v', name];
  const { exitCode, output } = await run('reg.exe', ['query', key, ...which]);
  // It ends so when the value is missing, and also when it could not look.
  if (exitCode === 1) return probe(key, name, run);
  if (exitCode !== 0) return null;
  // The name of the unnamed value is in the person's language.
  const [, type = '', value = ''] = /^.*?\s(REG_\w+)[^\S\r\n]+(.*)$/m.exec(output) ?? [];
  if (type !== 'REG_SZ' && type !== 'REG_EXPAND_SZ') return null;
  // The tool writes in the code page of the console, which has other bytes for everything but ASCII.
  return /^[\x20-\x7e]*$/.test(value.trim()) ? value.trim() : probe(key, name, run);
}

/** Asks the registry itself. The key and the name never become part of the script's text. */
async function probe(key: string, name: string, run: RunTool): Promise<string | null> {
  const words = [key, name].map((text) => `'${Buffer.from(text).toString('base64')}'`);
  const script = `$place = ${words.join(', ')}\n${REGISTRY_PROBE}`;
  const { exitCode, output } = await run('powershell.exe', [
    ...['-NoLogo', '-NoProfile', '-NonInteractive'],
    ...['-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  ]);
  const { status, value } = membersOf(exitCode === 0 && parseJson(output.replace(/^\uFEFF/, '')));
  if (status === 'missing') return '';
  return status === 'found' && typeof value === 'string' ? value : null;
}

/** Whether the program that the person has chosen for these links is this one. */
export async function isWindowsProtocolDefault({
  protocol,
  readRegistryValue,
  executablePath,
}: {
  readonly protocol: WebProtocol;
  readonly readRegistryValue: ReadRegistryValue;
  readonly executablePath: string;
}): Promise<boolean | null> {
  const choice = `HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\${protocol}\\UserChoice`;
  const program = await readRegistryValue(choice, 'ProgId');
  if (!program) return program === null ? null : false;
  const command = await readRegistryValue(`HKCR\\${program}\\shell\\open\\command`, DEFAULT_VALUE);
  if (command === null) return null;
  const [, quoted, plain] = /^(?:"([^"]*)"|(.*?\.exe)(?=\s|$))/i.exec(command.trim()) ?? [];
  const executable = (quoted ?? plain ?? '').toLowerCase();
  return executable !== '' && executable === executablePath.toLowerCase();
}

export async function windowsRegisteredApplicationScope(
  applicationName: string,
  readRegistryValue: ReadRegistryValue,
): Promise<RegistrationScope> {
  const name = applicationName.trim();
  if (!name) return '';
  if (await readRegistryValue(`HKCU\\${REGISTERED}`, name)) return 'user';
  return (await readRegistryValue(`HKLM\\${REGISTERED}`, name)) ? 'machine' : '';
}

/** Offers the command as one that opens these links. True when the registry took it in. */
export async function registerWindowsProtocol(
  protocol: WebProtocol,
  command: readonly string[],
  run: RunTool = runTool,
): Promise<boolean> {
  const key = `HKCU\\Software\\Classes\\${protocol}`;
  const line = [...command, '%1'].map((word) => `"${word}"`).join(' ');
  const entries = [
    [key, '/v', 'URL Protocol', '/d', ''],
    [`${key}\\shell\\open\\command`, '/ve', '/d', line],
  ];
  const ends = await Promise.all(entries.map((entry) => run('reg.exe', ['add', ...entry, '/f'])));
  return ends.every(({ exitCode }) => exitCode === 0);
}

function runTool(program: string, args: readonly string[]): Promise<ToolEnd> {
  const options: ExecFileOptions = { encoding: 'utf8', windowsHide: true, timeout: LIMIT_MS };
  return new Promise((resolve) => {
    execFile(program, args, options, (error, output) => {
      const exitCode = error ? (typeof error.code === 'number' && !error.signal ? error.code : null) : 0;
      resolve({ exitCode, output: String(output) });
    });
  });
}
