import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, win32 } from 'node:path';
import { runProgram } from './run-program.ts';

const LOOKUP_MS = 5_000;
const MAC_LOOKUP = `function run([address]) {
  ObjC.import('AppKit');
  const program = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address));
  return program.isNil() ? '' : program.lastPathComponent.stringByDeletingPathExtension.js;
}`;

/** The name of the program that the system has for a scheme; empty when it has none. */
export async function applicationNameFor(scheme: string): Promise<string> {
  if (!/^[a-z][a-z\d+.-]*$/.test(scheme)) return '';
  if (process.platform === 'darwin')
    return ask('osascript', ['-l', 'JavaScript', '-e', MAC_LOOKUP, `${scheme}://`]);
  return process.platform === 'win32' ? nameOnWindows(scheme) : nameOnLinux(scheme);
}

async function nameOnWindows(scheme: string): Promise<string> {
  const key = `HKCR\\${scheme}`;
  if (!(await ask('reg', ['query', key, '/v', 'URL Protocol']))) return '';
  const command = await ask('reg', ['query', `${key}\\shell\\open\\command`, '/ve']);
  // An application from the store has no command.
  return win32.basename(/REG_\w+\s+"?(.+?)\.exe/i.exec(command)?.[1] ?? scheme);
}

async function nameOnLinux(scheme: string): Promise<string> {
  const entry = await ask('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`]);
  if (!entry) return '';
  const { XDG_DATA_HOME, XDG_DATA_DIRS } = process.env;
  const shared = (XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':');
  for (const folder of [XDG_DATA_HOME || join(homedir(), '.local/share'), ...shared]) {
    const text = await readFile(join(folder, 'applications', entry), 'utf8').catch(() => '');
    const name = /^Name=(.+)$/m.exec(text)?.[1];
    if (name) return name;
  }
  return entry.replace(/\.desktop$/, '');
}

async function ask(program: string, args: readonly string[]): Promise<string> {
  const { exitCode, output } = await runProgram(program, args, { timeoutMs: LOOKUP_MS });
  return exitCode === 0 ? output.trim() : '';
}
