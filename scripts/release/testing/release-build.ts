import { execFile } from 'node:child_process';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';

import type { InstalledBuild } from '../harness/system.ts';
import { linuxSystem } from '../linux/system.ts';

const run = promisify(execFile);

export interface BuildChanges {
  readonly version: string;
  /** On top of what the package says. */
  readonly releaseConfig?: object;
  /** Runs in the host before anything else of it: how a test breaks a build. */
  readonly fault?: string;
}

/** Makes another build of a package's tree inside a folder, in no time: the files that stay are shared. */
export async function makeBuild(
  tree: string,
  folder: string,
  { version, releaseConfig, fault }: BuildChanges,
): Promise<InstalledBuild> {
  const build = linuxSystem.installed(folder);
  await mkdir(dirname(build.folder), { recursive: true });
  await run('cp', ['--archive', '--link', tree, build.folder]);
  await rewrite(join(build.applicationFolder, 'package.json'), (text) =>
    JSON.stringify({ ...JSON.parse(text), version }),
  );
  await rewrite(join(build.resourcesFolder, 'release-config.json'), (text) =>
    JSON.stringify({ ...JSON.parse(text), ...releaseConfig }),
  );
  const [entry = ''] = build.entry;
  if (fault) await rewrite(entry, (text) => `${fault}\n${text}`);
  return build;
}

/** A new file: the old one belongs to the other builds, too. */
async function rewrite(file: string, change: (text: string) => string): Promise<void> {
  const text = await readFile(file, 'utf8');
  await rm(file);
  await writeFile(file, change(text));
}
