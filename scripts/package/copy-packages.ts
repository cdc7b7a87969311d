import { cpSync, existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import project from '../../package.json' with { type: 'json' };

interface PackageFile {
  readonly dependencies?: Readonly<Record<string, string>>;
  readonly optionalDependencies?: Readonly<Record<string, string>>;
  readonly peerDependencies?: Readonly<Record<string, string>>;
  readonly peerDependenciesMeta?: Readonly<Partial<Record<string, { readonly optional?: boolean }>>>;
}

const PACKAGES = join(import.meta.dirname, '../../node_modules');

/** What packages bring for those who develop with them or on them. */
const UNUSED_FILES = /\.(?:map|[mc]?ts|md|flow|umd\.c?js|iife\.js)$/;
/** Under which others may pass them on. */
const TERMS = /^(?:licen[cs]e|copying|notice|thirdparty)/i;
const UNUSED_FOLDERS = new Set(['test', 'tests', 'website', 'examples', '.github', '@types']);

/**
 * Copies the packages that the code names, with all they need. Of the others, whose code is part of the pages, only
 * their terms come along.
 */
export async function copyPackages(code: readonly string[], target: string): Promise<void> {
  const isNamed = (name: string) =>
    code.some((text) => text.includes(`"${name}"`) || text.includes(`"${name}/`));
  const packages = Object.keys(project.dependencies);
  const { named = [], others = [] } = Object.groupBy(packages, (name) =>
    isNamed(name) ? 'named' : 'others',
  );
  const folders = new Set<string>();
  await Promise.all(named.map((name) => follow(join(PACKAGES, name), folders)));

  function copy(folder: string, isWanted: (path: string) => boolean): void {
    const filter = (path: string) => path === folder || isWanted(path);
    cpSync(folder, join(target, relative(PACKAGES, folder)), { recursive: true, filter });
  }
  for (const folder of folders) copy(folder, (path) => isUsed(folder, path));
  for (const name of others) copy(join(PACKAGES, name), (path) => TERMS.test(basename(path)));
}

/** Adds the folder of a package and those of everything that it needs. */
async function follow(folder: string, found: Set<string>): Promise<void> {
  if (found.has(folder)) return;
  found.add(folder);
  const file: PackageFile = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));
  const isWanted = (name: string) => !file.peerDependenciesMeta?.[name]?.optional;
  const needed = [
    ...Object.keys({ ...file.dependencies, ...file.optionalDependencies }),
    ...Object.keys(file.peerDependencies ?? {}).filter(isWanted),
  ];
  const folders = needed
    .filter((name) => !name.startsWith('@types/'))
    .map((name) => {
      const place = locate(name, folder);
      if (!place && !file.optionalDependencies?.[name])
        throw new Error(`${basename(folder)} needs ${name}, which is not installed.`);
      return place;
    });
  await Promise.all(folders.map((place) => place && follow(place, found)));
}

/** Where Node finds a package for the code in a folder. */
function locate(name: string, folder: string): string | undefined {
  const place = join(folder, 'node_modules', name);
  if (existsSync(place)) return place;
  return folder === dirname(PACKAGES) ? undefined : locate(name, dirname(folder));
}

function isUsed(folder: string, path: string): boolean {
  const [first = ''] = relative(folder, path).split('/');
  // Packages inside are copied for themselves.
  if (first === 'node_modules' || UNUSED_FOLDERS.has(first)) return false;
  return !UNUSED_FILES.test(path) || TERMS.test(basename(path));
}
