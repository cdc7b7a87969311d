import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PNG } from 'pngjs';
import { expect, onTestFinished, test } from 'vitest';

import { loadContentDocument, normalizeContentDocument, saveContentDocument } from './content-document.ts';
import { loadContentImage, saveContentImage } from './content-media.ts';

const IMAGE = `orvan-media:${'a'.repeat(64)}`;

async function openFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'content-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

test.for([
  ['markdown', 'See <script>x</script> at https://a.test', /&lt;script&gt;.+<a href="https:\/\/a\.test">/],
  ['markdown', 'Mon: 7 – 18\nSun: *closed*', /^<p>Mon: 7 – 18<br \/>\nSun: <em>closed<\/em><\/p>/],
  ['text', 'a\n\nb & c\nd', /^<p>a<\/p><p>b &amp; c<br \/>d<\/p>$/],
  [
    'html',
    `<img src="${IMAGE}" /><img src="//b.test/c.png" /><a href="${IMAGE}">x</a>`,
    /^<img src="orvan-media:a+" \/><img \/><a>x<\/a>$/,
  ],
  [
    'html',
    '<p onclick="x()" style="position:absolute;color:#ff0000;font-size:12">a</p>',
    /^<p style="color:#ff0000">a<\/p>$/,
  ],
] as const)('%s is rendered without what could do harm: %s', async ([format, body, html]) => {
  const document = await normalizeContentDocument({ title: '<b>Tom</b> & Jerry', body, format });
  expect(document.html).toMatch(html);
  expect(document.title).toBe('Tom & Jerry');
});

test.for([
  { title: '', body: 'a' },
  { title: 'a'.repeat(301), body: 'a' },
  { title: 'a', body: 'é'.repeat(262_145) },
  { title: 'a', body: 'a', format: 'pdf' },
])('no document: %o', async (input) => {
  await expect(normalizeContentDocument(input)).rejects.toThrow('at most 512 KB');
});

test('a draft that was edited in the workspace loads as another revision', async () => {
  const rootDir = await openFolder();
  const saved = await saveContentDocument(rootDir, { title: 'Launch', body: 'In May.' });
  expect(await loadContentDocument(rootDir, saved.id)).toEqual(saved);
  await writeFile(saved.path, 'In June.');
  expect((await loadContentDocument(rootDir, saved.id)).revision).not.toBe(saved.revision);
  await expect(loadContentDocument(rootDir, '../../secret')).rejects.toThrow('Choose a saved');
});

test('a PNG is stored smaller, pixel for pixel, and loads only unchanged', async () => {
  const rootDir = await openFolder();
  const picture = new PNG({ width: 64, height: 64 });
  picture.data.forEach((_, at) => {
    picture.data[at] = at % 4 === 3 ? 255 : at % 7;
  });
  const bytes = PNG.sync.write(picture, { deflateLevel: 0 });
  const asset = await saveContentImage(rootDir, bytes, { alt: 'Dots' });
  expect(asset.savedBytes).toBeGreaterThan(1000);
  const stored = await loadContentImage(rootDir, { ...asset });
  expect(PNG.sync.read(stored).data.equals(picture.data)).toBe(true);
  expect(await saveContentImage(rootDir, bytes, { alt: 'Dots' })).toEqual(asset);

  const file = join(rootDir, 'workspace/content-media', asset.id, 'upload');
  await writeFile(file, (await readFile(file)).fill(0, 60, 61));
  await expect(loadContentImage(rootDir, { ...asset })).rejects.toThrow('changed after review');
  // As a crash while it was stored would have left it.
  await writeFile(file, stored.subarray(0, 100));
  await saveContentImage(rootDir, bytes);
  expect((await loadContentImage(rootDir, { ...asset })).equals(stored)).toBe(true);
  await expect(saveContentImage(rootDir, bytes.subarray(0, -5))).rejects.toThrow('losslessly optimized');
});
