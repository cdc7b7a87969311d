import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { buildPages, type PageBuild } from './build-pages.ts';
import { findStubbedFeatures } from './find-stubbed-features.ts';

const RENDERER = join(import.meta.dirname, '..');

const LARGEST_BUNDLE = 150 * 1024;

let work: string;
let result: PageBuild;
const built = (path: string) => readFile(join(work, 'dist', path));

beforeAll(async () => {
  work = await mkdtemp(join(tmpdir(), 'build-'));
  result = await buildPages(join(work, 'dist'), 'v 1');
}, 60_000);
afterAll(() => rm(work, { recursive: true }));

test('the main page names the product and the version, and every file it names is there', async () => {
  const page = String(await built('index.html'));
  expect(page).toContain(`<title>${BRAND_NAME}</title>`);
  expect(page).not.toContain('{{');
  const files = [...page.matchAll(/(?:src|href)="\/([^"]+)"/g)].map(([, address = '']) => address);
  expect(files).toContain('scripts/app.js?v=v%201');
  expect(files.filter((file) => file.startsWith('scripts/'))).toHaveLength(3 + 1 + 32);
  for (const file of files) expect((await built(file.replace(/\?.*/, ''))).length, file).toBeGreaterThan(0);
});

test('the typeface is asked for by one address, so that it is fetched once', async () => {
  const address = '/fonts/InterVariable.woff2?v=v%201';
  expect(String(await built('index.html'))).toContain(address);
  expect(String(await built('styles/app.css'))).toContain(address);
});

test('the components stay small', async () => {
  const packed = await promisify(gzip)(await built('scripts/components.js'));
  expect(packed.length).toBeLessThan(LARGEST_BUNDLE);
});

test('says which parts are only held a place for', async () => {
  const register = join(RENDERER, 'bundle/home/register.ts');
  const [all, left] = await Promise.all([findStubbedFeatures([]), findStubbedFeatures([register])]);
  expect(all.filter((name) => !left.includes(name))).toEqual(['homeFeedback']);
  expect(result.stubs).not.toContain('toast');
  expect(result.stubs).not.toContain('url-utils (script)');
});
