// Starts the programs of this machine: never through a shell, never for long, and never with the runtime's secrets.
import { spawn } from 'node:child_process';
import { access, constants, mkdtemp, realpath, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';

export const COMMAND_TIMEOUT_MS = 20_000;
const MAX_COMMAND_OUTPUT_BYTES = 256 * 1024;
const USUAL_FOLDERS = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin'];
const NO_PAGER = { GH_PAGER: 'cat', GIT_PAGER: 'cat', PAGER: 'cat' };

/** The machine, for tests of another one. */
export interface System {
  /** The folder of the profile. */
  readonly rootDir?: string;
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
  readonly sandboxExec?: string;
  readonly timeoutMs?: number;
}

export interface ProgramOutput {
  readonly stdout: string;
  /** With what it wrote as errors. */
  readonly output: string;
}

/** Runs a program. Fails with the exit status as its `code`, and with `stderr`. */
export async function executeFile(
  program: string,
  args: readonly string[],
  cwd: string | undefined,
  system: System = {},
  own: NodeJS.ProcessEnv = {},
): Promise<ProgramOutput> {
  const inherited = Object.entries(system.env ?? process.env).filter(([name]) => !/^ORVAN_/i.test(name));
  const env = {
    ...Object.fromEntries(inherited),
    ...NO_PAGER,
    GIT_EXTERNAL_DIFF: '',
    GIT_OPTIONAL_LOCKS: '0',
    // A partial clone would fetch what it lacks, through whatever program it names for that.
    GIT_ALLOW_PROTOCOL: '',
    // The agent's own folder is no part of a repository that happens to lie around the profile.
    GIT_CEILING_DIRECTORIES: system.rootDir,
    ...own,
  };
  const executable = await resolveAllowedExecutable(program, system);
  return run(executable, args, { cwd, env }, system);
}

export const hasSandbox = ({ platform = process.platform }: System): boolean => platform === 'darwin';

/** The program that confines others. Fails with the reason where there is none, so that nobody is asked in vain. */
export async function requireSandbox(system: System): Promise<string> {
  const { sandboxExec = '/usr/bin/sandbox-exec' } = system;
  const unavailable = (message: string) => codedError('workspace_sandbox_unavailable', message);
  if (!hasSandbox(system)) {
    throw unavailable('Generic command execution currently requires the macOS workspace sandbox.');
  }
  if (!(await isExecutable(sandboxExec)))
    throw unavailable('The macOS workspace sandbox is unavailable on this device.');
  return sandboxExec;
}

/** Runs any program, without a network and with only the working folder to write to. */
export async function executeSandboxedFile(
  program: string,
  args: readonly string[],
  cwd: string,
  system: System = {},
): Promise<ProgramOutput> {
  const { env = process.env } = system;
  const sandboxExec = await requireSandbox(system);
  const executable = await resolveAllowedExecutable(program, system);
  const temporary = await mkdtemp(join(tmpdir(), 'orvanta-command-'));
  try {
    const profile = workspaceSandboxProfile(
      await realpath(cwd),
      await realpath(temporary),
      await realpath(executable),
    );
    const { PATH = '/usr/bin:/bin', LANG = 'en_US.UTF-8', LC_ALL = '' } = env;
    const own = { PATH, LANG, LC_ALL, HOME: cwd, TMPDIR: temporary, ...NO_PAGER };
    return await run(sandboxExec, ['-p', profile, executable, ...args], { cwd, env: own }, system);
  } finally {
    await rm(temporary, { recursive: true, force: true }).catch(() => {});
  }
}

/** The rules of the sandbox. Of two rules the later one holds. */
function workspaceSandboxProfile(folder: string, temporary: string, executable: string): string {
  const beneath = (path: string) => `(subpath ${JSON.stringify(path)})`;
  return [
    '(version 1)',
    '(allow default)',
    '(deny network*)',
    '(deny file-write*)',
    `(deny file-read* ${['/Users', '/Volumes', '/Network', '/private/var/folders'].map(beneath).join(' ')})`,
    `(allow file-read* (literal ${JSON.stringify(executable)}))`,
    `(allow file-read* file-write* ${beneath(folder)})`,
    `(allow file-read* file-write* ${beneath(temporary)})`,
  ].join('\n');
}

async function resolveAllowedExecutable(program: string, system: System): Promise<string> {
  const { env = process.env, platform = process.platform } = system;
  // A relative entry would mean the working folder, where the agent writes.
  const folders = [...textOf(env.PATH).split(delimiter), ...USUAL_FOLDERS].filter(isAbsolute);
  for (const folder of folders) {
    const file = join(folder, platform === 'win32' ? `${program}.exe` : program);
    if (await isExecutable(file)) return file;
  }
  throw codedError(
    'workspace_command_unavailable',
    `${program} is not installed or available to ${BRAND_NAME}.`,
  );
}

function isExecutable(file: string): Promise<boolean> {
  return access(file, constants.X_OK).then(
    async () => (await stat(file)).isFile(),
    () => false,
  );
}

function run(
  file: string,
  args: readonly string[],
  options: { readonly cwd: string | undefined; readonly env: NodeJS.ProcessEnv },
  { timeoutMs = COMMAND_TIMEOUT_MS }: System,
): Promise<ProgramOutput> {
  const signal = getRequestCancellationSignal();
  signal?.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<ProgramOutput>();
  // In a group of its own, so that what it starts ends with it.
  const detached = process.platform !== 'win32';
  const child = spawn(file, args, {
    ...options,
    detached,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });

  function stop(why: string): void {
    reject(new Error(why));
    for (const stream of [child.stdout, child.stderr]) stream.destroy();
    try {
      if (child.pid) process.kill(detached ? -child.pid : child.pid, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }

  const collected = [child.stdout, child.stderr].map((stream) => {
    const chunks: Buffer[] = [];
    let size = 0;
    stream.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > MAX_COMMAND_OUTPUT_BYTES) stop('It wrote more than 256 KB and was stopped.');
      else chunks.push(chunk);
    });
    return chunks;
  });
  child.on('error', reject);
  child.on('close', (status, endedBy) => {
    const [stdout = '', stderr = ''] = collected.map((chunks) => Buffer.concat(chunks).toString());
    if (status === 0) resolve({ stdout, output: [stdout, stderr].filter(Boolean).join('\n').trim() });
    else reject(codedError(String(status), `It ended with status ${status ?? endedBy}.`, { stdout, stderr }));
  });
  const timer = setTimeout(stop, timeoutMs, 'It took too long and was stopped.');
  const onAbort = () => stop('It was stopped at your request.');
  signal?.addEventListener('abort', onAbort);
  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  });
}

export function commandErrorMessage(error: unknown, fallback: string): string {
  const detail = textOf(membersOf(error).stderr).trim() || errorMessage(error).trim();
  return `${fallback} ${detail.slice(0, 2000)}`.trim();
}
