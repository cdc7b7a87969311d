/*
 * Runs a Windows installer silently, works out where the parts of a build lie, and asks PowerShell
 * for a process's session or a program's signature. The record that install returns is the one
 * that versionOf and verifySignature take. Its paths are only joined, without a look at the disk,
 * so having a record doesn't prove that a build is there.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';

const INSTALLATION_MS = 180_000;

/** A build that its installer has put into a folder of Windows. */
export const windowsSystem: ReleaseSystem = Object.freeze({
  async install(installer: string, folder: string) {
    // The destination comes last and bare: the installer takes everything behind the flag for its name.
    const installation = spawn(installer, ['/S', `/D=${folder.replaceAll('/', '\\')}`], {
      stdio: 'ignore',
      windowsHide: true,
      windowsVerbatimArguments: true,
    });
    const limit = AbortSignal.timeout(INSTALLATION_MS);
    // A failed start and the time limit both end in the catch. The signal tells them apart, so a
    // failed start keeps its own error, such as ENOENT.
    const [status] = await once(installation, 'exit', { signal: limit }).catch((error: unknown) => {
      installation.kill();
      throw limit.aborted ? new Error('Disposable installation timed out') : error;
    });
    if (status !== 0) throw new Error('Silent installation must succeed');
    return installed(folder);
  },
  installed,
  homeVariables: (home: string) => ({ USERPROFILE: home, APPDATA: `${home}/AppData/Roaming` }),
  async sessionOf(pid: number) {
    const query = `(Get-Process -Id ${pid}).SessionId`;
    const { stdout } = await promisify(execFile)('powershell.exe', ['-NoProfile', '-Command', query]);
    // Number passes over the line break that follows the value: '2\n' gives 2.
    return Number(stdout);
  },
  async versionOf({ applicationFolder }: InstalledBuild) {
    return JSON.parse(await readFile(join(applicationFolder, 'package.json'), 'utf8')).version;
  },
  async verifySignature({ program }: InstalledBuild) {
    // Between single quotes PowerShell reads two quotes as one, so C:/it's is written as
    // 'C:/it''s'. Without the doubling the path would end at its own quote.
    const query = `(Get-AuthenticodeSignature -LiteralPath '${program.replaceAll("'", "''")}').Status`;
    const { stdout } = await promisify(execFile)('powershell.exe', ['-NoProfile', '-Command', query]);
    if (stdout.trim() !== 'Valid') throw new Error(`The signature is not valid: ${stdout.trim()}`);
  },
});

function installed(folder: string): InstalledBuild {
  const resourcesFolder = join(folder, 'resources');
  return {
    folder,
    program: join(folder, 'Orvanta.exe'),
    entry: [],
    resourcesFolder,
    applicationFolder: join(resourcesFolder, 'app'),
  };
}
