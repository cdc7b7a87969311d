import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';

interface Piece {
  readonly url: string;
  readonly type: string;
  readonly content: Buffer;
}

/**
 * Writes a page as people expect it: the document at the path, and a folder beside it with everything it shows. The
 * engine gives all of it in one archive.
 */
export async function writeSavedPage(archive: string, path: string): Promise<void> {
  const [page, ...resources] = readArchive(archive);
  if (!page) throw new Error('The engine gave an empty page.');
  const folder = `${basename(path, extname(path))}_files`;
  const names = new Map(resources.map((piece, index) => [piece.url, `${folder}/${fileName(piece, index)}`]));

  if (resources.length > 0) await mkdir(join(dirname(path), folder), { recursive: true });
  await Promise.all([
    writeFile(path, localise(page, names, '')),
    ...resources.map((piece) => {
      const name = names.get(piece.url) ?? '';
      return writeFile(join(dirname(path), name), localise(piece, names, `${folder}/`));
    }),
  ]);
}

export function readArchive(archive: string): Piece[] {
  const boundary = /boundary="([^"]+)"/.exec(archive)?.[1];
  if (boundary === undefined) return [];
  return archive
    .split(`--${boundary}`)
    .slice(1, -1)
    .map((part) => {
      const end = part.indexOf('\r\n\r\n');
      const headers = part.slice(0, end).replaceAll(/\r\n\s+/g, ' ');
      const read = (name: string) => new RegExp(`^${name}: *(.*)$`, 'im').exec(headers)?.[1]?.trim() ?? '';
      const id = read('Content-ID').replace(/^<(.*)>$/, 'cid:$1');
      return {
        url: id.startsWith('cid:') ? id : read('Content-Location'),
        type: read('Content-Type').replace(/;.*$/, ''),
        content: decode(part.slice(end + 4), read('Content-Transfer-Encoding')),
      };
    });
}

function decode(text: string, encoding: string): Buffer {
  if (encoding === 'base64') return Buffer.from(text, 'base64');
  if (encoding !== 'quoted-printable') return Buffer.from(text);
  const bytes = text
    .replaceAll(/=\r\n/g, '')
    .replaceAll(/=([0-9A-F]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(bytes, 'latin1');
}

/** Points what a text names to the files beside it. `base` is the folder that the text itself stands in. */
function localise(
  { type, content }: Piece,
  names: ReadonlyMap<string, string>,
  base: string,
): Buffer | string {
  if (!/^text\/(html|css)$/.test(type)) return content;
  let text = content.toString('utf8');
  // Longest first: one address may begin with another.
  for (const [url, name] of [...names].sort(([one], [other]) => other.length - one.length)) {
    const local = name.slice(base.length);
    text = text.replaceAll(url, local).replaceAll(url.replaceAll('&', '&amp;'), local);
  }
  return text;
}

const EXTENSIONS: Record<string, string> = {
  'text/html': '.html',
  'text/css': '.css',
  'image/jpeg': '.jpg',
  'image/svg+xml': '.svg',
};

function fileName({ url, type }: Piece, index: number): string {
  const last = URL.canParse(url) && /^https?:/.test(url) ? basename(new URL(url).pathname) : '';
  const stem =
    last
      .replaceAll(/[^\w.-]/g, '_')
      .slice(-80)
      .replace(/^\.+/, '') || 'file';
  const extension = extname(stem) || (EXTENSIONS[type] ?? `.${type.split('/')[1] ?? 'bin'}`);
  return `${index + 1}-${basename(stem, extname(stem))}${extension}`;
}
