import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeSavedPage } from './saved-page.ts';

const archive = [
  'From: <Saved by the engine>',
  'Content-Type: multipart/related;',
  '\ttype="text/html"; boundary="----cut"',
  '',
  '',
  '------cut',
  'Content-Type: text/html',
  'Content-Transfer-Encoding: quoted-printable',
  'Content-Location: https://site.test/',
  '',
  '<img src=3D"https://site.test/a.png?x=3D1&amp;y=3D2"><link href=3D"cid:css-1@site"> caf=C3=',
  '=A9',
  '------cut',
  'Content-Type: image/png',
  'Content-Transfer-Encoding: base64',
  'Content-Location: https://site.test/a.png?x=1&y=2',
  '',
  'AQID',
  '------cut',
  'Content-Type: text/css',
  'Content-Transfer-Encoding: quoted-printable',
  'Content-ID: <css-1@site>',
  'Content-Location: cid:css-1@site',
  '',
  'body { background: url("https://site.test/a.png?x=3D1&y=3D2") }',
  '------cut--',
  '',
].join('\r\n');

test('a saved page shows its pictures and styles from the folder beside it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-saved-'));
  try {
    await writeSavedPage(archive, join(folder, 'Site.html'));
    const files = (await readdir(join(folder, 'Site_files'))).sort();
    expect(files).toEqual(['1-a.png', '2-file.css']);
    const html = await readFile(join(folder, 'Site.html'), 'utf8');
    expect(html.trim()).toBe('<img src="Site_files/1-a.png"><link href="Site_files/2-file.css"> café');
    expect(await readFile(join(folder, 'Site_files', '2-file.css'), 'utf8')).toContain('url("1-a.png")');
    expect([...(await readFile(join(folder, 'Site_files', '1-a.png')))]).toEqual([1, 2, 3]);
  } finally {
    await rm(folder, { recursive: true });
  }
});
