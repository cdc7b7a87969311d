/*
 * Carries out the macOS side of a release check by running the system's own command line tools.
 * The commands go through one `run` function, which can be replaced, and the paths inside a bundle
 * come from `installed`, so that installing and later questions agree on them.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';

/**
 * Must reject when the program fails, as `execFile` does on a non-zero exit; `verifySignature` has
 * no other way to tell.
 */
export type Run = (program: string, args: readonly string[]) => Promise<{ readonly stdout: string }>;

/** Disk images, bundles and code signatures of macOS. */
export function createMacOSSystem(run: Run = promisify(execFile)): ReleaseSystem {
  async function install(image: string, folder: string): Promise<InstalledBuild> {
    const build = installed(folder);
    // A fresh mount point for each call keeps images apart that are attached at the same time.
    const mounted = await mkdtemp(join(tmpdir(), 'orvanta-dmg-'));
    await mkdir(folder, { recursive: true });
    try {
      await run('hdiutil', ['attach', '-readonly', '-nobrowse', '-mountpoint', mounted, image]);
      await run('ditto', [join(mounted, 'Orvanta.app'), build.folder]);
    } finally {
      // It is not there when the image could not be attached, and that is what should be told.
      await run('hdiutil', ['detach', mounted]).catch(() => {});
      await rm(mounted, { recursive: true, force: true });
    }
    return build;
  }

  return Object.freeze({
    install,
    installed,
    // The engine looks in the first, the host in the second.
    homeVariables: (home: string) => ({ CFFIXED_USER_HOME: home, HOME: home }),
    async sessionOf(pid: number) {
      const { stdout } = await run('ps', ['-o', 'sess=', '-p', String(pid)]);
      // The column is read as hexadecimal: `1f` gives 31.
      return Number.parseInt(stdout.trim(), 16);
    },
    async versionOf({ folder }: InstalledBuild) {
      const { stdout } = await run('/usr/libexec/PlistBuddy', [
        '-c',
        'Print :CFBundleShortVersionString',
        join(folder, 'Contents/Info.plist'),
      ]);
      return stdout.trim();
    },
    async verifySignature({ folder }: InstalledBuild) {
      await run('codesign', ['--verify', '--deep', '--strict', folder]);
    },
  });
}

/**
 * Only puts paths together and touches no file, so it also serves for folders in which nothing has
 * been installed yet.
 */
function installed(parent: string): InstalledBuild {
  const folder = join(parent, 'Orvanta.app');
  const resourcesFolder = join(folder, 'Contents/Resources');
  return {
    folder,
    program: join(folder, 'Contents/MacOS/Orvanta'),
    entry: [],
    resourcesFolder,
    applicationFolder: join(resourcesFolder, 'app'),
  };
}
