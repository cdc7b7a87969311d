import { execFile } from 'node:child_process';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';

const run = promisify(execFile);

/** The package for Linux that is an archive. Its builds are not signed, and need no installer. */
export const linuxSystem: ReleaseSystem = Object.freeze({
  async install(packageFile: string, folder: string) {
    const build = installed(folder);
    await rm(build.folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    await run('tar', ['-xf', packageFile, '-C', folder]);
    return build;
  },
  installed,
  homeVariables: (home: string) => ({ HOME: home, XDG_CONFIG_HOME: join(home, '.config') }),
  async sessionOf(pid: number) {
    const status = await readFile(`/proc/${pid}/stat`, 'utf8');
    // Behind the program's name, which may hold anything: state, parent, group, session.
    const session = Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[3]);
    // The session of a container may have begun outside of it, and has no number in here.
    return session || 1;
  },
  async versionOf({ applicationFolder }: InstalledBuild) {
    return JSON.parse(await readFile(join(applicationFolder, 'package.json'), 'utf8')).version;
  },
  async verifySignature() {},
});

function installed(parent: string): InstalledBuild {
  const folder = join(parent, 'orvanta');
  const applicationFolder = join(folder, 'resources/app');
  return {
    folder,
    // What the program `orvanta` starts; that one hands no switches to the script runtime.
    program: join(folder, 'node'),
    entry: [join(applicationFolder, 'dist/node/apps.desktop-agent.host.start-installed.js')],
    resourcesFolder: join(folder, 'resources'),
    applicationFolder,
  };
}
