/*
 * Checks the bundler in two ways. The first test builds small sources in a temporary folder, runs
 * the bundle in a separate Node process and compares what it prints, then changes a source to see
 * the build become stale. The second follows the static imports of the real bundles from an entry
 * and looks at the packages it meets.
 */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { mkdir, mkdtempDisposable, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

import { BUNDLE_FOLDER, bundleOf } from '#common/bundles.ts';
import { buildBundles } from './build-bundles.ts';
import { ensureBundles, isCurrent } from './ensure-bundles.ts';

/**
 * Two modules export a `double`, and `main.ts` sends one of them into a function as text, where it
 * must still have that name. `using` and the class field would need helpers if they were lowered,
 * and the wide characters must keep their meaning in strings and expressions.
 */
const SOURCES = {
  'beside.txt': 'read',
  'rival.ts': 'export const double = (text: string) => text + text;',
  'count.in-page.ts': `export const double = (value: number) => 2 * value;
    export async function count() { using _ = null; class Sum { value = double(21); } return new Sum().value; }`,
  'main.ts': `import { readFileSync } from 'node:fs';
    import { double as twice } from './rival.ts';
    import { count, double } from './count.in-page.ts';
    const place = new Error().stack?.split('\\n')[1];
    const inPage = await new Function(\`const double = \${double}; return (\${count})()\`)();
    const beside = twice(readFileSync(new URL('beside.txt', import.meta.url), 'utf8'));
    const wide = ['“😀”'.replace(/^“(?:😀)”$/u, String.raw\`…\\d\`), new RegExp(String.raw\`^\${beside}[‘’]$\`).test(beside + '’')];
    console.log(JSON.stringify({ place, inPage, beside, wide, folder: import.meta.dirname }));`,
};

test('a bundle behaves like its sources, names them in stacks, and is stale once they change', async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'orvan-bundles-'));
  const [sources, built] = [join(folder.path, 'sources'), join(folder.path, 'built')];
  await mkdir(sources);
  // Makes Node read the built `.js` files as modules.
  await writeFile(join(folder.path, 'package.json'), '{"type":"module"}');
  for (const [name, text] of Object.entries(SOURCES)) await writeFile(join(sources, name), text);
  const main = join(sources, 'main.ts');
  expect(isCurrent(built)).toBe(false);

  // A build that begins in the very millisecond of a change counts as stale.
  await expect.poll(() => buildBundles([[main]], built).then(() => isCurrent(built))).toBe(true);
  const entry = join(built, basename(bundleOf(main)));
  const { stdout } = await promisify(execFile)(process.execPath, ['--enable-source-maps', entry]);
  // `place` is set on the fourth line of `main.ts`, hence `:4:`. 21 doubled gives 42, and `read`
  // doubled as text gives `readread`.
  expect(JSON.parse(stdout)).toEqual({
    place: expect.stringContaining(`${join('sources', 'main.ts')}:4:`),
    inPage: 42,
    beside: 'readread',
    wide: [String.raw`…\d`, true],
    folder: expect.stringMatching(/sources$/),
  });

  await writeFile(join(sources, 'count.in-page.ts'), 'export {};');
  expect(isCurrent(built)).toBe(false);
});

/** Any other package is loaded at first use: `await import(…)`, of the package or of the module that needs it. */
const LIGHT_PACKAGES = /^(?:node:|valibot$|@noble\/hashes\/|tldts$)/;

test.each(['host/main.ts', 'src/runtime/start-runtime.ts'])('%s waits for no heavy package', async (file) => {
  await ensureBundles();
  const { outputs } = JSON.parse(readFileSync(join(BUNDLE_FOLDER, 'build.json'), 'utf8'));
  // For `host/main.ts` this takes a shared part such as `part.main.AB12.js`, or a name that ends
  // in `host.main.js`.
  const isStart = new RegExp(
    `(?:^part\\.${basename(file, '.ts')}\\.\\w+|${file.replace(/\.ts$/, '').replaceAll('/', '\\.')})\\.js$`,
  );
  const loaded = new Set<string>(outputs.filter((name: string) => isStart.test(name)));
  const packages: string[] = [];
  // A set also visits what is added during the loop, and the same name once, so this reaches
  // imports of imports and ends even if they form a circle.
  for (const name of loaded) {
    const code = readFileSync(join(BUNDLE_FOLDER, name), 'utf8');
    // Matches static imports at the start of a line, including the last line of one that spans
    // several. An `import(…)` does not match.
    for (const [, from = ''] of code.matchAll(/^(?:import|import .* from|\} from) "(.+)";$/gm)) {
      if (from.startsWith('./')) loaded.add(from);
      else packages.push(from);
    }
  }
  // Shows that imports were found at all: with an empty list the next check would pass without
  // testing anything.
  expect(packages).toContain('node:path');
  expect(packages.filter((name) => !LIGHT_PACKAGES.test(name))).toEqual([]);
});
