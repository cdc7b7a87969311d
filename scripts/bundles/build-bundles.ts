// Bundles host, runtime, page server and worker threads, which load several times faster than their sources do.
import { randomUUID } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { build, type OutputFile, type Plugin } from 'esbuild';

import { BUNDLE_FOLDER, bundleOf } from '#common/bundles.ts';
import { inAscii } from './in-ascii.ts';

/** What a build notes in `build.json`. */
export interface BuildRecord {
  readonly folder: string;
  readonly begunAt: number;
  /** The files and folders whose change makes it stale. */
  readonly inputs: readonly string[];
  /** The names of the files that it wrote. */
  readonly outputs: readonly string[];
}

const ROOT = join(import.meta.dirname, '../..');

/** The entries of each process. Those of one process share their modules. */
const HOST = [
  'apps/desktop-agent/host/begin.ts',
  'apps/desktop-agent/host/main.ts',
  'tests/fixture/inside.ts',
];
/** The second has a file of its own by which those who verify a release find the running host. */
const INSTALLED_HOST = [
  'apps/desktop-agent/host/start-installed.ts',
  'apps/desktop-agent/host/main.ts',
  'tests/fixture/inside.ts',
];
const CHILDREN = [
  ['apps/desktop-agent/src/server.ts'],
  ['apps/desktop-agent/common/fatal-failure/start.ts'],
  ['apps/desktop-agent/renderer/scripts/serve.ts'],
];
const WORKERS = '{apps/desktop-agent/{common,host,shell,src},services}/**/*.worker.ts';

/**
 * Packages of which the start needs a few functions. Those go into the bundles: each whole package would be loaded, and
 * would keep its text in every process.
 */
const TAKEN_IN = {
  valibot: './node_modules/valibot/dist/index.mjs',
  tldts: './node_modules/tldts/dist/es6/index.js',
  'tldts-core': './node_modules/tldts-core/dist/es6/index.js',
  '@noble/hashes': './node_modules/@noble/hashes',
};

/** An application that is still running may yet load parts of an earlier build. */
const KEEP_EARLIER_MS = 24 * 60 * 60 * 1000;

export function buildApplicationBundles(): Promise<void> {
  return buildBundles(programs(HOST), BUNDLE_FOLDER);
}

/** The bundles of a package, for the same place in its application folder. */
export async function bundleForPackage(): Promise<readonly OutputFile[]> {
  const { files } = await bundleAll(programs(INSTALLED_HOST), BUNDLE_FOLDER);
  return files;
}

function programs(host: readonly string[]): string[][] {
  const workers = globSync(WORKERS, { cwd: ROOT }).map((file) => [file]);
  return [host, ...CHILDREN, ...workers].map((files) => files.map((file) => join(ROOT, file)));
}

/** Several builds may fill one folder at once, also while an application runs from it. */
export async function buildBundles(programs: readonly (readonly string[])[], folder: string): Promise<void> {
  const begunAt = Date.now();
  const { files, inputs: read } = await bundleAll(programs, folder);
  const isPart = (path: string) => basename(path).startsWith('part.');
  await mkdir(folder, { recursive: true });
  // No entry is there before the parts that it names.
  for (const parts of [true, false]) {
    const some = files.filter(({ path }) => isPart(path) === parts);
    await Promise.all(some.map(({ path, contents }) => writeWhole(path, contents)));
  }

  const sources = read
    .filter((input) => !input.startsWith(`${SOURCE_PLACE}:`))
    .map((input) => resolve(ROOT, input));
  const settings = [import.meta.filename, join(ROOT, 'package.json'), join(ROOT, 'tsconfig.json')];
  // A folder's change is the only trace of a new worker beside the module that starts it.
  const inputs = [...new Set([...settings, ...sources, ...sources.map(dirname)])];
  const outputs = files.map(({ path }) => basename(path));
  await removeLeftovers(folder);
  await writeWhole(
    join(folder, 'build.json'),
    JSON.stringify({ folder, begunAt, inputs, outputs } satisfies BuildRecord),
  );
}

async function bundleAll(programs: readonly (readonly string[])[], folder: string) {
  const inPage = new Set<string>();
  const results = await Promise.all(programs.map((entries) => bundle(entries, folder, inPage)));
  results.push(await bundle([...inPage], folder));
  const files = new Map(
    results.flatMap(({ outputFiles }) => outputFiles.map((file) => [file.path, inAscii(file)])),
  );
  return {
    files: [...files.values()],
    inputs: results.flatMap(({ metafile }) => Object.keys(metafile.inputs)),
  };
}

