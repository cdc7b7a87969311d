import type { Launch } from '#shell/types/index.ts';
import type { Installation } from './installation.ts';

/** What a launch tells the application that runs already, which may be of another version. */
export function currentLaunch({ version, packaged }: Installation): Launch {
  return Object.freeze({
    arguments: process.argv,
    workingFolder: process.cwd(),
    data: { orvanVersion: version, orvanExecutablePath: process.execPath, orvanPackaged: packaged },
  });
}
