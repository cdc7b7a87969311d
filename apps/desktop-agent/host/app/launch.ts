import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

import type { Launch } from '#shell/types/index.ts';
import { runsWithoutDisplay } from './display.ts';
import type { Installation } from './installation.ts';

/** What a launch tells the application that runs already, which may be of another version. */
export function currentLaunch(installation: Installation): Launch {
  return Object.freeze({
    arguments: commandLine(),
    workingFolder: process.cwd(),
    data: singleInstanceLaunchData(installation),
  });
}

/**
 * What this launch was asked to open, its files by their full paths: whoever opens them may run in another folder.
 * Not every desktop gives the full path itself.
 */
export function commandLine(args: readonly string[] = process.argv): string[] {
  return args.map((argument) => {
    if (OWN_SERVER.test(argument) && !existsSync(argument)) return `http://${argument}`;
    return isPath(argument) ? resolve(argument) : argument;
  });
}

/** "localhost:3000", "127.0.0.1:8080/a.html": servers write their address like this, too. */
const OWN_SERVER = /^(?:localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:]+\])(?::\d+)?(?:[/?#]|$)/i;

/** Whether an argument names a file, also one that isn't there: its tab says so. */
const isPath = (argument: string) =>
  existsSync(argument) || !(argument === '' || argument.startsWith('-') || URL.canParse(argument));

function singleInstanceLaunchData({ version, packaged }: Installation): Launch['data'] {
  return Object.freeze({
    orvanVersion: version,
    orvanExecutablePath: process.execPath,
    orvanPackaged: packaged,
    orvanCanBeSeen: !runsWithoutDisplay(),
  });
}
