import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { buildPages } from './build-pages.ts';
import { fillPlaces } from './main-page.ts';
import { RUNTIME_SCRIPTS } from './runtime-scripts.ts';

/** Packed. It was 150 KB before the browser moved in; every area adds to what each window parses at its start. */
const LARGEST_BUNDLE = 420 * 1024;
/** The icon package's source map calls its own helpers "shared". */
const LIGHT_PACKAGES = ['preact', 'lucide-preact', 'shared', '@floating-ui', 'valibot', '@noble'];

let work: string;
const built = (path: string) => readFile(join(work, 'dist', path));

beforeAll(async () => {
  work = await mkdtemp(join(tmpdir(), 'build-'));
  await buildPages(join(work, 'dist'), 'v 1');
});
afterAll(() => rm(work, { recursive: true }));

test('the main page names the product and the version, and every file it names is there', async () => {
  const page = String(await built('index.html'));
  expect(page).toContain(`<title>${BRAND_NAME}</title>`);
  expect(page).not.toContain('{{');
  const files = [...page.matchAll(/(?:src|href)="\/([^"]+)"/g)].map(([, address = '']) => address);
  expect(files).toContain('scripts/app.js?v=v%201');
  expect(files.filter((file) => file.startsWith('scripts/'))).toHaveLength(3 + 1 + RUNTIME_SCRIPTS.length);
  for (const file of files) expect((await built(file.replace(/\?.*/, ''))).length, file).toBeGreaterThan(0);
});

test('the typeface is asked for by one address, so that it is fetched once', async () => {
  const address = '/fonts/InterVariable.woff2?v=v%201';
  expect(String(await built('index.html'))).toContain(address);
  expect(String(await built('styles/app.css'))).toContain(address);
});

test('the components stay small', async () => {
  const script = await built('scripts/components.js');
  expect((await promisify(gzip)(script)).length).toBeLessThan(LARGEST_BUNDLE);
  // One such character, and the engine keeps the whole script twice as wide.
  expect(String(script).match(/.{0,30}[\x80-\uffff]/)?.[0]).toBeUndefined();
});

test.each(['components', 'app'])('no heavy package is drawn into %s.js', async (script) => {
  const { sources }: { sources: string[] } = JSON.parse(String(await built(`scripts/${script}.js.map`)));
  const packages = new Set(
    sources.flatMap((source) => /node_modules\/([^/]+)\/(?!.*node_modules)/.exec(source)?.[1] ?? []),
  );
  expect(packages.size).toBeGreaterThan(0);
  expect([...packages].filter((name) => !LIGHT_PACKAGES.includes(name))).toEqual([]);
});

test('markup goes to its place in its order, also to one that another area offers, and is never dropped', () => {
  const frame = '(<!-- place: stage -->)';
  const markups = [
    '<!-- into: stage 100 -->c <!-- into: bar 1 -->b',
    '<!-- into: stage 20 -->a[<!-- place: bar -->]',
  ];
  expect(fillPlaces(frame, markups)).toBe('(a[b]\nc)');
  expect(() => fillPlaces(frame, ['<!-- into: stag 1 -->a'])).toThrow('no place named stag');
});
