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
  '<meta charset=3D"windows-1252"><img src=3D"https://site.test/a.png?x=3D1&amp;y=3D2">',
  '<a href=3D"https://site.test/a.png?x=3D1&amp;y=3D2/more"></a><link href=3D"cid:css-1@site"> caf=',
  '=E9 =80',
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
  '@charset "shift_jis";',
  'body { background: url("https://site.test/a.png?x=3D1&y=3D2") } p::after { content: "=82=A0" }',
  '------cut--',
  '',
].join('\r\n');

test('a saved page shows its pictures, styles and letters, whatever its title and encoding', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-saved-'));
  try {
    await writeSavedPage(archive, join(folder, "100% C# $& it's.html"));
    const beside = join(folder, "100% C# $& it's_files");
    expect((await readdir(beside)).sort()).toEqual(['1-a.png', '2-file.css']);
    const html = await readFile(join(folder, "100% C# $& it's.html"), 'utf8');
    expect(html.split('\r\n')).toEqual([
      '<meta charset="utf-8"><img src="100%25%20C%23%20%24%26%20it%27s_files/1-a.png">',
      '<a href="https://site.test/a.png?x=1&amp;y=2/more"></a>' +
        '<link href="100%25%20C%23%20%24%26%20it%27s_files/2-file.css"> café €',
    ]);
    const css = await readFile(join(beside, '2-file.css'), 'utf8');
    expect(css).toContain('@charset "utf-8";');
    expect(css).toContain('url("1-a.png") } p::after { content: "あ" }');
    expect([...(await readFile(join(beside, '1-a.png')))]).toEqual([1, 2, 3]);
  } finally {
    await rm(folder, { recursive: true });
  }
});
