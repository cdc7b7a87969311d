import { renameSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { runProgram } from '#shell/system/run-program.ts';
import type { Program } from '../../app/restart.ts';

/** Puts a downloaded update in the place of the installation. */
export interface UpdateInstaller {
  /**
   * Takes a download that has been verified. What it gives runs when the application has ended: it puts the new
   * version in place and says what starts it.
   */
  prepare(download: string): Promise<() => Program>;
  /** Removes what earlier updates left. */
  clean(): Promise<void>;
}

type Run = typeof runProgram;

/** @param folder The installation as a whole. */
export function createUpdateInstaller(
  platform: NodeJS.Platform,
  folder: string,
  run: Run = runProgram,
): UpdateInstaller {
  return platform === 'win32'
    ? installerProgram(folder)
    : folderSwap(folder, SYSTEMS[platform === 'darwin' ? 'mac' : 'linux'], run);
}

interface FolderSystem {
  /** Each is a program and its arguments, and must succeed. */
  unpack(archive: string, into: string): readonly string[];
  verify?(unpacked: string): readonly string[];
  start(folder: string): Program;
}

const SYSTEMS = {
  linux: {
    unpack: (archive, into) => [
      'tar',
      '--extract',
      '--gzip',
      '--no-same-owner',
      '--file',
      archive,
      '--directory',
      into,
    ],
    start: (folder) => ({ command: join(folder, 'orvanta'), args: [] }),
  },
  mac: {
    unpack: (archive, into) => ['/usr/bin/ditto', '-x', '-k', archive, into],
    verify: (bundle) => ['/usr/bin/codesign', '--verify', '--deep', '--strict', bundle],
    // Starts a new instance: this one may not quite have gone.
    start: (bundle) => ({ command: '/usr/bin/open', args: ['-n', bundle] }),
  },
} satisfies Record<string, FolderSystem>;

/** Unpacks the new version beside the old one, so that two renames exchange them. */
function folderSwap(folder: string, system: FolderSystem, run: Run): UpdateInstaller {
  const workFolder = join(dirname(folder), `.${basename(folder)}-update`);

  async function prepare(archive: string): Promise<() => Program> {
    await mkdir(workFolder, { recursive: true });
    const into = await mkdtemp(join(workFolder, 'new-'));
    const unpacked = await unpack(archive, into).catch(async (error: unknown) => {
      await rm(into, { recursive: true, force: true });
      throw error;
    });
    // An earlier update stays ready until this one is.
    await removeAllBut(basename(into));
    return () => {
      exchange(folder, unpacked, join(workFolder, 'old'));
      return system.start(folder);
    };
  }

  async function unpack(archive: string, into: string): Promise<string> {
    await mustSucceed(system.unpack(archive, into));
    const [name, ...others] = await readdir(into);
    if (!name || others.length > 0) throw new Error('The update does not hold one folder.');
    const unpacked = join(into, name);
    if (system.verify) await mustSucceed(system.verify(unpacked));
    return unpacked;
  }

  async function mustSucceed([program = '', ...args]: readonly string[]): Promise<void> {
    const { exitCode, complaint } = await run(program, args);
    if (exitCode !== 0) throw new Error(`${basename(program)} failed: ${complaint.trim()}`);
  }

  async function removeAllBut(name: string): Promise<void> {
    for (const other of await readdir(workFolder))
      if (other !== name) await rm(join(workFolder, other), { recursive: true, force: true });
  }

  return Object.freeze({ prepare, clean: () => rm(workFolder, { recursive: true, force: true }) });
}

/** Puts the new version in the place of the old one. The application is ending, so nothing here can wait. */
function exchange(current: string, next: string, aside: string): void {
  renameSync(current, aside);
  try {
    renameSync(next, current);
  } catch (error) {
    renameSync(aside, current);
    throw error;
  }
}

/** The installer that was downloaded. On Windows it replaces the installation, without a window when it is told so. */
function installerProgram(folder: string): UpdateInstaller {
  const system = process.env.SystemRoot ?? 'C:\\Windows';
  const install = 'Start-Process -Wait -FilePath $env:ORVAN_INSTALLER -ArgumentList /S';
  const start = 'Start-Process -FilePath $env:ORVAN_PROGRAM';
  return Object.freeze({
    prepare: async (installer: string) => () => ({
      command: join(system, 'System32/WindowsPowerShell/v1.0/powershell.exe'),
      args: ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', `${install}; ${start}`],
      // Paths that are no part of the script cannot change what it does.
      env: { ORVAN_INSTALLER: installer, ORVAN_PROGRAM: join(folder, `${BRAND_NAME}.exe`) },
    }),
    clean: async () => {},
  });
}
