import type { Launch } from '#shell/types/index.ts';
import type { Installation } from './installation.ts';

/** What a launch tells the application that runs already, which may be of another version. */
export function currentLaunch(installation: Installation): Launch {
  return Object.freeze({
    arguments: process.argv,
    workingFolder: process.cwd(),
    data: singleInstanceLaunchData(installation),
  });
}

function singleInstanceLaunchData({ version, packaged }: Installation): Launch['data'] {
  return Object.freeze({
    orvanVersion: version,
    orvanExecutablePath: process.execPath,
    orvanPackaged: packaged,
  });
}
