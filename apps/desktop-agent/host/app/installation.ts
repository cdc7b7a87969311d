import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { shellWord } from '#shell/system/desktop-entry.ts';

/** This copy of the application on the disk. */
export interface Installation {
  readonly version: string;
  /** False in a source checkout. */
  readonly packaged: boolean;
  /** The store that installed and updates it, if one did. */
  readonly store: 'mac' | 'windows' | undefined;
  /** Everything the application runs from. */
  readonly applicationFolder: string;
  /** Holds what a build adds beside the application folder; the same folder in a source checkout. */
  readonly resourcesFolder: string;
}

/** What a build notes in its package file, whose other fields it leaves alone. */
interface PackageFile {
  readonly version: string;
  readonly packaged?: boolean;
  readonly store?: 'mac' | 'windows';
}

export function readInstallation(
  applicationFolder = resolve(import.meta.dirname, '../../../..'),
): Installation {
  const file: PackageFile = JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8'));
  const packaged = file.packaged === true;
  return Object.freeze({
    version: file.version,
    packaged,
    store: packaged ? file.store : undefined,
    applicationFolder,
    resourcesFolder: packaged ? dirname(applicationFolder) : applicationFolder,
  });
}

/** Where the system's package of the application puts it, with a link to it among the system's commands. */
export const PACKAGE_FOLDER = '/opt/orvanta';

/** What starts this copy from a terminal. */
export function startCommand({ packaged, resourcesFolder }: Installation): string {
  if (!packaged) return 'npm start';
  const folder = dirname(resourcesFolder);
  return folder === PACKAGE_FOLDER ? 'orvanta' : shellWord(join(folder, 'orvanta'));
}
