import { spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Done, System } from '../types/index.ts';
import { runProgram } from './run-program.ts';

/** How long an opener may take to fail. Some stay as long as the program that they have started. */
const STARTED_MS = 2_000;

const OPENERS: Partial<Record<NodeJS.Platform, readonly [program: string, ...args: string[]]>> = {
  darwin: ['open'],
  linux: ['xdg-open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Hands addresses and files to the person's own programs. */
export function createOpeners(): Pick<System, 'openUrl' | 'openFile' | 'showInFolder'> {
  return {
    async openUrl(url) {
      const parsed = URL.parse(url);
      return parsed ? open(parsed.href) : failed('This is no address.');
    },
    async openFile(path) {
      return (await isThere(path)) ? open(path) : failed('The file is not there.');
    },
    async showInFolder(path) {
      if (!(await isThere(path))) return failed('The file is not there.');
      return (await showItem(path)) ? { ok: true } : open(dirname(path));
    },
  };
}

async function open(target: string): Promise<Done> {
  const [program, ...args] = OPENERS[process.platform] ?? [];
  if (!program) return { ok: false, code: 'unsupported', message: 'This system has no way to open things.' };
  return new Promise((resolve) => {
    const child = spawn(program, [...args, target], { detached: true, stdio: 'ignore' });
    const started = setTimeout(() => resolve({ ok: true }), STARTED_MS);
    child.unref();
    child.once('error', () => {
      clearTimeout(started);
      resolve({ ok: false, code: 'unsupported', message: `${program} is not there to open it.` });
    });
    child.once('exit', (code) => {
      clearTimeout(started);
      resolve(code === 0 ? { ok: true } : failed('No program on this computer opens it.'));
    });
  });
}

async function showItem(path: string): Promise<boolean> {
  if (process.platform === 'darwin') return (await runProgram('open', ['-R', path])).exitCode === 0;
  // Its exit code says nothing.
  if (process.platform === 'win32')
    return (await runProgram('explorer', [`/select,${path}`])).exitCode !== undefined;
  const { exitCode } = await runProgram(
    'gdbus',
    [
      ...['call', '--session', '--dest', 'org.freedesktop.FileManager1'],
      ...['--object-path', '/org/freedesktop/FileManager1'],
      ...[
        '--method',
        'org.freedesktop.FileManager1.ShowItems',
        JSON.stringify([pathToFileURL(path).href]),
        '',
      ],
    ],
    { timeoutMs: STARTED_MS },
  );
  return exitCode === 0;
}

function isThere(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

function failed(message: string): Done {
  return { ok: false, code: 'failed', message };
}