/**
 * Builds the bundles of these modules. With `inPage`, code for web pages is left out and noted there; without, each
 * entry becomes one file by itself.
 */
function bundle(entries: readonly string[], folder: string, inPage?: Set<string>) {
  return build({
    absWorkingDir: ROOT,
    entryPoints: entries.map((entry) => ({ in: entry, out: basename(bundleOf(entry), '.js') })),
    outdir: folder,
    chunkNames: 'part.[name].[hash]',
    bundle: true,
    // What is imported at first use is loaded at first use, and so are its packages.
    splitting: inPage !== undefined,
    alias: TAKEN_IN,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    // Nothing is lowered or minified: a function that travels as text can take no helper of the bundler along.
    target: 'esnext',
    define: {
      IS_BUNDLED: 'true',
      'import.meta.url': '__source.url',
      'import.meta.dirname': '__source.dirname',
      'import.meta.filename': '__source.filename',
    },
    plugins: [keepSourcePlaces(folder), ...(inPage ? [leaveOutInPageCode(inPage)] : [])],
    sourcemap: 'linked',
    sourcesContent: false,
    metafile: true,
    write: false,
    logLevel: 'warning',
  });
}

const SOURCE_PLACE = 'source-place';

/** Gives each module that asks where it is the place of its source, counted from the bundle so that both can move. */
function keepSourcePlaces(folder: string): Plugin {
  return {
    name: SOURCE_PLACE,
    setup({ onLoad, onResolve }) {
      onLoad({ filter: /\.(?:ts|mjs)$/, namespace: 'file' }, ({ path }) => {
        const source = readFileSync(path, 'utf8');
        if (!source.includes('import.meta')) return undefined;
        // At the end, where it moves no line.
        return { contents: `${source}\nimport * as __source from '${SOURCE_PLACE}';`, loader: 'ts' };
      });
      onResolve({ filter: new RegExp(`^${SOURCE_PLACE}$`) }, ({ importer }) => ({
        path: relative(folder, importer),
        namespace: SOURCE_PLACE,
      }));
      onLoad({ filter: /./, namespace: SOURCE_PLACE }, ({ path }) => ({
        // Taken whole, `import.meta` is the bundle's own.
        contents: `import * as path from 'node:path';
          import { pathToFileURL } from 'node:url';
          const bundle = import.meta;
          export const filename = path.join(bundle.dirname, ${JSON.stringify(path)});
          export const dirname = path.dirname(filename);
          export const url = pathToFileURL(filename).href;`,
      }));
    },
  };
}

/**
 * In one bundle, two modules' functions of the same name cannot both keep it. Those of `*.in-page.ts` are sent into
 * pages as text and may call one another by name there, so each such file stays a module of its own.
 */
function leaveOutInPageCode(found: Set<string>): Plugin {
  return {
    name: 'in-page',
    setup(bundler) {
      bundler.onResolve({ filter: /\.in-page\.ts$/ }, async ({ path, kind, resolveDir, pluginData }) => {
        if (pluginData === found) return undefined;
        const source = await bundler.resolve(path, { kind, resolveDir, pluginData: found });
        if (source.errors.length > 0) return { errors: source.errors };
        found.add(source.path);
        return { path: `./${basename(bundleOf(source.path))}`, external: true };
      });
    },
  };
}

async function writeWhole(path: string, contents: string | Uint8Array): Promise<void> {
  const draft = `${path}.${randomUUID()}`;
  await writeFile(draft, contents);
  await rename(draft, path);
}

/** Removes what is old and no part of the last build. */
async function removeLeftovers(folder: string): Promise<void> {
  const last: Partial<BuildRecord> = await readFile(join(folder, 'build.json'), 'utf8')
    .then(JSON.parse)
    .catch(() => ({}));
  const kept = new Set(last.outputs);
  const others = (await readdir(folder)).filter((name) => !kept.has(name));
  await Promise.all(
    others.map(async (name) => {
      const written = await stat(join(folder, name)).catch(() => undefined);
      if (written && Date.now() - written.mtimeMs > KEEP_EARLIER_MS)
        await rm(join(folder, name), { force: true });
    }),
  );
}
